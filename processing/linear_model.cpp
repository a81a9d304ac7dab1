#include "processing/linear_model.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "core/singular_values.h"
#include "processing/series.h"
#include "processing/series_fit.h"

namespace {

double element_of(const extrafield& field, const ef_vector& position) {
  size_t element = 0, plane = 0;
  for (int i = 0; i < field.dimensions; ++i) {
    element += i < field.plane_dimensions ? position[i] * field.plane_mult[i] : 0;
    plane += i < field.plane_dimensions ? 0 : position[i] * field.outer_mult[i];
  }
  return static_cast<double>(extrafield_getval_linear_double(&field, element, plane));
}

// The columns of a design, with a number for each sample. None when no dimensions fit.
using design_columns = std::vector<std::vector<double>>;
design_columns read_design(const extrafield& field, int samples) {
  int rows = -1, columns = -1;
  for (int i = field.dimensions; i-- > 0;) {
    if (field.size[i] == samples) rows = i;
    if (field.size[i] >= 2 && field.size[i] < samples) columns = i;
  }
  if (rows < 0 || columns < 0) return {};
  design_columns design(field.size[columns], std::vector<double>(samples));
  for (int p = 0; p < field.size[columns]; ++p) {
    for (int n = 0; n < samples; ++n) {
      ef_vector position;
      position[rows] = n;
      position[columns] = p;
      design[p][n] = element_of(field, position);
    }
  }
  return design;
}

// What a map needs of each series: its sums with the columns of `weights`.
struct linear_fit {
  std::vector<double> weights;  // a row for each sample
  int directions;  // the first columns are an orthonormal basis of the model, the last one the coefficient
  double error_factor;  // from the root of the residual to the coefficient's error

  linear_fit(const design_columns& design, int column) {
    const size_t samples = design.front().size();
    std::vector<double> centred;
    bool constant = false;
    for (size_t p = 0; p < design.size(); ++p) {
      const std::vector<double>& given = design[p];
      const double mean = std::accumulate(given.begin(), given.end(), 0.0) / static_cast<double>(samples);
      double squares = 0;
      for (const double number : given) squares += (number - mean) * (number - mean);
      const bool varies = squares >= 0.00001;
      for (const double number : given) centred.push_back(varies ? number - mean : mean);
      if (static_cast<int>(p) == column) constant = !varies;
    }
    const singular_values parts =
        decompose(static_cast<int>(samples), static_cast<int>(design.size()), centred.data());
    const size_t rank = parts.values.size();
    double squares = 0;
    for (size_t n = 0; n < samples; ++n) {
      double coefficient = 0;
      for (size_t i = 0; i < rank; ++i) {
        weights.push_back(parts.left_vector(i)[n]);
        coefficient += weights.back() * parts.right_vector(i)[column] / parts.values[i];
      }
      weights.push_back(coefficient);
      squares += coefficient * coefficient;
    }
    directions = static_cast<int>(rank);
    const auto freedom = static_cast<double>(samples - design.size());
    error_factor = constant ? HUGE_VAL : std::sqrt(squares / freedom);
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
  const design_columns columns_given = read_design(*design, samples);
  if (column < 0 || column >= static_cast<int>(columns_given.size())) return -1;
  const auto* const code = std::ranges::find(codes, map, &grey_code::map);
  if (code == std::end(codes)) return 0;

  const linear_fit fit(columns_given, column);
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
  forget_greys(&meta);
  meta.hu_factor = 0.01;
  meta.hu_offset = code->offset;
  snprintf(meta.hu_unit, sizeof meta.hu_unit, "%s", code->unit);
  return count;
}
