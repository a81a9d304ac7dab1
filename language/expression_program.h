// What an expression is compiled to: its reductions, in the order in which they take effect.
//
// The operands come first ("1 2 add"), everything runs (nothing is short-circuited), and a text with a syntax
// error gives the reductions before the error and then the error itself.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "language/expression.h"

namespace expressions {

enum class op : uint8_t {
  // Operands.
  integer,
  real,
  text,
  translated_text,
  variable,
  no_argument,
  // Postfix steps. A member keeps its object as the owner, which a call then receives.
  subscript,
  member,
  call,
  post_increment,
  post_decrement,
  forget_owner,
  // One operand.
  negate,
  complement,
  logical_not,
  pre_increment,
  pre_decrement,
  size_of,
  type_of,
  cast_int,
  cast_double,
  cast_string,
  cast_void,
  cast_struct,
  cast_array,
  // Two. The assignments follow in the order of their operators.
  multiply,
  divide,
  modulo,
  add,
  subtract,
  shift_left,
  shift_right,
  bit_and,
  bit_xor,
  bit_or,
  multiply_assign,
  divide_assign,
  modulo_assign,
  add_assign,
  subtract_assign,
  shift_left_assign,
  shift_right_assign,
  and_assign,
  xor_assign,
  or_assign,
  assign,
  less,
  greater,
  less_equal,
  greater_equal,
  equal,
  not_equal,
  logical_and,
  logical_or,
  comma,
  // Three.
  choose,
  // The end: the value or the argument list is there, or the text is wrong from here on.
  finish,
  syntax_error,
  exhausted,
};

struct instruction {
  op code;
  uint32_t position;  // how far the text was read when the reduction took place: messages show the rest
  union {
    int32_t integer;
    double real;
    struct {
      uint32_t offset;  // in the texts of the program
      uint32_t length;
    } text;
    struct {
      uint32_t offset;
      uint32_t hash;
    } name;
    uint32_t arguments;
  };
};

// How the text has to begin and end.
enum class form : uint8_t {
  braced,     // "${" expression "}", more may follow
  plain,      // an expression and nothing else
  arguments,  // "(" arguments ")", more may follow
};

}  // namespace expressions

class expression {
 public:
  // Also used to compile another text into the same memory.
  void compile(std::string_view text, expressions::form kind);

  std::string source;
  std::vector<expressions::instruction> code;
  std::string texts;        // all texts of the program, a NUL behind each
  uint32_t stack_size = 0;  // values that are needed at most at a time
  uint32_t length = 0;      // what was read of the source
};
