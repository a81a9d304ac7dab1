#include <doctest/doctest.h>

#include <algorithm>

#include "core/global_state.h"
#include "gui/view_overlays.h"
#include "objects/mesh.h"
#include "objects/nurb.h"
#include "objects/spline.h"
#include "objects/tristrip.h"
#include "view/registration.h"
#include "view/render_testing.h"
#include "volume/placement.h"
#include "volume/volume_testing.h"

namespace {

// A view from the front, a pixel for each world unit, with a wall at a distance of 100.
struct stage : volume_world {
  test_view where{60, 40};

  stage() {
    where.camgeometry = CAMERA_PARALLEL;
    where.zoom = 40;
    where.vdir = {0, 0, 1};
    where.vright = {1, 0, 0};
    where.vdown = {0, 1, 0};
    clear_picture();
  }
  ~stage() { mesh_exit(); }
  void clear_picture() {
    for (const char* const name : {right_eye.pixels, left_eye.pixels}) {
      const picture<rpix> pixels = where.pixels(name);
      std::fill_n(pixels.data, pixels.size(), rpix{0, 0, 0, 0xffff, 100 * 256});
    }
  }
  int drawn(const char* name = right_eye.pixels) const {
    int count = 0;
    for (const rpix& pixel : contents(where.pixels(name))) count += pixel.r != 0;
    return count;
  }
  // The pixel of a point in the plane through the eye.
  bool drawn_at(int x, int y) const { return where.pixels()(30 - 1 + x, 20 + y).r != 0; }
};

}  // namespace

TEST_CASE("meshes lie where their points are, and hide behind the picture") {
  stage here;
  auto* const line = new MirelMesh;
  line->visflags = MESH_FRONT;
  for (const vector3& point :
       {vector3{-5, 3, 50}, vector3{5, 3, 50}, vector3{5, 3, 150}, vector3{5, 9, 150}}) {
    line->addVertexLine(point);
  }
  view_draw_overlays(&here.where);
  CHECK(here.drawn() == 11);
  CHECK(here.drawn_at(-5, 3));
  CHECK(here.drawn_at(5, 3));
  here.clear_picture();
  here.where.markervf = 3;
  line->visflags = MESH_FRONT | MESH_BACK;
  view_draw_overlays(&here.where);
  CHECK(here.drawn() == 17);  // with the hidden part
  here.clear_picture();
  here.where.markervf = 0;
  view_draw_overlays(&here.where);
  CHECK(here.drawn() == 0);
  here.where.markervf = 1;
  snprintf(line->lockview, sizeof line->lockview, "another");
  view_draw_overlays(&here.where);
  CHECK(here.drawn() == 0);
}

TEST_CASE("meshes and strips of another frame lie where a registration puts them") {
  stage here;
  snprintf(here.where.FrameOfReference, sizeof here.where.FrameOfReference, "B");
  constexpr double quarter_turn[] = {0, -1, 0, 1, 0, 0, 0, 0, 1}, away[] = {10, 0, 0};
  MRRegistration* const way = MRRegistrationAdd("way", "A", "B", quarter_turn, away);
  auto* const dot = new MirelMesh;
  dot->visflags = MESH_FRONT;
  tristrip strip;
  strip.flags = STRIP_FILL;
  for (char* const frame : {dot->FoR, strip.FoR}) snprintf(frame, sizeof strip.FoR, "A");
  for (const int x : {5, 6}) dot->addVertexLine({double(x), 0, 50});
  strip.vertices = {{5, -3, 50}, {9, -3, 50}, {5, 3, 50}};
  strip.strip = {0, 1, 2};
  view_draw_overlays(&here.where);
  CHECK(here.drawn() == 2);
  CHECK(here.drawn_at(10, 5));
  here.clear_picture();
  mesh_del(dot);
  tristrip_add(&strip);
  view_draw_overlays(&here.where);
  CHECK(here.drawn_at(10, 5));
  CHECK_FALSE(here.drawn_at(5, 0));
  tristrip_del(&strip);
  MRRegistrationDel(MRRegistrationFindByTargets("B", "A"));
  MRRegistrationDel(way);
}

TEST_CASE("closed lines are filled inside or covered outside") {
  stage here;
  auto* const square = new MirelMesh;
  for (const vector3& point :
       {vector3{-5, -5, 50}, vector3{5, -5, 50}, vector3{5, 5, 50}, vector3{-5, 5, 50}}) {
    square->addVertexLine(point);
  }
  square->addLine(0);
  square->visflags = MESH_FRONT | MESH_FILL;
  view_draw_overlays(&here.where);
  CHECK(here.drawn() == 11 * 11);
  here.clear_picture();
  square->visflags = MESH_FRONT | MESH_SHUTTER;
  view_draw_overlays(&here.where);
  CHECK(here.drawn() == 60 * 40 - 9 * 9);
}

// A slice of a volume with voxels of 2 mm, which goes through the middle of one.
TEST_CASE("slices show of the scene what lies in them") {
  stage here;
  here.where.camgeometry = CAMERA_FLAT;
  here.where.zoom = 1;
  here.where.vpos = {0, 0, 100};
  voxelfield* const volume = make_volume("ct", sizes(9, 9, 9));
  std::fill_n(volume->scale, 3, 2.0);
  voxel_make_matrix(volume);
  here.where.current_renderer = &here.where.add_layer();
  const std::vector<rpix> untouched = contents(here.where.pixels());

  // The wall of a tube along the view: a ring, whatever the light.
  tristrip tube;
  tube.flags = STRIP_FILL | STRIP_SHADE;
  for (const double z : {0, 200}) {
    for (const vector3& corner : {vector3{-8, -8, z}, {8, -8, z}, {8, 8, z}, {-8, 8, z}})
      tube.vertices.push_back(corner);
  }
  tube.strip = {0, 4, 1, 5, 2, 6, 3, 7, 0, 4};
  tristrip_add(&tube);
  view_draw_overlays(&here.where);
  CHECK(here.drawn() == 4 * 16);
  tristrip_del(&tube);

  // A contour shows, and is filled, only in the slice where it lies.
  auto* const square = new MirelMesh;
  square->visflags = MESH_FRONT | MESH_FILL;
  const struct {
    double z;
    int drawn;
  } places[] = {{99.5, 11 * 11}, {100.5, 11 * 11}, {90, 0}, {110, 0}};
  for (const auto& place : places) {
    CAPTURE(place.z);
    for (const vector3& point :
         {vector3{-5, -5, place.z}, {5, -5, place.z}, {5, 5, place.z}, {-5, 5, place.z}}) {
      square->addVertexLine(point);
    }
    square->addLine(0);
    here.clear_picture();
    view_draw_overlays(&here.where);
    CHECK(here.drawn() == place.drawn);
    square->vertices.clear();
    square->lines.clear();
  }
  CHECK(contents(here.where.pixels()) == untouched);
}

TEST_CASE("surfaces are the same for any number of workers, and both eyes see them") {
  stage here;
  tristrip strip;
  strip.flags = STRIP_FILL | STRIP_FRONT_EDGES;
  strip.vertices = {{-20, -10, 50}, {20, -10, 50}, {-20, 10, 50}, {20, 10, 120}};
  strip.strip = {0, 1, 2, 3};
  tristrip_add(&strip);
  spline patch;
  patch.visflags = SPLINE_FILL | SPLINE_BORDER | SPLINE_FRONT_LINES | SPLINE_CUT;
  spline_transform(&patch, about({}, {0.2, 0, 0, 0, 0.2, 0, 0, 0.5, 0.2}));
  spline_add(&patch);
  const int sizes[] = {4, 4}, knots[] = {8, 8};
  const std::unique_ptr<nurb> sheet(nurb_alloc(2, knots, sizes));
  sheet->visflags = NURB_OUTER_SHEETS | NURB_FRONT_SHEETS | NURB_SHADE | NURB_EDGE_LINES | NURB_FRONT_LINES;
  nurb_add(sheet.get());
  here.where.stereo_mode = 1;
  const int before = global_config.threads;
  std::vector<rpix> expected;
  for (const int workers : {0, 3, 8}) {
    global_config.threads = workers;
    here.clear_picture();
    view_draw_overlays(&here.where);
    if (expected.empty()) expected = contents(here.where.pixels());
    CHECK(contents(here.where.pixels()) == expected);
  }
  global_config.threads = before;
  CHECK(here.drawn() > 800);
  CHECK(here.drawn(left_eye.pixels) > 700);
  spline_del(&patch);
  tristrip_del(&strip);
  here.clear_picture();
  view_draw_overlays(&here.where);
  CHECK(here.drawn() > 0);
  std::ranges::fill(sheet->grid, 200);  // each picture would take minutes
  here.clear_picture();
  view_draw_overlays(&here.where);
  CHECK(here.drawn() == 0);
  nurb_del(sheet.get());
}
