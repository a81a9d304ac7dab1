#include "processing/collapse.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "core/grey_scale.h"
#include "core/waitbar.h"
#include "processing/series.h"
#include "processing/series_fit.h"
#include "volume/placement.h"
#include "volume/reshape.h"
#include "volume/voxels.h"

namespace {

enum mode_number {
  MAX = 1,
  MIN,
  AVG,
  SUM,
  DYN,
  ABSDIFF,
  DIFF,
  DIV,
  SELECT,
  STRIDE_AVG = 35,
  SLAB_AVG = 67,
  SLICE_ADD = 132,
  REMOVE,
  SLICE_ABSDIFF,
  SLICE_DIFF,
  SLICE_DIV,
  SLICE_DIVLOG,
};

constexpr collapse_argument first_sample = {"x1", collapse_argument::position, 'a'};
constexpr collapse_argument second_sample = {"x2", collapse_argument::position, 'b'};
constexpr collapse_argument left_out = {"x", collapse_argument::position, 'a'};
constexpr collapse_argument offset = {"offset", collapse_argument::number, '1'};
constexpr collapse_argument scale = {"scale", collapse_argument::number, '1'};

const collapse_mode modes[] = {
    {MAX, "MAX", collapse_extent::one, {}},
    {MIN, "MIN", collapse_extent::one, {}},
    {AVG, "AVG", collapse_extent::one, {}},
    {SUM, "SUM", collapse_extent::one, {}},
    {DYN, "DYN", collapse_extent::one, {}},
    {ABSDIFF, "ABSDIFF", collapse_extent::one, {first_sample, second_sample}},
    {DIFF, "DIFF", collapse_extent::one, {first_sample, second_sample, offset}},
    {DIV, "DIV", collapse_extent::one, {first_sample, second_sample, scale}},
    {SELECT, "SELECT", collapse_extent::one, {first_sample}},
    {STRIDE_AVG, "StrideAVG", collapse_extent::as_given, {{"stride", collapse_argument::count, '2'}}},
    {SLAB_AVG, "SlabAVG", collapse_extent::slabs, {{"slab", collapse_argument::count, '2'}}},
    {SLICE_ADD, "SliceAdd", collapse_extent::all_but_one, {left_out}},
    {REMOVE, "Remove", collapse_extent::all_but_one, {left_out}},
    {SLICE_ABSDIFF, "SliceAbsDiff", collapse_extent::all_but_one, {left_out}},
    {SLICE_DIFF, "SliceDiff", collapse_extent::all_but_one, {left_out, offset}},
    {SLICE_DIV, "SliceDiv", collapse_extent::all_but_one, {left_out, scale}},
    {SLICE_DIVLOG,
     "SliceDivLog",
     collapse_extent::all_but_one,
     {left_out, {"scale", collapse_argument::number, 'b'}, offset}},
};

// Cut toward zero.
uint16_t stored(double value) { return static_cast<uint16_t>(std::clamp(value, 0.0, largest_grey)); }

// Rounded to the nearest whole number. Sums are whole numbers below 2^53, so that the quotient is exact.
uint16_t mean_of(double sum, int64_t count) {
  const int64_t half = count / 2;
  return stored((sum + static_cast<double>(half)) / static_cast<double>(count));
}

// ---- Statistics of many samples ----

// Every step-th of the samples from `first` to `end`.
struct sample_range {
  int first, end, step = 1;
  int count() const { return first < end ? (end - first + step - 1) / step : 0; }
};

class sums {
 public:
  void of(const series_strip& strip, const sample_range& range) {
    total_.assign(strip.count, 0);
    for (int i = range.first; i < range.end;) {
      constexpr size_t fit = 65536;  // so many samples never pass 32 bits
      rows_.clear();
      for (; rows_.size() < fit && i < range.end; i += range.step) rows_.push_back(strip.samples[i].norm);
      part_.assign(strip.count, 0);
      series_fit::add(rows_, strip.count, part_.data());
      for (int x = 0; x < strip.count; ++x) total_[x] += part_[x];
    }
  }
  void store_mean(int count, uint16_t* to) const {
    for (size_t i = 0; i < total_.size(); ++i) to[i] = mean_of(total_[i], count);
  }
  void store(uint16_t* to) const { std::ranges::transform(total_, to, stored); }

 private:
  std::vector<const uint16_t*> rows_;
  std::vector<uint32_t> part_;
  std::vector<double> total_;
};

void mean_of(const series_strip& strip, const sample_range& range, uint16_t* to) {
  sums all;
  all.of(strip, range);
  all.store_mean(range.count(), to);
}

std::vector<const uint16_t*> norms(const series_strip& strip, int first, int end) {
  std::vector<const uint16_t*> rows;
  rows.reserve(end - first);
  for (int i = first; i < end; ++i) rows.push_back(strip.samples[i].norm);
  return rows;
}

// The first of the largest samples, or smallest ones, with the bytes of its voxel.
void extreme_of(const series_strip& strip, const sample_range& range, bool largest, const series_row& to) {
  constexpr int at_once = 65536;
  std::vector<uint16_t> value(strip.count), which(strip.count);
  for (int first = range.first; first < range.end; first += at_once) {
    const auto rows = norms(strip, first, std::min<int>(range.end - first, at_once) + first);
    series_fit::find_extreme(rows, largest, strip.count, value.data(), which.data());
    for (int x = 0; x < strip.count; ++x) {
      if (first > range.first && (largest ? value[x] <= to.norm[x] : value[x] >= to.norm[x])) continue;
      const series_row& sample = strip.samples[first + which[x]];
      to.norm[x] = value[x];
      if (to.classes && sample.classes) to.classes[x] = sample.classes[x];
      if (to.depth && sample.depth) to.depth[x] = sample.depth[x];
    }
  }
}

// The largest less the smallest.
void dynamics_of(const series_strip& strip, const sample_range& range, const series_row& to) {
  std::vector<uint16_t> smallest(strip.count);
  extreme_of(strip, range, false, {smallest.data(), nullptr, nullptr});
  extreme_of(strip, range, true, {to.norm, nullptr, nullptr});
  for (int x = 0; x < strip.count; ++x) to.norm[x] = static_cast<uint16_t>(to.norm[x] - smallest[x]);
}

// ---- Two samples ----

template <class Join>
void join_samples(const series_strip& strip, int first, int second, uint16_t* to, Join join) {
  const uint16_t *const one = strip.samples[first].norm, *const two = strip.samples[second].norm;
  for (int n = 0; n < strip.count; ++n) to[n] = join(one[n], two[n]);
}

void copy_sample(const series_strip& strip, int from, const series_row& to) {
  const series_row& sample = strip.samples[from];
  std::copy_n(sample.norm, strip.count, to.norm);
  if (to.classes && sample.classes) std::copy_n(sample.classes, strip.count, to.classes);
  if (to.depth && sample.depth) std::copy_n(sample.depth, strip.count, to.depth);
}

struct collapse {
  int mode, a, b, p1, p2;
  sample_range all;

  void operator()(const series_strip& strip) const {
    const uint8_t none = 0;
    for (size_t k = 0; k < strip.results.size(); ++k) {
      const series_row& to = strip.results[k];
      for (uint8_t* const bytes : {to.classes, to.depth})
        if (bytes) std::fill_n(bytes, strip.count, none);
      compute(strip, static_cast<int>(k), to);
    }
  }

 private:
  void compute(const series_strip& strip, int k, const series_row& to) const {
    const int after = all.first + k, other = after < a ? after : after + 1;  // those beside sample a
    switch (mode) {
      case MAX:
        return extreme_of(strip, all, true, to);
      case MIN:
        return extreme_of(strip, all, false, to);
      case AVG:
        return mean_of(strip, all, to.norm);
      case SUM: {
        sums total;
        total.of(strip, all);
        return total.store(to.norm);
      }
      case DYN:
        return dynamics_of(strip, all, to);
      case ABSDIFF:
        return difference(strip, a, b, to.norm);
      case DIFF:
        return shifted_difference(strip, a, b, to.norm);
      case DIV:
        return quotient(strip, a, b, to.norm);
      case SELECT:
        return copy_sample(strip, a, to);
      case STRIDE_AVG:
        return mean_of(strip, {after, all.end, p2}, to.norm);
      case SLAB_AVG:
        return mean_of(strip, {all.first + k * p2, std::min(all.first + (k + 1) * p2, all.end)}, to.norm);
      case SLICE_ADD:
        return join_samples(strip, a, other, to.norm, [](uint16_t one, uint16_t two) {
          return static_cast<uint16_t>(one + two);  // wraps
        });
      case REMOVE:
        return copy_sample(strip, other, to);
      case SLICE_ABSDIFF:
        return difference(strip, a, other, to.norm);
      case SLICE_DIFF:
        return shifted_difference(strip, other, a, to.norm);
      case SLICE_DIV:
        return quotient(strip, other, a, to.norm);
      case SLICE_DIVLOG:
        return join_samples(strip, other, a, to.norm, [this](uint16_t one, uint16_t two) {
          if (one == 0 || two == 0) return uint16_t{0};
          return stored(p1 + 0.5 + b * std::log(static_cast<double>(one) / two));
        });
      default:
        return;
    }
  }

  static void difference(const series_strip& strip, int one, int two, uint16_t* to) {
    join_samples(strip, one, two, to,
                 [](uint16_t x, uint16_t y) { return static_cast<uint16_t>(x > y ? x - y : y - x); });
  }
  void shifted_difference(const series_strip& strip, int one, int two, uint16_t* to) const {
    join_samples(strip, one, two, to,
                 [shift = static_cast<double>(p1)](uint16_t x, uint16_t y) { return stored(x + shift - y); });
  }
  void quotient(const series_strip& strip, int one, int two, uint16_t* to) const {
    join_samples(strip, one, two, to, [factor = static_cast<double>(p1)](uint16_t x, uint16_t y) {
      return y == 0 ? uint16_t{0} : stored(x * factor / y);
    });
  }
};

series_origin origin_of(const collapse& work, const voxelfield& result, int axis) {
  switch (work.mode) {
    case ABSDIFF:
    case DIFF:
    case DIV:
    case SELECT:
      return {.first = work.a,
              .selected = result.size[axis] == 1,
              .single_values = work.mode == SELECT && work.b != 0};
    case SLAB_AVG:
      return {.first = work.all.first, .step = work.p2};
    default:
      return {.first = work.all.first, .removed = work.mode >= SLICE_ADD ? work.a : -1};
  }
}

// The result has the scale of its source, but a sum adds up where it begins, a difference does not know that,
// and a quotient has none.
void describe_numbers(voxelfield* result, int mode, double samples) {
  if (mode != SELECT && mode != REMOVE) forget_files(result->metadata);
  if (!voxel_hasHU(result)) return;
  const double slope = result->metadata->hu_factor, intercept = result->metadata->hu_offset;
  switch (mode) {
    case SUM:
    case SLICE_ADD:
      return volume_set_scale(result, {slope, samples * intercept});
    case DYN:
    case ABSDIFF:
    case DIFF:
    case SLICE_ABSDIFF:
    case SLICE_DIFF:
      return volume_set_scale(result, {slope, 0});
    case DIV:
    case SLICE_DIV:
    case SLICE_DIVLOG:
      return forget_greys(result->metadata);
    default:
      return;
  }
}

// Of volumes of colours only whole voxels can be taken. Which one is the brightest, "Norm" does not tell.
bool computes_greys(int mode) { return mode != SELECT && mode != REMOVE; }

const collapse_mode* find_mode(int number) {
  const auto* const mode = std::ranges::find(modes, number, &collapse_mode::number);
  return mode == std::end(modes) ? nullptr : mode;
}

}  // namespace

std::span<const collapse_mode> collapse_modes() { return modes; }

int collapsed_extent(const collapse_mode& mode, const voxelfield& source, int axis, int p2) {
  const int extent = source.clip.max[axis] - source.clip.min[axis];
  switch (mode.extent) {
    case collapse_extent::all_but_one:
      return extent - 1;
    case collapse_extent::as_given:
      return p2;
    case collapse_extent::slabs:
      return (extent + p2 - 1) / p2;
    default:
      return 1;
  }
}

int64_t voxel_grey_collapse(voxelfield* out, const ef_vector* from, const ef_vector* to, voxelfield* source,
                            int axis, int mode, int a, int b, int p1, int p2, int progress) {
  if (!find_mode(mode) || (computes_greys(mode) && (source->type & VOL_WITHOUT_GREYS))) return 0;
  const int first = source->clip.min[axis];
  const collapse work = {mode, a, b, p1, p2, {first, std::max(source->clip.max[axis], first + 1)}};
  const int64_t count = each_series({progress ? "VOL_COLLAPSE" : nullptr, source, out, axis, from, to}, work);
  if (count == 0) return 0;
  describe_result(out, *source, axis, origin_of(work, *out, axis));
  describe_numbers(out, mode, mode == SUM ? work.all.count() : 2);
  return count;
}

// ---- Smaller in space ----

namespace {

struct factors {
  int x, y, z;
};

// A row of the result from the rows that belong to it, each voxel first from those above one another.
class subsampled_row {
 public:
  subsampled_row(int mode, int width) : mode_(mode), lowest_(width), highest_(width), sum_(width) {}

  void clear() {
    rows_ = 0;
    std::ranges::fill(lowest_, uint16_t{65535});
    std::ranges::fill(highest_, uint16_t{0});
    std::ranges::fill(sum_, 0.0);
  }
  void add(const uint16_t* row) {
    ++rows_;
    const auto width = sum_.size();
    if (mode_ == AVG || mode_ == SUM) {
      for (size_t x = 0; x < width; ++x) sum_[x] += row[x];
      return;
    }
    for (size_t x = 0; x < width; ++x) {
      lowest_[x] = std::min(lowest_[x], row[x]);
      highest_[x] = std::max(highest_[x], row[x]);
    }
  }
  uint16_t value(int first, int end) const {
    if (mode_ == AVG || mode_ == SUM) {
      double sum = 0;
      for (int x = first; x < end; ++x) sum += sum_[x];
      const int64_t count = rows_ * (end - first);
      return mode_ == SUM ? stored(sum) : mean_of(sum, count);
    }
    const uint16_t low = *std::min_element(&lowest_[first], lowest_.data() + end);
    const uint16_t high = *std::max_element(&highest_[first], highest_.data() + end);
    return mode_ == MIN ? low : mode_ == MAX ? high : static_cast<uint16_t>(high - low);
  }

 private:
  int mode_;
  int64_t rows_ = 0;
  std::vector<uint16_t> lowest_, highest_;
  std::vector<double> sum_;
};

void subsample_slice(const voxels<const uint16_t>& source, const factors& by, int z, subsampled_row& row,
                     const voxels<uint16_t>& to) {
  for (int y = 0; y < to.height; ++y) {
    row.clear();
    for (int k = z * by.z; k < std::min<int64_t>(int64_t{z + 1} * by.z, source.depth); ++k)
      for (int j = y * by.y; j < std::min<int64_t>(int64_t{y + 1} * by.y, source.height); ++j)
        row.add(source.row(j, k).data());
    for (int x = 0; x < to.width; ++x)
      to(x, y, z) =
          row.value(x * by.x, static_cast<int>(std::min<int64_t>(int64_t{x + 1} * by.x, source.width)));
  }
}

}  // namespace

int64_t voxel_grey_subsample(voxelfield* out, voxelfield* source, int fx, int fy, int fz, int mode) {
  if (!volume_block<uint16_t>(source, "Norm") || !volume_block<uint16_t>(out, "Norm")) return 0;
  if (source->type & VOL_WITHOUT_GREYS) return 0;
  const factors by = {fx, fy, fz};
  const bool known = mode >= MAX && mode <= DYN;
  const int depth = out->size[2];
  forget_abort();
  const waitbar progress("VOL_SUBSAMPLE", out->mult[7] / out->mult[1]);
  std::atomic<int64_t> slices = 0;
  for_each_block(*out, [&](const ef_vector& position, size_t) {
    const auto from = volume_block<const uint16_t>(source, "Norm", position);
    const auto old_classes = volume_block<const uint8_t>(source, "Class", position);
    const auto to = volume_block<uint16_t>(out, "Norm", position);
    const auto classes = volume_block<uint8_t>(out, "Class", position);
    const auto distances = volume_block<uint8_t>(out, "Depth", position);
    parallel_bands(depth, 1, [&](int64_t number, int64_t, int worker) {
      if (operation_aborted()) return;
      const int z = static_cast<int>(number);
      subsampled_row row(mode, from.width);
      if (known) subsample_slice(from, by, z, row, to);
      for (int y = 0; classes && y < to.height; ++y)
        for (int x = 0; x < to.width; ++x)
          classes(x, y, z) = old_classes ? old_classes(x * fx, y * fy, z * fz) : uint8_t{0};
      if (distances) std::ranges::fill(distances.slice(z), uint8_t{0});
      ++slices;
      waitbarUpdate(worker, 1, 0);
    });
  });
  for (const char* name : {"Norm", "Class", "Depth"})
    extrafield_changed(extrafield_get_byname(&out->fields, name));

  voxel_attribute_copy(out, source);
  out->clip = {ef_vector_null, out->size};
  copy_scales(out->metadata, *source->metadata);
  volume_metadata_copy_sub(out->metadata, source->metadata, fx, fy, fz);
  volume_metadata_consolidate(out->metadata, &out->size);
  // What is measured stays true, also where the last voxels are incomplete.
  const int factor[] = {fx, fy, fz};
  for (int i = 0; i < 3; ++i) volume_merge_voxels(out, i, factor[i]);
  describe_numbers(out, mode, static_cast<double>(fx) * fy * fz);
  out->changed |= VOLUME_CHANGED;
  return slices * out->mult[1];
}
