#include "core/paths.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "core/environment.h"
#include "core/numbers.h"

char prog_path[1024];
char prog_name[256];
char ENV_PATH_PATH[10240];

#define INSTALLED_DATA_PATH "$(progpath)/share/mirel/override|$(HOME)/.mirel/share|$(progpath)/share/mirel"
const char* const installed_data_path = INSTALLED_DATA_PATH;
const char* const shared_data_path = INSTALLED_DATA_PATH "|.";
const char* const module_path = "$(progpath)/lib/mirel/override|$(HOME)/.mirel/lib|$(progpath)/lib/mirel";
const char* const system_config_path =
    "/etc/mirel/override|$(progpath)/share/mirel/override/etc|$(HOME)/.mirel/etc|$(progpath)/share/mirel/etc|"
    "/etc/mirel";

namespace {

// Splits off the text before the next separator.
std::string_view next_item(std::string_view* list, char separator) {
  const size_t end = std::min(list->find(separator), list->size());
  const std::string_view item = list->substr(0, end);
  *list = end < list->size() ? list->substr(end + 1) : std::string_view();
  return item;
}

// Replaces the $(NAME) references; false, the text partly expanded, when one has no value or the result has
// `size` characters or more.
bool expand(std::string* text, size_t size) {
  for (size_t at = 0; (at = text->find("$(", at)) != text->npos;) {
    const size_t end = text->find(')', at);
    if (end == text->npos) {
      fprintf(stderr, "Cannot correctly expand path:%s.\n", text->c_str() + at);
      return false;
    }
    const std::string name = text->substr(at + 2, end - at - 2);
    const char* value = environment(name.c_str());
    if (!value && name == "progpath") value = prog_path;
    if (!value || text->size() - (end + 1 - at) + strlen(value) >= size) return false;
    text->replace(at, end + 1 - at, value);
    at += strlen(value);
  }
  return true;
}

// Calls visit(item) for each item of the list that expands, until it returns true.
template <typename Visit>
bool any_expanded_item(const char* list, Visit visit) {
  if (!list) return false;
  std::string_view rest = list;
  for (bool more = true; more;) {
    more = rest.find('|') != rest.npos;
    std::string item(next_item(&rest, '|'));
    if (expand(&item, PATH_MAX) && visit(item)) return true;
  }
  return false;
}

std::string find_in_path(const std::string& program) {
  const char* path = environment("PATH");
  std::string_view rest = path ? path : "";
  while (!rest.empty()) {
    std::string candidate = std::string(next_item(&rest, ':')) + "/" + program;
    if (access(candidate.c_str(), X_OK) == 0) return candidate;
  }
  return "";
}

}  // namespace

int detect_installpath(const char* program) {
  std::string path = program ? program : "";
  const size_t slash = path.rfind('/');
  zt_strncpy(prog_name, path.c_str() + (slash == path.npos ? 0 : slash + 1), sizeof prog_name);
  if (slash == path.npos) path = find_in_path(path);
  // Through a link, and as long as we run, whatever the link shows later.
  if (char* const resolved = realpath(path.c_str(), nullptr)) {
    path = resolved;
    free(resolved);
  }
  path.resize(path.find('/') == path.npos ? 0 : path.rfind('/'));
  while (path.ends_with('/')) path.pop_back();
  if (path.size() > 4 && path.ends_with("/bin")) path.resize(path.size() - 4);
  zt_strncpy(prog_path, path.c_str(), sizeof prog_path);

  const char* search = environment("PATH");
  zt_strncpy(ENV_PATH_PATH, search ? search : "", sizeof ENV_PATH_PATH);
  std::replace(ENV_PATH_PATH, ENV_PATH_PATH + strlen(ENV_PATH_PATH), ':', '|');
  return 0;
}

int MRPathExpandEnvironment(char* text, size_t size) {
  std::string result = text;
  const bool expanded = expand(&result, size);
  zt_strncpy(text, result.c_str(), size);
  return expanded ? 0 : 1;
}

char* getpathcomponent(const char* list, int index, char* buffer, size_t size) {
  const bool found = any_expanded_item(list, [&](const std::string& item) {
    if (index-- != 0) return false;
    zt_strncpy(buffer, item.c_str(), size);
    return true;
  });
  return found ? buffer : nullptr;
}

char* getfilepath(const char* list, const char* name, int mode, char* buffer, size_t size) {
  const bool found = any_expanded_item(list, [&](std::string& item) {
    if (name && *name) (item += '/') += name;
    // A path that is cut would name another file.
    return zt_strncpy(buffer, item.c_str(), size) && access(buffer, mode) == 0;
  });
  return found ? buffer : nullptr;
}

char* gethomepath(const char* name, char* buffer, size_t size) {
  const char* home = environment("HOME");
  if (!home) home = environment("USERPROFILE");
  if (!home) home = ".";
  if (strlen(home) + strlen(name) + 2 >= size) return nullptr;
  snprintf(buffer, size, "%s/%s", home, name);
  return buffer;
}

char* getfilebase(const char* directory, const char* name, char* buffer, size_t size) {
  const bool named = name && *name;
  snprintf(buffer, size, "%s%s%s", directory, named ? "/" : "", named ? name : "");
  return buffer;
}

int try_mkdir(const char* path) {
  struct stat status;
  if (stat(path, &status) == 0) return S_ISDIR(status.st_mode) ? 0 : -2;
  return mkdir(path, 0777) == 0 ? 0 : -1;
}

int system_get_num_processors() {
  FILE* file = fopen("/proc/cpuinfo", "re");
  if (!file) return 1;
  int count = 0;
  char line[4096];
  while (fgets(line, sizeof line, file)) count += strncmp(line, "processor", 9) == 0;
  fclose(file);
  return count;
}

static std::string find_readable(const char* list, const std::string& name) {
  char path[4096];
  return getfilepath(list, name.c_str(), R_OK, path, sizeof path) ? path : "";
}

std::string find_shared_file(const std::string& name) { return find_readable(shared_data_path, name); }
std::string find_installed_file(const std::string& name) { return find_readable(installed_data_path, name); }

bool has_parent_component(const std::string& name) {
  return ("/" + name + "/").find("/../") != std::string::npos;
}

char* zt_strncpy(char* destination, const char* source, size_t size) {
  if (size == 0) return nullptr;
  const size_t length = strnlen(source, size);
  const size_t copied = std::min(length, size - 1);
  memcpy(destination, source, copied);
  destination[copied] = 0;
  return length < size ? destination : nullptr;
}

char* zt_strncat(char* destination, const char* source, size_t size) {
  const size_t used = strnlen(destination, size);
  if (used + 1 >= size) return nullptr;
  return zt_strncpy(destination + used, source, size - used) ? destination : nullptr;
}

const char* zt_strcasestr(const char* text, const char* word) { return strcasestr(text, word); }

int hex2bin(char* data, int bytes) {
  for (size_t i = 0; i < static_cast<size_t>(std::max(bytes, 0)); ++i) {
    const int high = hex_digit(data[2 * i]);
    const int low = high < 0 ? -1 : hex_digit(data[2 * i + 1]);
    if (low < 0) return -1;
    data[i] = static_cast<char>(high << 4 | low);
  }
  return 0;
}

void bin2hex(const void* data, int bytes, char* text) {
  const auto* input = static_cast<const uint8_t*>(data);
  for (int i = 0; i < bytes; ++i) {
    *text++ = "0123456789abcdef"[input[i] >> 4];
    *text++ = "0123456789abcdef"[input[i] & 15];
  }
}

uint32_t xorsum(const void* data, int bytes) {
  const auto* input = static_cast<const int8_t*>(data);
  uint32_t sum = 0;
  for (int i = 0; i < bytes; ++i) sum ^= static_cast<uint32_t>(static_cast<int32_t>(input[i]));
  return sum;
}

int MRCompat_mkstemp(char* buffer, size_t size, const char* prefix) {
  const int length = snprintf(buffer, size, "%s/%sXXXXXX", "/tmp", prefix);
  if (length < 0 || static_cast<size_t>(length) >= size) return -1;
  return mkostemp(buffer, O_CLOEXEC);
}

int MRCompat_LockWholeFile(int descriptor, int type) {
  struct flock lock = {};
  lock.l_type = static_cast<short>(type);
  lock.l_whence = SEEK_SET;
  return fcntl(descriptor, F_SETLKW, &lock);
}

int MRCompat_mkdir(const char* path, unsigned mode) { return mkdir(path, mode); }
