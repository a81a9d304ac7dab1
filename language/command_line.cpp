#include "language/command_line.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "core/tokenise.h"
#include "language/command.h"
#include "language/expression.h"
#include "language/reply.h"
#include "language/vars.h"

static bool is_white(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

// ---- Expressions in texts ----

namespace {

struct text_piece {
  expression_ptr program;
  size_t begin, end;  // of the expression in its text
};

// Cuts a text at its expressions.
class piece_reader {
 public:
  explicit piece_reader(std::string_view text) : text_(text) {}

  // Appends what stands before the next expression. Null behind the last one.
  const text_piece* next(std::string& to) {
    for (size_t dollar; (dollar = text_.find('$', at_)) != text_.npos;) {
      to.append(text_, at_, dollar - at_);
      at_ = dollar + 1;
      if (at_ < text_.size() && text_[at_] == '{') {
        size_t length = 0;
        piece_.program = compile_braced_expression(text_.substr(dollar), &length);
        piece_.begin = dollar;
        piece_.end = at_ = dollar + length;
        return &piece_;
      }
      to += '$';
      if (at_ < text_.size() && text_[at_] == ' ') ++at_;  // "$ {" stands for "${"
    }
    to.append(text_, at_);
    at_ = text_.size();
    return nullptr;
  }

 private:
  std::string_view text_;
  size_t at_ = 0;
  text_piece piece_ = {};
};

// Replaces the expressions of a text by their values; `pieces` gives them in order. One whose value makes the
// text longer than allowed stays. The first that fails ends it: the rest is left as it is, and the result is
// that of evaluate_to_text.
template <class Pieces>
int expand(std::string_view text, Pieces pieces, size_t limit, cmd_context* context, std::string& to) {
  while (const text_piece* const piece = pieces.next(to)) {
    const size_t before = to.size();
    if (const int failed = evaluate_to_text(*piece->program, context, to, text.data() + piece->begin)) {
      to.append(text, piece->begin);
      return failed;
    }
    if (to.size() + (text.size() - piece->end) >= limit) {
      to.resize(before);
      to.append(text, piece->begin, piece->end - piece->begin);
    }
  }
  return 0;
}

}  // namespace

int parse_subst_all(char* text, int size, int length, cmd_context* context) {
  const std::string_view whole(text, static_cast<size_t>(length));
  if (whole.find('$') == whole.npos) return 0;
  std::string expanded;
  const int failed = expand(whole, piece_reader(whole), static_cast<size_t>(size), context, expanded);
  memcpy(text, expanded.c_str(), std::min(expanded.size() + 1, static_cast<size_t>(size)));
  return failed ? 1 : 0;
}

// What may stand before the command: "-" for silence, "$name =" for the variable that takes the result.
struct line_prefixes {
  uint32_t flags = 0;
  char result_name[sizeof cmd_context::result_name] = "";
};

// 1 for a malformed result variable. A "$" that begins an expression is none.
static int read_prefixes(char** cursor, bool may_be_quiet, line_prefixes* prefixes) {
  if (may_be_quiet && **cursor == '-') {
    prefixes->flags |= LINE_QUIET;
    ++*cursor;
  }
  if (**cursor != '$' || (*cursor)[1] == '{') return 0;
  ++*cursor;
  if (parse_getidentifier(cursor, prefixes->result_name, sizeof prefixes->result_name) != 0) {
    debug_printf(LOG_SYS_COMMAND, LOG_SEV_ERROR, "error parsing return variable name from %s.\n", *cursor);
    return 1;
  }
  parse_skipwhitespace(cursor);
  if (**cursor != '=') {
    debug_printf(LOG_SYS_COMMAND, LOG_SEV_ERROR, "Missing '=' after return variable name: %s.\n", *cursor);
    return 1;
  }
  ++*cursor;
  parse_skipwhitespace(cursor);
  return 0;
}

static bool runs_nothing(char first) { return !first || first == '#' || first == ':'; }

// Ends the first word in place; what follows it and its white space, or null.
static char* split_word(char* line) {
  while (*line && !is_white(*line)) ++line;
  if (!*line) return nullptr;
  *line++ = 0;
  while (is_white(*line)) ++line;
  return *line ? line : nullptr;
}

int parse_command(char* line, int size, char** command, char** rest, uint32_t* flags, cmd_context* context) {
  *rest = nullptr;
  if (flags) *flags = 0;
  char* const end = line + size;
  parse_skipwhitespace(&line);
  if (runs_nothing(*line)) {
    *command = line + strlen(line);
    return 0;
  }
  line_prefixes prefixes;
  const int malformed = read_prefixes(&line, flags != nullptr, &prefixes);
  memcpy(context->result_name, prefixes.result_name, sizeof context->result_name);
  *command = line;
  if (malformed) return 1;
  if (flags) *flags = prefixes.flags;
  {
    const log_silence quiet(prefixes.flags & LINE_QUIET);
    parse_subst_all(line, static_cast<int>(end - line), static_cast<int>(strlen(line)), context);
  }
  *rest = split_word(line);
  return 0;
}

// 1 when there is nothing to run, as when a command ran.
static int run_command_word(cmd_context* context, uint32_t flags, const char* word, uint32_t hash, char* args,
                            found_command* found = nullptr) {
  if (!*word) return 1;
  if (debug_wanted(LOG_SYS_COMMAND, LOG_SEV_JUNK)) {
    debug_printf(LOG_SYS_COMMAND, LOG_SEV_JUNK, "parsed command: %s: %s\n", word, args ? args : "");
  }
  const log_silence quiet(flags & LINE_QUIET);
  return command_do_hashed(curview, word, hash, args, context, found);
}

int parse_and_run_command_in_curview(cmd_context* context, char* line, int size) {
  char *command, *rest;
  uint32_t flags;
  if (parse_command(line, size, &command, &rest, &flags, context) != 0) {
    tcp_sayerror(context, REPLY_ERROR, "Cannot parse the result variable.");
    return 1;
  }
  return run_command_word(context, flags, command, command_hash(command), rest);
}

int parse_command_push_macroargs(cmd_context* context, const char* name, char* args) {
  var_scope* argv = var_add_array(context->scope, "argv")->as_scope();
  var_add_string(argv, "0", name);
  int count = 1;
  std::string word(args ? strlen(args) + 1 : 1, '\0');
  for (; parse_getstring(&args, word.data(), static_cast<int>(word.size()), "") == 0; ++count) {
    var_add_string(argv, std::to_string(count).c_str(), word.c_str());
  }
  var_add_int(context->scope, "argc", count);
  return 0;
}

int parse_command_pop_macroargs() { return 0; }

// ---- Lines that run again ----

// The text behind the prefixes, cut at its expressions.
struct prepared_line {
  struct piece : text_piece {
    std::string literal;  // before the expression
  };
  line_prefixes prefixes;
  bool empty = false;
  bool malformed = false;
  std::string text;
  std::vector<piece> pieces;
  std::string tail;  // behind the last expression
  // The command's name, when no expression is part of it; then the rest is the arguments alone.
  std::string word;
  uint32_t hash = 0;
  found_command found;
  bool running = false;
  std::string buffer;  // for its text while it runs
};

void prepared_line_delete::operator()(prepared_line* line) const { delete line; }

// Moves the command's name out of the line's first literal text, if it ends there.
static void take_word(prepared_line& line) {
  std::string& first = line.pieces.empty() ? line.tail : line.pieces.front().literal;
  const auto end = std::find_if(first.begin(), first.end(), is_white);
  if (end == first.end() && !line.pieces.empty()) return;
  line.word.assign(first.begin(), end);
  line.hash = command_hash(line.word);
  first.erase(first.begin(), std::find_if_not(end, first.end(), is_white));
}

prepared_line_ptr prepare_line(std::string_view text) {
  prepared_line_ptr line(new prepared_line);
  std::string copy(text);
  char* cursor = copy.data();
  parse_skipwhitespace(&cursor);
  line->empty = runs_nothing(*cursor);
  if (line->empty) return line;
  line->malformed = read_prefixes(&cursor, true, &line->prefixes) != 0;
  if (line->malformed) {
    line->text = text;
    return line;
  }
  line->text = cursor;

  piece_reader reader(line->text);
  std::string literal;
  while (const text_piece* const piece = reader.next(literal)) {
    line->pieces.push_back({*piece, std::exchange(literal, {})});
    if (piece->end == piece->begin) break;  // it fails when it runs, and nothing behind it is looked at
  }
  line->tail = std::move(literal);
  take_word(*line);
  return line;
}

namespace {

// The text of a line under way, in memory that the line keeps. One that runs within itself gets other memory.
class line_text {
 public:
  explicit line_text(prepared_line& line) : line_(line), nested_(std::exchange(line.running, true)) {
    (**this).clear();
  }
  ~line_text() {
    if (!nested_) line_.running = false;
  }
  line_text(const line_text&) = delete;
  line_text& operator=(const line_text&) = delete;
  std::string& operator*() { return nested_ ? own_ : line_.buffer; }

 private:
  prepared_line& line_;
  const bool nested_;
  std::string own_;
};

}  // namespace

// The pieces that a line keeps, for expand().
class kept_pieces {
 public:
  explicit kept_pieces(const prepared_line& line) : line_(line) {}
  const text_piece* next(std::string& to) {
    const bool last = next_ == line_.pieces.size();
    to += last ? line_.tail : line_.pieces[next_].literal;
    return last ? nullptr : &line_.pieces[next_++];
  }

 private:
  const prepared_line& line_;
  size_t next_ = 0;
};

int run_prepared_line(cmd_context* context, prepared_line& line) {
  if (line.empty) return 1;
  line_text buffer(line);
  std::string& text = *buffer;
  if (line.malformed) {
    text = line.text;
    return parse_and_run_command_in_curview(context, text.data(), static_cast<int>(text.size()) + 1);
  }
  memcpy(context->result_name, line.prefixes.result_name, sizeof context->result_name);
  const uint32_t flags = line.prefixes.flags;
  {
    const log_silence quiet(flags & LINE_QUIET);
    expand(line.text, kept_pieces(line), longest_command_line, context, text);
  }
  if (!line.word.empty()) {
    char* args = text.data();
    while (is_white(*args)) ++args;
    return run_command_word(context, flags, line.word.c_str(), line.hash, *args ? args : nullptr,
                            &line.found);
  }
  char* args = split_word(text.data());
  return run_command_word(context, flags, text.data(), command_hash(text.data()), args);
}
