#include "view/canvas.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <utility>
#include <vector>

namespace {

constexpr int32_t near_surface = 255;

// Draws one point of an object. True when the picture hides it.
bool put(const canvas& over, int x, int y, int32_t depth, const pen& with) {
  rpix& pixel = over.pixels(x, y);
  const int64_t behind = int64_t{depth} - pixel.depth;
  const bool hidden = over.hides(pixel, depth);
  const std::optional<ggi_color>& color = hidden ? with.hidden : with.front;
  const bool wanted = with.parts & (hidden ? DRAW_HIDDEN : DRAW_FRONT) ||
                      (with.parts & DRAW_NEAR && std::abs(behind) <= near_surface);
  if (color && wanted) blend_into(pixel, *color);
  if (wanted || !over.half_slice) pixel.a |= 1;
  return hidden;
}

// floor((2 * rise * i + start) / (2 * run)) for i, i + 1 and so on: one coordinate of a line by its steps
// along the other.
class incline {
 public:
  incline(int64_t rise, int64_t run, int64_t start, int64_t i)
      : run_(2 * run), whole_(2 * rise / run_), part_(2 * rise % run_) {
    const __int128 sum = static_cast<__int128>(2 * rise) * i + start;
    value_ = static_cast<int64_t>(sum / run_);
    rest_ = static_cast<int64_t>(sum % run_);
  }
  int64_t operator*() const { return value_; }
  void operator++() {
    value_ += whole_;
    rest_ += part_;
    if (rest_ < run_) return;
    rest_ -= run_;
    ++value_;
  }

 private:
  int64_t run_, whole_, part_, value_, rest_;
};

// Which steps of a line lie between two limits of its long axis, the second one outside.
struct step_range {
  int64_t first, last;  // both included

  step_range(int64_t from, int64_t to, int lowest, int end) {
    const int64_t length = std::abs(to - from);
    first = from <= to ? lowest - from : from - (end - 1);
    last = from <= to ? end - 1 - from : from - lowest;
    first = std::max<int64_t>(first, 0);
    last = std::min(last, length);
  }
};

// What changes from corner to corner: the depth, and perhaps red, green and blue.
template <size_t Count>
using corner_values = std::array<int64_t, Count>;

template <size_t Count>
struct triangle_edge {
  int64_t x, step_x;  // these and the values have 16 binary places
  corner_values<Count> values, steps;

  // At row y of the edge between two corners.
  triangle_edge(const screen_point& from, const screen_point& to, const corner_values<Count>& begin,
                const corner_values<Count>& end, int64_t y) {
    const int64_t rows = std::max<int64_t>(int64_t{to.y} - from.y, 1), down = y - from.y;
    step_x = (int64_t{to.x} - from.x) * 65536 / rows;
    x = from.x * int64_t{65536} + 32768 + step_x * down;
    for (size_t i = 0; i < Count; ++i) {
      steps[i] = (end[i] - begin[i]) * 65536 / rows;
      values[i] = begin[i] * 65536 + 32768 + steps[i] * down;
    }
  }
  int64_t column() const { return x >> 16; }
  void next_row() {
    x += step_x;
    for (size_t i = 0; i < Count; ++i) values[i] += steps[i];
  }
};

// Paints where a triangle goes through the plane of a slice. One that stands upright on it has no other
// pixels.
template <size_t Count, class Paint>
void draw_cut(const canvas& over, const screen_point (&corners)[3], const corner_values<Count> (&values)[3],
              Paint&& paint) {
  struct place {
    double x, y;
    std::array<double, Count> values;
  };
  const auto between = [](double a, double b, double share) { return a + share * (b - a); };
  std::vector<place> ends;
  for (int from = 0; from < 3; ++from) {
    const int to = (from + 1) % 3;
    const double before = corners[from].depth, behind = corners[to].depth;
    if ((before < 0) == (behind < 0)) continue;
    const double share = before / (before - behind);
    place& end = ends.emplace_back(place{
        between(corners[from].x, corners[to].x, share), between(corners[from].y, corners[to].y, share), {}});
    for (size_t i = 0; i < Count; ++i) {
      end.values[i] =
          between(static_cast<double>(values[from][i]), static_cast<double>(values[to][i]), share);
    }
  }
  if (ends.size() != 2) return;
  const place &a = ends[0], &b = ends[1];
  const int steps = static_cast<int>(std::ceil(std::max(std::abs(a.x - b.x), std::abs(a.y - b.y))));
  for (int step = 0; step <= steps; ++step) {
    const double share = steps > 0 ? static_cast<double>(step) / steps : 0;
    const int x = static_cast<int>(std::lround(between(a.x, b.x, share)));
    const int y = static_cast<int>(std::lround(between(a.y, b.y, share)));
    if (!over.holds(x, y)) continue;
    corner_values<Count> here;
    for (size_t i = 0; i < Count; ++i) {
      here[i] = static_cast<int64_t>(between(a.values[i], b.values[i], share) * 65536);
    }
    paint(over.pixels(x, y), here);
  }
}

// Calls paint(pixel, values) for each pixel of a triangle; the values have 16 binary places.
template <size_t Count, class Paint>
void fill_triangle(const canvas& over, const screen_point (&corners)[3],
                   const corner_values<Count> (&values)[3], Paint&& paint) {
  constexpr int far_away = 1 << 20;  // what is projected never lies there
  for (const screen_point& corner : corners) {
    if (!corner || std::abs(int64_t{corner.x}) > far_away || std::abs(int64_t{corner.y}) > far_away) return;
  }
  if (over.is_off_slice(corners)) return;
  if (over.half_slice > 0) draw_cut(over, corners, values, paint);
  int order[] = {0, 1, 2};
  const auto above = [&](int a, int b) { return corners[b].y < corners[a].y; };
  if (above(order[0], order[1])) std::swap(order[0], order[1]);
  if (above(order[1], order[2])) std::swap(order[1], order[2]);
  if (above(order[0], order[1])) std::swap(order[0], order[1]);
  const int top = order[0], middle = order[1], bottom = order[2];
  const int first = std::max(corners[top].y, over.top), last = std::min(corners[bottom].y, over.bottom - 1);
  if (first > last) return;
  using edge = triangle_edge<Count>;
  if (corners[top].y == corners[bottom].y) {
    const edge point(corners[top], corners[top], values[top], values[top], first);
    if (over.holds(corners[top].x, first)) paint(over.pixels(corners[top].x, first), point.values);
    return;
  }
  const auto side = [&](int from, int to, int y) {
    return edge(corners[from], corners[to], values[from], values[to], y);
  };
  const auto shorter_at = [&](int y) {
    const bool lower = y >= corners[middle].y && corners[middle].y < corners[bottom].y;
    return lower ? side(middle, bottom, y) : side(top, middle, y);
  };
  edge longer = side(top, bottom, first), shorter = shorter_at(first);
  for (int y = first; y <= last; ++y, longer.next_row(), shorter.next_row()) {
    if (y == corners[middle].y) shorter = shorter_at(y);
    const bool leftwards = longer.column() > shorter.column();
    const edge &begin = leftwards ? shorter : longer, &end = leftwards ? longer : shorter;
    const int64_t length = end.column() - begin.column();
    const int64_t from = std::max<int64_t>(begin.column(), over.left);
    const int64_t to = std::min<int64_t>(end.column(), over.right - 1);
    if (from > to) continue;
    corner_values<Count> at = begin.values, step = {};
    for (size_t i = 0; i < Count; ++i) {
      if (length > 0) step[i] = (end.values[i] - at[i]) / length;
      at[i] += step[i] * (from - begin.column());
    }
    rpix* const row = over.pixels.row(y);
    for (int64_t x = from; x <= to; ++x) {
      paint(row[x], at);
      for (size_t i = 0; i < Count; ++i) at[i] += step[i];
    }
  }
}

// One without colours of its own: paint(pixel, depth).
template <class Paint>
void fill_plain_triangle(const canvas& over, const screen_point (&corners)[3], Paint&& paint) {
  const corner_values<1> depths[] = {{corners[0].depth}, {corners[1].depth}, {corners[2].depth}};
  fill_triangle(over, corners, depths, [&](rpix& pixel, const corner_values<1>& values) {
    paint(pixel, static_cast<int32_t>(values[0] >> 16));
  });
}

void mix(rpix& pixel, const ggi_color& color, int percent) {
  const auto mixed = [=](int above, int below) {
    return static_cast<uint16_t>((above * percent + below * (100 - percent)) / 100);
  };
  pixel.r = mixed(color.r, pixel.r);
  pixel.g = mixed(color.g, pixel.g);
  pixel.b = mixed(color.b, pixel.b);
}

// Lines on a surface of the same corners are still in front of it.
void cover(rpix& pixel, int32_t depth, const ggi_color& color, int opacity) {
  mix(pixel, color, opacity);
  if (opacity == 100) pixel.depth = depth + 2;
}

// Goes row by row through what the neighbours of a pixel are connected to. take(pixel) paints a free pixel,
// which is not free afterwards.
template <class Free, class Take>
void flood(const canvas& over, int x, int y, Free&& is_free, Take&& take) {
  std::vector<std::pair<int, int>> starts = {{x, y + 1}, {x, y - 1}, {x + 1, y}, {x - 1, y}};
  const auto free_at = [&](int column, int row) {
    return over.holds(column, row) && is_free(over.pixels(column, row));
  };
  while (!starts.empty()) {
    const auto [column, row] = starts.back();
    starts.pop_back();
    if (!free_at(column, row)) continue;
    int begin = column, end = column;
    while (free_at(begin - 1, row)) --begin;
    while (free_at(end, row)) ++end;
    for (int i = begin; i < end; ++i) take(over.pixels(i, row));
    for (const int next : {row - 1, row + 1}) {
      for (int i = begin; i < end; ++i) {
        if (free_at(i, next) && (i == begin || !free_at(i - 1, next))) starts.emplace_back(i, next);
      }
    }
  }
}

}  // namespace

canvas::canvas(const extrafield* buffer) : pixels(buffer) {
  if (!pixels) return;
  left = std::max(buffer->clip.min[0], 0);
  top = std::max(buffer->clip.min[1], 0);
  right = std::min(buffer->clip.max[0], pixels.width);
  bottom = std::min(buffer->clip.max[1], pixels.height);
}

canvas canvas::within(int x0, int y0, int x1, int y1) const {
  canvas part = *this;
  part.left = std::max(left, x0);
  part.top = std::max(top, y0);
  part.right = std::min(right, x1);
  part.bottom = std::min(bottom, y1);
  return part;
}

ggi_color dimmed(const ggi_color& color, double factor) {
  const auto times = [=](uint16_t channel) { return static_cast<uint16_t>(channel * factor); };
  return {times(color.r), times(color.g), times(color.b), color.a};
}

ggi_color contrast_color(const ggi_color& color) {
  constexpr int half = 0x8000;
  const int bright = (color.r >= half) + (color.g >= half) + (color.b >= half);
  const auto other = [=](int channel) {
    if (bright >= 2) return static_cast<uint16_t>(std::max(channel - half, 0));
    return static_cast<uint16_t>(std::min(channel + half, 0xffff));
  };
  return {other(color.r), other(color.g), other(color.b), color.a};
}

std::optional<screen_point> render_3dline(const canvas& over, const screen_point& from,
                                          const screen_point& to, const pen& with) {
  std::optional<screen_point> change;
  if (!from || !to || !over) return change;
  const int64_t dx = std::abs(int64_t{to.x} - from.x), dy = std::abs(int64_t{to.y} - from.y),
                dz = std::abs(int64_t{to.depth} - from.depth);
  const bool wide = dy < dx;
  const int64_t length = std::max(dx, dy), across = std::min(dx, dy);
  const int sign_x = to.x < from.x ? -1 : 1, sign_y = to.y < from.y ? -1 : 1;
  const int sign_z = to.depth < from.depth ? -1 : 1;
  const step_range steps = wide ? step_range(from.x, to.x, over.left, over.right)
                                : step_range(from.y, to.y, over.top, over.bottom);
  if (steps.first > steps.last) return change;

  const int64_t run = std::max<int64_t>(length, 1);
  incline aside(across, run, length - across - (wide ? 1 : 0), steps.first);
  incline deeper(dz, run, run, steps.first);
  bool was_hidden = false;
  const auto place = [&](int64_t i) {
    const int64_t x = wide ? i : *aside, y = wide ? *aside : i;
    return screen_point{static_cast<int32_t>(from.x + sign_x * x), static_cast<int32_t>(from.y + sign_y * y),
                        static_cast<int32_t>(from.depth + sign_z * *deeper)};
  };
  const auto notice = [&](bool hidden, const screen_point& at, bool first) {
    if (hidden != was_hidden && !first) change = at;
    was_hidden = hidden;
  };
  for (int64_t i = steps.first; i <= steps.last; ++i, ++aside, ++deeper) {
    const screen_point at = place(i);
    const bool hidden = over.holds(at.x, at.y) && put(over, at.x, at.y, at.depth, with);
    notice(hidden, at, i == 0);
  }
  if (was_hidden && steps.last < length) notice(false, place(steps.last + 1), false);
  return change;
}

void render_3dbox(const canvas& over, const screen_point& corner, int width, int height, const pen& with) {
  const auto end = [](int from, int size, int limit) {
    return static_cast<int>(std::min<int64_t>(int64_t{from} + size, limit));
  };
  const int right = end(corner.x, width, over.right), bottom = end(corner.y, height, over.bottom);
  if (!corner) return;
  for (int y = std::max(corner.y, over.top); y < bottom; ++y) {
    for (int x = std::max(corner.x, over.left); x < right; ++x) put(over, x, y, corner.depth, with);
  }
}

void render_3drect(const canvas& over, const screen_point& corner, int width, int height, const pen& with) {
  const auto side = [&](int dx, int dy, int columns, int rows) {
    render_3dbox(over, {corner.x + dx, corner.y + dy, corner.depth}, columns, rows, with);
  };
  side(0, 0, width, 1);
  if (height > 1) side(0, height - 1, width, 1);
  if (height > 2) side(0, 1, 1, height - 2);
  if (height > 2 && width > 1) side(width - 1, 1, 1, height - 2);
}

void render_3drect_centered(const canvas& over, const screen_point& centre, int half_width, int half_height,
                            const pen& with) {
  render_3drect(over, {centre.x - half_width, centre.y - half_height, centre.depth}, 2 * half_width + 1,
                2 * half_height + 1, with);
}

void render_3dbox_centered(const canvas& over, const screen_point& centre, int half_width, int half_height,
                           const pen& with) {
  constexpr int nothing = 0x40000000;
  if ((half_width | half_height) & nothing) return;
  render_3dbox(over, {centre.x - half_width, centre.y - half_height, centre.depth}, 2 * half_width + 1,
               2 * half_height + 1, with);
}

void render_3dsurf(const canvas& over, const screen_point (&corners)[3],
                   const std::optional<ggi_color>& front, const std::optional<ggi_color>& hidden) {
  if (!front && !hidden) return;
  fill_plain_triangle(over, corners, [&](rpix& pixel, int32_t depth) {
    if (over.hides(pixel, depth)) {
      if (!hidden || over.half_slice > 0) return;
      const ggi_color before = {pixel.r, pixel.g, pixel.b, pixel.a};
      pixel = {hidden->r, hidden->g, hidden->b, pixel.a, pixel.depth};
      blend_into(pixel, before);
    } else if (front) {
      blend_into(pixel, *front);
      pixel.depth = depth;
    }
  });
}

void view_draw_3dsurf(const canvas& over, const screen_point (&corners)[3], const surface_paint& with) {
  if (with.opacity <= 0 || (!with.front && !with.hidden)) return;
  fill_plain_triangle(over, corners, [&](rpix& pixel, int32_t depth) {
    if (!over.hides(pixel, depth)) {
      if (with.front) cover(pixel, depth, *with.front, with.opacity);
    } else if (with.hidden && over.half_slice == 0) {
      mix(pixel, *with.hidden, with.opacity);
    }
  });
}

void view_draw_3dsurf_gouraud(const canvas& over, const screen_point (&corners)[3],
                              const ggi_color (&colors)[3], int opacity) {
  if (opacity <= 0) return;
  corner_values<4> values[3];
  for (int i = 0; i < 3; ++i) values[i] = {corners[i].depth, colors[i].r, colors[i].g, colors[i].b};
  fill_triangle(over, corners, values, [=](rpix& pixel, const corner_values<4>& at) {
    const auto channel = [&](int i) { return static_cast<uint16_t>(at[i] >> 16); };
    const auto depth = static_cast<int32_t>(at[0] >> 16);
    if (!over.hides(pixel, depth)) cover(pixel, depth, {channel(1), channel(2), channel(3), 0xffff}, opacity);
  });
}

void render_fill(const canvas& over, int x, int y, const ggi_color& color, int32_t nearest,
                 int32_t farthest) {
  const rpix filled = {color.r, color.g, color.b, static_cast<uint16_t>(color.a | 1), nearest};
  flood(
      over, x, y,
      [=](const rpix& pixel) { return !(pixel.a & 1) && pixel.depth >= nearest && pixel.depth <= farthest; },
      [=](rpix& pixel) { pixel = filled; });
}

void render_fillbit0a(const canvas& over, int x, int y) {
  flood(
      over, x, y, [](const rpix& pixel) { return !(pixel.a & 1); }, [](rpix& pixel) { pixel.a |= 1; });
}

void renderer_fill_if_bit0a(const canvas& over, int mark, const ggi_color& color) {
  for (int y = over.top; y < over.bottom; ++y) {
    for (int x = over.left; x < over.right; ++x) {
      rpix& pixel = over.pixels(x, y);
      if (((pixel.a ^ mark) & 1) == 0) pixel = {color.r, color.g, color.b, color.a, pixel.depth};
    }
  }
}
