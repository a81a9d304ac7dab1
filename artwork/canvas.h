// Pictures with smooth edges: a colour for each point of the plane, averaged over the pixels.
#pragma once

#include <filesystem>
#include <functional>
#include <string>

#include "artwork/artwork.h"

struct paint {
  display_color color = {0, 0, 0};
  double alpha = 0;
};

inline display_color mix(const display_color& a, const display_color& b, double share) {
  return {mix(a.r, b.r, share), mix(a.g, b.g, share), mix(a.b, b.b, share)};
}

// `over` on top of `under`.
inline paint layered(const paint& under, const paint& over) {
  const double rest = under.alpha * (1 - over.alpha), alpha = over.alpha + rest;
  return {alpha > 0 ? mix(over.color, under.color, rest / alpha) : under.color, alpha};
}

// Asks for the points of a picture in pixels, from the top left corner, `samples` squared of them a pixel. A
// PNG file, or by its name a PPM file in which white is transparent.
void write_picture(const std::filesystem::path& file, int width, int height, int samples,
                   const std::function<paint(double x, double y)>& at);
// Adds a text to a PNG file.
void add_text(const std::filesystem::path& file, const std::string& text);
