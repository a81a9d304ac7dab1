#include "processing/voxel_groups.h"

#include <algorithm>
#include <tuple>

#include "core/queue.h"
#include "processing/region_growing.h"

namespace {

struct listed_voxel {
  voxel_position position;
  size_t number;  // in the list
  bool grouped = false;

  bool operator<(const listed_voxel& other) const { return key() < other.key(); }
  std::tuple<int, int, int, size_t> key() const { return {position.z, position.y, position.x, number}; }
};

}  // namespace

std::vector<std::vector<voxel_position>> touching_groups(const std::vector<voxel_position>& positions) {
  std::vector<listed_voxel> voxels;
  voxels.reserve(positions.size());
  for (const voxel_position& p : positions) voxels.push_back({p, voxels.size()});
  // Sorted by place, the neighbours of a voxel lie in nine short runs.
  std::sort(voxels.begin(), voxels.end());
  std::vector<size_t> places(voxels.size());
  for (size_t i = 0; i < voxels.size(); ++i) places[voxels[i].number] = i;

  std::vector<size_t> group;  // numbers, in the order in which they were reached
  const auto reach_neighbours = [&](const voxel_position& p) {
    const size_t before = group.size();
    for (int run = 0; run < 9; ++run) {
      const int y = p.y + run % 3 - 1, z = p.z + run / 3 - 1;
      auto at = std::lower_bound(voxels.begin(), voxels.end(), listed_voxel{{p.x - 1, y, z}, 0});
      for (; at != voxels.end() && at->position.z == z && at->position.y == y && at->position.x <= p.x + 1;
           ++at) {
        if (!at->grouped) group.push_back(at->number);
        at->grouped = true;
      }
    }
    std::sort(group.begin() + static_cast<ptrdiff_t>(before), group.end());
  };
  std::vector<std::vector<voxel_position>> groups;
  for (const size_t first : places) {
    if (voxels[first].grouped) continue;
    voxels[first].grouped = true;
    group.assign(1, voxels[first].number);
    groups.emplace_back();
    for (size_t i = 0; i < group.size(); ++i) {
      groups.back().push_back(positions[group[i]]);
      reach_neighbours(groups.back().back());
    }
  }
  return groups;
}

int bfs_get_num_components(queue* positions) {
  std::vector<voxel_position> voxels;
  for (voxel_position p; queue_dequeue(positions, &p) == 0;) {
    if (p.x >= 0 && p.y >= 0 && p.z >= 0) voxels.push_back(p);
  }
  const auto groups = touching_groups(voxels);
  for (const std::vector<voxel_position>& group : groups) {
    for (const voxel_position& position : group) queue_enqueue(positions, &position);
    const voxel_position separator = {-1, -1, -1};
    queue_enqueue(positions, &separator);
  }
  return static_cast<int>(groups.size());
}
