#include "language/scanner.h"

#include <doctest/doctest.h>

#include <string>

using namespace expressions;

// The tokens with their values, as "IDENTIFIER:a INCREMENT '+'".
static std::string tokens_of(const std::string& text) {
  scanner scan(text.c_str());
  std::string all;
  for (token t = scan.next(); t.code != TOKEN_END; t = scan.next()) {
    if (!all.empty()) all += ' ';
    const std::string word = text.substr(t.begin, t.end - t.begin);
    if (t.code == TOKEN_NUMBER && t.literal == token::integer) {
      all += std::to_string(t.integer_value);
    } else if (t.code == TOKEN_NUMBER && t.literal == token::real) {
      all += std::to_string(t.real_value);
    } else if (t.code == TOKEN_NUMBER) {
      all += '"';
      decode_literal(text.c_str() + t.begin, text.c_str() + t.end, all);
      all += '"';
    } else {
      all += token_name(t.code) + (t.code == TOKEN_IDENTIFIER ? ":" + word : "");
    }
  }
  return all;
}

TEST_CASE("tokens") {
  const struct {
    std::string text, tokens;
  } cases[] = {
      {"a+++b", "IDENTIFIER:a INCREMENT '+' IDENTIFIER:b"},
      {"a<<=b<=c<d", "IDENTIFIER:a SHLEFT_ASSIGN IDENTIFIER:b LEEQ IDENTIFIER:c '<' IDENTIFIER:d"},
      {"- 1-1", "'-' 1 '-' 1"},
      {"017 08 019 0x 0xffffffff 0x1ffffffff 0X1f", "15 0 1 0 -1 -1 0 IDENTIFIER:X1f"},
      {"2147483648 99999999999", "2147483647 2147483647"},
      {".5 1.5e-3 1.5e 1e400", "0.500000 0.001500 1.500000 1 IDENTIFIER:e400"},
      {"1.0e400 1. 1.e5 0.5.5", "inf 1 '.' 1 '.' IDENTIFIER:e5 0.500000 0.500000"},
      {"\"a\\x41b\" \"a\\x00b\" \"\\\"\\\\\"", "\"aAb\" \"a\" \"\"\\\""},
      {"\"a\\x4g\"", "ERROR IDENTIFIER:a ERROR IDENTIFIER:x4g ERROR"},
      {"\"open", "ERROR IDENTIFIER:open"},
      {"int Int int32 sizeof typeof_", "TYPENAME IDENTIFIER:Int IDENTIFIER:int32 SIZEOF IDENTIFIER:typeof_"},
      {"a\vb;\xe4#", "IDENTIFIER:a ERROR IDENTIFIER:b ERROR ERROR $undefined"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    CHECK(tokens_of(c.text) == c.tokens);
  }
  CHECK(tokens_of('"' + std::string(2000, 'x') + '"').size() == 1023 + 2);
}
