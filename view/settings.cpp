#include "view/settings.h"

#include <algorithm>
#include <cmath>
#include <cstring>

static int check_divisor(varentry*, const void* incoming) {
  const double value = *static_cast<const double*>(incoming);
  return std::abs(value) <= largest_real && std::abs(value) >= 1 / largest_real ? 0 : 1;
}

void* settings_table::field_of(const setting& row, void* object) const {
  return static_cast<char*>(object) +
         (static_cast<const char*>(row.field_) - static_cast<const char*>(fresh_));
}

void settings_table::copy(void* object, const void* source, uint32_t uses) const {
  for (const setting& row : rows_) {
    if (row.uses_ & uses) memcpy(field_of(row, object), field_of(row, const_cast<void*>(source)), row.size_);
  }
}

void settings_table::publish(var_scope* scope, void* object) const {
  for (const setting& row : rows_) {
    if (!row.path_) continue;
    var_hooks hooks;
    hooks.owner = object;
    if ((row.uses_ & SETTING_SIZES) == SETTING_SIZES) {
      hooks.notify = sized_;
    } else if ((row.uses_ & SETTING_DRAWN) == SETTING_DRAWN) {
      hooks.notify = drawn_;
    } else if (row.uses_ & SETTING_SENT) {
      hooks.notify = sent_;
    }
    if (row.uses_ & SETTING_DIVISOR) {
      hooks.check = check_divisor;
    } else if (row.has_limits()) {
      hooks.minimum = row.minimum_;
      hooks.maximum = row.maximum_;
    }
    void* const field = field_of(row, object);
    switch (row.type_) {
      case setting::INTEGER:
        var_field(row.path_, *static_cast<int32_t*>(field), hooks).publish(scope);
        break;
      case setting::REAL:
        var_field(row.path_, *static_cast<double*>(field), hooks).publish(scope);
        break;
      case setting::VECTOR:
        var_field(row.path_, *static_cast<double(*)[3]>(field), hooks).publish(scope);
        break;
      case setting::INDEX:
        var_field(row.path_, *static_cast<int32_t(*)[8]>(field), hooks).publish(scope);
        break;
      case setting::TEXT:
        var_field(row.path_, static_cast<char*>(field), static_cast<int32_t>(row.size_), hooks)
            .publish(scope);
        break;
      case setting::OTHER:
        break;
    }
  }
}

void settings_table::restrain(void* object) const {
  for (const setting& row : rows_) {
    if (row.type_ == setting::TEXT) {
      static_cast<char*>(field_of(row, object))[row.size_ - 1] = '\0';
    } else if (row.type_ == setting::INTEGER) {
      int32_t& value = *static_cast<int32_t*>(field_of(row, object));
      value = std::clamp(value, static_cast<int32_t>(row.minimum_), static_cast<int32_t>(row.maximum_));
    } else if (row.type_ == setting::REAL || row.type_ == setting::VECTOR) {
      double* const values = static_cast<double*>(field_of(row, object));
      const double* const defaults = static_cast<const double*>(row.field_);
      for (size_t i = 0; i < row.size_ / sizeof(double); ++i) {
        const double least = row.uses_ & SETTING_DIVISOR ? 1 / largest_real : 0;
        const bool sound = std::isfinite(values[i]) && std::abs(values[i]) >= least;
        values[i] = sound ? std::clamp(values[i], -largest_real, largest_real) : defaults[i];
      }
    }
  }
}
