// Commands that work on the voxels of a volume: which blocks, which fields, which classes, and the loop.
//
//   // Gives the voxels of some classes whose grey value lies in a range the classes of another set.
//   int mod_command_tagsort_markcg(cmdentry* row, cmd_context* context, char* args) {
//     voxel_call call(row, context, args, "(min max [fromset [toset]])");  // result -1; 501
//     call.writes("Class");                                                // 550
//     call.reads("Norm");                                                  // 552
//     call.range_options();                                                // -s, -c, -a: 501, 504
//     const uint32_t min = call.uint_in(0, 65535, "min=0..65535");         // 506, parameter 1
//     const uint32_t max = call.uint_in(0, 65535, "to=0..65535");          // 506, parameter 2
//     const class_change change = call.class_map("No valid input classes.");  // 403
//     return call.remark("MarkCG", change, [greys = limits(min, max)](const voxel_row& row, int x) {
//       return greys.include(row.grey[x]);
//     });                                                                  // 305
//   }
//
// A command works on the first 3-D block of the current volume, unless it takes the range options. Each loop
// runs on the workers, slice by slice, shows its progress and stops at the abort key; what it has written by
// then is marked as changed like everything else. Once a call was answered its loops do nothing.
//
// What a command asks of a voxel's neighbours has to be asked before any of them changes: remark_after() and
// remark_found() decide first, then write, so that the result does not depend on the workers.
#pragma once

#include <algorithm>
#include <bit>
#include <optional>
#include <string>
#include <vector>

#include "commands/command_call.h"
#include "core/vectors.h"
#include "core/waitbar.h"
#include "processing/voxel_block.h"
#include "processing/voxel_mask.h"
#include "volume/sets.h"

// The numbers from one limit to the other, both included. When the second is the lower one, all outside them.
class limits {
 public:
  limits(uint32_t from, uint32_t to)
      : lowest_(std::min(from, to)), extent_(std::max(from, to) - lowest_), outside_(to < from) {}
  bool include(uint32_t value) const { return (value - lowest_ <= extent_) != outside_; }

 private:
  uint32_t lowest_, extent_;
  bool outside_;
};

// The row of a command that changes voxels.
constexpr cmdentry voxel_command(const char* name, const char* help, cmd_handler handler) {
  cmdentry row;
  row.name = name;
  row.help = help;
  row.handler = handler;
  row.volume_flags = VOLUME_CHANGED;
  return row;
}

class ZT_API_CLASS voxel_call : public command_call {
 public:
  enum results { counts, no_result };  // commands without a result leave the variable as it is

  // The result is -1 until there is another one.
  voxel_call(const cmdentry* row, cmd_context* context, char* args, results result = counts);
  voxel_call(const cmdentry* row, cmd_context* context, char* args, const char* synopsis,
             arguments need = required);

  // Fields that the current volume must have: 552 "Norm", 550 "Class", 551 "Depth".
  void reads(const char* name);
  void writes(const char* name);

  // Takes the options -s, -c and -a, which choose the blocks, and yields the others like option(). Behind the
  // last one 504 if they chose no volume.
  char range_options(const char* own = "", other_letters others = refused);
  // The same as the option -s, for commands that always work there. Without a view it is the first block.
  void take_selected_point();
  const voxel_range* range() const { return range_ ? &*range_ : nullptr; }
  voxelfield* volume() const { return gone_ ? nullptr : range_ ? range_->volume : curvoxelfield; }

  // Three numbers, the parameters 1 to 3, that are a voxel of the volume.
  voxel_position position();
  // Three numbers that make a point or a direction.
  vector3 vector(const char* what);

  // Reads the classes to change and those that they become; when they are not given, the input and the output
  // set stand in for them. Protected classes are left out. 403 with the text when one of the two is empty.
  class_change class_map(const char* none);
  // The same for sets that were read before. Some commands cannot work with a class that is in both.
  enum overlaps { may_overlap, disjoint };
  class_change map_classes(uint32_t from, uint32_t to, const char* none, overlaps rule = may_overlap);

  // The blocks to work on, which the command writes from now on. None, if one of its fields is missing there.
  std::vector<voxel_block> blocks();

  // Marks what was written so far and shows it in a frame. Other commands may run meanwhile, so the blocks
  // must be asked for again. False, and 504, when the volume is gone or
  // has other sizes; then the call has neither volume nor blocks.
  bool show_work();
  // The same for commands that need the picture: see draw_current_view().
  view* draw_view();

  // Calls body(slice, mine) for all slices of the blocks; see processing/voxel_block.h.
  template <class State, class Body>
  State each_slice(const char* title, const State& empty, const Body& body) {
    return ::each_slice(title, blocks(), empty, body);
  }
  // Adds up what body(row) returns for all rows.
  template <class Body>
  int64_t each_row(const char* title, Body body);
  // Counts the voxels for which body(row, x) returns true.
  template <class Body>
  int64_t each_voxel(const char* title, Body body);

  // These answer 305. The voxels that change() selects and for which where(row, x) holds go to their targets,
  template <class Where>
  int remark(const char* title, const class_change& change, Where where);
  // at once, when all of them are known: where(row, x) sees the classes as they were;
  template <class Where>
  int remark_after(const char* title, const class_change& change, Where where);
  // or those that find(block, members, &found) finds in each block; `found` begins empty;
  template <class Find>
  int remark_found(const class_change& change, const Find& find) {
    return voxels_changed(change_found(change, find));
  }
  // those of some classes take the value(row, x), cut to the field's width. Without "Class" all do.
  template <class Value>
  int set_grey(const char* title, const class_selection& from, Value value);
  template <class Value>
  int set_depth(const char* title, const class_selection& from, Value value);

  // remark_found() without the answer: returns the count.
  template <class Find>
  int64_t change_found(const class_change& change, const Find& find);

 private:
  struct field_need {
    const char* name;
    bool written;
  };
  extrafield* field_at_work(const char* name) const;
  view* let_others_run(view* (*draw)());
  template <auto Field, class Value>
  int set_field(const char* title, const class_selection& from, Value value);

  std::vector<field_need> needs_;
  std::optional<voxel_range> range_;
  bool gone_ = false;
};

template <class Body>
int64_t voxel_call::each_row(const char* title, Body body) {
  return each_slice(title, int64_t{0}, [body](const slice_rows& slice, int64_t& sum) mutable {
    for (const voxel_row& row : slice) sum += body(row);
  });
}

template <class Body>
int64_t voxel_call::each_voxel(const char* title, Body body) {
  return each_row(title, [body](const voxel_row& row) mutable {
    const int width = row.width();
    int count = 0;
    for (int x = 0; x < width; ++x) count += body(row, x) ? 1 : 0;
    return count;
  });
}

// The marked voxels among the 64 from x on for which where(x) holds. It is asked of all together unless few
// are marked or the row ends before.
template <class Where>
uint64_t marked_where(uint64_t marked, int x, int width, const Where& where) {
  if (x + 64 > width || std::popcount(marked) < 16) {
    for (uint64_t left = marked; left; left &= left - 1) {
      if (!where(x + std::countr_zero(left))) marked ^= left & -left;
    }
    return marked;
  }
  uint8_t holds[64];
  for (int i = 0; i < 64; ++i) holds[i] = where(x + i);
  return marked & packed_bits(holds);
}

// Marks the selected voxels of a row for which where(row, x) holds.
template <class Where>
void mark_where(const class_selection& selected, const voxel_row& row, Where& where, uint64_t* marks) {
  const int width = row.width();
  selected.mark(row.classes, width, marks);
  for (int x = 0; x < width; x += 64) {
    uint64_t& word = marks[x / 64];
    if (word) word = marked_where(word, x, width, [&](int at) { return where(row, at); });
  }
}

// A row of marks that each worker has, and its count.
struct marked_row {
  std::vector<uint64_t> marks;
  int64_t count = 0;

  explicit marked_row(const voxelfield* volume) : marks(volume ? (volume->size[0] + 63) / 64 : 0) {}
  void operator+=(const marked_row& other) { count += other.count; }
};

template <class Where>
int voxel_call::remark(const char* title, const class_change& change, Where where) {
  if (answered()) return 0;
  const auto body = [=](const slice_rows& slice, marked_row& mine) mutable {
    for (const voxel_row& row : slice) {
      mark_where(change.from(), row, where, mine.marks.data());
      change.apply(row.classes, row.width(), mine.marks.data());
      mine.count += count_marked(mine.marks.data(), mine.marks.size());
    }
  };
  return voxels_changed(each_slice(title, marked_row(volume()), body).count);
}

template <class Find>
int64_t voxel_call::change_found(const class_change& change, const Find& find) {
  int64_t count = 0;
  for (const voxel_block& block : blocks()) {
    if (operation_aborted()) break;
    const voxel_mask members(block.classes, change.from());
    voxel_mask found(block.width, block.height, block.slices);
    found.clear();
    find(block, members, &found);
    change.apply(block.classes, found);
    count += found.count();
  }
  return count;
}

template <class Where>
int voxel_call::remark_after(const char* title, const class_change& change, Where where) {
  return remark_found(change, [&](const voxel_block& block, const voxel_mask&, voxel_mask* found) {
    ::each_slice(title, {block}, 0, [=, &change](const slice_rows& slice, int&) mutable {
      for (const voxel_row& row : slice) mark_where(change.from(), row, where, found->row(row.y, row.z));
    });
    if (operation_aborted()) found->clear();  // half a decision is none
  });
}

template <auto Field, class Value>
int voxel_call::set_field(const char* title, const class_selection& from, Value value) {
  if (answered()) return 0;
  const auto body = [=](const slice_rows& slice, marked_row& mine) mutable {
    for (const voxel_row& row : slice) {
      const int width = row.width();
      auto* const target = row.*Field;
      const auto set = [&](int x) {
        target[x] = static_cast<std::remove_reference_t<decltype(*target)>>(value(row, x));
      };
      if (!row.classes) {
        for (int x = 0; x < width; ++x) set(x);
        mine.count += width;
        continue;
      }
      from.mark(row.classes, width, mine.marks.data());
      for (size_t i = 0; i < mine.marks.size(); ++i) {
        const int x = static_cast<int>(i) * 64;
        if (mine.marks[i] == ~uint64_t{0}) {
          for (int j = 0; j < 64; ++j) set(x + j);
        } else {
          for (uint64_t left = mine.marks[i]; left; left &= left - 1) set(x + std::countr_zero(left));
        }
      }
      mine.count += count_marked(mine.marks.data(), mine.marks.size());
    }
  };
  return voxels_done(each_slice(title, marked_row(volume()), body).count);
}

template <class Value>
int voxel_call::set_grey(const char* title, const class_selection& from, Value value) {
  return set_field<&voxel_row::grey>(title, from, value);
}

template <class Value>
int voxel_call::set_depth(const char* title, const class_selection& from, Value value) {
  return set_field<&voxel_row::depth>(title, from, value);
}
