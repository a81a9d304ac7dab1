// Series of 128 x 128 x 60 x 65 voxels that become one picture, beside plain loops over each voxel's samples
// on as many cores.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <eigen3/Eigen/Eigenvalues>
#include <functional>
#include <random>
#include <vector>

#include "bench/timing.h"
#include "core/global_state.h"
#include "core/identifiers.h"
#include "core/parallel.h"
#include "processing/collapse.h"
#include "processing/linear_model.h"
#include "processing/tensor.h"
#include "program/root_vars.h"
#include "volume/voxels.h"

// Processor time on each of eight cores: it hardly depends on what else the machine does.
static double measure(const std::function<void()>& work) { return best_of(9, work).processor / 8; }

constexpr size_t images = 65;

// Calls body(samples) for each voxel of the first block.
template <class Body>
static void plain(const voxelfield& source, voxelfield* result, Body body) {
  std::vector<const uint16_t*> planes(images);
  const extrafield& norm = *extrafield_get_byname(const_cast<extrafield**>(&source.fields), "Norm");
  for (size_t i = 0; i < images; ++i) planes[i] = norm.plane<uint16_t>(i);
  uint16_t* const to = volume_block<uint16_t>(result, "Norm").data;
  parallel_slabs(source.mult[2], [&](int64_t first, int64_t last, int) {
    double samples[images];
    for (int64_t i = first; i < last; ++i) {
      for (size_t n = 0; n < images; ++n) samples[n] = planes[n][i];
      to[i] = static_cast<uint16_t>(body(samples));
    }
  });
}

int main() {
  crc32_init(0xedb88320);
  view_vars_init();
  global_config.threads = 8;
  const ef_vector size = {{128, 128, 60, int{images}, 1, 1, 1, 1}}, one = {{128, 128, 60, 1, 1, 1, 1, 1}};
  voxelfield* const source = voxelfield_create("series", &size, 4, 0);
  voxelfield* const result = voxelfield_create("result", &one, 4, 0);
  if (!source || !result) return 1;
  std::minstd_rand random;
  for (int t = 0; t < int{images}; ++t) {
    double g[3] = {random() % 200 - 100., random() % 200 - 100., random() % 200 - 99.5};
    const double length = t == 0 ? 1e9 : std::hypot(g[0], g[1], g[2]);
    for (double& part : g) part *= std::sqrt(1000.0) / length;
    char text[200];
    snprintf(text, sizeof text, "%.9f\\%.9f\\%.9f\\%.9f\\%.9f\\%.9f", g[0] * g[0], g[0] * g[1], g[0] * g[2],
             g[1] * g[1], g[1] * g[2], g[2] * g[2]);
    ef_vector slice = ef_vector_all(-1);
    slice[3] = t;
    volume_metadata_set_var(source->metadata, "Image/DTI_BTensor", text, &slice);
    const double signal = std::exp(-0.0017 * g[0] * g[0] - 0.0003 * (g[1] * g[1] + g[2] * g[2]));
    const ef_vector position = {{0, 0, 0, t, 0, 0, 0, 0}};
    const auto block = volume_block<uint16_t>(source, "Norm", position);
    for (size_t i = 0; i < block.size(); ++i)
      block.data[i] = static_cast<uint16_t>(900 * signal + random() % 100);
  }
  const int32_t shape[] = {3, int{images}};
  extrafield* const model = extrafield_alloc_dim("model", EF_F64, 2, 2, shape);
  for (size_t n = 0; n < images; ++n) {
    model->plane<double>()[3 * n] = 1;
    model->plane<double>()[3 * n + 1] = static_cast<double>(n);
    model->plane<double>()[3 * n + 2] = static_cast<double>(n / 8 % 2);
  }

  const ef_vector end = one;
  const auto collapse = [&](int mode) {
    voxel_grey_collapse(result, &ef_vector_null, &end, source, 3, mode, 0, 0, 0, 1, 0);
  };
  const auto report = [](const char* name, double ours, double other) {
    printf("%-22s %6.1f ms", name, ours);
    if (other > 0) printf(", voxel by voxel %6.1f ms", other);
    putchar('\n');
  };
  report("mean", measure([&] { collapse(3); }), measure([&] {
           plain(*source, result, [](const double* s) {
             double sum = 0;
             for (size_t n = 0; n < images; ++n) sum += s[n];
             return sum / images;
           });
         }));
  report("maximum", measure([&] { collapse(1); }), measure([&] {
           plain(*source, result, [](const double* s) { return *std::max_element(s, s + images); });
         }));
  report("tensor, anisotropy",
         measure([&] { voxel_grey_collapse_dti(result, &ef_vector_null, &end, source, 3, TENSOR_FA); }),
         measure([&] {
           std::vector<double> inverse(6 * images, 1e-5);
           plain(*source, result, [&](const double* s) {
             double d[6] = {};
             for (size_t n = 1; n < images; ++n) {
               const double y = std::log(s[0] / s[n]);
               for (int i = 0; i < 6; ++i) d[i] += inverse[6 * n + i] * y;
             }
             Eigen::Matrix3d matrix;
             matrix << d[0], d[3], d[4], d[3], d[1], d[5], d[4], d[5], d[2];
             return std::abs(Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d>(matrix).eigenvalues()[0]);
           });
         }));
  report("tensor, directions",
         measure([&] { voxel_grey_collapse_dti(result, &ef_vector_null, &end, source, 3, TENSOR_MAXEV_FA); }),
         0);
  report("linear model, t value", measure([&] {
           voxel_grey_collapse_glm(result, &ef_vector_null, &end, source, 3, model, 1, LINEAR_T);
         }),
         measure([&] {
           std::vector<double> weights(images * images, 1e-3);
           plain(*source, result, [&](const double* s) {
             double sum = 0;
             for (size_t n = 0; n < images; ++n)
               for (size_t m = 0; m < images; ++m) sum += s[n] * weights[images * n + m] * s[m];
             return std::min(sum, 65535.0);
           });
         }));
  extrafield_free(model);
}
