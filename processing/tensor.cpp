#include "processing/tensor.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <eigen3/Eigen/Eigenvalues>
#include <vector>

#include "core/log.h"
#include "core/singular_values.h"
#include "processing/series.h"
#include "processing/series_fit.h"
#include "volume/placement.h"

namespace {

using b_matrix = std::array<double, 6>;  // xx, yy, zz, xy, xz, yz

bool read_b_matrix(const voxelfield& source, int axis, int position, b_matrix* b) {
  ef_vector slice = ef_vector_all(-1);
  slice[axis] = position;
  volume_metadata_value* value = nullptr;
  if (volume_metadata_get_var_byname(source.metadata, "Image/DTI_BTensor", &slice, 0, 0, nullptr, &value) !=
      0)
    return false;
  b_matrix& m = *b;
  return value->text &&
         sscanf(value->text, "%lf\\%lf\\%lf\\%lf\\%lf\\%lf", &m[0], &m[3], &m[4], &m[1], &m[5], &m[2]) == 6;
}

// The pictures without and with diffusion weight, by their positions.
struct weighted_series {
  std::vector<int> unweighted, gradients;
  std::vector<b_matrix> weights;  // of the gradients

  weighted_series(const voxelfield& source, int axis) {
    for (int i = source.clip.min[axis]; i < source.clip.max[axis]; ++i) {
      b_matrix b;
      if (!read_b_matrix(source, axis, i, &b)) continue;
      if (std::ranges::all_of(b, [](double part) { return std::abs(part) < 1e-7; })) {
        unweighted.push_back(i);
      } else {
        gradients.push_back(i);
        weights.push_back(b);
      }
    }
  }

  // Six numbers for each gradient: what its attenuation adds to the tensor.
  std::vector<float> inverse() const {
    const size_t count = weights.size();
    std::vector<double> design(6 * count);
    for (size_t i = 0; i < count; ++i) {
      for (size_t part = 0; part < 6; ++part)
        design[part * count + i] = weights[i][part] * (part < 3 ? 1 : 2);
    }
    const singular_values parts = decompose(static_cast<int>(count), 6, design.data());
    std::vector<float> numbers(6 * count);
    for (size_t i = 0; i < count; ++i) {
      for (size_t part = 0; part < 6; ++part) {
        double sum = 0;
        for (size_t k = 0; k < parts.values.size(); ++k)
          sum += parts.left_vector(k)[i] * parts.right_vector(k)[part] / parts.values[k];
        numbers[6 * i + part] = static_cast<float>(sum);
      }
    }
    return numbers;
  }
};

struct tensor {
  double xx, yy, zz, xy, xz, yz;

  double trace() const { return xx + yy + zz; }
  bool all_positive() const {  // the eigenvalues
    const double minor = xx * yy - xy * xy;
    return xx > 0 && minor > 0 && zz * minor - yz * (xx * yz - xy * xz) + xz * (xy * yz - yy * xz) > 0;
  }
  // The same as from the differences of the eigenvalues.
  double anisotropy() const {
    const double mean = trace() / 3, mixed = 2 * (xy * xy + xz * xz + yz * yz);
    const double a = xx - mean, b = yy - mean, c = zz - mean;
    return std::sqrt(1.5 * (a * a + b * b + c * c + mixed) / (xx * xx + yy * yy + zz * zz + mixed));
  }
};

uint16_t rounded(double value) { return static_cast<uint16_t>(std::min(value + 0.5, 65535.0)); }

struct eigen_system {
  Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver;

  explicit eigen_system(const tensor& d) {
    Eigen::Matrix3d matrix;
    matrix << d.xx, d.xy, d.xz, d.xy, d.yy, d.yz, d.xz, d.yz, d.zz;
    solver.computeDirect(matrix);
  }
  double value(int i) const { return solver.eigenvalues()[i]; }  // the smallest first
  // Of the largest value. Its sign means nothing: the last part that is not 0 is positive.
  std::array<double, 3> main_direction() const {
    const Eigen::Vector3d v = solver.eigenvectors().col(2);
    const double sign = v[2] != 0 ? v[2] : v[1] != 0 ? v[1] : v[0];
    const double factor = sign < 0 ? -1 : 1;
    return {factor * v[0], factor * v[1], factor * v[2]};
  }
};

uint16_t direction_code(const tensor& d) {
  std::array<double, 3> direction = {};
  if (d.trace() != 0 || d.xx != 0 || d.xy != 0 || d.xz != 0 || d.yz != 0)
    direction = eigen_system(d).main_direction();
  int code = 0;
  double length = 0;
  vectopolarindex(direction.data(), &code, &length);
  return static_cast<uint16_t>(code);
}

// Writes what a map shows of each tensor.
template <class Value>
void write(const float* sums, int count, uint16_t* norm, Value value) {
  for (int i = 0; i < count; ++i) {
    const auto part = [&](int row) { return static_cast<double>(sums[row * count + i]); };
    norm[i] = value(tensor{part(0), part(1), part(2), part(3), part(4), part(5)}, i);
  }
}

void write_map(int map, const float* sums, int count, const series_row& to) {
  const auto shape = [&](auto measure) {
    write(sums, count, to.norm, [&](const tensor& d, int) {
      return d.all_positive() ? rounded(65535 * measure(eigen_system(d)) / d.trace()) : uint16_t{0};
    });
  };
  switch (map) {
    case TENSOR_ADC:
      return write(sums, count, to.norm, [](const tensor& d, int) {
        return d.all_positive() ? rounded(d.trace() * 1e6 / 3) : uint16_t{0};
      });
    case TENSOR_FA:
      return write(sums, count, to.norm, [](const tensor& d, int) {
        return d.all_positive() ? rounded(d.anisotropy() * 65535) : uint16_t{0};
      });
    case TENSOR_MAXEV_FA:
      return write(sums, count, to.norm, [&](const tensor& d, int i) {
        if (to.classes)
          to.classes[i] = d.all_positive() ? static_cast<uint8_t>(rounded(d.anisotropy() * 255)) : uint8_t{0};
        return direction_code(d);
      });
    case TENSOR_CL:
      return shape([](const eigen_system& e) { return e.value(2) - e.value(1); });
    case TENSOR_CP:
      return shape([](const eigen_system& e) { return 2 * (e.value(1) - e.value(0)); });
    case TENSOR_CS:
      return shape([](const eigen_system& e) { return 3 * e.value(0); });
    default:
      return write(sums, count, to.norm, [](const tensor& d, int) {
        return static_cast<uint16_t>(static_cast<int64_t>(eigen_system(d).value(2)));
      });
  }
}

std::vector<const uint16_t*> samples_at(const series_strip& strip, const std::vector<int>& positions) {
  std::vector<const uint16_t*> rows(positions.size());
  std::ranges::transform(positions, rows.begin(), [&](int i) { return strip.samples[i].norm; });
  return rows;
}

}  // namespace

std::string tensor_problem(const voxelfield& source, int axis) {
  if (source.clip.max[axis] - source.clip.min[axis] <= 5) return "Too few images along the axis.";
  const weighted_series series(source, axis);
  if (series.unweighted.empty()) return "No B0 images found.";
  if (series.gradients.size() < 6) {
    return "Not enough gradients found - 6 required " + std::to_string(series.gradients.size()) + " found.";
  }
  return {};
}

int64_t voxel_grey_collapse_dti(voxelfield* out, const ef_vector* from, const ef_vector* to,
                                voxelfield* source, int axis, int map) {
  if (const std::string problem = tensor_problem(*source, axis); !problem.empty()) {
    debug_printf(LOG_SYS_MACROS, LOG_SEV_ERROR, "%s\n", problem.c_str());
    return 0;
  }
  const weighted_series series(*source, axis);
  const std::vector<float> inverse = series.inverse();
  const auto kernel = [&](const series_strip& strip) {
    std::vector<float> mean(strip.count), sums(6 * static_cast<size_t>(strip.count));
    for (const int i : series.unweighted)
      for (int x = 0; x < strip.count; ++x) mean[x] += strip.samples[i].norm[x];
    for (float& s0 : mean) s0 /= static_cast<float>(series.unweighted.size());
    series_fit::tensors(samples_at(strip, series.gradients), inverse.data(), mean.data(), strip.count,
                        sums.data());
    write_map(map, sums.data(), strip.count, strip.results[0]);
  };
  const int64_t count =
      each_series({"VOL_COLLAPSE_DTI", source, out, axis, from, to, series_fit::strip}, kernel);
  if (count == 0) return 0;
  describe_result(out, *source, axis, {.first = source->clip.min[axis]});
  forget_greys(out->metadata);
  return count;
}
