#include "modules/renderer/flatscan/search.h"

#include <cstring>

#include "core/paths.h"
#include "core/waitbar.h"
#include "view/view.h"
#include "view/volumes_in_view.h"
#include "volume/field_access.h"

// From the voxel in which the view is, in the order of the voxels. At the end it starts over.
static int search(bool forward) {
  view* const where = curview;
  voxelfield* const volume = curvoxelfield;
  const void* const classes =
      where && volume ? volume_getfield_dataptr_checksize_defpath("Class", EF_U8) : nullptr;
  if (!classes) return 0;
  vector3 place = view_to_voxel(*volume, *where)(where->vpos);
  clipvector2volume(&place, volume);
  const size_t row = volume->size[0], slice = row * volume->size[1], count = slice * volume->size[2];
  const size_t here = static_cast<size_t>(place.x) + static_cast<size_t>(place.y) * row +
                      static_cast<size_t>(place.z) * slice;

  const waitbar progress("Search...", 1);
  const auto* const first = static_cast<const uint8_t*>(classes);
  const void* const found = forward ? memchr(first + here + 1, where->colorize, count - here - 1)
                                    : memrchr(first, where->colorize, here);
  size_t target = forward ? 0 : count - 1;
  if (found) {
    target = static_cast<const uint8_t*>(found) - first;
  } else {
    const char* const text = forward ? "Nothing found - back to start." : "Nothing found - back to end.";
    zt_strncpy(where->caption, text, sizeof where->caption);
  }
  view_go_to_voxel(where, *volume, static_cast<int>(target % row), static_cast<int>(target % slice / row),
                   static_cast<int>(target / slice));
  return 1;
}

int flatscan_search_fwd(keyentry*, const gii_key_event*, input_point, const std::shared_ptr<auth_session>&) {
  return search(true);
}

int flatscan_search_back(keyentry*, const gii_key_event*, input_point, const std::shared_ptr<auth_session>&) {
  return search(false);
}
