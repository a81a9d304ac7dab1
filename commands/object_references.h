// Readers that turn the next word of a command into an object of the system: a view, a volume, classes, an
// axis. Those for plain numbers and texts are in core/tokenise.h.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "platform/ggi.h"

struct extrafield;
struct renderer;
struct view;
struct voxelfield;
struct window;

// Objects: "*" is all (null), "." the current one. 0, or 1 when there is none of that name.
ZT_API int parse_getview(char** cursor, view** result);
ZT_API int parse_getwindow(char** cursor, window** result);
// "renderer" in the current view, or "view/renderer". `where` may be null; "*" is then no view.
ZT_API int parse_getrenderer(char** cursor, renderer** result, view** where);
ZT_API int parse_getvolume(char** cursor, voxelfield** result);
// An optional choice, "-V volume" or "-r renderer" for what that one shows; without it the current volume.
ZT_API int parse_getvolopt(char** cursor, voxelfield** result);
// A field by name or path, looked up from the given container (volume/field_access.h).
ZT_API int parse_getfield(char** cursor, int kind, void* container, extrafield** result);
ZT_API int parse_getfield_curvol(char** cursor, extrafield** result);

ZT_API int parse_getvartype(char** cursor, uint32_t* type);  // a var_type by its name
// Channels as hexadecimal numbers: 0, or what parse_gethex returned for the first that is none.
ZT_API int parse_getcolor(char** cursor, ggi_color* color);
ZT_API int parse_getcolor_a(char** cursor, ggi_color* color);

// Half-axes such as "x+yz-": bits +x, -x, +y, -y, +z, -z; an axis without a sign gives both. Constraint 1
// allows one half-axis, 2 one axis. Then single axes: x, y, z are 0 to 2; t, s, u and digits go on to 9. "g"
// marks world axes: each stands for the axis of the current volume next to it. 0 or 1.
ZT_API int parse_getaxisset(char** cursor, uint32_t* bits, uint32_t constraints);
ZT_API int parse_getaxis(char** cursor, int* axis);
ZT_API int parse_getaxis2(char** cursor, int* axis);
