// Meshes that show in other views where a view looks: whoever wants one makes a mesh of the type "MRView"
// with the view's name as its id. The renderers reshape it with each frame, and it goes with
// the view.
#pragma once

#include "core/export.h"
#include "core/vectors.h"
#include "platform/ggi.h"

class MirelMesh;
struct view;

// A box or a parallelogram from a corner along its edges. Without a colour the mesh keeps its own.
ZT_API int mesh_SLICE_make(MirelMesh* mesh, const view* where, const vector3* corner, const vector3* edge1,
                           const vector3* edge2, const vector3* edge3, const ggi_color* color);
ZT_API int mesh_FRAME_make(MirelMesh* mesh, const view* where, const vector3* corner, const vector3* edge1,
                           const vector3* edge2, const vector3* edge3, const ggi_color* color);
// The symbol of a camera.
ZT_API int mesh_CAMPLANE_adjust_to_view(MirelMesh* mesh, const view* where);
