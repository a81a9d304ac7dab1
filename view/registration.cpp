#include "view/registration.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

#include "core/matrix.h"
#include "core/paths.h"
#include "view/transforms.h"
#include "view/view.h"
#include "volume/linked_list.h"
#include "volume/placement.h"

static MRRegistration* newest = nullptr;

// ---- The list ----

MRRegistration* MRRegistrationFindByTargets(const char* from, const char* to) {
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

static void set_translation(MRRegistration* half, const vector3& v) {
  half->translation[0] = v.x;
  half->translation[1] = v.y;
  half->translation[2] = v.z;
  MRRegistrationUpdatePair(half);
  MRRegistrationInvalidate(half);
}

int MRRegistrationMove(MRRegistration* half, const vector3* vector) {
  if (!half || !vector) return 1;
  set_translation(half, vector_of(half->translation) + *vector);
  return 0;
}

int MRRegistrationMoveRelToView(MRRegistration* half, const vector3* vector, const view* where) {
  vector3 in_world;
  if (!half || !vector) return 1;
  view_make_movevec_reltoview(where, vector, &in_world);
  return MRRegistrationMove(half, &in_world);
}

static int turn_about(MRRegistration* half, const vector3& centre, const double* turn) {
  double turned[9];
  if (!half) return 1;
  matrix_mult(3, 3, turn, 3, 3, half->matrix, turned);
  std::copy_n(turned, 9, half->matrix);
  set_translation(half, matrix_times(turn, vector_of(half->translation) - centre) + centre);
  return 0;
}

int MRRegistrationTurn(MRRegistration* half, const vector3* centre, double a, double b, double c) {
  double turn[9];
  matrix_make_turnmatrix(a, b, c, turn);
  return turn_about(half, *centre, turn);
}

int MRRegistrationTurnRelToView(MRRegistration* half, const vector3* centre, double a, double b, double c,
                                const view* where) {
  double turn[9];
  view_make_turnmatrix_reltoview(where, a, b, c, turn);
  return turn_about(half, *centre, turn);
}
