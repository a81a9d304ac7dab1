#include "volume/index_vector.h"

#include <algorithm>

const ef_vector ef_vector_null;

// Sets every entry to what `entry` makes of it and its number; true when one changed.
template <class Entry>
static bool change_entries(ef_vector* v, Entry&& entry) {
  bool changed = false;
  for (int i = 0; i < 8; ++i) {
    const int32_t value = entry((*v)[i], i);
    changed |= value != (*v)[i];
    (*v)[i] = value;
  }
  return changed;
}

// Positions are whatever scripts say: sums and products end where the numbers do.
static int32_t limited(int64_t value) {
  return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
}

ef_vector* ef_vector_init(ef_vector* v, int32_t value) {
  *v = ef_vector_all(value);
  return v;
}

ef_vector* ef_vector_incall(ef_vector* v) {
  change_entries(v, [](int32_t value, int) { return limited(int64_t{value} + 1); });
  return v;
}

ef_vector* ef_vector_addto(ef_vector* v, const ef_vector* w) {
  change_entries(v, [w](int32_t value, int i) { return limited(int64_t{value} + (*w)[i]); });
  return v;
}

ef_vector* ef_vector_scale(ef_vector* v, int32_t factor) {
  change_entries(v, [factor](int32_t value, int) { return limited(int64_t{value} * factor); });
  return v;
}

ef_vector* ef_vector_max(ef_vector* v, const ef_vector* w) {
  change_entries(v, [w](int32_t value, int i) { return std::max(value, (*w)[i]); });
  return v;
}

ef_vector* ef_vector_min(ef_vector* v, const ef_vector* w) {
  change_entries(v, [w](int32_t value, int i) { return std::min(value, (*w)[i]); });
  return v;
}

ef_vector* ef_vector_max1(ef_vector* v, const ef_vector* w) {
  change_entries(
      v, [w](int32_t value, int i) { return (*w)[i] >= value ? limited(int64_t{(*w)[i]} + 1) : value; });
  return v;
}

int ef_vector_limit(ef_vector* v, const ef_vector* limit) {
  return change_entries(v,
                        [limit](int32_t value, int i) { return std::max(0, std::min(value, (*limit)[i])); });
}

int ef_vector_limit1(ef_vector* v, const ef_vector* size) {
  return change_entries(
      v, [size](int32_t value, int i) { return std::max(0, value >= (*size)[i] ? (*size)[i] - 1 : value); });
}

int ef_vector_clip(ef_vector* v, const ef_vector* min, const ef_vector* max) {
  return change_entries(v, [min, max](int32_t value, int i) {
    return std::max((*min)[i], value >= (*max)[i] ? (*max)[i] - 1 : value);
  });
}

int ef_vector_clip_cyclic(ef_vector* v, const ef_vector* min, const ef_vector* max) {
  bool shifted = false;
  change_entries(v, [&](int32_t value, int i) {
    const int64_t period = int64_t{(*max)[i]} - (*min)[i];
    if (period <= 0) return (*min)[i];
    int64_t distance = (int64_t{value} - (*min)[i]) % period;
    if (distance < 0) distance += period;
    const auto wrapped = static_cast<int32_t>((*min)[i] + distance);
    shifted |= wrapped != value;
    return wrapped;
  });
  return shifted;
}

int ef_vector_finddim(const ef_vector* v) {
  int count = 8;
  while (count > 0 && (*v)[count - 1] <= 1) --count;
  return count;
}

int ef_vector_compatible(const ef_vector* v, const ef_vector* w) {
  for (int i = 0; i < 8; ++i) {
    if ((*v)[i] != -1 && (*w)[i] != -1 && (*v)[i] != (*w)[i]) return (*w)[i] - (*v)[i];
  }
  return 0;
}

int ef_clip_intersect(clip_box* a, const clip_box* b) {
  bool emptied = false;
  for (int i = 0; i < 8; ++i) {
    a->min[i] = std::max(a->min[i], b->min[i]);
    a->max[i] = std::min(a->max[i], b->max[i]);
    if (a->max[i] > a->min[i]) continue;
    a->min[i] = a->max[i] = 0;
    emptied = true;
  }
  return emptied;
}
