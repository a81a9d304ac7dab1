#include "objects/spline.h"

#include <cstring>

#include "core/global_state.h"
#include "volume/linked_list.h"

spline* splineroot;

spline::spline() {
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) points[i][j] = {40.0 * i, 40.0 * j, 0};
  }
}

int spline_check_exists(const spline* patch) {
  return list_find(splineroot, [=](const spline& each) { return &each == patch; }) != nullptr;
}
spline* spline_get_bynumber(int n) { return list_at(splineroot, n); }
spline* spline_get_byname(const char* name) {
  return list_find(splineroot, [=](const spline& each) { return strcmp(each.name, name) == 0; });
}

int spline_add(spline* patch) {
  if (spline_get_byname(patch->name) || spline_check_exists(patch)) return 1;
  list_push(&splineroot, patch);
  ++global_state.scene_changes;
  return 0;
}

int spline_del(spline* patch) {
  if (!list_unlink(&splineroot, patch)) return 1;
  ++global_state.scene_changes;
  return 0;
}

double spline_get_cubic(double t, int i) {
  const double s = 1 - t;
  switch (i) {
    case 1:
      return 3 * t * s * s;
    case 2:
      return 3 * t * t * s;
    case 3:
      return t * t * t;
    default:
      return s * s * s;
  }
}

static double slope_of_cubic(double t, int i) {
  const double s = 1 - t;
  const double slopes[] = {-3 * s * s, 3 * (3 * t * t - 4 * t + 1), 3 * t * (2 - 3 * t), 3 * t * t};
  return slopes[i];
}

template <class U, class V>
static vector3 sum_of(const spline& patch, U&& u, V&& v) {
  vector3 sum = {};
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) sum = sum + u(i) * v(j) * patch.points[i][j];
  }
  return sum;
}

vector3 spline_get_cubic_3d(const spline& patch, double u, double v) {
  return sum_of(
      patch, [=](int i) { return spline_get_cubic(u, i); }, [=](int j) { return spline_get_cubic(v, j); });
}

vector3 spline_get_cubic_3d_norm(const spline& patch, double u, double v) {
  const vector3 along_u = sum_of(
      patch, [=](int i) { return slope_of_cubic(u, i); }, [=](int j) { return spline_get_cubic(v, j); });
  const vector3 along_v = sum_of(
      patch, [=](int i) { return spline_get_cubic(u, i); }, [=](int j) { return slope_of_cubic(v, j); });
  const vector3 normal = cross(along_u, along_v);
  const double size = length(normal);
  return size > 0 ? 1 / size * normal : vector3{1, 0, 0};
}

vector3 spline_estimate_center(const spline& patch) { return spline_get_cubic_3d(patch, 0.5, 0.5); }

void spline_move(spline* patch, int i, int j, const vector3& way) {
  if (i < 0 || i > 3 || j < 0 || j > 3) {
    spline_transform(patch, moved_by(way));
  } else {
    patch->points[i][j] = patch->points[i][j] + way;
  }
}

void spline_transform(spline* patch, const affine_map& map) {
  for (auto& row : patch->points) {
    for (vector3& point : row) point = map(point);
  }
}

void spline_trapez(spline* patch) {
  auto& p = patch->points;
  const vector3 corners[] = {p[0][0], p[0][3], p[3][0], p[3][3]};
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      p[i][j] = 1 / 9.0 *
                ((3.0 - i) * (3 - j) * corners[0] + (3.0 - i) * j * corners[1] +
                 1.0 * i * (3 - j) * corners[2] + 1.0 * i * j * corners[3]);
    }
  }
}

void spline_autoinner(spline* patch) {
  auto& p = patch->points;
  for (const int i : {1, 2}) {
    for (const int j : {1, 2}) {
      const int near_i = i == 1 ? 0 : 3, far_i = 3 - near_i, near_j = j == 1 ? 0 : 3, far_j = 3 - near_j;
      p[i][j] = 2 / 9.0 * (p[near_i][near_j] + p[near_i][j] + p[i][near_j]) +
                1 / 9.0 * (p[i][far_j] + p[far_i][j] + p[far_i][far_j]);
    }
  }
}
