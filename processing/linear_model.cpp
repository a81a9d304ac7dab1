#include "processing/linear_model.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <numeric>
#include <vector>

#include "core/grey_scale.h"
#include "core/singular_values.h"
#include "processing/series.h"
#include "processing/series_fit.h"
#include "volume/placement.h"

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

// What a map needs of each series: its sums with the columns of `weights`. The first columns are an
// orthonormal basis of the model, then comes the coefficient, and at last a 1 for each sample.
struct linear_fit {
  std::vector<double> weights;  // a row for each sample
  std::vector<double> totals;   // of each column
  int directions;               // how many columns the basis has
  double error_factor;          // from the root of the residual to the coefficient's error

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
      weights.insert(weights.end(), {coefficient, 1});
      squares += coefficient * coefficient;
    }
    directions = static_cast<int>(rank);
    totals.resize(rank + 2);
    for (size_t i = 0; i < weights.size(); ++i) totals[i % totals.size()] += weights[i];
    const auto freedom = static_cast<double>(samples - design.size());
    error_factor = constant ? HUGE_VAL : std::sqrt(squares / freedom);
  }
};

// The numbers of a map for series side by side, in the unit of the source.
struct map_row {
  uint16_t* greys;  // where they go
  std::vector<double> numbers;
};

std::vector<double> map_numbers(int map, const linear_fit& fit, const grey_scale& scale,
                                const std::vector<const uint16_t*>& samples, int count) {
  const int columns = static_cast<int>(fit.totals.size());
  std::vector<double> sums(static_cast<size_t>(columns) * count), squares(count), numbers(count);
  series_fit::products(samples, fit.weights.data(), columns, count, sums.data(), squares.data());

  const double zero = -scale.intercept / scale.slope;  // the grey value that stands for 0
  const double step = std::abs(scale.slope);
  for (int x = 0; x < count; ++x) {
    const auto sum = [&](int column) { return sums[column * count + x] - zero * fit.totals[column]; };
    const double beta = scale.slope * sum(fit.directions);
    double left = squares[x] - zero * (sums[(columns - 1) * count + x] + sum(columns - 1));
    for (int i = 0; i < fit.directions; ++i) left -= sum(i) * sum(i);
    const double residual = step * std::sqrt(std::max(left, 0.0));
    const double error = std::isinf(fit.error_factor) ? HUGE_VAL : residual * fit.error_factor;
    numbers[x] = map == LINEAR_T             ? beta / std::max(error, 0.0001 * step)
                 : map == LINEAR_COEFFICIENT ? beta
                 : map == LINEAR_ERROR       ? error
                                             : residual;
  }
  return numbers;
}

struct map_kind {
  int map;
  const char* unit;
  int zero;         // the grey value of 0
  double rounding;  // added before the fraction is cut off
};
const map_kind kinds[] = {{LINEAR_T, "t-Value", 32768, 0.5},
                          {LINEAR_COEFFICIENT, "beta", 32768, 0.5},
                          {LINEAR_ERROR, "s(beta)", 0, 0},
                          {LINEAR_RESIDUAL, "s(res)", 0, 0}};

// How many grey values make up a unit, so that the largest number fits.
double steps_for(const std::vector<map_row>& rows, int zero) {
  double largest = 0;
  for (const map_row& row : rows) {
    for (const double number : row.numbers)
      if (std::isfinite(number)) largest = std::max(largest, std::abs(number));
  }
  return largest > 0 ? (largest_scaled_grey - zero) / largest : 1;
}

}  // namespace

int64_t voxel_grey_collapse_glm(voxelfield* out, const ef_vector* from, const ef_vector* to,
                                voxelfield* source, int axis, const extrafield* design, int column, int map) {
  const int first = source->clip.min[axis], samples = std::max(source->clip.max[axis] - first, 1);
  const design_columns columns_given = read_design(*design, samples);
  if (column < 0 || column >= static_cast<int>(columns_given.size())) return -1;
  const auto* const kind = std::ranges::find(kinds, map, &map_kind::map);
  if (kind == std::end(kinds)) return 0;

  const linear_fit fit(columns_given, column);
  const bool scaled = voxel_hasHU(source);
  const grey_scale scale =
      scaled ? grey_scale{source->metadata->hu_factor, source->metadata->hu_offset} : grey_scale();
  const auto store = [&](const map_row& row, double steps) {
    std::ranges::transform(row.numbers, row.greys, [&](double number) {
      return static_cast<uint16_t>(std::clamp(steps * number + kind->zero + kind->rounding, 0.5, 65535.5));
    });
  };
  const bool hundredths = !scaled || map == LINEAR_T;
  std::vector<map_row> rows;  // kept until the largest number is known, unless they are hundredths
  std::mutex rows_lock;
  const auto kernel = [&](const series_strip& strip) {
    std::vector<const uint16_t*> greys(samples);
    for (int n = 0; n < samples; ++n) greys[n] = strip.samples[first + n].norm;
    map_row row = {strip.results[0].norm, map_numbers(map, fit, scale, greys, strip.count)};
    if (hundredths) return store(row, 100);
    const std::lock_guard lock(rows_lock);
    rows.push_back(std::move(row));
  };
  const int64_t count =
      each_series({"VOL_COLLAPSE_GLM", source, out, axis, from, to, series_fit::strip}, kernel);
  if (count == 0) return 0;

  const double steps = hundredths ? 100 : steps_for(rows, kind->zero);
  for (const map_row& row : rows) store(row, steps);
  describe_result(out, *source, axis, {.first = first});
  volume_metadata& meta = *out->metadata;
  forget_greys(&meta);
  meta.hu_factor = 1 / steps;
  meta.hu_offset = -kind->zero / steps;
  snprintf(meta.hu_unit, sizeof meta.hu_unit, "%s", kind->unit);
  volume_metadata_set_var(&meta, "Dicom/(0028,1054)RescaleType", kind->unit, nullptr);  // for files
  return count;
}
