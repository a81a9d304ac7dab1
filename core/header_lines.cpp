// Text headers of files. The converter programs write theirs with these functions, too.
#include <cctype>
#include <cstring>
#include <string>
#include <string_view>

#include "core/file_access.h"

namespace {

// Header values are single lines: a line end inside would cut the header short.
std::string single_line(const char* prefix, const char* key, std::string_view value) {
  std::string line = std::string(prefix) + key + ":\t" + std::string(value);
  for (char& c : line)
    if (c == '\n' || c == '\r') c = ' ';
  return line + '\n';
}

std::string rest_of_line(FILE* stream) {
  std::string line;
  for (int next; (next = getc(stream)) != '\n' && next != EOF;) line += static_cast<char>(next);
  return line;
}

// The next number in the header of a picture, 0 when there is none. Adds the comments on the way that are
// metadata: pictures of other programs have others, too.
int header_number(FILE* stream, std::string* comments) {
  int next = getc(stream);
  for (; next == '#' || isspace(next); next = getc(stream)) {
    if (next != '#') continue;
    const std::string line = rest_of_line(stream);
    if (line.find(':') != std::string::npos) *comments += '#' + line + '\n';
  }
  int number = 0;
  constexpr int largest = 99999999;
  for (; isdigit(next) && number <= largest; next = getc(stream)) number = 10 * number + next - '0';
  ungetc(next, stream);
  return number;
}

}  // namespace

std::string pnm_comments(FILE* stream) {
  const int first = getc(stream), second = getc(stream);
  if (first == '1') rest_of_line(stream);  // 16HL
  std::string comments;
  const int width = header_number(stream, &comments), height = header_number(stream, &comments);
  if (width == 0 || height == 0) return comments;
  if (first == 'P' && second == '6') comments += "Dicom/(0028,0004)PhotometricInterpretation:\tRGB\n";
  return comments + "Image/PNMSize:\t" + std::to_string(width) + ' ' + std::to_string(height) + '\n';
}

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
