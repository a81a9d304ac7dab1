// What is behind a visual; for the files of this folder.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/display.h"
#include "platform/ggi.h"

struct shown_picture;

struct ggi_rectangle {
  int left = 0, top = 0, right = 0, bottom = 0;  // right and bottom lie outside
};

struct ggi_visual {
  gii_source* input = nullptr;
  screen_window_ptr screen;  // null: in memory only
  int width = 0, height = 0;
  std::vector<ggi_pixel> pixels;
  ggi_rectangle clip;
  ggi_pixel foreground = 0xffffff;
  // What the window manager was told.
  std::string title;
  int x = 0, y = 0;
  int order = 0;
  bool iconified = false, maximized = false;
  std::weak_ptr<shown_picture> shown;

  ggi_pixel* at(int column, int row) { return &pixels[column + size_t(row) * width]; }
  const ggi_pixel* at(int column, int row) const { return &pixels[column + size_t(row) * width]; }
};
