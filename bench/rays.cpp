// Frames of a head of 512 x 512 x 256 voxels. With a folder as second argument the pictures are kept there.
#include <png.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "core/global_state.h"
#include "core/identifiers.h"
#include "core/root_vars.h"
#include "processing/distance.h"
#include "tests/support/head_phantom.h"
#include "tests/support/staged_module.h"
#include "view/render.h"
#include "volume/placement.h"
#include "volume/voxels.h"

template <typename Step>
static double best_ms(Step step, double* cpu) {
  double best = 1e300;
  *cpu = 1e300;
  double spent = 0;
  for (int run = 0; run < 10 && spent < 1000; ++run) {
    const auto start = std::chrono::steady_clock::now();
    const clock_t before = clock();
    step();
    *cpu = std::min(*cpu, 1000.0 * (clock() - before) / CLOCKS_PER_SEC);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count());
    spent += time.count();
  }
  return best;
}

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

int main(int argc, char** argv) {
  global_config.threads = argc > 1 ? atoi(argv[1]) : 8;
  setvbuf(stdout, nullptr, _IOLBF, 0);
  const std::string folder = argc > 2 ? argv[2] : "";
  crc32_init(0xedb88320);
  clut_gamma_reset(1);
  vec_init();
  view_vars_init();
  const staged_module class_module("renderer", "class"), zemtal_module("renderer", "zemtal");

  const ef_vector size = {{512, 512, 256, 1, 1, 1, 1, 1}};
  voxelfield* const volume = voxelfield_create("head", &size, 3, 0);
  for (int i = 0; i < 3; ++i) volume->scale[i] = 250.0 / size[i];
  voxel_make_matrix(volume);
  const auto grey = volume_block<uint16_t>(volume, "Norm");
  const auto classes = volume_block<uint8_t>(volume, "Class"), depth = volume_block<uint8_t>(volume, "Depth");
  std::vector<uint16_t> tagged(grey.size()), plain(grey.size());
  std::vector<uint8_t> density(grey.size()), labels(grey.size());
  phantom::for_each_voxel(size[0], size[1], size[2], [&](int x, int y, int z, const phantom::sample& sample) {
    const size_t i = volume->index(x, y, z);
    const int value = static_cast<int>(sample.hounsfield) + 1024;
    plain[i] = static_cast<uint16_t>(value);
    tagged[i] = static_cast<uint16_t>(sample.kind << 12 | std::clamp(value, 0, 4095));
    density[i] = static_cast<uint8_t>(std::clamp((value - 24) / 8, 0, 255));
    labels[i] = sample.kind;
  });
  printf("volume made\n");
  view* const where = make_view();
  renderer* const instance = where->current_renderer;
  const auto measure = [&](const char* type, int mode, int width, int height) {
    renderer_select(nullptr, type, instance);
    instance->rendermodenum = mode;
    where->width = width;
    where->height = height;
    double cpu;
    const double time = best_ms(
        [&] {
          instance->changed = RENDERER_CHANGED;
          view_render_view(where);
        },
        &cpu);
    const char* const name = rm2string(instance, mode);
    printf("  %4d x %4d %-8s %-10s %8.2f ms %8.2f cpu\n", width, height, type, name, time, cpu);
    if (!folder.empty() && width == 512) {
      save(folder + "/" + type + "-" + name + ".png", picture<rpix>(instance->fields, "RB right"));
    }
  };
  const auto measure_all = [&](const char* type, std::vector<int> modes) {
    for (const int mode : modes) {
      measure(type, mode, 512, 512);
      measure(type, mode, 1920, 1080);
    }
  };

  std::ranges::copy(tagged, grey.data);
  std::ranges::copy(density, classes.data);
  for (int i = 0; i < 512; ++i) {
    for (int c = 0; c < 512; ++c) instance->clut[i * 512 + c].a = static_cast<uint16_t>(c * 128);
  }
  instance->gwindow = {0, 255};
  std::fill_n(depth.data, depth.size(), 0);
  instance->finestep = 1;
  measure_all("Class", {0, 6, 10});

  // Normals where a class ends.
  std::ranges::copy(labels, classes.data);
  std::ranges::copy(plain, grey.data);
  instance->gwindow = {0, 1500};
  instance->finestep = 0;
  instance->classes[0].opacity = 0;
  measure_all("Zemtal", {7, 8, 10});
  parallel_slabs(size[2] - 2, [&](int64_t first, int64_t last, int) {
    for (int64_t z = first + 1; z <= last; ++z) {
      for (int y = 1; y < size[1] - 1; ++y) {
        for (int x = 1; x < size[0] - 1; ++x) {
          const size_t i = volume->index(x, y, static_cast<int>(z));
          const auto change = [&](ptrdiff_t step) { return double(plain[i + step]) - plain[i - step]; };
          const double gradient[] = {change(1), change(512), change(512 * 512) / 2};
          int index;
          double length;
          vectopolarindex(gradient, &index, &length);
          grey.data[i] = static_cast<uint16_t>(index);
        }
      }
    }
  });
  for (int i = 0; i < 512 * 512; ++i) instance->clut[i].a = 0xffff;
  measure_all("Zemtal", {0, 5});
  voxel_recalc_hide(volume, instance, 0);
  voxel_distances_make(volume, nullptr, nullptr);
  measure_all("Zemtal", {0, 4, 5, 14});
}
