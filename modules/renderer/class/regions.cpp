#include "modules/renderer/class/regions.h"

#include <array>
#include <optional>
#include <string>

#include "commands/growth_arguments.h"
#include "core/big_memory.h"
#include "core/tokenise.h"
#include "language/results.h"
#include "processing/mask_fill.h"
#include "view/view.h"
#include "view/volumes_in_view.h"

namespace {

constexpr int tag_bits = 12;
constexpr uint16_t below_tag = 0xfff;

// The tags of a block as bytes, so that whatever works on classes works on them.
class tags {
 public:
  explicit tags(const voxels<uint16_t>& norm)
      : norm_(norm), bytes_(size()), as_classes{bytes_.data(), norm.width, norm.height, norm.depth} {
    in_parts([&](size_t i) { bytes_[i] = static_cast<uint8_t>(norm_.data[i] >> tag_bits); });
  }
  void write_back() const {
    in_parts([&](size_t i) {
      norm_.data[i] = static_cast<uint16_t>((norm_.data[i] & below_tag) | bytes_[i] << tag_bits);
    });
  }

 private:
  size_t size() const { return static_cast<size_t>(norm_.width) * norm_.height * norm_.depth; }
  template <class Body>
  void in_parts(const Body& body) const {
    parallel_slabs(static_cast<int64_t>(size()), [&](int64_t first, int64_t last, int) {
      for (int64_t i = first; i < last; ++i) body(static_cast<size_t>(i));
    });
  }

  const voxels<uint16_t> norm_;
  const scratch<uint8_t> bytes_;

 public:
  const voxels<uint8_t> as_classes;
};

int dilate(voxel_call* call, uint32_t half_axes) {
  call->writes("Norm");
  class_growth how;
  if (!read_growth(call, &how)) return 0;
  const tags block(call->blocks().front().grey);
  const int64_t count = grow_classes(block.as_classes, how, half_axes);
  block.write_back();
  return call->voxels_changed(count);
}

// Gives voxels another tag where the condition holds. Protected tags are changed, too.
template <class Where>
int remark_tags(voxel_call* call, const char* title, const Where& where) {
  const uint32_t from = call->class_set("fromset", SET_INPUT), to = call->class_set("toset", SET_OUTPUT);
  if (call->answered()) return 0;
  if (sets_number(from) == 0 || sets_number(to) == 0) return call->forbid("No valid input classes.");
  const class_change change(from, to);
  return call->voxels_changed(call->each_voxel(title, [=](const voxel_row& row, int x) {
    const auto tag = static_cast<uint8_t>(row.grey[x] >> tag_bits);
    if (!change.from().has(tag) || !where(row, x)) return false;
    row.grey[x] = static_cast<uint16_t>((row.grey[x] & below_tag) | change[tag] << tag_bits);
    return true;
  }));
}

// ---- The next voxel of some tags ----

struct search {
  int direction;    // 1 or -1
  int64_t from;     // not itself
  bool first_ones;  // only the first voxel of each area
};

// The index of the next voxel of the mask in that direction.
std::optional<int64_t> next_voxel(const voxel_mask& members, const search& how) {
  std::optional<mask_fill> areas;
  if (how.first_ones) areas.emplace(members);
  std::optional<int64_t> found;
  const auto look_at = [&](const voxel_position& at) {
    const int64_t index = (int64_t{at.z} * members.height + at.y) * members.width + at.x;
    if (areas) {
      if (!areas->start(at)) return;
      while (areas->spread()) {
      }
      areas->keep();
    }
    if (how.direction < 0 ? index < how.from : index > how.from && !found) found = index;
  };
  const int64_t slice = int64_t{members.width} * members.height;
  const int last_slice = how.direction < 0 ? static_cast<int>(how.from / slice) : members.depth - 1;
  const int first_slice = how.direction > 0 && !areas ? static_cast<int>(how.from / slice) : 0;
  for (int z = first_slice; z <= last_slice && !(found && how.direction > 0) && !abort_wanted(); ++z) {
    for (int y = 0; y < members.height; ++y) {
      members.each_in_row(y, z, [&](int x) { look_at({x, y, z}); });
    }
  }
  return found;
}

}  // namespace

int mod_render_class_dilate(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  return dilate(&call, all_half_axes);
}

int mod_render_class_halfdilate(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  return dilate(&call, towards_increasing);
}

int mod_render_class_halfdilate1d(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  return dilate(&call, read_half_axes(&call));
}

int mod_render_class_markcc(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Norm");
  call.synopsis("fromset [toset]");
  return remark_tags(&call, "CMarkCC", [](const voxel_row&, int) { return true; });
}

int mod_render_class_markcd(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Norm");
  call.reads("Depth");
  call.synopsis("(dmin dmax fromset toset)");
  const int lowest = call.int_in(0, 255, "low"), highest = call.int_in(0, 255, "high");
  return remark_tags(&call, "CMarkCD", [=](const voxel_row& voxels, int x) {
    return voxels.depth[x] >= lowest && voxels.depth[x] <= highest;
  });
}

int mod_render_class_fillconnected(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.writes("Norm");
  call.synopsis(" x y z targetset [sourceset]");
  const voxel_position seed = call.position();
  if (call.answered()) return 0;
  const tags block(call.blocks().front().grey);
  const uint8_t seed_tag = block.as_classes(seed.x, seed.y, seed.z);
  const uint32_t to = call.class_set("toset", SET_OUTPUT);
  const uint32_t from = call.scratch_set();
  if (parse_getset(call.cursor(), from) != 0 || sets_number(from) == 0) {
    sets_zero(from);
    sets[seed_tag] |= from;
  }
  int32_t steps = -1;
  if (parse_getsint(call.cursor(), &steps) != 0 || steps < -1) steps = -1;
  const class_change change = call.map_classes(from, to, "No valid in/output classes.", voxel_call::disjoint);
  if (call.answered()) return 0;

  mask_fill fill(voxel_mask(block.as_classes, change.from()));
  std::array<int32_t, 16> counts = {};
  if (fill.start(seed)) {
    for (int layer = 0; layer != steps && fill.spread() && !abort_wanted(); ++layer) {
    }
    fill.taken().each([&](const voxel_position& at) { ++counts[block.as_classes(at.x, at.y, at.z)]; });
    --counts[seed_tag];  // the seed does not count
    fill.mark(block.as_classes, change);
    block.write_back();
  }
  rc_set_intarray(context, static_cast<int>(counts.size()), counts.data());
  return call.ok();
}

int mod_render_class_findcolor(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.reads("Norm");
  call.synopsis("set [direction] [rep]");
  const uint32_t set = call.class_set("set");
  search how = {call.int_in(-1, 1, "dir=+1/-1", 1), 0, false};
  if (!call.answered() && how.direction == 0) call.invalid("dir=+1/-1");
  how.first_ones = call.int_in(0, 1, "checkrep=0/1", 0) != 0;
  view* const where = call.current_view();
  if (!call.answered() && sets_number(set) == 0) call.forbid("No class in set.");
  if (call.answered()) return 0;

  const voxelfield& volume = *call.volume();
  vector3 place = view_to_voxel(volume, *where)(where->vpos);
  clipvector2volume(&place, &volume);
  const int64_t width = volume.size[0], slice = width * volume.size[1];
  how.from = static_cast<int64_t>(place.z) * slice + static_cast<int64_t>(place.y) * width +
             static_cast<int64_t>(place.x);
  const tags block(call.blocks().front().grey);
  std::optional<int64_t> found;
  const auto consider = [&](const class_selection& wanted) {
    const std::optional<int64_t> next = next_voxel(voxel_mask(block.as_classes, wanted), how);
    if (next && (!found || (how.direction > 0 ? *next < *found : *next > *found))) found = next;
  };
  if (how.first_ones) {  // areas are of one tag each
    for (int tag = 0; tag < 16; ++tag) {
      if (sets[tag] & set) consider(class_selection::only(static_cast<uint8_t>(tag)));
    }
  } else {
    consider(set);
  }
  int at[] = {-1, -1, -1};
  if (found) {
    at[0] = static_cast<int>(*found % width);
    at[1] = static_cast<int>(*found % slice / width);
    at[2] = static_cast<int>(*found / slice);
    view_go_to_voxel(where, volume, at[0], at[1], at[2]);
  }
  rc_set_intvector(context, at[0], at[1], at[2]);
  where->changed |= VIEW_RERENDER;
  return call.ok((std::to_string(at[0]) + "," + std::to_string(at[1]) + "," + std::to_string(at[2])).c_str());
}
