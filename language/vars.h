// The variable tree: every value that scripts, commands, widgets and modules share by name.
//
// A variable is a `varentry`, a group of variables a `var_scope`; structs and arrays own a scope, so the tree
// nests. Entries either own their value or point at storage of the record that they publish (a view's zoom),
// so that reading and writing the variable reads and writes the live field. The tree relies on the command
// lock.
//
// Entries come from a pool: only the tree makes and frees them. Links and scopeptrs count on their targets,
// so that a destroyed one reads as void or empty; their `value`, and `methods`, change through the functions
// below only. Whoever reorders `entries` by hand calls var_scope_reordered.
#pragma once

#include <charconv>
#include <cstdarg>
#include <cstdint>
#include <memory>

#include "core/export.h"

struct cmd_context;
struct func_error;
struct var_scope;
struct varentry;
struct var_list;

enum var_type : uint32_t {
  VAR_VOID,
  VAR_LINK,
  VAR_INT,
  VAR_DOUBLE,
  VAR_STRING,
  VAR_STRUCT,
  VAR_ARRAY,
  VAR_FUNCTION,
  VAR_SCOPEPTR,
};

ZT_API const char* const var_type_names[];  // by type, ended by null

enum varentry_flags : uint32_t {
  VAR_OWNS_STRING = 0x1,  // an assignment replaces the text by a fresh copy
  VAR_OWNS_VALUE = 0x4,   // freed with the entry, never reallocated
  VAR_OWNS_FUNCARG = 0x10000,
  VAR_FUNCARG_IS_TEXT = 0x20000,  // may be duplicated when the function is assigned
  VAR_GONE = 0x80000000,          // destroyed, but still linked to: reads as void
};

// What a script function looks like. It leaves its result in `result_scope` under `result_name` and returns
// that entry, or returns an existing variable, or null for void.
using func_callback = varentry* (*)(varentry* function, varentry* self, var_list* arguments,
                                    cmd_context* context, var_scope* result_scope, const char* result_name,
                                    func_error* error);

// Asked by var_set before a change; nonzero refuses it. `incoming` points at the new int32_t or double, or is
// the new text, link target or scope itself.
using var_check = int (*)(varentry* entry, const void* incoming);

// Two cache lines: what a lookup reads, then the rest.
struct alignas(64) varentry {
  var_scope* scope;
  void* value;
  uint32_t hash;  // CRC-32 of the name
  var_type type;
  uint32_t flags;
  uint32_t links;  // links that point here; a destroyed entry stays as an empty shell until the last is gone
  char name[32];

  union {
    int32_t integer;
    double real;
    char bytes[24];
    struct {
      double minimum, maximum;
    } range;  // of a number by reference that var_within_range checks
  } local;    // the value of an int, a double or a short text that the entry owns
  var_check check;
  void (*notify)(varentry*);
  void* funcarg;
  var_scope* methods;  // searched last by method calls
  int32_t maxlen;      // a text by reference: size of the caller's buffer; 0: constant, no assignment
  int32_t slot;        // where `scope` holds the entry

  int32_t& as_int() const { return *static_cast<int32_t*>(value); }
  double& as_double() const { return *static_cast<double*>(value); }
  const char* as_string() const { return static_cast<const char*>(value); }
  var_scope* as_scope() const { return static_cast<var_scope*>(value); }
  varentry* as_link() const { return static_cast<varentry*>(value); }
  func_callback as_function() const { return reinterpret_cast<func_callback>(value); }
  bool has_scope() const {
    return (type == VAR_STRUCT || type == VAR_ARRAY || type == VAR_SCOPEPTR) && value;
  }
};
static_assert(sizeof(varentry) == 128);

struct var_index;  // names to slots, kept for large scopes only

struct var_scope {
  var_scope* parent;
  int32_t capacity;
  int32_t count;
  varentry** entries;
  var_index* index;
  uint32_t holders;  // scopeptrs and objects that use it as their methods
  bool gone;         // destroyed, and empty until the last holder is gone
};

// One argument of a call; the entry is null for an empty argument.
struct var_list {
  var_list* next;
  varentry* entry;
};

ZT_API var_scope* rootscope;

// Scopes.
ZT_API var_scope* var_scope_create();
ZT_API int var_scope_destroy(var_scope* scope);
struct var_scope_delete {
  void operator()(var_scope* scope) const { var_scope_destroy(scope); }
};
using var_scope_ptr = std::unique_ptr<var_scope, var_scope_delete>;
ZT_API int var_scope_makeempty(var_scope* scope);
ZT_API void var_scope_sort(var_scope* scope);  // numbers by value, then names by their bytes
ZT_API int var_var_scope_extend(var_scope* scope);
// Moves all to the end of the destination, or nothing (1) without memory.
ZT_API int var_scope_move_entries(var_scope* destination, var_scope* source);
ZT_API void var_scope_reordered(var_scope* scope);  // after a change of `entries` by hand
// Deep copies. The second assigns to variables that are there already with the same type.
ZT_API int var_scope_copy_byvalue(var_scope* destination, const var_scope* source);
ZT_API int var_scope_addcopy_byvalue(var_scope* destination, const var_scope* source);
// Does a member, at any depth, show a field of the program's records or tell somebody of its changes? Then
// the members must stay: they take the values of those of the same name, converted to their own types.
ZT_API int var_scope_is_bound(const var_scope* scope);
ZT_API void var_scope_take_values(var_scope* destination, const var_scope* source);

// Adding. By reference the storage stays the caller's, who removes the entry before it goes; but a struct or
// an array takes over its scope once it is added. var_borrow_scope makes one that shares another's.
ZT_API varentry* var_var_add_toscope_byref(var_scope* scope, const char* name, uint32_t type, void* value);
ZT_API varentry* var_borrow_scope(var_scope* scope, const char* name, var_type type, var_scope* members);
ZT_API varentry* var_var_add_toscope_byvalue(var_scope* scope, const char* name, uint32_t type, ...);
ZT_API varentry* var_var_add_toscope_byvalue_va(var_scope* scope, const char* name, uint32_t type,
                                                va_list value);
ZT_API varentry* var_var_add_function_toscope(var_scope* scope, const char* name, func_callback callback);
ZT_API varentry* var_var_add_vector_toscope_byref(var_scope* scope, const char* name, double* vector);
ZT_API varentry* var_var_add_vector_toscope_byvalue(var_scope* scope, const char* name, const double* vector);
ZT_API varentry* var_var_add_ef_vector_toscope_byref(var_scope* scope, const char* name, int32_t* vector);
ZT_API int var_add_var_toscope(var_scope* scope, varentry* entry);
ZT_API void varentry_init(varentry* entry);

// The same for C++ callers, without varargs.
ZT_API varentry* var_add_void(var_scope* scope, const char* name);
ZT_API varentry* var_add_int(var_scope* scope, const char* name, int32_t value);
ZT_API varentry* var_add_double(var_scope* scope, const char* name, double value);
ZT_API varentry* var_add_string(var_scope* scope, const char* name, const char* value);
ZT_API varentry* var_add_struct(var_scope* scope, const char* name);  // new empty scope in it
ZT_API varentry* var_add_array(var_scope* scope, const char* name);

// "0", "1", ...: what the members of arrays are called.
class var_number_name {
 public:
  explicit var_number_name(int number) { *std::to_chars(text_, text_ + sizeof text_ - 1, number).ptr = 0; }
  operator const char*() const { return text_; }

 private:
  char text_[12];
};

// Finding. Every lookup returns the first match in slot order.
ZT_API varentry* var_var_find_inscope(const var_scope* scope, const char* name);  // follows links
ZT_API varentry* var_var_find_link_inscope(const var_scope* scope, const char* name);
ZT_API varentry* var_find_hashed(const var_scope* scope, const char* name,
                                 uint32_t hash);  // links not followed
// A member or method of an object, links followed: its own, then one of its "_vft", then one of the methods
// that all of its kind have.
varentry* var_find_member(const varentry* object, const char* name, uint32_t hash);
ZT_API varentry* var_var_find_inscope_bynumber(const var_scope* scope, int index);
ZT_API int var_var_find_index_inscope(const var_scope* scope, const varentry* entry);
ZT_API int var_var_is_inscope(const var_scope* scope, const varentry* entry);
ZT_API varentry* var_var_dereflinks(varentry* entry);
// Depth first through structs and arrays.
ZT_API varentry* var_var_find_funcarg_recursive_inscope(const var_scope* scope, const void* funcarg);
// The scope of the struct, array or scopeptr that an expression such as "$root.module" names, or null.
ZT_API var_scope* var_find_scope_inscope(var_scope* scope, const char* path, cmd_context* context);

// Changing and removing. The typed setters do the same as var_set for an entry of that type.
ZT_API int var_set(varentry* entry, ...);
ZT_API int var_set_int(varentry* entry, int32_t value);
ZT_API int var_set_double(varentry* entry, double value);
ZT_API int var_set_string(varentry* entry, const char* value);
ZT_API int var_set_pointer(varentry* entry, void* value);  // link and scopeptr
ZT_API void var_bind(varentry* link, varentry* target);    // no callbacks
ZT_API void var_set_methods(varentry* entry, var_scope* methods);
// Gives a struct or array the members of `scope`, which ends, instead of its own.
ZT_API void var_replace_scope(varentry* entry, var_scope* scope);
ZT_API int var_rename(varentry* entry, const char* name);
// Points the link member of an array variable at another member, or at nothing.
ZT_API int var_setlink_inarray(var_scope* scope, const char* array, const char* link, const char* target);
ZT_API int var_var_swap_inscope_bynumber(var_scope* scope, int first, int second);
ZT_API int var_var_destroy_inscope(var_scope* scope, varentry* entry);
ZT_API void varentry_destroy(varentry* entry);
// Takes the entry out of its scope; the caller owns it. Null when it is not there.
ZT_API varentry* var_take_fromscope(var_scope* scope, varentry* entry);
// For somebody who needs the record across code that may destroy the variable; it then reads as void.
inline void var_hold(varentry* entry) { ++entry->links; }
ZT_API void var_release(varentry* entry);
// Called for each entry that changes or is destroyed while somebody synchronises entries; null otherwise.
extern void (*varentry_changed)(varentry*);
extern void (*varentry_destroyed)(varentry*);

// Conversions: 0, or 1 for a type that has none (the output is then untouched).
ZT_API int var_toint(const varentry* entry, int32_t* value);
ZT_API int var_todouble(const varentry* entry, double* value);
ZT_API int var_tostring(const varentry* entry, char* buffer, int size);

// Calls.
ZT_API varentry* var_call_function(varentry* entry, varentry* self, var_list* arguments, cmd_context* context,
                                   var_scope* result_scope, const char* result_name, func_error* error);
ZT_API varentry* var_call_method(varentry* function, varentry* object, const char* method,
                                 var_list* arguments, cmd_context* context, var_scope* result_scope,
                                 const char* result_name, func_error* error);
// Adds the array "argv": the text, then links to the arguments.
ZT_API int var_list2argv(var_scope* scope, const char* first, var_list* list);
ZT_API var_list* var_list_create(varentry* entry);  // one node; null without memory
ZT_API int var_list_free(var_list* list);
// Adds a deep copy of the entry.
ZT_API int var_copy_byvalue(var_scope* destination, const varentry* entry);

// Text form of a scope, through the "puts" and "gets" methods of a file object.
ZT_API void var_serialize_scope(const var_scope* scope, int level, varentry* file, cmd_context* context);
ZT_API int var_deserialize_scope(var_scope* scope, varentry* file, cmd_context* context);
