// Every mode against a walk along the rays that takes no shortcut.
#include "modules/renderer_common/plain_lit_testing.h"
#include "modules/renderer_common/plain_slices_testing.h"

namespace {

struct tagged_world : blob_world {
  tagged_world() : blob_world("class", "Class") {
    const auto norm = volume_block<uint16_t>(volume, "Norm");
    const auto density = volume_block<uint8_t>(volume, "Class");
    each_blob_voxel([&](int x, int y, int z, int blob, double near) {
      if (blob > 0) norm(x, y, z) = static_cast<uint16_t>(blob << 12 | static_cast<int>(near) * 15);
      density(x, y, z) = static_cast<uint8_t>(std::min(near, 255.0));
    });
  }

  int compare(int32_t gradient_distance = 65536, double groove = -1) const {
    const auto norm = volume_block<uint16_t>(volume, "Norm");
    const auto density = volume_block<uint8_t>(volume, "Class");
    plain_fields fields;
    fields.record = [=](int x, int y, int z) { return norm(x, y, z) >> 12; };
    fields.row = [=, this](int x, int y, int z) { return int{volume->classmap[norm(x, y, z) >> 12]}; };
    fields.grey = [=](int x, int y, int z) { return norm(x, y, z) & 0xfff; };
    fields.density = [=](int x, int y, int z) { return int{density(x, y, z)}; };
    fields.bytes = [=](int x, int y, int z) {
      const int value = norm(x, y, z);
      return std::array{fields.row(x, y, z), value & 0xff, value >> 8 & 0xf};
    };
    fields.density_columns = plain_columns(instance->gwindow);
    return compare_fields(&fields, gradient_distance, groove);
  }
};

}  // namespace

TEST_CASE_FIXTURE(tagged_world, "all modes of the class renderer draw what a plain walk sees") {
  each_mode([this](int mode) {
    return (compare() > 0) == (mode != 1 && mode != 4 && mode != 5 && mode != 8 && mode != 13);
  });
}

TEST_CASE_FIXTURE(tagged_world, "clouds of densities look the same on every kind of processor") {
  each_processor([this] { return compare(); });
}

TEST_CASE_FIXTURE(tagged_world, "rays of every kind of camera, from all sides and from inside") {
  instance->rendermodenum = 0;
  instance->finestep = 1;
  constexpr vector3 sides[] = {{1, 0, 0}, {-0.1, -1, 0.2}, {0.3, 0.2, 3}, {-2, 1, -1}};
  for (int geometry = 0; geometry < 5; ++geometry) {
    int shown = 0;
    where->zoom = geometry == 4 ? 2 : 45;  // the last one takes degrees for lengths
    for (const vector3& side : sides) {
      for (const double distance : {40, 3}) {
        CAPTURE(geometry);
        CAPTURE(side.x);
        CAPTURE(distance);
        look_from(side, distance);
        where->camgeometry = geometry;
        where->stereo_mode = side.x > 0 ? 1 : 0;
        where->stereo_base = 2;
        where->stereo_deg = 3;
        where->stereo_comp = 0.05;
        instance->lightmode = (geometry * 2 + (distance > 9 ? 1 : 0)) % 10;
        instance->frontcut = geometry == 3 ? 4 : 0;
        shown += compare();
      }
    }
    CHECK(shown > 0);
  }
}

TEST_CASE_FIXTURE(tagged_world, "a camera on a face of the volume sees into it, whatever the voxels' size") {
  matrix_make_turnmatrix(0, 0, 0, volume->turn);
  for (int i = 1; i < 60; ++i) {
    CAPTURE(i);
    const double scale = 0.05 * i;
    std::ranges::fill(volume->scale, scale);
    voxel_make_matrix(volume);
    look_from({0, 0, 1});
    where->camera.pos.z = volume->size[2] * scale;
    instance->type->renderframe(where, instance, RENDER_NORMAL);
    const picture<rvox> hits(instance->fields, right_eye.hits);
    CHECK(hits(where->width / 2, where->height / 2) != rvox_novox);
  }
}

TEST_CASE_FIXTURE(tagged_world, "normals with grooves and other distances") {
  const auto set = [&](const char* name, const char* value) { run_command(instance->type, name, value); };
  set("CLASS_GRADPLACE", "30000");
  set("CLASS_GROOVE", "0.4");
  for (const int mode : {0, 2, 3, 10}) {
    instance->rendermodenum = mode;
    CHECK(compare(30000, 0.4) > 0);
  }
  set("CLASS_GRADPLACE", "65536");
  set("CLASS_GROOVE", "-1");
}

TEST_CASE_FIXTURE(tagged_world, "cut planes, clip boxes and depth limits") {
  lamina* const plane = lamina_add(lamina_create("wall"));
  plane->normal = unit_or_x({1, 0.3, 0.2});
  plane->distance = dot(plane->normal, view_centre_of(volume, nullptr));
  strcpy(instance->laminas[3], "wall");
  int before = 0;
  for (const int limit : {0, 1, 2, 3}) {
    CAPTURE(limit);
    if (limit == 1) {
      for (clut_class& record : instance->classes) record.options = 0x80000;
    }
    if (limit == 2) volume->clip = {{{4, 0, 3}}, sizes(99, 12, 9)};
    if (limit == 3) instance->maxdepth = 31;
    int shown = 0;
    for (const int mode : {0, 6, 7, 10}) {
      instance->rendermodenum = mode;
      shown += compare();
    }
    CHECK(shown > 0);
    if (limit > 0) CHECK(shown < before);
    before = shown;
  }
  lamina_del(plane);
  lamina_destroy(plane);
}

TEST_CASE_FIXTURE(tagged_world, "previews repeat the pixels that they leave out") {
  const auto draw = [&](int quality) {
    instance->type->renderframe(where, instance, quality);
    const picture<rpix> pixels(instance->fields, right_eye.pixels);
    return std::vector<rpix>(pixels.data, pixels.data + pixels.size());
  };
  instance->rendermodenum = 6;
  const std::vector<rpix> full = draw(RENDER_NORMAL);
  where->fastrender_x = 3;
  where->fastrender_y = 2;
  const std::vector<rpix> preview = draw(RENDER_PREVIEW);
  bool same = true;
  for (int y = 0; y < where->height; ++y) {
    for (int x = 0; x < where->width; ++x) {
      same &= preview[y * where->width + x] == full[(y - y % 2) * where->width + x - x % 3];
    }
  }
  CHECK(same);
  CHECK(draw(RENDER_NORMAL) == full);
}

TEST_CASE_FIXTURE(tagged_world, "rays leap to where surfaces can be") {
  const auto run = [&](const char* args) { return run_command(instance->type, "CLASS_MAKEDIST", args); };
  CHECK(run("") == "501 Usage: CLASS_MAKEDIST accel\n");
  CHECK(run("2") == "506 Parameter 1 (accel=0/1) invalid\n");
  CHECK(run("1") == "301 O.K.\n");
  const auto norm = volume_block<uint16_t>(volume, "Norm");
  const auto density = volume_block<uint8_t>(volume, "Class"), depth = volume_block<uint8_t>(volume, "Depth");
  const auto opaque = [&](int x, int y, int z) {
    if (x < 0 || y < 0 || z < 0 || x >= depth.width || y >= depth.height || z >= depth.depth) return false;
    const int tag = norm(x, y, z) >> 12, row = volume->classmap[tag];
    return instance->classes[tag].opacity != 0 &&
           instance->clut[512 * row + clut2d_get(instance)[density(x, y, z)]].a > 0x8000;
  };
  std::vector<uint8_t> expected(depth.size(), 1);
  const auto each_near = [&](int x, int y, int z, auto&& body) {
    for (int k = z - 1; k <= z + 1; ++k) {
      for (int j = y - 1; j <= y + 1; ++j) {
        for (int i = x - 1; i <= x + 1; ++i) body(i, j, k);
      }
    }
  };
  each_position(volume->size, [&](const ef_vector& p) {
    each_near(p[0], p[1], p[2], [&](int x, int y, int z) {
      if (opaque(x, y, z) != opaque(p[0], p[1], p[2])) expected[volume->index(p[0], p[1], p[2])] = 0;
    });
  });
  make_distance_map(expected.data(), depth.width, depth.height, depth.depth);
  size_t wrong = 0, near = 0;
  for (size_t i = 0; i < depth.size(); ++i) {
    wrong += depth.data[i] != std::max(expected[i] - 1, 0);
    near += depth.data[i] == 0;
  }
  CHECK(wrong == 0);
  CHECK((near > 100 && near < depth.size()));

  // Where all is opaque, only the volume's faces can be seen.
  for (int i = 0; i < 512 * 512; ++i) instance->clut[i].a = 0xffff;
  for (clut_class& record : instance->classes) record.opacity = 0xffff;
  run("1");
  each_position(volume->size, [&](const ef_vector& p) {
    int inside = 99;
    for (int i = 0; i < 3; ++i) inside = std::min({inside, p[i], volume->size[i] - 1 - p[i]});
    wrong += depth(p[0], p[1], p[2]) != std::max(inside - 1, 0);
  });
  CHECK(wrong == 0);
  CHECK(run("0") == "301 O.K.\n");
  CHECK(std::all_of(depth.data, depth.data + depth.size(), [](uint8_t d) { return d == 0; }));
}

namespace {

struct tagged_slice_world : slice_world {
  tagged_slice_world() : slice_world("class", "Greyplane12") {}
};

}  // namespace

TEST_CASE_FIXTURE(tagged_slice_world, "slices of tagged grey values") {
  compare_all(
      {.grey = [](const auto& norm, int x, int y, int z) { return norm(x, y, z) & 0xfff; },
       .record = [](const auto& norm, const auto&, int x, int y, int z) { return norm(x, y, z) >> 12; }});
}
