// The fixed part of the variable tree: $root with the functions, the global state, the configuration and the
// arrays of volumes, renderers and views; and the render context, in which captions and the like are
// expanded.
#pragma once

#include <cstdint>

#include "core/export.h"

struct var_scope;
struct varentry;
struct view;

// Builds the tree, then the render context, whose link "renderer" it returns, or null without memory.
ZT_API varentry* view_vars_init();
ZT_API void view_vars_exit();

// Points "view", "renderer" and "vol" of the render context at what the view shows, or at nothing.
ZT_API void view_vars_set_rendercontext(const view* where);
// Copies the text with its "${...}" replaced; returns a checksum of the result, to see whether it changed.
ZT_API uint32_t view_vars_expand_in_rendercontext(const char* text, char* buffer, int size);
