// The lines of one cached script: by read position, or by the marker that they begin with.
//
// Control flow finds its way by marker lines: ":" or "}" and a name, "case" and a label, "function" and an
// identifier. The first search for a marker sorts all its lines by their word; a jump then costs a binary
// search.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "language/command_line.h"

// Longer lines are refused instead of run.
constexpr int script_line_limit = 10239;

struct script_line {
  int offset;
  int length;
  prepared_line_ptr prepared;  // made when the line first runs
};

// How the word behind a marker is read.
enum class marker_word { quoted, identifier };

struct marker_line {
  std::string word;
  size_t line;
};

struct marker_index {
  std::string marker;
  marker_word kind;
  std::vector<marker_line> lines;  // by word, then by line
};

struct script_text {
  std::string bytes;  // the lines, each with a NUL behind it
  std::vector<script_line> lines;
  std::vector<marker_index> indexes;

  // Keeps at most one character more than may run: enough to tell that the line is too long.
  void append(std::string_view line);
  int offset_of(size_t line) const;
  // The first line that starts at or behind the offset; probably the one that the hint names.
  size_t line_from(int offset, size_t hint) const {
    return hint < lines.size() && lines[hint].offset == offset ? hint : search_line(offset);
  }
  // The first line from `from` on that begins with the marker (in any case) and the word; lines.size() if
  // none does.
  size_t find(std::string_view marker, marker_word kind, std::string_view word, size_t from);

 private:
  size_t search_line(int offset) const;
  const marker_index& index_of(std::string_view marker, marker_word kind);
};

// Does the line begin with the marker and a word? The word is then stored.
bool read_marker(char* line, std::string_view marker, marker_word kind, std::string* word);
