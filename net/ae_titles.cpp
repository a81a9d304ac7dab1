#include "net/ae_titles.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <memory>

#include "core/log.h"
#include "core/paths.h"
#include "core/tokenise.h"

static constexpr bitname letters[] = {{"F", 0x1},  {"M", 0x2},  {"S", 0x4},   {"G", 0x8},
                                      {"U", 0x10}, {"E", 0x20}, {"D", 0x100}, {"P", 0x200}};

int AETitleMap_Add(AETitleMap* map, const AETitleMapEntry& entry) {
  if (AETitleMap_FindByName(*map, entry.name)) return -2;
  map->push_back(entry);
  return 0;
}

int AETitleMap_Del(AETitleMap* map, const std::string& name) {
  return std::erase_if(*map, [&](const AETitleMapEntry& each) { return each.name == name; }) ? 0 : -1;
}

static const AETitleMapEntry* find(const AETitleMap& map, std::string AETitleMapEntry::*field,
                                   const std::string& value) {
  const auto found = std::ranges::find(map, value, field);
  return found == map.end() ? nullptr : &*found;
}

const AETitleMapEntry* AETitleMap_FindByName(const AETitleMap& map, const std::string& name) {
  return find(map, &AETitleMapEntry::name, name);
}

const AETitleMapEntry* AETitleMap_FindByAET(const AETitleMap& map, const std::string& title) {
  return find(map, &AETitleMapEntry::title, title);
}

std::string AETitleMap_flagstochars(int flags) {
  std::string text;
  for (const bitname& letter : letters) {
    if (flags & static_cast<int>(letter.value)) text += letter.name;
  }
  return text;
}

int AETitleMap_charstoflags(const std::string& text) {
  int flags = 0;
  for (const char c : text) {
    for (const bitname& letter : letters) {
      if (toupper(static_cast<unsigned char>(c)) == *letter.name) flags |= static_cast<int>(letter.value);
    }
  }
  return flags;
}

// ---- The file ----

namespace {

// An open file with a lock on all of it, or none.
class locked_file {
 public:
  locked_file(const char* path, int flags, int access, int lock) {
    char found[1024];
    if (!path) path = getfilepath(system_config_path, "AETitleMap", access, found, sizeof found);
    descriptor_ = path ? open(path, flags | O_CLOEXEC, 0666) : -1;
    if (descriptor_ >= 0) MRCompat_LockWholeFile(descriptor_, lock);
  }
  ~locked_file() {
    if (descriptor_ >= 0) close(descriptor_);  // which ends the lock, too
  }
  locked_file(const locked_file&) = delete;
  locked_file& operator=(const locked_file&) = delete;
  operator int() const { return descriptor_; }

 private:
  int descriptor_;
};

std::string unescaped(std::string field) {
  std::string word(field.size() + 1, 0);
  char* cursor = field.data();
  if (parse_getstring(&cursor, word.data(), static_cast<int>(word.size()), nullptr) != 0) return "";
  return word.c_str();
}

std::string escaped(const std::string& text) {
  char* result = nullptr;
  if (parse_string_makeescaped(text.c_str(), &result, 1) != 0 || !result) return "\"\"";
  const std::unique_ptr<char, decltype(&free)> owner(result, free);
  return result;
}

// Fields are separated by tabs, and the one for the flags may be empty. People who write lines by hand also
// put blanks between words.
std::vector<std::string> fields_of(std::string line) {
  std::vector<std::string> fields;
  if (line.find('\t') == std::string::npos) {
    std::string word(line.size() + 1, 0);
    char* cursor = line.data();
    while (parse_getstring(&cursor, word.data(), static_cast<int>(word.size()), nullptr) == 0) {
      fields.emplace_back(word.c_str());
    }
    return fields;
  }
  for (size_t start = 0; start <= line.size();) {
    const size_t end = std::min(line.find('\t', start), line.size());
    fields.push_back(unescaped(line.substr(start, end - start)));
    start = end + 1;
  }
  return fields;
}

}  // namespace

int AETitleMap_Load(AETitleMap* map, const char* path) {
  const locked_file file(path, O_RDONLY, R_OK, F_RDLCK);
  if (file < 0) return 1;
  std::string text;
  char block[4096];
  ssize_t count;
  while ((count = read(file, block, sizeof block)) > 0) text.append(block, count);
  if (count < 0) return 1;
  for (size_t start = 0; start < text.size();) {
    const size_t end = std::min(text.find_first_of("\r\n", start), text.size());
    std::vector<std::string> fields = fields_of(text.substr(start, end - start));
    start = end + 1;
    if (fields.size() < 4 || fields[0].empty()) continue;
    fields.resize(5);
    AETitleMap_Add(map, {fields[0], fields[1], fields[2], AETitleMap_charstoflags(fields[3]), fields[4]});
  }
  return 0;
}

int AETitleMap_Save(const AETitleMap& map, const char* path) {
  std::string text;
  for (const AETitleMapEntry& each : map) {
    text += escaped(each.name) + '\t' + escaped(each.title) + '\t' + escaped(each.text) + '\t' +
            AETitleMap_flagstochars(each.flags);
    if (!each.comment.empty()) text += '\t' + escaped(each.comment);
    text += '\n';
  }
  const locked_file file(path, O_WRONLY | (path ? O_CREAT : 0), W_OK, F_WRLCK);
  struct stat before;
  if (file < 0 || fstat(file, &before) != 0) return -1;
  // Writing a new file beside it would get past the locks of others. So the room is taken first.
  const auto length = static_cast<off_t>(text.size());
  if (length > 0 && posix_fallocate(file, 0, length) != 0) {
    return std::min(ftruncate(file, before.st_size), -1);  // as it was
  }
  if (pwrite(file, text.data(), text.size(), 0) != length) return -1;
  return ftruncate(file, length) == 0 && fsync(file) == 0 ? 0 : -1;
}
