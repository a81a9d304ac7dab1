// Finds what sticks out of a surface.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "commands/voxel_call.h"
#include "modules/command/tagsort/surface_search.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/framed_mask.h"
#include "processing/row_order.h"

namespace {

// A patch of surface that stays within a cylinder around its first voxel is a polyp.
//
// Whether it is one depends on those that were found before, since their voxels are surface no more. So the
// voxels are looked at as if in the order of storage.
class polyp_search {
 public:
  polyp_search(const voxel_block& block, const voxel_mask& members, double height, double radius)
      : grey_(block.grey),
        members_(members),
        surface_(members),
        height_(height),
        radius_(radius),
        first_steps_(65536) {}

  void run(voxel_mask* found) {
    const int depth = members_.depth, height = members_.height;
    std::vector<notes> all(std::max(worker_count(), 1), notes(std::max(std::abs(height_), 0.5), radius_));
    row_order order(depth, height, 2 * all.front().reach());  // what two voxels look at must not meet
    const waitbar progress("Finding polyps.", depth);
    parallel_bands(depth, 1, [&](int64_t first, int64_t, int worker) {
      const int z = static_cast<int>(first);
      const row_order::guard whole(order, z);
      for (int y = 0; y < height; ++y) {
        order.wait_for(y, z);
        if (abort_wanted()) return;  // whoever comes after it must see that, too
        members_.each_in_row(y, z, [&](int x) { look_at({x, y, z}, &all[worker], found); });
        order.finish(y + 1, z);
      }
      waitbarUpdate(worker, 1, 0);
    });
  }

 private:
  void look_at(const voxel_position& seed, notes* mine, voxel_mask* found) {
    if (!surface_.has(seed)) return;
    const uint16_t normal = grey_(seed.x, seed.y, seed.z);
    if (surface_.neighbours(seed) & steps_out(normal)) return;  // as nearly everywhere
    if (!find_patch(seed, normal, mine)) return;
    for (const voxel_position& at : mine->found) {
      surface_.clear(at);
      found->add(at);
    }
  }

  enum places { in_cylinder, above_it, outside };
  places place_of(const voxel_position& at, const normal_axis& axis) const {
    const normal_axis::place place = axis.of(at);
    const double above = height_ < 0 ? -place.height : place.height;
    if (above > std::abs(height_)) return above_it;
    return above < -0.5 || place.radius > radius_ ? outside : in_cylinder;
  }

  // The neighbours of a voxel with this normal that lie outside its cylinder.
  uint32_t steps_out(uint16_t normal) {
    constexpr uint32_t known = uint32_t{1} << 31;
    const std::atomic_ref noted(first_steps_[normal]);
    uint32_t steps = noted.load(std::memory_order_relaxed);
    if (steps == 0) {
      const normal_axis axis({}, normal);
      steps = known;
      for (size_t i = 0; i < all_neighbours.size(); ++i) {
        if (place_of(all_neighbours[i], axis) == outside) steps |= uint32_t{1} << i;
      }
      noted.store(steps, std::memory_order_relaxed);
    }
    return steps & ~known;
  }

  // Is there a polyp that begins here? mine->found are its voxels.
  bool find_patch(const voxel_position& seed, uint16_t normal, notes* mine) const {
    const normal_axis axis(seed, normal);
    mine->start(seed);
    mine->set(seed, notes::taken);
    mine->found.assign(1, seed);
    // The last ones first: that leads out of the cylinder soonest.
    std::vector<voxel_position>& waiting = mine->waiting;
    waiting.assign(1, seed);
    bool leaves = false;
    while (!waiting.empty() && !leaves) {
      const voxel_position from = waiting.back();
      waiting.pop_back();
      each_member_around(surface_, from, [&](const voxel_position& at) {
        if (leaves || (*mine)[at] != notes::unknown) return;
        const places place = place_of(at, axis);
        leaves = place == outside;
        mine->set(at, place == in_cylinder ? notes::taken : notes::border);
        if (place != in_cylinder) return;
        mine->found.push_back(at);
        waiting.push_back(at);
      });
    }
    return !leaves;
  }

  const voxels<uint16_t> grey_;
  const voxel_mask& members_;
  framed_mask surface_;
  const double height_, radius_;
  std::vector<uint32_t> first_steps_;  // by the normal; 0: not asked for yet
};

}  // namespace

int mod_command_tagsort_markcg_polyp(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(zmax rmax [from to])");
  call.reads("Norm");
  call.writes("Class");
  const int height = call.int_in(-500, 500, "zmax=0..-+500");
  const int radius = call.int_in(-500, 500, "rmax=0..-+500");
  const uint32_t from = call.class_set("fromset", SET_INPUT), to = call.class_set("toset", SET_OUTPUT);
  const class_change change = call.map_classes(from, to, "No valid input classes.", call.disjoint);
  if (call.answered()) return 0;
  call.change_found(change, [&](const voxel_block& block, const voxel_mask& members, voxel_mask* found) {
    polyp_search(block, members, 0.1 * height, 0.1 * radius).run(found);
  });
  return answer_search(&call, "Marking polyps", height, radius);
}
