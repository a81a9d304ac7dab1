// The built-in functions that scripts find under $root.func: their error record and the registration of the
// families.
//
// How to write one: functions/adapter.h.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/export.h"
#include "language/vars.h"

struct func_error {
  int code = 0;  // 0 success, 1 warning (logged), 2 error (ends the expression)
  char text[256] = "";
};

// Sets the error (code 2) and returns null, for `return func_fail(error, "...")`.
varentry* func_fail(func_error* error, const char* format, ...) ZT_PRINTF(2, 3);
varentry* func_warn(func_error* error, const char* format, ...) ZT_PRINTF(2, 3);

struct function_row {
  const char* name;
  func_callback function;
};

// Adds the functions to a struct's scope and returns the last one's entry.
template <size_t Count>
varentry* add_functions(var_scope* family, const function_row (&rows)[Count]) {
  varentry* last = nullptr;
  for (const function_row& row : rows) last = var_var_add_function_toscope(family, row.name, row.function);
  return last;
}

// Reads an n-dimensional index, eight numbers: from a struct or array with the members "x", "y", "z" or "0"
// to "7", or from as many arguments. Moves the cursor past what it read; 1 when there is nothing or a part
// is no integer.
ZT_API int func_parse_ef_vector(var_list** cursor, int32_t* vector);

ZT_API varentry* functions_array_entry;  // its scope holds the methods of every array
ZT_API varentry* functions_view_entry;   // and this one's those of every view

// Builds $root.func. Comes before anything that makes an array.
ZT_API varentry* global_functions_init();

// One per family; each adds its own struct.
varentry* functions_debug_init(var_scope* func);
varentry* functions_var_init(var_scope* func);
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

// Adds the struct "env" of the system family to any scope.
ZT_API varentry* functions_system_env_init(var_scope* scope);
