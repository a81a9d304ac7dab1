// The graphics records and calls that the program draws with.
#pragma once

#include <cstdint>

struct ggi_visual;

// 16 bits a channel; alpha 0xffff is opaque.
struct ggi_color {
  uint16_t r = 0, g = 0, b = 0, a = 0;
};
