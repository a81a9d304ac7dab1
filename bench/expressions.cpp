// Expressions, text in and text out, beside LuaJIT where it is installed (Debian's libluajit-5.1-dev).
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "bench/timing.h"
#include "core/identifiers.h"
#include "language/command.h"
#include "language/command_line.h"
#include "language/expression.h"
#include "language/functions.h"
#include "language/vars.h"

#ifdef HAVE_LUAJIT
#include <lua.hpp>
#endif

// Nanoseconds a call, the best of some rounds.
template <typename Body>
static double measure(std::vector<std::string> texts, Body body) {
  constexpr int count = 100000;
  const run_times best = best_of(15, [&] {
    for (int i = 0; i < count; ++i) body(texts[static_cast<size_t>(i) % texts.size()]);
  });
  return best.wall * 1e6 / count;
}

int main() {
  crc32_init(0xedb88320);
  cmd_context context;
  rootscope = context.scope = var_scope_create();
  var_var_add_toscope_byref(rootscope, "root", VAR_SCOPEPTR, rootscope);
  global_functions_init();
  var_add_int(rootscope, "a", 20);

#ifdef HAVE_LUAJIT
  lua_State* lua = luaL_newstate();
  luaL_openlibs(lua);
  lua_pushinteger(lua, 20);
  lua_setglobal(lua, "a");
#endif

  // %d varies the text, so that every evaluation of the last rows meets a new one.
  const struct {
    const char *ours, *lua;
    int texts;
  } rows[] = {
      {"${1+2*3}", "return 1+2*3", 1},
      {"${$a*2+1}", "return a*2+1", 1},
      {"${$a/3.0}", "return a/3.0", 1},
      {"${\"width \"+$a+\" mm\"}", "return 'width '..a..' mm'", 1},
      {"${$root.func.math.sqrt($a)}", "return math.sqrt(a)", 1},
      {"${$a*2+%d}", "return a*2+%d", 50000},
  };
  printf("%-32s %10s %10s   (ns an expression)\n", "", "zemtal", "LuaJIT");
  for (const auto& row : rows) {
    std::vector<std::string> texts[2];
    for (int i = 0; i < row.texts; ++i) {
      char text[100];
      snprintf(text, sizeof text, row.ours, i);
      texts[0].emplace_back(text);
      snprintf(text, sizeof text, row.lua, i);
      texts[1].emplace_back(text);
    }
    const double ours = measure(texts[0], [&](std::string& text) {
      char* cursor = text.data();
      char* value = nullptr;
      if (formula_parser2(&cursor, &value, &context)) abort();
      free(value);
    });
    double peer = 0;
#ifdef HAVE_LUAJIT
    peer = measure(texts[1], [&](const std::string& text) {
      if (luaL_loadstring(lua, text.c_str()) || lua_pcall(lua, 0, 1, 0)) abort();
      if (!lua_tostring(lua, -1)) abort();
      lua_pop(lua, 1);
    });
#endif
    printf("%-32s %10.0f %10.0f\n", row.ours, ours, peer);
  }
  const expression_ptr program = compile_braced_expression("${$a*2+1}", nullptr);
  std::string text;
  const double compiled = measure({""}, [&](const std::string&) {
    text.clear();
    evaluate_to_text(*program, &context, text);
  });
  printf("%-32s %10.0f\n", "${$a*2+1}, compiled before", compiled);

  // The time of one must not grow with the length of its line.
  for (const int count : {1, 10, 100, 800}) {
    std::string line;
    for (int i = 0; i < count; ++i) line += "${$a*2+1} ";
    const double each = measure({line}, [&](const std::string& given) {
      static int turn = 0;
      if (turn++ % count != 0) return;
      char buffer[longest_command_line];
      memcpy(buffer, given.c_str(), given.size() + 1);
      if (parse_subst_all(buffer, sizeof buffer, static_cast<int>(given.size()), &context)) abort();
    });
    printf("${$a*2+1}, %3d in a line %17.0f\n", count, each);
  }
}
