// Offers keys, the mouse and input devices to what is bound to them, and shows scripts what is under the
// pointer. On the main thread, under the command lock.
//
// The lists of a view are asked first, then those of its window, of the renderer types that it shows and the
// program's: the first level where somebody takes the event ends the offer. `session` is that of the user who
// made the event.
#pragma once

#include "language/bindings.h"
#include "platform/gii.h"

struct view;

ZT_API int keys_do_action(resourcelist* list, const gii_key_event* event, input_point pointer,
                          const std::shared_ptr<auth_session>& session);
ZT_API int keys_do_actions(view* where, const gii_key_event* event, input_point pointer,
                           const std::shared_ptr<auth_session>& session);
ZT_API int mouse_do_action(resourcelist* list, const mouse_event* event, cmd_context* context);
ZT_API int mouse_do_actions(view* where, const mouse_event* event, cmd_context* context);
ZT_API int inputs_do_action(resourcelist* list, const gii_event* event,
                            const std::shared_ptr<auth_session>& session);
ZT_API int inputs_do_actions(view* where, const gii_event* event,
                             const std::shared_ptr<auth_session>& session);

// The bit of a button of the window system: 1, 2, 4, 8 and 16 for 1 to 5, else 0.
ZT_API uint32_t mouse_translate_button_number(uint32_t button);

// Between positions in a view and in its window; (-1, -1) without a window.
ZT_API void mouse_mkwincoord(const view* where, const input_point* in_view, input_point* in_window);
ZT_API void mouse_mkviewcoord(const view* where, const input_point* in_window, input_point* in_view);

// Fills $root.global.pointer for a pixel of the current view. 0 when a voxel lies behind it, else 1.
ZT_API int mouse_save_to_globvars(int x, int y);
ZT_API int mouse_save_mouse_to_globvars(const mouse_event* event);

// How far a marker in the picture is from the pointer, for those who pick the nearest one. Markers more than
// 10 pixels away come far behind.
struct screen_marker {
  int32_t x, y;
  int32_t depth;  // 24.8 fixed point; marker_hidden: not in the picture
};
constexpr int32_t marker_hidden = INT32_MIN + 1;
ZT_API int mouse_get_markerdistance(const screen_marker* marker);
