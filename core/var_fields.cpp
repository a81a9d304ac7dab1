#include "core/var_fields.h"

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

void var_field::publish(var_scope* scope) const {
  std::string name = path_;
  scope = scope_of(scope, name);
  if (!scope) return;
  if (type_ == VAR_STRUCT) {
    var_var_add_vector_toscope_byref(scope, name.c_str(), static_cast<double*>(value_));
    return;
  }
  varentry* entry = var_var_add_toscope_byref(scope, name.c_str(), type_, value_);
  if (!entry) return;
  entry->maxlen = size_;
  entry->check = hooks_.check;
  entry->notify = hooks_.notify;
  entry->funcarg = hooks_.owner;
  if (std::isfinite(hooks_.minimum) || std::isfinite(hooks_.maximum)) {
    entry->check = var_within_range;
    entry->local.range = {hooks_.minimum, hooks_.maximum};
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
