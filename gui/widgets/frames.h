// Containers with a will of their own, and widgets that are drawn from pictures with stretched parts.
//
// Those that take a child accept null and can be given one later.
#pragma once

#include "gui/widgets/widget.h"

// ---- Containers of one child ----

// Keeps it at its minimum along the directions of the container's own stretch flags.
ZT_API ggi_widget* ggiWidgetCreateMRConstrainer();
// Puts it at a part of the container, whose edges are 0 and 1.
ZT_API ggi_widget* ggiWidgetCreateMRProPos(double left, double top, double right, double bottom);
// A note that any key or press ends, and time: the deadline in seconds since 1970. Then it is activated.
ZT_API ggi_widget* ggiWidgetCreateCToolTip(ggi_widget* child, int deadline);
// Shows it or not, as its value says; the room that it takes grows and shrinks by `step` 50 times a second.
enum section_options : uint32_t { SECTION_GROWS_WIDE = 0x1, SECTION_GROWS_HIGH = 0x2 };
ZT_API ggi_widget* ggiWidgetCreateContainerOptSection(int open, uint32_t options, double step,
                                                      ggi_widget* child);

// ---- From pictures ----

// A frame from a PNG or PPM picture, multiplied by the color. Its corners keep their size: a third of the
// picture each, or what a text in the PNG says: "left top right bottom". Null when it cannot be read.
ZT_API ggi_widget* ggiWidgetCreateMRFancyBorder(const char* path, const ggi_color* color);
// A handle that moves along a path in a track; Enter activates. The text of the track: the parts that keep
// their size, then the path's start and end, eight numbers; that of the handle: the place that lies on the
// path.
ZT_API ggi_widget* ggiWidgetCreateMRFancySlider(const char* track, const ggi_color* track_color,
                                                const char* handle, const ggi_color* handle_color,
                                                double minimum, double maximum);
ZT_API ggi_widget* ggiWidgetCreateMRFancyISlider(const char* track, const ggi_color* track_color,
                                                 const char* handle, const ggi_color* handle_color,
                                                 int minimum, int maximum);
