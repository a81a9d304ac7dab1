// What a Deep Zoom descriptor tells: how large a picture is, how it is cut into tiles, and which parts exist
// in which resolution.
//
// Level 0 is the coarsest one; each of the next has twice as many pixels along both sides, up to the top
// level, which is the picture itself.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <vector>

struct dz_rectangle {
  int32_t x0, y0, x1, y1;  // in pixels of the top level; the last two are outside

  bool holds(int x, int y) const { return x >= x0 && x < x1 && y >= y0 && y < y1; }
};

struct dz_descriptor {
  static constexpr int levels = 32;

  int32_t width = 1, height = 1;
  int32_t top_level = 0;
  int32_t tile_size = 256;
  int32_t overlap = 1;  // what tiles repeat of those to their left and above
  std::array<std::vector<dz_rectangle>, levels> shown;

  bool has(int level, int x, int y) const {
    for (const dz_rectangle& part : shown[level]) {
      if (part.holds(x, y)) return true;
    }
    return false;
  }
};

// False when it is none, or tells what cannot be.
bool read_descriptor(FILE* stream, dz_descriptor* result);
