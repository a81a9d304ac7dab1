// Marks where classes meet, and lets them grow from there.
#include <algorithm>
#include <atomic>
#include <bit>
#include <span>
#include <vector>

#include "commands/voxel_call.h"
#include "modules/command/tagsort/border_sets.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/class_borders.h"
#include "processing/framed_mask.h"
#include "processing/mask_fill.h"

border_sets read_border_sets(voxel_call* call) {
  const uint32_t all = call->scratch_set();
  sets_all(all);
  const uint32_t from = call->class_set("inputset", SET_INPUT), to = call->class_set("outputset", all);
  return {from, to};
}

void need_border_sets(voxel_call* call, const border_sets& classes) {
  sets_andnot(classes.to, classes.from, classes.to);
  if (sets_number(classes.from) == 0 || sets_number(classes.to) == 0) {
    call->forbid("No valid in/output classes.");
  }
}

int mod_command_tagsort_markcc_border(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(inputset outset)");
  call.writes("Class");
  call.range_options();
  const border_sets classes = read_border_sets(&call);
  sets_andnot(classes.from, SET_PROTECTED, classes.from);
  need_border_sets(&call, classes);
  const auto find = [](const voxel_block& block, const voxel_mask& members, voxel_mask* found) {
    const waitbar progress("Flood start.", 1);
    mark_class_borders(block.classes, found);
    found->keep(members);
  };
  return call.counted(call.change_found({classes.from, classes.to}, find));
}

namespace {

// Lets voxels give their class, and more if wanted, to open ones around them, layer by layer. Where several
// reach one, the first in the queue has it, as if there were one queue and one worker.
class ordered_flood {
 public:
  ordered_flood(const voxel_block& block, const voxel_mask& sources, const voxel_mask& open, bool carries)
      : block_(block), carries_(carries), open_(open), first_(block.classes.size()), queue_(1) {
    sources.each([this](const voxel_position& at) {
      if (open_.neighbours(at)) queue_[0].push_back(at);
    });
    parallel_slabs(static_cast<int64_t>(block.classes.size()), [&](int64_t begin, int64_t end, int) {
      std::fill(first_.data() + begin, first_.data() + end, nobody);
    });
  }

  // Returns how many voxels the next layer has.
  int64_t spread() {
    const std::vector<piece> pieces = cut_queue();
    const auto count = static_cast<int64_t>(pieces.size());
    parallel_bands(count, 1, [&](int64_t i, int64_t, int) {
      const piece& mine = pieces[i];
      for (uint32_t k = 0; k < mine.size; ++k) {
        reached_[mine.number + k] = apply_for_neighbours(mine.voxels[k], mine.number + k);
      }
    });
    if (next_.size() < pieces.size()) next_.resize(pieces.size());
    parallel_bands(count, 1, [&](int64_t i, int64_t, int) {
      const piece& mine = pieces[i];
      const std::span<const uint32_t> reached(&reached_[mine.number], mine.size);
      size_t most = 0;
      for (const uint32_t neighbours : reached) most += std::popcount(neighbours);
      next_[i].reserve(most);
      for (uint32_t k = 0; k < mine.size; ++k) {
        take_neighbours(mine.voxels[k], mine.number + k, reached[k], &next_[i]);
      }
    });
    queue_.swap(next_);
    for (auto& part : next_) part.clear();
    int64_t taken = 0;
    for (const auto& part : queue_) taken += static_cast<int64_t>(part.size());
    return taken;
  }

 private:
  static constexpr uint32_t nobody = ~uint32_t{0};

  // A part of the queue for one worker.
  struct piece {
    const voxel_position* voxels;
    uint32_t size, number;  // the latter is that of the first in the whole queue
  };
  std::vector<piece> cut_queue() {
    constexpr size_t longest = 4096;
    std::vector<piece> pieces;
    uint32_t number = 0;
    for (const auto& part : queue_) {
      for (size_t i = 0; i < part.size(); i += longest) {
        const auto size = static_cast<uint32_t>(std::min(part.size() - i, longest));
        pieces.push_back({&part[i], size, number});
        number += size;
      }
    }
    if (reached_.size() < number) reached_.resize(number);
    return pieces;
  }

  size_t index(const voxel_position& at) const {
    return (static_cast<size_t>(at.z) * block_.height + at.y) * block_.width + at.x;
  }
  // Calls body(position, index) for some of the neighbours. Returns those for which it is true.
  template <class Body>
  uint32_t each_of(uint32_t neighbours, const voxel_position& here, const Body& body) const {
    uint32_t chosen = 0;
    for (; neighbours; neighbours &= neighbours - 1) {
      const int number = std::countr_zero(neighbours);
      const voxel_position& step = all_neighbours[number];
      const voxel_position next = {here.x + step.x, here.y + step.y, here.z + step.z};
      chosen |= static_cast<uint32_t>(body(next, index(next))) << number;
    }
    return chosen;
  }

  // Returns those that nobody before it in the queue had asked for yet.
  uint32_t apply_for_neighbours(const voxel_position& here, uint32_t number) {
    return each_of(open_.neighbours(here), here, [&](const voxel_position&, size_t at) {
      const std::atomic_ref first(first_[at]);
      uint32_t other = first.load(std::memory_order_relaxed);
      while (number < other) {
        if (first.compare_exchange_weak(other, number, std::memory_order_relaxed)) return true;
      }
      return false;
    });
  }

  void take_neighbours(const voxel_position& here, uint32_t number, uint32_t reached,
                       std::vector<voxel_position>* taken) {
    const size_t from = index(here);
    each_of(reached, here, [&](const voxel_position& next, size_t at) {
      if (first_[at] != number) return false;
      open_.clear_shared(next);
      block_.classes.data[at] = block_.classes.data[from];
      if (carries_) {
        block_.grey.data[at] = block_.grey.data[from];
        block_.depth.data[at] = block_.depth.data[from];
      }
      taken->push_back(next);
      return true;
    });
  }

  const voxel_block& block_;
  const bool carries_;
  framed_mask open_;
  const scratch<uint32_t> first_;                          // in the queue, of those that reach an open voxel
  std::vector<std::vector<voxel_position>> queue_, next_;  // in parts, which keep their memory
  std::vector<uint32_t> reached_;                          // by each of the queue: a bit for each neighbour
};

// Where all voxels give the same, it does not matter who comes first.
int64_t flood_with(uint8_t value, const voxel_block& block, const voxel_mask& sources, const voxel_mask& open,
                   int repeats) {
  mask_fill fill(open);
  fill.start(sources);
  for (int i = 0; i < repeats && fill.spread() && !operation_aborted(); ++i) waitbarUpdate(0, 1, 0);
  fill.mark(block.classes, class_change(value));
  return fill.count();
}

uint8_t only_class(uint32_t set) {
  const auto found =
      std::find_if(std::begin(sets), std::end(sets), [=](uint32_t word) { return word & set; });
  return static_cast<uint8_t>(found - std::begin(sets));
}

int flood_classes(voxel_call* call, bool carries) {
  call->writes("Class");
  if (carries) {
    call->writes("Depth");
    call->writes("Norm");
  }
  call->synopsis("(repeats inputset outset)");
  call->range_options();
  const int repeats = static_cast<int>(call->uint_in(1, 100000, "repeats=1..100000"));
  const border_sets classes = read_border_sets(call);
  sets_andnot(classes.to, SET_PROTECTED, classes.to);
  need_border_sets(call, classes);

  int64_t count = 0;
  for (const voxel_block& block : call->blocks()) {
    const waitbar progress("Flood start.", repeats);
    voxel_mask sources(block.width, block.height, block.slices);
    mark_class_borders(block.classes, &sources);
    sources.keep(voxel_mask(block.classes, classes.from));
    const voxel_mask open(block.classes, classes.to);
    if (!carries && sets_number(classes.from) == 1) {
      count += flood_with(only_class(classes.from), block, sources, open, repeats);
      continue;
    }
    ordered_flood growing(block, sources, open, carries);
    int64_t layer = 1;
    for (int i = 0; i < repeats && layer > 0 && !operation_aborted(); ++i) {
      count += layer = growing.spread();
      waitbarUpdate(0, 1, 0);
    }
  }
  return call->counted(count);
}

}  // namespace

int mod_command_tagsort_markcc_flood(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  return flood_classes(&call, false);
}

int mod_command_tagsort_markcc_flood_dg(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  return flood_classes(&call, true);
}
