#include "language/expression_values.h"

#include <cstdlib>
#include <cstring>
#include <iterator>

namespace expressions {

int32_t int_of(const value& v) {
  int32_t number = 0;
  switch (v.type) {
    case value::integer:
      return v.number;
    case value::real:
      return ::int_of(v.fraction);
    case value::text:
      return ::int_of(v.characters);
    case value::variable:
      var_toint(v.entry, &number);
      return number;
    default:
      return 0;
  }
}

double double_of(const value& v) {
  double number = 0;
  switch (v.type) {
    case value::integer:
      return v.number;
    case value::real:
      return v.fraction;
    case value::text:
      return strtod(v.characters, nullptr);
    case value::variable:
      var_todouble(v.entry, &number);
      return number;
    default:
      return 0;
  }
}

static bool compare(op code, double a, double b) {
  switch (code) {
    case op::less:
      return a < b;
    case op::greater:
      return a > b;
    case op::less_equal:
      return a <= b;
    case op::greater_equal:
      return a >= b;
    case op::equal:
      return a == b;
    default:
      return a != b;
  }
}

bool holds(op code, const value& left, const value& right) {
  int32_t a, b;
  if (is_int(left, &a) && is_int(right, &b)) return compare(code, a, b);
  const var_type types[] = {type_of(left), type_of(right)};
  if (types[0] == VAR_STRING && types[1] == VAR_STRING) {
    return compare(code, text_of(left).compare(text_of(right)), 0);
  }
  if ((types[0] == VAR_VOID || types[1] == VAR_VOID) && (code == op::equal || code == op::not_equal)) {
    return (types[0] == types[1]) == (code == op::equal);
  }
  return compare(code, double_of(left), double_of(right));
}

double calculate(op code, double a, double b) {
  switch (code) {
    case op::multiply:
      return a * b;
    case op::divide:
      return a / b;
    case op::add:
      return a + b;
    default:
      return a - b;
  }
}

const char* type_name(uint32_t type) { return type <= VAR_SCOPEPTR ? var_type_names[type] : "unknown"; }

std::string_view text_memory::join(std::string_view first, std::string_view second) {
  const size_t length = first.size() + second.size();
  // A chain of sums grows in place.
  if (first.data() + first.size() + 1 == next_ && static_cast<size_t>(end_ - next_) >= second.size()) {
    char* end = next_ - 1;
    memcpy(end, second.data(), second.size());
    end[second.size()] = 0;
    next_ += second.size();
    return {first.data(), length};
  }
  if (static_cast<size_t>(end_ - next_) <= length) {
    const size_t size = 2 * length + 256;
    chunks_.emplace_back(new char[size]);
    next_ = chunks_.back().get();
    end_ = next_ + size;
  }
  char* text = next_;
  memcpy(text, first.data(), first.size());
  memcpy(text + first.size(), second.data(), second.size());
  text[length] = 0;
  next_ += length + 1;
  return {text, length};
}

}  // namespace expressions
