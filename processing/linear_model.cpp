#include "processing/linear_model.h"

#include <algorithm>
#include <cmath>
#include <eigen3/Eigen/SVD>
#include <optional>
#include <vector>

#include "processing/series.h"
#include "processing/series_fit.h"
#include "volume/elements.h"

namespace {

double element_of(const extrafield& field, const ef_vector& position) {
  size_t element = 0, plane = 0;
  for (int i = 0; i < field.dimensions; ++i) {
    element += i < field.plane_dimensions ? position[i] * field.plane_mult[i] : 0;
    plane += i < field.plane_dimensions ? 0 : position[i] * field.outer_mult[i];
  }
  return static_cast<double>(extrafield_getval_linear_double(&field, element, plane));
}

// The design as a matrix: a row for each sample. Nothing when no dimensions fit.
std::optional<Eigen::MatrixXd> read_design(const extrafield& field, int samples) {
  int rows = -1, columns = -1;
  for (int i = field.dimensions; i-- > 0;) {
    if (field.size[i] == samples) rows = i;
    if (field.size[i] >= 2 && field.size[i] < samples) columns = i;
  }
  if (rows < 0 || columns < 0) return {};
  Eigen::MatrixXd design(samples, field.size[columns]);
  for (Eigen::Index n = 0; n < design.rows(); ++n) {
    for (Eigen::Index p = 0; p < design.cols(); ++p) {
      ef_vector position;
      position[rows] = static_cast<int>(n);
      position[columns] = static_cast<int>(p);
      design(n, p) = element_of(field, position);
    }
  }
  return design;
}

// What a map needs of each series: its sums with the columns of `weights`.
struct linear_fit {
  Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor> weights;
  int directions;  // the first columns are an orthonormal basis of the model, the last one the coefficient
  double error_factor;  // from the root of the residual to the coefficient's error

  linear_fit(Eigen::MatrixXd design, int column) {
    bool constant = false;
    for (Eigen::Index p = 0; p < design.cols(); ++p) {
      const double mean = design.col(p).mean();
      const Eigen::VectorXd centred = design.col(p).array() - mean;
      const bool varies = centred.squaredNorm() >= 0.00001;
      if (varies)
        design.col(p) = centred;
      else
        design.col(p).setConstant(mean);
      if (p == column) constant = !varies;
    }
    Eigen::JacobiSVD<Eigen::MatrixXd> svd(design, Eigen::ComputeThinU | Eigen::ComputeThinV);
    svd.setThreshold(1e-11);
    const Eigen::Index rank = svd.rank();
    const Eigen::VectorXd inverse = svd.singularValues().head(rank).cwiseInverse();
    const Eigen::VectorXd coefficient =
        svd.matrixU().leftCols(rank) * inverse.cwiseProduct(svd.matrixV().row(column).head(rank).transpose());
    weights.resize(design.rows(), rank + 1);
    weights << svd.matrixU().leftCols(rank), coefficient;
    directions = static_cast<int>(rank);
    const auto freedom = static_cast<double>(design.rows() - design.cols());
    error_factor = constant ? HUGE_VAL : coefficient.norm() / std::sqrt(freedom);
  }
};

struct grey_code {
  int map;
  const char* unit;
  double offset;
};
const grey_code codes[] = {{LINEAR_T, "t-Value", -327.68},
                           {LINEAR_COEFFICIENT, "beta", -327.68},
                           {LINEAR_ERROR, "s(beta)", 0},
                           {LINEAR_RESIDUAL, "s(res)", 0}};

uint16_t stored(double value) { return static_cast<uint16_t>(std::clamp(value, 0.5, 65535.5)); }

void write_map(int map, const linear_fit& fit, const double* sums, const double* squares, int count,
               uint16_t* to) {
  for (int x = 0; x < count; ++x) {
    const double beta = sums[fit.directions * count + x];
    if (map == LINEAR_COEFFICIENT) {
      to[x] = stored(100 * beta + 32768.5);
      continue;
    }
    double left = squares[x];
    for (int i = 0; i < fit.directions; ++i) left -= sums[i * count + x] * sums[i * count + x];
    const double residual = std::sqrt(std::max(left, 0.0));
    if (map == LINEAR_RESIDUAL) {
      to[x] = stored(100 * residual);
      continue;
    }
    const double error = std::isinf(fit.error_factor) ? HUGE_VAL : residual * fit.error_factor;
    to[x] = stored(map == LINEAR_ERROR ? 100 * error : 100 * beta / std::max(error, 0.0001) + 32768.5);
  }
}

}  // namespace

int64_t voxel_grey_collapse_glm(voxelfield* out, const ef_vector* from, const ef_vector* to,
                                voxelfield* source, int axis, const extrafield* design, int column, int map) {
  const int first = source->clip.min[axis], samples = std::max(source->clip.max[axis] - first, 1);
  const std::optional<Eigen::MatrixXd> matrix = read_design(*design, samples);
  if (!matrix || column < 0 || column >= matrix->cols()) return -1;
  const auto* const code = std::ranges::find(codes, map, &grey_code::map);
  if (code == std::end(codes)) return 0;

  const linear_fit fit(*matrix, column);
  const int columns = fit.directions + 1;
  const auto kernel = [&](const series_strip& strip) {
    std::vector<const uint16_t*> rows(samples);
    for (int n = 0; n < samples; ++n) rows[n] = strip.samples[first + n].norm;
    std::vector<double> sums(static_cast<size_t>(columns) * strip.count), squares(strip.count);
    series_fit::products(rows, fit.weights.data(), columns, strip.count, sums.data(), squares.data());
    write_map(map, fit, sums.data(), squares.data(), strip.count, strip.results[0].norm);
  };
  const int64_t count =
      each_series({"VOL_COLLAPSE_GLM", source, out, axis, from, to, series_fit::strip}, kernel);
  if (count == 0) return 0;
  describe_result(out, *source, axis, {.first = first});
  volume_metadata& meta = *out->metadata;
  meta.hu_factor = 0.01;
  meta.hu_offset = code->offset;
  snprintf(meta.hu_unit, sizeof meta.hu_unit, "%s", code->unit);
  return count;
}
