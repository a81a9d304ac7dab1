// NURBS objects: rational B-spline curves, surfaces and solids over a grid of weighted control points.
//
// A parameter of each dimension runs from 0 to 1. A control point may be joined to another one: it then uses
// that point's place, so that both move together. Evaluation changes nothing, so any number of threads may
// evaluate one object.
#pragma once

#include <array>
#include <vector>

#include "core/export.h"
#include "core/vectors.h"
#include "platform/ggi.h"

enum nurb_flags : uint32_t {
  NURB_EDGE_LINES = 0x1,  // along the edges of the parameter box
  NURB_FACE_LINES = 0x2,  // on its faces
  NURB_INNER_LINES = 0x4,
  NURB_FRONT_LINES = 0x8,  // the parts in front of the picture
  NURB_BACK_LINES = 0x10,  // and behind it
  NURB_LABEL = 0x40,
  NURB_HANDLES = 0x80,
  NURB_FRONT_SHEETS = 0x100,
  NURB_BACK_SHEETS = 0x200,
  NURB_SHADE = 0x400,
  NURB_OUTER_SHEETS = 0x800,  // the first and the last of each family
  NURB_INNER_SHEETS = 0x1000,
  NURB_ARROWS = 0x2000,  // tangents of curves, normals of surfaces
};

struct spline;

struct control_point {
  vector3 weighted;  // the place times the weight
  double weight;

  vector3 place() const { return weight != 0 ? 1 / weight * weighted : weighted; }
};

using parameters = std::array<double, 3>;

struct nurb {
  nurb* next = nullptr;
  ggi_color color = {0xffff, 0xffff, 0xffff, 0xffff};
  char label[32] = "", id[32] = "";
  int32_t visflags = 0xdf;
  int dims = 1;
  std::vector<double> knots[3];
  int cpnum[3] = {1, 1, 1};
  std::vector<control_point> cp;  // the first dimension runs fastest
  std::vector<int> cpref;         // whose place each control point uses
  int32_t grid[3] = {1, 1, 1};    // samples for drawing and marking

  int order(int dimension) const { return static_cast<int>(knots[dimension].size()) - cpnum[dimension]; }
  int index(int i, int j, int k) const { return (k * cpnum[1] + j) * cpnum[0] + i; }
};

// A grid of control points over 0 to 100 along each dimension. Null for more than three dimensions, and when
// a dimension has fewer control points than its order, or none.
ZT_API nurb* nurb_alloc(int dims, const int* knotlen, const int* cpnum);
ZT_API nurb* nurb_clone(const nurb& source);     // without the joins, the id and a place in the list
ZT_API_CLASS nurb nurb_of(const spline& patch);  // the same surface, with the same samples

// The list, newest first. It does not own its objects.
ZT_API nurb* nurbroot;
ZT_API int nurb_add(nurb* object);  // 1 when it or its id is listed
ZT_API int nurb_del(nurb* object);  // takes it out of the list; 1 when it is not there
ZT_API int nurb_check_exists(const nurb* object);
ZT_API nurb* nurb_get_bynumber(int n);
ZT_API nurb* nurb_get_byid(const char* id);
ZT_API nurb* nurb_get_bylabel(const char* label);

// Even knots: with the ends of the object at the outer control points, or without.
ZT_API void nurb_setknotvec_normal(nurb* object, int dimension);
ZT_API void nurb_setknotvec_periodic(nurb* object, int dimension);

// Outside the knots every place is the origin.
ZT_API control_point nurb_get_point_w(const nurb& object, const parameters& at);
ZT_API vector3 nurb_get_point(const nurb& object, const parameters& at);
struct nurb_frame {
  vector3 point;
  vector3 along[3];  // the derivatives by the three parameters
};
ZT_API nurb_frame nurb_get_point_derivatives(const nurb& object, const parameters& at);
// The same for all combinations of the parameters; the first dimension runs fastest.
using parameter_grid = std::array<std::vector<double>, 3>;
std::vector<vector3> nurb_get_points(const nurb& object, const parameter_grid& at);
std::vector<nurb_frame> nurb_get_frames(const nurb& object, const parameter_grid& at);
// Where users take hold of a control point: on the object, beside the point. 1 for a wrong index.
ZT_API int nurb_get_handle_point(const nurb& object, int index, vector3* result);
ZT_API vector3 nurb_estimate_center(const nurb& object);

// The samples along a dimension. The last one lies just below 1.
std::vector<double> nurb_samples(const nurb& object, int dimension);
// Drawing goes through all samples and control points with each picture. Are they so few that nobody waits?
ZT_API bool nurb_can_be_drawn(const nurb& object);

// ---- Changes ----

// Adds a row of control points without changing the shape. -1 when the value lies outside the knots, or more
// often on one than the order allows.
ZT_API int nurb_insert_knot(nurb* object, int dimension, double value);
ZT_API void nurb_move(nurb* object, int index, const vector3& way);  // one control point; outside: all
ZT_API void nurb_transform(nurb* object, const affine_map& map);
ZT_API void nurb_unjoin_all(nurb* object);
// Brings control points between others evenly onto straight lines: on the edges (1) of the grid, on its faces
// (2) and inside (4).
ZT_API void nurb_trapez(nurb* object, uint32_t where);
