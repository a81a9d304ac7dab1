#include "script/expression.h"

#include <doctest/doctest.h>

#include <cstdlib>
#include <string>

#include "core/command.h"
#include "core/vars.h"
#include "script/functions.h"

namespace {

// A scope with a few variables, in which expressions are evaluated.
class fixture {
 public:
  fixture() {
    context.scope = var_scope_create();
    var_add_int(context.scope, "i", 7);
    var_add_double(context.scope, "d", 2.5);
    var_add_string(context.scope, "s", "text");
    var_add_void(context.scope, "v");
    varentry* array = var_add_array(context.scope, "a");
    var_add_int(array->as_scope(), "0", 10);
    var_add_int(array->as_scope(), "1", 11);
    varentry* record = var_add_struct(context.scope, "r");
    var_add_int(record->as_scope(), "x", 1);
    var_add_string(record->as_scope(), "name", "R");
  }
  ~fixture() { var_scope_destroy(context.scope); }

  // The value's text, or "error 1", and what is left of the line.
  std::string evaluate(const std::string& text) {
    std::string line = text;
    char* cursor = line.data();
    char* value = nullptr;
    const int failed = formula_parser2(&cursor, &value, &context);
    if (failed) return "error " + std::to_string(failed);
    std::string result = value;
    free(value);
    return result + cursor;
  }

  cmd_context context;
};

}  // namespace

TEST_CASE("values of expressions") {
  const struct {
    std::string text, value;
  } cases[] = {
      {"1+2*3", "7"},
      {"(1+2)*3", "9"},
      {"10-4-3", "3"},
      {"-7/2", "-3"},
      {"-7%2", "-1"},
      {"7/0", "0"},
      {"7%0", "0"},
      {"7.0/0", "0.000000"},
      {"0x7fffffff+1", "-2147483648"},
      {"(-2147483647-1)/-1", "-2147483648"},
      {"(-2147483647-1)%-1", "0"},
      {"1<<33", "2"},
      {"-8>>1", "-4"},
      {"6&3|8^1", "11"},
      {"~5", "-6"},
      {"!0.5", "1"},
      {"0.5&&1", "0"},
      {"0.5?1:2", "2"},
      {"1?2:0?3:4", "2"},
      {"1.5", "1.500000"},
      {"1/4.0", "0.250000"},
      {"abc", "abc"},
      {"abc+1", "abc1"},
      {"1+\"2\"", "3.000000"},
      {"\"2\"+1", "21"},
      {"a+b+c+1.5+\" end\"", "abc1.500000 end"},
      {"\"a\\x41b\\n\"", "aAb\n"},
      {"\"}\"", "}"},
      {"abc<abd", "1"},
      {"\"10\"<9", "0"},
      {"$v==void", "error 1"},
      {"$v==$v", "1"},
      {"$v==0", "0"},
      {"$v+1", ""},
      {"$v-1", "-1.000000"},
      {"$i", "7"},
      {"$d*2", "5.000000"},
      {"$s", "text"},
      {"$a[1]", "11"},
      {"$a[1.0]", ""},
      {"$a[5]", ""},
      {"$r.name+$r.x", "R1"},
      {"$r[name]", "R"},
      {"$r", ""},
      {"$missing", ""},
      {"$missing=1", "error 1"},
      {"sizeof $s", "4"},
      {"sizeof $a", "0"},
      {"typeof $missing", "void"},
      {"typeof $a[0]", "int"},
      {"(int)2.7+(double)1", "3.000000"},
      {"(string)1+2", "12"},
      {"(string)$a", "error 1"},
      {"5=3", "3"},
      {"$i()", "error 1"},
      {"1,2", "2"},
      {"1 2", "error 1"},
      {"", "error 1"},
      {"${1}", "error 1"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    fixture f;
    CHECK(f.evaluate("${" + c.text + "}") == c.value);
  }
}

TEST_CASE("changes of variables") {
  const struct {
    std::string text, value, variable, after;
  } cases[] = {
      {"$i=5", "5", "$i", "5"},
      {"$i=2.9", "2", "$i", "2"},
      {"$i=$d=3", "3", "$d", "3.000000"},
      {"$i++ + $i", "15", "$i", "8"},
      {"++$i + $i", "16", "$i", "8"},
      {"$d--", "2.500000", "$d", "1.500000"},
      {"$s++", "error 1", "$s", "text"},
      {"$i/=0", "0", "$i", "0"},
      {"$d/=0", "inf", "$d", "inf"},
      {"$s+=1", "error 1", "$s", "text"},
      {"$s+=$s", "texttext", "$s", "texttext"},
      {"$s=1.5", "1.500000", "$s", "1.500000"},
      {"$i=9,$i 5", "error 1", "$i", "9"},  // done before the error is met
      {"1?($i=1):($s=x)", "1", "$s", "x"},  // both branches run
      {"1?$i=1:2", "error 1", "$i", "7"},
      {"$i|=8", "15", "$i", "15"},
      {"$d<<=1", "error 1", "$d", "2.500000"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    fixture f;
    CHECK(f.evaluate("${" + c.text + "}") == c.value);
    CHECK(f.evaluate("${" + c.variable + "}") == c.after);
  }
}
