// Variables: making, changing, converting and copying them.
#include "language/vars.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string>
#include <string_view>

#include "core/identifiers.h"
#include "core/log.h"
#include "core/numbers.h"
#include "language/functions.h"
#include "language/var_fields.h"
#include "language/var_storage.h"

const char* const var_type_names[] = {"void",   "link",  "int",      "double",   "string",
                                      "struct", "array", "function", "scopeptr", nullptr};

void set_entry_name(varentry* entry, const char* name) {
  size_t length = 0;
  for (; name && name[length] && length < sizeof entry->name - 1; ++length)
    entry->name[length] = name[length];
  entry->name[length] = 0;
  entry->hash = crc32_text({entry->name, length});
}

// ---- Adding ----

varentry* var_var_add_toscope_byref(var_scope* scope, const char* name, uint32_t type, void* value) {
  if (!scope) {
    debug_printf(LOG_SYS_VARS, LOG_SEV_ERROR, "AIEEE - var_var_add_toscope_byref NULL scope.\n");
    return nullptr;
  }
  varentry* entry = allocate_entry();
  if (!entry) return nullptr;
  entry->type = static_cast<var_type>(type);
  if (type == VAR_LINK) {
    var_bind(entry, static_cast<varentry*>(value));
  } else if (type == VAR_SCOPEPTR) {
    point_at_scope(entry, static_cast<var_scope*>(value));
  } else {
    entry->value = value;
  }
  if (type == VAR_ARRAY && functions_array_entry) var_set_methods(entry, functions_array_entry->as_scope());
  set_entry_name(entry, name);
  if (var_add_var_toscope(scope, entry) == 0) return entry;
  if (type == VAR_STRUCT || type == VAR_ARRAY) entry->value = nullptr;  // still the caller's
  varentry_destroy(entry);
  return nullptr;
}

varentry* var_borrow_scope(var_scope* scope, const char* name, var_type type, var_scope* members) {
  varentry* const entry = var_var_add_toscope_byref(scope, name, type, members);
  if (!entry) return nullptr;
  entry->flags |= VAR_BORROWS_SCOPE;
  hold_scope(members);
  return entry;
}

varentry* var_add_void(var_scope* scope, const char* name) {
  return var_var_add_toscope_byref(scope, name, VAR_VOID, nullptr);
}

varentry* var_add_int(var_scope* scope, const char* name, int32_t value) {
  varentry* entry = var_var_add_toscope_byref(scope, name, VAR_INT, nullptr);
  if (!entry) return nullptr;
  entry->local.integer = value;
  entry->value = &entry->local;
  return entry;
}

varentry* var_add_double(var_scope* scope, const char* name, double value) {
  varentry* entry = var_var_add_toscope_byref(scope, name, VAR_DOUBLE, nullptr);
  if (!entry) return nullptr;
  entry->local.real = value;
  entry->value = &entry->local;
  return entry;
}

// Short texts live in the entry. The new text may be a part of the old one.
static bool store_text(varentry* entry, const char* text) {
  const size_t size = strlen(text) + 1;
  char* storage = size <= sizeof entry->local.bytes ? entry->local.bytes : static_cast<char*>(malloc(size));
  if (!storage) return false;
  memmove(storage, text, size);
  if (entry->value != &entry->local) free(entry->value);
  entry->value = storage;
  return true;
}

varentry* var_add_string(var_scope* scope, const char* name, const char* value) {
  varentry* entry = var_var_add_toscope_byref(scope, name, VAR_STRING, nullptr);
  if (!entry) return nullptr;
  entry->flags = VAR_OWNS_STRING;
  if (!value) {
    debug_printf(LOG_SYS_VARS, LOG_SEV_WARNING,
                 "called var_var_add_toscope_byvalue_va for string %s with NULL string pointer.\n", name);
    value = "";
  }
  if (store_text(entry, value)) return entry;
  var_var_destroy_inscope(scope, entry);
  return nullptr;
}

static varentry* add_with_scope(var_scope* scope, const char* name, var_type type) {
  var_scope* members = var_scope_create();
  if (!members) return nullptr;
  varentry* entry = var_var_add_toscope_byref(scope, name, type, members);
  if (!entry) var_scope_destroy(members);
  return entry;
}

varentry* var_add_struct(var_scope* scope, const char* name) {
  return add_with_scope(scope, name, VAR_STRUCT);
}
varentry* var_add_array(var_scope* scope, const char* name) { return add_with_scope(scope, name, VAR_ARRAY); }

varentry* var_var_add_toscope_byvalue_va(var_scope* scope, const char* name, uint32_t type, va_list value) {
  switch (type) {
    case VAR_VOID:
      return var_add_void(scope, name);
    case VAR_INT:
      return var_add_int(scope, name, va_arg(value, int));
    case VAR_DOUBLE:
      return var_add_double(scope, name, va_arg(value, double));
    case VAR_STRING:
      return var_add_string(scope, name, va_arg(value, const char*));
    default:
      debug_printf(LOG_SYS_VARS, LOG_SEV_ERROR, "Var of type %d can't be allocated by value.\n",
                   static_cast<int>(type));
      return nullptr;
  }
}

varentry* var_var_add_toscope_byvalue(var_scope* scope, const char* name, uint32_t type, ...) {
  va_list value;
  va_start(value, type);
  varentry* entry = var_var_add_toscope_byvalue_va(scope, name, type, value);
  va_end(value);
  return entry;
}

varentry* var_var_add_function_toscope(var_scope* scope, const char* name, func_callback callback) {
  return var_var_add_toscope_byref(scope, name, VAR_FUNCTION, reinterpret_cast<void*>(callback));
}

static const char* const axis_names[] = {"x", "y", "z"};

varentry* var_var_add_vector_toscope_byref(var_scope* scope, const char* name, double* vector) {
  varentry* entry = var_add_struct(scope, name);
  if (!entry) return nullptr;
  for (int i = 0; i < 3; ++i) {
    var_var_add_toscope_byref(entry->as_scope(), axis_names[i], VAR_DOUBLE, vector + i);
  }
  return entry;
}

varentry* var_var_add_vector_toscope_byvalue(var_scope* scope, const char* name, const double* vector) {
  varentry* entry = var_add_struct(scope, name);
  if (!entry) return nullptr;
  for (int i = 0; i < 3; ++i) var_add_double(entry->as_scope(), axis_names[i], vector[i]);
  return entry;
}

varentry* var_var_add_ef_vector_toscope_byref(var_scope* scope, const char* name, int32_t* vector) {
  varentry* entry = var_add_array(scope, name);
  if (!entry) return nullptr;
  for (int i = 0; i < 8; ++i) {
    var_var_add_toscope_byref(entry->as_scope(), var_number_name(i), VAR_INT, vector + i);
  }
  return entry;
}

// ---- Changing ----

// Where in a scope a variable lies, such as "view.Main.zoom"; empty when it is not there.
static std::string path_in(const var_scope& scope, const varentry& entry, int depth = 0) {
  constexpr int deepest = 8;
  if (&scope == entry.scope) return entry.name;
  for (const varentry* const each : std::span(scope.entries, scope.count)) {
    if (depth == deepest || (each->type != VAR_STRUCT && each->type != VAR_ARRAY) || !each->value) continue;
    const std::string path = path_in(*each->as_scope(), entry, depth + 1);
    if (!path.empty()) return std::string(each->name) + "." + path;
  }
  return {};
}

// Assignments give no error, so the log has to say why nothing changed.
static bool refused(varentry* entry, const void* incoming) {
  if (!entry->check || entry->check(entry, incoming) == 0) return false;
  std::string path = rootscope ? path_in(*rootscope, *entry) : "";
  if (path.empty()) path = entry->name;
  if (entry->check == var_within_range) {
    const auto [minimum, maximum] = entry->local.range;
    debug_printf(LOG_SYS_VARS, LOG_SEV_WARNING, "%s keeps its value: it takes %g to %g.\n", path.c_str(),
                 minimum, maximum);
  } else {
    debug_printf(LOG_SYS_VARS, LOG_SEV_WARNING, "%s keeps its value: it does not take the new one.\n",
                 path.c_str());
  }
  return true;
}

void (*varentry_changed)(varentry*);

static int changed(varentry* entry) {
  if (varentry_changed) varentry_changed(entry);
  if (entry->notify) entry->notify(entry);
  return 0;
}

int var_set_int(varentry* entry, int32_t value) {
  if (entry->type != VAR_INT || refused(entry, &value)) return 1;
  entry->as_int() = value;
  return changed(entry);
}

int var_set_double(varentry* entry, double value) {
  if (entry->type != VAR_DOUBLE || refused(entry, &value)) return 1;
  entry->as_double() = value;
  return changed(entry);
}

int var_set_string(varentry* entry, const char* value) {
  if (entry->type != VAR_STRING || refused(entry, value)) return 1;
  if (value == entry->value) return changed(entry);
  if (!value) value = "";
  if (entry->flags & VAR_OWNS_STRING) {
    if (!store_text(entry, value)) return 1;
  } else {
    if (entry->maxlen <= 0 || !entry->value) return 1;
    const size_t length = strnlen(value, static_cast<size_t>(entry->maxlen) - 1);
    char* buffer = static_cast<char*>(entry->value);
    memmove(buffer, value, length);
    buffer[length] = 0;
  }
  return changed(entry);
}

void var_bind(varentry* link, varentry* target) {
  varentry* old = link->as_link();
  if (target) var_hold(target);
  link->value = target;
  if (old) var_release(old);
}

int var_set_pointer(varentry* entry, void* value) {
  if ((entry->type != VAR_LINK && entry->type != VAR_SCOPEPTR) || refused(entry, value)) return 1;
  if (entry->type == VAR_LINK) {
    var_bind(entry, static_cast<varentry*>(value));
  } else {
    point_at_scope(entry, static_cast<var_scope*>(value));
  }
  return changed(entry);
}

int var_set(varentry* entry, ...) {
  if (!entry) return 1;
  va_list value;
  va_start(value, entry);
  int result = 1;
  switch (entry->type) {
    case VAR_INT:
      result = var_set_int(entry, va_arg(value, int));
      break;
    case VAR_DOUBLE:
      result = var_set_double(entry, va_arg(value, double));
      break;
    case VAR_STRING:
      result = var_set_string(entry, va_arg(value, const char*));
      break;
    case VAR_LINK:
    case VAR_SCOPEPTR:
      result = var_set_pointer(entry, va_arg(value, void*));
      break;
    default:
      break;
  }
  va_end(value);
  return result;
}

void var_set_methods(varentry* entry, var_scope* methods) {
  hold_scope(methods);
  release_scope(entry->methods);
  entry->methods = methods;
}

// The scope record stays: records of the program and scopeptrs point at it.
void var_replace_scope(varentry* entry, var_scope* scope) {
  if (!entry->value) {
    entry->value = scope;
    return;
  }
  var_scope_makeempty(entry->as_scope());
  var_scope_move_entries(entry->as_scope(), scope);
  var_scope_destroy(scope);
}

// Points the link member of an array at another member, or at nothing.
int var_setlink_inarray(var_scope* scope, const char* array, const char* link, const char* target) {
  varentry* holder = var_var_find_inscope(scope, array);
  if (!holder || holder->type != VAR_ARRAY) {
    debug_printf(LOG_SYS_VARS, LOG_SEV_WARNING, "var_setlink_inarray: no %s-Array in scope.\n", array);
    return -1;
  }
  varentry* member = var_var_find_link_inscope(holder->as_scope(), link);
  if (!member || member->type != VAR_LINK) {
    debug_printf(LOG_SYS_VARS, LOG_SEV_WARNING, "var_setlink_inarray: no %s-Link in %s-Array.\n", link,
                 array);
    return -1;
  }
  if (!target) return var_set_pointer(member, nullptr);
  varentry* found = var_var_find_inscope(holder->as_scope(), target);
  if (!found) {
    debug_printf(LOG_SYS_VARS, LOG_SEV_WARNING, "var_setlink_inarray: target var %s not in %s-Array.\n",
                 target, array);
    return -1;
  }
  return var_set_pointer(member, found);
}

// ---- Converting ----

int var_toint(const varentry* entry, int32_t* value) {
  switch (entry->type) {
    case VAR_INT:
      *value = entry->as_int();
      return 0;
    case VAR_DOUBLE:
      *value = int_of(entry->as_double());
      return 0;
    case VAR_STRING:
      *value = entry->value ? int_of(entry->as_string()) : 0;
      return 0;
    default:
      return 1;
  }
}

int var_todouble(const varentry* entry, double* value) {
  switch (entry->type) {
    case VAR_INT:
      *value = entry->as_int();
      return 0;
    case VAR_DOUBLE:
      *value = entry->as_double();
      return 0;
    case VAR_STRING:
      *value = entry->value ? strtod(entry->as_string(), nullptr) : 0;
      return 0;
    default:
      return 1;
  }
}

int var_tostring(const varentry* entry, char* buffer, int size) {
  char number[max_fixed_text];
  std::string_view text;
  switch (entry->type) {
    case VAR_INT:
      text = {number, write_int(number, entry->as_int())};
      break;
    case VAR_DOUBLE:
      text = {number, write_fixed(number, entry->as_double())};
      break;
    case VAR_STRING:
      text = entry->value ? entry->as_string() : "";
      break;
    default:
      return 1;
  }
  if (size <= 0) return 0;
  const size_t length = std::min(text.size(), static_cast<size_t>(size) - 1);
  memmove(buffer, text.data(), length);
  buffer[length] = 0;
  return 0;
}

// ---- Copying ----

static void copy_function(var_scope* destination, const varentry* entry) {
  varentry* copy = var_var_add_function_toscope(destination, entry->name, entry->as_function());
  // A function that a script declared is nothing without the text that it runs.
  if (copy && entry->funcarg && entry->flags & VAR_FUNCARG_IS_TEXT) {
    copy->funcarg = strdup(static_cast<const char*>(entry->funcarg));
    copy->flags |= VAR_OWNS_FUNCARG | VAR_FUNCARG_IS_TEXT;
  }
}

int var_copy_byvalue(var_scope* destination, const varentry* entry) {
  switch (entry->type) {
    case VAR_VOID:
      var_add_void(destination, entry->name);
      break;
    case VAR_INT:
      var_add_int(destination, entry->name, entry->as_int());
      break;
    case VAR_DOUBLE:
      var_add_double(destination, entry->name, entry->as_double());
      break;
    case VAR_STRING:
      var_add_string(destination, entry->name, entry->value ? entry->as_string() : "");
      break;
    case VAR_LINK:
      var_var_add_toscope_byref(destination, entry->name, VAR_LINK, entry->value);
      break;
    case VAR_FUNCTION:
      copy_function(destination, entry);
      break;
    case VAR_STRUCT:
    case VAR_ARRAY: {
      // Filled before it is added: the destination may lie inside what is copied.
      var_scope* members = var_scope_create();
      if (!members) break;
      const nesting deeper;
      if (entry->value && !deeper.too_deep()) var_scope_copy_byvalue(members, entry->as_scope());
      if (!var_var_add_toscope_byref(destination, entry->name, entry->type, members))
        var_scope_destroy(members);
      break;
    }
    default:
      debug_printf(LOG_SYS_VARS, LOG_SEV_WARNING, "var_scope_copy_byvalue: not copying entry %s (type %d).\n",
                   entry->name, static_cast<int>(entry->type));
  }
  return 0;
}

int var_scope_copy_byvalue(var_scope* destination, const var_scope* source) {
  const int count = source->count;  // it grows when a scope is copied into itself
  for (int slot = 0; slot < count; ++slot) var_copy_byvalue(destination, source->entries[slot]);
  return 0;
}

static void merge(varentry* target, const varentry* entry) {
  if (target == entry) return;
  if (target->type != entry->type) {
    debug_printf(LOG_SYS_VARS, LOG_SEV_WARNING,
                 "var_scope_addcopy_byvalue: target %s exists and has different type.\n", entry->name);
    return;
  }
  switch (entry->type) {
    case VAR_INT:
      var_set_int(target, entry->as_int());
      break;
    case VAR_DOUBLE:
      var_set_double(target, entry->as_double());
      break;
    case VAR_STRING:
      var_set_string(target, entry->as_string());
      break;
    case VAR_STRUCT:
    case VAR_ARRAY:
      if (const nesting deeper; entry->value && target->value && !deeper.too_deep()) {
        var_scope_addcopy_byvalue(target->as_scope(), entry->as_scope());
      }
      break;
    case VAR_SCOPEPTR:
      debug_printf(LOG_SYS_VARS, LOG_SEV_WARNING,
                   "var_scope_addcopy_byvalue: not copying entry %s (type %d).\n", entry->name,
                   static_cast<int>(entry->type));
      break;
    default:
      break;
  }
}

int var_scope_addcopy_byvalue(var_scope* destination, const var_scope* source) {
  const int count = source->count;
  for (int slot = 0; slot < count; ++slot) {
    const varentry* entry = source->entries[slot];
    if (varentry* target = var_var_dereflinks(var_find_hashed(destination, entry->name, entry->hash))) {
      merge(target, entry);
    } else {
      var_copy_byvalue(destination, entry);
    }
  }
  return 0;
}

static bool is_bound(const varentry* entry) {
  switch (entry->type) {
    case VAR_INT:
    case VAR_DOUBLE:
      return entry->check || entry->notify ||
             (entry->value != &entry->local && !(entry->flags & VAR_OWNS_VALUE));
    case VAR_STRING:
      return entry->check || entry->notify || !(entry->flags & (VAR_OWNS_STRING | VAR_OWNS_VALUE));
    case VAR_STRUCT:
    case VAR_ARRAY: {
      const nesting deeper;
      return entry->value && !deeper.too_deep() && var_scope_is_bound(entry->as_scope());
    }
    default:
      return false;
  }
}

int var_scope_is_bound(const var_scope* scope) {
  return std::any_of(scope->entries, scope->entries + scope->count, is_bound);
}

static void take_value(varentry* target, const varentry* from) {
  int32_t integer;
  double real;
  switch (target->type) {
    case VAR_INT:
      if (var_toint(from, &integer) == 0) var_set_int(target, integer);
      break;
    case VAR_DOUBLE:
      if (var_todouble(from, &real) == 0) var_set_double(target, real);
      break;
    case VAR_STRING:
      if (from->type == VAR_STRING) var_set_string(target, from->as_string());
      break;
    case VAR_STRUCT:
    case VAR_ARRAY:
      if (const nesting deeper; from->has_scope() && target->value && !deeper.too_deep()) {
        var_scope_take_values(target->as_scope(), from->as_scope());
      }
      break;
    default:
      break;
  }
}

// The callbacks of a member may end the others.
void var_scope_take_values(var_scope* destination, const var_scope* source) {
  hold_scope(destination);
  for (int slot = 0; slot < destination->count; ++slot) {
    varentry* const target = destination->entries[slot];
    const varentry* from = var_var_dereflinks(var_find_hashed(source, target->name, target->hash));
    if (from) take_value(target, from);
  }
  release_scope(destination);
}
