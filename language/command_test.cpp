#include "language/command.h"
#include "language/session.h"

#include <doctest/doctest.h>

#include <functional>
#include <new>
#include <string>
#include <vector>

#include "core/global_state.h"
#include "gui/window.h"
#include "language/reply.h"
#include "language/vars.h"
#include "net/position_bus.h"
#include "tests/support/captured.h"
#include "view/view.h"

namespace {

std::string ran;            // what the rows below leave
renderer* renderer_at_run;  // `currenderer` while the last one ran

int note(cmdentry* row, cmd_context*, char* args) {
  ran += static_cast<const char*>(row->priv);
  if (args) ran += std::string("(") + args + ")";
  renderer_at_run = currenderer;
  return 0;
}

cmdentry noting(const char* name, const char* mark, uint32_t flags = CMD_ENABLED) {
  cmdentry row;
  row.name = name;
  row.handler = note;
  row.priv = const_cast<char*>(mark);
  row.flags = flags;
  return row;
}

cmdentry running(const char* name, cmd_handler handler) {
  cmdentry row;
  row.name = name;
  row.handler = handler;
  return row;
}

// A table for the life of a test.
class registered {
 public:
  registered(resourcelist& list, std::vector<cmdentry> rows, int priority = 500,
             uint32_t flags = RESOURCE_ACTIVE)
      : list_(list), rows_(std::move(rows)), name_("test" + std::to_string(++count_)) {
    rows_.emplace_back();
    command_register(&list, name_.c_str(), rows_.data(), nullptr, flags, priority);
  }
  ~registered() { command_unregister(&list_, name_.c_str()); }
  registered(const registered&) = delete;
  registered& operator=(const registered&) = delete;
  cmdentry& operator[](size_t i) { return rows_[i]; }

 private:
  static inline int count_ = 0;
  resourcelist& list_;
  std::vector<cmdentry> rows_;
  std::string name_;
};

struct session {
  captured output;
  scoped_context context;
  session() { context.reply = &output; }

  std::string run(const std::string& name, view* where = nullptr) {
    ran.clear();
    return command_do_actions(where, name.c_str(), nullptr, &context) ? ran : output.take();
  }
};

}  // namespace

TEST_CASE("the first enabled row of a name runs") {
  session user;
  const registered low(global_state.command, {noting("TRY", "low"), noting("ONLYLOW", "low")}, 1);
  registered older(global_state.command, {noting("Try", "older"), noting("", "section")});
  CHECK(user.run("try") == "older");
  const registered newer(global_state.command,
                         {noting("TRY", "disabled", CMD_LISTED), noting("TRY", "second")});
  CHECK(user.run("TRY") == "second");
  const registered high(global_state.command, {noting("TRY", "inactive")}, 1000, RESOURCE_VISIBLE);
  CHECK(user.run("TRY") == "second");
  CHECK(user.run("onlylow") == "low");
  CHECK(user.run("") == "400 Command not found: \n");
  CHECK(user.run("TR") == "400 Command not found: TR\n");
  CHECK(user.run("TRY1") == "400 Command not found: TRY1\n");

  // Flags change without notice.
  CHECK(user.run("ONLYLOW") == "low");
  older[0].name = "ONLYLOW";
  older[0].flags = CMD_LISTED;
  const registered last(global_state.command, {});
  CHECK(user.run("ONLYLOW") == "low");
  older[0].flags = CMD_ENABLED;
  CHECK(user.run("ONLYLOW") == "older");
}

TEST_CASE("a view offers its own commands first") {
  session user;
  renderer_type flat, solid;
  renderer first, second;
  first.type = &flat;
  second.type = &solid;
  renderer_node nodes[] = {{&nodes[1], &first}, {nullptr, &second}};
  window frame;
  view picture;
  picture.window = &frame;
  picture.current_renderer = &first;
  picture.renderers = nodes;

  renderer other;
  currenderer = &other;
  const registered everywhere(global_state.command, {noting("A", "global"), noting("B", "global")});
  CHECK(user.run("A", &picture) == "global");
  CHECK(renderer_at_run == &other);
  {
    const registered by_solid(solid.bindings.command, {noting("A", "solid")});
    CHECK(user.run("A", &picture) == "solid");
    CHECK(renderer_at_run == &second);
    CHECK(user.run("A") == "global");
    const registered by_flat(flat.bindings.command, {noting("A", "flat")});
    CHECK(user.run("A", &picture) == "flat");
    CHECK(renderer_at_run == &first);
    const registered by_window(frame.bindings.command, {noting("A", "window")});
    CHECK(user.run("A", &picture) == "window");
    const registered by_view(picture.bindings.command, {noting("A", "view")});
    CHECK(user.run("A", &picture) == "view");
    currenderer = &other;
    CHECK(user.run("B", &picture) == "global");
    CHECK(user.run("C", &picture) == "400 Command not found: C\n");
    CHECK(currenderer == &other);
  }
  CHECK(user.run("A", &picture) == "global");
  currenderer = nullptr;
}

TEST_CASE("coupled programs hear of every command that moves the current view") {
  static int sent;
  sent = 0;
  renderer_type type;
  type.bus_send = [](view*) { ++sent; };
  renderer shown;
  shown.type = &type;
  view picture;
  picture.current_renderer = &shown;
  picture.bus_send = BUS_POSITION;
  curview = &picture;
  session user;
  const registered table(global_state.command,
                         {noting("LOOK", ""), running("MOVE", [](cmdentry*, cmd_context*, char*) {
                            curview->changed |= VIEW_RERENDER;
                            return 0;
                          })});
  user.run("LOOK", &picture);
  CHECK(sent == 0);
  user.run("MOVE", &picture);
  CHECK(sent == 1);
  curview = nullptr;
}

TEST_CASE("what a handler throws becomes its reply") {
  session user;
  const registered table(
      global_state.command,
      {running("FULL", [](cmdentry*, cmd_context*, char*) -> int { throw std::bad_alloc(); }),
       running("ODD", [](cmdentry*, cmd_context*, char*) -> int { throw 7; })});
  user.run("FULL");
  CHECK(user.output.take() == "504 Error: Not enough memory.\n");
  user.run("ODD");
  CHECK(user.output.take() == "504 Error: Unknown failure.\n");
}

TEST_CASE("endless recursion ends with an error") {
  session user;
  const registered table(global_state.command, {running("AGAIN", [](cmdentry*, cmd_context* context, char*) {
                           scoped_context inner(context);
                           return command_do_actions(nullptr, "AGAIN", nullptr, &inner);
                         })});
  user.run("AGAIN");
  CHECK(user.output.take() == "504 Error: Commands are nested too deeply.\n");
  CHECK(global_state.script_break != 0);
  global_state.script_break = 0;
}

TEST_CASE("events run the rows whose mask shares a bit") {
  resourcelist events;
  cmdentry both = noting("both", "b"), timer = noting("timer", "t"), off = noting("off", "o", CMD_LISTED);
  both.offset = EVENT_CLOSE | EVENT_TIMER;
  timer.offset = EVENT_TIMER;
  off.offset = EVENT_TIMER;
  const registered table(events, {both, off, timer}, 500, 0);
  const struct {
    uint32_t mask;
    std::string ran;
  } cases[] = {{0, ""}, {EVENT_CLOSE, "b(x)"}, {EVENT_TIMER, "b(x)t(x)"}, {EVENT_LOGIN, ""}};
  for (const auto& c : cases) {
    CAPTURE(c.mask);
    ran.clear();
    std::string name = "x";
    CHECK(command_do_action_on_event(&events, c.mask, name.data(), nullptr) == !c.ran.empty());
    CHECK(ran == c.ran);
  }
}

TEST_CASE("commands are listed by module") {
  resourcelist list;
  cmdentry hidden = noting("HIDDEN", ""), shown = noting("SHOWN", "", CMD_ENABLED | CMD_LISTED);
  shown.help = "Shows (what)";
  static cmdentry one[] = {cmd_section("# First"), shown, hidden, {}}, two[] = {shown, {}};
  one[0].flags = CMD_LISTED;
  command_register(&list, "two", two, nullptr, 3, 500);
  command_register(&list, "one", one, nullptr, 3, 500);
  const std::string row = "300-  SHOWN            Shows (what)\n", module_one = "300- ** MODULE: one\n",
                    module_two = "300- ** MODULE: two\n",
                    section = "300- D" + std::string(17, ' ') + "# First\n";
  captured output;
  const struct {
    std::string pattern, listing;
  } cases[] = {{"", module_one + module_two},
               {"*", module_one + section + row + module_two + row},
               {"TWO", module_two + row},
               {"three", ""}};
  for (const auto& c : cases) {
    CAPTURE(c.pattern);
    command_list(&list, &output, c.pattern.c_str());
    CHECK(output.take() == c.listing);
  }
  command_apropos(&list, &output, "hidd");
  CHECK(output.take() == "300- HIDDEN           \n");
  command_unregister_all(&list);
}

TEST_CASE("a context inherits the reply and the session") {
  session user;
  const session_ptr somebody = authSessionAdd("somebody", "", SESSION_VIEW);
  user.context.session = somebody;
  user.context.status = 3;
  scoped_context inner(&user.context);
  CHECK(inner.reply == &user.output);
  CHECK(inner.session == somebody);
  CHECK(inner.status == 0);
  CHECK(var_var_find_inscope(inner.scope, "parent")->as_scope() == user.context.scope);
  CHECK(var_var_find_inscope(inner.scope, "top")->as_scope() == user.context.scope);
  CHECK(var_var_find_inscope(user.context.scope, "top")->as_scope() == user.context.scope);
  CHECK(var_var_find_inscope(user.context.scope, "parent") == nullptr);
}
