#include "core/environment.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <set>
#include <string>
#include <vector>

namespace {

// Stands in the place of a removed variable: every shell sets this one anew.
char removed[] = "_=";

void publish(char** place, char* text) { __atomic_store_n(place, text, __ATOMIC_RELEASE); }

// The place whose text begins so, null when there is none.
char** find_place(const std::string& start) {
  for (char** place = environ; place && *place; ++place)
    if (strncmp(*place, start.c_str(), start.size()) == 0) return place;
  return nullptr;
}

char** find_free_place() {
  for (char** place = environ; place && *place; ++place)
    if (*place == removed) return place;
  return nullptr;
}

// Tables grow with room to spare. Readers may still be in the old ones, so all are kept.
void append(char* text) {
  static auto& tables = *new std::vector<char**>;
  static size_t places = 0;
  size_t count = 0;
  while (environ && environ[count]) ++count;
  if (tables.empty() || environ != tables.back() || count + 2 > places) {
    places = 2 * count + 32;
    char** table = new char*[places]();
    std::copy_n(environ, count, table);
    tables.push_back(table);
    __atomic_store_n(&environ, table, __ATOMIC_RELEASE);
  }
  publish(environ + count, text);
}

}  // namespace

const char* environment(const char* name) { return getenv(name); }  // NOLINT(concurrency-mt-unsafe)

void set_environment(const char* name, const char* value) {
  if (!*name || strchr(name, '=')) return;
  static std::mutex mutex;
  static auto& texts = *new std::set<std::string>;  // all that ever were in the table
  const std::lock_guard guard(mutex);
  const std::string start = std::string(name) + "=";
  char** place = find_place(start);
  if (!value) {
    if (place) publish(place, removed);
    return;
  }
  char* text = const_cast<char*>(texts.insert(start + value).first->c_str());
  if (!place) place = find_free_place();
  if (place) {
    publish(place, text);
  } else {
    append(text);
  }
}
