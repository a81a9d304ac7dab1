// The frame: which renderer instances draw, how their layers are merged, and what lies behind a pixel.
#pragma once

#include "core/export.h"
#include "view/render_buffer.h"
#include "view/view.h"

// One frame, on the main thread. Handlers and commands that it runs may ask for another one; it runs none.
ZT_API void view_render();
// Has a frame something to draw? False as soon as one has run, but for what handlers changed again.
ZT_API int view_render_wanted();
ZT_API int view_render_all();
ZT_API void view_render_view(view* where);
// After previews: the next frame draws what still owes its full quality, or the best.
ZT_API int view_mark_delayed_for_full_render(int best);

// Where turns of the view have their centre, by its turn mode.
ZT_API void update_turnpoint(view* where);

// The voxels of a layer: of the n-th, or the one that shows the volume object.
ZT_API rendervoxfield* find_rvox_base_by_number(view* where, int n);
ZT_API rendervoxfield* find_rvox_base_by_vobject(view* where, const void* vobject);

ZT_API void view_merge_renderers(view* where);
// What the widgets over a view do before and after its picture is merged. Only before that scripts may run;
// they find the view that view_bind_render_context told, in what view_expand_text looks up.
extern void (*view_prepare_widgets)(view* where);
extern void (*view_draw_widgets)(view* where);
extern void (*view_bind_render_context)(const view* where);
extern uint32_t (*view_expand_text)(const char* text, char* buffer, int size);
// Writes a text into the merged picture of a view.
extern int (*view_draw_caption)(view* where, const char* text);
// The voxel behind a pixel that lies at that depth, and the volume object that it belongs to.
ZT_API const rvox* find_rvox(view* where, int x, int y, int depth, void** vobject);
// What the view itself shows there; null outside.
ZT_API rpix* view_getrenderpix(view* where, int x, int y);
ZT_API rvox* view_getrendervox(view* where, int x, int y);

// Improvements of a drawn picture, in place. A pass returns 0, or 1 when it could do nothing.
enum post_flags : uint32_t { POST_MEDIAN = 0x1, POST_ALIAS = 0x2 };
using post_pass = int (*)(view*, renderer*, rasterbuf*, rendervoxfield*);
ZT_API void postprocess_generic_view(view* where);
ZT_API void postprocess_generic_renderer(view* where, renderer* instance);
ZT_API int postprocess_lr_field(view* where, renderer* instance, post_pass pass);
ZT_API int postprocess_lr_view(view* where, post_pass pass);
ZT_API int postprocess_median(view* where, renderer* instance, rasterbuf* pixels, rendervoxfield* hits);
ZT_API int postprocess_alias(view* where, renderer* instance, rasterbuf* pixels, rendervoxfield* hits);
ZT_API int postprocess_zsh(view* where, renderer* instance, rasterbuf* pixels, rendervoxfield* hits);
ZT_API int postprocess_zsh_simple(view* where, renderer* instance, rasterbuf* pixels, rendervoxfield* hits);
ZT_API int postprocess_2col(view* where, renderer* instance, rasterbuf* pixels, rendervoxfield* hits);
