#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string_view>
#include <unordered_map>

#include "core/identifiers.h"

namespace {

struct string_pool {
  std::mutex mutex;
  std::unordered_map<std::string_view, uint32_t> uses;  // the keys lie in the pool's own texts
};

// Never destroyed: records that outlive it release their texts at the program's end.
string_pool& pool() {
  static auto* const instance = new string_pool;
  return *instance;
}

}  // namespace

const char* ztSpUseString(char* text, int take) {
  if (!text) return nullptr;
  string_pool& strings = pool();
  const std::lock_guard guard(strings.mutex);
  const auto found = strings.uses.find(text);
  if (found != strings.uses.end()) {
    ++found->second;
    if (take && text != found->first.data()) free(text);
    return found->first.data();
  }
  char* own = take ? text : strdup(text);
  if (own) strings.uses.emplace(own, 1);
  return own;
}

int ztSpReleaseString(const char* text) {
  if (!text) return 0;
  string_pool& strings = pool();
  const std::lock_guard guard(strings.mutex);
  const auto found = strings.uses.find(text);
  if (found == strings.uses.end() || found->first.data() != text) {
    fprintf(stderr, "PANIC! ztSpReleaseString for unknown ptr.\n");
    return 1;
  }
  if (--found->second > 0) return 0;
  strings.uses.erase(found);
  free(const_cast<char*>(text));
  return 0;
}

int zt_sp_helper(uint32_t slots) {
  string_pool& strings = pool();
  const std::lock_guard guard(strings.mutex);
  strings.uses.reserve(slots);
  return 0;
}
