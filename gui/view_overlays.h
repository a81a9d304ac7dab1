// What the renderers have drawn over the finished picture of a view: what it is doing, texts with live values
// and which way is up.
//
// Three-dimensional renderers draw it all, slices only some of it. The view's flag "NoHUD" leaves the texts
// out, "ReallyNoHUD" the cube, too.
#pragma once

#include "core/export.h"

class MirelMesh;
struct view;

ZT_API void view_draw_infodata(view* where);         // all of the following but the cube
ZT_API void view_draw_infodata_basics(view* where);  // the frame's colour: current, rendered or not
ZT_API void view_draw_record(view* where);
ZT_API void view_draw_configured(view* where);  // the ten lines of text
ZT_API void view_draw_infodata_mousemodes(view* where, int x, int y);
// All objects of the scene, hidden where the picture lies in front of them, as the view's `markervf` allows.
ZT_API void view_draw_overlays(view* where);
ZT_API void view_draw_meshes(view* where, MirelMesh* only = nullptr);
// A small cube in the lower left corner. Each face has a colour and a letter-like mark of its own.
ZT_API void view_draw_box(view* where);
