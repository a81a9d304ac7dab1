// Copies between fields: of equal shape, converted where the types differ, and of one placed in another.
#include <cstring>

#include "volume/convert.h"
#include "volume/elements.h"
#include "volume/extrafield.h"
#include "volume/field_storage.h"

int extrafield_checksamegeometry(const extrafield* a, const extrafield* b) {
  const bool same = a->plane_elements == b->plane_elements && a->plane_count == b->plane_count &&
                    a->dimensions == b->dimensions && a->plane_dimensions == b->plane_dimensions &&
                    std::equal(a->size.v, a->size.v + a->dimensions, b->size.v);
  return !same;
}

int extrafield_checksimplecopy(const extrafield* a, const extrafield* b) {
  const bool same = extrafield_checksamegeometry(a, b) == 0 && a->type == b->type &&
                    a->plane_bytes == b->plane_bytes && a->element_size == b->element_size;
  return !same;
}

int extrafield_simplecopy(const extrafield* source, extrafield* destination) {
  if (extrafield_checksimplecopy(source, destination) != 0) return 1;
  const size_t size = source->element_size;
  for_each_run(*source, [&](size_t plane, size_t first, size_t count) {
    memmove(destination->plane<char>(plane) + first * size, source->plane<char>(plane) + first * size,
            count * size);
  });
  extrafield_changed(destination);
  return 0;
}

template <class To, class From>
static void convert_field(const extrafield& source, const extrafield& destination) {
  for_each_run(source, [&](size_t plane, size_t first, size_t count) {
    const From* __restrict from = source.plane<From>(plane) + first;
    To* __restrict to = destination.plane<To>(plane) + first;
    for (size_t i = 0; i < count; ++i) to[i] = convert_element<To>(from[i]);
  });
}

int extrafield_copy(const extrafield* source, extrafield* destination) {
  if (extrafield_simplecopy(source, destination) == 0) return 0;
  if (extrafield_checksamegeometry(source, destination) != 0) return 1;
  bool converted = false;
  visit_elements(*source, [&](auto from) {
    converted = visit_elements(*destination, [&](auto to) {
      convert_field<typename decltype(to)::type, typename decltype(from)::type>(*source, *destination);
    });
  });
  if (!converted) return 1;
  extrafield_changed(destination);
  return 0;
}

// ---- Rows ----

static bool rows_fit(const extrafield& a, const extrafield& b) {
  return a.dimensions == b.dimensions && a.plane_dimensions == b.plane_dimensions &&
         a.element_size == b.element_size && a.element_size != 0;
}

// Is the box of the inner sizes, moved by the offset, inside the outer sizes?
static bool inside(const extrafield& inner, const extrafield& outer, const ef_vector& offset) {
  for (int i = 0; i < inner.dimensions; ++i) {
    if (offset[i] < 0 || int64_t{offset[i]} + inner.size[i] > outer.size[i]) return false;
  }
  return true;
}

// Copies all rows of `small` into `large` at the offset, or back.
static void copy_rows(const extrafield& small, const extrafield& large, const ef_vector& offset, bool back) {
  const size_t size = small.element_size;
  const size_t row = small.size[0] * size;
  const size_t rows = box_walk::count(small.size, 1, small.dimensions);
  const field_layout small_layout(small), large_layout(large);
  ef_vector start = offset;
  for (int i = small.dimensions; i < 8; ++i) start[i] = 0;
  const size_t first_plane = large_layout.plane(start), first_element = large_layout.element(start);
  walk_box(small.size, 1, small.dimensions, 0, rows, rows * row, [&](const ef_vector& position, size_t) {
    char* const inner =
        small.plane<char>(small_layout.plane(position)) + small_layout.element(position) * size;
    char* const outer = large.plane<char>(first_plane + large_layout.plane(position)) +
                        (first_element + large_layout.element(position)) * size;
    memmove(back ? inner : outer, back ? outer : inner, row);
  });
}

int extrafield_copy_into(extrafield* destination, const extrafield* source, const ef_vector* offset) {
  if (!rows_fit(*source, *destination) || !inside(*source, *destination, *offset)) return -1;
  copy_rows(*source, *destination, *offset, false);
  extrafield_changed(destination);
  return 0;
}

int extrafield_copyclip_into(extrafield* destination, const extrafield* source, const ef_vector* offset) {
  if (!rows_fit(*source, *destination)) return -1;
  if ((*offset)[0] > source->size[0]) return 1;
  if (!inside(*destination, *source, *offset)) return -1;
  copy_rows(*destination, *source, *offset, true);
  extrafield_changed(destination);
  return 0;
}
