// The variable tree: lookups in small and large scopes, and variables that come and go.
#include <cstdio>
#include <string>
#include <vector>

#include "bench/timing.h"
#include "core/identifiers.h"
#include "language/vars.h"

static volatile int64_t sink;  // keeps results alive

template <typename Step>
static void measure(const char* what, int steps, Step step) {
  const run_times best = best_of(7, [&] {
    for (int i = 0; i < steps; ++i) step(i);
  });
  printf("%-40s %8.1f ns\n", what, best.wall * 1e6 / steps);
}

static void look_up(int count) {
  var_scope* scope = var_scope_create();
  std::vector<std::string> names;
  for (int i = 0; i < count; ++i) names.push_back("name" + std::to_string(i));
  for (const std::string& name : names) var_add_int(scope, name.c_str(), 1);
  std::vector<uint32_t> hashes;
  for (const std::string& name : names) hashes.push_back(crc32_text(name));
  const auto at = [&](int i) { return static_cast<size_t>(i * 7 % count); };
  const std::string suffix = " of " + std::to_string(count);
  measure(("find by name, one" + suffix).c_str(), 1000000,
          [&](int i) { sink = sink + var_var_find_inscope(scope, names[at(i)].c_str())->as_int(); });
  measure(("find by name and hash, one" + suffix).c_str(), 1000000, [&](int i) {
    sink = sink + var_find_hashed(scope, names[at(i)].c_str(), hashes[at(i)])->as_int();
  });
  var_scope_destroy(scope);
}

int main() {
  crc32_init(0xedb88320);
  for (const int count : {4, 16, 64, 10000}) look_up(count);

  var_scope* scope = var_scope_create();
  measure("add and destroy an int", 1000000,
          [&](int i) { var_var_destroy_inscope(scope, var_add_int(scope, "value", i)); });
  measure("add and destroy a short text", 1000000,
          [&](int) { var_var_destroy_inscope(scope, var_add_string(scope, "value", "a short text")); });
  measure("a scope with three variables", 1000000, [&](int i) {
    var_scope* inner = var_scope_create();
    for (const char* name : {"root", "parent", "top"}) var_add_int(inner, name, i);
    var_scope_destroy(inner);
  });
  const std::vector<std::string> names = [] {
    std::vector<std::string> all;
    for (int i = 0; i < 20000; ++i) all.push_back(std::to_string(i));
    return all;
  }();
  measure("one of 20000: look for, add", 20000, [&](int i) {
    if (i == 0) var_scope_makeempty(scope);
    const char* name = names[static_cast<size_t>(i)].c_str();
    if (!var_var_find_inscope(scope, name)) var_add_int(scope, name, i);
  });
  measure("set an int", 1000000, [&](int i) { var_set_int(scope->entries[0], i); });
  var_scope_destroy(scope);
}
