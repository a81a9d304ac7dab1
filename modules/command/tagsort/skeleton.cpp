// Thins objects to what holds them together.
#include <algorithm>
#include <bit>
#include <vector>

#include "commands/voxel_call.h"
#include "modules/command/tagsort/border_sets.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/class_borders.h"
#include "processing/framed_mask.h"
#include "processing/row_order.h"
#include "processing/simple_points.h"

namespace {

// Voxels leave one by one, in the order of a queue that begins with the borders: whoever loses a neighbour is
// asked again, behind all who wait already.
//
// So the queue is the list of those that left in the round before, and each stands for its neighbours. What
// began in a slice stays a list of its own. The workers take these lists side by side, but in such an order
// of rows that the result is the same.
class thinning {
 public:
  // Fixed voxels never leave.
  thinning(const voxel_mask& members, const voxel_mask& borders, const voxel_mask& fixed,
           const simple_points& simple)
      : simple_(simple),
        height_(members.height),
        object_(members),
        waiting_(borders),
        fixed_(fixed),
        left_(members.depth),
        leaving_(members.depth) {}

  // Marks who has gone.
  void run(const voxel_mask& members, const voxel_mask& borders, voxel_mask* gone) {
    each_list(true, [&](int z, row_order* order) {
      for (int y = 0; y < height_; ++y) {
        if (!begin_rows(y, y, z, order)) return;
        borders.each_in_row(y, z, [&](int x) { ask(object_.place({x, y, z})); });
      }
    });
    // These left in the order of their places, and may be most voxels: no need for a list.
    object_.mark_missing(members, gone);
    each_list(true, [&](int z, row_order* order) {
      for (int y = 0; y < height_; ++y) {
        if (!begin_rows(std::max(y - 1, 0), std::min(y + 1, height_ - 1), z, order)) return;
        gone->each_in_row(y, z, [&](int x) { ask_around(object_.place({x, y, z}), &leaving_[z]); });
      }
    });
    for (size_t count; (count = take_turns()) > 0 && !operation_aborted();) {
      waitbarUpdate(0, 1, 0);
      constexpr size_t worth_workers = 5000;
      each_list(count >= worth_workers, [this](int z, row_order* order) { ask_around_left(z, order); });
    }
    object_.mark_missing(members, gone);
  }

 private:
  using places = std::vector<size_t>;
  static constexpr int reach = 2;  // voxels that are further apart have no neighbour in common

  // Calls body(list, order) for all lists.
  template <class Body>
  void each_list(bool with_workers, const Body& body) {
    const auto lists = static_cast<int64_t>(left_.size());
    row_order order(static_cast<int>(lists), height_, reach);
    const auto work = [&](int64_t first, int64_t last, int) {
      for (int i = static_cast<int>(first); i < last; ++i) {
        const row_order::guard whole(order, i);
        body(i, &order);
        if (!operation_aborted()) order.wait_for(height_ - 1, i);  // the lists before may not be through
      }
    };
    if (with_workers) {
      parallel_bands(lists, 1, work);
    } else {
      work(0, lists, 0);
    }
  }

  // Nothing before `first` follows in this list. False when the abort key was pressed.
  static bool begin_rows(int first, int last, int list, row_order* order) {
    order->wait_for(last, list);
    order->finish(first, list);
    return !abort_wanted();
  }

  void ask_around_left(int list, row_order* order) {
    constexpr size_t together = 64;
    struct rows {
      int first, last;
    };
    const places& left = left_[list];
    std::vector<rows> groups((left.size() + together - 1) / together);
    int first = height_ - 1;  // of this group and all behind it
    for (size_t i = groups.size(); i-- > 0;) {
      int last = 0;
      for (size_t j = i * together; j < std::min((i + 1) * together, left.size()); ++j) {
        const int y = object_.position(left[j]).y;
        first = std::min(first, y - 1);
        last = std::max(last, y + 1);
      }
      groups[i] = {std::max(first, 0), std::min(last, height_ - 1)};
    }
    for (size_t i = 0; i < groups.size(); ++i) {
      if (!begin_rows(groups[i].first, groups[i].last, list, order)) return;
      for (size_t j = i * together; j < std::min((i + 1) * together, left.size()); ++j) {
        ask_around(left[j], &leaving_[list]);
      }
    }
    left_[list] = {};
  }

  void ask_around(size_t place, places* leaving) {
    for (uint32_t next = waiting_.neighbours(place); next;) {
      const int neighbour = std::countr_zero(next);
      const size_t at = object_.next_to(place, neighbour);
      if (ask(at)) {
        leaving->push_back(at);
        next = waiting_.neighbours(place);  // who leaves lets others wait
      }
      next &= ~1U << neighbour;
    }
  }

  // Only who waits is asked: nothing has changed around the others, or they are gone.
  bool ask(size_t place) {
    waiting_.clear(place);
    if (!simple_.may_leave(object_.neighbours(place)) || fixed_.has(place)) return false;
    object_.clear(place);
    waiting_.add_around(place, object_);
    return true;
  }

  // Those who were leaving have left. Returns how many.
  size_t take_turns() {
    size_t count = 0;
    left_.swap(leaving_);
    for (const places& list : left_) count += list.size();
    return count;
  }

  const simple_points& simple_;
  const int height_;
  framed_mask object_, waiting_;
  const framed_mask fixed_;
  std::vector<places> left_, leaving_;
};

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
    voxel_mask borders(members.width, members.height, members.depth);
    mark_class_borders(block.classes, &borders);
    borders.keep(members);
    thinning object(members, borders, {block.classes, SET_PROTECTED}, simple);
    object.run(members, borders, gone);
  };
  if (!simple.complete()) return call.stopped();
  const int64_t count = call.change_found({classes.from, classes.to}, find);
  return operation_aborted() ? call.stopped() : call.counted(count);
}
