// Thins objects to what holds them together.
#include <bit>
#include <vector>

#include "commands/voxel_call.h"
#include "modules/command/tagsort/border_sets.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/class_borders.h"
#include "processing/framed_mask.h"
#include "processing/simple_points.h"

namespace {

// Voxels leave one by one, in the order of a queue that begins with the borders: whoever loses a neighbour is
// asked again.
void thin(const voxels<const uint8_t>& classes, const voxel_mask& members, const simple_points& simple,
          voxel_mask* gone) {
  voxel_mask borders(members.width, members.height, members.depth);
  mark_class_borders(classes, &borders);
  borders.keep(members);
  std::vector<voxel_position> queue, next;
  borders.each([&](const voxel_position& at) { queue.push_back(at); });
  framed_mask object(members), waiting(borders);
  for (; !queue.empty() && !operation_aborted(); queue.swap(next)) {
    waitbarUpdate(0, 1, 0);
    next.clear();
    size_t asked = 0;
    for (const voxel_position& at : queue) {
      if (++asked % 4096 == 0 && abort_wanted()) return;
      // Otherwise nothing has changed around it since it was last asked, or it is gone.
      if (!waiting.has(at)) continue;
      waiting.clear(at);
      const uint32_t neighbours = object.neighbours(at);
      if (!simple.may_leave(neighbours) || sets[classes(at.x, at.y, at.z)] & SET_PROTECTED) continue;
      object.clear(at);
      gone->row(at.y, at.z)[at.x / 64] |= uint64_t{1} << at.x % 64;
      for (uint32_t left = neighbours; left; left &= left - 1) {
        const voxel_position& step = all_neighbours[std::countr_zero(left)];
        next.push_back({at.x + step.x, at.y + step.y, at.z + step.z});
        waiting.set(next.back());
      }
    }
  }
}

}  // namespace

int mod_command_tagsort_markcc_toposkel(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(inputset outset)");
  call.writes("Class");
  call.range_options();
  const border_sets classes = read_border_sets(&call);
  need_border_sets(&call, classes);
  if (call.answered()) return 0;
  const simple_points simple;
  const auto find = [&](const voxel_block& block, const voxel_mask& members, voxel_mask* gone) {
    const waitbar progress("Flood start.", block.slices);
    thin(block.classes, members, simple, gone);
  };
  if (!simple.complete()) return call.stopped();
  const int64_t count = call.change_found({classes.from, classes.to}, find);
  return operation_aborted() ? call.stopped() : call.counted(count);
}
