// Marks by what the current view shows.
#include <climits>
#include <map>

#include "commands/object_references.h"
#include "commands/voxel_call.h"
#include "core/tokenise.h"
#include "modules/command/tagsort/tagsort.h"
#include "view/projection.h"
#include "view/render.h"
#include "view/volumes_in_view.h"
#include "volume/volume_object.h"

namespace {

// Which pixels count: all of them, unless colours or depths are given.
struct pixel_test {
  ggi_color darkest = {0, 0, 0, 0}, brightest = {0xffff, 0xffff, 0xffff, 0xffff};
  int nearest = INT_MIN, farthest = INT_MAX;

  bool accepts(const rpix& pixel) const {
    const auto within = [](auto value, auto low, auto high) { return value >= low && value <= high; };
    return within(pixel.r, darkest.r, brightest.r) && within(pixel.g, darkest.g, brightest.g) &&
           within(pixel.b, darkest.b, brightest.b) && within(pixel.a, darkest.a, brightest.a) &&
           within(pixel.depth, nearest, farthest);
  }
};

struct picture_options {
  pixel_test pixels;
  bool marks_outside = false;
  bool only_visible = false;

  void read(voxel_call* call) {
    char** const cursor = call->cursor();
    while (const char letter = call->range_options("CDfo23")) {
      int failed = 0;
      if (letter == 'C') {
        failed = parse_getcolor_a(cursor, &pixels.darkest) || parse_getcolor_a(cursor, &pixels.brightest);
      } else if (letter == 'D') {
        failed = parse_getsint(cursor, &pixels.nearest) || parse_getsint(cursor, &pixels.farthest);
      } else if (letter == 'f') {  // scripts give a volume, which makes no difference
        voxelfield* volume = nullptr;
        failed = parse_getvolume(cursor, &volume);
      } else if (letter == 'o') {
        marks_outside = true;
      } else {
        only_visible = letter == '2';
      }
      if (failed) call->usage();
    }
  }
};

// What the pixels show of a volume.
struct seen_voxels {
  explicit seen_voxels(const voxels<uint8_t>& shown)
      : classes(shown), mask(shown.width, shown.height, shown.depth) {
    mask.clear();
  }
  voxels<uint8_t> classes;  // at the time that shows
  voxel_mask mask;
};

// Marks the voxels that the pixels show, in whatever volumes they are.
int64_t mark_visible(voxel_call* call, view* where, const picture<rpix>& pixels, const pixel_test& test,
                     const class_change& change) {
  std::map<voxelfield*, seen_voxels> seen;
  for (int y = 0; y < pixels.height; ++y) {
    for (int x = 0; x < pixels.width; ++x) {
      const rpix& pixel = pixels(x, y);
      if (!test.accepts(pixel)) continue;
      void* object = nullptr;
      const rvox* const hit = find_rvox(where, x, y, pixel.depth, &object);
      voxelfield* const volume = hit ? get_vf_from_objectptr(static_cast<MirelObject*>(object)) : nullptr;
      if (!volume) continue;
      auto entry = seen.find(volume);
      if (entry == seen.end()) {
        const ef_vector shown = view_get_selectedpoint(where, volume);
        entry = seen.emplace(volume, volume_block<uint8_t>(volume, "Class", shown)).first;
      }
      const voxels<uint8_t>& classes = entry->second.classes;
      const voxel_position at = {hit->x >> 16, hit->y >> 16, hit->z >> 16};
      if (classes && contains(classes, at) && change.from().has(classes(at.x, at.y, at.z)))
        entry->second.mask.add(at);
    }
  }
  int64_t count = 0;
  for (const auto& [volume, voxels] : seen) {
    const int64_t found = voxels.mask.count();
    if (found == 0) continue;
    count += found;
    change.apply(voxels.classes, voxels.mask);
    call->changes(extrafield_get_byname(&volume->fields, "Class"), volume);
    call->mark_changed();
  }
  return count;
}

}  // namespace

int mod_command_tagsort_markc_renderer(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Class");
  call.synopsis("([opts] from to)");
  picture_options options;
  options.read(&call);
  const uint32_t from = call.scratch_set(), to = call.scratch_set();
  if (!call.answered() && (parse_getset(call.cursor(), from) || parse_getset(call.cursor(), to)))
    call.usage();
  const class_change change = call.map_classes(from, to, "No valid input/output classes.");
  call.current_view();
  if (call.answered()) return 0;

  view* const where = call.draw_view();  // the last picture may show what another camera saw
  const picture<rpix> pixels(where ? where->fields : nullptr, right_eye.pixels);
  if (!where || !pixels) return call.fail("The view has no picture.");
  if (options.only_visible) {
    return call.voxels_changed(mark_visible(&call, where, pixels, options.pixels, change));
  }
  const voxelfield* const volume = call.volume();
  if (!volume) return call.fail("Cannot determine voxelfield.");
  const affine_map to_world = voxel_to_view(*volume, *where);
  const view_projection project(*where);
  return call.remark("MarkC_Renderer", change, [=](const voxel_row& at, int x) {
    const screen_point pixel = project(to_world({x + 0.5, at.y + 0.5, at.z + 0.5}));
    const bool in_picture =
        pixel && pixel.x >= 0 && pixel.x < pixels.width && pixel.y >= 0 && pixel.y < pixels.height;
    return in_picture ? options.pixels.accepts(pixels(pixel.x, pixel.y)) : options.marks_outside;
  });
}
