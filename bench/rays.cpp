// Frames of a head of 512 x 512 x 256 voxels. With a folder as second argument the pictures are kept there.
#include <png.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "bench/timing.h"
#include "core/global_state.h"
#include "core/identifiers.h"
#include "language/command.h"
#include "processing/distance.h"
#include "program/root_vars.h"
#include "tests/support/head_phantom.h"
#include "tests/support/staged_module.h"
#include "view/render.h"
#include "view/volumes_in_view.h"
#include "volume/voxels.h"

static void save(const std::string& path, const picture<rpix>& pixels) {
  std::vector<uint8_t> bytes;
  for (size_t i = 0; i < pixels.size(); ++i) {
    const rpix& p = pixels.data[i];
    for (const uint16_t channel : {p.r, p.g, p.b})
      bytes.push_back(static_cast<uint8_t>(channel * (p.a / 65535.0) / 257));
  }
  png_image image = {};
  image.version = PNG_IMAGE_VERSION;
  image.width = pixels.width;
  image.height = pixels.height;
  image.format = PNG_FORMAT_RGB;
  png_image_write_to_file(&image, path.c_str(), 0, bytes.data(), 0, nullptr);
}

static view* make_view() {
  view_create_view("Main", 0);
  view* const where = viewroot;
  view_set_current(where);
  currenderer = where->current_renderer;
  clut_load(currenderer, "build/stage/share/mirel/clut/standard.ppm", nullptr);
  view_camera_reset(where);
  where->zoom = 60;
  return where;
}

// What a scanner sees, and what people made of it.
struct head {
  voxelfield* volume;
  voxels<uint16_t> norm;
  voxels<uint8_t> classes, depth;
  std::vector<uint16_t> grey, normals;
  std::vector<uint8_t> kinds;

  head() {
    const ef_vector size = {{512, 512, 256, 1, 1, 1, 1, 1}};
    volume = voxelfield_create("head", &size, 3, 0);
    for (int i = 0; i < 3; ++i) volume->scale[i] = 250.0 / size[i];
    voxel_make_matrix(volume);
    norm = volume_block<uint16_t>(volume, "Norm");
    classes = volume_block<uint8_t>(volume, "Class");
    depth = volume_block<uint8_t>(volume, "Depth");
    grey.resize(norm.size());
    kinds.resize(norm.size());
    phantom::for_each_voxel(
        size[0], size[1], size[2], [&](int x, int y, int z, const phantom::sample& sample) {
          const size_t i = volume->index(x, y, z);
          grey[i] = static_cast<uint16_t>(std::clamp(static_cast<int>(sample.hounsfield) + 1024, 0, 4095));
          kinds[i] = sample.kind;
        });
    find_normals();
  }

  void find_normals() {
    normals.resize(grey.size());
    const size_t slice = static_cast<size_t>(volume->mult[1]), row = static_cast<size_t>(volume->mult[0]);
    parallel_slabs(norm.depth - 2, [&](int64_t first, int64_t last, int) {
      for (size_t i = (first + 1) * slice + row + 1; i < (last + 1) * slice; ++i) {
        const auto change = [&](size_t step) { return double(grey[i + step]) - grey[i - step]; };
        const double gradient[] = {change(1), change(row), change(slice) / 2};
        int index;
        double length;
        vectopolarindex(gradient, &index, &length);
        normals[i] = static_cast<uint16_t>(index);
      }
    });
  }

  // With a density for "Class" and the kinds as tags.
  void tag() const {
    for (size_t i = 0; i < grey.size(); ++i) {
      norm.data[i] = static_cast<uint16_t>(kinds[i] << 12 | grey[i]);
      classes.data[i] = static_cast<uint8_t>(std::clamp((grey[i] - 24) / 4, 0, 255));
    }
  }
  void mark(const std::vector<uint16_t>& values) const {
    std::ranges::copy(values, norm.data);
    std::ranges::copy(kinds, classes.data);
  }
};

// NOLINTNEXTLINE(bugprone-exception-escape): it ends with the reason
int main(int argc, char** argv) {
  setvbuf(stdout, nullptr, _IOLBF, 0);
  global_config.threads = argc > 1 ? atoi(argv[1]) : 8;
  const std::string folder = argc > 2 ? argv[2] : "", only = argc > 3 ? argv[3] : "";
  crc32_init(0xedb88320);
  clut_gamma_reset(1);
  vec_init();
  view_vars_init();
  const staged_module class_module("renderer", "class"), grey_module("renderer", "flatscan"),
      zemtal_module("renderer", "zemtal");
  const head patient;
  view* const where = make_view();
  renderer* const instance = where->current_renderer;

  const auto measure = [&](const std::string& what, const char* type, int mode) {
    if (what.find(only) == std::string::npos) return;
    for (extrafield* field = patient.volume->fields; field; field = field->next) extrafield_changed(field);
    renderer_select(nullptr, type, instance);
    instance->rendermodenum = mode;
    for (const auto& [width, height] : {std::pair(512, 512), std::pair(1920, 1080)}) {
      where->width = width;
      where->height = height;
      const run_times best = best_of(20, [&] {
        instance->changed = RENDERER_CHANGED;
        view_render_view(where);
      });
      printf("  %-44s %4d x %4d %8.2f ms, %8.2f ms of all cores\n", what.c_str(), width, height, best.wall,
             best.processor);
      if (!folder.empty()) {
        const auto file = std::filesystem::path(folder) / (std::to_string(width) + " " + what + ".png");
        save(file, picture<rpix>(instance->fields, right_eye.pixels));
      }
    }
  };
  const auto set_alpha = [&](auto alpha) {
    for (int i = 0; i < 512 * 512; ++i) instance->clut[i].a = static_cast<uint16_t>(alpha(i % 512));
  };

  instance->classes[phantom::AIR].opacity = 0;
  patient.mark(patient.normals);
  voxel_recalc_hide(patient.volume, instance, 0);
  voxel_distances_make(patient.volume, nullptr, nullptr);
  measure("surface of marked voxels", "Zemtal", 0);
  std::fill_n(patient.depth.data, patient.depth.size(), 0);
  patient.mark(patient.grey);
  instance->gwindow = {900, 2000};
  measure("maximum", "Zemtal", 8);
  instance->gwindow = {900, 6000};
  measure("compositing", "Zemtal", 10);

  instance->gwindow = {900, 2000};
  instance->finestep = 1;
  set_alpha([](int column) { return std::max(column - 100, 0) * 150; });
  measure("surface of grey values", "Grey", 0);
  measure("compositing of grey values, shaded", "Grey", 10);
  measure("integrated compositing of grey values", "Grey", 11);
  where->zoom = 4;  // pixels a millimetre
  where->camgeometry = CAMERA_FLAT;
  where->viewflags = VIEW_CENTERED;
  view_camera_reset(where);
  where->camera.pos = view_centre_of(patient.volume, nullptr);
  measure("slice", "Greyplane", 0);
  instance->maxdepth = 20;
  measure("maximum of 20 mm", "Greyplane", 1);
  instance->maxdepth = 1e6;
  where->zoom = 60;
  where->camgeometry = CAMERA_CENTRAL;
  where->viewflags = 0;
  view_camera_reset(where);

  patient.tag();
  instance->gwindow = {0, 255};
  set_alpha([](int column) { return column * 128; });
  instance->finestep = 1;
  scoped_context context;
  char on[] = "1";
  renderer_select(nullptr, "Class", instance);
  command_do_action(&instance->type->bindings.command, "CLASS_MAKEDIST", on, &context);
  measure("surface between voxels", "Class", 0);
  std::fill_n(patient.depth.data, patient.depth.size(), 0);
  measure("maximum between voxels", "Class", 6);
  set_alpha([](int column) { return column > 220 ? column * 8 : 0; });
  measure("compositing between voxels, shaded", "Class", 10);
  measure("integrated compositing between voxels", "Class", 11);
  instance->finestep = 0;
  measure("compositing of voxels, shaded", "Class", 10);
}
