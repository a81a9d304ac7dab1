// Makes the colour table, the fonts and the pictures of the shared data, when the program is built.
#pragma once

#include <algorithm>
#include <cmath>
#include <filesystem>

// A colour by how it looks: lightness 0 to 1, chroma 0 (grey) to some 0.3, hue in degrees (30 red, 90 yellow,
// 145 green, 250 blue).
struct look {
  double lightness, chroma, hue;
};

// Red, green and blue as displays take them, 0 to 1.
struct display_color {
  double r, g, b;
};
display_color to_display(const look& color);  // with less chroma where a display cannot show it

constexpr double mix(double a, double b, double share) { return a + (b - a) * share; }

void make_color_table(const std::filesystem::path& file);
void make_projection_table(const std::filesystem::path& file);
void make_label_table(const std::filesystem::path& file);
void make_map_table(const std::filesystem::path& file);
void make_font(const std::filesystem::path& source, const std::filesystem::path& file);
void make_pictures(const std::filesystem::path& folder);
void make_head(const std::filesystem::path& file);  // a volume
