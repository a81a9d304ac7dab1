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
//     const uint32_t from = call.class_map("No valid input classes.");     // 403
//     return call.remark("MarkCG", from, [greys = limits(min, max)](const voxel_row& row, int x) {
//       return greys.include(row.grey[x]);
//     });                                                                  // 305
//   }
//
// A command works on the first 3-D block of the current volume, unless it takes the range options. Each loop
// runs on the workers, slice by slice, shows its progress and stops at the abort key; what it has written by
// then is marked as changed like everything else. Once a call was answered its loops do nothing.
#pragma once

#include <algorithm>
#include <bit>
#include <optional>
#include <vector>

#include "commands/command_call.h"
#include "core/waitbar.h"
#include "processing/voxel_mask.h"
#include "volume/sets.h"

// One 3-D block of the standard fields. A field that the volume lacks is empty.
struct voxel_block {
  voxels<uint16_t> grey;
  voxels<uint8_t> classes, depth;
  ef_vector position;  // in the dimensions from the fourth on
};

// A row of one; null for a field that is empty.
struct voxel_row {
  uint16_t* grey;
  uint8_t* classes;
  uint8_t* depth;
  int y, z;
  const voxel_block* block;
};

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
  const voxel_range* range() const { return range_ ? &*range_ : nullptr; }
  voxelfield* volume() const { return range_ ? range_->volume : curvoxelfield; }

  // Three numbers, the parameters 1 to 3, that are a voxel of the volume.
  voxel_position position();

  // Reads the classes to change, which it returns, and those that they become; when they are not given, the
  // input and the output set stand in for them. Protected classes are left out. Fills `setmap`; 403 with the
  // text when one of the two is empty.
  uint32_t class_map(const char* none);
  // The same for sets that were read before. Some commands cannot work with a class that is in both.
  enum overlaps { may_overlap, disjoint };
  void map_classes(uint32_t from, uint32_t to, const char* none, overlaps rule = may_overlap);

  // The blocks to work on, which the command writes from now on. None, if one of its fields is missing there.
  std::vector<voxel_block> blocks();

  // Marks what was written so far and shows it in a frame. Other commands may run meanwhile, so the blocks
  // must be asked for again; false when the volume is gone or has other sizes.
  bool show_work();

  // Adds up what body(row) returns for all rows.
  template <class Body>
  int64_t each_row(const char* title, Body body);
  // Counts the voxels for which body(row, x) returns true.
  template <class Body>
  int64_t each_voxel(const char* title, Body body);

  // These answer 305. The voxels of some classes for which where(row, x) holds go where `setmap` sends them;
  template <class Where>
  int remark(const char* title, uint32_t from, Where where);
  // those of some classes take the value(row, x), cut to the field's width. Without "Class" all do.
  template <class Value>
  int set_grey(const char* title, uint32_t from, Value value);
  template <class Value>
  int set_depth(const char* title, uint32_t from, Value value);

 private:
  struct field_need {
    const char* name;
    bool written;
  };
  extrafield* field_at_work(const char* name) const;
  template <auto Field, class Value>
  int set_field(const char* title, uint32_t from, Value value);

  std::vector<field_need> needs_;
  std::optional<voxel_range> range_;
};

template <class Body>
int64_t voxel_call::each_row(const char* title, Body body) {
  const std::vector<voxel_block> all = blocks();
  if (all.empty()) return 0;
  const ef_vector& size = volume()->size;
  return count_slices(title, static_cast<int64_t>(all.size()) * size[2], [&](int64_t slice) {
    const voxel_block& block = all[slice / size[2]];
    const int z = static_cast<int>(slice % size[2]);
    Body mine = body;  // what others may write to would have to be read again for every voxel
    int64_t sum = 0;
    for (int y = 0; y < size[1]; ++y) {
      const size_t at = (static_cast<size_t>(z) * size[1] + y) * size[0];
      sum += mine(voxel_row{block.grey ? block.grey.data + at : nullptr,
                            block.classes ? block.classes.data + at : nullptr,
                            block.depth ? block.depth.data + at : nullptr, y, z, &block});
    }
    return sum;
  });
}

template <class Body>
int64_t voxel_call::each_voxel(const char* title, Body body) {
  const int width = volume() ? volume()->size[0] : 0;
  return each_row(title, [=](const voxel_row& row) {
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

template <class Where>
int voxel_call::remark(const char* title, uint32_t from, Where where) {
  if (answered()) return 0;
  const class_selection selection(from);
  const class_change change(from, setmap);
  const int width = volume()->size[0];
  std::vector<uint64_t> words((width + 63) / 64);
  return voxels_changed(each_row(title, [=](const voxel_row& row) mutable {
    selection.mark(row.classes, width, words.data());
    for (size_t i = 0; i < words.size(); ++i) {
      if (!words[i]) continue;
      words[i] =
          marked_where(words[i], static_cast<int>(i) * 64, width, [&](int x) { return where(row, x); });
    }
    change.apply(row.classes, width, words.data());
    return count_marked(words.data(), words.size());
  }));
}

template <auto Field, class Value>
int voxel_call::set_field(const char* title, uint32_t from, Value value) {
  if (answered()) return 0;
  const class_selection selection(from);
  const int width = volume()->size[0];
  std::vector<uint64_t> words((width + 63) / 64);
  return voxels_changed(each_row(title, [=](const voxel_row& row) mutable {
    auto* const target = row.*Field;
    const auto set = [&](int x) {
      target[x] = static_cast<std::remove_reference_t<decltype(*target)>>(value(row, x));
    };
    if (!row.classes) {
      for (int x = 0; x < width; ++x) set(x);
      return static_cast<int64_t>(width);
    }
    selection.mark(row.classes, width, words.data());
    for (size_t i = 0; i < words.size(); ++i) {
      const int x = static_cast<int>(i) * 64;
      if (words[i] == ~uint64_t{0}) {
        for (int j = 0; j < 64; ++j) set(x + j);
      } else {
        for (uint64_t left = words[i]; left; left &= left - 1) set(x + std::countr_zero(left));
      }
    }
    return count_marked(words.data(), words.size());
  }));
}

template <class Value>
int voxel_call::set_grey(const char* title, uint32_t from, Value value) {
  return set_field<&voxel_row::grey>(title, from, value);
}

template <class Value>
int voxel_call::set_depth(const char* title, uint32_t from, Value value) {
  return set_field<&voxel_row::depth>(title, from, value);
}
