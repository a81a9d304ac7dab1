// What a program asks of the window manager: for visuals that are windows, and remembered by those that are
// only in memory.
#pragma once

#include "core/export.h"
#include "platform/ggi.h"

ZT_API void ggiWmhSetTitle(ggi_visual* visual, const char* title);
ZT_API void ggiWmhMove(ggi_visual* visual, int x, int y);
ZT_API void ggiWmhGetPos(const ggi_visual* visual, int* x, int* y);

enum ggi_zorder { GGI_WMH_TOP = 0, GGI_WMH_BOTTOM = 3 };
ZT_API void ggiWmhZOrder(ggi_visual* visual, ggi_zorder order);
ZT_API void ggiWmhIconify(ggi_visual* visual, int iconify);  // 0 restores
ZT_API void ggiWmhMaximize(ggi_visual* visual);

// Latin-1 texts that programs exchange. Without a screen they are this program's own.
enum ggi_clipboard { GGI_WMH_CLIPBOARD, GGI_WMH_SELECTION };
ZT_API void ggiWmhClipboardAdd(ggi_visual* visual, ggi_clipboard which, const char* text);
// Cut to the buffer and terminated. The length, -1 when there is no text.
ZT_API int ggiWmhClipboardGet(const ggi_visual* visual, ggi_clipboard which, char* buffer, int size);
