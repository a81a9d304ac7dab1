// Built-in script functions: the error record, the registration of families and readers for their arguments.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "core/vars.h"

struct func_error {
  int code = 0;  // 0 success, 1 warning (logged), 2 error (ends the expression)
  char text[256] = "";
};

// Sets the error (code 2) and returns null, for `return func_fail(error, "...")`.
varentry* func_fail(func_error* error, const char* format, ...) __attribute__((format(printf, 2, 3)));
varentry* func_warn(func_error* error, const char* format, ...) __attribute__((format(printf, 2, 3)));

struct function_row {
  const char* name;
  func_callback function;
};
// Adds a struct of that name with these functions and returns its scope.
template <size_t Count>
var_scope* add_function_family(var_scope* func, const char* name, const function_row (&rows)[Count]) {
  var_scope* family = var_add_struct(func, name)->as_scope();
  for (const function_row& row : rows) var_var_add_function_toscope(family, row.name, row.function);
  return family;
}

// Arguments by position, from 0. The entry, or null when it is missing or empty.
varentry* func_argument(var_list* arguments, int position);
// False when the argument is missing or does not convert.
bool argument_int(var_list* arguments, int position, int32_t* value);
bool argument_double(var_list* arguments, int position, double* value);
// Null when it is missing or no string.
const char* argument_string(var_list* arguments, int position);

ZT_API int func_parse_ef_vector(var_list** cursor, int32_t* vector);

ZT_API varentry* functions_array_entry;  // its scope holds the methods of every array
ZT_API varentry* global_functions_init();
// One per family, in the order in which the tree lists them.
varentry* functions_mirel_init(var_scope* func);
varentry* functions_math_init(var_scope* func);
varentry* functions_color_init(var_scope* func);
varentry* functions_vector_init(var_scope* func);
varentry* functions_array_init(var_scope* func);
varentry* functions_view_init(var_scope* func);
varentry* functions_file_init(var_scope* func);
varentry* functions_system_init(var_scope* func);
varentry* functions_strings_init(var_scope* func);
varentry* functions_oid_init(var_scope* func);
varentry* functions_widget_init(var_scope* func);
varentry* functions_object_init(var_scope* func);
