#include "language/vars.h"

#include <doctest/doctest.h>

#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace {
struct scope_delete {
  void operator()(var_scope* scope) const { var_scope_destroy(scope); }
};
using scope_ptr = std::unique_ptr<var_scope, scope_delete>;
scope_ptr new_scope() { return scope_ptr(var_scope_create()); }

std::string names(const var_scope* scope) {
  std::string all;
  for (int i = 0; i < scope->count; ++i) all += (i ? " " : "") + std::string(scope->entries[i]->name);
  return all;
}

std::string text(const varentry* entry) {
  char buffer[512] = "(none)";
  if (entry) var_tostring(entry, buffer, sizeof buffer);
  return buffer;
}
}  // namespace

TEST_CASE("lookup returns the first match, also in an indexed scope") {
  for (const int others : {0, 100}) {
    CAPTURE(others);
    const auto scope = new_scope();
    for (int i = 0; i < others; ++i) var_add_int(scope.get(), std::to_string(i).c_str(), i);
    varentry* first = var_add_int(scope.get(), "width", 1);
    varentry* second = var_add_int(scope.get(), "width", 2);
    CHECK(var_var_find_inscope(scope.get(), "width") == first);
    var_var_swap_inscope_bynumber(scope.get(), others, others + 1);
    CHECK(var_var_find_inscope(scope.get(), "width") == second);
    CHECK(var_var_destroy_inscope(scope.get(), second) == 0);
    CHECK(var_var_find_inscope(scope.get(), "width") == first);
    var_rename(first, "height");
    CHECK(var_var_find_inscope(scope.get(), "width") == nullptr);
    CHECK(var_var_find_inscope(scope.get(), "height") == first);
    CHECK(var_var_find_inscope(scope.get(), "Height") == nullptr);
  }
}

// A long random history, compared with a plain search after each step.
TEST_CASE("the index stays right over every change") {
  const auto scope = new_scope();
  uint32_t random = 1;
  const auto below = [&](int limit) {
    random = random * 1664525 + 1013904223;
    return static_cast<int>((random >> 8) % static_cast<uint32_t>(limit));
  };
  for (int step = 0; step < 20000; ++step) {
    const std::string name = below(10) ? "v" + std::to_string(below(80)) : "";
    const int count = scope->count;
    const int action = below(count > 120 ? 4 : 8);
    if (count < 4 || action >= 4) {
      var_add_int(scope.get(), name.c_str(), step);
    } else if (action == 0) {
      var_var_swap_inscope_bynumber(scope.get(), below(count), below(count));
    } else if (action == 1) {
      var_rename(scope->entries[below(count)], name.c_str());
    } else {
      var_var_destroy_inscope(scope.get(), scope->entries[below(count)]);
    }
    const std::string wanted = "v" + std::to_string(below(80));
    const varentry* expected = nullptr;
    for (int i = 0; i < scope->count && !expected; ++i) {
      if (wanted == scope->entries[i]->name) expected = scope->entries[i];
    }
    REQUIRE(var_var_find_inscope(scope.get(), wanted.c_str()) == expected);
    REQUIRE(var_var_find_index_inscope(scope.get(), expected) == (expected ? expected->slot : -1));
  }
}

TEST_CASE("names are cut to 31 characters, lookups are not") {
  const auto scope = new_scope();
  const std::string name(40, 'n');
  var_add_void(scope.get(), name.c_str());
  CHECK(names(scope.get()) == std::string(31, 'n'));
  CHECK(var_var_find_inscope(scope.get(), name.c_str()) == nullptr);
  CHECK(var_var_find_inscope(scope.get(), name.substr(0, 31).c_str()) != nullptr);
}

TEST_CASE("removal moves the last entry into the gap, sorting puts numbers first") {
  const auto scope = new_scope();
  for (const char* name : {"10", "b", "2", "a", "-1"}) var_add_void(scope.get(), name);
  var_var_destroy_inscope(scope.get(), scope->entries[1]);
  CHECK(names(scope.get()) == "10 -1 2 a");
  var_add_void(scope.get(), "b");
  var_scope_sort(scope.get());
  CHECK(names(scope.get()) == "-1 2 10 a b");
}

TEST_CASE("conversions") {
  const struct {
    const char* text;
    int32_t integer;
    double real;
  } texts[] = {
      {"0x1F", 31, 31}, {"010", 8, 10}, {"-2.7e1x", -2, -27}, {"", 0, 0}, {"0xffffffff", -1, 4294967295}};
  const auto scope = new_scope();
  for (const auto& c : texts) {
    CAPTURE(std::string(c.text));
    const varentry* entry = var_add_string(scope.get(), "", c.text);
    int32_t integer = 99;
    double real = 99;
    CHECK(var_toint(entry, &integer) == 0);
    CHECK(var_todouble(entry, &real) == 0);
    CHECK(integer == c.integer);
    CHECK(real == c.real);
  }
  const struct {
    double real;
    int32_t integer;
    std::string text;
  } doubles[] = {{-2.7, -2, "-2.700000"}, {0.5, 0, "0.500000"}, {1e12, 2147483647, "1000000000000.000000"}};
  for (const auto& c : doubles) {
    const varentry* entry = var_add_double(scope.get(), "", c.real);
    int32_t integer = 99;
    CHECK(var_toint(entry, &integer) == 0);
    CHECK(integer == c.integer);
    CHECK(text(entry) == c.text);
  }
  char small[4];
  CHECK(var_tostring(var_add_int(scope.get(), "", -12345), small, sizeof small) == 0);
  CHECK(std::string(small) == "-12");
  int32_t untouched = 7;
  CHECK(var_toint(var_add_void(scope.get(), ""), &untouched) == 1);
  CHECK(untouched == 7);
}

static int notified;

TEST_CASE("assignment asks first and tells afterwards") {
  const auto scope = new_scope();
  varentry* entry = var_add_int(scope.get(), "threads", 4);
  entry->check = [](varentry*, const void* incoming) {
    return *static_cast<const int32_t*>(incoming) > 32 ? 1 : 0;
  };
  entry->notify = [](varentry*) { ++notified; };
  notified = 0;
  CHECK(var_set(entry, 33) == 1);
  CHECK(entry->as_int() == 4);
  CHECK(notified == 0);
  CHECK(var_set(entry, 8) == 0);
  CHECK(entry->as_int() == 8);
  CHECK(notified == 1);
  CHECK(var_set(var_add_void(scope.get(), "nothing"), 1) == 1);
}

TEST_CASE("texts") {
  const auto scope = new_scope();
  varentry* own = var_add_string(scope.get(), "own", "short");
  const std::string lengthy(1000, 'x');
  CHECK(var_set(own, lengthy.c_str()) == 0);
  CHECK(text(own).size() == 511);
  CHECK(var_set(own, own->as_string() + 990) == 0);  // a part of itself, from the heap into the entry
  CHECK(text(own) == "xxxxxxxxxx");
  CHECK(var_set(own, own->as_string() + 8) == 0);
  CHECK(text(own) == "xx");

  char buffer[9] = "12345678";
  varentry* bound = var_var_add_toscope_byref(scope.get(), "bound", VAR_STRING, buffer);
  bound->maxlen = 8;
  CHECK(var_set(bound, "abcdefghij") == 0);
  CHECK(std::string(buffer) == "abcdefg");
  CHECK(buffer[8] == 0);

  char constant[] = "1.0.3";
  varentry* version = var_var_add_toscope_byref(scope.get(), "version", VAR_STRING, constant);
  CHECK(var_set(version, "2") == 1);
  CHECK(std::string(constant) == "1.0.3");
  version->notify = [](varentry*) { ++notified; };
  notified = 0;
  CHECK(var_set(version, constant) == 0);
  CHECK(notified == 1);
}

TEST_CASE("a link whose target is gone reads as nothing") {
  const auto scope = new_scope();
  varentry* target = var_add_string(scope.get(), "target", "value");
  varentry* link = var_var_add_toscope_byref(scope.get(), "link", VAR_LINK, target);
  var_var_add_toscope_byref(scope.get(), "far", VAR_LINK, link);
  CHECK(text(var_var_find_inscope(scope.get(), "far")) == "value");
  var_var_destroy_inscope(scope.get(), target);
  CHECK(var_var_find_inscope(scope.get(), "link") == nullptr);
  CHECK(var_var_find_inscope(scope.get(), "far") == nullptr);
  CHECK(var_var_find_link_inscope(scope.get(), "link") == link);
  varentry* other = var_add_int(scope.get(), "target", 5);
  CHECK(var_var_find_inscope(scope.get(), "link") == nullptr);  // not the record's next owner
  var_set(link, other);
  CHECK(text(var_var_find_inscope(scope.get(), "far")) == "5");
  var_set(link, link);
  CHECK(var_var_find_inscope(scope.get(), "far") == nullptr);
}

TEST_CASE("a pointer to a scope that is gone reads as empty") {
  const auto scope = new_scope();
  varentry* target = var_add_struct(scope.get(), "target");
  var_add_int(target->as_scope(), "x", 1);
  var_var_add_toscope_byref(target->as_scope(), "self", VAR_SCOPEPTR, target->value);
  varentry* pointer = var_var_add_toscope_byref(scope.get(), "pointer", VAR_SCOPEPTR, target->value);
  varentry* object = var_add_struct(scope.get(), "object");
  var_set_methods(object, target->as_scope());
  var_var_destroy_inscope(scope.get(), target);
  CHECK(pointer->as_scope()->count == 0);
  var_add_int(pointer->as_scope(), "late", 1);
  CHECK(text(var_var_find_inscope(object->methods, "late")) == "1");
  var_set(pointer, static_cast<void*>(nullptr));
  CHECK(object->methods->count == 1);
}

TEST_CASE("a struct keeps its scope when its members are replaced") {
  const auto scope = new_scope();
  varentry* entry = var_add_struct(scope.get(), "s");
  var_scope* members = entry->as_scope();
  var_add_int(members, "old", 1);
  var_scope* fresh = var_scope_create();
  var_add_int(fresh, "new", 1);
  var_replace_scope(entry, fresh);
  CHECK(entry->as_scope() == members);
  CHECK(names(members) == "new");
}

TEST_CASE("copies are deep, also into what is copied") {
  const auto scope = new_scope();
  varentry* a = var_add_struct(scope.get(), "a");
  var_add_int(a->as_scope(), "x", 1);
  var_scope* inner = var_add_struct(a->as_scope(), "inner")->as_scope();
  var_copy_byvalue(inner, a);
  CHECK(names(inner) == "a");
  CHECK(names(inner->entries[0]->as_scope()) == "x inner");
  CHECK(inner->entries[0]->as_scope()->entries[1]->as_scope()->count == 0);
  CHECK(var_scope_copy_byvalue(scope.get(), scope.get()) == 0);
  CHECK(names(scope.get()) == "a a");
}

TEST_CASE("nesting without limit can be destroyed") {
  const auto scope = new_scope();
  var_scope* inner = scope.get();
  for (int depth = 0; depth < 300000; ++depth) inner = var_add_struct(inner, "x")->as_scope();
  CHECK(var_scope_makeempty(scope.get()) == 0);
  CHECK(scope->count == 0);
}

TEST_CASE("merging assigns what fits and adds what is missing") {
  const auto target = new_scope(), source = new_scope();
  var_add_double(target.get(), "a", 1);
  var_add_int(target.get(), "c", 1);
  var_add_int(var_add_struct(target.get(), "s")->as_scope(), "x", 1);
  var_add_string(source.get(), "b", "text");
  var_add_int(source.get(), "c", 2);
  var_scope* inner = var_add_struct(source.get(), "s")->as_scope();
  var_add_int(inner, "x", 2);
  var_add_int(inner, "y", 3);
  var_scope_addcopy_byvalue(target.get(), source.get());
  CHECK(names(target.get()) == "a c s b");
  CHECK(target->entries[1]->as_int() == 2);
  const var_scope* merged = target->entries[2]->as_scope();
  CHECK(names(merged) == "x y");
  CHECK(merged->entries[0]->as_int() == 2);
}

TEST_CASE("moved entries keep pointing at their scope") {
  const auto target = new_scope(), source = new_scope();
  var_add_void(target.get(), "old");
  for (int i = 0; i < 50; ++i) var_add_int(source.get(), std::to_string(i).c_str(), i);
  var_scope* inner = var_add_struct(source.get(), "s")->as_scope();
  const varentry* self = var_var_add_toscope_byref(inner, "top", VAR_SCOPEPTR, source.get());
  CHECK(text(var_var_find_inscope(source.get(), "49")) == "49");
  CHECK(var_scope_move_entries(target.get(), source.get()) == 0);
  CHECK(source->count == 0);
  CHECK(var_var_find_inscope(source.get(), "49") == nullptr);
  CHECK(target->count == 52);
  CHECK(text(var_var_find_inscope(target.get(), "49")) == "49");
  CHECK(self->value == target.get());
}

TEST_CASE("methods: the own member decides, then _vft, then the default methods") {
  const auto scope = new_scope(), defaults = new_scope();
  const auto function = [](varentry*, varentry* self, var_list*, cmd_context*, var_scope* result,
                           const char* name,
                           func_error*) { return var_add_string(result, name, self->name); };
  varentry* object = var_add_struct(scope.get(), "object");
  const auto call = [&](const char* method) {
    return text(var_call_method(nullptr, object, method, nullptr, nullptr, scope.get(), "r", nullptr));
  };
  CHECK(call("size") == "(none)");
  var_var_add_function_toscope(defaults.get(), "size", function);
  var_set_methods(object, defaults.get());
  CHECK(call("size") == "object");
  var_scope* table = var_add_struct(object->as_scope(), "_vft")->as_scope();
  var_add_int(table, "size", 1);
  CHECK(call("size") == "(none)");
  var_scope_makeempty(table);
  var_var_add_function_toscope(table, "other", function);
  CHECK(call("other") == "object");
  var_add_int(object->as_scope(), "other", 1);
  CHECK(call("other") == "(none)");
}

TEST_CASE("argument arrays link to the arguments") {
  const auto scope = new_scope();
  var_list second = {nullptr, nullptr};
  var_list first = {&second, var_add_int(scope.get(), "a", 5)};
  var_list2argv(scope.get(), "label", &first);
  const varentry* argv = var_var_find_inscope(scope.get(), "argv");
  REQUIRE(argv != nullptr);
  CHECK(names(argv->as_scope()) == "0 1 2");
  CHECK(text(var_var_find_inscope(argv->as_scope(), "0")) == "label");
  CHECK(text(var_var_find_inscope(argv->as_scope(), "1")) == "5");
}
