#include <stdexcept>

#include "core/global_state.h"
#include "language/command.h"
#include "view/render_testing.h"
#include "volume/placement.h"
#include "volume/volume_testing.h"

namespace {

std::string happened;  // what was drawn and which handlers ran, in order

void note(const std::string& what) { happened += (happened.empty() ? "" : " ") + what; }

std::string take() { return std::exchange(happened, ""); }

struct noting_type : renderer_type {
  noting_type() {
    renderframe = [](view*, renderer* instance, int quality) {
      note(std::string(instance->name) + std::to_string(quality));
    };
  }
};

// The only view of the program, with the layers A, B, ...
struct frame_view : test_view {
  noting_type type;

  explicit frame_view(int count) : test_view(8, 8) {
    strcpy(name, "V");
    for (int i = 0; i < count; ++i) {
      test_renderer& layer = add_layer();
      layer.name[0] = static_cast<char>('A' + i);
      layer.type = &type;
      layer.changed = RENDERER_CHANGED;
    }
    current_renderer = renderers->instance;
    viewroot = curview = this;
    global_state.pending_work = 0;
    happened.clear();
  }
  ~frame_view() { viewroot = curview = nullptr; }

  renderer& layer(int i) { return *std::next(layers.begin(), i); }
  std::string frame() {
    view_render();
    return take();
  }
};

// A handler for one list, which notes its name and its argument.
struct noting_handler {
  resourcelist* list;
  cmdentry rows[2];

  noting_handler(resourcelist* where, const char* name, uint32_t events) : list(where) {
    rows[0].name = name;
    rows[0].offset = static_cast<int32_t>(events);
    rows[0].handler = [](cmdentry* row, cmd_context*, char* args) {
      note(std::string(row->name) + "(" + (args ? args : "") + ")");
      return 0;
    };
    command_register(list, name, rows, nullptr, RESOURCE_ACTIVE, 0);
  }
  ~noting_handler() { command_unregister(list, rows[0].name); }
  noting_handler(const noting_handler&) = delete;
  noting_handler& operator=(const noting_handler&) = delete;
};

}  // namespace

TEST_CASE("a frame draws what changed, once") {
  frame_view where(3);
  where.layer(1).flags = RENDERER_DISABLE;
  const int before = global_state.framenum;
  CHECK(view_render_wanted());
  CHECK(where.frame() == "A0 C0");
  CHECK_FALSE(view_render_wanted());
  const std::string picture_id = where.InstanceOID;
  CHECK(where.frame() == "");
  CHECK(where.InstanceOID != picture_id);
  CHECK(global_state.framenum == before + 2);

  where.layer(2).changed = RENDERER_CHANGED;
  CHECK(where.frame() == "C0");
  where.changed = VIEW_RERENDER;
  global_config.output_options = 1;
  CHECK_FALSE(view_render_wanted());
  CHECK(where.frame() == "");
  global_config.output_options = 0;
  CHECK(where.frame() == "A0 C0");
}

TEST_CASE("views say when they are drawn") {
  frame_view where(1);
  const struct {
    uint32_t when;
    bool current;
    std::string drawn;
  } cases[] = {
      {DRAW_NEVER, true, ""}, {DRAW_CURRENT, true, "A0"}, {DRAW_CURRENT, false, ""}, {0, false, "A0"}};
  for (const auto& c : cases) {
    CAPTURE(c.when);
    where.drawwhenflags = c.when;
    curview = c.current ? &where : nullptr;
    where.changed = VIEW_RERENDER;
    CHECK(where.frame() == c.drawn);
    CHECK_FALSE(view_render_wanted());
    where.changed |= VIEW_RENDER_ONCE;
    CHECK(where.frame() == (c.drawn.empty() ? "A0" : ""));
  }
}

TEST_CASE("previews owe a full picture") {
  frame_view where(2);
  where.fastrender_x = 2;
  where.drawwhenflags = DRAW_NEVER;
  where.changed = VIEW_RENDER_ONCE;
  CHECK(where.frame() == "A2 B2");
  CHECK(global_state.pending_work == PENDING_FULL_RENDER);
  CHECK(where.frame() == "");
  where.layer(1).changed |= RENDERER_CHANGED;
  where.changed = VIEW_RENDER_ONCE | VIEW_WAITS_FOR_FULL;
  CHECK(where.frame() == "B2");

  CHECK(view_mark_delayed_for_full_render(0) == 1);
  CHECK(global_state.pending_work == 0);
  CHECK(where.frame() == "A0 B0");
  CHECK(view_mark_delayed_for_full_render(0) == 0);
  CHECK(where.frame() == "");

  where.changed |= VIEW_RERENDER | VIEW_RENDER_ONCE;
  CHECK(where.frame() == "A2 B2");
  CHECK(view_mark_delayed_for_full_render(1) == 1);
  CHECK(where.frame() == "A4 B4");

  where.fastrender_x = 0;
  where.changed |= VIEW_RERENDER | VIEW_RENDER_ONCE;
  CHECK(where.frame() == "A0 B0");
  CHECK(global_state.pending_work == 0);
}

TEST_CASE("previews become as coarse as the wanted rate needs") {
  frame_view where(1);
  where.viewflags = VIEW_DYNFASTRENDER;
  where.fastrender_x = where.fastrender_y = 2;
  const auto draw = [&](int frames) {
    for (int i = 0; i < frames; ++i) {
      where.changed |= VIEW_RERENDER;
      CHECK(where.frame() == "A2");
    }
    return std::to_string(where.fastrender_x) + " " + std::to_string(where.fastrender_y);
  };
  const double usual = std::exchange(global_config.fastrender_rate, 1e12);
  CHECK(draw(1) == "3 3");
  CHECK(draw(20) == "16 16");

  global_config.fastrender_rate = 1e-12;
  view_mark_delayed_for_full_render(0);
  CHECK(where.frame() == "A0");
  CHECK(where.fastrender_x == 16);  // a full picture says nothing about previews
  CHECK(draw(20) == "1 1");
  global_config.fastrender_rate = usual;
}

TEST_CASE("filters wait for the full picture") {
  frame_view where(1);
  where.type.renderframe = [](view* seen, renderer* instance, int) {
    draw_random_patches({instance->fields, right_eye.pixels}, {instance->fields, right_eye.hits}, 5);
    seen->changed |= VIEW_MERGE;
  };
  where.type.postprocess = postprocess_generic_renderer;
  where.fastrender_x = 1;
  where.layer(0).postflags = POST_MEDIAN | POST_ALIAS;
  where.postflags = POST_ALIAS;
  const auto picture_of_frame = [&] {
    where.frame();
    return contents(where.pixels());
  };
  const std::vector<rpix> preview = picture_of_frame();
  where.layer(0).postflags = where.postflags = 0;
  where.changed = VIEW_RERENDER;
  CHECK(picture_of_frame() == preview);
  where.layer(0).postflags = POST_ALIAS;
  where.changed = VIEW_RERENDER | VIEW_FULL_RENDER;
  CHECK(picture_of_frame() != preview);
}

TEST_CASE("a renderer may take several passes; one that fails is not asked again") {
  frame_view where(1);
  where.type.renderframe = [](view*, renderer* instance, int) {
    note("part");
    instance->changed |= RENDERER_OWES_FULL;
  };
  CHECK(where.frame() == "part");
  CHECK(global_state.pending_work == PENDING_FULL_RENDER);
  CHECK(where.frame() == "part");
  where.type.renderframe = [](view*, renderer*, int) {
    note("fails");
    throw std::runtime_error("no memory");
  };
  CHECK(where.frame() == "fails");
  CHECK(where.frame() == "");
}

TEST_CASE("handlers run around each drawing, from the outside in") {
  frame_view where(2);
  constexpr uint32_t both = EVENT_PRERENDER | EVENT_POSTRENDER;
  const noting_handler global(&global_state.event, "global", both), own(&where.bindings.event, "view", both);
  const noting_handler type(&where.type.bindings.event, "type", both);
  const noting_handler instance(&where.layer(1).bindings.event, "layer", both);
  CHECK(where.frame() ==
        "global() view(V) type(A) A0 type(A) type(B) layer(B) B0 layer(B) type(B) view(V) global()");
  CHECK(where.frame() == "global() global()");
}

TEST_CASE("handlers may ask for frames and end what is drawn") {
  frame_view where(3);
  cmdentry rows[2];
  rows[0].name = "meddles";
  rows[0].offset = EVENT_PRERENDER;
  rows[0].handler = [](cmdentry*, cmd_context*, char* args) {
    if (args != std::string("B")) return 0;
    renderer_node* const first = viewroot->renderers;
    delete std::exchange(first->next, first->next->next);  // B is no longer shown
    note("[");
    view_render();
    note("]");
    return 0;
  };
  command_register(&where.type.bindings.event, "test", rows, nullptr, RESOURCE_ACTIVE, 0);
  CHECK(where.frame() == "A0 [ C0 ]");

  where.changed = VIEW_RERENDER;
  rows[0].handler = [](cmdentry*, cmd_context*, char*) {
    note("gone");
    viewroot = curview = nullptr;
    return 0;
  };
  CHECK(where.frame() == "gone");
  command_unregister(&where.type.bindings.event, "test");
}

TEST_CASE("changed volumes are drawn again by those that show them") {
  const volume_world world;
  voxelfield* const other = make_volume("Other");
  voxelfield* const current = make_volume("Main");
  voxelfield_set_by_vf(current);
  frame_view where(2);
  strcpy(where.layer(1).field, "Other");
  where.frame();
  other->changed = VOLUME_CHANGED;
  CHECK(view_render_wanted());
  CHECK(where.frame() == "B0");
  CHECK(where.frame() == "");
  current->changed = VOLUME_CHANGED;
  CHECK(where.frame() == "A0");
}

TEST_CASE("layers are drawn again when the lowest one lies elsewhere than its file says") {
  const volume_world world;
  const auto make = [](const char* name, double edge) {
    voxelfield* const volume = make_volume(name);
    std::fill_n(volume->scale, 3, edge);
    strcpy(volume->metadata->physicalsize_unit, "mm");
    voxel_make_matrix(volume);
  };
  make("fine", 1);
  make("coarse", 5);
  frame_view where(2);
  strcpy(where.layer(0).field, "fine");
  strcpy(where.layer(1).field, "fine");
  CHECK(where.frame() == "A0 B0");
  strcpy(where.layer(0).field, "coarse");
  where.layer(0).changed = RENDERER_CHANGED;
  CHECK(where.frame() == "A0 B0");
  where.layer(0).changed = RENDERER_CHANGED;
  CHECK(where.frame() == "A0");
}

TEST_CASE("turn points and the camera's trail") {
  const volume_world world;
  voxelfield* const volume = make_volume("Main", sizes(10, 20, 30));
  voxelfield_set_by_vf(volume);
  for (int i = 0; i < 3; ++i) volume->scale[i] = 2;
  volume->offset[0] = 100;
  voxel_make_matrix(volume);
  frame_view where(1);
  where.vpos = {1, 2, 3};
  where.vdir = {0, 0, 1};
  where.layer(0).frontcut = 10;
  const struct {
    int mode;
    vector3 point;
  } cases[] = {{0, {1, 2, 3}}, {1, {110, 20, 30}}, {2, {1, 2, 13}}, {4, {1, 2, 13}}, {-7, {1, 2, 13}}};
  for (const auto& c : cases) {
    CAPTURE(c.mode);
    where.turn_mode = c.mode;
    where.frame();
    CHECK(where.turn_point.x == c.point.x);
    CHECK(where.turn_point.y == c.point.y);
    CHECK(where.turn_point.z == c.point.z);
  }

  where.viewflags = VIEW_PAINTTRAIL;
  where.colorize = 7;
  where.camera.pos = {105, -1000, 1e300};
  where.frame();
  CHECK(volume_block<uint8_t>(volume, "Class")(2, 0, 29) == 7);
}
