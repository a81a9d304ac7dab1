// The settings of views and of renderer instances: a table row each. A new object, a reset, a copy from
// another object, the script variables and the limits of what they take all follow from the rows.
//
//   const view fresh;  // holds the defaults
//   const setting rows[] = {{"zoom", fresh.zoom, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN}};
//
// A row names the field in an object with default values, so that type, size and default need no mention.
#pragma once

#include <climits>
#include <span>

#include "core/vectors.h"
#include "language/var_fields.h"
#include "volume/index_vector.h"

enum setting_uses : uint32_t {
  SETTING_RESET = 0x1,     // gets its default at each reset
  SETTING_INITIAL = 0x2,   // gets its default when the object is new
  SETTING_COPIED = 0x4,    // a new object takes it from the current one
  SETTING_SENT = 0x8,      // goes to the partners of a synchronised field when a script writes it
  SETTING_DRAWN = 0x18,    // and asks for a new picture
  SETTING_DIVISOR = 0x20,  // never 0
  SETTING_SIZES = 0x58,    // and for render buffers of another size
};

// Of numbers that have a fraction. Rays come from products of several, whose squares have to stay finite.
constexpr double largest_real = 1e30;

class setting {
 public:
  // Without a path scripts don't see it. Numbers outside the range are refused; so is what is not finite.
  setting(const char* path, const int32_t& field, uint32_t uses, int32_t minimum = INT_MIN,
          int32_t maximum = INT_MAX)
      : setting(INTEGER, path, &field, sizeof field, uses, minimum, maximum) {}
  setting(const char* path, const uint32_t& field, uint32_t uses)
      : setting(INTEGER, path, &field, sizeof field, uses, INT_MIN, INT_MAX) {}
  setting(const char* path, const double& field, uint32_t uses)
      : setting(REAL, path, &field, sizeof field, uses, -largest_real, largest_real) {}
  setting(const char* path, const vector3& field, uint32_t uses)
      : setting(VECTOR, path, &field, sizeof field, uses, -largest_real, largest_real) {}
  setting(const char* path, const ef_vector& field, uint32_t uses)
      : setting(INDEX, path, &field, sizeof field, uses, INT_MIN, INT_MAX) {}
  template <size_t Size>
  setting(const char* path, const char (&field)[Size], uint32_t uses)
      : setting(TEXT, path, &field, Size, uses, 0, 0) {}
  // Any other field, for resets and copies.
  template <class Field>
  setting(const Field& field, uint32_t uses) : setting(OTHER, nullptr, &field, sizeof(Field), uses, 0, 0) {}

 private:
  enum kind { INTEGER, REAL, VECTOR, INDEX, TEXT, OTHER };
  setting(kind type, const char* path, const void* field, size_t size, uint32_t uses, double minimum,
          double maximum)
      : type_(type),
        path_(path),
        field_(field),
        size_(size),
        uses_(uses),
        minimum_(minimum),
        maximum_(maximum) {}
  friend class settings_table;
  bool has_limits() const {
    return type_ == REAL || type_ == VECTOR ||
           (type_ == INTEGER && (minimum_ > INT_MIN || maximum_ < INT_MAX));
  }

  kind type_;
  const char* path_;
  const void* field_;
  size_t size_;
  uint32_t uses_;
  double minimum_, maximum_;
};

class settings_table {
 public:
  // `sent`, `drawn` and `sized` are called after a script wrote a setting with that use; the variable's
  // `funcarg` is the object.
  settings_table(const void* fresh, std::span<const setting> rows, void (*sent)(varentry*),
                 void (*drawn)(varentry*), void (*sized)(varentry*) = nullptr)
      : fresh_(fresh), rows_(rows), sent_(sent), drawn_(drawn), sized_(sized) {}

  // Defaults for all rows that have one of the uses.
  void reset(void* object, uint32_t uses) const { copy(object, fresh_, uses); }
  void copy(void* object, const void* source, uint32_t uses) const;
  void publish(var_scope* scope, void* object) const;
  // Brings numbers that got past the variables (synchronised bytes, files) back into their ranges.
  void restrain(void* object) const;

 private:
  void* field_of(const setting& row, void* object) const;

  const void* fresh_;
  std::span<const setting> rows_;
  void (*sent_)(varentry*);
  void (*drawn_)(varentry*);
  void (*sized_)(varentry*);
};
