// Cameras travel with volumes: written into the metadata before a file is saved, read back after one was
// loaded.
#include <cmath>
#include <cstdarg>
#include <cstdlib>
#include <string>

#include "core/global_state.h"
#include "core/tokenise.h"
#include "view/transforms.h"
#include "view/view.h"
#include "volume/placement.h"
#include "volume/voxelfield.h"

// ---- Writing ----

static void set_text(const char* key, const char* text) {
  const ef_vector everywhere = ef_vector_all(-1);
  volume_metadata_set_var(curvoxelfield->metadata, key, text, &everywhere);
}

ZT_PRINTF(2, 3)
static void set_formatted(const char* key, const char* format, ...) {
  char text[1024];  // three numbers of any size
  va_list values;
  va_start(values, format);
  vsnprintf(text, sizeof text, format, values);
  va_end(values);
  set_text(key, text);
}

static void set_vector(const char* key, const vector3& v) { set_formatted(key, "%f %f %f", v.x, v.y, v.z); }

int view_settovars_framenumber() {
  if (!curvoxelfield) return 1;
  set_formatted("View/Framenumber", "%d", global_state.framenum);
  return 0;
}

int view_settovars(view* where) {
  if (view_settovars_framenumber() != 0 || !where) return 1;
  view_camera_normalize(where);
  set_vector("View/Position", where->camera.pos);
  set_vector("View/Direction", where->camera.dir);
  set_vector("View/Downvector", where->camera.down);
  set_vector("View/Rightvector", where->camera.right);
  set_formatted("View/Zoom", "%f", where->zoom);
  set_text("View/InstanceOID", where->InstanceOID);
  set_text("View/FrameOfReference", where->FrameOfReference);
  set_text("View/Name", where->name);
  return 0;
}

int global_settovars() {
  if (!curvoxelfield) return 1;
  set_formatted("Global/Gamma", "%.3f", global_config.gamma);
  set_text("MIREL/Version", global_state.version);
  set_text("MIREL/Build", global_state.build);
  set_text("MIREL/Target", global_state.target);
  set_text("MIREL/Personality", global_state.personality);
  set_text("MIREL/InstanceOID", global_state.instance_uid);
  return view_settovars_framenumber();
}

// ---- Reading ----

static const char* get_text(const char* key) {
  const char* text = nullptr;
  return volume_metadata_get_var_byname_old(curvoxelfield->metadata, key, &text) < 0 ? nullptr : text;
}

// Leaves the vector alone when there is none.
static bool get_vector(const char* key, vector3* v) {
  std::string text = get_text(key) ? get_text(key) : "";
  char* cursor = text.data();
  double values[3];
  if (parse_getvector(&cursor, values) != 0 || !std::isfinite(values[0] + values[1] + values[2]))
    return false;
  *v = {values[0], values[1], values[2]};
  return true;
}

int view_getfromvars(view* where) {
  if (!where || !curvoxelfield) return 1;
  voxel_make_matrix(curvoxelfield);
  view_camera& camera = where->camera;
  camera = view_camera_before(curvoxelfield, where->FrameOfReference);
  vector3 direction = camera.dir;
  const bool has_direction = get_vector("View/Direction", &direction);
  if (direction != vector3{0, 0, 0}) {  // else it was saved without a view
    const bool has_position = get_vector("View/Position", &camera.pos);
    if (has_direction) {
      camera.dir = direction;
    } else if (has_position) {
      camera.dir = view_centre_of(curvoxelfield, where->FrameOfReference) - camera.pos;
    }
    get_vector("View/Downvector", &camera.down);
    get_vector("View/Rightvector", &camera.right);
    const char* const zoom = get_text("View/Zoom");
    const double value = zoom ? strtod(zoom, nullptr) : 0;
    if (std::isfinite(value) && value != 0) where->zoom = value;
  }
  view_camera_normalize(where);
  view_fromcamera(where);
  where->changed |= VIEW_RERENDER;
  return 0;
}

int global_getfromvars() { return 0; }
