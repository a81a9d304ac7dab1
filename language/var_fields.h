// Fields of the program's records that scripts see: one table row each.
//
//   const var_field fields[] = {
//       {"zoom", view.zoom, {.minimum = 0.001, .maximum = 1000}},
//       {"window.x", view.window_x},
//       {"name", view.name, {.check = rename_view, .owner = &view}},
//   };
//   publish_fields(scope, fields);
//
// A row takes the field itself, so that its type and size cannot differ from what is published. The record
// outlives the variables.
#pragma once

#include <limits>
#include <span>

#include "language/vars.h"

struct var_hooks {
  var_check check = nullptr;
  void (*notify)(varentry*) = nullptr;
  void* owner = nullptr;  // `funcarg`, for the two above
  // What lies outside is refused. Not together with `check`.
  double minimum = -std::numeric_limits<double>::infinity();
  double maximum = std::numeric_limits<double>::infinity();
};

class ZT_API_CLASS var_field {
 public:
  var_field(const char* path, int32_t& field, const var_hooks& hooks = {})
      : path_(path), type_(VAR_INT), value_(&field), hooks_(hooks) {}
  var_field(const char* path, double& field, const var_hooks& hooks = {})
      : path_(path), type_(VAR_DOUBLE), value_(&field), hooks_(hooks) {}
  template <int Size>
  var_field(const char* path, char (&field)[Size], const var_hooks& hooks = {})
      : path_(path), type_(VAR_STRING), value_(field), size_(Size), hooks_(hooks) {}
  var_field(const char* path, char* text, int32_t size, const var_hooks& hooks)
      : path_(path), type_(VAR_STRING), value_(text), size_(size), hooks_(hooks) {}
  // A text that scripts cannot change.
  var_field(const char* path, const char* const& field)
      : path_(path), type_(VAR_STRING), value_(const_cast<char*>(field)) {}
  // A vector, and an index vector: structs, whose members all get the hooks.
  var_field(const char* path, double (&field)[3], const var_hooks& hooks = {})
      : path_(path), type_(VAR_STRUCT), value_(field), size_(3), hooks_(hooks) {}
  var_field(const char* path, int32_t (&field)[8], const var_hooks& hooks = {})
      : path_(path), type_(VAR_STRUCT), value_(field), size_(8), hooks_(hooks) {}

  void publish(var_scope* scope) const;

 private:
  varentry* add(var_scope* scope, const char* name) const;
  void hook(varentry* entry) const;

  const char* path_;  // below the scope; missing structs are made
  var_type type_;
  void* value_;
  int32_t size_ = 0;  // of a text's buffer; of a struct: how many members
  var_hooks hooks_;
};

ZT_API void publish_fields(var_scope* scope, std::span<const var_field> fields);

// Checks for `varentry::check`.
ZT_API int var_within_range(varentry* entry, const void* incoming);  // of entry->local.range
ZT_API int var_readonly(varentry* entry, const void* incoming);
