#include <algorithm>
#include <array>
#include <map>

#include "view/render_testing.h"

namespace {

// ---- The filters as they are defined, pixel by pixel ----

int level(const rpix& pixel) { return std::min(256 * (pixel.r + pixel.g + pixel.b) / 196605, 255); }

// Slides two windows along each row. Of the pixels with the median brightness the one that was met last wins.
void plain_median(const test_view& where, std::vector<rpix>& pixels, std::vector<rvox>& hits) {
  const std::vector<rpix> from = pixels;
  const std::vector<rvox> from_hits = hits;
  const int width = where.width, height = where.height;
  const double scale = where.zoom / 45 / height;
  for (int y = 2; y < height - 2; ++y) {
    std::array<int, 256> large = {}, small = {};
    std::vector<int> met(from.size());
    int time = 0;
    const auto meet = [&](std::array<int, 256>& histogram, int x, int rows, int change) {
      for (int i = -rows; i <= rows; ++i) {
        const int at = (y + i) * width + x;
        histogram[level(from[at])] += change;
        if (change > 0) met[at] = ++time;
      }
    };
    for (int x = 1; x < 4; ++x) meet(small, x, 1, 1);
    for (int x = 0; x < 5; ++x) meet(large, x, 2, 1);
    for (int x = 2; x < width - 2; ++x) {
      if (x > 2) {
        meet(large, x - 3, 2, -1);
        meet(small, x - 2, 1, -1);
        meet(large, x + 2, 2, 1);
        meet(small, x + 1, 1, 1);
      }
      const double footprint = pixels[y * width + x].depth * scale * 0.01171875;
      if (footprint >= 2 || footprint < 0) continue;
      const bool near = footprint < 1;
      int bin = -1;
      for (int sum = 0; sum < (near ? 13 : 5);) sum += (near ? large : small)[++bin];
      int last = -1;
      for (int i = 0; i < 25; ++i) {
        const int at = (y + i / 5 - 2) * width + x + i % 5 - 2;
        if (level(from[at]) == bin && (last < 0 || met[at] > met[last])) last = at;
      }
      pixels[y * width + x] = from[last];
      hits[y * width + x] = from_hits[last];
    }
  }
}

// Blends one line after the other, runs of pixels that show the same voxel.
void plain_alias(int width, int height, std::vector<rpix>& pixels, const std::vector<rvox>& hits) {
  const auto voxel = [&](int at) { return std::array{hits[at].x >> 16, hits[at].y >> 16, hits[at].z >> 16}; };
  const auto smooth = [&](int start, int step, int length) {
    std::vector<rpix> from;
    for (int i = 0; i < length; ++i) from.push_back(pixels[start + i * step]);
    const auto blend = [&](int i, const rpix& other, int share, int own_share, int whole) {
      rpix& pixel = pixels[start + i * step];
      pixel = from[i];
      if (pixel.depth == no_depth) return;
      const auto channel = [&](int own, int theirs) {
        return static_cast<uint16_t>(whole ? (int64_t{theirs} * share + int64_t{own} * own_share) / whole
                                           : theirs);
      };
      pixel.r = channel(pixel.r, other.r);
      pixel.g = channel(pixel.g, other.g);
      pixel.b = channel(pixel.b, other.b);
    };
    for (int low = 0, end = 1; end <= length; ++end) {
      if (end < length && voxel(start + end * step) == voxel(start + low * step)) continue;
      const int middle = (low + end) / 2, half = middle - low, last = std::min(end, length - 1);
      for (int t = 0; t < half; ++t) blend(low + t, from[std::max(low - 1, 0)], half - t, half + t, 2 * half);
      const int whole = 2 * (last - middle);
      for (int i = middle; i <= last; ++i) blend(i, from[last], i - middle, whole - (i - middle), whole);
      low = end;
    }
  };
  for (int y = 0; y < height; ++y) smooth(y * width, 1, width);
  for (int x = 0; x < width; ++x) smooth(x, width, height);
}

// A row of pixels at the same depth, each in a voxel of its own, with the class in red and the grey in green.
struct class_row {
  test_view where{4, 2};
  test_renderer& instance = where.add_layer();

  class_row() {
    instance.table.resize(512 * 512);
    for (int i = 0; i < 512 * 512; ++i) {
      instance.table[i] = {static_cast<uint16_t>(i / 512), static_cast<uint16_t>(i % 512), 7, 0x8000};
    }
    instance.clut = instance.table.data();
  }
  void draw(int x, int y, int class_value, int depth) {
    instance.pixels()(x, y) = {static_cast<uint16_t>(class_value), 3, 0, 0, depth};
  }
  // Class and column that a pixel was coloured from.
  std::pair<int, int> color(int x, int y) const {
    const rpix& pixel = instance.pixels()(x, y);
    CHECK(pixel.b == 7);
    CHECK(pixel.a == 0x8000);
    return {pixel.r, pixel.g};
  }
};

}  // namespace

TEST_CASE("median and anti-aliasing do what their definitions say") {
  const struct {
    int width, height, nearest, farthest;
  } cases[] = {
      {150, 120, -9000, 40000}, {9, 300, 0, 60000}, {5, 5, 0, 100}, {4, 9, 0, 0}, {600, 100, 0, 9000}};
  for (const auto& c : cases) {
    CAPTURE(c.width);
    test_view where(c.width, c.height);
    draw_random_patches(where.pixels(), where.hits(), c.width, c.nearest, c.farthest);
    const std::vector<rpix> drawn = contents(where.pixels());
    const std::vector<rvox> hit = contents(where.hits());
    std::vector<rpix> pixels = drawn;
    std::vector<rvox> hits = hit;
    if (c.width > 4) plain_median(where, pixels, hits);
    const std::vector<rpix> filtered = pixels;
    CHECK((c.width < 5 || filtered != drawn));
    plain_alias(c.width, c.height, pixels, hits);
    with_workers([&] {
      std::ranges::copy(drawn, where.pixels().data);
      std::ranges::copy(hit, where.hits().data);
      where.postflags = POST_MEDIAN;
      postprocess_generic_view(&where);
      CHECK(contents(where.pixels()) == filtered);
      CHECK(contents(where.hits()) == hits);
      where.postflags = POST_ALIAS;
      postprocess_generic_view(&where);
      CHECK(contents(where.pixels()) == pixels);
    });
  }
}

TEST_CASE("edges between voxels run into each other; layers stay opaque") {
  test_view where(8, 1);
  for (int x = 0; x < 8; ++x) {
    where.pixels()(x, 0) = {static_cast<uint16_t>(x < 4 ? 1000 : 3000), 5, 5, 0xffff, 9};
    where.hits()(x, 0) = {(x / 4) << 16, x, 0};
  }
  CHECK(postprocess_lr_view(&where, postprocess_alias) == 0);
  std::vector<int> red;
  for (const rpix& pixel : contents(where.pixels())) {
    red.push_back(pixel.r);
    CHECK(pixel.a == 0xffff);
  }
  CHECK(red == std::vector{1000, 1000, 1000, 1500, 2000, 2500, 3000, 3000});
}

TEST_CASE("passes run for both eyes in stereo, where both buffers are there") {
  test_view where(2, 2);
  const auto count_runs = [&] {
    static int runs;
    runs = 0;
    postprocess_lr_view(&where, [](view*, renderer*, rasterbuf*, rendervoxfield*) { return ++runs; });
    return runs;
  };
  CHECK(count_runs() == 1);
  where.stereo_mode = 1;
  CHECK(count_runs() == 2);
  extrafield* const hits = extrafield_get_byname(&where.fields, left_eye.hits);
  extrafield_del(&where.fields, hits);
  extrafield_free(hits);
  CHECK(count_runs() == 1);
}

TEST_CASE("depths become shades") {
  using color = std::pair<int, int>;
  class_row row;
  rasterbuf_fill_none(extrafield_get_byname(&row.instance.fields, right_eye.pixels));
  row.draw(0, 0, 5, 1000);
  row.draw(1, 0, 600, 1000);
  row.draw(0, 1, 7, 1000);
  row.draw(3, 1, 511, 1000);
  row.instance.opacity = 100;

  SUBCASE("smooth") {
    postprocess_lr_field(&row.where, &row.instance, postprocess_zsh);
    CHECK(row.color(0, 0) == color(5, 480));
    CHECK(row.color(1, 0) == color(0, 480));          // no such class
    CHECK(row.color(3, 1) == color(511, 480 / 100));  // alone: a = 1, both slopes 3
    CHECK(row.instance.pixels()(2, 0) == rpix_nopix);
  }
  SUBCASE("simple") {
    row.instance.light = 4;
    postprocess_lr_field(&row.where, &row.instance, postprocess_zsh_simple);
    // Same depth to the left: 0x7fff * (65536 - 16384 * (1000 >> 8)) >> 22.
    CHECK(row.color(1, 0) == color(0, 127));
    CHECK(row.color(0, 0) == color(5, (0x7fff - 15 * 1000) * 16384 >> 22));
    CHECK(row.color(0, 1) == color(7, (0x7fff - 15 * 500) * 16384 >> 22));
    CHECK(row.color(3, 1) == color(511, 0));
    row.draw(0, 0, 5, 2000);
    row.draw(1, 0, 5, 2000);
    postprocess_zsh_simple(&row.where, &row.instance,
                           extrafield_get_byname(&row.instance.fields, right_eye.pixels), nullptr);
    CHECK(row.color(1, 0) == color(5, 0));  // too far: below the table
  }
  SUBCASE("by grey") {
    row.where.background = {1, 2, 3, 4};
    clut2d_get(&row.instance)[3] = 99;
    postprocess_lr_field(&row.where, &row.instance, postprocess_2col);
    CHECK(row.color(0, 0) == color(5, 99));
    CHECK(row.instance.pixels()(2, 0) == rpix{1, 2, 3, 4, no_depth});
  }
}
