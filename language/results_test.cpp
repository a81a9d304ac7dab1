#include "language/results.h"

#include <doctest/doctest.h>

#include <cstring>
#include <string>

#include "language/command.h"
#include "language/vars.h"

namespace {
// A context that stores its results under "r", without the rest of the command layer.
struct result_context : cmd_context {
  result_context() {
    scope = var_scope_create();
    strcpy(result_name, "r");
  }
  ~result_context() { var_scope_destroy(scope); }

  // Names and values of the only variable, structs and arrays in braces.
  std::string result() const { return describe(scope); }
  static std::string describe(const var_scope* within) {
    std::string all;
    for (int i = 0; i < within->count; ++i) {
      const varentry* entry = within->entries[i];
      char value[64] = "";
      var_tostring(entry, value, sizeof value);
      all += (i ? " " : "") + std::string(entry->name) + "=";
      all += entry->has_scope() ? "{" + describe(entry->as_scope()) + "}" : value;
    }
    return all;
  }
};
}  // namespace

TEST_CASE("a result replaces the one before") {
  result_context context;
  rc_set_int(&context, -1500);
  CHECK(context.result() == "r=-1500");
  rc_set_string(&context, "a text too long for the entry itself");
  CHECK(context.result() == "r=a text too long for the entry itself");
  rc_set_string(&context, context.scope->entries[0]->as_string() + 2);
  CHECK(context.result() == "r=text too long for the entry itself");
  rc_set_color_a(&context, 1, 2, 3, 4);
  CHECK(context.result() == "r={r=1 g=2 b=3 a=4}");
  rc_set_vector(&context, 1, 2.5, 3);
  CHECK(context.result() == "r={x=1.000000 y=2.500000 z=3.000000}");
  rc_set_singletype_struct(&context, VAR_STRING, 2, "a", "one", "b", "two");
  CHECK(context.result() == "r={a=one b=two}");
  rc_set_struct(&context, 3, VAR_INT, "i", 1, VAR_STRUCT, "s", nullptr, VAR_DOUBLE, "d", 2.0);
  CHECK(context.result() == "r={i=1}");  // ends at the type that it cannot hold
  rc_delete(&context);
  CHECK(context.result().empty());
}

TEST_CASE("array results") {
  result_context context;
  const int32_t numbers[] = {7, 8};
  rc_set_intarray(&context, 2, numbers);
  CHECK(context.result() == "r={0=7 1=8}");
  const double vectors[] = {1, 2, 3, 4, 5, 6};
  rc_set_vectorarray(&context, 2, vectors);
  CHECK(context.result() == "r={0={x=1.000000 y=2.000000 z=3.000000} 1={x=4.000000 y=5.000000 z=6.000000}}");
  rc_set_vectorarray(&context, 0, nullptr);
  CHECK(context.result() == "r={}");
}

TEST_CASE("nobody asked: nothing is stored") {
  result_context context;
  context.result_name[0] = 0;
  CHECK(rc_set_int(&context, 1) == nullptr);
  CHECK(rc_setup_struct(&context) == nullptr);
  rc_set_intvector(&context, 1, 2, 3);
  rc_set_struct(&context, 1, VAR_INT, "i", 1);
  CHECK(context.result().empty());
  CHECK(rc_set_int(nullptr, 1) == nullptr);
}

// The new value is what the name then reads, and repeating it does not pile up variables.
TEST_CASE("a result takes the place of a link") {
  result_context context;
  varentry* target = var_add_int(context.scope, "target", 1);
  var_var_add_toscope_byref(context.scope, "r", VAR_LINK, target);
  rc_set_int(&context, 2);
  rc_set_int(&context, 3);
  CHECK(context.result() == "target=1 r=3");
}

TEST_CASE("root variables") {
  var_scope* before = rootscope;
  rootscope = var_scope_create();
  int value = 7;
  rootvar_set_double("number", 2);
  CHECK(rootvar_get_int("number", &value) == 1);
  CHECK(value == 7);
  rootvar_set_int("number", 3);
  CHECK(rootvar_get_int("number", &value) == 0);
  CHECK(value == 3);
  const double numbers[] = {1, 2};
  CHECK(rootvar_set_doublearray("list", 2, numbers)->as_double() == 2);
  CHECK(std::string(rootvar_set_doublearray("list", 0, nullptr)->name) == "list");
  CHECK(result_context::describe(rootscope) == "number=3 list={}");
  var_scope_destroy(rootscope);
  rootscope = before;
}
