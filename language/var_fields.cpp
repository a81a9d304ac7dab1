#include "language/var_fields.h"

#include <cmath>
#include <string>

// The struct that a path lies in; the path is left at its last name.
static var_scope* scope_of(var_scope* scope, std::string& path) {
  for (size_t dot; (dot = path.find('.')) != std::string::npos; path.erase(0, dot + 1)) {
    const std::string name = path.substr(0, dot);
    const varentry* inner = var_var_find_inscope(scope, name.c_str());
    if (!inner) inner = var_add_struct(scope, name.c_str());
    if (!inner || !inner->has_scope()) return nullptr;
    scope = inner->as_scope();
  }
  return scope;
}

// The first three members have letters, too.
static varentry* add_index_vector(var_scope* scope, const char* name, int32_t* vector) {
  varentry* entry = var_add_struct(scope, name);
  if (!entry) return nullptr;
  const auto add = [&](const char* member, int i) {
    var_var_add_toscope_byref(entry->as_scope(), member, VAR_INT, vector + i);
  };
  add("x", 0);
  add("y", 1);
  add("z", 2);
  for (int i = 0; i < 8; ++i) add(var_number_name(i), i);
  return entry;
}

varentry* var_field::add(var_scope* scope, const char* name) const {
  if (type_ != VAR_STRUCT) return var_var_add_toscope_byref(scope, name, type_, value_);
  if (size_ == 3) return var_var_add_vector_toscope_byref(scope, name, static_cast<double*>(value_));
  return add_index_vector(scope, name, static_cast<int32_t*>(value_));
}

void var_field::hook(varentry* entry) const {
  entry->check = hooks_.check;
  entry->notify = hooks_.notify;
  entry->funcarg = hooks_.owner;
  if (std::isfinite(hooks_.minimum) || std::isfinite(hooks_.maximum)) {
    entry->check = var_within_range;
    entry->local.range = {hooks_.minimum, hooks_.maximum};
  }
}

void var_field::publish(var_scope* scope) const {
  std::string name = path_;
  scope = scope_of(scope, name);
  varentry* const entry = scope ? add(scope, name.c_str()) : nullptr;
  if (!entry) return;
  if (entry->has_scope()) {
    const var_scope* const members = entry->as_scope();
    for (int i = 0; i < members->count; ++i) hook(members->entries[i]);
  } else {
    entry->maxlen = size_;
    hook(entry);
  }
}

void publish_fields(var_scope* scope, std::span<const var_field> fields) {
  for (const var_field& field : fields) field.publish(scope);
}

int var_within_range(varentry* entry, const void* incoming) {
  const double value =
      entry->type == VAR_INT ? *static_cast<const int32_t*>(incoming) : *static_cast<const double*>(incoming);
  const bool inside = value >= entry->local.range.minimum && value <= entry->local.range.maximum;
  return inside ? 0 : 1;  // a NaN is not
}

int var_readonly(varentry*, const void*) { return 1; }
