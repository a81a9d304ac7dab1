// Improvements of a drawn picture, in place: smoothed edges between voxels, and colours from depths.
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <utility>
#include <vector>

#include "core/big_memory.h"
#include "core/parallel.h"
#include "view/render.h"
#include "volume/field_storage.h"

// ---- Which passes, on which buffers ----

static int run_pass(view* where, renderer* instance, extrafield* fields, post_pass pass) {
  int result = 0;
  const auto run = [&](const eye_buffers& eye) {
    rasterbuf* const pixels = extrafield_get_byname(&fields, eye.pixels);
    rendervoxfield* const hits = extrafield_get_byname(&fields, eye.hits);
    if (pixels && hits) result = pass(where, instance, pixels, hits);
  };
  run(right_eye);
  if (where->stereo_mode != 0) run(left_eye);
  return result;
}

int postprocess_lr_field(view* where, renderer* instance, post_pass pass) {
  return run_pass(where, instance, instance->fields, pass);
}

int postprocess_lr_view(view* where, post_pass pass) { return run_pass(where, nullptr, where->fields, pass); }

// Coarse pictures are not worth the time; those that follow them get the improvements.

void postprocess_generic_view(view* where) {
  if (where->changed & VIEW_WAITS_FOR_FULL) return;
  if (where->postflags & POST_MEDIAN) postprocess_lr_view(where, postprocess_median);
  if (where->postflags & POST_ALIAS) postprocess_lr_view(where, postprocess_alias);
}

void postprocess_generic_renderer(view* where, renderer* instance) {
  if (instance->changed & RENDERER_OWES_FULL) return;
  if (instance->postflags & POST_MEDIAN) postprocess_lr_field(where, instance, postprocess_median);
  if (instance->postflags & POST_ALIAS) postprocess_lr_field(where, instance, postprocess_alias);
}

// ---- Anti-aliasing ----

namespace {

bool same_voxel(const rvox& a, const rvox& b) {
  const auto differing = static_cast<uint32_t>((a.x ^ b.x) | (a.y ^ b.y) | (a.z ^ b.z));
  return differing >> 16 == 0;
}

// A row or a column of a picture, `step` pixels from one to the next, and where it goes.
struct picture_line {
  const rpix* from;
  rpix* to;
  size_t step;
  int length;

  const rpix& source(int i) const { return from[i * step]; }

  // The colour with a share of another one. The opacity stays: a layer without any would vanish.
  void put(int i, const rpix& other, int share, int whole, double inverse) const {
    rpix pixel = source(i);
    if (pixel.depth != no_depth && share != 0) {
      // The quotient of integers: a half keeps the product with the inverse off the next smaller one.
      const auto mix = [=](double own, double theirs) {
        return static_cast<uint16_t>(
            static_cast<int>((theirs * share + own * (whole - share) + 0.5) * inverse));
      };
      pixel.r = mix(pixel.r, other.r);
      pixel.g = mix(pixel.g, other.g);
      pixel.b = mix(pixel.b, other.b);
    }
    to[i * step] = pixel;
  }

  // Pixels that show the same voxel run into the colours before and behind them, half of each at the ends.
  void smooth(int first, int end) const {
    const int middle = (first + end) / 2, last = std::min(end, length - 1);
    const rpix &before = source(std::max(first - 1, 0)), &behind = source(last);
    const int whole = 2 * (middle - first), rest = 2 * (last - middle);
    for (int i = first; i < middle; ++i) put(i, before, middle - i, whole, 1.0 / whole);
    for (int i = middle; i < end; ++i) put(i, behind, i - middle, rest, 1.0 / rest);
  }
};

void smooth_rows(const picture<rpix>& from, rpix* to, const picture<rvox>& hits, int first_row, int end_row) {
  for (int y = first_row; y < end_row; ++y) {
    const rvox* const hit = hits.row(y);
    const picture_line line = {from.row(y), to + (from.row(y) - from.data), 1, from.width};
    for (int first = 0, end; first < from.width; first = end) {
      for (end = first + 1; end < from.width && same_voxel(hit[first], hit[end]);) ++end;
      line.smooth(first, end);
    }
  }
}

// Goes down all columns at once, since pixels of a row lie together.
void smooth_columns(const rpix* from, const picture<rpix>& to, const picture<rvox>& hits, int first_column,
                    int end_column) {
  std::vector<int> first(end_column - first_column);
  for (int y = 1; y <= to.height; ++y) {
    for (int x = first_column; x < end_column; ++x) {
      if (y < to.height && same_voxel(hits(x, y - 1), hits(x, y))) continue;
      const picture_line line = {from + x, to.data + x, static_cast<size_t>(to.width), to.height};
      line.smooth(std::exchange(first[x - first_column], y), y);
    }
  }
}

}  // namespace

int postprocess_alias(view*, renderer*, rasterbuf* buffer, rendervoxfield* hit_buffer) try {
  const picture<rpix> pixels(buffer);
  const picture<rvox> hits(hit_buffer);
  if (!pixels || !hits.has_size(pixels.width, pixels.height)) return 1;
  const scratch<rpix> between(pixels.size());
  const int workers = workers_for(pixels.size() * sizeof(rpix));
  parallel_slabs(workers, pixels.height, [&](int64_t first, int64_t end, int) {
    smooth_rows(pixels, between.data(), hits, static_cast<int>(first), static_cast<int>(end));
  });
  parallel_slabs(workers, pixels.width, [&](int64_t first, int64_t end, int) {
    constexpr int64_t together = 128;  // the rows of a run stay in the cache
    for (int64_t x = first; x < end; x += together) {
      smooth_columns(between.data(), pixels, hits, static_cast<int>(x),
                     static_cast<int>(std::min(x + together, end)));
    }
  });
  return 0;
} catch (const std::bad_alloc&) {
  return 1;
}

// ---- Colours ----

// The renderer left the class row in the red channel. Each pixel gets the colour of its class in the column
// that column(x, y) gives; those where nothing was drawn are left to empty(pixel).
template <class Column, class Empty>
static void color_pixels(const picture<rpix>& pixels, const renderer& instance, Column&& column,
                         Empty&& empty) {
  constexpr int classes = 512, columns = 512;
  const int workers = workers_for(pixels.size() * sizeof(rpix));
  parallel_slabs(workers, pixels.height, [&](int64_t first, int64_t end, int) {
    for (int y = static_cast<int>(first); y < end; ++y) {
      for (int x = 0; x < pixels.width; ++x) {
        rpix& pixel = pixels(x, y);
        if (pixel.depth == no_depth) {
          empty(pixel);
          continue;
        }
        const int row = pixel.r < classes ? pixel.r : 0;
        const clut_color& color =
            instance.clut[row * columns + std::clamp<int>(column(x, y), 0, columns - 1)];
        pixel = {color.r, color.g, color.b, color.a, pixel.depth};
      }
    }
  });
}

int postprocess_zsh(view* where, renderer* instance, rasterbuf* buffer, rendervoxfield*) {
  const picture<rpix> pixels(buffer);
  const double flatness = std::max(instance->opacity * 0.01, 0.01);
  const double field_of_view = where->zoom;
  const auto column = [=](int x, int y) {
    constexpr double at_edge = 3;
    const double depth = pixels(x, y).depth;
    const double scale = depth > 0 ? 256 / (depth * field_of_view) * pixels.height : 0;
    const auto slope = [=](const rpix& neighbour) {
      return neighbour.depth == no_depth ? at_edge : scale * (neighbour.depth - depth);
    };
    const double across = x > 0 ? slope(pixels(x - 1, y)) : 0, down = y > 0 ? slope(pixels(x, y - 1)) : 0;
    const double steepness = across * across + down * down + across * across * down * down;
    const double result = 480 * flatness / (flatness + steepness);
    return result > 0 ? static_cast<int>(result) : 0;
  };
  color_pixels(pixels, *instance, column, [](rpix&) {});
  return 0;
}

int postprocess_zsh_simple(view*, renderer* instance, rasterbuf* buffer, rendervoxfield*) {
  const picture<rpix> pixels(buffer);
  const int64_t fading = instance->light ? 65536 / instance->light : 65536;
  const auto column = [=](int x, int y) -> int {
    const int64_t depth = pixels(x, y).depth;
    const int64_t left = x > 0 ? pixels(x - 1, y).depth : 0;
    const int64_t step = std::abs(depth - (y > 0 ? (left + pixels(x, y - 1).depth) / 2 : left));
    const int64_t light = 0x7fff - 15 * step;
    if (light < 0) return 0;
    return static_cast<int>(std::clamp<int64_t>(light * (65536 - fading * (depth >> 8)) >> 22, 0, 511));
  };
  color_pixels(pixels, *instance, column, [](rpix&) {});
  return 0;
}

int postprocess_2col(view* where, renderer* instance, rasterbuf* buffer, rendervoxfield*) {
  const picture<rpix> pixels(buffer);
  const uint16_t* const columns = clut2d_get(instance);
  if (!columns) return 1;
  const ggi_color background = where->background;
  color_pixels(
      pixels, *instance, [=](int x, int y) -> int { return columns[pixels(x, y).g]; },
      [=](rpix& pixel) {
        pixel = {background.r, background.g, background.b, background.a, no_depth};
      });
  return 0;
}
