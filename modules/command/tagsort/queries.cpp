// What classes there are, and how far the voxels of some reach.
#include <algorithm>
#include <array>
#include <atomic>
#include <cinttypes>
#include <cmath>
#include <cstring>
#include <tuple>
#include <vector>

#include "commands/voxel_call.h"
#include "core/parallel.h"
#include "core/vectors.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/vars.h"
#include "modules/command/tagsort/tagsort.h"

namespace {

struct class_counts {
  std::array<int64_t, 256> voxels = {};

  void operator+=(const class_counts& other) {
    for (int i = 0; i < 256; ++i) voxels[i] += other.voxels[i];
  }
  void add(const uint8_t* classes, int width) {
    int x = 0;
    for (; x + 8 <= width; x += 8) {
      uint64_t eight;
      std::memcpy(&eight, classes + x, sizeof eight);
      if (eight == (eight & 255) * 0x0101010101010101) {  // neighbours often have the same class
        voxels[eight & 255] += 8;
      } else {
        for (int i = 0; i < 8; ++i) ++voxels[classes[x + i]];
      }
    }
    for (; x < width; ++x) ++voxels[classes[x]];
  }
};

int32_t limited(int64_t count) { return static_cast<int32_t>(std::min<int64_t>(count, INT32_MAX)); }

}  // namespace

int mod_command_tagsort_histogram(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.reads("Class");
  call.synopsis("no parameters", call.optional);
  if (call.answered()) return 0;
  if (call.rest()) {
    tcp_sayerror(context, REPLY_NO_PARAMETERS, row->name);
    return 0;
  }
  const class_counts found =
      call.each_slice("Class_Histogram", class_counts(), [](const slice_rows& slice, class_counts& mine) {
        for (const voxel_row& at : slice) mine.add(at.classes, at.width());
      });

  if (operation_aborted()) return call.stopped();
  int64_t count = 0;
  for (const int64_t voxels : found.voxels) count += voxels;
  int lowest = 0, highest = 0;
  double average = 0, entropy = 0;
  for (int value = 255; value >= 0; --value) {
    if (found.voxels[value] == 0) continue;
    if (highest == 0) highest = value;
    lowest = value;
    const double part = static_cast<double>(found.voxels[value]) / static_cast<double>(count);
    average += value * part;
    entropy += part * std::log2(1 / part);
  }
  char relative[32] = "nan";  // to what? There is only one class
  if (highest > lowest)
    snprintf(relative, sizeof relative, "%.4f", entropy / std::log2(highest - lowest + 1));
  tcp_printf(context->reply, "303 Histogram: Count=%" PRId64 " Min=%d Max=%d Avg=%.2f H=%.2f Hr=%s\n", count,
             lowest, highest, average, entropy, relative);
  std::array<int32_t, 256> counts;
  std::ranges::transform(found.voxels, counts.begin(), limited);
  rc_set_intarray(context, 256, counts.data());
  return 0;
}

namespace {

// The coordinates of a voxel, that along an axis first.
std::array<int, 3> from_axis(int axis, const voxel_position& at) {
  const int all[] = {at.x, at.y, at.z};
  return {all[axis], all[(axis + 1) % 3], all[(axis + 2) % 3]};
}

// Keeps the corners of the convex hull of each slice across an axis. Two voxels of a set that lie as far
// apart as any are corners, however it is sliced.
void keep_corners(int axis, std::vector<voxel_position>* voxels) {
  const auto key = [=](const voxel_position& at) { return from_axis(axis, at); };
  std::ranges::sort(*voxels, {}, key);
  const auto is_corner = [&](const voxel_position& before, const voxel_position& at,
                             const voxel_position& after, int side) {
    const auto a = key(before), b = key(at), c = key(after);
    const int64_t turn = (int64_t{b[1]} - a[1]) * (c[2] - a[2]) - (int64_t{b[2]} - a[2]) * (c[1] - a[1]);
    return turn * side > 0;
  };
  std::vector<voxel_position> corners;
  for (auto begin = voxels->begin(); begin != voxels->end();) {
    const auto end = std::find_if(begin, voxels->end(),
                                  [&](const voxel_position& at) { return key(at)[0] != key(*begin)[0]; });
    for (const int side : {1, -1}) {
      const size_t first = corners.size();
      for (auto at = begin; at != end; ++at) {
        while (corners.size() >= first + 2 &&
               !is_corner(corners[corners.size() - 2], corners.back(), *at, side)) {
          corners.pop_back();
        }
        corners.push_back(*at);
      }
    }
    begin = end;
  }
  std::ranges::sort(corners, {}, key);
  corners.erase(std::unique(corners.begin(), corners.end()), corners.end());
  *voxels = std::move(corners);
}

struct found_corners {
  std::vector<voxel_position> all;

  void operator+=(const found_corners& other) { all.insert(all.end(), other.all.begin(), other.all.end()); }
};

// Two voxels and the square of their distance.
struct diameter {
  double squared = 0;
  voxel_position a = {}, b = {};

  // Of equally distant pairs the first one counts, so that the workers do not matter.
  bool operator<(const diameter& other) const {
    const auto order = [](const diameter& d) {
      return std::tuple(-d.squared, d.a.z, d.a.y, d.a.x, d.b.z, d.b.y, d.b.x);
    };
    return order(other) < order(*this);
  }
};

diameter largest_diameter(const std::vector<voxel_position>& voxels, const double* scale) {
  if (voxels.empty()) return {};
  struct place {
    vector3 at;
    double radius;
    voxel_position voxel;
  };
  vector3 lowest = {INFINITY, INFINITY, INFINITY}, highest = -lowest;
  std::vector<place> places;
  for (const voxel_position& voxel : voxels) {
    const vector3 at = {scale[0] * voxel.x, scale[1] * voxel.y, scale[2] * voxel.z};
    lowest = {std::min(lowest.x, at.x), std::min(lowest.y, at.y), std::min(lowest.z, at.z)};
    highest = {std::max(highest.x, at.x), std::max(highest.y, at.y), std::max(highest.z, at.z)};
    places.push_back({at, 0, voxel});
  }
  const vector3 centre = 0.5 * (lowest + highest);
  for (place& each : places) each.radius = length(each.at - centre);
  std::ranges::sort(places, std::greater(), &place::radius);

  // A pair is never farther apart than its two ways to the centre are long together.
  std::atomic<double> best_length{0};
  const int workers = std::max(worker_count(), 1);
  std::vector<diameter> best(workers, diameter{0, places[0].voxel, places[0].voxel});
  parallel_bands(static_cast<int64_t>(places.size()), 16, [&](int64_t first, int64_t last, int worker) {
    diameter mine = best[worker];
    for (int64_t i = first; i < last && !operation_aborted(); ++i) {
      const place& one = places[i];
      const double needed = best_length.load(std::memory_order_relaxed) * (1 - 1e-12) - one.radius;
      for (int64_t j = 0; j < i && places[j].radius >= needed; ++j) {
        const vector3 way = one.at - places[j].at;
        const double squared = dot(way, way);
        if (squared < mine.squared) continue;
        const voxel_position &a = one.voxel, &b = places[j].voxel;
        const bool in_order = std::tuple(a.z, a.y, a.x) < std::tuple(b.z, b.y, b.x);
        mine = std::max(mine, diameter{squared, in_order ? a : b, in_order ? b : a});
      }
      double known = best_length.load(std::memory_order_relaxed);
      while (std::sqrt(mine.squared) > known &&
             !best_length.compare_exchange_weak(known, std::sqrt(mine.squared))) {
      }
    }
    best[worker] = mine;
  });
  return *std::ranges::max_element(best, std::less<>());
}

}  // namespace

int mod_command_tagsort_getdiameter(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(inset)");
  call.reads("Class");
  const uint32_t set = call.scratch_set();
  if (!call.answered() && parse_getset(call.cursor(), set) != 0) call.forbid("No valid classes.");
  if (call.answered()) return 0;

  const std::vector<voxel_block> blocks = call.blocks();
  if (blocks.empty()) return call.forbid("No diameter found");
  const voxel_mask members(blocks.front().classes, set);
  found_corners corners =
      each_slice("Get_Diameter", blocks, found_corners(), [&](const slice_rows& slice, found_corners& mine) {
        found_corners here;
        for (int y = slice.first; y < slice.last; ++y) {
          const auto [first, last] = members.ends_of_row(y, slice.z);
          if (first >= 0) here.all.push_back({first, y, slice.z});
          if (last > first) here.all.push_back({last, y, slice.z});
        }
        keep_corners(2, &here.all);
        mine += here;
      });
  for (const int axis : {2, 0, 1}) keep_corners(axis, &corners.all);
  const auto [squared, a, b] = largest_diameter(corners.all, call.volume()->scale);
  if (operation_aborted()) return call.stopped();
  const double size = std::sqrt(squared);
  tcp_printf(context->reply, "Maxdia is %.2f, %d,%d,%d-%d,%d,%d.\n", size, a.x, a.y, a.z, b.x, b.y, b.z);
  rc_set_struct(context, 7, VAR_DOUBLE, "dia", size, VAR_INT, "x1", a.x, VAR_INT, "y1", a.y, VAR_INT, "z1",
                a.z, VAR_INT, "x2", b.x, VAR_INT, "y2", b.y, VAR_INT, "z2", b.z);
  return 0;
}
