#include "core/tokenise.h"

#include <doctest/doctest.h>

#include <cmath>
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

namespace {

// A text with a cursor in it.
struct line {
  explicit line(const std::string& content) : text(content), cursor(text.data()) {}
  std::string rest() const { return cursor; }
  std::string text;
  char* cursor;
};

std::string escaped(const std::string& text, int force = 0) {
  char* result = nullptr;
  REQUIRE(parse_string_makeescaped(text.c_str(), &result, force) == 0);
  const std::unique_ptr<char, decltype(&free)> owner(result, free);
  return result;
}

}  // namespace

TEST_CASE("signed and unsigned integers") {
  const struct {
    std::string text;
    bool with_sign;
    int result;
    int32_t value;
    std::string rest;
  } cases[] = {
      {"  +-0x1f rest", true, 0, -31, " rest"},
      {"-5", true, 0, -5, ""},
      {"--5", true, -1, 7, "--5"},
      {" - 5", true, -1, 7, "- 5"},
      {"4294967297", true, 0, 1, ""},  // wraps
      {"   ", true, 1, 7, ""},
      {"-3", false, -1, 7, "-3"},
      {"0x", false, 0, 0, ""},
      {"0XfGg", false, 0, 15, "Gg"},
      {"019", false, 0, 19, ""},  // a leading 0 is not octal
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    line input(c.text);
    int32_t value = 7;
    const int result = c.with_sign ? parse_getsint(&input.cursor, &value)
                                   : parse_getuint(&input.cursor, reinterpret_cast<uint32_t*>(&value));
    CHECK(result == c.result);
    CHECK(value == c.value);
    CHECK(input.rest() == c.rest);
  }
  line skipped("12 x");
  CHECK(parse_getsint(&skipped.cursor, nullptr) == 0);
  CHECK(skipped.rest() == " x");
  CHECK(parse_getsint(nullptr, nullptr) == 1);
}

TEST_CASE("integer ranges") {
  const struct {
    std::string text;
    int result, from, to;
    std::string rest;
  } cases[] = {
      {"5", 0, 5, 5, ""},           {" 3-9,", 0, 3, 9, ","}, {"-7", 0, 0, 7, ""},
      {"3-", 0, 3, 2147483647, ""}, {"x", -1, 1, 2, "x"},    {"-", -1, 1, 2, "-"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    line input(c.text);
    int32_t from = 1;
    int32_t to = 2;
    CHECK(parse_getintrange(&input.cursor, &from, &to) == c.result);
    CHECK(from == c.from);
    CHECK(to == c.to);
    CHECK(input.rest() == c.rest);
  }
}

TEST_CASE("floating-point numbers") {
  const struct {
    std::string text;
    double value;
    std::string rest;
  } cases[] = {
      {" 1.5mm", 1.5, "mm"},          {"+.25,3", 0.25, ",3"},     {"-2e3 ", -2000, " "},
      {"-0x1.8p1", -3, ""},           {"1e999", INFINITY, ""},    {"-1e-999", -0.0, ""},
      {"INF", INFINITY, ""},          {"5-3", 5, "-3"},           {"0x", 0, "x"},
      {"-infinity;", -INFINITY, ";"}, {"4.9e-324", 4.9e-324, ""},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    line input(c.text);
    double value = 7;
    CHECK(parse_getdouble(&input.cursor, &value) == 0);
    CHECK(value == c.value);
    CHECK(std::signbit(value) == std::signbit(c.value));
    CHECK(input.rest() == c.rest);
  }
  for (const std::string text : {"x1", "--1", "+-1", "-", ".", "e5"}) {
    CAPTURE(text);
    line input(text);
    double value = 7;
    CHECK(parse_getdouble(&input.cursor, &value) == -1);
    CHECK(value == 7);
    CHECK(input.rest() == text);
  }
}

TEST_CASE("vectors") {
  double vector[3] = {7, 7, 7};
  line complete("1 2.5  -3 rest");
  CHECK(parse_getvector(&complete.cursor, vector) == 0);
  CHECK(vector[2] == -3);
  CHECK(complete.rest() == " rest");
  line cut("4 5");
  CHECK(parse_getvector(&cut.cursor, vector) == -1);
  CHECK(vector[1] == 5);
  CHECK(vector[2] == -3);
  line empty(" ");
  CHECK(parse_getvector(&empty.cursor, vector) == 1);

  const struct {
    std::string text;
    int fill, result;
    std::vector<int32_t> values;
    std::string rest;
  } cases[] = {
      {"1,*,3", 0, 0, {1, -1, 3, 0, 0, 0, 0, 0}, ""},
      {"1, -2 ,3", -2, 0, {1, -2, 9, 9, 9, 9, 9, 9}, " ,3"},
      {"1,2,3,4,5,6,7,8,9", 0, 0, {1, 2, 3, 4, 5, 6, 7, 8}, ",9"},
      {"1,x", 5, 0, {1, 5, 5, 5, 5, 5, 5, 5}, "x"},
      {"x", 0, 1, {9, 9, 9, 9, 9, 9, 9, 9}, "x"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    line input(c.text);
    std::vector<int32_t> values(8, 9);
    CHECK(parse_get_ef_vector(&input.cursor, values.data(), c.fill) == c.result);
    CHECK(values == c.values);
    CHECK(input.rest() == c.rest);
  }
}

TEST_CASE("words with quotes and escapes") {
  const struct {
    std::string text;
    int size, result;
    std::string word, rest;
  } cases[] = {
      {"  abc def", 4, 0, "abc", " def"},
      {"abcdef", 4, -1, "abc", "def"},
      {R"("abc" x)", 4, 0, "abc", " x"},  // the closing quote needs no room
      {R"("abc d")", 4, -1, "abc", R"( d")"},
      {R"("a\tb")", 99, 0, "a\tb", ""},
      {R"('a\tb')", 99, 0, R"(a\tb)", ""},
      {R"(a\tb)", 99, 0, R"(a\tb)", ""},
      {R"("\x41\x4g\x")", 99, 0, "A\x04g", ""},
      {R"("\0101\0x")", 99, 0, "Ax", ""},  // the first digit only marks the escape
      {R"("ab"'c'd e)", 99, 0, "abcd", " e"},
      {R"("it's \"\'\\\q")", 99, 0, R"(it's "'\q)", ""},
      {R"("open end)", 99, 0, "open end", ""},
      {R"("end\)", 99, 0, "end", ""},
      {R"("")", 99, 0, "", ""},
      {"   ", 99, 1, "old", ""},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    line input(c.text);
    char word[100] = "old";
    CHECK(parse_getstring(&input.cursor, word, c.size, nullptr) == c.result);
    CHECK(std::string(word) == c.word);
    CHECK(input.rest() == c.rest);
  }
}

TEST_CASE("what is written escaped is read back unchanged") {
  CHECK(escaped("plain${x}") == "plain${x}");
  CHECK(escaped("plain", 1) == R"("plain")");
  CHECK(escaped("") == R"("")");
  CHECK(escaped("a\n\x01\"\xfc") == R"("a\n\x01\"\xfc")");
  std::string all;
  for (int c = 1; c < 256; ++c) all += static_cast<char>(c);
  for (const std::string& text : {all, std::string("it's"), std::string("'"), std::string("a b\\")}) {
    line input(escaped(text) + " rest");
    char word[300];
    CHECK(parse_getstring(&input.cursor, word, sizeof word, nullptr) == 0);
    CHECK(std::string(word) == text);
    CHECK(input.rest() == " rest");
  }
}

TEST_CASE("names and numbers of a table") {
  const struct {
    std::string text;
    int result, value;
    std::string rest;
  } cases[] = {
      {"Error|Warning x", 0, 24, " x"},
      {" |junk", 0, 0x81 | 256, ""},
      {"~Errors", 0, ~15, ""},
      {"&~0x80", 0, 1, ""},
      {"^1|2", 0, 0x82, ""},
      {"=Info|", 0, 64, ""},
      {"?Debug", 3, 0x81, ""},
      {"?Junk", 2, 0x81, ""},
      {"Nonsense", 1, 0x81, "Nonsense"},
      {"Error|No", 1, 0x81, "Error|No"},
      {"-1", -1, 0x81, "-1"},
      {"|", 1, 0x81, "|"},
      {"Err", 1, 0x81, "Err"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    line input(c.text);
    int32_t value = 0x81;
    CHECK(parse_getnamedbits(&input.cursor, &value, debug_severity_bitnames) == c.result);
    CHECK(value == c.value);
    CHECK(input.rest() == c.rest);
  }
  int32_t value = 0;
  line name("cOMMAND 5");
  CHECK(parse_getnamedint(&name.cursor, &value, debug_subsys_bitnames) == 0);
  CHECK(value == 42);
  CHECK(parse_getnamedint(&name.cursor, &value, debug_subsys_bitnames) == 0);
  CHECK(value == 5);
  line untabled("Error");
  CHECK(parse_getbits(&untabled.cursor, &value) == 1);
  CHECK(std::string(int2bitname(42, debug_subsys_bitnames)) == "Command");
  CHECK(int2bitname(43210, debug_subsys_bitnames) == nullptr);
}

TEST_CASE("options") {
  line input(" -V -rx --");
  CHECK(parse_getopt(&input.cursor, "Vr") == 'V');
  CHECK(parse_getopt(&input.cursor, "Vr") == 'r');
  CHECK(parse_getopt(&input.cursor, "Vr") == -1);  // "x" is an argument
  CHECK(input.rest() == "x --");
  ++input.cursor;
  CHECK(parse_getopt(&input.cursor, "Vr") == -1);
  CHECK(input.rest().empty());
  line unknown("-q");
  CHECK(parse_getopt(&unknown.cursor, "Vr") == '?');
  CHECK(unknown.rest() == "-q");
  line alone("-");
  CHECK(parse_getopt(&alone.cursor, "Vr") == '?');
}

TEST_CASE("object identifiers and identifiers") {
  uint32_t words[5] = {};
  line uid(" 00000001:a:ffffffff:4:5 x");
  CHECK(parse_getuid(&uid.cursor, words) == 0);
  CHECK(words[2] == 0xffffffff);
  CHECK(uid.rest() == " x");
  line cut("1:2:3");
  CHECK(parse_getuid(&cut.cursor, words) == 1);
  line hole("1::3");
  CHECK(parse_getuid(&hole.cursor, words) == -1);

  char name[6];
  line input(" _a1-b");
  CHECK(parse_getidentifier(&input.cursor, name, sizeof name) == 0);
  CHECK(std::string(name) == "_a1");
  CHECK(input.rest() == "-b");
  CHECK(parse_getidentifier(&input.cursor, name, sizeof name) == 1);
  CHECK(std::string(name).empty());
}
