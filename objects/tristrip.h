// Triangle strips: surfaces whose neighbouring triangles share edges.
//
// The entries of a strip are vertex numbers. Every three in a row form a triangle; a negative one ends the
// run. The triangles of a run turn left and right by turns, so that all of them show the same side. Listed
// strips are drawn in every view.
#pragma once

#include <vector>

#include "core/export.h"
#include "core/vectors.h"
#include "platform/ggi.h"

class voxel_mask;

enum tristrip_flags : uint32_t {
  STRIP_FRONT_EDGES = 0x1,  // where they lie in front of the picture
  STRIP_BACK_EDGES = 0x2,   // and behind it
  STRIP_LABEL = 0x4,        // its name
  STRIP_FILL = 0x8,
  STRIP_OUTLINE = 0x10,  // hidden triangles, in a darker colour
  STRIP_SHADE = 0x20,
  STRIP_NO_FRONT = 0x40,
  STRIP_NO_BACK = 0x80,
  STRIP_GOURAUD = 0x100,
};

struct strip_color {
  ggi_color front, back;
};

struct tristrip {
  tristrip* next = nullptr;
  ggi_color front = {0xffff, 0xffff, 0xffff, 0xffff}, back = front;
  int32_t flags = STRIP_LABEL | STRIP_FILL | STRIP_SHADE;
  std::vector<vector3> vertices;
  std::vector<int32_t> strip;
  // Empty, or one for each vertex or entry.
  std::vector<vector3> vertexnormals, stripnormals;
  std::vector<ggi_color> vertexcolors;
  std::vector<strip_color> stripcolors;
  char name[32] = "";
  char FoR[65] = "";

  ZT_API_CLASS tristrip();
};

// The list, newest first. It does not own its strips.
ZT_API tristrip* tristriproot;
ZT_API int tristrip_add(tristrip* strip);  // 1 when the strip or its name is listed
ZT_API int tristrip_del(tristrip* strip);  // takes it out of the list; 1 when it is not there
ZT_API tristrip* tristrip_get_bynumber(int n);
ZT_API tristrip* tristrip_get_byname(const char* name);
ZT_API int tristrip_check_exists(const tristrip* strip);

ZT_API int tristrip_fixup(tristrip* strip);  // 1 when an entry named a vertex that does not exist
ZT_API int tristrip_getnumtriangles(const tristrip* strip);
ZT_API vector3 tristrip_estimate_center(const tristrip* strip);
// Points are mapped; normals turn with the surface.
ZT_API void tristrip_transform(tristrip* strip, const affine_map& map);
// Rewrites the strip as runs of one triangle; leaves those without an area out.
ZT_API void tristrip_strip2triangles(tristrip* strip);
// Shapes it into the parallelogram between two edges from a corner.
ZT_API void tristrip_FRAME_make(tristrip* strip, const vector3& corner, const vector3& edge1,
                                const vector3& edge2, const ggi_color* color);

// Adds the voxels of a sheet along the surface to a mask, as objects/nurb_marking.h does. It reaches from one
// distance to another, towards the side from which the triangles turn left.
ZT_API_CLASS void tristrip_mark(const tristrip& strip, const affine_map& to_voxel, double from, double to,
                                voxel_mask* marked);

// Calls body(at, turned) for each triangle with the place of its first entry, and whether its second and
// third corner change places.
template <class Body>
void each_triangle(const tristrip& strip, Body&& body) {
  const std::vector<int32_t>& entries = strip.strip;
  bool turned = false;
  for (size_t i = 0; i + 2 < entries.size(); ++i) {
    if (entries[i] < 0 || entries[i + 1] < 0 || entries[i + 2] < 0) {
      turned = false;
      continue;
    }
    body(i, turned);
    turned = !turned;
  }
}
