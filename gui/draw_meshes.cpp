#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "gui/font.h"
#include "gui/scene_drawing.h"
#include "objects/mesh.h"

namespace {

constexpr int32_t in_front_of_all = -268435456;

// A mesh as a view sees it.
class mesh_painter {
 public:
  mesh_painter(const scene_canvas& scene, MirelMesh& mesh) : scene_(scene), mesh_(mesh) {
    const affine_map into_view = scene.way_from(mesh.FoR);
    for (const vector3& vertex : mesh.vertices) {
      places_.push_back(into_view(vertex));
      points_.push_back(scene.project(places_.back()));
    }
  }

  void draw() const {
    if (mesh_.visflags & MESH_ID) scene_.label(points_[0], mesh_.id, mesh_.color);
    if (mesh_.visflags & MESH_LABEL) {
      for (const mesh_label& label : std::vector(mesh_.labels)) draw_label(label);
    }
    if (mesh_.lines.size() < 2 || !(mesh_.visflags & (MESH_FRONT | MESH_BACK))) return;
    const canvas& over = scene_.over;
    // What is not in the slice has no inside there.
    const bool encloses =
        mesh_.visflags & (MESH_SHUTTER | MESH_FILL) &&
        std::ranges::none_of(points_, [&](const screen_point& at) { return over.is_off_slice(at.depth); });
    if (encloses) {
      for (int y = over.top; y < over.bottom; ++y) {
        for (int x = over.left; x < over.right; ++x) over.pixels(x, y).a &= 0xfffe;
      }
    }
    for (size_t i = 1; i < mesh_.lines.size(); ++i) draw_segment(i);
    if (encloses && mesh_.visflags & MESH_SHUTTER) {
      render_fill(over, over.left, over.top, mesh_.color, in_front_of_all, INT_MAX);
    }
    if (encloses && mesh_.visflags & MESH_FILL) {
      render_fillbit0a(over, over.left, over.top);
      renderer_fill_if_bit0a(over, 0, mesh_.color);
    }
  }

 private:
  static ggi_color half(const ggi_color& color) { return dimmed(color, 0.5); }

  static ggi_color mean(const ggi_color& a, const ggi_color& b) {
    const auto of = [](int x, int y) { return static_cast<uint16_t>((x >> 1) + (y >> 1)); };
    return {of(a.r, b.r), of(a.g, b.g), of(a.b, b.b), of(a.a, b.a)};
  }

  void draw_segment(size_t entry) const {
    const int32_t from = mesh_.lines[entry - 1], to = mesh_.lines[entry];
    if (std::min(from, to) < 0 || std::max(from, to) >= std::ssize(points_)) return;
    if (!points_[from] || !points_[to]) return;
    pen with = {.front = mesh_.color,
                .hidden = {},
                .parts = scene_.line_parts(mesh_.visflags & MESH_FRONT, mesh_.visflags & MESH_BACK)};
    if (entry < mesh_.linecolors.size()) {
      with.front = mesh_.linecolors[entry];
    } else if (std::max<size_t>(from, to) < mesh_.vertexcolors.size()) {
      with.front = mean(mesh_.vertexcolors[from], mesh_.vertexcolors[to]);
    }
    with.hidden = half(*with.front);
    if (mesh_.visflags & (MESH_LINESHADE | MESH_NORMRGB)) shade(&with, places_[to] - places_[from]);
    render_3dline(scene_.over, points_[from], points_[to], with);
  }

  void shade(pen* with, vector3 way) const {
    const double size = length(way);
    way = size > 0 ? 1 / size * way : vector3{1, 0, 0};
    const double away = std::min(std::abs(dot(way, scene_.where.vdir)), 1.0);
    if (mesh_.visflags & MESH_NORMRGB) {
      const double light = (mesh_.visflags & MESH_LINESHADE ? 1 - 0.5 * away : 1) * 65535;
      const auto channel = [=](double part) {
        return static_cast<uint16_t>(std::min(light * std::abs(part), 65535.0));
      };
      for (std::optional<ggi_color>* const color : {&with->front, &with->hidden}) {
        *color = ggi_color{channel(way.x), channel(way.y), channel(way.z), (*color)->a};
      }
    } else {
      const double light = std::trunc(256 - 192 * away) / 256;
      with->front = dimmed(*with->front, light);
      with->hidden = dimmed(*with->hidden, light);
    }
  }

  void draw_label(const mesh_label& label) const {
    if (label.vertex < 0 || label.vertex >= std::ssize(points_) || !points_[label.vertex]) return;
    const screen_point& at = points_[label.vertex];
    if (scene_.over.is_off_slice(at.depth)) return;
    const ggi_color color = label.color.a != 0 ? label.color : mesh_.color;
    if (!label.text.empty()) {
      const auto letters = static_cast<int>(label.text.size());
      int across = -letters, down = -1;
      if (label.placement & LABEL_LEFT) across = -(2 * letters + 1);
      if (label.placement & LABEL_RIGHT) across = 1;
      if (label.placement & LABEL_UP) down = -3;
      if (label.placement & LABEL_DOWN) down = 1;
      const std::string text = label.expands ? mesh_.expandInMeshContext(label.text) : label.text;
      const ggi_color outline = contrast_color(color);
      render_text_color_o(scene_.over, scene_.where.font, at.x, at.y, across, down, at.depth, text.c_str(),
                          &color, &outline, nullptr, nullptr);
    }
    const bool current = mesh_.visflags & MESH_CURHANDLES && &mesh_ == currmesh;
    if (label.marker != 0 && (current || mesh_.visflags & MESH_HANDLES)) draw_marker(at, label.marker, color);
  }

  void draw_marker(const screen_point& at, int marker, const ggi_color& color) const {
    const auto parts = static_cast<uint32_t>(scene_.where.markervf);
    ggi_color faint = color;
    faint.a /= 4;
    if (marker & MARKER_DOT) render_3dline(scene_.over, at, at, {color, color, parts});
    const pen with = {color, faint, parts};
    if (marker & MARKER_BOX) render_3dbox_centered(scene_.over, at, 3, 3, with);
    if (marker & MARKER_FRAME) render_3drect_centered(scene_.over, at, 3, 3, with);
    if (marker & MARKER_SURF) draw_nearness(at, with);
  }

  // Larger and clearer the closer the point is to the surface that is seen there: a square before it, a cross
  // behind it.
  void draw_nearness(const screen_point& at, const pen& with) const {
    const canvas& over = scene_.over;
    if (!over.holds(at.x, at.y) || over.pixels(at.x, at.y).depth == no_depth) return;
    const int64_t behind = int64_t{at.depth} - over.pixels(at.x, at.y).depth;
    constexpr int largest = 7;
    const int64_t distance = std::abs(behind / 256);
    if (distance > largest) return;
    const int size = largest - static_cast<int>(distance), steps = 1 + static_cast<int>(distance);
    const auto fainter = [=](ggi_color color) {
      color.a = static_cast<uint16_t>(color.a / steps);
      return color;
    };
    const pen colored = {fainter(*with.front), fainter(*with.hidden), with.parts};
    const pen dark = {fainter({0, 0, 0, 0xc000}), fainter({0, 0, 0, 0x6000}), with.parts};
    if (behind <= 0) {
      render_3drect_centered(over, at, size + 1, size + 1, dark);
      if (size > 0) render_3drect_centered(over, at, size - 1, size - 1, dark);
      render_3drect_centered(over, at, size, size, colored);
      return;
    }
    const auto diagonals = [&](int aside, const pen& ink) {
      const auto point = [&](int dx, int dy) { return screen_point{at.x + dx + aside, at.y + dy, at.depth}; };
      render_3dline(over, point(-size, -size), point(size, size), ink);
      render_3dline(over, point(-size, size), point(size, -size), ink);
    };
    diagonals(-1, dark);
    diagonals(1, dark);
    diagonals(0, colored);
  }

  const scene_canvas& scene_;
  MirelMesh& mesh_;
  std::vector<vector3> places_;
  std::vector<screen_point> points_;
};

bool is_shown(view& where, const MirelMesh& mesh) {
  if (mesh.visflags == 0 || mesh.vertices.empty()) return false;
  if (*mesh.lockview && strcmp(mesh.lockview, where.name) != 0) return false;
  return !*mesh.lockvol || view_shows_field_coordinates(&where, mesh.lockvol, &mesh.lockcoord);
}

}  // namespace

void draw_meshes(const scene_canvas& scene, const MirelMesh* only) {
  view& where = scene.where;
  const auto [left, top, width, height] = view_own_tile(where);
  scene_canvas tile = {scene.where, scene.over.within(left, top, left + width, top + height), scene.project};
  // Expressions in labels may end meshes.
  for (MirelMesh* const mesh : std::vector(all_meshes())) {
    if ((only && mesh != only) || !mesh_check_exists(mesh) || !is_shown(where, *mesh)) continue;
    // Where other views look is seen in all slices.
    tile.over.half_slice = strcmp(mesh->type, "MRView") == 0 ? 0 : scene.over.half_slice;
    mesh_painter(tile, *mesh).draw();
  }
}
