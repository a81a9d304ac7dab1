// What was flushed of a visual, for threads that show it to somebody: the program may draw on meanwhile, or a
// command run for minutes. Only a picture that somebody holds costs anything.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "core/bell.h"
#include "platform/ggi.h"

struct shown_picture {
  static constexpr int band_rows = 64;

  std::mutex mutex;  // guards all below; held while rows are copied, never for longer
  int width = 0, height = 0;
  std::vector<ggi_pixel> pixels;
  uint32_t flushes = 0;
  std::vector<uint32_t> changed;  // for each band of rows, which flush changed it last
};

// For whoever may read the visual itself. The first to ask gets what it holds now.
std::shared_ptr<shown_picture> ggi_shown_picture(ggi_visual* visual);

// Rings after every flush that somebody sees.
extern bell picture_flushed;
