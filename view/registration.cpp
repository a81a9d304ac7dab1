#include "view/registration.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

#include "core/matrix.h"
#include "core/paths.h"
#include "view/view.h"
#include "volume/linked_list.h"
#include "volume/voxelfield.h"

static MRRegistration* newest = nullptr;

// ---- The list ----

MRRegistration* MRRegistrationFindByTargets(const char* from, const char* to) {
  if (!from || !to) return nullptr;
  return list_find(newest, [=](const MRRegistration& half) {
    return strcmp(half.from, from) == 0 && strcmp(half.to, to) == 0;
  });
}

MRRegistration* MRRegistrationGetByNumber(int n) { return list_at(newest, n); }

MRRegistration* MRRegistrationFindByName(const char* name) {
  return list_find(newest, [name](const MRRegistration& half) { return strcmp(half.name, name) == 0; });
}

MRRegistration* MRRegistrationAddHalf(const char* name, const char* from, const char* to,
                                      const double* matrix, const double* translation) {
  MRRegistration* half = MRRegistrationFindByTargets(from, to);
  if (!half) {
    half = new (std::nothrow) MRRegistration{};
    if (!half) return nullptr;
    zt_strncpy(half->name, name, sizeof half->name);
    zt_strncpy(half->from, from, sizeof half->from);
    zt_strncpy(half->to, to, sizeof half->to);
    list_push(&newest, half);
  }
  std::copy_n(matrix, 9, half->matrix);
  std::copy_n(translation, 3, half->translation);
  return half;
}

MRRegistration* MRRegistrationAdd(const char* name, const char* from, const char* to, const double* matrix,
                                  const double* translation) {
  MRRegistration* const forward = MRRegistrationAddHalf(name, from, to, matrix, translation);
  MRRegistrationUpdatePair(forward);
  return forward;
}

MRRegistration* MRRegistrationUpdatePair(const MRRegistration* half) {
  if (!half) return nullptr;
  double inverse[9];
  matrix_invert(half->matrix, inverse);
  if (!std::all_of(inverse, inverse + 9, [](double value) { return std::isfinite(value); })) {
    MRRegistrationDel(MRRegistrationFindByTargets(half->to, half->from));
    return nullptr;
  }
  const vector3 moved = -matrix_times(inverse, vector_of(half->translation));
  const double translation[] = {moved.x, moved.y, moved.z};
  return MRRegistrationAddHalf(half->name, half->to, half->from, inverse, translation);
}

int MRRegistrationDel(MRRegistration* half) {
  if (!half || !list_unlink(&newest, half)) return 1;
  delete half;
  return 0;
}

// ---- Changes ----

void MRRegistrationInvalidate(const MRRegistration* half) {
  for (const char* frame : {half->from, half->to}) {
    viewMarkDispByFoR(frame, VIEW_RERENDER);
    volumeMarkDispByFoR(frame, VOLUME_CHANGED);
  }
}

int MRRegistrationTransform(MRRegistration* half, const affine_map& map) {
  if (!half) return 1;
  double turned[9];
  matrix_mult(3, 3, map.matrix, 3, 3, half->matrix, turned);
  std::copy_n(turned, 9, half->matrix);
  const vector3 place = map(vector_of(half->translation));
  half->translation[0] = place.x;
  half->translation[1] = place.y;
  half->translation[2] = place.z;
  MRRegistrationUpdatePair(half);
  MRRegistrationInvalidate(half);
  return 0;
}
