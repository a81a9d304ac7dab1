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

// The scope behind $root.context. Setting returns 1 when there is no such variable.
ZT_API var_scope* context_link_get();
ZT_API int context_link_set(var_scope* scope);

// The name of the user whose command runs. The caller keeps the text alive; null or "" means the global user.
ZT_API const char* const* activeuser;
ZT_API int activeuser_set(const char* name);
