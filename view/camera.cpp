// The camera of a view: where it starts, how it stays orthonormal, and how views share it.
#include "language/sync.h"
#include "view/view.h"
#include "view/volumes_in_view.h"

// Of length 1. One without a length gets an x of 1.
static void normalize(vector3* v) {
  const double size = length(*v);
  if (size == 0) {
    v->x = 1;
  } else {
    *v = {v->x / size, v->y / size, v->z / size};
  }
}

int view_camera_sync_send(view* where) { return sync_send_field(where, &where->camera); }

int view_camera_normalize(view* where) {
  view_camera& camera = where->camera;
  normalize(&camera.dir);
  camera.right = camera.right - dot(camera.right, camera.dir) * camera.dir;
  normalize(&camera.right);
  camera.down = cross(camera.dir, camera.right);
  return view_camera_sync_send(where);
}

int view_camera_normalize_all() {
  for (view* each = viewroot; each; each = each->next) view_camera_normalize(each);
  return 0;
}

// In front of the volume, at half its depth, looking through its centre along its y axis. Files store voxels
// in any direction, so the axis to the right may be the one that would turn the picture upside down.
view_camera view_camera_before(const voxelfield* volume, const char* frame_of_reference) {
  const affine_map to_world = voxel_to_world(*volume, frame_of_reference);
  const vector3 forward = to_world.turn({0, 1, 0}), x_axis = to_world.turn({1, 0, 0});
  const vector3 down = cross(forward, x_axis);
  const vector3 right = down.z > 0.001 * length(down) ? -x_axis : x_axis;
  return {view_centre_of(volume, frame_of_reference) - volume->size[1] * forward, forward, right,
          cross(forward, right)};
}

vector3 view_centre_of(const voxelfield* volume, const char* frame_of_reference) {
  const ef_vector& size = volume->size;
  return voxel_to_world(*volume, frame_of_reference)({size[0] / 2.0, size[1] / 2.0, size[2] / 2.0});
}

int view_camera_reset(view* where) {
  where->camera = curvoxelfield ? view_camera_before(curvoxelfield, where->FrameOfReference)
                                : view_camera{{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {0, 0, -1}};
  view_camera_normalize(where);
  return 0;
}

// ---- Coupled views ----

static sync_item camera_item(view* where) {
  sync_item item;
  item.base = where;
  item.base_size = sizeof(view);
  item.field = &where->camera;
  item.field_size = sizeof where->camera;
  item.flags = SYNC_BOTH;
  item.dirty = &where->changed;
  item.dirty_bits = VIEW_RERENDER;
  return item;
}

int view_camera_join(view* where, view* source) {
  sync_item target = camera_item(where);
  sync_item origin = camera_item(source);
  sync_add_pair(&origin, &target);
  return 0;
}

int view_camera_split(view* where) {
  view_camera& camera = where->camera;
  const struct {
    void* field;
    size_t size;
  } aspects[] = {
      {&camera, sizeof camera}, {&camera.pos, sizeof camera.pos}, {&camera.dir, 3 * sizeof camera.dir}};
  for (const auto& aspect : aspects) {
    sync_item item = camera_item(where);
    item.field = aspect.field;
    item.field_size = aspect.size;
    sync_remove(&item);
  }
  return 0;
}
