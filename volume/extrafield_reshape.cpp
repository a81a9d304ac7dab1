// Changes of a field's shape. Data moves by whole rows, on all workers, within the field's own planes.
#include <cstdlib>
#include <cstring>
#include <deque>
#include <new>
#include <optional>
#include <utility>

#include "core/big_memory.h"
#include "volume/extrafield.h"
#include "volume/field_storage.h"

// ---- Rows within the planes ----

namespace {

// The rows of a box on their way from one layout of a plane to another.
struct row_move {
  ef_vector box;
  int plane_dimensions;
  size_t element_size;
  field_layout from, to;
  size_t start;  // element of the box's first corner in `from`

  bool stays() const {
    for (int i = 1; i < plane_dimensions; ++i) {
      if (box[i] > 1 && from.inner[i] != to.inner[i]) return false;
    }
    return start == 0;
  }

  // All rows move to higher places, or none does. A window of rows at a time passes through a buffer that
  // stays in the cache; the order of the windows sees to it that no row is overwritten before it was read.
  void run(char* plane, bool up) const {
    constexpr size_t window_bytes = size_t{8} << 20;
    const size_t row = box[0] * element_size;
    const size_t rows = box_walk::count(box, 1, plane_dimensions);
    if (row * rows == 0 || stays()) return;
    const size_t window = std::clamp<size_t>(window_bytes / row, 1, rows);
    std::optional<scratch<char>> room;
    try {
      room.emplace(window * row);
    } catch (const std::bad_alloc&) {
      return run_singly(plane, up, row, rows);
    }
    char* const buffer = room->data();
    for (size_t done = 0; done < rows; done += window) {
      const size_t count = std::min(window, rows - done);
      const size_t first = up ? rows - done - count : done;
      const auto each_row = [&](auto&& body) {
        walk_box(box, 1, plane_dimensions, first, first + count, count * row, body);
      };
      each_row([&](const ef_vector& position, size_t i) {
        memcpy(&buffer[(i - first) * row], plane + (start + from.element(position)) * element_size, row);
      });
      each_row([&](const ef_vector& position, size_t i) {
        memcpy(plane + to.element(position) * element_size, &buffer[(i - first) * row], row);
      });
    }
  }

 private:
  // Slower, but a volume whose sizes are new already must get all of its rows.
  void run_singly(char* plane, bool up, size_t row, size_t rows) const {
    for (size_t i = 0; i < rows; ++i) {
      const ef_vector position = *box_walk(box, 1, plane_dimensions, up ? rows - 1 - i : i);
      memmove(plane + to.element(position) * element_size,
              plane + (start + from.element(position)) * element_size, row);
    }
  }
};

}  // namespace

int extrafield_copyup(extrafield* field, const ef_vector* old_sizes) {
  if (field->element_size == 0) return -1;
  ef_vector box = ef_vector_all(1);
  for (int i = 0; i < field->dimensions; ++i) {
    box[i] = (*old_sizes)[i];
    if (box[i] < 1 || box[i] > field->size[i]) return -1;
  }
  const int inner = field->plane_dimensions;
  const field_layout from(field->dimensions, inner, box), to(*field);
  // Whole planes change places by their addresses. Each goes to where no plane before it lies.
  const size_t planes = box_walk::count(box, inner, field->dimensions);
  for (size_t i = planes; i-- > 0;) {
    std::swap(field->planes[i], field->planes[to.plane(*box_walk(box, inner, field->dimensions, i))]);
  }
  const row_move move = {box, inner, field->element_size, from, to, 0};
  for_each_plane(planes, field->plane_bytes, [&](size_t i) {
    move.run(field->plane<char>(to.plane(*box_walk(box, inner, field->dimensions, i))), true);
  });
  extrafield_changed(field);
  return 0;
}

int extrafield_copydown_subspace(extrafield* field, const ef_vector* offset, const ef_vector* new_sizes) {
  if (field->element_size == 0) return -1;
  ef_vector box = ef_vector_all(1), start;
  for (int i = 0; i < field->dimensions; ++i) {
    start[i] = (*offset)[i];
    box[i] = (*new_sizes)[i];
    if (start[i] < 0 || box[i] < 0 || int64_t{start[i]} + box[i] > field->size[i]) return -1;
  }
  const int inner = field->plane_dimensions;
  const field_layout from(*field), to(field->dimensions, inner, box);
  const size_t planes = box_walk::count(box, inner, field->dimensions);
  for (size_t i = 0; i < planes; ++i) {
    const size_t source = from.plane(start) + from.plane(*box_walk(box, inner, field->dimensions, i));
    std::swap(field->planes[i], field->planes[source]);
  }
  const row_move move = {box, inner, field->element_size, from, to, from.element(start)};
  for_each_plane(planes, field->plane_bytes, [&](size_t i) { move.run(field->plane<char>(i), false); });
  extrafield_changed(field);
  return 0;
}

int extrafield_cut_to_subspace(extrafield* field, const ef_vector* offset, const ef_vector* new_sizes) {
  field_shape shape;
  const int32_t* const sizes = new_sizes->v;
  if (*std::min_element(sizes, sizes + field->dimensions) < 1 ||
      !measure_field(field->dimensions, field->plane_dimensions, sizes, field->element_size, &shape)) {
    return -1;
  }
  if (shape.plane_bytes >= big_page) {  // these get smaller where they are, which does not fail
    const int packed = extrafield_copydown_subspace(field, offset, new_sizes);
    return packed == 0 ? extrafield_realloc(field, new_sizes) : -1;
  }
  extrafield* const part = extrafield_alloc_dim_private("", static_cast<int>(field->element_size),
                                                        field->dimensions, field->plane_dimensions, sizes);
  if (!part) return -1;
  const bool copied = extrafield_copyclip_into(part, field, offset) == 0;
  if (copied) {
    part->type = field->type;
    extrafield_swap_content_not_priv(field, part);
  }
  extrafield_free(part);
  return copied ? 0 : -1;
}

// ---- Storage ----

// Gives the planes new lengths; they keep their leading bytes. All of them, or none: false when memory is
// short.
static bool resize_planes(void** planes, size_t count, size_t old_bytes, size_t new_bytes) {
  if (old_bytes == new_bytes) return true;
  if (old_bytes >= big_page && new_bytes >= big_page) {
    size_t done = 0;
    for (; done < count; ++done) {
      void* const resized = big_realloc(planes[done], old_bytes, new_bytes);
      if (!resized) break;
      planes[done] = resized;
    }
    if (done == count) return true;
    while (done-- > 0) planes[done] = big_realloc(planes[done], new_bytes, old_bytes);
    return false;
  }
  void** const resized = allocate_planes(count, new_bytes);
  if (!resized) return false;
  for_each_plane(count, new_bytes, [&](size_t i) {
    memcpy(resized[i], planes[i], std::min(old_bytes, new_bytes));
    std::swap(planes[i], resized[i]);
  });
  free_planes(resized, count, old_bytes);
  return true;
}

int extrafield_realloc(extrafield* field, const ef_vector* new_sizes) {
  field_shape shape;
  const int32_t* const sizes = new_sizes->v;
  if (field->element_size == 0 || *std::min_element(sizes, sizes + field->dimensions) < 1 ||
      !measure_field(field->dimensions, field->plane_dimensions, sizes, field->element_size, &shape)) {
    return -1;
  }
  const size_t kept = std::min(field->plane_count, shape.plane_count);
  const size_t added = shape.plane_count - kept;
  void** const planes = allocate_planes(added, shape.plane_bytes);
  if (!planes) return -1;
  auto** const all = static_cast<void**>(malloc(shape.plane_count * sizeof(void*)));
  if (!all || !resize_planes(field->planes, kept, field->plane_bytes, shape.plane_bytes)) {
    free(all);
    free_planes(planes, added, shape.plane_bytes);
    return -1;
  }
  for (size_t i = kept; i < field->plane_count; ++i) big_free(field->planes[i], field->plane_bytes);
  std::copy_n(field->planes, kept, all);
  std::copy_n(planes, added, all + kept);
  free(planes);
  free(std::exchange(field->planes, all));
  set_field_shape(field, shape);
  return 0;
}

int extrafield_redim(extrafield* field, int dimensions) {
  if (dimensions < 1 || dimensions > 8) return 1;
  for (int i = dimensions; i < field->dimensions; ++i) {
    if (field->size[i] != 1) return 1;
  }
  field->dimensions = dimensions;
  field->plane_dimensions = std::min(field->plane_dimensions, dimensions);
  extrafield_set_mults(field);
  clip_whole_field(field);
  extrafield_changed(field);
  return 0;
}

// ---- Exchange of two dimensions ----

static bool has_dimensions(const extrafield& field, int a, int b) {
  return a >= 0 && a < field.dimensions && b >= 0 && b < field.dimensions;
}

// Does an exchange leave all elements where they are? At most one of the dimensions from a to b may extend.
static bool swaps_in_place(const extrafield& field, int a, int b) {
  const auto [low, high] = std::minmax(a, b);
  int extended = 0;
  for (int i = low; i <= high; ++i) extended += field.size[i] != 1;
  return (low < field.plane_dimensions) == (high < field.plane_dimensions) && extended <= 1;
}

int extrafield_swap_simple(extrafield* field, int d1, int d2) {
  if (!has_dimensions(*field, d1, d2)) return 1;
  if (d1 == d2) return 0;
  if (!swaps_in_place(*field, d1, d2)) return 1;
  std::swap(field->size[d1], field->size[d2]);
  extrafield_set_mults(field);
  clip_whole_field(field);
  return 0;
}

namespace {

// Copies a field into planes in which dimensions `low` and `high` are exchanged. What lies below `low` moves
// in one run.
class dimension_swap {
 public:
  dimension_swap(const extrafield& field, const field_shape& swapped, void** planes, int low, int high)
      : from_(field),
        to_(field.dimensions, field.plane_dimensions, swapped.size),
        source_(field.planes),
        target_(planes),
        low_(low),
        high_(high),
        size_(field.size),
        dimensions_(field.dimensions),
        moves_planes_(low >= field.plane_dimensions),
        first_(std::min(low, field.plane_dimensions)),
        element_size_(field.element_size),
        run_(element_size_ * box_walk::count(size_, 0, first_)),
        bytes_(field.plane_bytes * field.plane_count) {}

  void run() const {
    if (moves_planes_) return copy_runs();
    switch (run_) {
      case 1:
        return copy_tiles<1>();
      case 2:
        return copy_tiles<2>();
      case 4:
        return copy_tiles<4>();
      case 8:
        return copy_tiles<8>();
      case 12:
        return copy_tiles<12>();
      default:
        return copy_runs();
    }
  }

 private:
  void copy_runs() const {
    const size_t count = box_walk::count(size_, first_, dimensions_);
    walk_box(size_, first_, dimensions_, 0, count, bytes_,
             [&](const ef_vector& position, size_t) { memcpy(target(position), source(position), run_); });
  }

  // Single elements move in square tiles. Each row of a tile is read, and then written, at one go:
  // neighbouring rows tend to lie so that they push each other out of the cache.
  template <size_t Size>
  void copy_tiles() const {
    constexpr int32_t edge = Size == 1 ? 64 : 32;
    ef_vector tiles = size_;
    tiles[low_] = (size_[low_] + edge - 1) / edge;
    tiles[high_] = (size_[high_] + edge - 1) / edge;
    const size_t count = box_walk::count(tiles, first_, dimensions_);
    walk_box(tiles, first_, dimensions_, 0, count, bytes_, [&](ef_vector position, size_t) {
      struct element {
        char bytes[Size];
      };
      element tile[edge][edge];
      const int32_t low = position[low_] *= edge, high = position[high_] *= edge;
      const int32_t width = std::min(edge, size_[low_] - low), height = std::min(edge, size_[high_] - high);
      for (int32_t j = 0; j < height; ++j) {
        position[high_] = high + j;
        memcpy(tile[j], source(position), width * Size);
      }
      position[high_] = high;
      for (int32_t i = 0; i < width; ++i) {
        position[low_] = low + i;
        auto* const row = reinterpret_cast<element*>(target(position));
        for (int32_t j = 0; j < height; ++j) row[j] = tile[j][i];
      }
    });
  }

  const char* source(const ef_vector& position) const { return address(from_, source_, position); }
  // Where the element from a position of the source goes.
  char* target(ef_vector position) const {
    std::swap(position[low_], position[high_]);
    return address(to_, target_, position);
  }
  char* address(const field_layout& layout, void** planes, const ef_vector& position) const {
    return static_cast<char*>(planes[layout.plane(position)]) + layout.element(position) * element_size_;
  }

  const field_layout from_, to_;
  void** const source_;
  void** const target_;
  const int low_, high_;
  const ef_vector size_;
  const int dimensions_;
  const bool moves_planes_;  // each as a whole, however few elements it has
  const int first_;
  const size_t element_size_, run_;
  const size_t bytes_;
};

}  // namespace

int extrafield_swap_full(extrafield* field, int d1, int d2) {
  if (!has_dimensions(*field, d1, d2)) return 1;
  if (d1 == d2) return 0;
  if (swaps_in_place(*field, d1, d2)) return extrafield_swap_simple(field, d1, d2);
  ef_vector size = field->size;
  std::swap(size[d1], size[d2]);
  field_shape shape;
  if (!measure_field(field->dimensions, field->plane_dimensions, size.v, field->element_size, &shape))
    return 1;
  void** const planes = allocate_planes(shape.plane_count, shape.plane_bytes);
  if (!planes) return 1;
  dimension_swap(*field, shape, planes, std::min(d1, d2), std::max(d1, d2)).run();
  free_planes(field->planes, field->plane_count, field->plane_bytes);
  field->planes = planes;
  set_field_shape(field, shape);
  return 0;
}

extrafield* extrafield_swap_content_not_priv(extrafield* a, extrafield* b) {
  std::swap(a->version, b->version);
  std::swap(a->type, b->type);
  std::swap(a->plane_elements, b->plane_elements);
  std::swap(a->plane_count, b->plane_count);
  std::swap(a->plane_bytes, b->plane_bytes);
  std::swap(a->element_size, b->element_size);
  std::swap(a->dimensions, b->dimensions);
  std::swap(a->plane_dimensions, b->plane_dimensions);
  std::swap(a->size, b->size);
  std::swap(a->plane_mult, b->plane_mult);
  std::swap(a->outer_mult, b->outer_mult);
  std::swap(a->clip, b->clip);
  std::swap(a->planes, b->planes);
  return a;
}

// ---- Mosaics ----

int extrafield_unmoasic(extrafield* field, int across, int down) {
  if (field->dimensions < 3 || field->plane_dimensions < 3 || across < 1 || down < 1 ||
      field->size[0] % across != 0 || field->size[1] % down != 0 || field->element_size == 0) {
    return -1;
  }
  const int64_t depth = int64_t{field->size[2]} * across * down;
  if (depth > INT32_MAX) return -1;
  const size_t tile_row = field->size[0] / across * field->element_size;
  const size_t tile_height = field->size[1] / down;
  const size_t slice_bytes = tile_row * across * field->size[1];
  const size_t slices = slice_bytes ? field->plane_bytes / slice_bytes : 0;
  const int workers = workers_for(field->plane_bytes * field->plane_count);
  std::deque<scratch<char>> copies;  // all of them before anything changes
  for (int i = 0; i < std::max(workers, 1); ++i) copies.emplace_back(slice_bytes);
  // A slice becomes as many smaller ones in the same place.
  parallel_slabs(workers, static_cast<int64_t>(slices * field->plane_count),
                 [&](int64_t first, int64_t last, int worker) {
                   const scratch<char>& copy = copies[worker];
                   for (int64_t i = first; i < last; ++i) {
                     char* target = field->plane<char>(i / slices) + i % slices * slice_bytes;
                     memcpy(copy.data(), target, slice_bytes);
                     for (int tile = 0; tile < across * down; ++tile) {
                       const size_t corner = tile / across * tile_height * across + tile % across;
                       for (size_t y = 0; y < tile_height; ++y, target += tile_row) {
                         memcpy(target, &copy[(corner + y * across) * tile_row], tile_row);
                       }
                     }
                   }
                 });
  field->size[0] /= across;
  field->size[1] /= down;
  field->size[2] = static_cast<int32_t>(depth);
  extrafield_changed(field);
  return 0;
}
