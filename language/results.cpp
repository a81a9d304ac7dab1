#include "language/results.h"

#include <cstdarg>
#include <cstddef>
#include <initializer_list>

#include "language/command.h"
#include "language/vars.h"

namespace {

// A place for a new variable at the end of a scope. The one that it replaces goes only when this object does:
// the new value may be a part of it.
class replacement {
 public:
  replacement(var_scope* scope, const char* name) : scope_(scope), name_(name) {
    if (!scope_) return;
    varentry* old = var_var_find_link_inscope(scope_, name_);
    if (old) old_ = var_take_fromscope(scope_, old);
  }
  // The result of a command; without a scope when nobody asked for it.
  explicit replacement(cmd_context* context)
      : replacement(context && context->result_name[0] ? context->scope : nullptr,
                    context ? context->result_name : nullptr) {}
  ~replacement() { varentry_destroy(old_); }
  replacement(const replacement&) = delete;
  replacement& operator=(const replacement&) = delete;

  varentry* add(int32_t value) const { return scope_ ? var_add_int(scope_, name_, value) : nullptr; }
  varentry* add(double value) const { return scope_ ? var_add_double(scope_, name_, value) : nullptr; }
  varentry* add(const char* value) const { return scope_ ? var_add_string(scope_, name_, value) : nullptr; }
  varentry* add_array() const { return scope_ ? var_add_array(scope_, name_) : nullptr; }
  varentry* add_struct() const { return scope_ ? var_add_struct(scope_, name_) : nullptr; }

 private:
  var_scope* scope_;
  const char* name_;
  varentry* old_ = nullptr;
};

var_scope* members_of(const varentry* entry) { return entry ? entry->as_scope() : nullptr; }

varentry* add_value(var_scope* scope, const char* name, int32_t value) {
  return var_add_int(scope, name, value);
}
varentry* add_value(var_scope* scope, const char* name, double value) {
  return var_add_double(scope, name, value);
}

// The last member, or the array itself when it is empty.
template <typename Value>
varentry* fill_array(varentry* array, int count, const Value* values) {
  varentry* last = array;
  for (int i = 0; array && i < count; ++i) last = add_value(array->as_scope(), var_number_name(i), values[i]);
  return last;
}

template <typename Value>
void fill_struct(const varentry* entry, const char* letters, std::initializer_list<Value> values) {
  if (!entry) return;
  for (const Value value : values) {
    const char name[] = {*letters++, 0};
    add_value(entry->as_scope(), name, value);
  }
}

// False for a type that results don't have.
bool add_member(var_scope* members, int type, const char* name, va_list* value) {
  switch (type) {
    case VAR_INT:
      return var_add_int(members, name, va_arg(*value, int));
    case VAR_DOUBLE:
      return var_add_double(members, name, va_arg(*value, double));
    case VAR_STRING:
      return var_add_string(members, name, va_arg(*value, const char*));
    default:
      return false;
  }
}

}  // namespace

varentry* rc_set_int(cmd_context* context, int value) { return replacement(context).add(value); }
varentry* rc_set_double(cmd_context* context, double value) { return replacement(context).add(value); }
varentry* rc_set_string(cmd_context* context, const char* value) { return replacement(context).add(value); }
var_scope* rc_setup_array(cmd_context* context) { return members_of(replacement(context).add_array()); }
var_scope* rc_setup_struct(cmd_context* context) { return members_of(replacement(context).add_struct()); }
void rc_delete(cmd_context* context) { replacement{context}; }

void rc_set_intvector(cmd_context* context, int x, int y, int z) {
  fill_struct(replacement(context).add_struct(), "xyz", {x, y, z});
}

void rc_set_vector(cmd_context* context, double x, double y, double z) {
  fill_struct(replacement(context).add_struct(), "xyz", {x, y, z});
}

void rc_set_color(cmd_context* context, int r, int g, int b) {
  fill_struct(replacement(context).add_struct(), "rgb", {r, g, b});
}

void rc_set_color_a(cmd_context* context, int r, int g, int b, int a) {
  fill_struct(replacement(context).add_struct(), "rgba", {r, g, b, a});
}

void rc_set_intarray(cmd_context* context, int count, const int32_t* values) {
  fill_array(replacement(context).add_array(), count, values);
}

void rc_set_vectorarray(cmd_context* context, int count, const double* values) {
  var_scope* members = rc_setup_array(context);
  for (int i = 0; members && i < count; ++i) {
    var_var_add_vector_toscope_byvalue(members, var_number_name(i), values + 3 * static_cast<ptrdiff_t>(i));
  }
}

void rc_set_singletype_struct(cmd_context* context, int type, int count, ...) {
  const replacement result(context);
  var_scope* members = members_of(result.add_struct());
  if (!members) return;
  va_list values;
  va_start(values, count);
  for (int i = 0; i < count; ++i) {
    const char* name = va_arg(values, const char*);
    if (!add_member(members, type, name, &values)) break;
  }
  va_end(values);
}

void rc_set_struct(cmd_context* context, int count, ...) {
  const replacement result(context);
  var_scope* members = members_of(result.add_struct());
  if (!members) return;
  va_list values;
  va_start(values, count);
  for (int i = 0; i < count; ++i) {
    const int type = va_arg(values, int);
    const char* name = va_arg(values, const char*);
    if (!add_member(members, type, name, &values)) break;
  }
  va_end(values);
}

varentry* rootvar_set_int(const char* name, int value) { return replacement(rootscope, name).add(value); }
varentry* rootvar_set_double(const char* name, double value) {
  return replacement(rootscope, name).add(value);
}
varentry* rootvar_set_string(const char* name, const char* value) {
  return replacement(rootscope, name).add(value);
}

varentry* rootvar_set_intarray(const char* name, int count, const int32_t* values) {
  return fill_array(replacement(rootscope, name).add_array(), count, values);
}

varentry* rootvar_set_doublearray(const char* name, int count, const double* values) {
  return fill_array(replacement(rootscope, name).add_array(), count, values);
}

var_scope* rootvar_setup_array(const char* name) {
  return members_of(replacement(rootscope, name).add_array());
}
var_scope* rootvar_setup_struct(const char* name) {
  return members_of(replacement(rootscope, name).add_struct());
}

int rootvar_get_int(const char* name, int* value) {
  const varentry* entry = rootscope ? var_var_find_inscope(rootscope, name) : nullptr;
  if (!entry || entry->type != VAR_INT) return 1;
  if (value) *value = entry->as_int();
  return 0;
}
