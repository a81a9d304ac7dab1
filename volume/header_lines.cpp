// Text headers of files. The converter programs write theirs with these functions, too.
#include <cstring>
#include <string>
#include <string_view>

#include "volume/file_access.h"

namespace {

// Header values are single lines: a line end inside would cut the header short.
std::string single_line(const char* prefix, const char* key, std::string_view value) {
  std::string line = std::string(prefix) + key + ":\t" + std::string(value);
  for (char& c : line)
    if (c == '\n' || c == '\r') c = ' ';
  return line + '\n';
}

}  // namespace

int write_comment_maxlen(FILE* stream, int maximum, const char* prefix, const char* key, const char* value) {
  if (!key && !value) return 1;
  if (!key || !value) {
    fprintf(stream, "%s%s\n", prefix, key ? key : value);
    return 0;
  }
  const std::string more = std::string(prefix) + "+";
  std::string_view rest = value;
  do {
    const std::string_view piece = rest.substr(0, static_cast<size_t>(maximum));
    const std::string line = single_line(rest.data() == value ? prefix : more.c_str(), key, piece);
    fwrite(line.data(), 1, line.size(), stream);
    rest.remove_prefix(piece.size());
  } while (!rest.empty());
  return 0;
}

char* fgets_killcrnl(char* buffer, int size, FILE* stream) {
  if (!fgets(buffer, size, stream)) return nullptr;
  buffer[strcspn(buffer, "\r\n")] = 0;
  return buffer;
}

char* fgets_nocomment_killcrnl(char* buffer, int size, FILE* stream) {
  char* line;
  do line = fgets_killcrnl(buffer, size, stream);
  while (line && *line == '#');
  return line;
}

char* fgets_nocomment_noempty_killcrnl(char* buffer, int size, FILE* stream) {
  char* line;
  do line = fgets_nocomment_killcrnl(buffer, size, stream);
  while (line && !*line);
  return line;
}
