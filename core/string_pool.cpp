#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string_view>
#include <unordered_map>

#include "core/string_pool.h"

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

// Changes the count of a text by that much and frees it at 0; 1 when it is none of the pool's.
static int change_uses(const char* text, int64_t change) {
  if (!text) return 0;
  string_pool& strings = pool();
  const std::lock_guard guard(strings.mutex);
  const auto found = strings.uses.find(text);
  if (found == strings.uses.end() || found->first.data() != text) {
    fprintf(stderr, "PANIC! ztSpReleaseString for unknown ptr.\n");
    return 1;
  }
  found->second += static_cast<uint32_t>(change);
  if (found->second > 0) return 0;
  strings.uses.erase(found);
  free(const_cast<char*>(text));
  return 0;
}

int ztSpReleaseString(const char* text) { return change_uses(text, -1); }

void string_pool_take(const char* text, uint32_t references) {
  if (references) change_uses(text, references);
}

void string_pool_drop(const char* text, uint32_t references) {
  if (references) change_uses(text, -static_cast<int64_t>(references));
}

int zt_sp_helper(uint32_t slots) {
  string_pool& strings = pool();
  const std::lock_guard guard(strings.mutex);
  strings.uses.reserve(slots);
  return 0;
}
