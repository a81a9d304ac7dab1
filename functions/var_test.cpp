#include <stdexcept>

#include "functions/function_testing.h"

TEST_CASE("variables made and removed by scripts") {
  function_fixture script;
  var_add_struct(script.context.scope, "s");
  script.check({
      {"$var.new(\"int\",n)=5", "5"},
      {"$n", "5"},
      {"typeof($var.new(\"int\",n))", "void"},  // exists
      {"$var.new(\"double\",m,$s)", "0.000000"},
      {"$s.m", "0.000000"},
      {"typeof($var.new(\"struct\",t))+typeof($var.new(\"array\",u))+typeof($var.new(\"void\",v))",
       "structarrayvoid"},
      {"$u.length()", "0"},
      {"typeof($var.alias($n,other))", "link"},
      {"$other=6", "6"},
      {"$n", "6"},
      {"typeof($var.alias($n,other))", "void"},
      {"$var.delete($n)", ""},
      {"typeof($other)", "void"},  // the alias outlives its target safely
      {"$var.delete($s.m)", ""},   // not in this scope
      {"typeof($s.m)", "double"},
      {"typeof($var.delete($s.m,$s))+typeof($s.m)", "voidvoid"},
      {"$var.new(function,f)", ""},
      {"$f()", "error: Called uninitialized function pointer."},
      {"$var.new(function,g,,1)", "error: No function target given."},
      {"$var.new(function,h,,\"#label\")", ""},
      {"$h()", "error: No running macro and none given."},
      {"$var.new(number,x)", "error: Unknown type."},
      {"$var.new(1,x)", "error: First argument must be a valid datatype."},
      {"$var.new(\"int\",1)", "error: Second argument must be a valid variable name."},
      {"$var.new(\"int\",x,1)", "error: Scope given is no scope object."},
      {"$var.delete()", "error: First argument must be a valid variable."},
  });
}

TEST_CASE("what a function throws ends the expression, not the program") {
  function_fixture script;
  var_var_add_function_toscope(script.context.scope, "f",
                               [](varentry*, varentry*, var_list*, cmd_context*, var_scope*, const char*,
                                  func_error*) -> varentry* { throw std::runtime_error("no memory"); });
  CHECK(script.evaluate("1+$f(2)") == "error: no memory");
  CHECK(script.evaluate("1+2") == "3");
}

TEST_CASE("an index of up to eight numbers") {
  function_fixture script;
  int32_t index[8];
  const auto read = [&](const char* arguments) {
    var_list* list = nullptr;
    REQUIRE(parse_expression_arglist_vl(arguments, &list, script.context.scope, &script.context) == 0);
    var_list* cursor = list;
    std::string text = func_parse_ef_vector(&cursor, index) == 0 ? "" : "fails";
    if (text.empty()) {
      for (const int32_t value : index) text += std::to_string(value) + " ";
      for (; cursor; cursor = cursor->next) text += "+";
    }
    var_list_free(list);
    return text;
  };
  var_scope* position = var_add_struct(script.context.scope, "p")->as_scope();
  var_add_int(position, "x", 5);
  var_add_int(position, "y", 6);
  var_add_int(position, "0", 7);
  CHECK(read("(1,2,3)") == "1 2 3 0 0 0 0 0 ");
  CHECK(read("(1,2,3,4,5,6,7,8,9)") == "1 2 3 4 5 6 7 8 +");
  CHECK(read("($p,2)") == "7 6 0 0 0 0 0 0 +");
  CHECK(read("()") == "fails");
  var_add_struct(position, "1");
  CHECK(read("($p)") == "fails");
}
