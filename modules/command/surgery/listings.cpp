// Lists voxels as text in a file that is open already, for programs that make meshes of patches. A patch is
// what has the same grey value and the same depth.
#include <algorithm>
#include <bit>
#include <charconv>
#include <climits>
#include <string>
#include <vector>

#include "core/descriptor.h"
#include "core/tokenise.h"
#include "modules/command/surgery/surgery.h"
#include "processing/framed_mask.h"
#include "processing/voxel_fill.h"

namespace {

constexpr const char* no_classes = "No valid in/output classes.";

void append(std::string* text, int64_t number) {
  char digits[24];
  text->append(digits, std::to_chars(digits, digits + sizeof digits, number).ptr);
}

void append(std::string* text, const voxel_position& at) {
  append(text, at.x);
  *text += ' ';
  append(text, at.y);
  *text += ' ';
  append(text, at.z);
}

// Writes what list(z, &text) makes of each slice, in order. The workers share a few slices at a time.
template <class List>
void list_slices(const char* title, int slices, int descriptor, const List& list) {
  constexpr int at_once = 32;
  const waitbar progress(title, slices);
  std::vector<std::string> texts(at_once);
  for (int first = 0; first < slices && !operation_aborted(); first += at_once) {
    const int count = std::min(at_once, slices - first);
    parallel_bands(count, 1, [&](int64_t from, int64_t to, int worker) {
      for (int64_t i = from; i < to && !operation_aborted(); ++i) {
        texts[i].clear();
        list(first + static_cast<int>(i), &texts[i]);
        waitbarUpdate(worker, 1, 0);
      }
    });
    if (operation_aborted() || descriptor < 0) continue;
    for (int i = 0; i < count; ++i) write_descriptor(descriptor, texts[i]);
  }
}

// The patch that a voxel belongs to.
uint32_t patch_of(const voxel_block& block, const voxel_position& at) {
  return uint32_t{block.depth(at.x, at.y, at.z)} << 16 | block.grey(at.x, at.y, at.z);
}

void append_patch(std::string* text, const voxel_position& at, uint32_t patch) {
  append(text, at);
  *text += " (";
  append(text, patch & 0xffff);
  *text += ' ';
  append(text, patch >> 16);
  *text += ')';
}

// Which patches lie near each voxel of a set: those that touch it, then also those that touch its neighbours,
// and so on.
class nearby_patches {
 public:
  using patches = std::vector<uint32_t>;  // sorted

  nearby_patches(const voxel_block& block, const voxel_mask& members, const voxel_mask& patched)
      : block_(block), members_(members), near_(members), others_(patched), first_of_row_{0} {
    for (int z = 0; z < members.depth; ++z) {
      for (int y = 0; y < members.height; ++y) {
        first_of_row_.push_back(first_of_row_.back() + count_marked(members.row(y, z), members.words));
      }
    }
    found_.resize(first_of_row_.back());
    next_.resize(found_.size());
    each_member([this](const voxel_position& at, size_t number) {
      each_marked(others_, at,
                  [&](const voxel_position& to) { found_[number].push_back(patch_of(block_, to)); });
      tidy(&found_[number]);
    });
  }

  // Each voxel learns what its neighbours know.
  void spread() {
    each_member([this](const voxel_position& at, size_t number) {
      patches& mine = next_[number];
      mine = found_[number];
      each_marked(near_, at, [&](const voxel_position& to) {
        const patches& theirs = found_[number_of(to)];
        if (theirs.empty() || std::ranges::includes(mine, theirs)) return;
        mine.insert(mine.end(), theirs.begin(), theirs.end());
        tidy(&mine);
      });
    });
    found_.swap(next_);
    ++steps_;
  }

  // The voxel itself is none of what lies near it, though its neighbours know it.
  patches at(const voxel_position& at) const {
    patches found = found_[number_of(at)];
    if (steps_ == 0 || !others_.has(at)) return found;
    const auto own = std::ranges::lower_bound(found, patch_of(block_, at));
    if (own != found.end() && *own == patch_of(block_, at) && !has_others_of_its_patch(at)) found.erase(own);
    return found;
  }

 private:
  static void tidy(patches* some) {
    std::ranges::sort(*some);
    some->erase(std::unique(some->begin(), some->end()), some->end());
  }

  template <class Body>
  static void each_marked(const framed_mask& mask, const voxel_position& at, const Body& body) {
    for (uint32_t left = mask.neighbours(at); left; left &= left - 1) {
      const voxel_position& step = all_neighbours[std::countr_zero(left)];
      body({at.x + step.x, at.y + step.y, at.z + step.z});
    }
  }

  size_t number_of(const voxel_position& at) const {
    const uint64_t* const row = members_.row(at.y, at.z);
    const size_t word = at.x / 64;
    return first_of_row_[static_cast<size_t>(at.z) * members_.height + at.y] + count_marked(row, word) +
           std::popcount(row[word] & ((uint64_t{1} << at.x % 64) - 1));
  }

  template <class Body>
  void each_member(const Body& body) const {
    parallel_bands(members_.depth, 1, [&](int64_t first, int64_t last, int) {
      for (int z = static_cast<int>(first); z < last && !abort_wanted(); ++z) {
        size_t number = first_of_row_[static_cast<size_t>(z) * members_.height];
        for (int y = 0; y < members_.height; ++y) {
          members_.each_in_row(y, z, [&](int x) { body({x, y, z}, number++); });
        }
      }
    });
  }

  // As far as was searched.
  bool has_others_of_its_patch(const voxel_position& start) const {
    const uint32_t patch = patch_of(block_, start);
    std::vector<voxel_position> reached = {start};
    size_t from = 0;
    for (int step = 0; step <= steps_; ++step) {
      const size_t end = reached.size();
      for (; from < end; ++from) {
        bool found = false;
        each_marked(others_, reached[from], [&](const voxel_position& to) {
          found |= !(to == start) && patch_of(block_, to) == patch;
        });
        if (found) return true;
        const voxel_position at = reached[from];
        each_marked(near_, at, [&](const voxel_position& to) {
          if (std::ranges::find(reached, to) == reached.end()) reached.push_back(to);
        });
      }
    }
    return false;
  }

  const voxel_block& block_;
  const voxel_mask& members_;
  const framed_mask near_, others_;
  std::vector<size_t> first_of_row_;
  std::vector<patches> found_, next_;  // by the voxel's number among the members
  int steps_ = 0;
};

}  // namespace

int mod_command_surgery_find_neighbours(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(startvoxel from to cornercol outfd)");
  call.writes("Class");
  voxel_position seed = {};
  call.read("startvoxel", parse_getintvector, &seed.x, &seed.y, &seed.z);
  const std::vector<voxel_block> blocks = call.blocks();
  if (!blocks.empty() && !contains(blocks.front().classes, seed)) call.invalid("Coords out of range.");
  const uint32_t from = call.class_set("from"), to = call.class_set("to");
  const class_selection corners = call.class_set("corner");
  int descriptor = 1;
  if (!call.optional_read(parse_getsint, &descriptor) || descriptor < 0) descriptor = 1;
  const class_change change = call.map_classes(from, to, no_classes, call.disjoint);
  if (call.answered() || blocks.empty()) return 0;

  const voxels<uint8_t>& classes = blocks.front().classes;
  std::string text;
  const auto list_corner = [&](size_t voxel) {
    if (!corners.has(classes.data[voxel])) return;
    const size_t slice = classes.slice_size(), in_slice = voxel % slice;
    append(&text, {static_cast<int>(in_slice % classes.width), static_cast<int>(in_slice / classes.width),
                   static_cast<int>(voxel / slice)});
    text += '\n';
  };
  const size_t start = &classes(seed.x, seed.y, seed.z) - classes.data;
  list_corner(start);
  const bool start_changes = change.from().has(classes.data[start]);
  classes.data[start] = change[classes.data[start]];
  voxel_fill fill(classes.width, classes.height, classes.depth);
  fill.start(seed);
  int64_t count = 0;
  while (fill.spread([&](size_t, size_t voxel) {
    list_corner(voxel);
    uint8_t& value = classes.data[voxel];
    if (!change.from().has(value)) return false;
    value = change[value];
    return true;
  })) {
    count += fill.size();
    if (abort_wanted()) break;
    if (text.size() < size_t{1} << 16) continue;
    write_descriptor(descriptor, text);
    text.clear();
  }
  write_descriptor(descriptor, text);
  if (start_changes) call.mark_changed();
  return call.voxels_changed(count);
}

int mod_command_surgery_find_dg_neighbours(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(inputset outfd)");
  for (const char* field : {"Class", "Depth", "Norm"}) call.reads(field);
  const uint32_t set = call.class_set("set not given");
  const int descriptor = call.int_in(INT_MIN, INT_MAX, "outfd not given (1 for stdout)");
  const std::vector<voxel_block> blocks = call.blocks();
  if (blocks.empty()) return 0;
  const voxel_block& block = blocks.front();
  const voxel_mask members(block.classes, set);
  list_slices("Find DG Neighbours", block.slices, descriptor, [&](int z, std::string* text) {
    const auto list_neighbours = [&](const voxel_position& at) {
      const uint32_t patch = patch_of(block, at);
      for (int nz = std::max(z - 1, 0); nz <= std::min(z + 1, block.slices - 1); ++nz) {
        for (int y = std::max(at.y - 1, 0); y <= std::min(at.y + 1, block.height - 1); ++y) {
          for (int x = std::max(at.x - 1, 0); x <= std::min(at.x + 1, block.width - 1); ++x) {
            const uint32_t other = patch_of(block, {x, y, nz});
            if (other == patch || !members.has(x, y, nz)) continue;
            append_patch(text, at, patch);
            *text += " - ";
            append_patch(text, {x, y, nz}, other);
            *text += '\n';
          }
        }
      }
    };
    for (int y = 0; y < block.height && !abort_wanted(); ++y) {
      members.each_in_row(y, z, [&](int x) { list_neighbours({x, y, z}); });
    }
  });
  return call.done();
}

int mod_command_surgery_find_dg_adjpatches(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(myset tempset patchset maxsteps minnum outfd)");
  for (const char* field : {"Class", "Depth", "Norm"}) call.reads(field);
  const uint32_t from = call.class_set("fromset"), temporary = call.class_set("tempset"),
                 patchset = call.class_set("patchset");
  const int steps = call.int_in(1, 20, "maxsteps=1..20");
  const int fewest = call.int_in(1, INT_MAX, "minnum>=1");
  const int descriptor = call.int_in(INT_MIN, INT_MAX, "outfd");
  // Nothing is marked on the way, but whoever gives the classes for that expects to hear when they are wrong.
  call.drop_protected(from, no_classes);
  if (!call.answered() && sets_number(temporary) == 0) call.forbid(no_classes);
  if (!call.answered() && !sets_are_disjoint(from, temporary)) {
    call.forbid("From and temp sets are not disjoint.");
  }
  const std::vector<voxel_block> blocks = call.blocks();
  if (blocks.empty()) return 0;
  const voxel_block& block = blocks.front();
  const voxel_mask members(block.classes, from), patched(block.classes, patchset);
  nearby_patches near(block, members, patched);
  for (int step = 1; step < steps && !operation_aborted(); ++step) near.spread();
  if (operation_aborted()) return call.stopped();
  list_slices("Find DG AdjPatches", block.slices, descriptor, [&](int z, std::string* text) {
    for (int y = 0; y < block.height && !abort_wanted(); ++y) {
      members.each_in_row(y, z, [&](int x) {
        const nearby_patches::patches found = near.at({x, y, z});
        if (found.size() < static_cast<size_t>(fewest)) return;
        append(text, {x, y, z});
        *text += ':';
        for (const uint32_t patch : found) {
          *text += ' ';
          append(text, patch);
        }
        *text += '\n';
      });
    }
  });
  return call.done();
}
