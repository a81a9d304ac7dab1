// Lists voxels as text in a file that is open already, for programs that make meshes of patches. A patch is
// what has the same grey value and the same depth.
#include <algorithm>
#include <charconv>
#include <climits>
#include <string>
#include <vector>

#include "core/descriptor.h"
#include "core/tokenise.h"
#include "modules/command/surgery/nearby_patches.h"
#include "modules/command/surgery/surgery.h"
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

// Writes what list(i, &text) makes of each part, in order. The workers share a few parts at a time.
template <class List>
void list_parts(int parts, int at_once, int descriptor, const List& list) {
  std::vector<std::string> texts(at_once);
  for (int first = 0; first < parts && !operation_aborted(); first += at_once) {
    const int count = std::min(at_once, parts - first);
    parallel_bands(count, 1, [&](int64_t from, int64_t to, int worker) {
      for (int64_t i = from; i < to && !abort_wanted(); ++i) {
        texts[i].clear();
        list(first + static_cast<int>(i), &texts[i]);
        waitbarUpdate(worker, 1, 0);
      }
    });
    if (operation_aborted() || descriptor < 0) continue;
    for (int i = 0; i < count; ++i) write_descriptor(descriptor, texts[i]);
  }
}

void append_patch(std::string* text, const voxel_position& at, uint32_t patch) {
  append(text, at);
  *text += " (";
  append(text, patch & 0xffff);
  *text += ' ';
  append(text, patch >> 16);
  *text += ')';
}

// Lists the patches near each member in these rows, or in parts of them when they are too many at once.
void list_near(nearby_patches* near, const row_range& rows, size_t fewest, int descriptor) {
  if (operation_aborted()) return;
  if (!near->look_around(rows)) {
    row_range first = rows, second = rows;
    if (rows.end_slice - rows.first_slice > 1) {
      first.end_slice = second.first_slice = (rows.first_slice + rows.end_slice) / 2;
    } else {
      first.end_row = second.first_row = (rows.first_row + rows.end_row) / 2;
    }
    list_near(near, first, fewest, descriptor);
    return list_near(near, second, fewest, descriptor);
  }
  list_parts(rows.count(), 128, descriptor, [&](int i, std::string* text) {
    const int y = rows.first_row + i % rows.rows(), z = rows.first_slice + i / rows.rows();
    near->each_part(y, z, [&](int begin, int end, const std::vector<uint32_t>& labels) {
      if (labels.size() < fewest) return;
      std::string listed = ":";
      for (const uint32_t label : labels) {
        listed += ' ';
        append(&listed, label);
      }
      listed += '\n';
      for (int x = begin; x < end; ++x) {
        if (!near->is_member(x, y, z)) continue;
        append(text, {x, y, z});
        *text += listed;
      }
    });
  });
}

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
  const waitbar progress("Find DG Neighbours", block.slices);
  list_parts(block.slices, 32, descriptor, [&](int z, std::string* text) {
    const auto list_neighbours = [&](const voxel_position& at) {
      const uint32_t patch = patch_of(block, at);
      std::string start;
      for (int nz = std::max(z - 1, 0); nz <= std::min(z + 1, block.slices - 1); ++nz) {
        for (int y = std::max(at.y - 1, 0); y <= std::min(at.y + 1, block.height - 1); ++y) {
          for (int x = std::max(at.x - 1, 0); x <= std::min(at.x + 1, block.width - 1); ++x) {
            const uint32_t other = patch_of(block, {x, y, nz});
            if (other == patch || !members.has(x, y, nz)) continue;
            if (start.empty()) {
              append_patch(&start, at, patch);
              start += " - ";
            }
            *text += start;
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
  nearby_patches near(block, members, patched, steps);
  const waitbar progress("Find DG AdjPatches", int64_t{block.slices} * block.height);
  const int at_once = 8 + steps;  // what lies around them is looked at again for the next ones
  for (int z = 0; z < block.slices && !operation_aborted(); z += at_once) {
    list_near(&near, {z, std::min(z + at_once, block.slices), 0, block.height}, fewest, descriptor);
  }
  return call.done();
}
