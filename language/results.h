// What a command leaves for the script that ran it, besides its reply lines.
//
// The rc_ functions write a value under the context's result name into the context's scope; without a result
// name they do nothing, so handlers call them unconditionally. The rootvar_ functions do the same for a named
// variable of the root scope.
#pragma once

#include <cstdint>

#include "core/export.h"

struct cmd_context;
struct var_scope;
struct varentry;

ZT_API varentry* rc_set_int(cmd_context* context, int value);
ZT_API varentry* rc_set_double(cmd_context* context, double value);
ZT_API varentry* rc_set_string(cmd_context* context, const char* value);
ZT_API void rc_set_intvector(cmd_context* context, int x, int y, int z);
ZT_API void rc_set_vector(cmd_context* context, double x, double y, double z);
ZT_API void rc_set_color(cmd_context* context, int r, int g, int b);
ZT_API void rc_set_color_a(cmd_context* context, int r, int g, int b, int a);
ZT_API void rc_set_singletype_struct(cmd_context* context, int type, int count, ...);  // name, value
ZT_API void rc_set_struct(cmd_context* context, int count, ...);                       // type, name, value
ZT_API void rc_set_intarray(cmd_context* context, int count, const int32_t* values);
ZT_API void rc_set_vectorarray(cmd_context* context, int count, const double* values);
ZT_API var_scope* rc_setup_array(cmd_context* context);
ZT_API var_scope* rc_setup_struct(cmd_context* context);
ZT_API void rc_delete(cmd_context* context);

ZT_API varentry* rootvar_set_int(const char* name, int value);
ZT_API varentry* rootvar_set_double(const char* name, double value);
ZT_API varentry* rootvar_set_string(const char* name, const char* value);
ZT_API varentry* rootvar_set_intarray(const char* name, int count, const int32_t* values);
ZT_API varentry* rootvar_set_doublearray(const char* name, int count, const double* values);
ZT_API var_scope* rootvar_setup_array(const char* name);
ZT_API var_scope* rootvar_setup_struct(const char* name);
ZT_API int rootvar_get_int(const char* name, int* value);
