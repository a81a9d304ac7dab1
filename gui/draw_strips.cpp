#include <algorithm>
#include <cmath>
#include <vector>

#include "gui/scene_drawing.h"
#include "objects/tristrip.h"

namespace {

class strip_painter {
 public:
  strip_painter(const scene_canvas& scene, const tristrip& strip)
      : scene_(scene), strip_(strip), flags_(static_cast<uint32_t>(strip.flags)) {
    const affine_map into_view = scene.way_from(strip.FoR);
    const vector3& ahead = scene.where.vdir;
    const double* const rows = into_view.matrix;
    ahead_ = ahead.x * vector_of(rows) + ahead.y * vector_of(rows + 3) + ahead.z * vector_of(rows + 6);
    points_.resize(strip.vertices.size());
    parallel_slabs(std::ssize(points_), [&](int64_t first, int64_t last, int) {
      for (int64_t i = first; i < last; ++i) points_[i] = scene.project(into_view(strip.vertices[i]));
    });
    const auto choose = [&](uint32_t wanted, uint32_t without, const ggi_color& color, double factor) {
      std::optional<ggi_color> chosen;
      if (flags_ & wanted && !(flags_ & without)) chosen = dimmed(color, factor);
      return chosen;
    };
    front_ = {choose(STRIP_FILL, STRIP_NO_FRONT, strip.front, 1),
              choose(STRIP_OUTLINE, STRIP_NO_FRONT, strip.front, 0.5)};
    back_ = {choose(STRIP_FILL, STRIP_NO_BACK, strip.back, 1),
             choose(STRIP_OUTLINE, STRIP_NO_BACK, strip.back, 0.5)};
    edges_ = {.front = strip.front,
              .hidden = dimmed(strip.front, 0.5),
              .parts = scene.line_parts(flags_ & STRIP_FRONT_EDGES, flags_ & STRIP_BACK_EDGES)};
  }

  void draw(const canvas& over) const {
    const bool edges = flags_ & (STRIP_FRONT_EDGES | STRIP_BACK_EDGES);
    const bool surfaces = flags_ & (STRIP_FILL | STRIP_OUTLINE);
    const std::vector<int32_t>& entries = strip_.strip;
    bool turned = false;
    int run = 0;
    for (size_t i = 0; i < entries.size(); ++i) {
      run = entries[i] < 0 ? 0 : run + 1;
      if (run == 2 && edges) draw_edge(over, i - 1, i);
      if (run < 3) {
        turned = false;
        continue;
      }
      if (surfaces) draw_surface(over, i, turned);
      if (edges) {
        draw_edge(over, i - 2, i);
        draw_edge(over, i, i - 1);
      }
      turned = !turned;
    }
  }

 private:
  struct side_colors {
    std::optional<ggi_color> fill, outline;
  };

  const screen_point& point(size_t entry) const {
    static constexpr screen_point none;
    const int32_t vertex = strip_.strip[entry];
    return vertex < std::ssize(points_) ? points_[vertex] : none;
  }
  void draw_edge(const canvas& over, size_t from, size_t to) const {
    render_3dline(over, point(from), point(to), edges_);
  }

  void draw_surface(const canvas& over, size_t last, bool turned) const {
    const screen_point corners[] = {point(last - 2), point(last - 1), point(last)};
    for (const screen_point& corner : corners) {
      if (!corner) return;
    }
    if (over.is_off_slice(corners)) return;
    const auto [top, bottom] = std::minmax({corners[0].y, corners[1].y, corners[2].y});
    if (bottom < over.top || top >= over.bottom) return;
    if (flags_ & STRIP_GOURAUD) {
      draw_smooth(over, last, corners);
      return;
    }
    // No light falls on the line along which a slice cuts a surface.
    const double facing = over.half_slice == 0 ? faces_away(last, turned) : front_.fill ? 1 : -1;
    side_colors side = facing >= 0 ? front_ : back_;
    if (side.fill && last < strip_.stripcolors.size()) {
      side.fill = facing >= 0 ? strip_.stripcolors[last].front : strip_.stripcolors[last].back;
    }
    if (flags_ & STRIP_SHADE) {
      for (std::optional<ggi_color>* const color : {&side.fill, &side.outline}) {
        if (*color) *color = dimmed(**color, std::min(std::abs(facing), 1.0));
      }
    }
    render_3dsurf(over, corners, side.fill, side.outline);
  }

  // How much a triangle shows its front, 1 to -1.
  double faces_away(size_t last, bool turned) const {
    constexpr double no_normal = -1.5;
    if (last < strip_.stripnormals.size()) {
      const double given = dot(ahead_, strip_.stripnormals[last]);
      if (given >= no_normal) return given;
    }
    const auto vertex = [&](size_t entry) { return strip_.vertices[strip_.strip[entry]]; };
    const vector3 normal = cross(vertex(last - 1) - vertex(last), vertex(last - 2) - vertex(last));
    const double size = length(normal), away = size > 0 ? dot(ahead_, normal) / size : ahead_.x;
    return turned ? away : -away;
  }

  void draw_smooth(const canvas& over, size_t last, const screen_point (&corners)[3]) const {
    if (!front_.fill && strip_.vertexcolors.empty()) return;
    ggi_color colors[3];
    for (size_t i = 0; i < 3; ++i) {
      const size_t vertex = strip_.strip[last - 2 + i];
      colors[i] = vertex < strip_.vertexcolors.size() ? strip_.vertexcolors[vertex]
                                                      : front_.fill.value_or(strip_.front);
      if (flags_ & STRIP_SHADE && over.half_slice == 0 && vertex < strip_.vertexnormals.size()) {
        const double facing = dot(ahead_, strip_.vertexnormals[vertex]);
        colors[i] = dimmed(colors[i], std::min(std::abs(facing), 1.0));
      }
    }
    view_draw_3dsurf_gouraud(over, corners, colors, strip_.front.a * 100 / 0xffff);
  }

  const scene_canvas& scene_;
  const tristrip& strip_;
  uint32_t flags_;
  vector3 ahead_;  // where the view looks, in the strip's frame of reference
  std::vector<screen_point> points_;
  side_colors front_, back_;
  pen edges_;
};

}  // namespace

void draw_strips(const scene_canvas& scene) {
  constexpr uint32_t surfaces_and_edges = STRIP_FRONT_EDGES | STRIP_BACK_EDGES | STRIP_FILL | STRIP_OUTLINE;
  for (const tristrip* strip = tristriproot; strip; strip = strip->next) {
    if (strip->vertices.empty()) continue;
    if (strip->flags & STRIP_LABEL) {
      const vector3 first = scene.way_from(strip->FoR)(strip->vertices.front());
      scene.label(scene.project(first), strip->name, strip->front);
    }
    if (strip->strip.size() < 3 || !(strip->flags & surfaces_and_edges)) continue;
    const strip_painter painter(scene, *strip);
    scene.in_bands([&](const canvas& over) { painter.draw(over); });
  }
}
