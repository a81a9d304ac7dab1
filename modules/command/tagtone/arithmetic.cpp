// Arithmetic on grey values. Results keep their lowest 16 bits: what exceeds 65535 starts again at 0.
#include <cfloat>
#include <cmath>
#include <vector>

#include "commands/object_references.h"
#include "core/tokenise.h"
#include "modules/command/tagtone/tagtone.h"

static uint16_t whole(double value) {
  return std::abs(value) < 0x1p31 ? static_cast<uint16_t>(static_cast<int>(value)) : 0;
}

int mod_command_tagtone_grey_add(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Norm");
  call.synopsis("([offset] [class])");
  call.range_options("", call.end_options);
  const int offset = call.int_in(-65535, 65535, "offset=-65535..65535");
  if (call.rest()) call.reads("Class");
  const uint32_t from = call.class_set_or_all("class");
  call.drop_protected(from);
  call.need_greys(call.volume());
  return call.set_grey("MarkG_Add", from, [=](const voxel_row& at, int x) { return at.grey[x] + offset; });
}

int mod_command_tagtone_grey_mult(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Norm");
  call.synopsis("([factor] [class])");
  call.range_options("", call.end_options);
  const double factor = call.double_in(-10000, 10000, "mult=-10000..10000");
  if (call.rest()) call.reads("Class");
  const uint32_t from = call.class_set_or_all("class");
  call.drop_protected(from);
  call.need_greys(call.volume());
  return call.set_grey("MarkG_Add", from,
                       [=](const voxel_row& at, int x) { return static_cast<int>(at.grey[x] * factor); });
}

int mod_command_tagtone_markgg_delta(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([-i])", voxel_call::optional);
  call.reads("Norm");
  bool inverse = false;
  while (call.option("i")) inverse = true;
  if (call.answered()) return 0;
  // Not that of the view: files hold differences, and they are the volume's.
  extrafield* const grey = extrafield_get_byname(&curvoxelfield->fields, "Norm");
  if (!grey) return call.forbid("No grey field found.");
  call.changes(grey, curvoxelfield);
  extrafield_delta(grey, inverse);
  return call.ok();
}

namespace {

// Mixes a voxel with one that it is compared with. Without factors the difference, lifted to stay positive.
struct mixture {
  double reference, own, offset;

  explicit mixture(voxel_call* call)
      : reference(call->double_in(-DBL_MAX, DBL_MAX, "planefact", -1)),
        own(call->double_in(-DBL_MAX, DBL_MAX, "bgfact", 1)),
        offset(call->double_in(-DBL_MAX, DBL_MAX, "offset", reference < 0 || own < 0 ? 1000 : 0)) {}
};

}  // namespace

int mod_command_tagtone_markgg_planeadd(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(axis planenum [planefact] [bgfact] [offset])");
  call.writes("Norm");
  int axis = 0;
  call.read("axis", parse_getaxis, &axis);
  if (call.answered()) return 0;
  const int plane = static_cast<int>(call.uint_in(0, curvoxelfield->size[axis] - 1, "planenum"));
  const mixture mix(&call);
  call.need_greys(call.volume());
  if (call.answered()) return 0;

  // The plane changes, too, so the others see a copy: value (x, y, z) at x * step[0] + y * step[1] + z *
  // step[2].
  const auto grey = call.field<const uint16_t>("Norm");
  const int sizes[] = {grey.width, grey.height, grey.depth};
  size_t step[3] = {}, count = 1;
  for (int i = 0; i < 3; ++i) {
    if (i == axis) continue;
    step[i] = count;
    count *= sizes[i];
  }
  std::vector<uint16_t> copy(count);
  for (int z = 0; z < grey.depth; ++z) {
    for (int y = 0; y < grey.height; ++y) {
      if ((axis == 2 && z != plane) || (axis == 1 && y != plane)) continue;
      const int first = axis == 0 ? plane : 0, end = axis == 0 ? plane + 1 : grey.width;
      for (int x = first; x < end; ++x) copy[x * step[0] + y * step[1] + z * step[2]] = grey(x, y, z);
    }
  }

  const uint32_t open = call.scratch_set();
  sets_copy(SET_PROTECTED, open);
  sets_invert(open);
  return call.set_grey("MarkGG_PlaneAdd", open,
                       [=, x_step = step[0], y_step = step[1], z_step = step[2], values = copy.data()](
                           const voxel_row& at, int x) {
                         const uint16_t reference = values[x * x_step + at.y * y_step + at.z * z_step];
                         return whole(at.grey[x] * mix.own + mix.offset + reference * mix.reference);
                       });
}

int mod_command_tagtone_markgg_imgsub(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([opt] maskvector [planefact] [bgfact] [offset])");
  call.writes("Norm");
  bool only_references = false;
  while (call.range_options("n")) only_references = true;
  ef_vector mask;  // the coordinates of the voxel that others are compared with, -1: their own
  call.read("planemask", parse_get_ef_vector, mask.v, -1);
  if (call.answered()) return 0;
  for (int i = 0; i < 8; ++i) {
    if (mask[i] >= call.volume()->size[i]) return call.invalid("planemask");
  }
  const mixture mix(&call);
  call.need_greys(call.volume());

  const extrafield* const field = volume_getfield_checksize_volume("Norm", call.volume(), EF_U16);
  const int width = call.volume()->size[0], height = call.volume()->size[1];
  return call.voxels_done(call.each_row("MarkGG_ImgSub", [=](const voxel_row& at) {
    const auto seen = [&](int i, int own) { return mask[i] < 0 ? own : mask[i]; };
    ef_vector block = at.block->position;
    for (int i = 3; i < 8; ++i) block[i] = seen(i, block[i]);
    const int y = seen(1, at.y), z = seen(2, at.z);
    const bool own_row = block == at.block->position && y == at.y && z == at.z;
    const auto* const reference = static_cast<const uint16_t*>(extrafield_block(field, block)) +
                                  (static_cast<size_t>(z) * height + y) * width;
    int count = 0;
    for (int x = 0; x < width; ++x) {
      const int from = seen(0, x);
      if ((own_row && from == x) != only_references) continue;
      if (at.classes && (sets[at.classes[x]] & SET_PROTECTED)) continue;
      at.grey[x] = whole(reference[from] * mix.reference + at.grey[x] * mix.own + mix.offset + 0.5);
      ++count;
    }
    return count;
  }));
}
