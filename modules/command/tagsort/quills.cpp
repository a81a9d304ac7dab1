// Marks where straight lines end that leave a surface through equal grey values.
#include <atomic>
#include <cmath>

#include "commands/voxel_call.h"
#include "core/tokenise.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/surface_normals.h"

namespace {

constexpr const char* no_classes = "No valid input/output classes.";

struct quill_rules {
  double sigma = 2;
  uint32_t radius = 4;  // how far the object around a voxel counts for the direction of its quill
  double shortest = 0;  // of the directions
  uint32_t step = 3;    // between the grey values of neighbours; more ends the quill
  uint32_t longest = 30;
};

// Quills of several workers cross.
void add(const voxel_mask& mask, const voxel_position& at) {
  std::atomic_ref(mask.row(at.y, at.z)[at.x / 64])
      .fetch_or(uint64_t{1} << at.x % 64, std::memory_order_relaxed);
}

// Marks the voxels that it leads through, and the one behind the step between grey values, if there is one.
void grow_quill(const voxels<uint16_t>& grey, const voxel_position& root, const vector3& direction,
                const quill_rules& rules, const voxel_mask& passed, const voxel_mask& ends) {
  int before = grey(root.x, root.y, root.z);
  for (uint32_t k = 1; k <= rules.longest; ++k) {
    const auto whole = [k](int from, double by) { return static_cast<int>(from + 0.5 + k * by); };
    const voxel_position at = {whole(root.x, direction.x), whole(root.y, direction.y),
                               whole(root.z, direction.z)};
    if (!contains(grey, at)) return;
    const int here = grey(at.x, at.y, at.z);
    if (static_cast<uint32_t>(std::abs(here - before)) > rules.step) return add(ends, at);
    add(passed, at);
    before = here;
  }
}

void mark_quills(const voxel_block& block, uint32_t border, uint32_t inner, const quill_rules& rules,
                 const voxel_mask& passed, const voxel_mask& ends) {
  const nearby_mass object(rules.sigma, static_cast<int>(rules.radius));
  const voxel_mask roots(block.classes, border), mass(block.classes, inner);
  const mass_directions towards("Hedgehog", object, roots, mass);
  if (operation_aborted()) return;
  each_slice("Hedgehog", {block}, 0, [&](const slice_rows& slice, int&) {
    for (const voxel_row& row : slice) {
      if (abort_wanted()) return;
      towards.each(row.y, row.z, [&](int x, const vector3& inwards) {
        const vector3 away = -inwards;
        const double size = length(away);
        if (size < rules.shortest) return;
        grow_quill(block.grey, {x, row.y, row.z}, size > 0 ? 1 / size * away : vector3{1, 0, 0}, rules,
                   passed, ends);
      });
    }
  });
}

}  // namespace

int mod_command_tagsort_hedgehog(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Class");
  call.reads("Norm");
  call.synopsis(
      "[outputset] [innerset] [sigma] [sigmago] [minnorm] [mindelta] [maxquill] [out] [quill] [tip]",
      call.optional);
  const uint32_t border = call.scratch_set(), inner = call.scratch_set();
  if (!call.optional_read(parse_getset, border)) sets_copy(SET_OUTPUT, border);
  if (!call.optional_read(parse_getset, inner)) sets_copy(SET_INPUT, inner);
  quill_rules rules;
  if (call.optional_read(parse_getdouble, &rules.sigma) && !(std::abs(rules.sigma) > 0))
    call.invalid("sigma");
  if (call.optional_read(parse_getuint, &rules.radius) && (rules.radius < 1 || rules.radius > 20)) {
    call.invalid("sigmago=1..20");
  }
  if (call.optional_read(parse_getdouble, &rules.shortest) && std::isnan(rules.shortest)) {
    call.invalid("minnorm");
  }
  call.optional_read(parse_getuint, &rules.step);
  call.optional_read(parse_getuint, &rules.longest);
  const uint32_t out = call.scratch_set(), quill = call.scratch_set(), tip = call.scratch_set();
  for (const uint32_t set : {out, quill, tip}) {
    if (!call.optional_read(parse_getset, set)) sets_zero(set);
  }
  call.drop_protected(border, no_classes);
  if (sets_number(inner) == 0) call.forbid(no_classes);
  sets_andnot(out, SET_PROTECTED, out);
  sets_andnot(quill, SET_PROTECTED, quill);
  if (call.answered()) return 0;

  const class_change out_to_quill(out, quill), out_to_tip(out, tip), quill_to_tip(quill, tip);
  int64_t count = 0;
  for (const voxel_block& block : call.blocks()) {
    const voxel_mask passed(block.classes, class_selection(0)), ends(block.classes, class_selection(0));
    mark_quills(block, border, inner, rules, passed, ends);
    if (operation_aborted()) break;
    // Where a quill ends and others pass, the end counts. Without classes for them voxels stay as they are.
    const uint32_t none = 0;
    voxel_mask new_tips(block.classes, sets_number(tip) ? out : none);
    voxel_mask old_quills(block.classes, sets_number(tip) ? quill : none);
    voxel_mask new_quills(block.classes, sets_number(quill) ? out : none);
    new_tips.keep(ends);
    old_quills.keep(ends);
    old_quills.remove(new_tips);
    new_quills.keep(passed);
    new_quills.remove(new_tips);
    quill_to_tip.apply(block.classes, old_quills);
    out_to_tip.apply(block.classes, new_tips);
    out_to_quill.apply(block.classes, new_quills);
    count += new_tips.count() + new_quills.count();
  }
  return call.voxels_changed(count);
}
