// What happens to metadata when volumes are joined, split, cut or turned: every value stays with its slice.
//
// All operations pass through the values of a variable once and sort them again only when their order has
// changed.

#include <cstdio>
#include <cstdlib>
#include <limits>
#include <utility>
#include <vector>

#include "core/log.h"
#include "volume/metadata.h"
#include "volume/metadata_table.h"

static bool is_dimension(int dimension) { return dimension >= 0 && dimension < 8; }

static int32_t sum_of(int32_t a, int32_t b) {
  return static_cast<int32_t>(std::clamp<int64_t>(int64_t{a} + b, std::numeric_limits<int32_t>::min(),
                                                  std::numeric_limits<int32_t>::max()));
}

static bool value_before(const volume_metadata_value& a, const volume_metadata_value& b) {
  return slice_before(a.slice, b.slice);
}

static void restore_order(volume_metadata_var& var) {
  const auto values = values_of(var);
  if (std::is_sorted(values.begin(), values.end(), value_before)) return;
  std::stable_sort(values.begin(), values.end(), value_before);
}

template <class Change>
static void change_slices(volume_metadata& store, Change change) {
  for (volume_metadata_var& var : vars_of(store)) {
    for (volume_metadata_value& value : values_of(var)) change(value.slice);
    restore_order(var);
  }
}

int volume_metadata_shift(volume_metadata* store, int dimension, int delta) {
  if (!store || !is_dimension(dimension)) return 1;
  change_slices(*store, [&](ef_vector& slice) {
    if (slice[dimension] != -1) slice[dimension] = sum_of(slice[dimension], delta);
  });
  return 0;
}

int volume_metadata_spread(volume_metadata* store, int dimension, int factor) {
  if (!store || !is_dimension(dimension)) return 1;
  change_slices(*store, [&](ef_vector& slice) {
    if (slice[dimension] <= 0) return;
    slice[dimension] = static_cast<int32_t>(std::min<int64_t>(int64_t{slice[dimension]} * factor, INT32_MAX));
  });
  return 0;
}

int volume_metadata_shift_vf(volume_metadata* store, const ef_vector* offset) {
  if (!store || !offset) return 1;
  change_slices(*store, [&](ef_vector& slice) {
    for (int i = 0; i < 8; ++i) {
      slice[i] = slice[i] == -1 ? (*offset)[i] : sum_of(slice[i], (*offset)[i]);
    }
  });
  return 0;
}

int volume_metadata_swapdim(volume_metadata* store, int a, int b) {
  if (!store || !is_dimension(a) || !is_dimension(b)) return 1;
  change_slices(*store, [&](ef_vector& slice) { std::swap(slice[a], slice[b]); });
  return 0;
}

static bool expand_var(volume_metadata_var& var, int dimension, int first, int end) {
  const auto old = values_of(var);
  const int64_t open = std::count_if(old.begin(), old.end(), [&](const volume_metadata_value& value) {
    return value.slice[dimension] == -1;
  });
  if (open == 0) return true;
  const int64_t copies = int64_t{end} - first;
  const int64_t count = static_cast<int64_t>(old.size()) + open * (copies - 1);
  volume_metadata_var expanded{var.name, 0, 0, nullptr};
  if (!reserve_values(expanded, count)) return false;
  volume_metadata_value* to = expanded.values;
  for (const volume_metadata_value& value : old) {
    if (value.slice[dimension] != -1) {
      *to++ = value;
      continue;
    }
    for (int i = first; i < end; ++i, ++to) {
      *to = value;
      to->slice[dimension] = i;
    }
  }
  expanded.count = static_cast<int>(count);
  restore_order(expanded);
  take_texts(values_of(expanded));
  drop_texts(old);
  std::swap(var, expanded);
  free(expanded.values);
  return true;
}

int volume_metadata_expand(volume_metadata* store, int dimension, int first, int end) {
  if (!store || !is_dimension(dimension) || first < 0 || first >= end) return 1;
  for (volume_metadata_var& var : vars_of(*store)) {
    if (!expand_var(var, dimension, first, end)) return 1;
  }
  return 0;
}

// One value for the whole volume, when all that there are have the same text and cover every position.
static void consolidate_var(volume_metadata_var& var, const ef_vector& size) {
  const auto values = values_of(var);
  if (values.empty()) return;
  const char* text = values.front().text;  // equal texts are one in the pool
  ef_vector low = values.front().slice;
  ef_vector high = low;
  for (const volume_metadata_value& value : values) {
    if (value.text != text) return;
    for (int i = 0; i < 8; ++i) {
      low[i] = std::min(low[i], value.slice[i]);
      high[i] = std::max(high[i], value.slice[i]);
    }
  }
  int64_t positions = 1;
  for (int i = 0; i < 8; ++i) {
    if (high[i] == -1) continue;
    if (low[i] != 0 || int64_t{high[i]} + 1 != size[i]) return;
    positions *= size[i];
    if (positions > var.count) return;
  }
  if (positions != var.count) return;
  if (var.count > 1) {
    debug_printf(LOG_SYS_VARS, LOG_SEV_DEBUG, "Joining %d variables for name=%s, value=%s\n", var.count,
                 var.name, text ? text : "");
  }
  drop_texts(values.subspan(1));
  values.front().slice = ef_vector_all(-1);
  var.count = 1;
  if (void* smaller = realloc(static_cast<void*>(var.values), sizeof *var.values)) {
    var.values = static_cast<volume_metadata_value*>(smaller);
    var.capacity = 1;
  }
}

int volume_metadata_consolidate(volume_metadata* store, const ef_vector* size) {
  if (!store || !size) return 0;
  for (volume_metadata_var& var : vars_of(*store)) consolidate_var(var, *size);
  return 0;
}

// Copying. A run holds the values that one variable gives to another, in order; their texts belong to the
// source until they are merged.

using value_run = std::vector<volume_metadata_value>;

// The run's texts replace those of the same slices; the other values are added.
static bool merge_run(volume_metadata& target, const char* name, const value_run& run) {
  if (run.empty()) return true;
  volume_metadata_var* var = exact_var(target, name);
  if (!var || !reserve_values(*var, var->count + static_cast<int64_t>(run.size()))) return false;
  take_texts(run);
  volume_metadata_value* const added = var->values + var->count;
  volume_metadata_value* end = added;
  const bool is_behind = var->count == 0 || value_before(added[-1], run.front());
  for (const volume_metadata_value& value : run) {
    volume_metadata_value* existing = is_behind ? nullptr : value_at(*var, value.slice);
    if (existing) {
      drop_texts({existing, 1});
      existing->text = value.text;
    } else {
      *end++ = value;
    }
  }
  var->count = static_cast<int>(end - var->values);
  if (!is_behind) std::inplace_merge(var->values, added, end, value_before);
  return true;
}

// Gives the target every value for which move(slice) tells the slice's new place.
template <class Move>
static int copy_moved(volume_metadata& target, const volume_metadata& source, Move move) {
  value_run run;
  for (const volume_metadata_var& var : vars_of(source)) {
    run.clear();
    for (volume_metadata_value value : values_of(var)) {
      if (move(value.slice)) run.push_back(value);
    }
    if (!std::is_sorted(run.begin(), run.end(), value_before)) {
      std::stable_sort(run.begin(), run.end(), value_before);
    }
    debug_printf(LOG_SYS_VARS, LOG_SEV_DEBUG, "copy %d values of %s.\n", var.count, var.name);
    debug_printf(LOG_SYS_VARS, LOG_SEV_DEBUG, "cnt is %d.\n", static_cast<int>(run.size()));
    if (!merge_run(target, var.name, run)) return 1;
  }
  return 0;
}

int volume_metadata_copy(volume_metadata* target, const volume_metadata* source, const ef_vector* removed,
                         const ef_vector* offset, const ef_vector* step, const ef_vector* size) {
  if (!target || !source) return 1;
  const bool is_traced = debug_wanted(LOG_SYS_VARS, LOG_SEV_JUNK);
  return copy_moved(*target, *source, [&](ef_vector& slice) {
    const int32_t z = slice[2];
    for (int i = 0; i < 8; ++i) {
      int32_t& entry = slice[i];
      if (entry < 0) continue;
      if (removed && entry == (*removed)[i]) return false;
      if (removed && (*removed)[i] >= 0 && entry > (*removed)[i]) --entry;
      if (offset) {
        const int64_t moved = int64_t{entry} - (*offset)[i];
        if (moved < 0 || moved > std::numeric_limits<int32_t>::max()) return false;
        entry = static_cast<int32_t>(moved);
      }
      if (step && (*step)[i] > 1) {
        if (entry % (*step)[i] != 0) return false;
        entry /= (*step)[i];
      }
      if (size && entry >= (*size)[i]) return false;
    }
    if (is_traced) {
      debug_printf(LOG_SYS_VARS, LOG_SEV_JUNK, "Copy down orig %d to %d, shift was %d.\n", z, slice[2],
                   offset ? (*offset)[2] : -999);
    }
    return true;
  });
}

int volume_metadata_copy_sub(volume_metadata* target, const volume_metadata* source, int fx, int fy, int fz) {
  const ef_vector factors{{fx, fy, fz, 1, 1, 1, 1, 1}};
  return volume_metadata_copy(target, source, nullptr, nullptr, &factors, nullptr);
}

int volume_metadata_copy_selected(volume_metadata* target, const volume_metadata* source, int dimension,
                                  int index, int single) {
  if (!target || !source || !is_dimension(dimension)) return 1;
  if (target->count > 0) {
    fprintf(stderr, "AIEEE! volume_metadata_copy_selected called with nonempty target!\n");
    return 1;
  }
  value_run run;
  for (const volume_metadata_var& var : vars_of(*source)) {
    const auto values = values_of(var);
    const auto entry_of = [&](int64_t i) { return values[i].slice[dimension]; };
    run.clear();
    if (single && values.size() == 1 && entry_of(0) == -1) {
      run.push_back(values[0]);
    } else if (single && index >= 0 && index < var.count && entry_of(index) == index) {
      run.push_back(values[index]);
    } else {
      std::copy_if(values.begin(), values.end(), std::back_inserter(run), [&](const auto& value) {
        return value.slice[dimension] == index || value.slice[dimension] == -1;
      });
    }
    for (volume_metadata_value& value : run) {
      if (value.slice[dimension] == index) value.slice[dimension] = 0;
    }
    if (!merge_run(*target, var.name, run)) return 1;
  }
  return 0;
}

void copy_scales(volume_metadata* target, const volume_metadata& source) {
  const volume_metadata own = std::exchange(*target, source);
  target->vars = own.vars;
  target->count = own.count;
  target->capacity = own.capacity;
}
