#include "view/renderer.h"

#include <doctest/doctest.h>

#include "core/paths.h"
#include "view/view_testing.h"

static std::string names(const view& where) {
  std::string all;
  for (const renderer_node* node = where.renderers; node; node = node->next) {
    all += std::string(node->instance->name) + " ";
  }
  return all;
}

TEST_CASE("the instances of a view keep their order") {
  view_world world;
  view& main = *world.add_current("Main");
  main.current_renderer->lightmode = 3;
  const int changes = main.CH_RENDERLIST;
  for (const char* name : {"A", "B", "C"}) CHECK(view_renderer_create_add(&main, name) == 0);
  CHECK(view_renderer_create_add(&main, "A") == -1);
  CHECK(names(main) == "C B A Main ");
  CHECK(main.CH_RENDERLIST == changes + 3);
  const auto named = [&](const char* name) { return view_renderer_get_byname(&main, name); };
  CHECK(named("C")->lightmode == 3);

  CHECK(rendererlist_movetopos(&main.renderers, named("Main"), 0) == 0);
  CHECK(names(main) == "Main C B A ");
  CHECK(rendererlist_movetopos(&main.renderers, named("C"), 99) == 0);
  CHECK(names(main) == "Main B A C ");
  CHECK(rendererlist_movetopos(&main.renderers, named("C"), 1) == 0);
  CHECK(names(main) == "Main C B A ");
  CHECK(rendererlist_swap(&main.renderers, named("A"), named("Main")) == 0);
  CHECK(names(main) == "A C B Main ");
  CHECK(rendererlist_swap(&main.renderers, named("A"), named("A")) == -1);
  CHECK(rendererlist_swap(&main.renderers, named("A"), nullptr) == -1);

  CHECK(view_renderer_set_current(&main, "B") == 0);
  CHECK(currenderer == named("B"));
  CHECK(view_renderer_set_current(&main, "none") == 1);

  renderer* const removed = named("C");
  CHECK(rendererlist_del(&main.renderers, removed) == 0);
  CHECK(rendererlist_del(&main.renderers, removed) == -1);
  renderer_destroy(removed);
  CHECK(names(main) == "A B Main ");
}

TEST_CASE("new instances get the first free number") {
  view_world world;
  view& main = *world.add("Main");
  for (const char* name : {"Renderer00000001", "Renderer00000003"}) view_renderer_create_add(&main, name);
  char name[32];
  view_renderer_create_unique_name(&main, name);
  CHECK(std::string(name) == "Renderer00000002");
}

TEST_CASE("an instance shows the current volume or one by name") {
  view_world world;
  voxelfield* const head = make_volume("head");
  voxelfield* const knee = make_volume("knee");  // the current one
  view& main = *world.add("Main");
  view_renderer_create_add(&main, "A");
  renderer* const a = view_renderer_get_byname(&main, "A");
  renderer* const first = main.current_renderer;
  CHECK(view_renderer_findfirst_for_voxelfield(&main, knee) == first);
  CHECK(view_renderer_findfirst_for_voxelfield(&main, head) == nullptr);
  zt_strncpy(a->field, "head", sizeof a->field);
  a->selectedpoint = {{0, 0, 0, 2}};
  CHECK(renderer_get_defaultfield(a) == head);
  CHECK(view_renderer_findfirst_for_voxelfield(&main, head) == a);
  const ef_vector second = {{0, 0, 0, 2}}, any = ef_vector_all(-1), third = {{0, 0, 0, 3}};
  CHECK(view_shows_field_coordinates(&main, "head", &second) == 1);
  CHECK(view_shows_field_coordinates(&main, "head", &any) == 1);
  CHECK(view_shows_field_coordinates(&main, "head", &third) == 0);
  CHECK(view_shows_field_coordinates(&main, "none", &any) == 0);
  CHECK(view_shows_field_coordinates(&main, nullptr, &ef_vector_null) == 1);
}

TEST_CASE("types are found by name, modes by number or name") {
  static const char* const modes[] = {"Surface", "Maximum", "Sum", nullptr};
  static renderer_type type = {.name = "Test", .modenames = modes};
  renderer instance;
  CHECK(renderer_register(nullptr, "Test type", &type, nullptr, 3, 500) == 0);
  CHECK(renderer_select(nullptr, "none", &instance) == 1);
  CHECK(instance.type == nullptr);
  CHECK(renderer_select(nullptr, "test TYPE", &instance) == 0);
  CHECK(std::string(renderer_show(nullptr, &instance)) == "Test type");
  CHECK(std::string(rm2string(&instance, 1)) == "Maximum");
  CHECK(std::string(rm2string(&instance, 3)) == "-");
  CHECK(std::string(rm2string(nullptr, 0)) == "-");
  const struct {
    std::string text;
    int current, mode;
  } cases[] = {{" maximum", 0, 1}, {"max", 0, -1}, {"*next*", 1, 2}, {"*next*", 2, 0}, {"*NEXT*", 77, 0}};
  for (const auto& c : cases) {
    CAPTURE(c.text);
    CHECK(string2rm(&instance, c.text.c_str(), -1, c.current) == c.mode);
  }
  CHECK(renderer_unregister(nullptr, "Test type") == 0);
  CHECK(std::string(renderer_show(nullptr, &instance)) == "unknown");
}
