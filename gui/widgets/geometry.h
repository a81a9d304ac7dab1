// Rectangles and sizes of widgets, in pixels. Places are relative to the window's corner.
#pragma once

#include <algorithm>

struct widget_area {
  int x = 0, y = 0, width = 0, height = 0;

  int right() const { return x + width; }  // both lie outside
  int bottom() const { return y + height; }
  bool empty() const { return width < 1 || height < 1; }
  bool contains(int px, int py) const { return px >= x && px < right() && py >= y && py < bottom(); }
  widget_area shrunk(int left, int top, int from_right, int from_bottom) const {
    return {x + left, y + top, std::max(width - left - from_right, 0),
            std::max(height - top - from_bottom, 0)};
  }
  widget_area shrunk(int all) const { return shrunk(all, all, all, all); }
  bool operator==(const widget_area&) const = default;
};

// What both have in common.
inline widget_area operator&(const widget_area& a, const widget_area& b) {
  const int x = std::max(a.x, b.x), y = std::max(a.y, b.y);
  return {x, y, std::max(std::min(a.right(), b.right()) - x, 0),
          std::max(std::min(a.bottom(), b.bottom()) - y, 0)};
}

// The smallest one around both.
inline widget_area operator|(const widget_area& a, const widget_area& b) {
  if (a.empty()) return b;
  if (b.empty()) return a;
  const int x = std::min(a.x, b.x), y = std::min(a.y, b.y);
  return {x, y, std::max(a.right(), b.right()) - x, std::max(a.bottom(), b.bottom()) - y};
}

struct widget_size {
  int width = 0, height = 0;
  bool operator==(const widget_size&) const = default;
};

struct widget_sizes {
  widget_size minimum, optimal;
};

struct widget_padding {
  int left = 0, top = 0, right = 0, bottom = 0;
};
