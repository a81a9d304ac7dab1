// Merges the layers of a view into its picture, and finds the voxel behind a pixel.
//
// Rows are merged on the workers. Each row passes through all layers while it lies in the cache.
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <utility>
#include <vector>

#include "core/parallel.h"
#include "view/render.h"
#include "volume/field_storage.h"
#include "volume/sets.h"
#include "volume/volume_object.h"
#include "volume/voxels.h"

namespace {

constexpr size_t most_layers = 32;

struct layer {
  int32_t mode;
  picture<const rpix> pixels;
  picture<const rvox> hits;  // the left eye may lack them
};

// The first instance in drawing order that is merged and matches.
template <class Matches>
const renderer* find_layer(const view& where, Matches&& matches) {
  const renderer_node* node = where.renderers;
  while (node && !(renderer_is_merged(*node->instance) && matches(*node->instance))) node = node->next;
  return node ? node->instance : nullptr;
}

// ---- One row of one layer ----

struct merged_row {
  rpix* pixels;
  rvox* hits;
  int32_t background_depth;
};

// Lays the layer's pixel over the merged one. True when its voxel is the one that now shows.
inline bool lay_over(rpix& below, const rpix& above, int32_t background_depth) {
  if (above.a == 0) return false;
  if (above.a == 0xffff) {
    below = above;
    return true;
  }
  const uint32_t a = above.a, b = 0xffff - a;
  const auto mix = [=](uint32_t over, uint32_t under) {
    return static_cast<uint16_t>((over * a + under * b) >> 16);
  };
  below.r = mix(above.r, below.r);
  below.g = mix(above.g, below.g);
  below.b = mix(above.b, below.b);
  if (a <= 0x8000 && below.depth != no_depth && below.depth != background_depth) return false;
  below.depth = above.depth;
  return true;
}

template <bool NearerOnly>
void lay_row_over(const merged_row& row, const rpix* pixels, const rvox* hits, int from, int to) {
  for (int x = from; x < to; ++x) {
    if (NearerOnly && pixels[x].depth >= row.pixels[x].depth) continue;
    if (lay_over(row.pixels[x], pixels[x], row.background_depth)) row.hits[x] = hits ? hits[x] : rvox_novox;
  }
}

// Every second square of a checkerboard: the even layers have the ones, the odd layers the others.
void lay_squares_over(const merged_row& row, const rpix* pixels, const rvox* hits, int width, int y, int size,
                      size_t number) {
  const int odd = ((y / size) ^ static_cast<int>(number)) & 1;
  for (int x = odd * size; x < width; x += 2 * size) {
    lay_row_over<false>(row, pixels, hits, x, std::min(x + size, width));
  }
}

// Colours only; opacity and depth do not count.
template <class Channel>
void combine_colors(rpix* merged, const rpix* pixels, int width, Channel&& channel) {
  for (int x = 0; x < width; ++x) {
    merged[x].r = static_cast<uint16_t>(channel(pixels[x].r, merged[x].r));
    merged[x].g = static_cast<uint16_t>(channel(pixels[x].g, merged[x].g));
    merged[x].b = static_cast<uint16_t>(channel(pixels[x].b, merged[x].b));
  }
}

void merge_layer_row(const merged_row& row, const layer& from, size_t number, int y) {
  const rpix* const pixels = from.pixels.row(y);
  const rvox* const hits = from.hits ? from.hits.row(y) : nullptr;
  const int width = from.pixels.width;
  switch (from.mode) {
    case COMBINE_Z:
      return lay_row_over<true>(row, pixels, hits, 0, width);
    case COMBINE_OVER:
      return lay_row_over<false>(row, pixels, hits, 0, width);
    case COMBINE_CHECKERS32:
      return lay_squares_over(row, pixels, hits, width, y, 32, number);
    case COMBINE_CHECKERS64:
      return lay_squares_over(row, pixels, hits, width, y, 64, number);
    case COMBINE_MAXRGB:
      return combine_colors(row.pixels, pixels, width,
                            [](int over, int under) { return std::max(over, under); });
    case COMBINE_DIFF:
      return combine_colors(row.pixels, pixels, width,
                            [](int over, int under) { return (over >> 1) - (under >> 1) + 0x8000; });
    case COMBINE_ABSDIFF:
      return combine_colors(row.pixels, pixels, width,
                            [](int over, int under) { return std::abs(over - under); });
    default:
      return;  // COMBINE_UNDER draws nothing
  }
}

// ---- One eye ----

// The view's buffers for one eye and what goes into them.
struct merge {
  const view& where;
  const eye_buffers& side;
  picture<rpix> pixels;
  picture<rvox> hits;
  std::vector<layer> layers;

  merge(const view& target, const eye_buffers& which)
      : where(target), side(which), pixels(where.fields, side.pixels), hits(where.fields, side.hits) {
    if (!fits(hits)) hits = {};
  }
  template <class T>
  bool fits(const picture<T>& other) const {
    return other.has_size(pixels.width, pixels.height);
  }
  bool add(const renderer& instance);
  void run() const;
  void paint() const;
};

bool merge::add(const renderer& instance) {
  layer added = {instance.combinemode, picture<const rpix>(instance.fields, side.pixels),
                 picture<const rvox>(instance.fields, side.hits)};
  if (layers.size() == most_layers || !renderer_is_merged(instance) || !fits(added.pixels)) return false;
  if (!fits(added.hits)) added.hits = {};
  layers.push_back(added);
  return true;
}

void merge::run() const {
  const ggi_color& color = where.background;
  const rpix background = {color.r, color.g, color.b, 0xffff, where.bgdepth};
  const size_t bytes = pixels.size() * sizeof(rpix);
  parallel_slabs(workers_for(bytes), pixels.height, [&](int64_t first, int64_t last, int) {
    std::vector<rvox> unwanted(hits ? 0 : pixels.width);
    for (int y = static_cast<int>(first); y < last; ++y) {
      const merged_row row = {pixels.row(y), hits ? hits.row(y) : unwanted.data(), where.bgdepth};
      std::fill_n(row.pixels, pixels.width, background);
      std::fill_n(row.hits, pixels.width, rvox_novox);
      for (size_t i = 0; i < layers.size(); ++i) merge_layer_row(row, layers[i], i, y);
    }
  });
}

// Gives the voxels that show the class that the view paints with.
void merge::paint() const {
  const void* const object = curvoxelfield ? get_volume_object_void(curvoxelfield) : nullptr;
  const renderer* const source = find_layer(where, [&](const renderer& instance) {
    return instance.vobject == object && fits(picture<rvox>(instance.fields, side.hits));
  });
  if (!object || !source) return;
  const picture<const rvox> shown(source->fields, side.hits);
  const auto classes = volume_block<uint8_t>(curvoxelfield, "Class", renderer_get_selectedpoint(source));
  if (!classes) return;

  const auto color = static_cast<uint8_t>(where.colorize);
  const auto paint_voxel = [&](const rvox& hit) {
    const int x = hit.x >> 16, y = hit.y >> 16, z = hit.z >> 16;
    if (x < 0 || y < 0 || z < 0) return;
    if (x >= classes.width || y >= classes.height || z >= classes.depth) return;
    const std::atomic_ref voxel(classes(x, y, z));  // pixels of two workers may show the same one
    if (!(sets[voxel.load(std::memory_order_relaxed)] & SET_PROTECTED)) {
      voxel.store(color, std::memory_order_relaxed);
    }
  };
  const auto count = static_cast<int64_t>(shown.size());
  parallel_slabs(workers_for(count * sizeof(rvox)), count, [&](int64_t first, int64_t last, int) {
    std::for_each(shown.data + first, shown.data + last, paint_voxel);
  });
  extrafield_changed(volume_getfield_checksize_volume("Class", curvoxelfield, EF_U8));
}

void move_tiles(view* where, renderer* instance) {
  for (int i = 0; i < 32; ++i) where->tiles[i] |= std::exchange(instance->tiles[i], 0);
}

}  // namespace

int (*view_draw_caption)(view* where, const char* text) = nullptr;

// Previews show it, too; it goes with the first change after that.
static void show_own_caption(view* where) {
  if (!*where->caption || !view_draw_caption) return;
  view_draw_caption(where, where->caption);
  if (!(where->changed & VIEW_WAITS_FOR_FULL)) *where->caption = '\0';
}

void view_merge_renderers(view* where) {
  view_resize_rasterbufs_if_needed(where);
  for (const renderer_node* node = where->renderers; node; node = node->next) {
    renderer_resize_rasterbufs_if_needed(where, node->instance);
  }
  merge right(*where, right_eye);
  for (const renderer_node* node = where->renderers; node; node = node->next) {
    if (right.add(*node->instance)) move_tiles(where, node->instance);
  }
  if (!right.pixels) return;
  extrafield_changed(extrafield_get_byname(&where->fields, right_eye.pixels));
  if (!right.layers.empty()) {
    right.run();
    if (where->viewflags & VIEW_PAINT) right.paint();
  }
  if (where->stereo_mode != 0) {
    merge left(*where, left_eye);
    if (!left.pixels) return;
    for (const renderer_node* node = where->renderers; node; node = node->next) left.add(*node->instance);
    if (!left.layers.empty()) {
      left.run();
      if (where->viewflags & VIEW_PAINT) left.paint();
    }
  }
  renderer* const current = where->current_renderer;
  const bool drawn = !right.layers.empty() && current && current->type;
  postprocess_generic_view(where);  // before thin lines and texts, which it would take for speckle
  if (drawn && current->type->drawoverlay) current->type->drawoverlay(where, current);
  show_own_caption(where);
  where->changed |= VIEW_REDISPLAY;
}

// ---- Lookup ----

// The voxels of a layer, if it has the size of the view.
static picture<const rvox> hits_of(const view& where, const renderer& instance) {
  const picture<const rvox> hits(instance.fields, right_eye.hits);
  return hits.has_size(where.width, where.height) ? hits : picture<const rvox>();
}

const rvox* find_rvox(view* where, int x, int y, int depth, void** vobject) {
  if (x < 0 || y < 0 || x >= where->width || y >= where->height) return nullptr;
  const rvox* hit = nullptr;
  // The layer that has this depth there, or so many pixels away.
  const auto find = [&](int reach) {
    return find_layer(*where, [&](const renderer& instance) {
      const picture<const rpix> pixels(instance.fields, right_eye.pixels);
      const picture<const rvox> hits = hits_of(*where, instance);
      if (!hits || !pixels.has_size(where->width, where->height)) return false;
      for (int row = std::max(y - reach, 0); row <= std::min(y + reach, where->height - 1); ++row) {
        for (int column = std::max(x - reach, 0); column <= std::min(x + reach, where->width - 1); ++column) {
          if (pixels(column, row).depth != depth) continue;
          hit = &hits(column, row);
          return true;
        }
      }
      return false;
    });
  };
  const renderer* found = find(0);
  constexpr int median_reach = 2;  // from where the filter takes pixels
  if (!found && where->postflags & POST_MEDIAN) found = find(median_reach);
  if (found && vobject) *vobject = found->vobject;
  return hit;
}

static rendervoxfield* hit_buffer(const view& where, const renderer* instance) {
  if (!instance || !hits_of(where, *instance)) return nullptr;
  extrafield* fields = instance->fields;
  return extrafield_get_byname(&fields, right_eye.hits);
}

rendervoxfield* find_rvox_base_by_number(view* where, int n) {
  if (n < 0) return nullptr;
  return hit_buffer(*where, find_layer(*where, [&](const renderer&) { return n-- == 0; }));
}

rendervoxfield* find_rvox_base_by_vobject(view* where, const void* vobject) {
  return hit_buffer(*where, find_layer(*where, [&](const renderer& instance) {
    return instance.vobject == vobject && hits_of(*where, instance);
  }));
}

// The element of a view's buffer at a position; null outside.
template <class T>
static T* element(view* where, const char* name, int x, int y) {
  const picture<T> all(where->fields, name);
  const bool inside =
      x >= 0 && y >= 0 && x < std::min(where->width, all.width) && y < std::min(where->height, all.height);
  return inside ? &all(x, y) : nullptr;
}

rpix* view_getrenderpix(view* where, int x, int y) { return element<rpix>(where, right_eye.pixels, x, y); }
rvox* view_getrendervox(view* where, int x, int y) { return element<rvox>(where, right_eye.hits, x, y); }
