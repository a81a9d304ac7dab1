// Values on the stack of a running expression: conversions and arithmetic.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "core/numbers.h"
#include "language/expression_program.h"
#include "language/vars.h"

namespace expressions {

struct value {
  enum kind : uint8_t { nothing, integer, real, text, variable, no_argument };

  kind type;
  uint32_t length;  // of a text, which has a NUL behind it
  varentry* owner;  // the object of which this is a member
  union {
    int32_t number;
    double fraction;
    const char* characters;
    varentry* entry;  // a variable of the tree or a constant that has become an entry
  };
};

// Texts made during an evaluation; they all go together.
class text_memory {
 public:
  std::string_view join(std::string_view first, std::string_view second);

 private:
  char local_[128];
  char* next_ = local_;
  char* end_ = local_ + sizeof local_;
  std::vector<std::unique_ptr<char[]>> chunks_;
};

inline var_type type_of(const value& v) {
  static constexpr var_type types[] = {VAR_VOID, VAR_INT, VAR_DOUBLE, VAR_STRING};
  return v.type == value::variable ? v.entry->type : types[v.type];
}
inline bool is(const value& v, var_type type) { return type_of(v) == type; }

inline bool is_int(const value& v, int32_t* number) {
  if (v.type == value::integer) {
    *number = v.number;
    return true;
  }
  if (v.type != value::variable || v.entry->type != VAR_INT) return false;
  *number = v.entry->as_int();
  return true;
}

// Types that do not convert give 0.
int32_t int_of(const value& v);
double double_of(const value& v);

// Of a string.
inline std::string_view text_of(const value& v) {
  if (v.type == value::text) return {v.characters, v.length};
  return v.entry->value ? v.entry->as_string() : "";
}

constexpr size_t max_number_text = 255;  // of a number that becomes a string

// The text of a string, a number or void, with a NUL behind it; nothing for other types.
struct text_form {
  explicit text_form(const value& v) {
    switch (type_of(v)) {
      case VAR_STRING:
        text = text_of(v);
        return;
      case VAR_INT:
        end(write_int(buffer, int_of(v)));
        return;
      case VAR_DOUBLE:
        end(write_fixed(buffer, double_of(v)));
        return;
      default:
        simple = is(v, VAR_VOID);
    }
  }
  void end(const char* written) {
    text = {buffer, std::min(static_cast<size_t>(written - buffer), max_number_text)};
    buffer[text.size()] = 0;
  }

  bool simple = true;
  std::string_view text = "";
  char buffer[max_fixed_text + 1];
};

inline int32_t wrapped(int64_t number) { return static_cast<int32_t>(static_cast<uint32_t>(number)); }

// Overflow wraps, and a division by zero gives zero.
inline int32_t calculate(op code, int32_t a, int32_t b) {
  switch (code) {
    case op::multiply:
      return wrapped(int64_t{a} * b);
    case op::divide:
      return b ? wrapped(int64_t{a} / b) : 0;
    case op::modulo:
      return b ? wrapped(int64_t{a} % b) : 0;
    case op::add:
      return wrapped(int64_t{a} + b);
    case op::subtract:
      return wrapped(int64_t{a} - b);
    case op::shift_left:
      return wrapped(int64_t{a} << (b & 31));
    case op::shift_right:
      return a >> (b & 31);
    case op::bit_and:
      return a & b;
    case op::bit_xor:
      return a ^ b;
    default:
      return a | b;
  }
}

// For "+", "-", "*" and "/".
double calculate(op code, double a, double b);
bool holds(op comparison, const value& left, const value& right);

const char* type_name(uint32_t type);

}  // namespace expressions
