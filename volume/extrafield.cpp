#include "volume/extrafield.h"

#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <iterator>
#include <new>

#include "core/big_memory.h"
#include "volume/convert.h"
#include "volume/elements.h"
#include "volume/field_storage.h"
#include "volume/linked_list.h"

std::atomic<uint32_t> eversion_current{0};

const char* const extrafieldtypenames[14] = {"void", "private", "u8",  "u16", "u32", "u64", "s8",
                                             "s16",  "s32",     "s64", "f32", "f64", "f96", "unknown"};

int extrafield_gettypesize(int type) {
  int size = 0;
  visit_element_type(type, [&](auto tag) { size = sizeof(typename decltype(tag)::type); });
  return size;
}

int extrafield_gettypefromstring(const char* name) {
  for (int type = 0; type <= static_cast<int>(EF_F96); ++type) {
    if (strcmp(extrafieldtypenames[type], name) == 0) return type;
  }
  return -1;
}

// ---- Shape and planes ----

static bool multiply(size_t* product, size_t factor) {
  return !__builtin_mul_overflow(*product, factor, product);
}

bool measure_field(int dimensions, int plane_dimensions, const int32_t* sizes, size_t element_size,
                   field_shape* shape) {
  if (dimensions < 1 || dimensions > 8 || plane_dimensions < 1 || plane_dimensions > dimensions) return false;
  *shape = {dimensions, plane_dimensions, ef_vector_all(1), 1, 1, 0};
  for (int i = 0; i < dimensions; ++i) {
    if (sizes[i] < 0) return false;
    shape->size[i] = sizes[i];
    if (!multiply(i < plane_dimensions ? &shape->plane_elements : &shape->plane_count, sizes[i]))
      return false;
  }
  shape->plane_bytes = shape->plane_elements;
  if (!multiply(&shape->plane_bytes, element_size)) return false;
  // A small plane costs its pointer and its block's head, too.
  size_t total = std::max<size_t>(shape->plane_bytes, 64) + sizeof(void*);
  return multiply(&total, shape->plane_count) && total <= INT64_MAX;
}

void clip_whole_field(extrafield* field) { field->clip = {ef_vector_null, field->size}; }

void set_field_shape(extrafield* field, const field_shape& shape) {
  field->dimensions = shape.dimensions;
  field->plane_dimensions = shape.plane_dimensions;
  field->size = shape.size;
  field->plane_elements = shape.plane_elements;
  field->plane_count = shape.plane_count;
  field->plane_bytes = shape.plane_bytes;
  extrafield_set_mults(field);
  clip_whole_field(field);
}

field_layout::field_layout(int dimensions, int plane_dimensions, const ef_vector& size) {
  int64_t elements = 1, planes = 1;
  for (int i = 0; i < dimensions; ++i) {
    const bool in_plane = i < plane_dimensions;
    int64_t& step = in_plane ? elements : planes;
    (in_plane ? inner : outer)[i] = step;
    step *= size[i];
  }
}

void extrafield_set_mults(extrafield* field) {
  const field_layout layout(*field);
  std::copy_n(layout.inner, 8, field->plane_mult);
  std::copy_n(layout.outer, 8, field->outer_mult);
}

void free_planes(void** planes, size_t count, size_t bytes) {
  if (!planes) return;
  for (size_t i = 0; i < count; ++i) big_free(planes[i], bytes);
  free(planes);
}

void** allocate_planes(size_t count, size_t bytes) {
  if (!big_fits(count * std::max<size_t>(bytes, 64))) return nullptr;
  auto** const planes = static_cast<void**>(calloc(std::max<size_t>(count, 1), sizeof(void*)));
  if (!planes) return nullptr;
  std::atomic<bool> complete{true};
  const bool touch = !memory_on_arrival::wanted();
  for_each_plane(count, bytes, [&](size_t plane) {
    if (complete && !(planes[plane] = big_alloc(bytes, touch))) complete = false;
  });
  if (complete) return planes;
  free_planes(planes, count, bytes);
  return nullptr;
}

// ---- Life ----

static extrafield* create_field(const char* name, element_type type, int element_size, int dimensions,
                                int plane_dimensions, const int32_t* sizes) {
  field_shape shape;
  if (element_size < 0 || !measure_field(dimensions, plane_dimensions, sizes, element_size, &shape)) {
    return nullptr;
  }
  void** const planes = allocate_planes(shape.plane_count, shape.plane_bytes);
  if (!planes) return nullptr;
  auto* const field = new (std::nothrow) extrafield{};
  if (!field) {
    free_planes(planes, shape.plane_count, shape.plane_bytes);
    return nullptr;
  }
  strncpy(field->name, name, sizeof field->name - 1);
  field->type = type;
  field->element_size = element_size;
  field->planes = planes;
  set_field_shape(field, shape);
  field->range_version = eversion_current.fetch_add(2);  // the range counts as out of date
  field->version = field->range_version + 1;
  field->range[0] = field->range[1] = -1;
  return field;
}

extrafield* extrafield_alloc_dim(const char* name, int type, int dimensions, int plane_dimensions,
                                 const int32_t* sizes) {
  const int element_size = extrafield_gettypesize(type);
  if (element_size == 0) return nullptr;
  return create_field(name, static_cast<element_type>(type), element_size, dimensions, plane_dimensions,
                      sizes);
}

extrafield* extrafield_alloc_dim_private(const char* name, int element_size, int dimensions,
                                         int plane_dimensions, const int32_t* sizes) {
  return create_field(name, EF_PRIVATE, element_size, dimensions, plane_dimensions, sizes);
}

extrafield* extrafield_alloc_1d(const char* name, int type, int count) {
  return extrafield_alloc_dim(name, type, 1, 1, &count);
}

extrafield* extrafield_alloc_1d_private(const char* name, int element_size, int count) {
  return extrafield_alloc_dim_private(name, element_size, 1, 1, &count);
}

extrafield* extrafield_alloc_2d_private(const char* name, int element_size, int x, int y) {
  const int32_t sizes[] = {x, y};
  return extrafield_alloc_dim_private(name, element_size, 2, 2, sizes);
}

extrafield* extrafield_alloc_3d_s3(const char* name, int type, int x, int y, int z) {
  const int32_t sizes[] = {x, y, z};
  return extrafield_alloc_dim(name, type, 3, 3, sizes);
}

extrafield* extrafield_clone(const char* name, const extrafield* source) {
  extrafield* const clone = create_field(name, source->type, static_cast<int>(source->element_size),
                                         source->dimensions, source->plane_dimensions, source->size.v);
  if (!clone) return nullptr;
  if (extrafield_simplecopy(source, clone) == 0) return clone;
  extrafield_free(clone);
  return nullptr;
}

void extrafield_free(extrafield* field) {
  if (field->destructor) field->destructor(field);
  free(field->side);
  if (field->backing_file) unlink(field->backing_file);
  free(field->backing_file);
  free_planes(field->planes, field->plane_count, field->plane_bytes);
  delete field;
}

// ---- Lists ----

void extrafield_add(extrafield** list, extrafield* field) { list_push(list, field); }

int extrafield_del(extrafield** list, extrafield* field) { return !list_unlink(list, field); }

extrafield* extrafield_get_bynumber(extrafield** list, int n) { return list_at(*list, n); }

extrafield* extrafield_get_byname(extrafield** list, const char* name) {
  return list_find(*list, [name](const extrafield& field) { return strcmp(field.name, name) == 0; });
}

int extrafield_del_all(extrafield** list) {
  list_clear(list, extrafield_free);
  return 0;
}

// ---- Elements ----

static bool holds(const extrafield& field, size_t element, size_t plane) {
  return element < field.plane_elements && plane < field.plane_count;
}

long double extrafield_getval_linear_double(const extrafield* field, size_t element, size_t plane) {
  long double value = 0;
  if (!holds(*field, element, plane)) return value;
  visit_elements(*field, [&](auto tag) {
    value = static_cast<long double>(field->plane<typename decltype(tag)::type>(plane)[element]);
  });
  return value;
}

int extrafield_setval_linear_double(extrafield* field, size_t element, size_t plane, double value) {
  if (!holds(*field, element, plane)) return -1;
  const bool stored = visit_elements(*field, [&](auto tag) {
    using T = typename decltype(tag)::type;
    field->plane<T>(plane)[element] = convert_element<T>(value);
  });
  if (!stored) return -1;
  extrafield_changed(field);
  return 0;
}

void extrafield_setbytes(extrafield* field, int byte) {
  for_each_run(*field, [&](size_t plane, size_t first, size_t count) {
    memset(field->plane<char>(plane) + first * field->element_size, byte, count * field->element_size);
  });
  extrafield_changed(field);
}
