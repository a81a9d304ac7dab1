// Pictures with 8 bits a channel, and how they become PNG and JPEG.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct rgb_picture {
  int width = 0, height = 0;
  std::vector<uint8_t> samples;  // red, green, blue; rows from the top

  void resize(int new_width, int new_height) {
    width = new_width;
    height = new_height;
    samples.resize(size_t{3} * width * height);
  }
  uint8_t* row(int y) { return samples.data() + size_t{3} * width * y; }
  const uint8_t* row(int y) const { return samples.data() + size_t{3} * width * y; }
};

// These append to a text; false when a library gives up, with part of the picture written.
// Compression: 0 none, 1 fast, 100 best, others as the library likes it.
bool encode_png(const rgb_picture& picture, int compression, std::string* out);
// Quality from 1 to 100; smoothing from 0 to 100 keeps noise from costing bytes.
bool encode_jpeg(const rgb_picture& picture, int quality, int smoothing, std::string* out);

// Parts of a picture of 32 bits a pixel: blue, green, red, unused.
struct pixel_blocks {
  std::vector<const uint32_t*> first;
  int stride;         // pixels from one row to the next
  int width, height;  // of each
};
// A file for each, empty when the library gives up. Those of a height that 16 divides take less time
// together, without smoothing. `smallest` makes tables for each alone: slower, and half the size for small
// ones.
std::vector<std::string> encode_jpegs(const pixel_blocks& pixels, int quality, int smoothing, bool smallest);
