// Cleans classes: stray voxels take the class of most neighbours, the sides of an object are cleared.
#include <algorithm>
#include <bit>

#include "commands/object_references.h"
#include "commands/voxel_call.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/class_borders.h"
#include "processing/row_order.h"
#include "processing/voxel_lines.h"

namespace {

// Gives voxels the class that is most frequent in the cube around them, of equally frequent ones the highest.
// They change one after the other, and see those before them changed; row_order keeps this so.
class majority {
 public:
  majority(const voxels<uint8_t>& classes, const class_selection& replaced, const class_selection& allowed)
      : classes_(classes),
        replaced_(replaced),
        allowed_(allowed),
        asked_(classes.width, classes.height, classes.depth) {
    // In a cube of one class nothing changes, until something around it does.
    mark_class_borders(classes, &asked_);
    asked_.keep(voxel_mask(classes, replaced));
  }

  void run() {
    // A voxel sees one row further, and asks for voxels there: two slices must not do so in the same row.
    row_order order(classes_.depth, classes_.height, 2);
    parallel_bands(classes_.depth, 1, [&](int64_t first, int64_t, int worker) {
      const int z = static_cast<int>(first);
      const row_order::guard whole(order, z);
      uint8_t counts[256] = {};
      for (int y = 0; y < classes_.height && !operation_aborted(); ++y) {
        order.wait_for(y, z);
        uint64_t* const row = asked_.row(y, z);
        for (size_t i = 0; i < asked_.words; ++i) {
          while (row[i]) {
            const int x = static_cast<int>(i) * 64 + std::countr_zero(row[i]);
            row[i] &= row[i] - 1;
            relabel(x, y, z, counts);
          }
        }
        order.finish(y + 1, z);
      }
      waitbarUpdate(worker, 1, 0);
    });
  }

 private:
  void relabel(int x, int y, int z, uint8_t (&counts)[256]) {
    uint8_t found[27];
    int size = 0;
    const int first = std::max(x - 1, 0), last = std::min(x + 1, classes_.width - 1);
    for (int near_z = std::max(z - 1, 0); near_z <= std::min(z + 1, classes_.depth - 1); ++near_z) {
      for (int near_y = std::max(y - 1, 0); near_y <= std::min(y + 1, classes_.height - 1); ++near_y) {
        for (int near_x = first; near_x <= last; ++near_x) found[size++] = classes_(near_x, near_y, near_z);
      }
    }
    for (int i = 0; i < size; ++i) counts[found[i]] += allowed_.has(found[i]);
    uint8_t& own = classes_(x, y, z);
    int best = own, most = 0;
    for (int i = 0; i < size; ++i) {
      const int value = found[i], count = counts[value];
      if (count == 0 || count < most || (count == most && value <= best)) continue;
      best = value;
      most = count;
    }
    for (int i = 0; i < size; ++i) counts[found[i]] = 0;
    if (best == own) return;
    own = static_cast<uint8_t>(best);
    ask_later_ones(x, y, z);
  }

  void ask_later_ones(int x, int y, int z) {
    const auto ask = [&](int from, int row, int slice) {
      if (row < 0 || row >= classes_.height || slice >= classes_.depth) return;
      for (int i = std::max(from, 0); i <= std::min(x + 1, classes_.width - 1); ++i) {
        const uint64_t bit = replaced_.has(classes_(i, row, slice));
        asked_.row(row, slice)[i / 64] |= bit << i % 64;
      }
    };
    ask(x + 1, y, z);
    ask(x - 1, y + 1, z);
    for (int row = y - 1; row <= y + 1; ++row) ask(x - 1, row, z + 1);
  }

  const voxels<uint8_t> classes_;
  const class_selection replaced_, allowed_;
  voxel_mask asked_;
};

}  // namespace

int mod_command_tagsort_markcc_most(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.writes("Class");
  call.synopsis("set-to-destroy allowed-neighbour-set", call.optional);
  const uint32_t replaced = call.class_set("destroyset", SET_OUTPUT);
  const uint32_t allowed = call.class_set("allowedset", SET_INPUT);
  call.drop_protected(replaced, "No valid classes to destroy.");
  if (!call.answered() && sets_number(allowed) == 0) call.forbid("No valid neighbour classes.");
  for (const voxel_block& block : call.blocks()) {
    const waitbar progress("MarkCC_Most", block.slices);
    majority(block.classes, replaced, allowed).run();
  }
  return call.done("Markcc_most done");
}

int mod_command_tagsort_markcc_killside(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.writes("Class");
  call.synopsis("(axis stopat outside border dist)");
  int axis = 0;
  call.read("axis", parse_getaxis, &axis);
  const class_selection stops = call.class_set("stopat");
  const auto outside = static_cast<uint8_t>(call.uint_in(0, 255, "outside[class]"));
  const auto border = static_cast<uint8_t>(call.uint_in(0, 255, "border[class]"));
  const int distance = static_cast<int>(call.uint_in(0, 100, "distance=[0..100]"));

  // Clears what lies before the first stop.
  const auto clear_side = [=](auto begin, auto end) {
    const auto stop = std::find_if(begin, end, [&](uint8_t value) { return stops.has(value); });
    const auto edge = stop == end ? end : stop - std::min<ptrdiff_t>(distance, stop - begin);
    std::fill(begin, edge, outside);
    std::fill(edge, stop, border);
    return stop != end;
  };
  for (const voxel_block& block : call.blocks()) {
    count_lines("MarkCC_KillSide", block.classes, axis, [&](uint8_t* line, int length) {
      if (clear_side(line, line + length)) {
        clear_side(std::reverse_iterator(line + length), std::reverse_iterator(line));
      }
      return 0;
    });
  }
  return call.done((std::string("killed side ") + "xyz"[axis] + '.').c_str());
}
