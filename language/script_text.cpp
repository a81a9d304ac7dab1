#include "language/script_text.h"

#include <strings.h>

#include <algorithm>

#include "core/tokenise.h"

void script_text::append(std::string_view line) {
  line = line.substr(0, script_line_limit + 1);
  lines.push_back({static_cast<int>(bytes.size()), static_cast<int>(line.size()), nullptr});
  bytes.append(line).push_back('\0');
}

int script_text::offset_of(size_t line) const {
  return line < lines.size() ? lines[line].offset : static_cast<int>(bytes.size());
}

size_t script_text::search_line(int offset) const {
  return std::ranges::lower_bound(lines, offset, {}, &script_line::offset) - lines.begin();
}

bool read_marker(char* line, std::string_view marker, marker_word kind, std::string* word) {
  parse_skipwhitespace(&line);
  if (strncasecmp(line, marker.data(), marker.size()) != 0) return false;
  line += marker.size();
  char buffer[256];
  const int failed = kind == marker_word::quoted ? parse_getstring(&line, buffer, sizeof buffer, nullptr)
                                                 : parse_getidentifier(&line, buffer, sizeof buffer);
  if (failed) return false;
  *word = buffer;
  return true;
}

const marker_index& script_text::index_of(std::string_view marker, marker_word kind) {
  for (const auto& index : indexes)
    if (index.kind == kind && index.marker == marker) return index;
  auto& index = indexes.emplace_back(marker_index{std::string(marker), kind, {}});
  std::string word;
  for (size_t i = 0; i < lines.size(); ++i)
    if (read_marker(bytes.data() + lines[i].offset, marker, kind, &word)) index.lines.push_back({word, i});
  std::ranges::stable_sort(index.lines, {}, &marker_line::word);
  return index;
}

size_t script_text::find(std::string_view marker, marker_word kind, std::string_view word, size_t from) {
  const auto& places = index_of(marker, kind).lines;
  const auto before = [](const marker_line& place, const std::pair<std::string_view, size_t>& wanted) {
    const int order = place.word.compare(wanted.first);
    return order < 0 || (order == 0 && place.line < wanted.second);
  };
  const auto found = std::lower_bound(places.begin(), places.end(), std::pair(word, from), before);
  return found != places.end() && found->word == word ? found->line : lines.size();
}
