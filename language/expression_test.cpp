#include "language/expression.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string>

#include "language/command.h"
#include "language/functions.h"
#include "language/vars.h"

namespace {

// A scope with a few variables, in which expressions are evaluated.
varentry* remove_variable(varentry*, varentry*, var_list* arguments, cmd_context*, var_scope*, const char*,
                          func_error*) {
  var_var_destroy_inscope(arguments->entry->scope, arguments->entry);
  return nullptr;
}

// "name(type,type)" of the object and its arguments.
varentry* describe(varentry*, varentry* self, var_list* arguments, cmd_context*, var_scope* scope,
                   const char* name, func_error*) {
  std::string text = std::string(self ? self->name : "none") + "(";
  for (const var_list* node = arguments; node; node = node->next) {
    text += (node->entry ? std::to_string(node->entry->type) : "-") + (node->next ? "," : "");
  }
  return var_add_string(scope, name, (text + ")").c_str());
}

varentry* complain(varentry*, varentry*, var_list* arguments, cmd_context*, var_scope*, const char*,
                   func_error* error) {
  return arguments->entry ? func_fail(error, "too bad") : func_warn(error, "not nice");
}

varentry* unbound(varentry*, varentry*, var_list*, cmd_context* context, var_scope*, const char*,
                  func_error*) {
  return var_var_find_link_inscope(context->scope, "link");
}

// Evaluates so many other texts that every kept program is replaced.
varentry* flood(varentry*, varentry*, var_list*, cmd_context* context, var_scope* scope, const char* name,
                func_error*) {
  for (int i = 0; i < 10000; ++i) {
    const std::string text = std::to_string(i) + "+1";
    varentry* value = nullptr;
    var_scope* constants = var_scope_create();
    parse_expression_ve(text.c_str(), &value, constants, context);
    var_scope_destroy(constants);
  }
  return var_add_int(scope, name, 5);
}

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
    var_var_add_function_toscope(record->as_scope(), "f", describe);
    var_var_add_function_toscope(context.scope, "remove", remove_variable);
    var_var_add_function_toscope(context.scope, "f", describe);
    var_var_add_function_toscope(context.scope, "complain", complain);
    var_var_add_function_toscope(context.scope, "flood", flood);
    var_var_add_function_toscope(context.scope, "unbound", unbound);
    var_var_add_toscope_byref(context.scope, "link", VAR_LINK, nullptr);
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

TEST_CASE("calls") {
  const struct {
    std::string text, value;
  } cases[] = {
      {"$f()", "none(-)"},
      {"$f(1,,$d,x)", "none(2,-,3,4)"},
      {"$r.f(1)", "r(2)"},
      {"($r.f)(1)", "none(2)"},
      {"$f(1,2,3,4,5,6,7,8,9,(10,11))", "none(2,2,2,2,2,2,2,2,2,2)"},
      {"$r.f($f(1),$r)+$i", "r(4,5)7"},
      {"$complain()", ""},
      {"$complain(1)", "error 1"},
      {"1+$flood()+1", "7"},
      // A variable that goes while it is in use is void.
      {"$i+$remove($i)", ""},
      {"$r.f($remove($r))", "error 1"},
      {"$remove($remove)", ""},
      {"$i==$i,$remove($i),$i", ""},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    fixture f;
    CHECK(f.evaluate("${" + c.text + "}") == c.value);
  }
}

TEST_CASE("assigning structures, functions and links") {
  fixture f;
  var_add_struct(f.context.scope, "t");
  CHECK(f.evaluate("${$t=$r,$r.x=5,$t.x}") == "1");
  CHECK(f.evaluate("${$t=$t,$t.x}") == "1");
  CHECK(f.evaluate("${$t=$a}") == "error 1");
  CHECK(f.evaluate("${$t.x+($t=$r)}") == "");  // the left operand went with the old members
  CHECK(f.evaluate("${$t+=$r,$t.name}") == "R");
  CHECK(f.evaluate("${$remove=$f,$remove(1)}") == "none(2)");

  CHECK(f.evaluate("${$unbound()=$i,$link=8,$i}") == "8");
  // A constant goes with its expression: the link keeps a copy.
  CHECK(f.evaluate("${$unbound()=1+2}") == "");
  CHECK(f.evaluate("${$link+1}") == "4");
}

TEST_CASE("a struct assigned to a record of the program changes the record") {
  fixture f;
  static int told = 0;
  double position[3] = {1, 2, 3};
  varentry* const camera = var_add_struct(f.context.scope, "camera");
  varentry* const vector = var_var_add_vector_toscope_byref(camera->as_scope(), "pos", position);
  for (const char* axis : {"x", "y", "z"}) {
    var_var_find_inscope(vector->as_scope(), axis)->notify = [](varentry*) { ++told; };
  }
  varentry* const from = var_add_struct(f.context.scope, "p");
  var_add_int(from->as_scope(), "x", 7);
  var_add_string(from->as_scope(), "z", "9.5");
  var_add_int(from->as_scope(), "other", 1);
  CHECK(f.evaluate("${$camera.pos = $p, $camera.pos.x}") == "7.000000");
  CHECK(std::to_array(position) == std::array{7.0, 2.0, 9.5});
  CHECK(told == 2);
  // The same a level higher, and from a copy, which is no record any more.
  var_add_struct(f.context.scope, "copy");
  CHECK(f.evaluate("${$copy = $camera, $copy.pos.x = 1.5, $camera.pos.x}") == "7.000000");
  CHECK(f.evaluate("${$camera = $copy, $camera.pos.x}") == "1.500000");
  CHECK(position[0] == 1.5);
}

TEST_CASE("the whole text as an expression") {
  fixture f;
  var_scope* constants = var_scope_create();
  varentry* value = nullptr;
  CHECK(parse_expression_ve("$i", &value, constants, &f.context) == 0);
  CHECK(value == var_var_find_inscope(f.context.scope, "i"));
  CHECK(parse_expression_ve("$i + 1", &value, constants, &f.context) == 0);
  CHECK(value->scope == constants);
  CHECK(value->as_int() == 8);
  varentry* const before = value;
  CHECK(parse_expression_ve("1 2", &value, constants, &f.context) == 1);
  CHECK(parse_expression_ve("", &value, constants, &f.context) == 1);
  CHECK(value == before);
  var_scope_destroy(constants);
}

TEST_CASE("argument lists") {
  const struct {
    std::string text, types;
  } cases[] = {
      {" (1, \"a\", $d) rest", "2 4 3 "},
      {"()", "- "},
      {"(1,,)", "2 - - "},
      {"1", "failed"},
      {"(1", "failed"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    fixture f;
    var_scope* constants = var_scope_create();
    var_list* list = nullptr;
    std::string types;
    if (parse_expression_arglist_vl(c.text.c_str(), &list, constants, &f.context)) types = "failed";
    for (const var_list* node = list; node; node = node->next) {
      types += node->entry ? std::to_string(node->entry->type) + " " : "- ";
    }
    CHECK(types == c.types);
    var_list_free(list);
    var_scope_destroy(constants);
  }
}

TEST_CASE("deep nesting is refused") {
  fixture f;
  const auto nested = [](size_t depth) {
    return "${" + std::string(depth, '(') + "1" + std::string(depth, ')') + "}";
  };
  CHECK(f.evaluate(nested(9000)) == "1");
  CHECK(f.evaluate(nested(10000)) == "error 2");
  std::string sums = "${";
  for (int i = 0; i < 3000; ++i) sums += "1+(";
  CHECK(f.evaluate(sums + "1" + std::string(3000, ')') + "}") == "3001");
}

TEST_CASE("messages") {
  const struct {
    std::string text, message;
  } cases[] = {
      {"${$no+1} tail",
       "NoScript:Variable no not found - result cast to void. while parsing ${$no+1} tail - error at 1} "
       "tail\n"},
      {"${1 2}",
       "NoScript:syntax error, unexpected NUMBER, expecting '}' or ',' while parsing ${1 2} - error at \n"},
      {"${1", "NoScript:syntax error, unexpected $end, expecting '}' or ',' while parsing ${1 - error at \n"},
      {"${*}", "NoScript:syntax error, unexpected '*' while parsing ${*} - error at \n"},
      {"${$a[7]}",
       "NoScript:Array subscript a[7] not found - result cast to void. while parsing ${$a[7]} - error at "
       "}\n"},
      {"${$r.q}",
       "NoScript:Struct member 'r.q' not found. Result is void. while parsing ${$r.q} - error at \n"},
      {"${$i.q}",
       "NoScript:No methods available on variable i, result is void while parsing ${$i.q} - error at \n"},
      {"${$complain()}", "NoScript:not nice while parsing ${$complain()} - error at }\n"},
      {"${$complain(1)}", "NoScript:too bad while parsing ${$complain(1)} - error at }\n"},
  };
  debug_init();
  for (const auto& c : cases) {
    CAPTURE(c.text);
    fixture f;
    f.evaluate(c.text);
    char* newest = MRDebugGetstrInmem(0, 1, LOG_SYS_EXPR, -1, nullptr, nullptr);
    const std::string line = newest ? newest : "";
    CHECK(line.substr(std::min(line.find("NoScript"), line.size())) == c.message);
    free(newest);
  }
  debug_exit();
}
