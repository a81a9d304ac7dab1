#include "view/outlines.h"

#include <string>
#include <vector>

#include "core/global_state.h"
#include "core/paths.h"
#include "objects/mesh.h"
#include "view/view.h"

// Lines that users edited stay, as long as their number is right. Nothing is drawn again unless a point
// moved.
static int reshape(MirelMesh* mesh, const view* where, const std::vector<vector3>& points,
                   const std::vector<int32_t>& lines) {
  const char* const frame = view_get_FoR(where);
  const bool same_frame = !frame || std::string(frame) == mesh->FoR;
  if (mesh->vertices == points && mesh->lines.size() == lines.size() && same_frame) return 0;
  if (mesh->lines.size() != lines.size()) mesh->lines = lines;
  mesh->vertices = points;
  if (frame) zt_strncpy(mesh->FoR, frame, sizeof mesh->FoR);
  ++global_state.scene_changes;
  return 0;
}

static void paint(MirelMesh* mesh, const ggi_color* color) {
  if (color) mesh->color = *color;
  mesh->linecolors.clear();
}

int mesh_SLICE_make(MirelMesh* mesh, const view* where, const vector3* corner, const vector3* edge1,
                    const vector3* edge2, const vector3* edge3, const ggi_color* color) {
  std::vector<vector3> points(8);
  for (int k = 0; k < 8; ++k) {
    points[k] = *corner + double(k & 1) * *edge1 + double(k >> 1 & 1) * *edge2 + double(k >> 2) * *edge3;
  }
  paint(mesh, color);
  return reshape(mesh, where, points, {0, 1, 3, 2, 0, 4, 5, 7, 6, 4, -1, 1, 5, -1, 2, 6, -1, 3, 7});
}

int mesh_FRAME_make(MirelMesh* mesh, const view* where, const vector3* corner, const vector3* edge1,
                    const vector3* edge2, const vector3*, const ggi_color* color) {
  paint(mesh, color);
  return reshape(mesh, where, {*corner, *corner + *edge1, *corner + *edge1 + *edge2, *corner + *edge2},
                 {0, 1, 2, 3, 0});
}

int mesh_CAMPLANE_adjust_to_view(MirelMesh* mesh, const view* where) {
  const vector3 &eye = where->vpos, &right = where->vright, &down = where->vdown;
  const vector3 back = eye - 40 * where->vdir;
  reshape(
      mesh, where,
      {eye, back + 15 * right, back - 15 * right, back, back - 10 * down, eye - 35 * where->vdir - 5 * down},
      {0, 1, 2, 0, 3, 4, 5, 0});
  if (!mesh->linecolors.empty()) return 0;
  mesh->reallocLineColors();
  mesh->linecolors[1] = {0, 0xcccc, 0, 0x8000};
  mesh->linecolors[3] = {0xcccc, 0, 0, 0x8000};
  return 0;
}
