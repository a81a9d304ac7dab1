// The text form of a scope: one typed line for each variable, members indented below their struct.
//
//   (int)               a: 5
//   (struct)          pos: {
//     (double)            x: 1.500000
//   }
//
// The names of types have 11 characters and variable names at least 10.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <string_view>

#include "core/log.h"
#include "core/numbers.h"
#include "core/tokenise.h"
#include "language/functions.h"
#include "language/var_storage.h"
#include "language/vars.h"

namespace {

// File objects hand out lines in pieces of at least this length. Longer texts are quoted, so that the reader
// sees where they end.
constexpr size_t shortest_piece = 8191;

struct text_delete {
  void operator()(char* text) const { free(text); }
};

std::string escaped(const char* text, bool force = false) {
  char* result = nullptr;
  if (parse_string_makeescaped(text, &result, force) != 0) throw std::bad_alloc();
  return std::unique_ptr<char, text_delete>(result).get();
}

// A scope for the arguments and results of calls to a file object.
class file_calls {
 public:
  file_calls(varentry* file, cmd_context* context)
      : file_(file), context_(context), scope_(var_scope_create()) {}
  ~file_calls() { var_scope_destroy(scope_); }
  file_calls(const file_calls&) = delete;
  file_calls& operator=(const file_calls&) = delete;

  explicit operator bool() const { return scope_; }

  // False when the file takes no more.
  bool put(const std::string& line) {
    if (!file_) return fputs(line.c_str(), stderr) >= 0;
    var_list arguments = {nullptr, var_add_string(scope_, "", line.c_str())};
    call("puts", &arguments);
    var_scope_makeempty(scope_);
    return error_.code != 2;
  }

  // False at the end of the input.
  bool get(std::string* line) {
    var_scope_makeempty(scope_);
    call("gets", nullptr);
    const varentry* result = var_var_find_inscope(scope_, "result");
    if (!result || result->type != VAR_STRING) return false;
    *line = result->as_string();
    return true;
  }

 private:
  void call(const char* method, var_list* arguments) {
    var_call_method(nullptr, file_, method, arguments, context_, scope_, "result", &error_);
    if (error_.code) debug_printf(LOG_SYS_VARS, LOG_SEV_WARNING, "%s\n", error_.text);
  }

  varentry* file_;
  cmd_context* context_;
  var_scope* scope_;
  func_error error_;
};

// ---- Writing ----

std::string value_text(const varentry* entry) {
  char number[max_fixed_text];
  switch (entry->type) {
    case VAR_VOID:
      return "(void)";
    case VAR_INT:
      return {number, write_int(number, entry->as_int())};
    case VAR_DOUBLE:
      return {number, write_fixed(number, entry->as_double())};
    case VAR_STRING:
      if (!entry->value) return "(null)";
      return escaped(entry->as_string(), strlen(entry->as_string()) > shortest_piece / 2);
    case VAR_STRUCT:
    case VAR_ARRAY:
      return "{";
    default:
      return "(cannot serialize)";
  }
}

std::string line_of(const varentry* entry, const std::string& indentation) {
  const std::string word =
      std::string("(") + (entry->type <= VAR_SCOPEPTR ? var_type_names[entry->type] : "unknown") + ")";
  // A name with blanks takes its colon into the quotes: that is how it is read back.
  std::string name = entry->name;
  if (!name.empty() && string_needs_escaping(entry->name)) {
    name = escaped((name + ":").c_str(), true);
  } else {
    name += ":";
  }
  char head[192];
  snprintf(head, sizeof head, "%-11s%11s ", word.c_str(), name.c_str());
  return indentation + head + value_text(entry) + "\n";
}

bool write_scope(const var_scope* scope, int level, file_calls& file) {
  const nesting deeper;
  const std::string indentation(level > 1 ? 2 * static_cast<size_t>(level - 1) : 0, ' ');
  for (int slot = 0; slot < scope->count; ++slot) {
    const varentry* entry = scope->entries[slot];
    if (!file.put(line_of(entry, indentation))) return false;
    if (entry->type != VAR_STRUCT && entry->type != VAR_ARRAY) continue;
    if (level != 0 && entry->value && !deeper.too_deep()) {
      if (!write_scope(entry->as_scope(), level + 1, file)) return false;
    }
    if (!file.put(indentation + "}\n")) return false;
  }
  return true;
}

// ---- Reading ----

bool has_open_quote(const char* text) {
  bool open = false;
  for (; *text; ++text) {
    if (*text == '"') open = !open;
    if (open && *text == '\\' && text[1]) ++text;
  }
  return open;
}

bool read_scope(var_scope* scope, file_calls& file);

bool read_members(var_scope* scope, const char* name, var_type type, file_calls& file) {
  var_scope* members = var_scope_create();
  if (!members) return false;
  if (read_scope(members, file) && var_var_add_toscope_byref(scope, name, type, members)) return true;
  var_scope_destroy(members);
  return false;
}

bool read_text(var_scope* scope, const char* name, std::string line, size_t from, file_calls& file) {
  std::string more;
  for (size_t length = line.size(); length >= shortest_piece && has_open_quote(line.c_str() + from);) {
    if (!file.get(&more)) break;
    length = more.size();
    line += more;
  }
  std::string text(line.size() + 1, 0);
  char* cursor = line.data() + from;
  return parse_getstring(&cursor, text.data(), static_cast<int>(text.size()), nullptr) == 0 &&
         var_add_string(scope, name, text.c_str());
}

// The rest of the line after the type's name.
bool read_variable(var_scope* scope, std::string_view type, const std::string& line, char* cursor,
                   file_calls& file) {
  char name[128];
  if (parse_getstring(&cursor, name, sizeof name, nullptr) != 0) return false;
  const size_t length = strlen(name);
  if (length == 0 || name[length - 1] != ':') return false;
  name[length - 1] = 0;

  if (type == "(struct)") return read_members(scope, name, VAR_STRUCT, file);
  if (type == "(array)") return read_members(scope, name, VAR_ARRAY, file);
  if (type == "(string)") {
    return read_text(scope, name, line, static_cast<size_t>(cursor - line.data()), file);
  }
  if (type == "(int)") {
    int32_t value;
    return parse_getsint(&cursor, &value) == 0 && var_add_int(scope, name, value);
  }
  if (type == "(double)") {
    double value;
    return parse_getdouble(&cursor, &value) == 0 && var_add_double(scope, name, value);
  }
  return true;
}

// Up to a line "}" or the end of the input. False for a malformed line.
bool read_scope(var_scope* scope, file_calls& file) {
  const nesting deeper;
  if (deeper.too_deep()) return false;
  for (std::string line; file.get(&line);) {
    char* cursor = line.data();
    char type[32];
    const int found = parse_getstring(&cursor, type, sizeof type, nullptr);
    if (found < 0) return false;
    if (found > 0 || !type[0]) continue;
    const std::string_view word = type;
    if (word == "}") return true;
    if (word.front() != '(' || word.back() != ')') return false;
    if (!read_variable(scope, word, line, cursor, file)) return false;
  }
  return true;
}

}  // namespace

void var_serialize_scope(const var_scope* scope, int level, varentry* file, cmd_context* context) {
  if (!scope) {
    debug_printf(LOG_SYS_VARS, LOG_SEV_ERROR, "AIEEE - var_serialize_scope NULL scope.\n");
    return;
  }
  file_calls calls(file, context);
  if (calls) write_scope(scope, level, calls);
}

int var_deserialize_scope(var_scope* scope, varentry* file, cmd_context* context) {
  file_calls calls(file, context);
  return calls && read_scope(scope, calls) ? 0 : 1;
}
