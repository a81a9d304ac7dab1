// Reduces the grey values along rays through a box, which may lie askew, to one number for each.
#include <algorithm>
#include <climits>
#include <cmath>

#include "commands/object_references.h"
#include "core/tokenise.h"
#include "language/results.h"
#include "modules/command/surgery/surgery.h"
#include "processing/interpolation.h"
#include "volume/convert.h"
#include "volume/placement.h"

namespace {

struct projection {
  char mode = 0;  // the option: M maximum, m minimum, D first above, d first below; 0: the mean
  double threshold = 0;
};

// Points of a ray, in voxels.
struct ray {
  vector3 start, way;  // to the last point
  int points;

  vector3 operator()(int i) const { return points < 2 ? start : start + (i / (points - 1.0)) * way; }
};

// The points that may lie inside a block: with one more on each side, as they are rounded.
std::pair<int, int> points_inside(const ray& line, const voxels<uint16_t>& grey) {
  double first = 0, last = line.points - 1.0;
  const auto cut = [&](double start, double way, int size) {
    if (!(std::abs(way) > 0)) return;
    const double a = -start / way * (line.points - 1.0), b = (size - start) / way * (line.points - 1.0);
    first = std::max(first, std::min(a, b) - 1);
    last = std::min(last, std::max(a, b) + 1);
  };
  cut(line.start.x, line.way.x, grey.width);
  cut(line.start.y, line.way.y, grey.height);
  cut(line.start.z, line.way.z, grey.depth);
  if (!(first <= last)) return {0, -1};
  return {static_cast<int>(std::floor(first)), static_cast<int>(std::ceil(last))};
}

double project(const voxels<uint16_t>& grey, const ray& line, const projection& how) {
  double sum = 0, highest = -1, lowest = 1e10;
  int64_t count = 0;
  const auto [first, last] = points_inside(line, grey);
  for (int i = first; i <= last; ++i) {
    if (i % 65536 == 65535 && abort_wanted()) break;
    const double value = interpolated_grey(grey, line(i));
    if (value < 0) continue;
    if ((how.mode == 'D' && value > how.threshold) || (how.mode == 'd' && value < how.threshold)) return i;
    sum += value;
    ++count;
    highest = std::max(highest, value);
    lowest = std::min(lowest, value);
  }
  switch (how.mode) {
    case 'M':
      return std::trunc(highest);
    case 'm':
      return count ? std::trunc(lowest) : 0;
    case 0:
      return count ? std::trunc(sum / static_cast<double>(count)) : 0;
    default:
      return -1;
  }
}

}  // namespace

int mod_command_surgery_project_to_field(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(field startvec dirvecs[3] steps[3])");
  call.reads("Norm");
  projection how;
  while (const char option = call.option("mMdD", call.end_options)) {
    how.mode = option;
    if ((option == 'd' || option == 'D') && parse_getdouble(call.cursor(), &how.threshold) != 0) {
      return call.usage();
    }
  }
  if (const char* const next = call.rest(); next && *next == '-') return call.usage();
  extrafield* field = nullptr;
  call.read("field", parse_getfield_curvol, &field);
  const vector3 start = call.vector("startvector");
  vector3 edges[3];
  for (vector3& edge : edges) edge = call.vector("dir");
  int steps[3] = {};
  for (int& count : steps) count = call.int_in(1, INT_MAX, "steps");
  call.need_greys(call.volume());
  if (call.answered() || !field) return 0;

  const voxels<uint16_t> grey = volume_block<uint16_t>(call.volume(), "Norm");
  if (!grey) return call.fail("Norm field missing.");
  if (field->dimensions == 1 && steps[2] != 1) {
    return call.fail("Steps[2] must be 1, if target field is one-dimensional.");
  }
  if (field->dimensions == 1 && steps[1] != field->size[0]) {
    return call.fail("Steps[1] doesn't match field size");
  }
  const bool fits = field->dimensions == 1 ||
                    (field->dimensions == 2 && steps[1] == field->size[0] && steps[2] == field->size[1]);
  if (!fits || !visit_elements(*field, [](auto) {})) return call.fail("Target field dimension mismatch");

  const affine_map to_voxel = world_to_voxel(*call.volume());
  const auto part = [&](int axis, int i) {
    const double share = steps[axis] < 2 ? 0 : i / (steps[axis] - 1.0);
    return share * edges[axis];
  };
  // The field may be the one that is projected, so it is written when all rays are done.
  std::vector<double> results(static_cast<size_t>(steps[1]) * steps[2]);
  {
    const waitbar progress("Proj2Field", steps[2]);
    constexpr int band = 16;  // rays
    parallel_bands(static_cast<int64_t>(results.size()), band, [&](int64_t first, int64_t last, int worker) {
      for (int64_t i = first; i < last && !operation_aborted(); ++i) {
        const int j = static_cast<int>(i % steps[1]), k = static_cast<int>(i / steps[1]);
        const vector3 corner = start + part(1, j) + part(2, k);
        results[i] = project(grey, {to_voxel(corner), to_voxel.turn(edges[0]), steps[0]}, how);
        if (j == steps[1] - 1) waitbarUpdate(worker, 1, 0);
      }
    });
  }
  if (operation_aborted()) return call.stopped();
  call.changes(field);
  visit_elements(*field, [&](auto tag) {
    using T = typename decltype(tag)::type;
    for (size_t i = 0; i < results.size(); ++i) {
      field->plane<T>(i / field->plane_elements)[i % field->plane_elements] = convert_element<T>(results[i]);
    }
  });
  rc_set_int(context, 0);
  return call.ok();
}
