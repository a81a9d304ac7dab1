#include "core/paths.h"
#include "language/bindings.h"
#include "modules/renderer_common/plain_lit_testing.h"
#include "modules/renderer_common/plain_slices_testing.h"
#include "objects/mesh.h"
#include "view/transforms.h"

namespace {

struct grey_world : blob_world {
  grey_world() : blob_world("flatscan", "Grey") {
    const auto norm = volume_block<uint16_t>(volume, "Norm");
    const auto classes = volume_block<uint8_t>(volume, "Class");
    each_blob_voxel([&](int x, int y, int z, int blob, double near) {
      norm(x, y, z) = static_cast<uint16_t>(near * 250);
      classes(x, y, z) = static_cast<uint8_t>(blob);
    });
    instance->gwindow = {0, 60000};
  }
  int compare(int32_t gradient_distance = 65536, double groove = -1) const {
    const auto norm = volume_block<uint16_t>(volume, "Norm");
    const auto classes = volume_block<uint8_t>(volume, "Class");
    plain_fields fields;
    fields.record = [=](int x, int y, int z) { return int{classes(x, y, z)}; };
    fields.row = [=, this](int x, int y, int z) { return int{volume->classmap[classes(x, y, z)]}; };
    fields.grey = fields.density = [=](int x, int y, int z) { return int{norm(x, y, z)}; };
    fields.bytes = [=](int x, int y, int z) {
      return std::array{fields.row(x, y, z), norm(x, y, z) & 0xff, norm(x, y, z) >> 8};
    };
    return compare_fields(&fields, gradient_distance, groove);
  }
};

}  // namespace

TEST_CASE_FIXTURE(grey_world, "all modes of the grey renderer draw what a plain walk sees") {
  each_mode(
      [this](int mode) { return (compare() > 0) == (mode != 1 && mode != 13); });  // 1 is coloured later
}

TEST_CASE_FIXTURE(grey_world, "clouds of grey values look the same on every kind of processor") {
  each_processor([this] { return compare(); });
}

TEST_CASE_FIXTURE(grey_world, "bodies are lit as their surfaces are, however deep rays go") {
  matrix_make_turnmatrix(0, 0, 0, volume->turn);
  voxel_make_matrix(volume);
  for (int i = 0; i < 512 * 512; ++i) {
    instance->clut[i] = {0xffff, 0xffff, 0xffff, static_cast<uint16_t>(i % 512 > 250 ? 0x4000 : 0)};
  }
  for (clut_class& record : instance->classes) record.opacity = 0xffff;
  instance->opacity = 1024;
  instance->flags = RENDERER_NOACCEL;
  look_from({0, -1, 0});
  const auto norm = volume_block<uint16_t>(volume, "Norm");
  for (const int surface : {5, 0}) {  // or none at all: only rounding could give such a body directions
    CAPTURE(surface);
    each_position(volume->size,
                  [&](const ef_vector& p) { norm(p[0], p[1], p[2]) = p[1] < surface ? 0 : 60001; });
    each_cloud([&] {
      CHECK(compare() > 0);
      const rpix middle =
          picture<rpix>(instance->fields, right_eye.pixels)(where->width / 2, where->height / 2);
      CHECK(middle.a > 0xe000);
      CHECK(middle.r > 0.97 * middle.a);
    });
  }
}

TEST_CASE_FIXTURE(grey_world, "normals of grey values with grooves and other distances") {
  for (const auto& [command, value] : {std::pair("FS_GRADPLACE", "30000"), std::pair("FS_GROOVE", "0.4")}) {
    where->changed = 0;
    run_command(instance->type, command, value);
    CHECK((where->changed & VIEW_RERENDER) != 0);
  }
  for (const int mode : {0, 2, 4, 5, 11}) {
    instance->rendermodenum = mode;
    CHECK(compare(30000, 0.4) > 0);
  }
  run_command(instance->type, "FS_GRADPLACE", "65536");
  run_command(instance->type, "FS_GROOVE", "-1");
}

TEST_CASE_FIXTURE(grey_world, "distances suit the mode") {
  const auto norm = volume_block<uint16_t>(volume, "Norm");
  const auto depth = volume_block<uint8_t>(volume, "Depth");
  std::fill_n(norm.data, norm.size(), 0);
  norm(11, 8, 6) = 60000;
  for (clut_class& record : instance->classes) record.opacity = 0xffff;
  const struct {
    int mode;
    std::string options;
    int middle, near, far;  // at the bright voxel, 2 and 6 voxels from it
  } cases[] = {
      {0, "", 0, 0, 4}, {10, "", 0, 1, 5},  {6, "", 0, 1, 1},      {6, "-d", 0, 2, 6},
      {7, "", 9, 9, 9}, {7, "-d", 9, 9, 9}, {6, "-o -a", 0, 9, 9}, {9, "-c", 0, 0, 4},
  };
  for (const auto& c : cases) {
    CAPTURE(c.mode);
    CAPTURE(c.options);
    std::fill_n(depth.data, depth.size(), 9);
    instance->rendermodenum = c.mode;
    CHECK(run_command(instance->type, "RENDERER_MAKEDIST", c.options) == "301 O.K.\n");
    if (c.mode == 7 && !c.options.empty()) continue;  // distances to nothing
    CHECK(int{depth(11, 8, 6)} == c.middle);
    CHECK(int{depth(13, 8, 6)} == c.near);
    CHECK(int{depth(17, 8, 6)} == c.far);
  }
  CHECK(run_command(instance->type, "RENDERER_MAKEDIST", "-x") == "501 Usage: RENDERER_MAKEDIST ([opts])\n");
  zt_strncpy(instance->field, make_volume("other")->name, sizeof instance->field);
  voxelfield_set_by_vf(volume);
  std::fill_n(depth.data, depth.size(), 9);
  CHECK(run_command(instance->type, "RENDERER_MAKEDIST", "-s").starts_with("504 "));
  CHECK(int{depth(11, 8, 6)} == 9);
}

namespace {

struct plane_world : slice_world {
  plane_world() : slice_world("flatscan", "Greyplane") {}
};

}  // namespace

TEST_CASE_FIXTURE(plane_world, "slices of grey values") {
  run_command(instance->type, "FSXY_CVPTOL", "700");
  const deform_entry aside = {deform_map_move, {}, {2, -1, 3}, {}, {}};
  deformstack_push(&aside);
  compare_all(
      {.grey = [](const auto& norm, int x, int y, int z) { return int{norm(x, y, z)}; },
       .record = [](const auto&, const auto& classes, int x, int y, int z) { return int{classes(x, y, z)}; },
       .tolerance = 700,
       .raw_rows = true});
  deformstack_clear();
  run_command(instance->type, "FSXY_CVPTOL", "20");
}

TEST_CASE_FIXTURE(plane_world, "slices of colours and directions") {
  const auto norm = volume_block<uint16_t>(volume, "Norm");
  const auto classes = volume_block<uint8_t>(volume, "Class");
  std::fill_n(norm.data, norm.size(), 0x1234);
  std::fill_n(classes.data, classes.size(), 0x56);
  instance->classes[0].opacity = instance->classes[0x56].opacity = 0xffff;
  instance->classes[volume->classmap[0x56]].opacity = 0xffff;
  const auto middle = [&] {
    instance->type->renderframe(where, instance, RENDER_NORMAL);
    const rpix pixel = picture<rpix>(instance->fields, right_eye.pixels)(23, 19);
    return std::array{int{pixel.r}, int{pixel.g}, int{pixel.b}, int{pixel.a}};
  };
  instance->rendermodenum = 4;
  CHECK(middle() == std::array{0x5656, 0x3434, 0x1212, 0xffff});
  instance->rendermodenum = 0;
  volume->type = VOL_NORMRGB;
  const std::array color = middle();
  for (int i = 0; i < 3; ++i) CHECK(color[i] == std::min(std::abs(polartab[0x1234][i]) * 65535 >> 12, 65535));
  extrafield* const all = extrafield_get_byname(&volume->fields, "Norm");
  extrafield_del(&volume->fields, all);
  CHECK(middle() == std::array{0, 0, 0, 0});
  extrafield_free(all);
}

TEST_CASE_FIXTURE(plane_world, "keys lead from voxel to voxel of a class") {
  const auto classes = volume_block<uint8_t>(volume, "Class");
  std::fill_n(classes.data, classes.size(), 0);
  where->colorize = 77;
  for (const auto& [x, y, z] : {std::array{2, 3, 4}, {9, 3, 4}, {0, 14, 10}}) classes(x, y, z) = 77;
  const affine_map to_voxel = world_to_voxel(*volume, view_get_FoR(where));
  const auto press = [&](const char* name) {
    keyentry* row =
        static_cast<keyentry*>(keys_find_resource_by_name(&instance->type->bindings.key, "XY key")->table);
    while (std::string(row->name) != name) ++row;
    CHECK(row->handler(row, nullptr, {}, nullptr) == 1);
    view_fromcamera(where);
    return text_of(to_voxel(where->vpos));
  };
  view_go_to_voxel(where, *volume, 0, 0, 0);
  for (const char* const place : {"2.5 3.5 4.5", "9.5 3.5 4.5", "0.5 14.5 10.5"})
    CHECK(press("SearchFwd") == place);
  CHECK(press("SearchFwd") == "0.5 0.5 0.5");
  CHECK(std::string(where->caption) == "Nothing found - back to start.");
  CHECK(press("SearchBack") == "18.5 14.5 10.5");
  for (const char* const place : {"0.5 14.5 10.5", "9.5 3.5 4.5"}) CHECK(press("SearchBack") == place);
}

TEST_CASE_FIXTURE(plane_world, "other views can show where a slice lies") {
  auto* const mesh = new MirelMesh;
  strcpy(mesh->id, "Main");
  instance->type->renderframe(where, instance, RENDER_NORMAL);
  CHECK(mesh->vertices.empty());  // a user's mesh with that name
  strcpy(mesh->type, "MRView");
  instance->type->renderframe(where, instance, RENDER_NORMAL);
  REQUIRE(mesh->vertices.size() == 4);
  // The view's position is the middle of its picture.
  const vector3 middle = 0.5 * (mesh->vertices[0] + mesh->vertices[2]);
  CHECK(length(middle - where->vpos) < 1);
  CHECK(length(mesh->vertices[1] - mesh->vertices[0]) == doctest::Approx((where->width - 1) / where->zoom));
  instance->rendermodenum = 1;
  instance->maxdepth = 20.4;
  instance->type->renderframe(where, instance, RENDER_NORMAL);
  REQUIRE(mesh->vertices.size() == 8);
  CHECK(length(mesh->vertices[4] - mesh->vertices[0]) == doctest::Approx(20));
  delete mesh;
}
