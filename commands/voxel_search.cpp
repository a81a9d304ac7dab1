// Commands that look for voxels, and the one that grows a region from one.
#include <algorithm>
#include <iterator>
#include <optional>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "core/tokenise.h"
#include "core/waitbar.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/vars.h"
#include "processing/region_growing.h"
#include "view/view.h"
#include "volume/find_voxels.h"
#include "volume/sets.h"

// Where FINDVOXEL goes on, whoever asks, in whatever volume.
static struct { int x, y, z; } next_voxel;

// Reads all constraints; false once the command was answered. With `restart`, a word in "i" starts the search
// over.
static bool read_constraints(command_call* call, voxel_constraints* constraints, bool restart) {
  if (call->answered()) return false;
  char word[256];
  sets_all(SET_SCRATCH);
  for (;;) {
    const int result =
        get_constraints(constraints, SET_SCRATCH, call->cursor(), call->context(), word, sizeof word);
    if (result == 1) return true;
    if (result == 0) continue;
    if (result == 2 && restart && (*word | 0x20) == 'i') {
      next_voxel = {};
      continue;
    }
    if (result == 2) call->invalid("unknown condition.");
    return false;
  }
}

// The index of the voxel where the search goes on. It may be left over from a volume of another size.
static size_t search_start(const voxelfield& volume) {
  const size_t width = volume.size[0], height = volume.size[1];
  const size_t y = next_voxel.y, z = next_voxel.z;
  return y < height ? (z * height + y) * width + std::min<size_t>(next_voxel.x, width)
                    : (z + 1) * height * width;
}

int tcp_cmd_findvoxel(cmdentry* row, cmd_context* context, char* args) {
  if (!curvoxelfield) return tcp_sayerror(context, REPLY_NEED_VOLUME);
  rc_set_singletype_struct(context, VAR_INT, 3, "x", -1, "y", -1, "z", -1);
  command_call call(row, context, args, "what[idgc] from to");
  voxel_constraints constraints;
  if (!read_constraints(&call, &constraints, true)) return 0;
  const voxelfield& volume = *curvoxelfield;
  const auto found = find_voxel(constraints, SET_SCRATCH, search_start(volume));
  if (!found) {
    next_voxel = {0, 0, volume.size[2]};
    return call.fail("Not found.");
  }
  const size_t width = volume.size[0], height = volume.size[1];
  const auto x = static_cast<int>(*found % width), y = static_cast<int>(*found / width % height),
             z = static_cast<int>(*found / width / height);
  next_voxel = {x + 1, y, z};
  rc_set_singletype_struct(context, VAR_INT, 3, "x", x, "y", y, "z", z);
  char text[64];
  snprintf(text, sizeof text, "Found at %d %d %d.", x, y, z);
  return call.ok(text);
}

static void set_cube(cmd_context* context, const clip_box& cube) {
  rc_set_singletype_struct(context, VAR_INT, 6, "xmin", cube.min[0], "xmax", cube.max[0], "ymin", cube.min[1],
                           "ymax", cube.max[1], "zmin", cube.min[2], "zmax", cube.max[2]);
}

int tcp_cmd_findvoxelcube(cmdentry* row, cmd_context* context, char* args) {
  if (!curvoxelfield) return tcp_sayerror(context, REPLY_NEED_VOLUME);
  const clip_box nothing = {ef_vector_all(-1), ef_vector_all(-1)};
  set_cube(context, nothing);
  command_call call(row, context, args, "what[dgc] from to");
  voxel_constraints constraints;
  if (!read_constraints(&call, &constraints, false)) return 0;
  const clip_box cube = find_voxel_box(constraints, SET_SCRATCH).value_or(nothing);
  set_cube(context, cube);
  char text[128];
  snprintf(text, sizeof text, "Cube (%d %d %d)-(%d %d %d).", cube.min[0], cube.min[1], cube.min[2],
           cube.max[0], cube.max[1], cube.max[2]);
  return call.ok(text);
}

static std::optional<int> grow(int x, int y, int z, int steps) {
  return grow_region(x, y, z, steps, curview ? curview->colorize : -1);
}

int voxel_bfs(int x, int y, int z, int onlysteps) { return grow(x, y, z, onlysteps).value_or(0); }

int tcp_cmd_bfs(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(startvoxel [onlysteps])");
  if (call.answered()) return 0;
  int numbers[] = {-1, -1, -1, -1};  // x, y, z, steps
  for (int& number : numbers) {
    if (parse_getsint(call.cursor(), &number) != 0) break;
  }
  const auto [x, y, z, steps] = numbers;
  const std::optional<int> border = grow(x, y, z, steps);
  if (operation_aborted()) return call.stopped();
  if (!border) return call.fail("Dam break.");
  return tcp_printf(context->reply, "303 O.K. Marking %d %d %d (%d border pixels).\n", x, y, z, *border);
}
