// Registrations: affine maps between frames of reference, so that objects of different frames can be shown
// together.
//
// Each is kept as two halves, one per direction, and there is at most one half for an ordered pair of frames.
#pragma once

#include "core/export.h"
#include "core/vectors.h"

// Maps a point p of the frame `from` to matrix * p + translation in the frame `to`.
struct MRRegistration {
  MRRegistration* next;  // older
  char name[32];         // of both halves
  double matrix[9];
  double translation[3];
  char from[65];
  char to[65];
};

// Adds or overwrites both halves and returns the forward one; null when memory is short.
ZT_API MRRegistration* MRRegistrationAdd(const char* name, const char* from, const char* to,
                                         const double* matrix, const double* translation);
ZT_API MRRegistration* MRRegistrationAddHalf(const char* name, const char* from, const char* to,
                                             const double* matrix, const double* translation);
// Computes the other half anew and returns it. Null for a map that cannot be inverted, which has none.
ZT_API MRRegistration* MRRegistrationUpdatePair(const MRRegistration* half);
ZT_API int MRRegistrationDel(MRRegistration* half);  // only this half; 1 when it is not there
// Null also for a frame that is null, as that of a view without a volume is.
ZT_API MRRegistration* MRRegistrationFindByTargets(const char* from, const char* to);
ZT_API MRRegistration* MRRegistrationGetByNumber(int n);            // halves, the newest first
ZT_API MRRegistration* MRRegistrationFindByName(const char* name);  // the newest half
// Marks the views and volumes of both frames.
ZT_API void MRRegistrationInvalidate(const MRRegistration* half);

// Moves and turns the objects of the frame `from`. 1 without a registration.
ZT_API int MRRegistrationTransform(MRRegistration* half, const affine_map& map);
