// Cuts the text of an expression into tokens, always the longest that fits.
#pragma once

#include <cstdint>
#include <string>

namespace expressions {

// A single character that the grammar uses is its own code.
enum token_code : uint16_t {
  TOKEN_END = 0,
  TOKEN_NUMBER = 261,  // an integer, real or string literal
  TOKEN_IDENTIFIER,
  TOKEN_TYPENAME,
  TOKEN_ERROR,  // any character that starts no token
  TOKEN_EQ,
  TOKEN_NEQ,
  TOKEN_GTEQ,
  TOKEN_LEEQ,
  TOKEN_SHLEFT,
  TOKEN_SHRIGHT,
  TOKEN_LOGOR,
  TOKEN_LOGAND,
  TOKEN_INCREMENT,
  TOKEN_DECREMENT,
  TOKEN_SIZEOF,
  TOKEN_TYPEOF,
  TOKEN_ASSIGN,
  TOKEN_MUL_ASSIGN,
  TOKEN_DIV_ASSIGN,
  TOKEN_MOD_ASSIGN,
  TOKEN_ADD_ASSIGN,
  TOKEN_SUB_ASSIGN,
  TOKEN_SHLEFT_ASSIGN,
  TOKEN_SHRIGHT_ASSIGN,
  TOKEN_AND_ASSIGN,
  TOKEN_OR_ASSIGN,
  TOKEN_XOR_ASSIGN,
};

// The name of a token in messages: NUMBER, '+', $end.
std::string token_name(uint16_t code);

struct token {
  uint16_t code;
  enum literal_type : uint8_t { integer, real, text } literal;  // of a NUMBER
  uint32_t begin;                                               // where it stands in the text
  uint32_t end;
  int32_t integer_value;
  double real_value;
};

class scanner {
 public:
  explicit scanner(const char* text) : text_(text) {}

  token next();
  // How far the text has been looked at. That is beyond the last token when it might have been longer.
  uint32_t position() const { return position_; }

 private:
  char look(uint32_t at);
  void scan_number(token& found);
  void scan_string(token& found);
  void scan_word(token& found);
  void scan_operator(token& found);

  const char* text_;
  uint32_t next_ = 0;
  uint32_t position_ = 0;
};

// Appends a string literal's text, given with its quotes. True when it asks for a translation ("\i").
bool decode_literal(const char* begin, const char* end, std::string& to);

}  // namespace expressions
