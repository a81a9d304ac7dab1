#include "functions/function_testing.h"

namespace {

// Adds the array $a with the given members.
var_scope* add_array(function_fixture& script) {
  return var_add_array(script.context.scope, "a")->as_scope();
}

std::string names_and_values(const var_scope* scope) {
  std::string text;
  for (int i = 0; i < scope->count; ++i) {
    char value[64] = "-";
    var_tostring(scope->entries[i], value, sizeof value);
    text += std::string(scope->entries[i]->name) + "=" + value + " ";
  }
  return text;
}

}  // namespace

TEST_CASE("methods of arrays") {
  function_fixture script;
  var_scope* array = add_array(script);
  var_add_string(array, "0", "zero");
  var_add_struct(array, "_vft");
  var_var_add_toscope_byref(array, "link", VAR_LINK, nullptr);
  script.check({
      {"$a.length()", "2"},
      {"$a.getindex(0)", "0"},
      {"$a.getindex(1)", "link"},
      {"typeof($a.getindex(2))", "void"},
      {"typeof($a.getindex(-1))", "void"},
      {"$a.getindex()", "error: idx-argument must be convertible to an integer."},
      {"$a.exists(link)", "1"},
      {"$a.exists(\"1\")", "0"},
      {"$a.exists(1)", "error: indexargument must be a string."},
      {"$a.sort(1)", "error: member-argument must be be a string, if given."},
  });
  const func_callback length =
      var_var_find_inscope(functions_array_entry->as_scope(), "length")->as_function();
  func_error error;
  CHECK(length(nullptr, nullptr, nullptr, &script.context, script.context.scope, "r", &error) == nullptr);
  CHECK(std::string(error.text) == "Calling array.length() without 'this'.");
}

TEST_CASE("sorting an array moves the values, not the names") {
  function_fixture script;
  var_scope* array = add_array(script);
  SUBCASE("by value") {
    for (int i = 0; i < 3; ++i) var_add_int(array, std::to_string(i).c_str(), (i + 3) % 4);
    script.evaluate("$a.sort()");
    CHECK(names_and_values(array) == "0=0 1=1 2=3 ");
    CHECK(script.evaluate("$a[2]") == "3");
  }
  SUBCASE("names first, by number") {
    for (const char* name : {"10", "9", "2"}) var_add_string(array, name, name);
    script.evaluate("$a.sort()");
    CHECK(names_and_values(array) == "2=10 9=2 10=9 ");
  }
  SUBCASE("each type in its own slots") {
    var_add_int(array, "0", 3);
    var_add_string(array, "1", "b");
    var_add_int(array, "2", 1);
    var_add_string(array, "3", "a");
    script.evaluate("$a.sort()");
    CHECK(names_and_values(array) == "0=1 1=a 2=3 3=b ");
  }
}

TEST_CASE("sorting structs by a member") {
  function_fixture script;
  var_scope* array = add_array(script);
  const double keys[] = {5, 4, -1, 3, 2, 2};  // -1: without the key
  for (int i = 0; i < 6; ++i) {
    var_scope* item = var_add_struct(array, std::to_string(i).c_str())->as_scope();
    var_add_int(item, "was", i);
    var_scope* position = var_add_struct(item, "pos")->as_scope();
    if (keys[i] >= 0) var_add_double(position, "x", keys[i]);
  }
  script.evaluate("$a.sort(\"pos.x\")");
  std::string order;
  for (int i = 0; i < 6; ++i) order += script.evaluate("$a[" + std::to_string(i) + "].was");
  CHECK(order == "102453");  // the member without the key stays and keeps its sides apart
}

TEST_CASE("sorting a large array") {
  function_fixture script;
  var_scope* array = add_array(script);
  constexpr int count = 20000;
  for (int i = 0; i < count; ++i) var_add_int(array, std::to_string(i).c_str(), i * 7919 % count);
  script.evaluate("$a.sort()");
  bool sorted = true;
  for (int i = 0; i < count; ++i) sorted &= array->entries[i]->as_int() == i;
  CHECK(sorted);
  CHECK(script.evaluate("$a[12345]") == "12345");
}
