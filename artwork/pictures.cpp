// The start picture and the icons. Solid things are distance functions, followed along rays.
#include <optional>

#include "artwork/canvas.h"

namespace {

struct vec {
  double x, y, z;
};
vec operator+(const vec& a, const vec& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
vec operator-(const vec& a, const vec& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
vec operator*(const vec& a, double f) { return {a.x * f, a.y * f, a.z * f}; }
double dot(const vec& a, const vec& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
double length(const vec& a) { return std::sqrt(dot(a, a)); }
vec normalised(const vec& a) { return a * (1 / length(a)); }

// Turned about the vertical axis, then towards the viewer. Angles in degrees.
vec turned(const vec& p, double around, double down) {
  const double a = around * M_PI / 180, b = down * M_PI / 180;
  const vec q = {p.x * std::cos(a) + p.z * std::sin(a), p.y, p.z * std::cos(a) - p.x * std::sin(a)};
  return {q.x, q.y * std::cos(b) - q.z * std::sin(b), q.z * std::cos(b) + q.y * std::sin(b)};
}

template <class Distance>
std::optional<vec> hit(const vec& from, const vec& direction, double farthest, Distance&& distance) {
  for (double t = 0; t < farthest;) {
    const vec p = from + direction * t;
    const double d = distance(p);
    if (d < 0.0008) return p;
    t += d;
  }
  return std::nullopt;
}

template <class Distance>
vec normal_at(const vec& p, Distance&& distance) {
  constexpr double e = 0.0015;
  return normalised({distance(p + vec{e, 0, 0}) - distance(p - vec{e, 0, 0}),
                     distance(p + vec{0, e, 0}) - distance(p - vec{0, e, 0}),
                     distance(p + vec{0, 0, e}) - distance(p - vec{0, 0, e})});
}

// How open the place is: corners get less light.
template <class Distance>
double openness(const vec& p, const vec& normal, Distance&& distance) {
  double closed = 0;
  for (int i = 1; i <= 5; ++i) {
    const double reach = 0.035 * i;
    closed += (reach - distance(p + normal * reach)) / (i + 1);
  }
  return std::clamp(1 - 4.5 * closed, 0.0, 1.0);
}

// --- The start picture: the shell of a nautilus, opened by a cut through its middle.

constexpr double start = 0.052, growth = 0.176;  // of the spiral, for each radian
constexpr double tube = 0.52;                    // its radius, in distances from the axis
constexpr double wall = 0.021;
constexpr double chamber = 0.36;  // angle between two partitions
constexpr int partitions = 41;
constexpr double mouth = 17.6;  // the angle where the shell ends

double shell_distance(const vec& p) {
  const double radius = std::max(std::hypot(p.x, p.y), 1e-6), angle = std::atan2(p.y, p.x);
  const double turns = (std::log(radius / start) / growth - angle) / (2 * M_PI);
  const int inner = static_cast<int>(std::floor(turns));
  double best = 10;
  // The tube that the point may belong to, and its neighbours.
  for (int turn = inner - 1; turn <= inner + 2; ++turn) {
    const double along = angle + 2 * M_PI * turn;
    if (along < 0 || along > mouth + 1) continue;
    const double center = start * std::exp(growth * along);
    const double across = std::hypot(radius - center, p.z) / center;  // 0 at the spiral, `tube` at the wall
    const double skin = std::max(std::abs(across - tube) - wall, along - mouth);
    best = std::min(best, skin * center);
    // Partitions bulge towards the inner end.
    const double place = (along + 1.2 * across * across) / chamber;
    const double to_partition = std::abs(place - std::min<double>(std::round(place), partitions)) * chamber;
    best = std::min(best, std::max(to_partition - 0.012, across - tube) * center);
  }
  return best;
}

double cut_shell(const vec& p) { return std::max(0.55 * shell_distance(p), p.z); }

// --- The name, drawn with a round pen: lines and arcs on a grid whose unit is the height of an "a".

struct stroke {
  double x1, y1, x2, y2;  // a line; or, with a radius, an arc about the first point from x2 to y2 degrees
  double radius = 0;
};
constexpr stroke name_strokes[] = {
    // z
    {0.05, 1.0, 0.75, 1.0},
    {0.75, 1.0, 0.05, 0.0},
    {0.05, 0.0, 0.8, 0.0},
    // e
    {1.65, 0.5, 0, 315, 0.5},
    {1.15, 0.5, 2.15, 0.5},
    // m
    {2.7, 0.0, 2.7, 1.0},
    {3.075, 0.625, 0, 180, 0.375},
    {3.45, 0.0, 3.45, 0.625},
    {3.825, 0.625, 0, 180, 0.375},
    {4.2, 0.0, 4.2, 0.625},
    // t
    {4.85, 0.3, 4.85, 1.42},
    {4.6, 1.0, 5.2, 1.0},
    {5.15, 0.3, 180, 270, 0.3},
    // a
    {6.05, 0.5, 0, 360, 0.5},
    {6.55, 0.0, 6.55, 1.0},
    // l
    {7.1, 0.0, 7.1, 1.55},
};
constexpr double name_width = 7.15, pen = 0.065;

double distance_to(const stroke& s, double x, double y) {
  const double dx = x - s.x1, dy = y - s.y1;
  if (s.radius > 0) {
    const double angle = std::fmod(std::atan2(dy, dx) * 180 / M_PI + 360, 360);
    if (angle >= s.x2 && angle <= s.y2) return std::abs(std::hypot(dx, dy) - s.radius);
    const auto to_end = [&](double degrees) {
      const double end = degrees * M_PI / 180;
      return std::hypot(dx - s.radius * std::cos(end), dy - s.radius * std::sin(end));
    };
    return std::min(to_end(s.x2), to_end(s.y2));
  }
  const double ex = s.x2 - s.x1, ey = s.y2 - s.y1;
  const double share = std::clamp((dx * ex + dy * ey) / (ex * ex + ey * ey), 0.0, 1.0);
  return std::hypot(dx - share * ex, dy - share * ey);
}

bool in_name(double x, double y) {
  if (x < -pen || x > name_width + pen) return false;
  return std::any_of(std::begin(name_strokes), std::end(name_strokes),
                     [&](const stroke& s) { return distance_to(s, x, y) < pen; });
}

display_color background(double x, double y) {
  const double glow = std::exp(-1.6 * (x * x + 1.5 * y * y));
  return to_display({0.13 + 0.14 * glow, 0.02 + 0.025 * glow, 255});
}

display_color shell_color(const vec& place, const vec& towards, const vec& light) {
  const vec normal = normal_at(place, cut_shell);
  const double open = openness(place, normal, cut_shell);
  const double lit = std::max(dot(normal, light), 0.0);
  const double shine = std::pow(std::max(dot(normal, normalised(light - towards)), 0.0), 40);
  const double brightness = mix(0.35, 1, open) * (0.42 + 0.58 * lit);
  // Ivory, reddish where little light comes.
  const look tone = {0.26 + 0.74 * brightness, mix(0.10, 0.03, brightness), mix(34, 84, brightness)};
  return mix(to_display(tone), {1, 1, 1}, 0.4 * shine * open);
}

paint start_picture(double px, double py) {
  constexpr double shell_x = 222, shell_y = 226, shell_scale = 122;
  constexpr double name_x = 432, name_y = 218, name_scale = 23;
  if (in_name((px - name_x) / name_scale, (name_y - py) / name_scale))
    return {to_display({0.93, 0.03, 84}), 1};
  const double x = (px - shell_x) / shell_scale, y = (shell_y - py) / shell_scale;
  const auto seen = [](const vec& v) {
    const vec tilted = turned(v, -24, 18);
    constexpr double roll = 150 * M_PI / 180;
    return vec{tilted.x * std::cos(roll) - tilted.y * std::sin(roll),
               tilted.y * std::cos(roll) + tilted.x * std::sin(roll), tilted.z};
  };
  const vec towards = seen({0, 0, -1});
  const auto found = hit(seen({x, y, 3}), towards, 6, cut_shell);
  if (!found) return {background((px - shell_x) / 300, (shell_y - py) / 300), 1};
  return {shell_color(*found, towards, seen(normalised({-0.5, 0.75, 0.8}))), 1};
}

// --- Icons: a cube stands for everything with a volume.

double cube_distance(const vec& p) {
  constexpr double half = 0.5, rounding = 0.07;
  const vec q = {std::abs(p.x) - half + rounding, std::abs(p.y) - half + rounding,
                 std::abs(p.z) - half + rounding};
  const vec outside = {std::max(q.x, 0.0), std::max(q.y, 0.0), std::max(q.z, 0.0)};
  return length(outside) + std::min(std::max({q.x, q.y, q.z}), 0.0) - rounding;
}

// Seen from a corner, in a square whose half width is 1.
paint cube(double x, double y, double hue, double chroma) {
  const auto seen = [](const vec& v) { return turned(turned(v, 0, -35.26), 45, 0); };
  const auto found = hit(seen({x, y, 3}), seen({0, 0, -1}), 6, cube_distance);
  if (!found) return {};
  const double lit = std::max(dot(normal_at(*found, cube_distance), normalised({0.35, 0.85, 0.6})), 0.0);
  return {to_display({0.42 + 0.52 * lit, chroma, hue}), 1};
}

paint object_icon(double x, double y) { return cube((x - 32) / 32, (32 - y) / 32, 230, 0.09); }

// The cube as a shadow, its edges in dashes: there is something, but not here.
paint missing_icon(double x, double y) {
  const double u = (x - 32) / 32, v = (32 - y) / 32;
  const bool inside = cube(u, v, 0, 0).alpha > 0;
  const paint shadow = {to_display({0.55, 0.015, 250}), inside ? 0.35 : 0};
  // A hexagon with three spokes.
  double nearest = 1, along = 0;
  constexpr double corner = 0.76;
  const auto at = [](int i) {
    const double angle = (30 + 60 * i) * M_PI / 180;
    return vec{corner * std::cos(angle), corner * std::sin(angle), 0};
  };
  for (int i = 0; i < 9; ++i) {
    const vec from = i < 6 ? at(i) : vec{0, 0, 0}, to = i < 6 ? at(i + 1) : at(2 * (i - 6));
    const stroke edge = {from.x, from.y, to.x, to.y};
    const double distance = distance_to(edge, u, v);
    if (distance >= nearest) continue;
    nearest = distance;
    along = std::hypot(u - from.x, v - from.y);
  }
  const bool dash = std::fmod(along + 0.05, 0.19) < 0.11;
  return layered(shadow, {to_display({0.82, 0.02, 250}), nearest < 0.045 && dash ? 1.0 : 0.0});
}

// --- Marks in the lower right corner of a volume's icon, 32 pixels wide.

paint plate(double x, double y, double left, double top) {
  const double right = 31, bottom = 31, radius = 3;
  const double dx = std::max({left + radius - x, x - right + radius, 0.0});
  const double dy = std::max({top + radius - y, y - bottom + radius, 0.0});
  return {to_display({0.18, 0.03, 255}), std::hypot(dx, dy) < radius ? 0.78 : 0};
}

paint cube_mark(double x, double y, double center_x, double center_y) {
  return cube((x - center_x) / 6.4, (center_y - y) / 6.4, 75, 0.10);
}

paint slice_mark(double x, double y, double center_x, double center_y) {
  const double size = std::max(std::abs(x - center_x), std::abs(y - center_y));
  return {to_display({size > 3.4 ? 0.90 : 0.55, 0.09, 75}), size < 4.6 ? 1.0 : 0};
}

paint clock_mark(double x, double y, double center_x, double center_y) {
  const double dx = x - center_x, dy = center_y - y;
  const double rim = std::hypot(dx, dy);
  const bool hand = distance_to({0, 0, 0, 2.9}, dx, dy) < 0.6 || distance_to({0, 0, 2, 0}, dx, dy) < 0.6;
  return {to_display({hand ? 0.25 : 0.94, 0.02, 230}), rim < 4.9 ? 1.0 : 0};
}

paint volume_mark(double x, double y) { return layered(plate(x, y, 18, 18), cube_mark(x, y, 24.5, 24.5)); }

paint volume_series_mark(double x, double y) {
  return layered(layered(plate(x, y, 6, 18), cube_mark(x, y, 24.5, 24.5)), clock_mark(x, y, 12.5, 24.5));
}

paint slice_series_mark(double x, double y) {
  return layered(layered(plate(x, y, 6, 18), slice_mark(x, y, 24.5, 24.5)), clock_mark(x, y, 12.5, 24.5));
}

// --- Signs beside the messages of dialogs, 32 pixels wide.

double distance_to_segment(double x, double y, const vec& from, const vec& to) {
  const vec along = to - from, here = vec{x, y, 0} - from;
  const double share = std::clamp(dot(here, along) / dot(along, along), 0.0, 1.0);
  return length(here - along * share);
}

paint warning_sign(double x, double y) {
  constexpr vec top = {16, 5.5, 0}, left = {4.5, 26, 0}, right = {27.5, 26, 0};
  const double half = (y - top.y) * (right.x - top.x) / (right.y - top.y);
  const bool within = y > top.y && y < left.y && std::abs(x - top.x) < half;
  const double edge = std::min({distance_to_segment(x, y, top, left), distance_to_segment(x, y, left, right),
                                distance_to_segment(x, y, right, top)});
  const paint sign = {{0.1, 0.1, 0.1}, within || edge < 3.5 ? 1.0 : 0.0};
  const bool mark =
      distance_to_segment(x, y, {16, 12, 0}, {16, 18.5, 0}) < 1.9 || std::hypot(x - 16, y - 23.8) < 2.1;
  return layered(sign, {{1, 0.85, 0.1}, mark ? 1.0 : 0.0});
}

paint error_sign(double x, double y) {
  const paint sign = {{0.86, 0.16, 0.18}, std::hypot(x - 16, y - 16) < 14.5 ? 1.0 : 0.0};
  const double cross = std::min(distance_to_segment(x, y, {11, 11, 0}, {21, 21, 0}),
                                distance_to_segment(x, y, {21, 11, 0}, {11, 21, 0}));
  return layered(sign, {{0.98, 0.98, 0.98}, cross < 1.9 ? 1.0 : 0.0});
}

// --- Parts of sliders and frames, to be tinted by those who use them.

// A bar with round ends; `thick` reaches from its middle line.
paint bar(double x, double y, double left, double right, double middle, double thick) {
  const double distance = distance_to_segment(x, y, {left, middle, 0}, {right, middle, 0});
  const double light = 0.75 + 0.2 * (middle - y) / thick;
  return {{light, light, light}, distance < thick ? 1.0 : 0.0};
}

paint slider_track(double x, double y) {
  const paint groove = bar(x, y, 8, 40, 10, 3);
  return {mix(groove.color, {0, 0, 0}, 0.6), groove.alpha};
}

paint slider_handle(double x, double y) { return bar(x, y, 7.9, 8.1, 8, 7.5); }

paint round_frame(double x, double y) {
  const double out = std::max({std::abs(x - 12) - 6, 0.0}), down = std::max({std::abs(y - 12) - 6, 0.0});
  const double distance = std::hypot(out, down);
  const bool edge = distance < 5.5 && distance > 3.5;
  const double light = 0.85 - 0.012 * y;
  return {{light, light, light}, edge ? 1.0 : 0.0};
}

}  // namespace

void make_pictures(const std::filesystem::path& folder) {
  write_picture(folder / "start.png", 640, 400, 3, start_picture);
  write_picture(folder / "objects/object.png", 64, 64, 4, object_icon);
  write_picture(folder / "objects/missing.png", 64, 64, 4, missing_icon);
  write_picture(folder / "objects/VT_3D.png", 32, 32, 4, volume_mark);
  write_picture(folder / "objects/VT_3D_T.png", 32, 32, 4, volume_series_mark);
  write_picture(folder / "objects/VT_2D_T.png", 32, 32, 4, slice_series_mark);
  write_picture(folder / "widget/warning.ppm", 32, 32, 4, warning_sign);
  write_picture(folder / "widget/error.ppm", 32, 32, 4, error_sign);
  write_picture(folder / "widget/track.png", 48, 20, 4, slider_track);
  add_text(folder / "widget/track.png", "12 4 12 4 8 10 40 10");
  write_picture(folder / "widget/handle.png", 16, 16, 4, slider_handle);
  add_text(folder / "widget/handle.png", "8 8");
  write_picture(folder / "widget/frame.png", 24, 24, 4, round_frame);
  add_text(folder / "widget/frame.png", "8 8 8 8");
}
