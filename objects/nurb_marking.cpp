#include "objects/nurb_marking.h"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "core/parallel.h"
#include "core/waitbar.h"
#include "processing/solids.h"

namespace {

using grid_index = std::array<int, 3>;

// Samples of an object, for some layers of the last dimension and the one behind them.
template <class Sample>
class sample_grid {
 public:
  int size(int dimension) const { return size_[dimension]; }
  const Sample& operator[](const grid_index& at) const {
    return samples_[(static_cast<size_t>(at[2] - first_layer_) * size_[1] + at[1]) * size_[0] + at[0]];
  }
  bool is_outer(int dimension, int at) const { return at == 0 || at == size_[dimension] - 1; }

  // Calls body(index) for those of a number of places along each dimension that lie in the layers, on the
  // workers.
  template <class Body>
  void each_cell(const grid_index& counts, const Body& body) const {
    const int layers = std::min(counts[2], end_layer_) - first_layer_;
    if (counts[0] <= 0 || counts[1] <= 0 || layers <= 0) return;
    parallel_bands(int64_t{counts[0]} * counts[1] * layers, 16, [&](int64_t first, int64_t last, int) {
      if (abort_wanted()) return;
      for (int64_t n = first; n < last; ++n) {
        body(grid_index{static_cast<int>(n % counts[0]), static_cast<int>(n / counts[0] % counts[1]),
                        first_layer_ + static_cast<int>(n / counts[0] / counts[1])});
      }
    });
  }

  // Calls body(grid) for all layers, a few at a time: many samples need more memory than the volume. What
  // evaluate(object, parameters) yields are the samples.
  template <class Evaluate, class Body>
  static void each(const nurb& object, const Evaluate& evaluate, const Body& body) {
    parameter_grid at = {nurb_samples(object, 0), nurb_samples(object, 1), nurb_samples(object, 2)};
    const std::vector<double> layers = at[2];
    sample_grid grid;
    for (int i = 0; i < 3; ++i) grid.size_[i] = static_cast<int>(at[i].size());
    constexpr size_t at_once = 1 << 18;
    const int step = static_cast<int>(at_once / std::max<size_t>(at[0].size() * at[1].size(), 1)) + 1;
    for (int first = 0; first < grid.size_[2] && !operation_aborted(); first += step) {
      grid.first_layer_ = first;
      grid.end_layer_ = std::min(first + step, grid.size_[2]);
      at[2] = {layers.begin() + first, layers.begin() + std::min(grid.end_layer_ + 1, grid.size_[2])};
      grid.samples_ = evaluate(object, at);
      body(grid);
    }
  }

 private:
  int size_[3], first_layer_ = 0, end_layer_ = 0;
  std::vector<Sample> samples_;
};

grid_index moved(grid_index at, int dimension, int by) {
  at[dimension] += by;
  return at;
}

std::optional<voxel_position> voxel_at(const vector3& point, const voxel_mask& space) {
  const auto within = [](double at, int size) { return at > -1 && at < size; };
  if (!within(point.x, space.width) || !within(point.y, space.height) || !within(point.z, space.depth)) {
    return {};
  }
  return voxel_position{static_cast<int>(point.x), static_cast<int>(point.y), static_cast<int>(point.z)};
}

}  // namespace

void nurb_mark_lines(const nurb& object, const affine_map& to_voxel, uint32_t lines, voxel_mask* marked) {
  using grid = sample_grid<vector3>;
  grid::each(object, nurb_get_points, [&](const grid& points) {
    for (int along = 0; along < 3; ++along) {
      grid_index counts = {points.size(0), points.size(1), points.size(2)};
      --counts[along];
      points.each_cell(counts, [&](const grid_index& at) {
        int outer = 0;  // on how many sides of the object does the line lie?
        for (int i = 0; i < 3; ++i) outer += i != along && points.is_outer(i, at[i]);
        if (!(lines & (outer == 2 ? NURB_EDGE_LINES : outer ? NURB_FACE_LINES : NURB_INNER_LINES))) return;
        const auto from = voxel_at(to_voxel(points[at]), *marked);
        const auto to = voxel_at(to_voxel(points[moved(at, along, 1)]), *marked);
        if (from && to) voxel_mark_3d_line_iv(*from, *to, marked);
      });
    }
  });
}

void nurb_mark_surfaces(const nurb& object, const affine_map& to_voxel, uint32_t sheets, double from,
                        double to, voxel_mask* marked) {
  using grid = sample_grid<nurb_frame>;
  grid::each(object, nurb_get_frames, [&](const grid& frames) {
    for (int across = 2; across >= 0; --across) {
      const int u = (across + 1) % 3, v = (across + 2) % 3;
      grid_index counts = {frames.size(0), frames.size(1), frames.size(2)};
      --counts[u];
      --counts[v];
      frames.each_cell(counts, [&](const grid_index& at) {
        if (!(sheets & (frames.is_outer(across, at[across]) ? NURB_OUTER_SHEETS : NURB_INNER_SHEETS))) return;
        const grid_index corners[] = {at, moved(at, v, 1), moved(moved(at, u, 1), v, 1), moved(at, u, 1)};
        vector3 cell[8];
        for (int i = 0; i < 4; ++i) {
          const nurb_frame& frame = frames[corners[i]];
          const vector3 normal = unit_vector(cross(frame.along[u], frame.along[v]));
          cell[i] = frame.point + from * normal;
          cell[i + 4] = frame.point + to * normal;
        }
        voxel_mark_3d_cuboid(to_voxel, cell, marked);
      });
    }
  });
}

void nurb_mark_volume(const nurb& object, const affine_map& to_voxel, voxel_mask* marked) {
  using grid = sample_grid<vector3>;
  grid::each(object, nurb_get_points, [&](const grid& points) {
    points.each_cell({points.size(0) - 1, points.size(1) - 1, points.size(2) - 1}, [&](const grid_index& at) {
      vector3 cell[8];
      for (int i = 0; i < 8; ++i) {
        const int around = i % 4;
        cell[i] = points[{at[0] + (around == 1 || around == 2), at[1] + (around > 1), at[2] + i / 4}];
      }
      voxel_mark_3d_cuboid(to_voxel, cell, marked);
    });
  });
}
