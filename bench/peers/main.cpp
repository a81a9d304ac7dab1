// Ours and the best peer's time for the same job on the same data, measured in turn with eight threads. What
// isn't installed is left out: libinsighttoolkit5-dev, libopencv-dev, python3-numpy, mrtrix3.
//
//   bench_peers [TEXT [ROUNDS]]    measures what has the text in its name
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>

#include "bench/peers/peers.h"
#include "core/global_state.h"
#include "core/identifiers.h"
#include "core/paths.h"
#include "files/volume_files.h"
#include "language/command.h"
#include "processing/collapse.h"
#include "processing/distance.h"
#include "processing/histogram.h"
#include "processing/linear_model.h"
#include "processing/tensor.h"
#include "program/root_vars.h"
#include "tests/support/staged_module.h"
#include "volume/voxels.h"

#ifndef HAVE_ITK
work itk_distances(const uint8_t*) { return {}; }
work itk_nonlinear_gaussian(const uint16_t*) { return {}; }
work itk_statistics(const uint16_t*) { return {}; }
work itk_load(const std::string&) { return {}; }
work itk_save(const uint16_t*, const std::string&) { return {}; }
#endif
#ifndef HAVE_OPENCV
work opencv_minimum(uint16_t*) { return {}; }
work opencv_dilation(uint8_t*) { return {}; }
#endif

namespace {

std::string only;
int rounds = 7;

double milliseconds(const work& step) {
  const auto begin = std::chrono::steady_clock::now();
  step();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
}

// The least of several rounds. `prepare` is not measured. Peers that take long get fewer rounds.
void compare(const char* name, double goal, const work& prepare, const work& ours, const work& peer) {
  if (!strstr(name, only.c_str())) return;
  double best = 1e300, best_peer = 1e300, spent = 0;
  for (int round = 0; round < rounds; ++round) {
    for (int again = 0; again < 3; ++again) {
      prepare();
      best = std::min(best, milliseconds(ours));
    }
    if (!peer || spent > 5000) continue;
    prepare();
    const double time = milliseconds(peer);
    best_peer = std::min(best_peer, time);
    spent += time;
  }
  printf("%-32s %8.2f ms", name, best);
  if (peer) printf(", peer %8.1f ms: 1/%.1f, goal 1/%.1f", best_peer, best_peer / best, goal);
  putchar('\n');
  fflush(stdout);
}

void command(const char* name, std::string words) {
  scoped_context context;
  if (!command_do_action(&global_state.command, name, words.data(), &context)) std::abort();
}

void compare_on_volume(const std::string& folder) {
  const staged_module tagtone("command", "tagtone"), kvf("command", "kvf"), tagsort("command", "tagsort");
  const ef_vector size = {{width, height, depth, 1, 1, 1, 1, 1}};
  voxelfield* const volume = voxelfield_create("bench", &size, 3, 0);
  if (!volume) std::abort();
  const auto grey = volume_block<uint16_t>(volume, "Norm");
  const auto classes = volume_block<uint8_t>(volume, "Class"), marks = volume_block<uint8_t>(volume, "Depth");
  std::vector<uint16_t> first_grey(grey.size());
  std::vector<uint8_t> first_classes(grey.size()), first_marks(grey.size());
  std::minstd_rand random(1);
  for (size_t i = 0; i < grey.size(); ++i) {
    const int x = static_cast<int>(i % width), y = static_cast<int>(i / width % height),
              z = static_cast<int>(i / width / height);
    const double texture = std::sin(x * 0.09) * std::sin(y * 0.08 + z * 0.03) * std::cos(z * 0.11);
    const int dx = x - width / 2, dy = y - height / 2, dz = 2 * (z - depth / 2);
    const int r = dx * dx + dy * dy + dz * dz;
    first_grey[i] = static_cast<uint16_t>((texture > 0 ? 1400 : 900) + random() % 128);
    first_classes[i] = (r < 200 * 200 && texture > -0.05) || random() % 500 == 0;  // a body and specks
    first_marks[i] = r <= 150 * 150 || r >= 156 * 156;                             // a hollow ball
  }
  const auto restore = [&] {
    std::ranges::copy(first_grey, grey.data);
    std::ranges::copy(first_classes, classes.data);
    std::ranges::copy(first_marks, marks.data);
  };
  restore();

  compare(
      "distance map", 50, restore, [&] { voxel_distances_make(volume, nullptr, nullptr); },
      itk_distances(first_marks.data()));
  compare(
      "minimum along x, y and z", 4, restore,
      [] {
        for (const char* const axis : {"x 5", "y 5", "z 5"}) command("FILTSEP_MIN", axis);
      },
      opencv_minimum(grey.data));
  for (const char* const axis : {"x 5", "y 5", "z 5"})
    compare((std::string("  minimum along ") + axis).c_str(), 0, restore,
            [=] { command("FILTSEP_MIN", axis); }, {});
  compare(
      "dilation by 5", 8, restore, [] { command("MARKCC_DILATE", "5 1 1"); }, opencv_dilation(classes.data));
  compare(
      "nonlinear gaussian, 5 x 5 x 5", 20, restore, [] { command("FILTB_KVF", "1 1 1 100"); },
      itk_nonlinear_gaussian(first_grey.data()));
  std::vector<uint64_t> counts(grey_values);
  compare(
      "statistics with histogram", 10, restore,
      [&] {
        grey_histogram({grey.data, width, height, depth}, {}, 0, counts.data());
      },
      itk_statistics(first_grey.data()));

  // 256 MiB: for us grey values with two bytes more each, for the peer two volumes' grey values.
  const std::string file = folder + "/volume.3d32", peer_file = folder + "/volume.mha";
  const work save = itk_save(grey.data, peer_file);
  if (save) save();
  const std::string nifti = folder + "/volume.nii";  // half as large
  if (voxel_save_grey(volume, nifti.c_str(), 1) != 0) std::abort();
  const auto nothing = [] {};
  compare(
      "save 256 MiB", 1 / 1.3, nothing,
      [&] {
        if (voxel_save_scenery_3D(volume, nullptr, file.c_str(), 0) != 0) std::abort();
      },
      save);
  if (!std::filesystem::exists(file)) voxel_save_scenery_3D(volume, nullptr, file.c_str(), 0);
  compare(
      "load 256 MiB", 2.5, nothing,
      [&] {
        if (voxel_load_autodetect(nullptr, nullptr, file.c_str(), 0, LOAD_INSTEAD) != LOADED_VOLUME)
          std::abort();
      },
      save ? itk_load(peer_file) : work{});
  snprintf(prog_path, sizeof prog_path, STAGE_FOLDER);  // where the converters are
  compare(
      "load NIfTI", 1 / 1.5, nothing,
      [&] {
        if (voxel_load_autodetect(nullptr, nullptr, nifti.c_str(), 0, LOAD_INSTEAD) != LOADED_VOLUME)
          std::abort();
      },
      itk_load(nifti));
  while (voxelfieldroot) voxelfield_destroy(voxelfieldroot);
}

void compare_on_series(const std::string& folder) {
  const ef_vector size = {{series_width, series_height, series_depth, images, 1, 1, 1, 1}};
  const ef_vector end = {{series_width, series_height, series_depth, 1, 1, 1, 1, 1}};
  voxelfield* const source = voxelfield_create("series", &size, 4, 0);
  voxelfield* const result = voxelfield_create("result", &end, 4, 0);
  if (!source || !result) std::abort();
  std::ofstream file(folder + "/series.raw", std::ios::binary);
  std::vector<double> gradients;  // direction and weight
  std::minstd_rand random;
  for (int t = 0; t < images; ++t) {
    double g[3] = {random() % 200 - 100., random() % 200 - 100., random() % 200 - 99.5};
    const double length = std::hypot(g[0], g[1], g[2]), weight = t == 0 ? 0 : 1000;
    for (double& part : g) part /= length;
    gradients.insert(gradients.end(), {g[0], g[1], g[2], weight});
    char text[200];
    snprintf(text, sizeof text, "%.9f\\%.9f\\%.9f\\%.9f\\%.9f\\%.9f", weight * g[0] * g[0],
             weight * g[0] * g[1], weight * g[0] * g[2], weight * g[1] * g[1], weight * g[1] * g[2],
             weight * g[2] * g[2]);
    ef_vector slice = ef_vector_all(-1);
    slice[3] = t;
    volume_metadata_set_var(source->metadata, "Image/DTI_BTensor", text, &slice);
    const double signal = std::exp(-weight * (0.0017 * g[0] * g[0] + 0.0003 * (g[1] * g[1] + g[2] * g[2])));
    const auto block = volume_block<uint16_t>(source, "Norm", {{0, 0, 0, t, 0, 0, 0, 0}});
    for (uint16_t& grey : std::span(block.data, block.size()))
      grey = static_cast<uint16_t>(900 * signal + random() % 100);
    file.write(reinterpret_cast<const char*>(block.data), static_cast<std::streamsize>(2 * block.size()));
  }
  file.close();
  const int32_t shape[] = {3, images};
  extrafield* const model = extrafield_alloc_dim("model", EF_F64, 2, 2, shape);
  for (int n = 0; n < images; ++n) {
    const double row[] = {1, static_cast<double>(n), static_cast<double>(n / 8 % 2)};
    std::ranges::copy(row, model->plane<double>() + 3 * n);
  }

  const peer_programs peers = start_peer_programs(folder, gradients);
  const auto nothing = [] {};
  compare(
      "mean of a series", 6, nothing,
      [&] { voxel_grey_collapse(result, &ef_vector_null, &end, source, 3, 3, 0, 0, 0, 1, 0); }, peers.mean);
  compare(
      "linear model, t value", 18, nothing,
      [&] { voxel_grey_collapse_glm(result, &ef_vector_null, &end, source, 3, model, 1, LINEAR_T); },
      peers.linear_model);
  compare(
      "tensor fit and anisotropy", 60, nothing,
      [&] { voxel_grey_collapse_dti(result, &ef_vector_null, &end, source, 3, TENSOR_FA); }, peers.tensor);
  extrafield_free(model);
  while (voxelfieldroot) voxelfield_destroy(voxelfieldroot);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc > 1) only = argv[1];
  if (argc > 2) rounds = atoi(argv[2]);
  crc32_init(0xedb88320);
  view_vars_init();
  global_config.threads = workers;
  const std::filesystem::path folder =
      std::filesystem::temp_directory_path() / ("bench_peers." + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  compare_on_series(folder);
  compare_on_volume(folder);
  std::filesystem::remove_all(folder);
}
