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
