// Curved surfaces: Bezier patches and NURBS objects, as grids of sampled points.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "gui/scene_drawing.h"
#include "objects/nurb.h"
#include "objects/spline.h"

namespace {

constexpr double surface_light = 0.95;  // so that lines on a surface stand out
constexpr double arrow_length = 0.05;   // of the object

// Sampled points of a surface, and how much each cell between four of them faces the view, 1 to -1.
struct sheet {
  int width, height;
  std::vector<screen_point> points;
  std::vector<double> facing;

  const screen_point& at(int x, int y) const { return points[static_cast<size_t>(y) * width + x]; }
};

struct sheet_colors {
  std::optional<ggi_color> front, hidden;
  bool shaded;
};

void draw_sheet(const scene_canvas& scene, const sheet& what, const sheet_colors& colors) {
  if (!colors.front && !colors.hidden) return;
  scene.in_bands([&](const canvas& over) {
    for (int y = 0; y + 1 < what.height; ++y) {
      for (int x = 0; x + 1 < what.width; ++x) {
        surface_paint paint = {colors.front, colors.hidden};
        const double facing = what.facing[static_cast<size_t>(y) * (what.width - 1) + x];
        for (std::optional<ggi_color>* const color : {&paint.front, &paint.hidden}) {
          if (colors.shaded && over.half_slice == 0 && *color)
            *color = dimmed(**color, std::min(std::abs(facing), 1.0));
        }
        const screen_point &a = what.at(x, y), &b = what.at(x + 1, y), &c = what.at(x, y + 1),
                           &d = what.at(x + 1, y + 1);
        view_draw_3dsurf(over, {a, b, c}, paint);
        view_draw_3dsurf(over, {d, b, c}, paint);
      }
    }
  });
}

// A small square, in the hidden colour when the picture lies clearly before it.
void draw_handle(const scene_canvas& scene, const screen_point& at, const pen& with) {
  if (!at || !scene.over.holds(at.x, at.y)) return;
  constexpr int64_t clearly = 255;
  pen square = with;
  if (at.depth - clearly > scene.over.pixels(at.x, at.y).depth) square.front = with.hidden;
  render_3drect_centered(scene.over, at, 1, 1, square);
}

void draw_arrow(const scene_canvas& scene, const vector3& from, const vector3& way, const pen& with) {
  render_3dline(scene.over, scene.project(from), scene.project(from + way), with);
}

// ---- Bezier patches ----

// Where a grid line goes behind the picture or comes out of it.
struct transition {
  screen_point at;
  int u, v;
  bool along_v;  // on a line of constant u
};

// Do both lie on the edges of one cell of the grid?
bool in_one_cell(const transition& earlier, const transition& later) {
  const int du = earlier.u - later.u, dv = earlier.v - later.v;
  if (std::abs(du) > 1 || std::abs(dv) > 1) return false;
  if (du == 0 && dv == 0) return true;
  if (earlier.along_v != later.along_v) return du - dv > 0;
  return earlier.along_v ? dv == 0 : du == 0;
}

class patch_painter {
 public:
  patch_painter(const scene_canvas& scene, const spline& patch)
      : scene_(scene),
        patch_(patch),
        lines_(std::clamp(patch.grid, 1, 1000)),
        plain_{patch.color, dimmed(patch.color, 0.5), static_cast<uint32_t>(scene.where.markervf)} {}

  void draw() {
    const int flags = patch_.visflags;
    if (flags & SPLINE_LABEL) scene_.label(project(0, 0), patch_.name, patch_.color);
    if (flags & (SPLINE_FILL | SPLINE_BACK_FILL)) draw_surface();
    draw_grid();
    for (int i = 0; flags & SPLINE_HANDLES && i < 4; ++i) {
      for (int j = 0; j < 4; ++j) draw_handle(scene_, project(i / 3.0, j / 3.0), plain_);
    }
    if (flags & SPLINE_CUT) join_transitions();
    if (flags & SPLINE_NORMALS) draw_normals();
  }

 private:
  screen_point project(double u, double v) const { return scene_.project(spline_get_cubic_3d(patch_, u, v)); }
  double place(int line) const { return lines_ > 1 ? static_cast<double>(line) / (lines_ - 1) : 0; }

  void draw_surface() const {
    sheet surface = {lines_, lines_, {}, {}};
    for (int j = 0; j < lines_; ++j) {
      for (int i = 0; i < lines_; ++i) surface.points.push_back(project(place(i), place(j)));
    }
    const double half = lines_ > 1 ? 0.5 / (lines_ - 1) : 0;
    for (int j = 0; j + 1 < lines_; ++j) {
      for (int i = 0; i + 1 < lines_; ++i) {
        const vector3 normal = spline_get_cubic_3d_norm(patch_, place(i) + half, place(j) + half);
        surface.facing.push_back(dot(scene_.where.vdir, normal));
      }
    }
    sheet_colors colors = {{}, {}, (patch_.visflags & SPLINE_SHADE) != 0};
    if (patch_.visflags & SPLINE_FILL) colors.front = dimmed(patch_.color, surface_light);
    if (patch_.visflags & SPLINE_BACK_FILL && scene_.where.markervf & DRAW_HIDDEN) {
      colors.hidden = dimmed(patch_.color, surface_light / 2);
    }
    draw_sheet(scene_, surface, colors);
  }

  void draw_grid() {
    pen with = plain_;
    with.parts = scene_.line_parts(patch_.visflags & SPLINE_FRONT_LINES, patch_.visflags & SPLINE_BACK_LINES);
    for (const bool along_v : {false, true}) {
      for (int k = 0; k < lines_; ++k) {
        const bool border = k == 0 || k == lines_ - 1;
        if (!(patch_.visflags & (border ? SPLINE_BORDER : SPLINE_GRID))) continue;
        screen_point before;
        for (int i = 0; i < lines_; ++i) {
          const int u = along_v ? k : i, v = along_v ? i : k;
          const screen_point at = project(place(u), place(v));
          const auto change = i > 0 ? render_3dline(scene_.over, before, at, with) : std::nullopt;
          if (change) transitions_.push_back({*change, u, v, along_v});
          before = at;
        }
      }
    }
  }

  void join_transitions() const {
    const int32_t in_front = scene_.over.half_slice > 0 ? 0 : -268435456;
    const renderer* const current = scene_.where.current_renderer;
    const renderer fresh;
    pen cut = {current ? current->cutcolor : fresh.cutcolor, {}, DRAW_FRONT};
    cut.front->a = 0xffff;
    const auto raised = [=](screen_point at) {
      at.depth = in_front;
      return at;
    };
    for (size_t b = 0; b < transitions_.size(); ++b) {
      render_3dline(scene_.over, raised(transitions_[b].at), raised(transitions_[b].at), cut);
      for (size_t a = 0; a < b; ++a) {
        if (!in_one_cell(transitions_[a], transitions_[b])) continue;
        render_3dline(scene_.over, raised(transitions_[a].at), raised(transitions_[b].at), cut);
      }
    }
  }

  void draw_normals() const {
    const auto corner = [&](int u, int v) { return spline_get_cubic_3d(patch_, u, v); };
    const double size =
        arrow_length * std::max(length(corner(0, 0) - corner(1, 1)), length(corner(0, 1) - corner(1, 0)));
    for (int j = 0; j < lines_; ++j) {
      for (int i = 0; i < lines_; ++i) {
        draw_arrow(scene_, spline_get_cubic_3d(patch_, place(i), place(j)),
                   size * spline_get_cubic_3d_norm(patch_, place(i), place(j)), plain_);
      }
    }
  }

  const scene_canvas& scene_;
  const spline& patch_;
  const int lines_;
  const pen plain_;
  std::vector<transition> transitions_;
};

// ---- NURBS ----

class nurb_painter {
 public:
  nurb_painter(const scene_canvas& scene, const nurb& object)
      : scene_(scene),
        object_(object),
        samples_{nurb_samples(object, 0), nurb_samples(object, 1), nurb_samples(object, 2)},
        plain_{object.color, dimmed(object.color, 0.5), static_cast<uint32_t>(scene.where.markervf)} {}

  void draw() const {
    const int flags = object_.visflags;
    if (flags & NURB_LABEL) {
      scene_.label(scene_.project(nurb_get_point(object_, {})), object_.label, object_.color);
    }
    if (!nurb_can_be_drawn(object_)) return;
    if (object_.dims >= 2 && flags & (NURB_OUTER_SHEETS | NURB_INNER_SHEETS)) {
      for (const int fixed : {2, 1, 0}) draw_sheets(fixed);
    }
    if (flags & (NURB_EDGE_LINES | NURB_FACE_LINES | NURB_INNER_LINES)) {
      for (const int running : {0, 1, 2}) draw_lines(running);
    }
    for (int i = 0; flags & NURB_HANDLES && i < std::ssize(object_.cp); ++i) {
      vector3 point;
      if (nurb_get_handle_point(object_, i, &point) == 0) draw_handle(scene_, scene_.project(point), plain_);
    }
    if (flags & NURB_ARROWS && object_.dims < 3) draw_arrows();
  }

 private:
  int count(int dimension) const { return static_cast<int>(samples_[dimension].size()); }
  bool is_outer(int dimension, int sample) const { return sample == 0 || sample == count(dimension) - 1; }

  // The surfaces on which one parameter stays as it is.
  void draw_sheets(int fixed) const {
    const int across = fixed == 0 ? 1 : 0, down = fixed == 2 ? 1 : 2;
    if (count(across) < 2 || count(down) < 2) return;
    sheet_colors colors = {{}, {}, (object_.visflags & NURB_SHADE) != 0};
    if (object_.visflags & NURB_FRONT_SHEETS) colors.front = dimmed(object_.color, surface_light);
    if (object_.visflags & NURB_BACK_SHEETS && scene_.where.markervf & DRAW_HIDDEN) {
      colors.hidden = dimmed(object_.color, surface_light / 2);
    }
    for (int k = 0; k < count(fixed); ++k) {
      if (!(object_.visflags & (is_outer(fixed, k) ? NURB_OUTER_SHEETS : NURB_INNER_SHEETS))) continue;
      sheet surface = {count(across), count(down), {}, {}};
      parameter_grid at = samples_;
      at[fixed] = {samples_[fixed][k]};
      const std::vector<nurb_frame> frames = nurb_get_frames(object_, at);
      for (int j = 0; j < surface.height; ++j) {
        for (int i = 0; i < surface.width; ++i) {
          const nurb_frame& here = frames[static_cast<size_t>(j) * surface.width + i];
          surface.points.push_back(scene_.project(here.point));
          if (i + 1 == surface.width || j + 1 == surface.height) continue;
          surface.facing.push_back(
              dot(scene_.where.vdir, unit_vector(cross(here.along[down], here.along[across]))));
        }
      }
      draw_sheet(scene_, surface, colors);
    }
  }

  // The lines along which one parameter runs.
  void draw_lines(int running) const {
    if (count(running) < 2) return;
    const int first = running == 0 ? 1 : 0, second = running == 2 ? 1 : 2;
    pen with = plain_;
    with.parts = scene_.line_parts(object_.visflags & NURB_FRONT_LINES, object_.visflags & NURB_BACK_LINES);
    constexpr int wanted_at[] = {NURB_INNER_LINES, NURB_FACE_LINES, NURB_EDGE_LINES};
    for (int j = 0; j < count(second); ++j) {
      for (int i = 0; i < count(first); ++i) {
        if (!(object_.visflags & wanted_at[is_outer(first, i) + is_outer(second, j)])) continue;
        parameter_grid at = samples_;
        at[first] = {samples_[first][i]};
        at[second] = {samples_[second][j]};
        screen_point before;
        for (const vector3& point : nurb_get_points(object_, at)) {
          const screen_point next = scene_.project(point);
          render_3dline(scene_.over, before, next, with);
          before = next;
        }
      }
    }
  }

  void draw_arrows() const {
    if (object_.dims == 1) {
      for (const double u : samples_[0]) {
        const nurb_frame here = nurb_get_point_derivatives(object_, {u, 0, 0});
        draw_arrow(scene_, here.point, arrow_length * here.along[0], plain_);
      }
      return;
    }
    constexpr double end = 0.999999;
    const auto corner = [&](double u, double v) { return nurb_get_point(object_, {u, v, 0}); };
    const double size = arrow_length * std::max(length(corner(0, 0) - corner(end, end)),
                                                length(corner(0, end) - corner(end, 0)));
    for (const double v : samples_[1]) {
      for (const double u : samples_[0]) {
        const nurb_frame here = nurb_get_point_derivatives(object_, {u, v, 0});
        draw_arrow(scene_, here.point, size * unit_vector(cross(here.along[0], here.along[1])), plain_);
      }
    }
  }

  const scene_canvas& scene_;
  const nurb& object_;
  const parameter_grid samples_;
  const pen plain_;
};

}  // namespace

void draw_nurbs(const scene_canvas& scene) {
  for (const nurb* object = nurbroot; object; object = object->next) nurb_painter(scene, *object).draw();
}

void draw_patches(const scene_canvas& scene) {
  for (const spline* patch = splineroot; patch; patch = patch->next) patch_painter(scene, *patch).draw();
}
