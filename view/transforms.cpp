#include "view/transforms.h"

#include <cmath>

#include "core/matrix.h"
#include "view/view.h"
#include "view/volumes_in_view.h"

// ---- Between the camera and the view vectors ----

static constexpr double degree = 0.017453292519943295;

// Turns a towards b, and b away from a.
static void turn(vector3* a, vector3* b, double degrees) {
  const double c = std::cos(degrees * degree);
  const double s = std::sin(degrees * degree);
  const vector3 old = *a;
  *a = c * *a + s * *b;
  *b = c * *b - s * old;
}

// Where the eye is, as a fraction of the current volume as the view sees it: the origin of a flat picture.
static void place_flat_picture(view* where) {
  bbox box;
  gcs_get_viewaligned_bbox_vf2(curvoxelfield, where, &box);
  if (box.extent[0] > 0) where->vwinorigin.x = (dot(where->vpos, where->vright) - box.min[0]) / box.extent[0];
  if (box.extent[1] > 0) where->vwinorigin.y = (dot(where->vpos, where->vdown) - box.min[1]) / box.extent[1];
}

void view_fromcamera(view* where) {
  const view_camera& camera = where->camera;
  const vector3& move = where->viewmove;
  where->vpos = camera.pos + move.x * camera.dir + move.y * camera.right - move.z * camera.down;
  where->vdir = camera.dir;
  where->vright = camera.right;
  where->vdown = camera.down;

  vector3* const vectors[] = {&where->vpos, &where->vdir, &where->vright, &where->vdown};
  for (int i = 0; i < 4; ++i) {
    if (where->fvmode & 1 << i) *vectors[i] = where->forcevec[i];
  }
  turn(&where->vdir, &where->vright, where->viewturn.x);
  turn(&where->vdown, &where->vdir, where->viewturn.y);
  turn(&where->vright, &where->vdown, -where->viewturn.z);

  if (where->camgeometry == CAMERA_FLAT && !(where->viewflags & VIEW_CENTERED) && curvoxelfield)
    place_flat_picture(where);
}

void view_tocamera(view* where) {
  view_camera& camera = where->camera;
  camera = {where->vpos, where->vdir, where->vright, where->vdown};
  turn(&camera.right, &camera.down, where->viewturn.z);
  turn(&camera.down, &camera.dir, -where->viewturn.y);
  turn(&camera.dir, &camera.right, -where->viewturn.x);
  view_tocamera_onlypos(where);
}

void view_tocamera_onlypos(view* where) {
  view_camera& camera = where->camera;
  const vector3& move = where->viewmove;
  camera.pos = where->vpos - move.x * camera.dir - move.y * camera.right + move.z * camera.down;
  view_camera_sync_send(where);
}

// ---- Relative to the view ----

int view_make_movevec_reltoview(const view* where, const vector3* vector, vector3* result) {
  *result = vector->x * where->vright + vector->y * where->vdown + vector->z * where->vdir;
  return 0;
}

// The axes as columns: from view into world coordinates.
static void set_columns(const vector3& x, const vector3& y, const vector3& z, double* matrix) {
  const vector3* const columns[] = {&x, &y, &z};
  for (int i = 0; i < 3; ++i) {
    matrix[i] = columns[i]->x;
    matrix[3 + i] = columns[i]->y;
    matrix[6 + i] = columns[i]->z;
  }
}

// matrix = axes * inner * transposed axes
static void surround(const double* axes, const double* inner, double* matrix) {
  double transposed[9], half[9];
  for (int i = 0; i < 9; ++i) transposed[i] = axes[i % 3 * 3 + i / 3];
  matrix_mult(3, 3, axes, 3, 3, inner, half);
  matrix_mult(3, 3, half, 3, 3, transposed, matrix);
}

int view_make_scalematrix_reltoview(const view* where, const vector3* scale, double* matrix) {
  double axes[9];
  set_columns(where->vright, where->vdown, where->vdir, axes);
  const double inner[9] = {scale->x, 0, 0, 0, scale->y, 0, 0, 0, scale->z};
  surround(axes, inner, matrix);
  return 0;
}

int view_make_turnmatrix_reltoview(const view* where, double a, double b, double c, double* matrix) {
  double axes[9], about_x[9], about_y[9], about_z[9], both[9], inner[9];
  set_columns(where->vright, where->vdir, where->vdown, axes);
  mat_get_turnmat("x", a, about_x);
  mat_get_turnmat("y", b, about_y);
  mat_get_turnmat("z", c, about_z);
  matrix_mult(3, 3, about_z, 3, 3, about_y, both);
  matrix_mult(3, 3, both, 3, 3, about_x, inner);
  surround(axes, inner, matrix);
  return 0;
}
