// The colour tables: the standard one, one like it for projections, one for volumes whose grey values are
// numbers of labels, and one for maps whose values lie on both sides of a ground.
//
// The standard one has 512 rows of 512 colours, 16 bits a channel. Row c colours class c in slices, where the
// column is the grey value within the window, and on surfaces that turn their back; row c + 256 its surfaces
// in the light, where the column is the brightness. Column 448 is a row's plain colour, column 384 stands for
// it in thin layers; what follows are highlights.
#include <cstdint>
#include <fstream>
#include <iterator>
#include <string>

#include "artwork/artwork.h"

namespace {

constexpr int columns = 512, plain_column = 448, thin_column = 384;

double encode(double linear) {
  return linear <= 0.0031308 ? 12.92 * linear : 1.055 * std::pow(linear, 1 / 2.4) - 0.055;
}

double decode(double shown) {
  return shown <= 0.04045 ? shown / 12.92 : std::pow((shown + 0.055) / 1.055, 2.4);
}

// Of a grey with that value on the display.
double lightness(double grey) { return std::cbrt(decode(grey)); }

double cube(double x) { return x * x * x; }

// By the Oklab model of colour vision.
display_color to_linear(const look& color) {
  const double angle = color.hue * M_PI / 180;
  const double a = color.chroma * std::cos(angle), b = color.chroma * std::sin(angle);
  const double l = cube(color.lightness + 0.3963377774 * a + 0.2158037573 * b);
  const double m = cube(color.lightness - 0.1055613458 * a - 0.0638541728 * b);
  const double s = cube(color.lightness - 0.0894841775 * a - 1.2914855480 * b);
  return {4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s,
          -1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s,
          -0.0041960863 * l - 0.7034186147 * m + 1.7076147010 * s};
}

bool displayable(const display_color& c) {
  constexpr double tolerance = 1e-4;
  return std::min({c.r, c.g, c.b}) >= -tolerance && std::max({c.r, c.g, c.b}) <= 1 + tolerance;
}

// The classes that people meet first have colours of their own.
constexpr look first_classes[] = {
    {1.00, 0.00, 0},    // nothing marked yet: grey
    {0.91, 0.055, 85},  // bone
    {0.70, 0.105, 30},  // soft tissue
    {0.58, 0.225, 27},  // vessels
    {0.80, 0.220, 145}, {0.66, 0.165, 250}, {0.91, 0.180, 102}, {0.62, 0.210, 305},
    {0.77, 0.165, 62},  {0.83, 0.125, 190}, {0.68, 0.250, 348}, {0.58, 0.095, 60},
    {0.84, 0.090, 235}, {0.87, 0.210, 125}, {0.52, 0.220, 275}, {0.84, 0.095, 0},
};

// Those from 32 on stand for surfaces of the parts of a body; the last one shows grey values on them.
constexpr int first_surface = 33, grey_surface = 37, left_out = 63;
constexpr look surface_classes[] = {
    {0.92, 0.040, 88},  // bone
    {0.79, 0.075, 48},  // skin
    {0.60, 0.215, 27},  // arteries
    {0.82, 0.050, 25},  // brain
};

// The others: far from their neighbours in hue, and in lightness from those with a similar hue.
look class_color(int c) {
  if (c < static_cast<int>(std::size(first_classes))) return first_classes[c];
  const auto surface = static_cast<size_t>(c - first_surface);
  if (surface < std::size(surface_classes)) return surface_classes[surface];
  constexpr double golden_angle = 137.50776;
  constexpr double light[] = {0.78, 0.60, 0.89, 0.69, 0.54};
  constexpr double chroma[] = {0.15, 0.21, 0.10};
  return {light[c % 5], chroma[c % 3], std::fmod(c * golden_angle, 360)};
}

// From the darkest tone, a share of the plain colour, to that colour, then half the way to white.
look slice_color(const look& plain, double darkest, int column) {
  const double up = double(column) / plain_column;
  if (up <= 1) {
    return {plain.lightness * mix(darkest, 1, lightness(up)),
            plain.chroma * mix(darkest, 1, std::pow(up, 0.6)), plain.hue};
  }
  const double rest = double(column - plain_column) / (columns - 1 - plain_column);
  return {mix(plain.lightness, 1, 0.6 * rest), plain.chroma * (1 - 0.5 * rest), plain.hue};
}

// The same with some light in the shadows and an earlier, softer highlight; shadows are cooler.
look surface_color(const look& plain, int column) {
  constexpr double ambient = 0.14;
  const double light = double(column) / (columns - 1);
  const double up = std::min(light * (columns - 1) / plain_column, 1.0);
  const double highlight = std::pow(std::max(light - 0.7, 0.0) / 0.3, 2);
  const double cooler = std::min(plain.chroma / 0.1, 1.0) * 14 * (1 - up);
  return {mix(mix(ambient, plain.lightness, lightness(up)), 1, 0.85 * highlight),
          plain.chroma * mix(0.75, 1, up) * (1 - 0.7 * highlight), plain.hue - cooler};
}

// Surfaces of what nobody has marked: the dark tones of flesh, the light ones of bone.
look unmarked_surface(int column) {
  constexpr look tones[] = {{0.16, 0.030, 20}, {0.38, 0.085, 25}, {0.55, 0.105, 33}, {0.68, 0.098, 45},
                            {0.78, 0.080, 60}, {0.86, 0.060, 76}, {0.92, 0.040, 86}, {0.98, 0.015, 92}};
  const double place = double(column) / (columns - 1) * (std::size(tones) - 1);
  const auto below = std::min(static_cast<size_t>(place), std::size(tones) - 2);
  const double share = place - double(below);
  const look &a = tones[below], &b = tones[below + 1];
  return {mix(a.lightness, b.lightness, share), mix(a.chroma, b.chroma, share), mix(a.hue, b.hue, share)};
}

look table_color(int row, int column) {
  const int c = row % 256;
  if (row >= 256) return c == 0 ? unmarked_surface(column) : surface_color(class_color(c), column);
  look plain = class_color(c);
  if (c > 0) plain.chroma = std::max(plain.chroma, 0.13);  // what is marked has to stand out from greys
  // Even what is black in the window shows it: a marked lung has to be seen beside the other one. Only what
  // 3-D leaves out, such as the air around a head, stays as dark as it is.
  return slice_color(plain, c == 0 || c == left_out ? 0 : 0.3, column);
}

// The ground in the middle is black; more is warm, less is cold.
look map_color(int column) {
  const double place = 2.0 * column / (columns - 1) - 1, size = std::abs(place);
  return {0.97 * lightness(size), 0.2 * std::sqrt(size) * (1 - 0.7 * size * size),
          place > 0 ? mix(25, 105, size) : mix(270, 200, size)};
}

}  // namespace

display_color to_display(const look& color) {
  display_color linear = to_linear(color);
  if (!displayable(linear)) {
    double low = 0, high = 1;
    for (int i = 0; i < 16; ++i) {
      const double share = (low + high) / 2;
      const display_color tried = to_linear({color.lightness, share * color.chroma, color.hue});
      (displayable(tried) ? low : high) = share;
    }
    linear = to_linear({color.lightness, low * color.chroma, color.hue});
  }
  const auto channel = [](double value) { return encode(std::clamp(value, 0.0, 1.0)); };
  return {channel(linear.r), channel(linear.g), channel(linear.b)};
}

// Calls color(row, column) for all colours of a table.
template <class Color>
static void write_table(const std::filesystem::path& file, Color&& color) {
  std::string samples;
  for (int row = 0; row < 512; ++row) {
    for (int column = 0; column < columns; ++column) {
      const display_color shown = color(row, column);
      for (const double channel : {shown.r, shown.g, shown.b}) {
        const auto sample = static_cast<uint16_t>(std::lround(channel * 65535));
        samples += static_cast<char>(sample >> 8);
        samples += static_cast<char>(sample);
      }
    }
  }
  std::ofstream(file, std::ios::binary) << "P6\n# Class colours\n512 512\n65535\n" << samples;
}

static display_color standard_color(int row, int column) {
  // Grey values are shown as they are.
  const double grey = double(column) / (columns - 1);
  if (row == 0 || row == 256 + grey_surface) return {grey, grey, grey};
  return to_display(table_color(row, column));
}

void make_color_table(const std::filesystem::path& file) { write_table(file, standard_color); }

// The standard one for projections, in which a colour covers all others that have no brighter channel. So
// that greys of flesh don't cover a marked vessel no channel is much darker than a grey of the same value.
// Plain colours stay.
void make_projection_table(const std::filesystem::path& file) {
  constexpr int slice_classes = 32;  // the others have one colour for all greys
  write_table(file, [](int row, int column) {
    const display_color shown = standard_color(row, column);
    if (row >= slice_classes || column == plain_column || column == thin_column) return shown;
    const double least = 0.65 * column / (columns - 1);
    return display_color{std::max(shown.r, least), std::max(shown.g, least), std::max(shown.b, least)};
  });
}

// What is marked keeps its colour, the brighter, the farther from the ground.
void make_map_table(const std::filesystem::path& file) {
  write_table(file, [](int row, int column) {
    const int c = row % 256;
    return to_display(c == 0 ? map_color(column) : table_color(c, std::abs(2 * column - (columns - 1))));
  });
}

// Every column has a colour of its own, far from those beside it; the first one is the background. What is
// marked has that of its class.
void make_label_table(const std::filesystem::path& file) {
  write_table(file, [](int row, int column) {
    if (row % 256 != 0) return to_display(table_color(row, plain_column));
    constexpr double saturations[] = {0.55, 0.75, 0.4}, values[] = {0.95, 0.75, 1, 0.85, 0.65};
    if (column == 0) return display_color{0, 0, 0};
    const double sixth = std::fmod(column * 137.50776, 360) / 60;
    const double value = values[column % 5], saturation = saturations[column % 3];
    const auto channel = [=](double turn) {
      const double place = std::fmod(turn + sixth, 6);
      return value * (1 - saturation * std::clamp(std::min(place, 4 - place), 0.0, 1.0));
    };
    return display_color{channel(5), channel(3), channel(1)};
  });
}
