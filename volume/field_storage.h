// Shape and planes of extra fields, for the files that build, copy and reshape them.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "core/parallel.h"
#include "volume/extrafield.h"

// What sizes come to. All products are checked before anything is allocated.
struct field_shape {
  int dimensions;
  int plane_dimensions;
  ef_vector size;  // 1 from `dimensions` on
  size_t plane_elements;
  size_t plane_count;
  size_t plane_bytes;
};
// False for a negative size, or when the field would not fit into memory.
bool measure_field(int dimensions, int plane_dimensions, const int32_t* sizes, size_t element_size,
                   field_shape* shape);
// Writes the shape into the record, with the multipliers and a clip box around the whole field.
void set_field_shape(extrafield* field, const field_shape& shape);
void clip_whole_field(extrafield* field);

// Workers worth waking for so many bytes: none for a colour table.
inline int workers_for(size_t bytes) {
  return static_cast<int>(std::min<size_t>(worker_count(), bytes >> 18));
}

// Where positions lie: x fastest, the dimensions outside a plane select it.
struct field_layout {
  int64_t inner[8] = {};  // elements inside the plane per step of each dimension
  int64_t outer[8] = {};  // planes per step

  field_layout(int dimensions, int plane_dimensions, const ef_vector& size);
  explicit field_layout(const extrafield& field)
      : field_layout(field.dimensions, field.plane_dimensions, field.size) {}
  size_t element(const ef_vector& position) const { return sum(inner, position); }
  size_t plane(const ef_vector& position) const { return sum(outer, position); }

 private:
  static size_t sum(const int64_t* steps, const ef_vector& position) {
    int64_t result = 0;
    for (int i = 0; i < 8; ++i) result += steps[i] * position[i];
    return result;
  }
};

// The positions of a box in the dimensions from `first` to `end`, one after the other as they are stored.
class box_walk {
 public:
  box_walk(const ef_vector& box, int first, int end, size_t at) : box_(box), first_(first), end_(end) {
    for (int i = first; i < end; ++i) {
      position_[i] = static_cast<int32_t>(at % box[i]);
      at /= box[i];
    }
  }
  const ef_vector& operator*() const { return position_; }
  void operator++() {
    for (int i = first_; i < end_ && ++position_[i] == box_[i]; ++i) position_[i] = 0;
  }
  static size_t count(const ef_vector& box, int first, int end) {
    size_t result = 1;
    for (int i = first; i < end; ++i) result *= box[i];
    return result;
  }

 private:
  const ef_vector& box_;
  const int first_, end_;
  ef_vector position_;
};

// Calls body(position, index) for positions `from` to `to` of such a walk, on the workers.
template <class Body>
void walk_box(const ef_vector& box, int first, int end, size_t from, size_t to, size_t bytes, Body&& body) {
  parallel_slabs(workers_for(bytes), static_cast<int64_t>(to - from), [&](int64_t a, int64_t b, int) {
    box_walk walk(box, first, end, from + a);
    for (size_t i = from + a; i < from + b; ++i, ++walk) body(*walk, i);
  });
}

// Zeroed planes in an array from malloc; null when memory is short.
void** allocate_planes(size_t count, size_t bytes);
void free_planes(void** planes, size_t count, size_t bytes);

// Calls body(plane, first, count) for runs of elements that together cover the field, on the workers.
template <class Body>
void for_each_run(const extrafield& field, Body&& body) {
  const size_t total = field.plane_elements * field.plane_count;
  parallel_slabs(workers_for(field.plane_bytes * field.plane_count), static_cast<int64_t>(total),
                 [&](int64_t first, int64_t last, int) {
                   for (size_t at = first, end = last; at < end;) {
                     const size_t offset = at % field.plane_elements;
                     const size_t count = std::min(end - at, field.plane_elements - offset);
                     body(at / field.plane_elements, offset, count);
                     at += count;
                   }
                 });
}

// Calls body(plane) for each: side by side when there are many, else one by one, so that the body can put the
// workers on its plane.
template <class Body>
void for_each_plane(size_t count, size_t plane_bytes, Body&& body) {
  const int workers = workers_for(count * plane_bytes);
  if (count < static_cast<size_t>(workers)) {
    for (size_t plane = 0; plane < count; ++plane) body(plane);
    return;
  }
  parallel_slabs(workers, static_cast<int64_t>(count), [&](int64_t first, int64_t last, int) {
    for (int64_t plane = first; plane < last; ++plane) body(static_cast<size_t>(plane));
  });
}
