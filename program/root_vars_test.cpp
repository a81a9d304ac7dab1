#include "program/root_vars.h"

#include <cstring>
#include <string>

#include "core/global_state.h"
#include "language/input_vars.h"
#include "language/session.h"
#include "view/view.h"
#include "volume/volume_testing.h"

namespace {
struct tree {
  tree() {
    if (rootscope) var_scope_destroy(rootscope);  // from other tests
    view_vars_init();
  }
  ~tree() { view_vars_exit(); }
};

std::string text(const std::string& path) {
  char buffer[256] = "(none)";
  if (const varentry* entry = root_var(path)) var_tostring(entry, buffer, sizeof buffer);
  return buffer;
}
}  // namespace

TEST_CASE("the tree shows the program's own fields") {
  const tree built;
  std::string names;
  for (int i = 0; i < rootscope->count; ++i) names += std::string(rootscope->entries[i]->name) + " ";
  CHECK(names == "parent root context func global config module vol renderer view ");

  CHECK(text("root.parent.global.quit") == "-1");
  CHECK(text("global.version") == global_state.version);
  CHECK(text("global.subdir.macros") == "macros/");
  CHECK(text("global.udp.listenport") == "-1");
  CHECK(text("global.input.mouse.winpos.x") == "-2147483647");
  CHECK(text("config.output.window.border.y") == "40");

  CHECK(var_set(root_var("config.output.gamma"), 2.5) == 0);
  CHECK(global_config.gamma == 2.5);
  global_config.gamma = 1;
  CHECK(text("config.output.gamma") == "1.000000");

  const int mask = MRDebugConfig.file_masks[LOG_SYS_VARS];
  CHECK(var_set(root_var("global.debug.21"), 0) == 0);
  CHECK(MRDebugConfig.file_masks[LOG_SYS_VARS] == 0);
  MRDebugConfig.file_masks[LOG_SYS_VARS] = mask;

  CHECK(var_find_scope_inscope(rootscope, "$root.module.internal", nullptr) ==
        root_var("module.internal")->as_scope());
  CHECK(var_find_scope_inscope(rootscope, "$root.global.quit", nullptr) == nullptr);

  evdata_set("GLOBAL", "a name that is longer than its 32 bytes", "LOGIN", "");
  CHECK(text("global.evdata.name") == "a name that is longer than its ");
}

TEST_CASE("scripts cannot set what the program could not bear") {
  const tree built;
  for (const char* path :
       {"global.framenum", "global.tcp.httpport", "global.udp.listenport", "global.input.events_queued"}) {
    CAPTURE(path);
    const int before = root_var(path)->as_int();
    CHECK(var_set(root_var(path), 77) != 0);
    CHECK(root_var(path)->as_int() == before);
  }
  const int threads = global_config.threads;
  for (const int count : {-1, 33, 9999}) CHECK(var_set(root_var("config.computation.threads"), count) == 1);
  CHECK(global_config.threads == threads);
  CHECK(var_set(root_var("config.computation.threads"), 32) == 0);
  global_config.threads = threads;
  for (const char* name : {"version", "build", "target", "personality", "activeuser"}) {
    CAPTURE(std::string(name));
    CHECK(var_set(root_var(std::string("global.") + name), "x") == 1);
  }
  CHECK(var_set(root_var("global.user"), std::string(100, 'u').c_str()) == 0);
  CHECK(strlen(global_state.user) == 31);
  strcpy(global_state.user, "mirel");
}

static int told;

TEST_CASE("the active user") {
  const tree built;
  root_var("global.activeuser")->notify = [](varentry*) { ++told; };
  told = 0;
  char name[] = "jane";
  activeuser_set(name);
  activeuser_set(name);
  CHECK(told == 1);
  CHECK(text("global.activeuser") == "jane");
  CHECK(std::string(*activeuser) == "jane");
  activeuser_set("");
  CHECK(text("global.activeuser") == global_state.user);
  CHECK(*activeuser == global_state.user);
}

TEST_CASE("the scope behind $root.context") {
  const tree built;
  CHECK(context_link_get() == nullptr);
  var_scope* scope = var_scope_create();
  var_add_int(scope, "x", 5);
  CHECK(context_link_set(scope) == 0);
  CHECK(text("context.x") == "5");
  var_scope_destroy(scope);
  CHECK(text("context.x") == "(none)");
  var_var_destroy_inscope(rootscope, root_var("context"));
  CHECK(context_link_set(nullptr) == 1);
}

TEST_CASE("captions are expanded for the view that is drawn") {
  const tree built;
  const auto add = [](const char* array, const char* name, int value) {
    var_add_int(var_add_struct(root_var(array)->as_scope(), name)->as_scope(), "number", value);
  };
  renderer instance;
  view shown;
  strcpy(shown.name, "front");
  char id[64];
  renderer_get_id(&instance, id, sizeof id);
  add("view", "front", 1);
  add("renderer", id, 2);
  add("vol", "ct", 3);
  add("vol", "mr", 4);
  var_setlink_inarray(rootscope, "vol", "current", "ct");

  const auto expand = [] {
    char buffer[64];
    view_vars_expand_in_rendercontext("${$view.number}/${$renderer.number}/${$vol.number}", buffer,
                                      sizeof buffer);
    return std::string(buffer);
  };
  view_vars_set_rendercontext(&shown);
  CHECK(expand() == "1//");  // no renderer, no volume
  shown.current_renderer = &instance;
  view_vars_set_rendercontext(&shown);
  CHECK(expand() == "1/2/3");
  strcpy(instance.field, "mr");
  view_vars_set_rendercontext(&shown);
  CHECK(expand() == "1/2/4");
  view_vars_set_rendercontext(nullptr);
  CHECK(expand() == "//");

  char buffer[8];
  const uint32_t sum = view_vars_expand_in_rendercontext("${1+1}", buffer, sizeof buffer);
  CHECK(sum == view_vars_expand_in_rendercontext("2", buffer, sizeof buffer));
  CHECK(sum != view_vars_expand_in_rendercontext("3", buffer, sizeof buffer));
}
