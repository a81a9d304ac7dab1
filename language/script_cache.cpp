// The script cache: files are read once and stay in memory while somebody uses them or there is room.
#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>

#include "core/descriptor.h"
#include "core/log.h"
#include "core/paths.h"
#include "language/encrypted.h"
#include "language/script.h"
#include "language/script_text.h"

script_cache_entry* cacheroot = nullptr;

static constexpr int cache_limit = 0x100000;  // bytes of stored text, beyond which unused scripts go
static constexpr size_t largest_script = size_t{64} << 20;  // a macro named "/dev/zero" ends here

static std::optional<std::string> read_file(const std::string& path) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(open_path_stream(path.c_str()), fclose);
  if (!file) return std::nullopt;
  std::string text;
  char block[16384];
  while (const size_t got = fread(block, 1, sizeof block, file.get())) {
    text.append(block, got);
    if (text.size() > largest_script) return std::nullopt;
  }
  if (ferror(file.get())) return std::nullopt;  // a folder
  return text;
}

// The next line that is neither empty nor a comment; false at the end of the file.
static bool next_file_line(std::string_view& rest, std::string_view& line) {
  while (!rest.empty()) {
    const auto end = std::min(rest.find('\n'), rest.size());
    line = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    line = line.substr(0, line.find_first_of(std::string_view("\r\0", 2)));
    if (!line.empty() && line[0] != '#') return true;
  }
  return false;
}

static std::string_view without_indent(std::string_view line) {
  line.remove_prefix(std::min(line.find_first_not_of(" \t\v\f"), line.size()));
  return line;
}

// False when there is no key. A damaged line ends the script; what comes before it runs.
static bool read_encrypted(std::string_view rest, std::string_view first_vector, script_text& text) {
  const auto key = read_macro_key();
  if (!key) return false;
  cipher_block vector = {};
  std::copy_n(first_vector.begin(), std::min(first_vector.size(), vector.size()), vector.begin());
  for (std::string_view line; next_file_line(rest, line); advance_vector(vector)) {
    const auto plain = decrypt_line(line, *key, vector);
    if (!plain) {
      fprintf(stderr, "Encryption error.\n");
      break;
    }
    text.append(*plain);
  }
  return true;
}

static bool read_script(std::string_view rest, script_text& text, uint32_t& flags) {
  for (std::string_view line; next_file_line(rest, line);) {
    line = without_indent(line);
    if (line.starts_with(encrypted_header)) {
      flags |= SCRIPT_ENCRYPTED;
      return read_encrypted(rest, line.substr(encrypted_header.size()), text);
    }
    if (!line.empty()) text.append(line);
  }
  return true;
}

script_cache_entry* script_cache(const char* name) {
  const std::string given = name;
  if (given.size() >= sizeof(script_cache_entry::name)) return nullptr;
  const bool is_path = given.starts_with("/") || given.starts_with("./");
  const auto file = read_file(is_path ? given : find_installed_file("macros/" + given));
  if (!file) return nullptr;

  auto text = std::make_unique<script_text>();
  uint32_t flags = 0;
  if (!read_script(*file, *text, flags)) return nullptr;
  auto* entry = new script_cache_entry{};
  given.copy(entry->name, given.size());
  entry->last_use = time(nullptr);
  entry->size = static_cast<int>(text->bytes.size());
  entry->text = text->bytes.data();
  entry->flags = flags;
  entry->prepared = text.release();
  entry->next = cacheroot;
  cacheroot = entry;
  return entry;
}

script_cache_entry* script_cache_search(const char* name) {
  auto* entry = cacheroot;
  while (entry && strcmp(entry->name, name) != 0) entry = entry->next;
  return entry;
}

int script_cache_del(script_cache_entry* entry) {
  for (auto** place = &cacheroot; *place; place = &(*place)->next) {
    if (*place != entry) continue;
    *place = entry->next;
    return 0;
  }
  return 1;
}

void script_cache_free(script_cache_entry* entry) {
  if (entry->uses > 0) {
    fprintf(stderr, "AIEE! Script still in use!\n");
    return;
  }
  delete entry->prepared;
  delete entry;
}

int script_cache_getsize() {
  int size = 0;
  for (auto* entry = cacheroot; entry; entry = entry->next) size += entry->size;
  return size;
}

int script_cache_getnum() {
  int count = 0;
  for (auto* entry = cacheroot; entry; entry = entry->next) ++count;
  return count;
}

// Among equally old ones the last in the list, which was read first.
script_cache_entry* script_cache_get_lru_unused() {
  script_cache_entry* oldest = nullptr;
  for (auto* entry = cacheroot; entry; entry = entry->next)
    if (entry->uses == 0 && (!oldest || entry->last_use <= oldest->last_use)) oldest = entry;
  return oldest;
}

void script_cache_update_lru(script_cache_entry* entry) { entry->last_use = time(nullptr); }

static void evict_down_to(int size) {
  while (script_cache_getsize() > size) {
    auto* entry = script_cache_get_lru_unused();
    if (!entry) return;
    script_cache_del(entry);
    script_cache_free(entry);
  }
}

void script_cache_clean() { evict_down_to(cache_limit); }

int script_cache_flush() {
  evict_down_to(-1);  // empty scripts, too
  return script_cache_getnum();
}

static script_handle* new_handle(script_cache_entry* entry) {
  if (!entry) return nullptr;
  ++entry->uses;
  return new script_handle{entry, 0, 0};
}

script_handle* script_open(const char* name) {
  auto* entry = script_cache_search(name);
  return new_handle(entry ? entry : script_cache(name));
}

script_handle* script_dopen(script_handle* script) { return new_handle(script ? script->entry : nullptr); }

void script_close(script_handle* script) {
  if (!script) return;
  --script->entry->uses;
  script_cache_update_lru(script->entry);
  script_cache_clean();
  delete script;
}

char* script_fgets(char* buffer, int length, script_handle* script) {
  if (script->offset >= script->entry->size) return nullptr;
  const std::string_view line = script->entry->text + script->offset;
  buffer[line.copy(buffer, length - 1)] = '\0';
  script->offset += static_cast<int>(line.size()) + 1;
  return buffer;
}

int script_ftell(const script_handle* script) { return script->offset; }

int script_fseek(script_handle* script, int offset, int whence) {
  if (whence < 0 || whence > 2) return -1;
  const int64_t size = script->entry->size;
  const int64_t base = whence == 0 ? 0 : whence == 1 ? script->offset : size;
  script->offset = static_cast<int>(std::clamp<int64_t>(base + offset, 0, size));
  return 0;
}

// Leaves the read position at or behind the first match from here on, or at the end.
static int seek_marker(script_handle* script, const char* marker, marker_word kind, const char* word,
                       int rewind) {
  auto& text = *script->entry->prepared;
  size_t line = text.line_from(script->offset, script->line_hint);
  // Whoever moved the position into a line finds the rest of that line as well.
  const bool inside = script->offset < text.offset_of(line);
  std::string found;
  if (inside && read_marker(script->entry->text + script->offset, marker, kind, &found) && found == word) {
    if (!rewind) script->offset = text.offset_of(line);
    return 0;
  }
  line = text.find(marker, kind, word, line);
  const bool missing = line == text.lines.size();
  script->line_hint = rewind || missing ? line : line + 1;
  script->offset = text.offset_of(script->line_hint);
  return missing ? 1 : 0;
}

int script_seek_label_str(script_handle* script, const char* keyword, const char* label, int rewind) {
  return seek_marker(script, keyword, marker_word::identifier, label, rewind);
}

int script_find_marker_line(script_handle* script, const char* marker, const char* word, int rewind) {
  return script ? seek_marker(script, marker, marker_word::quoted, word, rewind) : 1;
}
