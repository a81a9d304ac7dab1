// n-dimensional positions, sizes and clip corners of data with up to eight dimensions.
//
// Entry 0 is x, 1 y, 2 z, then time, echo, direction ... Unused dimensions hold 0 in positions and 1 in
// sizes. In vectors that select slices -1 means any.
#pragma once

#include <cstdint>

#include "core/export.h"

struct ef_vector {
  int32_t v[8] = {};

  int32_t& operator[](int i) { return v[i]; }
  int32_t operator[](int i) const { return v[i]; }
  bool operator==(const ef_vector& other) const = default;
};
ZT_API const ef_vector ef_vector_null;
constexpr ef_vector ef_vector_all(int32_t value) {
  return {{value, value, value, value, value, value, value, value}};
}

// The next position of a box in the dimensions from `first` on, the lowest fastest; false behind the last.
inline bool ef_vector_next(ef_vector* position, int first, const ef_vector& from, const ef_vector& to) {
  for (int i = first; i < 8; ++i) {
    if (++(*position)[i] < to[i]) return true;
    (*position)[i] = from[i];
  }
  return false;
}

struct clip_box {
  ef_vector min;
  ef_vector max;  // exclusive
};

// All work on the eight entries. Those that return a vector return the first.
ZT_API ef_vector* ef_vector_init(ef_vector* v, int32_t value);
ZT_API ef_vector* ef_vector_incall(ef_vector* v);  // an inclusive position becomes an exclusive end
ZT_API ef_vector* ef_vector_addto(ef_vector* v, const ef_vector* w);
ZT_API ef_vector* ef_vector_scale(ef_vector* v, int32_t factor);
ZT_API ef_vector* ef_vector_max(ef_vector* v, const ef_vector* w);
ZT_API ef_vector* ef_vector_min(ef_vector* v, const ef_vector* w);
ZT_API ef_vector* ef_vector_max1(ef_vector* v, const ef_vector* w);  // grows an exclusive end to include w

// Into bounds; 1 when an entry changed.
ZT_API int ef_vector_limit(ef_vector* v, const ef_vector* limit);  // 0 to limit, inclusive
ZT_API int ef_vector_limit1(ef_vector* v, const ef_vector* size);  // 0 to size - 1
ZT_API int ef_vector_clip(ef_vector* v, const ef_vector* min, const ef_vector* max);
ZT_API int ef_vector_clip_cyclic(ef_vector* v, const ef_vector* min, const ef_vector* max);

ZT_API int ef_vector_finddim(const ef_vector* v);  // dimensions that a size vector uses
// 0 when equal where neither holds -1, else the first difference.
ZT_API int ef_vector_compatible(const ef_vector* v, const ef_vector* w);
// 1 when a dimension became empty; it is then 0 to 0.
ZT_API int ef_clip_intersect(clip_box* a, const clip_box* b);
