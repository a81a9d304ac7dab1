#include "gui/scene_drawing.h"

#include <algorithm>

#include "gui/font.h"
#include "gui/view_overlays.h"
#include "view/registration.h"

void scene_canvas::label(const screen_point& at, const char* text, const ggi_color& color) const {
  const ggi_color outline = contrast_color(color);
  if (at && !over.is_off_slice(at.depth))
    render_text_color_o(over, where.font, at.x, at.y, 1, -1, at.depth, text, &color, &outline, nullptr,
                        nullptr);
}

affine_map scene_canvas::way_from(const char* frame) const {
  affine_map way = moved_by({});
  if (const auto* const known = MRRegistrationFindByTargets(frame, view_get_FoR(&where))) {
    std::copy_n(known->matrix, 9, way.matrix);
    way.offset = vector_of(known->translation);
  }
  return way;
}

template <class Draw>
static void for_each_scene(view* where, Draw&& draw) {
  if (where->markervf == 0) return;
  const int32_t half_slice = view_half_slice(*where);
  for_each_eye(where, [&](canvas over, int side) {
    over.half_slice = half_slice;
    draw(scene_canvas{*where, over, view_projection(*where, side)});
  });
}

void view_draw_overlays(view* where) {
  for_each_scene(where, [](const scene_canvas& scene) {
    draw_nurbs(scene);
    draw_patches(scene);
    draw_strips(scene);
    draw_meshes(scene, nullptr);
  });
}

void view_draw_meshes(view* where, MirelMesh* only) {
  for_each_scene(where, [=](const scene_canvas& scene) { draw_meshes(scene, only); });
}
