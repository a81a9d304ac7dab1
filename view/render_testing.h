// What the tests of frames share: views and renderer instances that are in no list and have no variables, and
// random pictures.
#pragma once

#include <doctest/doctest.h>

#include <list>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "view/render.h"
#include "volume/field_testing.h"

struct test_renderer : renderer {
  std::vector<clut_color> table;

  test_renderer(int width, int height) { eye_buffers_fit(&fields, width, height); }
  ~test_renderer() { extrafield_del_all(&fields); }
  test_renderer(const test_renderer&) = delete;
  test_renderer& operator=(const test_renderer&) = delete;

  picture<rpix> pixels(const char* buffer = right_eye.pixels) const { return {fields, buffer}; }
  picture<rvox> hits(const char* buffer = right_eye.hits) const { return {fields, buffer}; }
};

struct test_view : view {
  std::list<test_renderer> layers;  // in the order in which they are drawn

  test_view(int columns, int rows) {
    width = columns;
    height = rows;
    eye_buffers_fit(&fields, columns, rows);
  }
  ~test_view() {
    while (renderers) delete std::exchange(renderers, renderers->next);
    extrafield_del_all(&fields);
  }
  test_view(const test_view&) = delete;
  test_view& operator=(const test_view&) = delete;

  test_renderer& add_layer() {
    renderer_node** end = &renderers;
    while (*end) end = &(*end)->next;
    test_renderer& layer = layers.emplace_back(width, height);
    *end = new renderer_node{nullptr, &layer};
    return layer;
  }
  picture<rpix> pixels(const char* buffer = right_eye.pixels) const { return {fields, buffer}; }
  picture<rvox> hits(const char* buffer = right_eye.hits) const { return {fields, buffer}; }
};

template <class T>
std::vector<T> contents(const picture<T>& source) {
  return {source.data, source.data + source.size()};
}

// Patches of a few pixels that show one voxel each; some show nothing.
inline void draw_random_patches(const picture<rpix>& pixels, const picture<rvox>& hits, unsigned seed,
                                int nearest = 0, int farthest = 100000) {
  std::mt19937 random(seed);
  const auto number = [&](int from, int to) { return std::uniform_int_distribution(from, to)(random); };
  std::fill_n(pixels.data, pixels.size(), rpix_nopix);
  std::fill_n(hits.data, hits.size(), rvox_novox);
  for (size_t i = 0; i < pixels.size() / 6; ++i) {
    const rvox hit = {number(0, 9) << 16, number(0, 9) << 16, number(0, 99999)};
    const auto channel = [&] { return static_cast<uint16_t>(number(0, 65535)); };
    const uint16_t opacity = number(0, 2) ? 0xffff : number(0, 3) ? channel() : 0;
    const rpix pixel = {channel(), channel(), channel(), opacity, number(nearest, farthest)};
    const int left = number(0, pixels.width - 1), top = number(0, pixels.height - 1);
    for (int y = top; y < std::min(top + number(1, 4), pixels.height); ++y) {
      for (int x = left; x < std::min(left + number(1, 4), pixels.width); ++x) {
        pixels(x, y) = number(0, 9) ? pixel : rpix_nopix;
        hits(x, y) = hit;
      }
    }
  }
}
