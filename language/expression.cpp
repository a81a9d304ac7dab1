#include "language/expression.h"

#include <array>
#include <cstring>
#include <functional>
#include <string>

#include "language/expression_machine.h"
#include "language/expression_program.h"

using expressions::form;
using expressions::machine;

std::string string_literal(std::string_view text) {
  std::string result = "\"";
  for (const char character : text) {
    switch (character) {
      case '"':
      case '\\':
        result += '\\';
        result += character;
        break;
      case '\n':
        result += "\\n";
        break;
      case '\r':
        result += "\\r";
        break;
      default:
        result += character;
    }
  }
  return result + '"';
}

// ---- Programs by their text ----

// The newest program of each hash. One that nobody else holds gives its memory to its successor, so that
// texts that are never seen again cost no allocation. The command lock guards it.
static expression_ptr program_of(std::string_view text, form kind) {
  constexpr size_t max_length = 500;  // longer ones are not kept
  struct row {
    form kind;
    std::shared_ptr<expression> program;
  };
  static std::array<row, 1024> cache;

  row unkept = {};
  row& place = text.size() > max_length ? unkept : cache[std::hash<std::string_view>()(text) % cache.size()];
  if (place.program && place.kind == kind && place.program->source == text) return place.program;
  std::shared_ptr<expression> program = std::move(place.program);
  if (!program || program.use_count() > 1) program = std::make_shared<expression>();
  program->compile(text, kind);
  place = {kind, program};
  return program;
}

// The "${...}" with which the text begins. Nothing behind the first "}" outside a string can matter.
static std::string_view braced_part(std::string_view text) {
  size_t end = text.find('}');
  if (text.substr(0, end).find('"') != text.npos) {
    bool quoted = false;
    for (end = 0; end < text.size() && (quoted || text[end] != '}'); ++end) {
      if (text[end] == '"') quoted = !quoted;
      if (text[end] == '\\' && quoted) ++end;
    }
  }
  return end < text.size() ? text.substr(0, end + 1) : text;
}

expression_ptr compile_braced_expression(std::string_view text, size_t* length) {
  expression_ptr program = program_of(braced_part(text), form::braced);
  if (length) *length = program->length;
  return program;
}

// ---- Evaluation ----

int evaluate_to_text(const expression& program, cmd_context* context, std::string& text, const char* source) {
  machine run(program, source ? source : program.source.c_str(), context, nullptr);
  const int failed = run.run();
  if (failed) return failed;
  char buffer[max_fixed_text];
  text += run.result_text(buffer);
  return 0;
}

int formula_parser2(char** cursor, char** value, cmd_context* context) {
  // Most expressions hold no string, and end at the first brace: the rest of the line is not looked at.
  const char* const brace = strchr(*cursor, '}');
  const bool simple = brace && !memchr(*cursor, '"', static_cast<size_t>(brace - *cursor));
  const std::string_view text =
      simple ? std::string_view(*cursor, static_cast<size_t>(brace + 1 - *cursor)) : braced_part(*cursor);
  const expression_ptr program = program_of(text, form::braced);
  machine run(*program, *cursor, context, nullptr);
  if (value) *value = nullptr;
  const int failed = run.run();
  if (failed || !value) return failed;
  char buffer[max_fixed_text];
  const std::string_view result = run.result_text(buffer);
  char* copy = static_cast<char*>(malloc(result.size() + 1));
  if (!copy) return 1;
  memcpy(copy, result.data(), result.size());
  copy[result.size()] = 0;
  *value = copy;
  *cursor += program->length;
  return 0;
}

int parse_expression_ve(const char* text, varentry** result, var_scope* scope, cmd_context* context) {
  const expression_ptr program = program_of(text, form::plain);
  machine run(*program, text, context, scope);
  const int failed = run.run();
  if (!failed && result) *result = run.result_entry();
  return failed;
}

int parse_expression_arglist_vl(const char* text, var_list** result, var_scope* scope, cmd_context* context) {
  const expression_ptr program = program_of(text, form::arguments);
  machine run(*program, text, context, scope);
  const int failed = run.run();
  if (!failed && result) *result = run.result_list();
  return failed;
}
