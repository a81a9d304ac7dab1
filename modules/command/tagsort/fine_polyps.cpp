// Finds polyps between voxels: where a surface of equal grey values sticks out.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <vector>

#include "commands/voxel_call.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/neighbours.h"
#include "volume/placement.h"

namespace {

// Positions in 1/65536 of a voxel. Voxel n covers those from n to n + 1.
constexpr int64_t one_voxel = 65536;
struct fine_position {
  int64_t at[3];
  fine_position moved(int axis, int64_t by) const {
    fine_position result = *this;
    result.at[axis] += by;
    return result;
  }
};

// The grey value at a position, between those of the eight voxels whose middles lie around it.
int grey_at(const voxels<uint16_t>& grey, const fine_position& position) {
  const int sizes[] = {grey.width, grey.height, grey.depth};
  int low[3], high[3];
  int64_t part[3];
  for (int i = 0; i < 3; ++i) {
    const int64_t at = std::clamp(position.at[i] - one_voxel / 2, int64_t{0}, (sizes[i] - 1) * one_voxel);
    low[i] = static_cast<int>(at / one_voxel);
    high[i] = std::min(low[i] + 1, sizes[i] - 1);
    part[i] = at % one_voxel;
  }
  const auto between = [](int64_t a, int64_t b, int64_t share) { return a + ((b - a) * share >> 16); };
  const auto along_x = [&](int y, int z) {
    const uint16_t* const row = grey.row(y, z).data();
    return between(row[low[0]], row[high[0]], part[0]);
  };
  const auto along_y = [&](int z) { return between(along_x(low[1], z), along_x(high[1], z), part[1]); };
  return static_cast<int>(between(along_y(low[2]), along_y(high[2]), part[2]));
}

// A small cylinder of cells on a surface, its axis along the normal.
class cylinder {
 public:
  cylinder(double step, double height, double radius)
      : centre_(static_cast<int>(radius / step) + 2),
        side_(2 * centre_ + 1),
        layers_(static_cast<int>(height / step) + 2),
        inside_(static_cast<size_t>(side_) * side_),
        asked_(inside_.size() * layers_) {
    for (int y = 0; y < side_; ++y) {
      for (int x = 0; x < side_; ++x) {
        const double dx = step * (x - centre_), dy = step * (y - centre_);
        inside_[y * side_ + x] = dx * dx + dy * dy <= radius * radius;
      }
    }
  }
  static double cells(double step, double height, double radius) {
    const double side = 2 * std::floor(radius / step) + 5;
    return side * side * (std::floor(height / step) + 2);
  }

  // Does the object around the middle stay within the cylinder? It may leave it at the top. is_object(x, y,
  // z) says whether the cell so far from there belongs to one.
  template <class IsObject>
  bool holds_object(const IsObject& is_object) {
    waiting_.assign(1, {centre_, centre_, middle_layer});
    int64_t count = 0;
    bool leaves = false;
    while (!waiting_.empty() && !leaves) {
      const voxel_position from = waiting_.back();
      waiting_.pop_back();
      for (const voxel_position& step : all_neighbours) {
        const voxel_position at = {from.x + step.x, from.y + step.y, from.z + step.z};
        if (at.x < 0 || at.x >= side_ || at.y < 0 || at.y >= side_ || at.z < 0 || at.z >= layers_) continue;
        leaves = at.z == 0 || !inside_[at.y * side_ + at.x];
        if (leaves) break;
        const size_t cell = (static_cast<size_t>(at.z) * side_ + at.y) * side_ + at.x;
        if (asked_[cell]) continue;
        asked_[cell] = true;
        used_.push_back(cell);
        if (!is_object(at.x - centre_, at.y - centre_, at.z - middle_layer)) continue;
        waiting_.push_back(at);
        ++count;
      }
    }
    for (const size_t cell : used_) asked_[cell] = false;
    used_.clear();
    return !leaves && count > 0;
  }

 private:
  static constexpr int middle_layer = 2;
  int centre_, side_, layers_;
  std::vector<uint8_t> inside_;  // of a layer; the first layer lies outside
  std::vector<bool> asked_;
  std::vector<size_t> used_;
  std::vector<voxel_position> waiting_;
};

struct polyp_rules {
  int threshold;
  double step, height, radius;
};

class fine_surface {
 public:
  fine_surface(const voxelfield& volume, const voxels<uint16_t>& grey, const polyp_rules& rules)
      : grey_(grey), rules_(rules), to_voxel_(world_to_voxel(volume)) {
    for (int i = 0; i < 3; ++i) {
      const double steps = one_voxel * rules.step / volume.scale[i];
      steps_[i] = steps >= 1 ? std::llround(std::min(steps, 0x1p40)) : 1;
    }
  }
  int64_t step(int axis) const { return steps_[axis]; }

  // Does the surface cross one of the edges that lead on from a grid point, and is there a polyp?
  bool has_polyp(const fine_position& at, cylinder* cells) const {
    const bool below = is_below(at);
    for (int axis = 0; axis < 3; ++axis) {
      if (is_below(at.moved(axis, steps_[axis])) == below) continue;
      int64_t offset = steps_[axis] / 2;
      for (int64_t half = steps_[axis] / 4; half != 0; half /= 2) {
        offset += is_below(at.moved(axis, offset)) == below ? half : -half;
      }
      if (is_polyp(at.moved(axis, offset), cells)) return true;
    }
    return false;
  }

 private:
  bool is_below(const fine_position& at) const { return grey_at(grey_, at) < rules_.threshold; }

  bool is_polyp(const fine_position& at, cylinder* cells) const {
    const int here = grey_at(grey_, at);
    double rise[3];
    for (int i = 0; i < 3; ++i) rise[i] = grey_at(grey_, at.moved(i, one_voxel)) - here;
    // In the world, a normal goes with the planes.
    const vector3 normal = unit_vector(unmapped(flat_plane{vector_of(rise), 0}, to_voxel_).normal);
    vector3 across = vector3{1, 0, 0} - normal.x * normal;
    if (length(across) < 1e-6) across = {0, 1, 0};  // the normal runs along x itself
    across = unit_vector(across);

    const auto in_voxels = [&](const vector3& v) { return one_voxel * rules_.step * to_voxel_.turn(v); };
    const vector3 x = in_voxels(across), y = in_voxels(cross(normal, across)), z = in_voxels(normal);
    const vector3 centre = {static_cast<double>(at.at[0]), static_cast<double>(at.at[1]),
                            static_cast<double>(at.at[2])};
    if (!std::isfinite(length(x) + length(y) + length(z))) return false;
    return cells->holds_object([&](int i, int j, int k) {
      const vector3 p = centre + i * x + j * y + k * z;
      const auto whole = [](double value) { return std::llround(std::clamp(value, -0x1p60, 0x1p60)); };
      return !is_below({{whole(p.x), whole(p.y), whole(p.z)}});
    });
  }

  const voxels<uint16_t> grey_;
  const polyp_rules rules_;
  const affine_map to_voxel_;
  int64_t steps_[3];
};

void mark_polyps(const voxel_block& block, const fine_surface& surface, const cylinder& empty,
                 const voxel_mask& members, voxel_mask* found) {
  const auto points = [&](int axis, int size) {
    return (size * one_voxel + surface.step(axis) - 1) / surface.step(axis);
  };
  const int64_t layers = points(2, block.slices), rows = points(1, block.height),
                columns = points(0, block.width);
  const waitbar progress("Finding subvoxel polyps.", layers);
  std::vector<cylinder> cells(std::max(worker_count(), 1), empty);
  parallel_bands(layers, 1, [&](int64_t first, int64_t last, int worker) {
    for (int64_t layer = first; layer < last; ++layer) {
      for (int64_t row = 0; row < rows; ++row) {
        if (abort_wanted()) return;
        const int64_t z = layer * surface.step(2), y = row * surface.step(1);
        const int in_z = static_cast<int>(z / one_voxel), in_y = static_cast<int>(y / one_voxel);
        for (int64_t column = 0; column < columns; ++column) {
          const int64_t x = column * surface.step(0);
          const int in_x = static_cast<int>(x / one_voxel);
          if (!members.has(in_x, in_y, in_z) || !surface.has_polyp({{x, y, z}}, &cells[worker])) continue;
          // Several layers may cross a voxel.
          std::atomic_ref(found->row(in_y, in_z)[in_x / 64])
              .fetch_or(uint64_t{1} << in_x % 64, std::memory_order_relaxed);
        }
      }
      waitbarUpdate(worker, 1, 0);
    }
  });
}

}  // namespace

int mod_command_tagsort_markcg_polyp_sv(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(thresh step zmax rmax [from to])");
  call.reads("Norm");
  call.writes("Class");
  polyp_rules rules = {};
  rules.threshold = call.int_in(0, 65535, "thresh=0..65535");
  rules.step = call.double_in(0.01, 5, "step=0.01..+5.0");
  rules.height = call.double_in(-500, 500, "zmax=-500.0..+500.0");
  rules.radius = call.double_in(-500, 500, "rmax=0..-+500");
  const class_change change = call.class_map("No valid input classes.");
  if (call.answered()) return 0;
  constexpr double most_cells = 1e8;
  if (rules.height < 0 || rules.radius < 0 ||
      cylinder::cells(rules.step, rules.height, rules.radius) > most_cells) {
    return call.illegal();
  }
  const cylinder cells(rules.step, rules.height, rules.radius);
  call.change_found(change, [&](const voxel_block& block, const voxel_mask& members, voxel_mask* found) {
    mark_polyps(block, fine_surface(*call.volume(), block.grey, rules), cells, members, found);
  });
  char text[100];
  snprintf(text, sizeof text, "Marking polyps (%.2f %.2f %.2f) now.", rules.step, rules.height, rules.radius);
  return call.done(text);
}
