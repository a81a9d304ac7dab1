// Sizes and dimensions of one volume: resized, cropped, padded, scaled, with dimensions exchanged.
//
// An operation changes the record and all standard fields, or, when one of them refuses, nothing. Data moves
// inside the fields' own memory.
#include "volume/reshape.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <optional>
#include <utility>

#include "core/big_memory.h"
#include "core/waitbar.h"
#include "volume/field_storage.h"
#include "volume/grouping.h"
#include "volume/placement.h"
#include "volume/volume_list.h"

static void say(const char* done) { debug_printf(LOG_SYS_VOLUME, LOG_SEV_DEBUG, "%s", done); }

static void mark_changed(voxelfield* volume) {
  each_standard_field(volume, [](extrafield* field, const standard_field&) { extrafield_changed(field); });
  volume->changed |= VOLUME_CHANGED;
}

// For a volume that now begins at the offset and has one position of so many.
static void trim_metadata(voxelfield* volume, const ef_vector& offset, const ef_vector& factors) {
  const ef_vector none = ef_vector_all(-1);
  voxel_kill_metadata_outliers(volume, &none, &offset, &factors);
}

// ---- All fields or none ----

// Gives the record the sizes and changes the fields to match. `undo` takes back what `change` did to a field.
template <class Change, class Undo>
static bool reshape(voxelfield* volume, const ef_vector& size, const char* refusal, Change&& change,
                    Undo&& undo) {
  if (*std::min_element(size.v, size.v + 8) < 1) return false;
  const ef_vector old_size = volume->size;
  const clip_box old_clip = volume->clip;
  if (!volume_set_size(volume, size)) return false;
  extrafield* changed[std::size(standard_fields)];
  int count = 0;
  const auto take_back = [&] {
    while (count > 0) undo(changed[--count]);
    volume_set_size(volume, old_size);
    volume->clip = old_clip;
  };
  try {
    const bool complete = each_standard_field(volume, [&](extrafield* field, const standard_field&) {
      if (change(field) == 0) {
        changed[count++] = field;
        return true;
      }
      debug_printf(LOG_SYS_VOLUME, LOG_SEV_ERROR, refusal, field->name);
      return false;
    });
    if (!complete) take_back();
    return complete;
  } catch (const std::bad_alloc&) {
    take_back();
    throw;
  }
}

// Do the field's planes get that small where they are? That cannot fail; others need new memory.
static bool shrinks_in_place(const extrafield* field, const ef_vector& size) {
  return field->element_size * size[0] * size[1] * size[2] >= big_page;
}

// The same for fields that only get smaller. Those that need memory for it come first.
template <class Shrink>
static bool make_smaller(voxelfield* volume, const ef_vector& size, const char* refusal, Shrink&& shrink) {
  const bool moved = reshape(
      volume, size, refusal,
      [&](extrafield* field) { return shrinks_in_place(field, size) ? 0 : shrink(field); },
      [](extrafield*) {});  // the first one is the largest, and leaves enough for the others
  if (!moved) return false;
  each_standard_field(volume, [&](extrafield* field, const standard_field&) {
    if (shrinks_in_place(field, size)) shrink(field);
  });
  return true;
}

int voxel_reallocate_field(voxelfield* volume, const ef_vector* wanted) {
  ef_vector size = *wanted;
  std::fill(size.v + volume->dimensions, std::end(size.v), 1);
  const ef_vector old_size = volume->size;
  const auto resize = [volume](extrafield* field, const ef_vector& to) {
    return extrafield_redim(field, volume->dimensions) || extrafield_realloc(field, &to) ? -1 : 0;
  };
  const bool done = reshape(
      volume, size, "Can't realloc %s.\n", [&](extrafield* field) { return resize(field, size); },
      [&](extrafield* field) { resize(field, old_size); });
  if (!done) return -1;
  say("realloc done.\n");
  volume_data_changed();
  return 0;
}

int voxel_redim_field(voxelfield* volume, int dimensions) {
  const int old_dimensions = volume->dimensions;
  const clip_box clip = volume->clip;
  if (dimensions < 3 || dimensions > 8) return -1;
  const bool done = reshape(
      volume, volume->size, "Can't redim %s.\n",
      [&](extrafield* field) { return extrafield_redim(field, dimensions); },
      [&](extrafield* field) { extrafield_redim(field, old_dimensions); });
  if (!done) return -1;
  volume->dimensions = dimensions;
  volume->clip = clip;
  volume_checkclip(volume);
  mark_changed(volume);
  volume_data_changed();
  return 0;
}

static int swap_dimensions(voxelfield* volume, int i, int j, int (*swap)(extrafield*, int, int)) {
  if (std::min(i, j) < 0 || std::max(i, j) >= volume->dimensions) return -1;
  ef_vector size = volume->size;
  std::swap(size[i], size[j]);
  const auto swap_both = [=](extrafield* field) { return swap(field, i, j); };
  if (!reshape(volume, size, "Can't swap the dimensions of %s.\n", swap_both, swap_both)) return -1;
  volume_metadata_swapdim(volume->metadata, i, j);
  mark_changed(volume);
  volume_data_changed();
  return 0;
}

int voxel_dim_swap_full(voxelfield* volume, int i, int j) {
  return swap_dimensions(volume, i, j, extrafield_swap_full);
}

int voxel_dim_swap_simple(voxelfield* volume, int i, int j) {
  return swap_dimensions(volume, i, j, extrafield_swap_simple);
}

int voxel_unmosaic(voxelfield* volume, int across, int down) {
  ef_vector size = volume->size;
  if (across < 1 || down < 1 || size[0] % across != 0 || size[1] % down != 0) return -1;
  if (int64_t{size[2]} * across * down > INT32_MAX) return -1;
  const bool fit = each_standard_field(volume, [volume](const extrafield* field, const standard_field&) {
    return std::equal(field->size.v, field->size.v + 3, volume->size.v);
  });
  if (!fit) return -1;
  size[0] /= across;
  size[1] /= down;
  size[2] *= across * down;
  const auto take_apart = [&](extrafield* field) {
    return extrafield_unmoasic(field, across, down) || extrafield_realloc(field, &size) ? -1 : 0;
  };
  if (!reshape(volume, size, "Can't take the pictures of %s apart.\n", take_apart, [](extrafield*) {}))
    return -1;
  volume_metadata_spread(volume->metadata, 2, across * down);
  trim_metadata(volume, ef_vector_null, ef_vector_all(1));
  // Scanners say where the whole picture would lie if it were a slice: around the middle of the real ones.
  const double start[] = {(across - 1) * size[0] / 2.0, (down - 1) * size[1] / 2.0};
  for (int i = 0; i < 3; ++i) {
    for (int k = 0; k < 2; ++k) volume->offset[i] += volume->v2w[3 * i + k] * start[k];
  }
  mark_changed(volume);
  volume_data_changed();
  return 0;
}

// ---- Single fields and copies ----

static int allocate(voxelfield* volume, const standard_field& kind, int without_memory) {
  if (!volume) return -1;
  if (extrafield_get_byname(&volume->fields, kind.name)) return -4;
  if (*std::min_element(volume->size.v, volume->size.v + 3) < 1) return -3;
  return volume_add_field(volume, kind) ? 0 : without_memory;
}

int voxel_allocate_depth(voxelfield* volume) { return allocate(volume, field_depth, 1); }
int voxel_allocate_class(voxelfield* volume) { return allocate(volume, field_class, -1); }

int voxel_copyup(voxelfield* volume, const ef_vector* old_size) {
  const bool done = each_standard_field(volume, [&](extrafield* field, const standard_field&) {
    if (extrafield_copyup(field, old_size) == 0) return true;
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_ERROR, "Can't copyup %s.\n", field->name);
    return false;
  });
  if (done) say("docopyup fields ok.\n");
  return done ? 0 : -1;
}

// Copies fields that both volumes have.
template <class Copy>
static int copy_fields(voxelfield* target, const voxelfield* source, Copy&& copy, const char* refusal,
                       const char* success) {
  const bool done = each_standard_field(target, [&](extrafield* to, const standard_field& kind) {
    extrafield* fields = source->fields;
    const extrafield* const from = extrafield_get_byname(&fields, kind.name);
    if (!from || copy(to, from) == 0) return true;
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_DEBUG, refusal, kind.name);
    return false;
  });
  if (done) say(success);
  return done ? 0 : -1;
}

int voxel_copy_into(voxelfield* target, const voxelfield* source, const ef_vector* position) {
  return copy_fields(
      target, source,
      [position](extrafield* to, const extrafield* from) { return extrafield_copy_into(to, from, position); },
      "Can't copy-into %s.\n", "docopyin fields ok.\n");
}

int voxel_copyclip_into(voxelfield* target, const voxelfield* source, const ef_vector* position) {
  return copy_fields(
      target, source,
      [position](extrafield* to, const extrafield* from) {
        return extrafield_copyclip_into(to, from, position);
      },
      "Can't copyclip-into %s.\n", "docopyclipin fields ok.\n");
}

int voxel_attribute_copy(voxelfield* target, const voxelfield* source) {
  target->clip = source->clip;
  ef_vector_min(&target->clip.min, &target->size);
  ef_vector_min(&target->clip.max, &target->size);
  volume_checkclip(target);
  target->type = source->type;
  target->flags = source->flags;
  target->group = source->group;
  std::copy_n(source->classmap, 256, target->classmap);
  std::copy_n(source->offset, 3, target->offset);
  std::copy_n(source->scale, 3, target->scale);
  std::copy_n(source->turn, 9, target->turn);
  std::copy_n(source->orientation, 9, target->orientation);
  std::copy_n(source->patient_shift, 3, target->patient_shift);
  target->has_orientation = source->has_orientation;
  voxel_make_matrix(target);
  return 0;
}

// ---- Blocks in new sizes ----

namespace {

// The extents of a 3-D block.
struct block_size {
  int32_t v[3];

  explicit block_size(const ef_vector& size) : v{size[0], size[1], size[2]} {}
  size_t row(int y, int z) const { return (static_cast<size_t>(z) * v[1] + y) * v[0]; }
  // From one position along an axis to the next.
  size_t step(int axis) const { return axis == 0 ? 1 : axis == 1 ? row(1, 0) : row(0, 1); }
};

// Writes blocks anew, row by row, out of what lies in the same memory in the old sizes. The workers make a
// window of rows in a buffer, which then goes to its place. Rows of a larger block never lie before what they
// are made from, those of a smaller one never behind: so one begins at the end, the other at the beginning,
// and nothing is overwritten before it was read.
class block_writer {
 public:
  // Takes the memory for rows of that many bytes before anything changes.
  explicit block_writer(size_t longest_row)
      : bytes_(std::max(size_t{8} << 20, longest_row)), buffer_(bytes_) {}

  template <class T, class Make>  // make(row to fill, y, z)
  void write(T* block, const block_size& size, bool is_larger, Make&& make) const {
    const size_t width = size.v[0], rows = static_cast<size_t>(size.v[1]) * size.v[2];
    const size_t window = std::clamp<size_t>(bytes_ / (width * sizeof(T)), 1, rows);
    T* const made = reinterpret_cast<T*>(buffer_.data());
    for (size_t done = 0; done < rows; done += window) {
      const size_t count = std::min(window, rows - done);
      const size_t first = is_larger ? rows - done - count : done;
      const auto on_workers = [&](auto&& body) {
        parallel_slabs(workers_for(count * width * sizeof(T)), static_cast<int64_t>(count),
                       [&](int64_t from, int64_t to, int) { body(from, to); });
      };
      on_workers([&](size_t from, size_t to) {
        for (size_t i = from; i < to; ++i) {
          make(made + i * width, static_cast<int>((first + i) % size.v[1]),
               static_cast<int>((first + i) / size.v[1]));
        }
      });
      on_workers([&](size_t from, size_t to) {
        memcpy(block + (first + from) * width, made + from * width, (to - from) * width * sizeof(T));
      });
    }
  }

 private:
  size_t bytes_;
  scratch<char> buffer_;
};

// Has every standard field the volume's sizes and its own type? Modules may have put others in their place.
bool fields_fit(voxelfield* volume) {
  return each_standard_field(volume, [volume](const extrafield* field, const standard_field& kind) {
    return field->type == kind.type && field->size == volume->size && field->plane_dimensions == 3;
  });
}

// Calls visit(T*) for every 3-D block of every standard field.
template <class Visit>
void each_block(voxelfield* volume, Visit&& visit) {
  each_standard_field(volume, [&](extrafield* field, const standard_field& kind) {
    for (size_t plane = 0; plane < field->plane_count; ++plane) {
      kind.type == EF_U16 ? visit(field->plane<uint16_t>(plane), kind)
                          : visit(field->plane<uint8_t>(plane), kind);
    }
  });
}

}  // namespace

int voxel_sizedown(int sx, int sy, int sz, int x0, int y0, int z0) {
  voxelfield* const volume = curvoxelfield;
  if (!volume) return -1;
  ef_vector size = volume->size;
  const int extent[] = {sx, sy, sz}, start[] = {x0, y0, z0};
  for (int i = 0; i < 3; ++i) {
    if (extent[i] < 1 || start[i] < 0 || int64_t{start[i]} + extent[i] > size[i]) return -1;
    size[i] = extent[i];
  }
  const ef_vector offset{{x0, y0, z0}};
  const bool has_all = each_standard_field(volume, [&](const extrafield* field, const standard_field&) {
    for (int i = 0; i < field->dimensions; ++i)
      if (offset[i] + size[i] > field->size[i]) return false;  // a script's own field
    return true;
  });
  const bool done = has_all && make_smaller(volume, size, "Can't copydown %s.\n", [&](extrafield* field) {
                      return extrafield_cut_to_subspace(field, &offset, &size);
                    });
  if (!done) return -1;
  trim_metadata(volume, offset, ef_vector_all(1));
  for (int i = 0; i < 3; ++i) {
    for (int k = 0; k < 3; ++k) volume->offset[i] += volume->v2w[3 * i + k] * start[k];
  }
  mark_changed(volume);
  volume_data_changed();
  return 0;
}

int voxel_padto(voxelfield* volume, int nx, int ny, int nz, int x0, int y0, int z0, int flags) {
  ef_vector size = volume->size;
  const int extent[] = {nx, ny, nz}, start[] = {x0, y0, z0};
  for (int i = 0; i < 3; ++i) {
    if (start[i] < 0 || extent[i] < int64_t{start[i]} + size[i]) return -1;
    size[i] = extent[i];
  }
  if (!fields_fit(volume)) return -1;
  const block_size old_size(volume->size), new_size(size);
  std::optional<block_writer> writer;
  if (!(flags & 1)) writer.emplace(nx * sizeof(uint16_t));
  if (const int failure = voxel_reallocate_field(volume, &size)) {
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_ERROR, "voxel_padto: Realloc failed! OUCH.\n");
    return failure;
  }
  if (writer) {
    const int64_t blocks = volume->mult[7] / volume->mult[2];
    waitbarInit("Padding", static_cast<int>(std::min<int64_t>(blocks * old_size.v[2], INT32_MAX)));
    each_block(volume, [&]<class T>(T* block, const standard_field& kind) {
      writer->write(block, new_size, true, [&](T* row, int y, int z) {
        const bool is_old = y >= y0 && y - y0 < old_size.v[1] && z >= z0 && z - z0 < old_size.v[2];
        T* const begin = row + (is_old ? x0 : nx);
        T* const end = begin + (is_old ? old_size.v[0] : 0);
        std::fill(row, begin, kind.fill);
        if (is_old) std::copy_n(block + old_size.row(y - y0, z - z0), old_size.v[0], begin);
        std::fill(end, row + nx, kind.fill);
      });
      if (kind.type == EF_U16) waitbarUpdate(0, old_size.v[2], 0);
    });
    waitbarExit();
  }
  for (int i = 0; i < 3; ++i) volume_metadata_shift(volume->metadata, i, start[i]);
  mark_changed(volume);
  return 0;
}

// ---- Scaling by integers ----

namespace {

// Values between two samples, and rounded means of several: exact in doubles, of which the compiler computes
// some side by side.
void stretch_row(const uint16_t* low, const uint16_t* high, uint16_t* out, size_t count, int part, int factor,
                 size_t out_step) {
  const double whole = factor, near = factor - part, far = part;
  for (size_t i = 0; i < count; ++i) {
    out[i * out_step] = static_cast<uint16_t>((low[i] * near + high[i] * far) / whole);
  }
}

void stretch_row(const uint8_t* low, const uint8_t*, uint8_t* out, size_t count, int, int, size_t out_step) {
  for (size_t i = 0; i < count; ++i) out[i * out_step] = low[i];
}

void shrink_row(const uint16_t* in, size_t in_step, size_t step, int factor, uint16_t* out, size_t count) {
  constexpr size_t chunk = 256;
  double sums[chunk];
  for (size_t done = 0; done < count; done += chunk) {
    const size_t end = std::min(chunk, count - done);
    std::fill_n(sums, end, factor / 2);
    for (int k = 0; k < factor; ++k) {
      const uint16_t* const samples = in + done * in_step + k * step;
      for (size_t i = 0; i < end; ++i) sums[i] += samples[i * in_step];
    }
    for (size_t i = 0; i < end; ++i) out[done + i] = static_cast<uint16_t>(sums[i] / factor);
  }
}

// Classes and depths have no mean: the last one stands for all.
void shrink_row(const uint8_t* in, size_t in_step, size_t step, int factor, uint8_t* out, size_t count) {
  const uint8_t* const last = in + (factor - 1) * step;
  for (size_t i = 0; i < count; ++i) out[i] = last[i * in_step];
}

}  // namespace

int voxel_scaleup(int axis, int factor) {
  voxelfield* const volume = curvoxelfield;
  if (!volume || factor < 2 || axis < 0 || axis > 2) return -1;
  ef_vector size = volume->size;
  if (int64_t{size[axis]} * factor > INT32_MAX || !fields_fit(volume)) return -1;
  size[axis] *= factor;
  const block_size old_size(volume->size), new_size(size);
  const block_writer writer(size[0] * sizeof(uint16_t));
  if (const int failure = voxel_reallocate_field(volume, &size)) {
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_ERROR, "voxel_padto: Realloc failed! OUCH.\n");
    return failure;
  }
  const size_t step = old_size.step(axis);
  const size_t width = old_size.v[0];
  each_block(volume, [&]<class T>(T* block, const standard_field&) {
    writer.write(block, new_size, true, [&](T* row, int y, int z) {
      if (axis == 0) {
        const T* const low = block + old_size.row(y, z);
        for (int part = 0; part < factor; ++part) {
          stretch_row(low, low + 1, row + part, width - 1, part, factor, factor);
        }
        std::fill_n(row + (width - 1) * factor, factor, low[width - 1]);
        return;
      }
      const int position = axis == 1 ? y : z;
      const T* const low = block + (axis == 1 ? old_size.row(y / factor, z) : old_size.row(y, z / factor));
      const T* const high = position / factor + 1 < old_size.v[axis] ? low + step : low;
      stretch_row(low, high, row, width, position % factor, factor, 1);
    });
  });
  volume_metadata_spread(volume->metadata, axis, factor);
  // The first of the new voxels has the value of the old one's middle, so files tell the same place.
  if (volume->metadata) volume->metadata->physicalsize[axis] /= factor;
  volume->scale[axis] /= factor;
  voxel_make_matrix(volume);
  mark_changed(volume);
  return 0;
}

int voxel_scaledown(int axis, int factor) {
  voxelfield* const volume = curvoxelfield;
  if (!volume || factor < 2 || axis < 0 || axis > 2 || volume->size[axis] < factor) return -1;
  ef_vector size = volume->size;
  if (!fields_fit(volume)) return -1;
  size[axis] /= factor;
  const block_size old_size(volume->size), new_size(size);
  const block_writer writer(size[0] * sizeof(uint16_t));
  const size_t step = old_size.step(axis);
  const auto shrink_block = [&]<class T>(const T* from, T* to) {
    writer.write(to, new_size, false, [&](T* row, int y, int z) {
      const T* const first = from + old_size.row(axis == 1 ? y * factor : y, axis == 2 ? z * factor : z);
      shrink_row(first, axis == 0 ? factor : 1, step, factor, row, size[0]);
    });
  };
  const auto shrink_blocks = [&](const extrafield* from, extrafield* to) {
    for (size_t i = 0; i < from->plane_count; ++i) {
      from->type == EF_U16 ? shrink_block(from->plane<uint16_t>(i), to->plane<uint16_t>(i))
                           : shrink_block(from->plane<uint8_t>(i), to->plane<uint8_t>(i));
    }
  };
  const bool done = make_smaller(volume, size, "Can't scale %s down.\n", [&](extrafield* field) {
    if (shrinks_in_place(field, size)) {
      shrink_blocks(field, field);
      return extrafield_realloc(field, &size);
    }
    extrafield* const smaller = extrafield_alloc_dim("", field->type, field->dimensions, 3, size.v);
    if (!smaller) return -1;
    shrink_blocks(field, smaller);
    extrafield_swap_content_not_priv(field, smaller);
    extrafield_free(smaller);
    return 0;
  });
  if (!done) return -1;
  ef_vector factors = ef_vector_all(1);
  factors[axis] = factor;
  trim_metadata(volume, ef_vector_null, factors);
  volume_merge_voxels(volume, axis, factor);
  mark_changed(volume);
  volume_data_changed();
  return 0;
}
