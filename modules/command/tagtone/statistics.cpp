// Measures grey values by how often each occurs.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "commands/object_references.h"
#include "core/tokenise.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/vars.h"
#include "modules/command/tagtone/tagtone.h"
#include "processing/histogram.h"

namespace {

constexpr uint32_t counted = SET_SCRATCH;  // the classes

struct distribution {
  std::vector<uint64_t> counts = std::vector<uint64_t>(grey_values);
  int lowest = 65535, highest = 0;  // that occur

  void add(const voxel_block& block) { grey_histogram(block.grey, block.classes, counted, counts.data()); }
  void find_ends() {
    const auto occurs = [](uint64_t count) { return count != 0; };
    const auto first = std::ranges::find_if(counts, occurs);
    if (first == counts.end()) return;
    lowest = static_cast<int>(first - counts.begin());
    highest = static_cast<int>(counts.rend() - std::find_if(counts.rbegin(), counts.rend(), occurs)) - 1;
  }
  uint64_t total() const {
    uint64_t sum = 0;
    for (int grey = lowest; grey <= highest; ++grey) sum += counts[grey];
    return sum;
  }
};

// What the counts depend on.
struct counted_voxels {
  uint32_t grey, classes;  // stamps of the fields
  ef_vector size, from, to;
  std::array<bool, 256> members;

  explicit counted_voxels(const voxel_range& range)
      : grey(stamp(range.volume, "Norm", EF_U16)),
        classes(sets_number(counted) < 256 ? stamp(range.volume, "Class", EF_U8) : 0),
        size(range.volume->size),
        from(range.from),
        to(range.to) {
    for (int c = 0; c < 256; ++c) members[c] = (sets[c] & counted) != 0;
  }
  bool operator==(const counted_voxels&) const = default;

 private:
  static uint32_t stamp(voxelfield* volume, const char* name, int type) {
    const extrafield* const field = volume_getfield_checksize_volume(name, volume, type);
    return field ? field->version : 0;
  }
};

// Scripts ask for one number after the other, so the latest counts are kept.
distribution count_greys(voxel_call* call) {
  static std::optional<std::pair<counted_voxels, distribution>> latest;
  const counted_voxels wanted(*call->range());
  if (latest && latest->first == wanted) return latest->second;
  distribution greys;
  {
    const std::vector<voxel_block> blocks = call->blocks();
    const waitbar progress("GetStat", static_cast<int64_t>(blocks.size()) * call->volume()->size[2]);
    for (const voxel_block& block : blocks) greys.add(block);
  }
  greys.find_ends();
  if (!operation_aborted()) latest.emplace(wanted, greys);
  return greys;
}

// What GETSTATS leaves out at the two ends: grey values, then parts of the voxels.
struct tails {
  int low_values = 0, high_values = 0;
  double low_part = 0, high_part = 0;

  void cut(distribution* greys) const {
    if (greys->lowest > greys->highest) return;
    if (low_values > 0 || high_values > 0) {
      greys->lowest = std::min(greys->lowest + std::clamp(low_values, 0, 65535), greys->highest);
      greys->highest = std::max(greys->highest - std::clamp(high_values, 0, 65535), greys->lowest);
    }
    if (low_part > 0 || high_part > 0) {
      const auto voxels = static_cast<double>(greys->total());
      greys->lowest = last_below(*greys, greys->lowest, greys->highest, 1, std::trunc(low_part * voxels));
      greys->highest = last_below(*greys, greys->highest, greys->lowest, -1, std::trunc(high_part * voxels));
    }
  }

 private:
  // The last value up to which there are fewer than so many voxels.
  static int last_below(const distribution& greys, int from, int to, int step, double voxels) {
    int last = from;
    uint64_t sum = 0;
    for (int grey = from; grey != to + step; grey += step) {
      sum += greys.counts[grey];
      if (!(static_cast<double>(sum) < voxels)) break;
      last = grey;
    }
    return last;
  }
};

struct statistics {
  uint64_t count = 0;
  double average = -1, sigma = -1;

  explicit statistics(const distribution& greys) {
    double sum = 0, squares = 0;
    for (int grey = greys.lowest; grey <= greys.highest; ++grey) {
      const auto voxels = static_cast<double>(greys.counts[grey]);
      count += greys.counts[grey];
      sum += grey * voxels;
      squares += static_cast<double>(grey) * grey * voxels;
    }
    if (count == 0) return;
    average = sum / static_cast<double>(count);
    sigma = std::sqrt(std::max(squares / static_cast<double>(count) - average * average, 0.0));
  }
};

int limited(uint64_t count) { return static_cast<int>(std::min<uint64_t>(count, INT32_MAX)); }

// Reads the options of GETSTATS, and returns whether it answers in physical units.
bool read_options(voxel_call* call, tails* ends) {
  bool physical = false;
  while (const char letter = call->range_options("HiInN")) {
    char** const cursor = call->cursor();
    int failed = 0;
    if (letter == 'H') {
      physical = true;
    } else if (letter == 'i') {
      failed = parse_getdouble(cursor, &ends->low_part);
      ends->low_part = ends->high_part = ends->low_part * 0.005;
    } else if (letter == 'I') {
      failed = parse_getdouble(cursor, &ends->low_part) || parse_getdouble(cursor, &ends->high_part);
      ends->low_part *= 0.01;
      ends->high_part *= 0.01;
    } else if (letter == 'n') {
      failed = parse_getsint(cursor, &ends->low_values);
      ends->high_values = ends->low_values;
    } else {
      failed = parse_getsint(cursor, &ends->low_values) || parse_getsint(cursor, &ends->high_values);
    }
    if (failed) call->usage();
  }
  return physical;
}

// The classes to count: all of them without arguments.
void read_classes(voxel_call* call, const char* args) {
  if (call->answered()) return;
  if (!args) {
    sets_all(counted);
  } else if (parse_getset(call->cursor(), counted) != 0) {
    sets_zero(counted);
  }
  if (sets_number(counted) == 0) call->forbid("No valid input/output classes.");
}

}  // namespace

int mod_command_tagtone_getstats(cmdentry* row, cmd_context* context, char* args) {
  rc_set_struct(context, 5, VAR_INT, "count", -1, VAR_INT, "min", -1, VAR_INT, "max", -1, VAR_DOUBLE,
                "average", -1.0, VAR_DOUBLE, "sigma", -1.0);
  voxel_call call(row, context, args, voxel_call::no_result);
  call.reads("Norm");
  call.synopsis("([-Hi] [set])", call.optional);
  tails ends;
  const bool physical = read_options(&call, &ends);
  read_classes(&call, args);
  if (call.answered()) return 0;

  distribution greys = count_greys(&call);
  if (operation_aborted()) return call.stopped();
  ends.cut(&greys);
  const statistics found(greys);
  const int count = limited(found.count);
  if (!physical) {
    tcp_printf(context->reply, "303 Stats: Count=%d Min=%d Max=%d Avg=%f Sigma=%f\n", count, greys.lowest,
               greys.highest, found.average, found.sigma);
    rc_set_struct(context, 5, VAR_INT, "count", count, VAR_INT, "min", greys.lowest, VAR_INT, "max",
                  greys.highest, VAR_DOUBLE, "average", found.average, VAR_DOUBLE, "sigma", found.sigma);
    return 0;
  }
  const volume_metadata* const store = call.volume()->metadata;
  const bool converts = store && store->hu_factor != 0;
  const double factor = converts ? store->hu_factor : 1, offset = converts ? store->hu_offset : 0;
  const double min = greys.lowest * factor + offset, max = greys.highest * factor + offset;
  const double average = std::trunc(found.average) * factor + offset,
               sigma = std::trunc(found.sigma) * factor;
  tcp_printf(context->reply, "303 Stats: Count=%d Min=%f Max=%f Avg=%f Sigma=%f\n", count, min, max, average,
             sigma);
  rc_set_struct(context, 5, VAR_INT, "count", count, VAR_DOUBLE, "min", min, VAR_DOUBLE, "max", max,
                VAR_DOUBLE, "average", average, VAR_DOUBLE, "sigma", sigma);
  return 0;
}

int mod_command_tagtone_dogethistogram(grey_summary* summary) {
  const extrafield* const grey = volume_getfield_checksize_defpath("Norm", EF_U16);
  const extrafield* const classes = volume_getfield_checksize_defpath("Class", EF_U8);
  if (!grey) return -1;
  distribution greys;
  {
    const waitbar progress("Histogram", grey->size[2]);
    greys.add(
        {first_block<uint16_t>(*grey), classes ? first_block<uint8_t>(*classes) : voxels<uint8_t>{}, {}, {}});
  }
  greys.find_ends();
  const uint64_t count = greys.total();
  *summary = {.count = limited(count), .histogram = summary->histogram};
  std::ranges::transform(greys.counts, summary->histogram,
                         [](uint64_t n) { return static_cast<uint32_t>(n); });
  if (count == 0) return 0;
  summary->min = static_cast<uint16_t>(greys.lowest);
  summary->max = static_cast<uint16_t>(greys.highest);
  for (int value = greys.lowest; value <= greys.highest; ++value) {
    if (greys.counts[value] == 0) continue;
    const double part = static_cast<double>(greys.counts[value]) / static_cast<double>(count);
    summary->average += value * part;
    summary->entropy -= part * std::log2(part);
  }
  if (greys.highest > greys.lowest) {
    summary->relative_entropy = summary->entropy / std::log2(greys.highest - greys.lowest + 1);
  }
  return 0;
}

// Returns what the reply says about it.
static const char* copy_histogram(const std::vector<uint32_t>& histogram, extrafield* target) {
  extrafield* const field = extrafield_alloc_1d("foo", EF_U32, grey_values);
  if (!field) return ".Helpfield failure.";
  std::ranges::copy(histogram, field->plane<uint32_t>());
  const int failed = extrafield_copy(field, target);
  extrafield_free(field);
  return failed ? ".Field copy error." : ".Field copy ok.";
}

int mod_command_tagtone_gethistogram(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.reads("Norm");
  call.synopsis("[set] [field]", call.optional);
  read_classes(&call, args);
  if (call.answered()) return 0;
  extrafield* target = nullptr;
  if (args && parse_getfield_curvol(call.cursor(), &target) != 0) target = nullptr;

  std::vector<uint32_t> histogram(grey_values);
  grey_summary found = {.histogram = histogram.data()};
  if (mod_command_tagtone_dogethistogram(&found) != 0)
    return call.forbid("Statistics collector returned error.");
  if (operation_aborted()) return call.stopped();
  const char* const status = target ? copy_histogram(histogram, target) : "";
  tcp_printf(context->reply, "303 Histogram: Count=%d Min=%d Max=%d Avg=%.2f H=%.2f Hr=%.4f %s\n",
             found.count, found.min, found.max, found.average, found.entropy, found.relative_entropy, status);
  rc_set_intarray(context, grey_values, reinterpret_cast<const int32_t*>(histogram.data()));
  return 0;
}
