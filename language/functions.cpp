#include "language/functions.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <string>

static void report(func_error* error, int code, const char* format, va_list arguments) {
  error->code = code;
  vsnprintf(error->text, sizeof error->text, format, arguments);
}

varentry* func_fail(func_error* error, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  report(error, 2, format, arguments);
  va_end(arguments);
  return nullptr;
}

varentry* func_warn(func_error* error, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  report(error, 1, format, arguments);
  va_end(arguments);
  return nullptr;
}

// False when a member of that name is no integer; a missing one is left alone.
static bool read_index_member(const var_scope* scope, const std::string& name, int32_t& value) {
  const varentry* member = var_var_find_inscope(scope, name.c_str());
  return !member || var_toint(member, &value) == 0;
}

int func_parse_ef_vector(var_list** cursor, int32_t* vector) {
  if (!cursor || !*cursor || !(*cursor)->entry) return 1;
  std::fill_n(vector, 8, 0);

  const varentry* entry = (*cursor)->entry;
  if (entry->has_scope() && entry->type != VAR_SCOPEPTR) {
    const var_scope* scope = entry->as_scope();
    for (int i = 0; i < 3; ++i) {
      if (!read_index_member(scope, std::string(1, "xyz"[i]), vector[i])) return 1;
    }
    for (int i = 0; i < 8; ++i) {
      if (!read_index_member(scope, std::to_string(i), vector[i])) return 1;
    }
    *cursor = (*cursor)->next;
    return 0;
  }
  for (int i = 0; i < 8 && *cursor && (*cursor)->entry; ++i) {
    if (var_toint((*cursor)->entry, &vector[i]) != 0) return 1;
    *cursor = (*cursor)->next;
  }
  return 0;
}

varentry* global_functions_init() {
  var_scope* func = var_add_struct(rootscope, "func")->as_scope();
  // The order in which scripts see them.
  functions_debug_init(func);
  functions_var_init(func);
  functions_mirel_init(func);
  functions_math_init(func);
  functions_color_init(func);
  functions_vector_init(func);
  functions_array_init(func);
  functions_view_init(func);
  functions_file_init(func);
  functions_system_init(func);
  functions_strings_init(func);
  functions_oid_init(func);
  functions_widget_init(func);
  return functions_object_init(func);
}
