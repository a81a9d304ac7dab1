#include "language/coroutine.h"

#include <doctest/doctest.h>

#include <string>
#include <utility>

#include "core/global_state.h"
#include "language/command.h"
#include "language/connection.h"
#include "language/vars.h"

static std::string calls;

TEST_CASE("coroutines run in their phases, whole, by priority") {
  var_scope* const before = rootscope;
  rootscope = var_scope_create();
  cmdentry commands[] = {{.name = "NOTE",
                          .handler =
                              [](cmdentry*, cmd_context*, char* args) {
                                calls += args;
                                return 0;
                              }},
                         {}};
  command_register(&global_state.command, "test", commands, nullptr, RESOURCE_ACTIVE, 500);
  const std::string long_text(2000, 'x');
  CHECK(coroutine_register(nullptr, "both", 3, "NOTE b", 5) == 0);
  CHECK(coroutine_register(nullptr, "after", 2, ("NOTE a" + long_text).c_str(), 7) == 0);
  coroutine_runall(nullptr, COROUTINE_PRERENDER);
  CHECK(std::exchange(calls, "") == "b");
  coroutine_runall(nullptr, COROUTINE_POSTRENDER);
  CHECK(std::exchange(calls, "") == "a" + long_text + "b");
  {
    captured_replies listing;
    scoped_context context;
    context.reply = &listing;
    coroutine_list(nullptr, &context, "BOTH");
    CHECK(listing.text() == "300- ** COROUTINE: both PRERENDER POSTRENDER -> NOTE b\n");
  }
  CHECK(coroutine_unregister(nullptr, "neither") == 1);
  CHECK(coroutine_unregister(nullptr, "both") == 0);
  CHECK(coroutine_unregister(nullptr, "after") == 0);
  coroutine_runall(nullptr, 3);
  CHECK(calls.empty());
  command_unregister(&global_state.command, "test");
  var_scope_destroy(rootscope);
  rootscope = before;
}
