// Widgets that follow time, variables and the progress of long operations.
#pragma once

#include "gui/widgets/widget.h"

struct ggi_colorframe;

// Invisible. The first is activated when the event of that timer comes (TIMER_EVENT posts them); the second
// when scripts give it a value other than 0, and again once it was 0 in between, which it sets itself to
// `rearm`.
ZT_API ggi_widget* ggiWidgetCreateTimerWidget(int timer);
ZT_API ggi_widget* ggiWidgetCreateTriggerWidget(int rearm);

// Progress with its title: that of the running command for the tag "", else that of whatever has the tag.
ZT_API ggi_widget* ggiWidgetCreateWaitbarWidget(const char* tag, int width, int height);
// Steps through the frames of a picture while there is progress. Takes the picture over.
ZT_API ggi_widget* ggiWidgetCreateWaitimageWidget(const char* tag, ggi_colorframe* picture, int frame_width,
                                                  int frame_height);
// From a PNG or PPM file. A text in the PNG tells the frame's size, such as "16 16"; without one it holds 2
// x 2. Null when it cannot be read.
ZT_API ggi_widget* ggiWidgetCreateMRWaitimage(const char* tag, const char* path);

// A level from 0 to 100, green to red, which window_update_vumeters() sets by this name, or without one by
// the widget's.
ZT_API ggi_widget* ggiWidgetCreateVUMeterWidget(const char* name, int width, int height);
