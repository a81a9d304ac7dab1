// One volume: its life and its sizes.
#include <algorithm>

#include "commands/object_references.h"
#include "modules/command/polystack/polystack.h"
#include "modules/command_common/new_names.h"
#include "processing/grey_buffer.h"
#include "view/view.h"
#include "volume/placement.h"
#include "volume/reshape.h"

// Views without a volume of their own show the current one.
static int volumes_changed(command_call& call) {
  view_mark_all_for_rerender();
  return call.ok();
}

void show_all_voxels(voxelfield* volume) {
  extrafield* const depth = extrafield_get_byname(&volume->fields, "Depth");
  if (depth) extrafield_setbytes(depth, 0);
}

int vol_add(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name x y z [more sizes])");
  const std::string name = call.word(sizeof voxelfield::name - 1, "name");
  ef_vector size = ef_vector_all(1);
  int dimensions = 0;
  while (!call.answered() && dimensions < 8 && (dimensions < 3 || call.rest())) {
    size[dimensions++] = call.int_in(1, INT32_MAX, "size");
  }
  if (call.answered()) return 0;
  voxelfield* const made = voxelfield_create(name.c_str(), &size, dimensions, 0);
  if (!made) return call.fail("Not enough memory for a volume of that size.");
  show_all_voxels(made);  // as soon as there is something to see
  view_mark_all_for_rerender();
  return added(call, made->name);
}

int vol_del(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(volume)");
  call.current_volume();
  voxelfield* volume = nullptr;
  call.read("volume", parse_getvolume, &volume);
  if (call.answered()) return 0;
  if (volume) {
    voxelfield_destroy(volume);
  } else {
    while (voxelfieldroot) voxelfield_destroy(voxelfieldroot);
  }
  return volumes_changed(call);
}

int vol_set(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name|*NEXT*|*PREV*|*TOP*)");
  const std::string name = call.word(sizeof voxelfield::name - 1, "name");
  if (call.answered()) return 0;
  if (voxelfield_set(name.c_str()) != 0) return call.invalid("no such volume");
  return volumes_changed(call);
}

int vol_cut(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([classes])", command_call::optional);
  voxelfield* const volume = call.current_volume();
  if (call.answered()) return 0;
  int low[3], high[3];  // both are inside
  for (int i = 0; i < 3; ++i) {
    low[i] = std::max(volume->clip.min[i], 0);
    high[i] = std::min(volume->clip.max[i], volume->size[i]) - 1;
  }
  if (call.rest()) {
    const uint32_t classes = call.class_set("classes");
    if (call.answered()) return 0;
    for (int i = 0; i < 3; ++i) {
      low[i] = 0;
      high[i] = volume->size[i] - 1;
    }
    if (voxel_find_classcube(volume, classes, low, high, 1) <= 0)
      return call.fail("No voxel has these classes.");
  }
  const int size[] = {high[0] - low[0] + 1, high[1] - low[1] + 1, high[2] - low[2] + 1};
  if (voxel_sizedown(size[0], size[1], size[2], low[0], low[1], low[2]) != 0) {
    return call.fail("The volume cannot be cut.");
  }
  return volumes_changed(call);
}

int vol_pad(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(xsize ysize zsize [x y z])");
  voxelfield* const volume = call.current_volume();
  int size[3], place[3];
  for (int& extent : size) extent = call.int_in(1, INT32_MAX, "size");
  for (int& start : place) start = call.int_in(0, INT32_MAX, "position", 0);
  if (call.answered()) return 0;
  if (voxel_padto(volume, size[0], size[1], size[2], place[0], place[1], place[2], 0) != 0) {
    return call.fail("The volume does not fit there, or memory is short.");
  }
  const vector3 corner =
      voxel_to_world(*volume)(-vector3{double(place[0]), double(place[1]), double(place[2])});
  volume->offset[0] = corner.x;
  volume->offset[1] = corner.y;
  volume->offset[2] = corner.z;
  return volumes_changed(call);
}

int vol_resample(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(axis factor)");
  const voxelfield* const volume = call.current_volume();
  int axis = 0;
  call.read("axis", parse_getaxis, &axis);
  const int factor = call.int_in(-32767, 32767, "factor");
  if (!call.answered() && factor > -2 && factor < 2) call.invalid("factor");
  call.need_greys(volume);
  if (call.answered()) return 0;
  if ((factor > 0 ? voxel_scaleup(axis, factor) : voxel_scaledown(axis, -factor)) != 0) {
    return call.fail("The volume cannot get that size.");
  }
  return volumes_changed(call);
}

int vol_swap(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(axis axis)");
  voxelfield* const volume = call.current_volume();
  int first = 0, second = 0;
  call.read("axis", parse_getaxis2, &first);
  call.read("axis", parse_getaxis2, &second);
  if (call.answered()) return 0;
  if (std::max(first, second) >= volume->dimensions) return call.fail("The volume has no such axis.");
  if (voxel_dim_swap_full(volume, first, second) != 0) return call.fail("Not enough memory.");
  if (std::max(first, second) < 3) volume_swap_axes(volume, first, second);
  // The pictures in the files that it came from are none of its slices any more.
  if (first != second && std::min(first, second) < 2)
    volume_metadata_erase_var(volume->metadata, "Data/Path");
  return volumes_changed(call);
}

int vol_unmosaic(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(across down)");
  voxelfield* const volume = call.current_volume();
  const int across = call.int_in(1, 32767, "across"), down = call.int_in(1, 32767, "down");
  if (call.answered()) return 0;
  if (voxel_unmosaic(volume, across, down) != 0) return call.fail("The pictures have no such parts.");
  return volumes_changed(call);
}
