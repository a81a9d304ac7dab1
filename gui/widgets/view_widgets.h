// Widgets that show views.
#pragma once

#include "core/export.h"

class ggi_widget;
struct view;

// A view is shown by one widget: the last that was made for it.
ZT_API ggi_widget* ggiWidgetCreateViewWidget(view* shown);

// The view over which a widget lies, or null.
view* view_behind(const ggi_widget* widget);

// Takes over what the last frame changed; before the pass of the windows.
void view_widgets_take_pictures();
