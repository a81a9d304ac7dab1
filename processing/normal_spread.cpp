#include "processing/normal_spread.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <vector>

#include "core/parallel.h"
#include "core/waitbar.h"
#include "volume/placement.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/normal_spread.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#ifndef ZEMTAL_PROCESSING_NORMAL_SPREAD_SHARED
#define ZEMTAL_PROCESSING_NORMAL_SPREAD_SHARED
namespace normal_spread {

struct directed_voxel {
  voxel_position at;
  const int32_t* normal;
};

// Voxels by their coordinates and the components of their normals. The last vector is filled up with voxels
// that are far from all.
class directed_voxels {
 public:
  static constexpr size_t together = 16;

  void clear() {
    for (auto& each : columns_) each.clear();
  }
  void add(const directed_voxel& voxel) {
    const int32_t values[] = {voxel.at.x,      voxel.at.y,      voxel.at.z,
                              voxel.normal[0], voxel.normal[1], voxel.normal[2]};
    for (int i = 0; i < 6; ++i) columns_[i].push_back(values[i]);
  }
  void fill_up() {
    constexpr int32_t nowhere = -1000;
    while (size() % together != 0) {
      for (auto& each : columns_) each.push_back(nowhere);
    }
  }
  size_t size() const { return columns_[0].size(); }
  const int32_t* column(int i) const { return columns_[i].data(); }

 private:
  std::vector<int32_t> columns_[6];
};

}  // namespace normal_spread
#endif

HWY_BEFORE_NAMESPACE();
namespace normal_spread::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

// The least scalar product of a voxel's normal with those of voxels around it.
static int32_t least_product(const directed_voxel& own, const directed_voxels& others, int reach) {
  const hn::CappedTag<int32_t, directed_voxels::together> tag;
  const auto away = [&](int axis, int at, size_t i) HWY_ATTR {
    return hn::Abs(hn::Sub(hn::LoadU(tag, others.column(axis) + i), hn::Set(tag, at)));
  };
  const auto product = [&](int axis, size_t i) HWY_ATTR {
    return hn::Mul(hn::LoadU(tag, others.column(3 + axis) + i), hn::Set(tag, own.normal[axis]));
  };
  const auto beyond = hn::Set(tag, reach + 1), most = hn::Set(tag, INT32_MAX);
  auto least = most;
  for (size_t i = 0; i < others.size(); i += hn::Lanes(tag)) {
    const auto distance = hn::Max(hn::Max(away(0, own.at.x, i), away(1, own.at.y, i)), away(2, own.at.z, i));
    const auto sum = hn::Add(hn::Add(product(0, i), product(1, i)), product(2, i));
    least = hn::Min(least, hn::IfThenElse(hn::Lt(distance, beyond), sum, most));
  }
  return hn::GetLane(hn::MinOfLanes(tag, least));
}

}  // namespace normal_spread::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace normal_spread {
HWY_EXPORT(least_product);

// Calls body(position) for the voxels of a mask up to `reach` away from a cube.
template <class Body>
static void each_around_cube(const voxel_mask& mask, const voxel_position& corner, int side, int reach,
                             const Body& body) {
  const int first = std::max(corner.x - reach, 0),
            last = std::min(corner.x + side - 1 + reach, mask.width - 1);
  for (int z = std::max(corner.z - reach, 0); z < std::min(corner.z + side + reach, mask.depth); ++z) {
    for (int y = std::max(corner.y - reach, 0); y < std::min(corner.y + side + reach, mask.height); ++y) {
      for (int i = first / 64; i <= last / 64; ++i) {
        for (uint64_t left = mask.row(y, z)[i] & row_word(i, first, last); left; left &= left - 1) {
          body(voxel_position{i * 64 + std::countr_zero(left), y, z});
        }
      }
    }
  }
}

}  // namespace normal_spread

int64_t measure_normal_spread(const voxel_mask& surface, const voxels<const uint16_t>& normals, int reach,
                              const voxels<uint8_t>& spread) {
  using namespace normal_spread;
  constexpr int side = 8;  // of cubes whose voxels share a list of those around them
  const auto cubes = [](int size) { return (size + side - 1) / side; };
  const int across = cubes(surface.width), down = cubes(surface.height);
  const int64_t rows = int64_t{down} * cubes(surface.depth);
  const waitbar progress("MarkDG_Curve", rows);
  std::atomic<int64_t> count{0};
  parallel_bands(rows, 1, [&](int64_t row, int64_t, int worker) {
    const auto directed = [&](const voxel_position& at) {
      return directed_voxel{at, polartab[normals(at.x, at.y, at.z)]};
    };
    std::vector<directed_voxel> own;
    directed_voxels others;
    for (int i = 0; i < across && !abort_wanted(); ++i) {
      const voxel_position corner = {i * side, static_cast<int>(row % down) * side,
                                     static_cast<int>(row / down) * side};
      own.clear();
      each_around_cube(surface, corner, side, 0,
                       [&](const voxel_position& at) { own.push_back(directed(at)); });
      if (own.empty()) continue;
      others.clear();
      each_around_cube(surface, corner, side, reach,
                       [&](const voxel_position& at) { others.add(directed(at)); });
      others.fill_up();
      for (const directed_voxel& each : own) {
        const int32_t least = HWY_DYNAMIC_DISPATCH(least_product)(each, others, reach);
        const int angle = (4096 - least / 4096) * 180 / 8192;
        spread(each.at.x, each.at.y, each.at.z) = static_cast<uint8_t>(std::max(angle, 0));
      }
      count += static_cast<int64_t>(own.size());
    }
    waitbarUpdate(worker, 1, 0);
  });
  return count;
}
#endif
