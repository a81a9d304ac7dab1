#include "objects/tristrip.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>
#include <utility>

#include "core/dicom_uid.h"
#include "core/global_state.h"
#include "core/parallel.h"
#include "core/paths.h"
#include "core/waitbar.h"
#include "processing/solids.h"
#include "volume/linked_list.h"

tristrip* tristriproot;

tristrip::tristrip() { zt_strncpy(FoR, oid_get_new_instance_id(), sizeof FoR); }

int tristrip_check_exists(const tristrip* strip) {
  return list_find(tristriproot, [=](const tristrip& each) { return &each == strip; }) != nullptr;
}

tristrip* tristrip_get_byname(const char* name) {
  return list_find(tristriproot, [=](const tristrip& each) { return strcmp(each.name, name) == 0; });
}

tristrip* tristrip_get_bynumber(int n) { return list_at(tristriproot, n); }

int tristrip_add(tristrip* strip) {
  if (tristrip_get_byname(strip->name) || tristrip_check_exists(strip)) return 1;
  list_push(&tristriproot, strip);
  ++global_state.scene_changes;
  return 0;
}

int tristrip_del(tristrip* strip) {
  if (!list_unlink(&tristriproot, strip)) return 1;
  ++global_state.scene_changes;
  return 0;
}

int tristrip_fixup(tristrip* strip) {
  int changed = 0;
  for (int32_t& entry : strip->strip) {
    if (entry < std::ssize(strip->vertices)) continue;
    entry = -1;
    changed = 1;
  }
  return changed;
}

int tristrip_getnumtriangles(const tristrip* strip) {
  int count = 0;
  each_triangle(*strip, [&](size_t, bool) { ++count; });
  return count;
}

vector3 tristrip_estimate_center(const tristrip* strip) {
  vector3 sum = {};
  for (const vector3& vertex : strip->vertices) sum = sum + vertex;
  return strip->vertices.empty() ? sum : 1.0 / static_cast<double>(strip->vertices.size()) * sum;
}

void tristrip_transform(tristrip* strip, const affine_map& map) {
  for (vector3& vertex : strip->vertices) vertex = map(vertex);
  // What is square to a surface stays so, also when it is scaled differently along the axes.
  const vector3 rows[] = {vector_of(map.matrix), vector_of(map.matrix + 3), vector_of(map.matrix + 6)};
  const vector3 turned[] = {cross(rows[1], rows[2]), cross(rows[2], rows[0]), cross(rows[0], rows[1])};
  for (std::vector<vector3>* const normals : {&strip->vertexnormals, &strip->stripnormals}) {
    for (vector3& normal : *normals) {
      normal = {dot(turned[0], normal), dot(turned[1], normal), dot(turned[2], normal)};
      const double size = length(normal);
      normal = size > 0 ? 1 / size * normal : vector3{1, 0, 0};
    }
  }
}

void tristrip_strip2triangles(tristrip* strip) {
  const std::vector<int32_t> entries = std::move(strip->strip);
  const std::vector<vector3> normals = std::move(strip->stripnormals);
  const std::vector<strip_color> colors = std::move(strip->stripcolors);
  strip->strip.clear();
  strip->stripnormals.clear();
  strip->stripcolors.clear();
  tristrip before;
  before.strip = entries;
  each_triangle(before, [&](size_t at, bool turned) {
    const size_t corners[] = {at, at + (turned ? 2 : 1), at + (turned ? 1 : 2)};
    const int32_t a = entries[corners[0]], b = entries[corners[1]], c = entries[corners[2]];
    if (a == b || b == c || c == a) return;
    strip->strip.insert(strip->strip.end(), {a, b, c, -1});
    if (!normals.empty()) strip->stripnormals.insert(strip->stripnormals.end(), {normals[at], {}, {}, {}});
    if (colors.empty()) return;
    for (const size_t corner : corners) strip->stripcolors.push_back(colors[corner]);
    strip->stripcolors.emplace_back();
  });
}

void tristrip_mark(const tristrip& strip, const affine_map& to_voxel, double from, double to,
                   voxel_mask* marked) {
  const std::vector<vector3>& vertices = strip.vertices;
  struct triangle {
    std::array<int32_t, 3> corners;
    vector3 normal;
  };
  std::vector<triangle> triangles;
  std::vector<vector3> normals(vertices.size(), vector3{});  // of the corners, from all triangles around
  const auto unit = [](const vector3& v) { return unit_vector(v, v); };
  each_triangle(strip, [&](size_t at, bool turned) {
    std::array<int32_t, 3> corners = {strip.strip[at], strip.strip[at + 1], strip.strip[at + 2]};
    if (std::ranges::max(corners) >= std::ssize(vertices)) return;
    const vector3 &a = vertices[corners[0]], &b = vertices[corners[1]], &c = vertices[corners[2]];
    const vector3 normal = turned ? cross(c - a, b - a) : cross(b - a, c - a);
    for (const int32_t corner : corners) normals[corner] = normals[corner] + normal;
    std::ranges::sort(corners);  // neighbours then part what they share along the same diagonal
    triangles.push_back({corners, unit(normal)});
  });
  std::ranges::transform(normals, normals.begin(), unit);
  parallel_bands(std::ssize(triangles), 256, [&](int64_t first, int64_t last, int) {
    if (abort_wanted()) return;
    for (int64_t n = first; n < last; ++n) {
      const auto& [corners, normal] = triangles[n];
      vector3 straight[6], leaning[6];
      for (int i = 0; i < 3; ++i) {
        const vector3 &corner = vertices[corners[i]], &shared = normals[corners[i]];
        straight[i] = corner + from * normal;
        straight[i + 3] = corner + to * normal;
        leaning[i] = corner + from * shared;
        leaning[i + 3] = corner + to * shared;
      }
      voxel_mark_3d_triprism(to_voxel, straight, marked);
      voxel_mark_3d_triprism(to_voxel, leaning, marked);  // closes the gaps at folds
    }
  });
}

void tristrip_FRAME_make(tristrip* strip, const vector3& corner, const vector3& edge1, const vector3& edge2,
                         const ggi_color* color) {
  strip->strip = {1, 2, 0, 3};
  strip->vertices = {corner, corner + edge1, corner + edge1 + edge2, corner + edge2};
  strip->vertexnormals.clear();
  strip->stripnormals.clear();
  strip->vertexcolors.clear();
  strip->stripcolors.clear();
  if (color) strip->front = *color;
  ++global_state.scene_changes;
}
