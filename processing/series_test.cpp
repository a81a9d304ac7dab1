// Series against a plain way to compute the same, voxel by voxel.
#include "processing/series.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

#include "core/grey_scale.h"
#include "processing/collapse.h"
#include "processing/linear_model.h"
#include "processing/tensor.h"
#include "volume/field_testing.h"
#include "volume/join.h"
#include "volume/placement.h"
#include "volume/volume_testing.h"

namespace {

struct voxel {
  int norm, classes, depth;
  bool operator==(const voxel&) const = default;
};

voxel voxel_at(const voxelfield* volume, const ef_vector& position) {
  const auto value = [&]<class T>(const char* name, T) {
    return int{*reinterpret_cast<T*>(
        element_at(*extrafield_get_byname(const_cast<extrafield**>(&volume->fields), name), position))};
  };
  return {value("Norm", uint16_t{}), value("Class", uint8_t{}), value("Depth", uint8_t{})};
}

// All voxels, and where each position stands among them.
struct plain_volume {
  ef_vector size;
  std::vector<voxel> voxels;

  explicit plain_volume(const voxelfield* volume) : size(volume->size) {
    each_position(size, [&](const ef_vector& position) { voxels.push_back(voxel_at(volume, position)); });
  }
  const voxel& operator[](const ef_vector& position) const {
    size_t index = 0;
    for (int i = 8; i-- > 0;) index = index * size[i] + position[i];
    return voxels[index];
  }
};

voxelfield* random_series(const ef_vector& size, int largest) {
  voxelfield* const volume = voxelfield_create("series", &size, 5, 0);
  std::mt19937 random(1);
  each_position(size, [&](const ef_vector& position) {
    const auto set = [&](const char* name, auto value) {
      memcpy(element_at(*field_of(volume, name), position), &value, sizeof value);
    };
    set("Norm", static_cast<uint16_t>(random() % (largest + 1)));
    set("Class", static_cast<uint8_t>(random()));
    set("Depth", static_cast<uint8_t>(random()));
  });
  return volume;
}

voxelfield* result_for(const voxelfield& source, int axis, int extent) {
  ef_vector size = source.size;
  size[axis] = extent;
  return voxelfield_create("result", &size, source.dimensions, 0);
}

int limited(double value) { return static_cast<int>(std::clamp(value, 0.0, 65535.0)); }

// The samples of the clip box, where k is the position in the result.
struct samples {
  std::vector<voxel> all;
  int k;

  voxel best(bool (*better)(int, int)) const {
    voxel found = all[0];
    for (const voxel& sample : all)
      if (better(sample.norm, found.norm)) found = sample;
    return found;
  }
  int64_t sum(int first, int end, int step = 1) const {
    int64_t total = 0;
    for (int i = first; i < std::min<int>(end, static_cast<int>(all.size())); i += step) total += all[i].norm;
    return total;
  }
  int mean(int first, int end, int step = 1) const {
    int count = 0;
    for (int i = first; i < std::min<int>(end, static_cast<int>(all.size())); i += step) ++count;
    return static_cast<int>((sum(first, end, step) + count / 2) / count);
  }
  // Beside the one at 1, which the modes for slices leave out.
  voxel other() const { return all[k < 1 ? k : k + 1]; }
};

struct collapse_case {
  int mode, a, b, p1, p2;  // a and b count from the beginning of the clip box
  std::function<voxel(const samples&)> plain;
};

voxel grey(int64_t value) { return {static_cast<int>(value), 0, 0}; }

const collapse_case collapse_cases[] = {
    {1, 0, 0, 0, 1, [](const samples& s) { return s.best([](int a, int b) { return a > b; }); }},
    {2, 0, 0, 0, 1, [](const samples& s) { return s.best([](int a, int b) { return a < b; }); }},
    {3, 0, 0, 0, 1, [](const samples& s) { return grey(s.mean(0, 99)); }},
    {4, 0, 0, 0, 1, [](const samples& s) { return grey(std::min<int64_t>(s.sum(0, 99), 65535)); }},
    {5, 0, 0, 0, 1,
     [](const samples& s) {
       return grey(s.best([](int a, int b) { return a > b; }).norm -
                   s.best([](int a, int b) { return a < b; }).norm);
     }},
    {6, 0, 2, 0, 1, [](const samples& s) { return grey(std::abs(s.all[0].norm - s.all[2].norm)); }},
    {7, 2, 0, 100, 1, [](const samples& s) { return grey(limited(s.all[2].norm + 100 - s.all[0].norm)); }},
    {8, 2, 1, 300, 1,
     [](const samples& s) {
       return grey(s.all[1].norm ? std::min(s.all[2].norm * int64_t{300} / s.all[1].norm, int64_t{65535})
                                 : 0);
     }},
    {8, 2, 1, -300, 1, [](const samples&) { return grey(0); }},
    {9, 2, 0, 0, 1, [](const samples& s) { return s.all[2]; }},
    {35, 0, 0, 0, 2, [](const samples& s) { return grey(s.mean(s.k, 99, 2)); }},
    {67, 0, 0, 0, 2, [](const samples& s) { return grey(s.mean(s.k * 2, s.k * 2 + 2)); }},
    {132, 1, 0, 0, 1, [](const samples& s) { return grey((s.all[1].norm + s.other().norm) % 65536); }},
    {133, 1, 0, 0, 1, [](const samples& s) { return s.other(); }},
    {134, 1, 0, 0, 1, [](const samples& s) { return grey(std::abs(s.all[1].norm - s.other().norm)); }},
    {135, 1, 0, -50, 1, [](const samples& s) { return grey(limited(s.other().norm - 50 - s.all[1].norm)); }},
    {136, 1, 0, 2, 1,
     [](const samples& s) {
       return grey(s.all[1].norm ? std::min(s.other().norm * 2 / s.all[1].norm, 65535) : 0);
     }},
    {137, 1, 1000, 20, 1,
     [](const samples& s) {
       const double one = s.other().norm, two = s.all[1].norm;
       return grey(one == 0 || two == 0 ? 0 : limited(20.5 + 1000 * std::log(one / two)));
     }},
};

}  // namespace

TEST_CASE("every way to collapse every axis") {
  const volume_world world;
  voxelfield* const source = random_series({{66, 4, 4, 4, 4, 1, 1, 1}}, 65535);
  for (const int largest : {65535, 3}) {
    if (largest == 3) {  // many equal samples, and zeros
      for (size_t plane = 0; plane < field_of(source, "Norm")->plane_count; ++plane)
        for (uint16_t& value : plane_elements<uint16_t>(*field_of(source, "Norm"), plane)) value %= 4;
    }
    const plain_volume before(source);
    for (int axis = 0; axis < 5; ++axis) {
      source->clip = {ef_vector_null, source->size};
      ++source->clip.min[axis];
      const int first = 1, extent = source->size[axis] - 1;
      for (const collapse_case& c : collapse_cases) {
        CAPTURE(axis);
        CAPTURE(c.mode);
        const auto modes = collapse_modes();
        const auto mode = std::ranges::find(modes, c.mode, &collapse_mode::number);
        const int remaining = collapsed_extent(*mode, *source, axis, c.p2);
        ef_vector end = source->size;
        end[axis] = remaining;
        std::vector<voxel> expected;
        each_position(end, [&](const ef_vector& position) {
          samples series{{}, position[axis]};
          ef_vector at = position;
          for (at[axis] = first; at[axis] < first + extent; ++at[axis]) series.all.push_back(before[at]);
          expected.push_back(c.plain(series));
        });
        with_workers([&] {
          voxelfield* const result = result_for(*source, axis, remaining);
          CHECK(voxel_grey_collapse(result, &ef_vector_null, &end, source, axis, c.mode, first + c.a,
                                    c.mode == 137 ? c.b : first + c.b, c.p1, c.p2, 1) == result->mult[7]);
          CHECK((plain_volume(result).voxels == expected));
          voxelfield_destroy(result);
        });
      }
    }
  }
}

TEST_CASE("sums of more samples than 32 bits hold") {
  const volume_world world;
  voxelfield* const source = make_volume("long", sizes(2, 1, 70000));
  std::ranges::fill(plane_elements<uint16_t>(*field_of(source, "Norm"), 0), uint16_t{65535});
  voxelfield* const result = result_for(*source, 2, 1);
  const ef_vector end = result->size;
  voxel_grey_collapse(result, &ef_vector_null, &end, source, 2, 3, 0, 0, 0, 1, 0);
  CHECK(voxel_at(result, ef_vector_null).norm == 65535);
}

TEST_CASE("what is left of a series lies where it lay") {
  const volume_world world;
  voxelfield* const source = make_volume("series", sizes(2, 2, 6, 3));
  source->scale[2] = 2;
  source->offset[2] = 10;
  source->metadata->hu_factor = 3;
  source->clip.min[2] = 1;
  voxel_make_matrix(source);
  for (int z = 0; z < 6; ++z) {
    ef_vector slice = ef_vector_all(-1);
    slice[2] = z;
    volume_metadata_set_var(source->metadata, "Slice", std::to_string(z).c_str(), &slice);
  }
  const ef_vector everywhere = ef_vector_all(-1);
  volume_metadata_set_var(source->metadata, "Patient", "Doe", &everywhere);
  const struct {
    int mode, a, p2, extent;
    double offset, scale;
    std::string slices;
  } cases[] = {
      {3, 0, 1, 1, 12, 2, "1"},         {9, 3, 1, 1, 16, 2, "3"},         {67, 0, 2, 3, 12, 4, "1 3 5"},
      {133, 2, 1, 4, 12, 2, "1 3 4 5"}, {133, 1, 1, 4, 14, 2, "2 3 4 5"}, {35, 0, 3, 3, 12, 2, "1 2 3"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.mode);
    voxelfield* const result = result_for(*source, 2, c.extent);
    const ef_vector end = result->size;
    voxel_grey_collapse(result, &ef_vector_null, &end, source, 2, c.mode, c.a, 0, 0, c.p2, 0);
    CHECK(result->offset[2] == c.offset);
    CHECK(result->scale[2] == c.scale);
    CHECK(result->metadata->hu_factor == 3);
    CHECK(std::string(metadata_text(result->metadata, "Patient")) == "Doe");
    std::string slices;
    for (int z = 0; z < c.extent; ++z) {
      ef_vector slice = ef_vector_all(-1);
      slice[2] = z;
      volume_metadata_value* value = nullptr;
      REQUIRE(volume_metadata_get_var_byname(result->metadata, "Slice", &slice, 0, 0, nullptr, &value) == 0);
      slices += (z > 0 ? " " : "") + std::string(value->text);
    }
    CHECK(slices == c.slices);
    voxelfield_destroy(result);
  }
}

TEST_CASE("results stand for what is computed of the numbers, not of how they are stored") {
  const volume_world world;
  voxelfield* const source = make_volume("series", sizes(1, 1, 1, 2));
  *field_of(source, "Norm")->plane<uint16_t>(0) = 900;
  *field_of(source, "Norm")->plane<uint16_t>(1) = 800;
  const grey_scale scale = {2, -1000};
  volume_set_scale(source, scale);
  const struct {
    int mode;
    double number;
  } cases[] = {{3, 700}, {4, 1400}, {5, 200}, {6, 200}, {7, 200}, {132, 1400}, {134, 200}, {8, 1}, {136, 0}};
  for (const auto& c : cases) {
    CAPTURE(c.mode);
    voxelfield* const result = result_for(*source, 3, 1);
    const ef_vector end = result->size;
    voxel_grey_collapse(result, &ef_vector_null, &end, source, 3, c.mode, 0, 1, c.mode == 7 ? 0 : 1, 0, 0);
    for (const bool joined : {false, true}) {
      if (joined) volume_follow_metadata(result);
      CHECK(volume_scale(*result).number(voxel_at(result, ef_vector_null).norm) == c.number);
    }
    voxelfield_destroy(result);
  }
}

TEST_CASE("one voxel of several") {
  const volume_world world;
  voxelfield* const source = random_series({{7, 5, 4, 3, 1, 1, 1, 1}}, 65535);
  source->scale[0] = 0.5;
  for (const int mode : {1, 2, 3, 4, 5}) {
    CAPTURE(mode);
    with_workers([&] {
      const ef_vector size = {{4, 2, 4, 3, 1, 1, 1, 1}};
      voxelfield* const result = voxelfield_create("small", &size, 5, 0);
      CHECK(voxel_grey_subsample(result, source, 2, 3, 1, mode) == result->mult[7]);
      int wrong = 0;
      each_position(size, [&](const ef_vector& position) {
        samples block{{}, 0};
        ef_vector at = position;
        for (at[1] = 3 * position[1]; at[1] < std::min(3 * position[1] + 3, 5); ++at[1])
          for (at[0] = 2 * position[0]; at[0] < std::min(2 * position[0] + 2, 7); ++at[0])
            block.all.push_back(voxel_at(source, at));
        voxel expected = collapse_cases[mode - 1].plain(block);
        expected.classes = block.all[0].classes;
        expected.depth = 0;
        wrong += voxel_at(result, position) != expected;
      });
      CHECK(wrong == 0);
      CHECK(result->scale[0] == 1);  // seven voxels and a half would be wrong
      voxelfield_destroy(result);
    });
  }
}

// ---- Tensors ----

namespace {

struct diffusion {
  double d[6];  // xx, yy, zz, xy, xz, yz
  double value(int i) const { return d[i]; }
};

// Two pictures without weight, then gradients along many directions.
std::vector<std::array<double, 6>> b_matrices() {
  std::vector<std::array<double, 6>> all(2);
  std::mt19937 random(3);
  std::normal_distribution<double> part;
  for (int i = 0; i < 20; ++i) {
    double g[3] = {part(random), part(random), part(random)};
    const double length = std::hypot(g[0], g[1], g[2]);
    for (double& each : g) each /= length;
    all.push_back({1000 * g[0] * g[0], 1000 * g[1] * g[1], 1000 * g[2] * g[2], 1000 * g[0] * g[1],
                   1000 * g[0] * g[2], 1000 * g[1] * g[2]});
  }
  return all;
}

voxelfield* diffusion_series(const std::vector<diffusion>& tensors) {
  const auto matrices = b_matrices();
  voxelfield* const source =
      make_volume("dti", sizes(static_cast<int>(tensors.size()), 1, 1, static_cast<int>(matrices.size())));
  for (size_t t = 0; t < matrices.size(); ++t) {
    const auto& b = matrices[t];
    ef_vector slice = ef_vector_all(-1);
    slice[3] = static_cast<int>(t);
    char text[256];
    snprintf(text, sizeof text, "%.9g\\%.9g\\%.9g\\%.9g\\%.9g\\%.9g", b[0], b[3], b[4], b[1], b[5], b[2]);
    volume_metadata_set_var(source->metadata, "Image/DTI_BTensor", text, &slice);
    for (size_t x = 0; x < tensors.size(); ++x) {
      const double* const d = tensors[x].d;
      const double exponent =
          b[0] * d[0] + b[1] * d[1] + b[2] * d[2] + 2 * (b[3] * d[3] + b[4] * d[4] + b[5] * d[5]);
      field_of(source, "Norm")->plane<uint16_t>(t)[x] =
          static_cast<uint16_t>(std::lround(60000 * std::exp(-exponent)));
    }
  }
  return source;
}

}  // namespace

TEST_CASE("colours are not mixed as if they were grey values") {
  const volume_world world;
  voxelfield* const source = make_volume("picture", sizes(4, 2, 3));
  source->type = VOL_RGB;
  voxelfield* const result = result_for(*source, 2, 1);
  const ef_vector end = result->size;
  const auto collapse = [&](int mode) {
    return voxel_grey_collapse(result, &ef_vector_null, &end, source, 2, mode, 0, 0, 0, 1, 0);
  };
  CHECK((collapse(1) == 0 && collapse(3) == 0));
  CHECK(collapse(9) == 4 * 2);  // takes whole voxels
  CHECK(voxel_grey_subsample(result, source, 1, 1, 3, 3) == 0);
}

TEST_CASE("maps of diffusion tensors") {
  const volume_world world;
  vec_init();
  // Round, along z, flat in x and y, along x and y together, and one that does not diffuse.
  const std::vector<diffusion> tensors = {{{7e-4, 7e-4, 7e-4, 0, 0, 0}},
                                          {{2e-4, 2e-4, 1.4e-3, 0, 0, 0}},
                                          {{1e-3, 1e-3, 1e-4, 0, 0, 0}},
                                          {{8e-4, 8e-4, 2e-4, 6e-4, 0, 0}},
                                          {{0, 0, 0, 0, 0, 0}}};
  const double anisotropy = std::sqrt(0.5 * (2 * 12 * 12) / (14 * 14 + 2 * 2 + 2 * 2));
  const struct {
    int map;
    std::vector<double> expected;  // -1: any
    double tolerance;
  } cases[] = {
      {TENSOR_ADC, {700, 600, 700, 600, 0}, 1},
      {TENSOR_FA, {0, 65535 * anisotropy, -1, 65535 * anisotropy, 0}, 40},
      {TENSOR_CL, {0, 65535 * 12 / 18.0, 0, 65535 * 12 / 18.0, 0}, 60},
      {TENSOR_CP, {0, 0, 65535 * 18 / 21.0, 0, 0}, 60},
      {TENSOR_CS, {65535, 65535 * 6 / 18.0, 65535 * 3 / 21.0, 65535 * 6 / 18.0, 0}, 60},
  };
  voxelfield* const source = diffusion_series(tensors);
  source->metadata->hu_factor = 3;
  source->metadata->gwindow_max = 900;
  volume_metadata_set_var(source->metadata, "Dicom/(0028,1051)WindowWidth", "900", nullptr);
  with_workers([&] {
    for (const auto& c : cases) {
      CAPTURE(c.map);
      voxelfield* const result = result_for(*source, 3, 1);
      const ef_vector end = result->size;
      CHECK(voxel_grey_collapse_dti(result, &ef_vector_null, &end, source, 3, c.map) == 5);
      const volume_metadata& told = *result->metadata;  // another quantity needs greys of its own
      CHECK((told.hu_factor == 0 && told.gwindow_max == 0));
      CHECK(*metadata_text(&told, "Dicom/(0028,1051)*") == 0);
      for (int x = 0; x < 5; ++x) {
        CAPTURE(x);
        if (c.expected[x] >= 0)
          CHECK(std::abs(field_of(result, "Norm")->plane<uint16_t>()[x] - c.expected[x]) <= c.tolerance);
      }
      voxelfield_destroy(result);
    }
  });

  voxelfield* const result = result_for(*source, 3, 1);
  const ef_vector end = result->size;
  voxel_grey_collapse_dti(result, &ef_vector_null, &end, source, 3, TENSOR_MAXEV_FA);
  const auto code = [](double x, double y, double z) {
    const double v[] = {x, y, z};
    int index;
    double length;
    vectopolarindex(v, &index, &length);
    return index;
  };
  const int along_z = voxel_at(result, {{1}}).norm;
  CHECK(along_z / 360 >= code(0, 0, 1) / 360 - 1);  // any azimuth
  const int across = voxel_at(result, {{3}}).norm;
  CHECK(std::min(std::abs(across - code(1, 1, 0)), std::abs(across - code(-1, -1, 0))) <= 361);
  CHECK(std::abs(voxel_at(result, {{1}}).classes - 255 * anisotropy) <= 1);
  CHECK(voxel_at(result, {{0}}).classes == 0);
}

TEST_CASE("series that tell no tensor") {
  const volume_world world;
  voxelfield* const source = diffusion_series({{{7e-4, 7e-4, 7e-4, 0, 0, 0}}});
  CHECK(tensor_problem(*source, 3).empty());
  source->clip.max[3] = 8;
  CHECK(tensor_problem(*source, 3).empty());
  source->clip.max[3] = 7;
  CHECK(tensor_problem(*source, 3) == "Not enough gradients found - 6 required 5 found.");
  source->clip = {{{0, 0, 0, 2}}, source->size};
  CHECK(tensor_problem(*source, 3) == "No B0 images found.");
  source->clip.max[3] = 7;
  CHECK(tensor_problem(*source, 3) == "Too few images along the axis.");
  voxelfield* const result = result_for(*source, 3, 1);
  const ef_vector end = result->size;
  CHECK(voxel_grey_collapse_dti(result, &ef_vector_null, &end, source, 3, TENSOR_FA) == 0);
}

// ---- Linear models ----

namespace {

// Least squares by the normal equations, for a constant and two regressors.
struct plain_model {
  double beta[3], error[3], residual;

  plain_model(const std::vector<std::array<double, 3>>& x, const std::vector<double>& y) {
    double a[3][7] = {};  // the matrix, the right side, and the inverse as it grows
    for (size_t n = 0; n < x.size(); ++n) {
      for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) a[i][j] += x[n][i] * x[n][j];
        a[i][3] += x[n][i] * y[n];
      }
    }
    for (int i = 0; i < 3; ++i) a[i][4 + i] = 1;
    for (int i = 0; i < 3; ++i) {
      const double pivot = a[i][i];
      for (double& each : a[i]) each /= pivot;
      for (int j = 0; j < 3; ++j) {
        const double factor = a[j][i];
        for (int k = 0; k < 7 && j != i; ++k) a[j][k] -= factor * a[i][k];
      }
    }
    double sum = 0;
    for (size_t n = 0; n < x.size(); ++n)
      sum += std::pow(y[n] - a[0][3] * x[n][0] - a[1][3] * x[n][1] - a[2][3] * x[n][2], 2);
    residual = std::sqrt(sum);
    for (int i = 0; i < 3; ++i) {
      beta[i] = a[i][3];
      error[i] = std::sqrt(sum / static_cast<double>(x.size() - 3) * a[i][4 + i]);
    }
  }
};

}  // namespace

TEST_CASE("linear models of series") {
  const volume_world world;
  constexpr int length = 12;
  const field_ptr design(
      extrafield_alloc_dim("design", EF_F64, 2, 2, std::array<int32_t, 2>{3, length}.data()));
  std::vector<std::array<double, 3>> x(length);
  std::mt19937 random(5);
  for (int n = 0; n < length; ++n) {  // the two regressors have much in common
    const double first = n, second = n + random() % 30 / 10.0;
    x[n] = {1, first, second};
    std::copy_n(x[n].data(), 3, &design->plane<double>()[3 * size_t(n)]);
  }
  double mean[3] = {};
  for (const auto& row : x)
    for (int i = 1; i < 3; ++i) mean[i] += row[i] / length;
  for (auto& row : x)
    for (int i = 1; i < 3; ++i) row[i] -= mean[i];

  voxelfield* const source = random_series({{37, 4, 3, length + 1, 1, 1, 1, 1}}, 500);
  source->clip.min[3] = 1;
  const auto compare = [&](const grey_scale& scale) {
    CAPTURE(scale.slope);
    source->metadata->hu_factor = scale.slope;
    source->metadata->hu_offset = scale.intercept;
    for (const int map : {1, 2, 4, 8}) {
      for (const int column : {1, 2}) {
        CAPTURE(map);
        CAPTURE(column);
        voxelfield* const result = result_for(*source, 3, 1);
        const ef_vector end = result->size;
        CHECK(voxel_grey_collapse_glm(result, &ef_vector_null, &end, source, 3, design.get(), column, map) ==
              result->mult[7]);
        double largest = 0;
        each_position(result->size, [&](const ef_vector& position) {
          std::vector<double> y;
          ef_vector at = position;
          for (at[3] = 1; at[3] <= length; ++at[3]) {
            const int grey = voxel_at(source, at).norm;
            y.push_back(scale.slope != 0 ? scale.number(grey) : grey);
          }
          const plain_model plain(x, y);
          const double expected = map == 1   ? plain.beta[column] / plain.error[column]
                                  : map == 2 ? plain.beta[column]
                                  : map == 4 ? plain.error[column]
                                             : plain.residual;
          const double found =
              voxel_at(result, position).norm * result->metadata->hu_factor + result->metadata->hu_offset;
          const bool cut = std::abs(expected) > 327 && (scale.slope == 0 || map == 1);
          if (!cut) largest = std::max(largest, std::abs(found - expected));
        });
        CHECK(largest <= 1.01 * result->metadata->hu_factor);
        voxelfield_destroy(result);
      }
    }
  };
  with_workers([&] {
    compare({0.0625, -20});
    compare({-40, 300});
    compare({0, 0});  // none
  });

  voxelfield* const result = result_for(*source, 3, 1);
  const ef_vector end = result->size;
  const auto collapse = [&](int column, int map) {
    return voxel_grey_collapse_glm(result, &ef_vector_null, &end, source, 3, design.get(), column, map);
  };
  collapse(0, LINEAR_T);  // a constant column has no t value
  CHECK(voxel_at(result, ef_vector_null).norm == 32768);
  CHECK(collapse(3, LINEAR_T) == -1);
  source->clip.min[3] = 0;
  CHECK(collapse(1, LINEAR_T) == -1);  // no dimension of that length
}

TEST_CASE("a line through a series") {
  const volume_world world;
  voxelfield* const source = make_volume("line", sizes(3, 1, 1, 10));
  const field_ptr design(
      extrafield_alloc_dim("design", EF_U8, 3, 3, std::array<int32_t, 3>{1, 2, 10}.data()));
  for (int n = 0; n < 10; ++n) {
    design->plane<uint8_t>()[2 * size_t(n)] = 1;
    design->plane<uint8_t>()[2 * size_t(n) + 1] = static_cast<uint8_t>(n);
    for (int x = 0; x < 3; ++x)
      field_of(source, "Norm")->plane<uint16_t>(n)[x] = static_cast<uint16_t>(x == 0   ? 5 + 2 * n
                                                                              : x == 1 ? 400 * n
                                                                                       : 4000 - 400 * n);
  }
  const struct {
    int map;
    std::array<int, 3> expected;
  } cases[] = {
      {LINEAR_COEFFICIENT, {32968, 65535, 0}}, {LINEAR_T, {65535, 65535, 0}}, {LINEAR_RESIDUAL, {0, 0, 0}}};
  for (const auto& c : cases) {
    CAPTURE(c.map);
    voxelfield* const result = result_for(*source, 3, 1);
    const ef_vector end = result->size;
    voxel_grey_collapse_glm(result, &ef_vector_null, &end, source, 3, design.get(), 1, c.map);
    for (int x = 0; x < 3; ++x) CHECK(voxel_at(result, {{x}}).norm == c.expected[x]);
  }

  // Without a constant column the mean has to be 0: in the source's unit, as that of the first voxel is.
  for (int n = 0; n < 10; ++n) design->plane<uint8_t>()[2 * size_t(n)] = 0;
  source->metadata->hu_factor = 1;
  source->metadata->hu_offset = -14;
  voxelfield* const result = result_for(*source, 3, 1);
  const ef_vector end = result->size;
  voxel_grey_collapse_glm(result, &ef_vector_null, &end, source, 3, design.get(), 1, LINEAR_RESIDUAL);
  CHECK(voxel_at(result, ef_vector_null).norm == 0);
  CHECK(voxel_at(result, {{2}}).norm > 0);
}
