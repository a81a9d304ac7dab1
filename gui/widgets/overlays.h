// Widgets that lie over a view and are part of its picture: below a WIDGET_VIEW, at any depth.
//
// Their flag WIDGET_HIDDEN leaves them out of the window, where the view's picture shows them already.
#pragma once

#include <initializer_list>

#include "gui/font.h"
#include "gui/widgets/widget.h"
#include "view/render_buffer.h"

struct ggi_colorframe;
struct view;

// All children on one rectangle, the last on top.
ZT_API ggi_widget* ggiWidgetCreateOverlayWidget(std::initializer_list<ggi_widget*> children);

enum overlay_options : uint32_t {
  OVL_PASSIVE = 0x1,            // only shows that the pointer is there
  OVL_ACTIVATE_ON_PRESS = 0x2,  // and on any release inside
  OVL_DRAG = 0x4,
  OVL_HOVER = 0x10,
  OVL_TOGGLE = 0x20,  // the value is 0 or 1
  OVL_GRID = 0x40,    // the value is the cell that is shown; using it steps on
  OVL_FRONT = 0x80,   // hides objects of the scene that are drawn later
};

// Pictures for when nothing happens, when the pointer is there, and when it is disabled; the last two may be
// null. They are taken over. With columns and rows they hold cells, of which the value chooses one.
ZT_API ggi_widget* ggiWidgetCreateOvlImageGridWidgetFromColorFrames(uint32_t options, ggi_colorframe* normal,
                                                                    ggi_colorframe* hovered,
                                                                    ggi_colorframe* disabled, int columns,
                                                                    int rows, double scale);
// From PNG, PPM or JPEG files, null for none.
ZT_API ggi_widget* ggiWidgetCreateOvlImageGridWidget(uint32_t options, const char* normal,
                                                     const char* hovered, const char* disabled, int columns,
                                                     int rows, double scale);
// From a text, in colors for the same three states. A first byte 0x10 to 0x12 chooses the state for good.
// With `expands` the text is looked up anew, in the view's surroundings, for each picture.
ZT_API ggi_widget* ggiWidgetCreateOvlImageWidgetFromText(uint32_t options, const char* text,
                                                         const font* which, const text_colors (&colors)[3],
                                                         double scale, int expands);

enum window_level_options : uint32_t {
  WL_MINMAX = 0x1,  // shows and changes the bounds instead of width and level
  WL_INVERT = 0x2,  // the lower one may be above the other; a double click on a label exchanges them
  WL_FLIP_X = 0x10,
  WL_FLIP_Y = 0x20,
  WL_HOVER = 0x10000,
};
// A grey window, changed by dragging, the arrows and the wheel: its variable has the members low and high.
ZT_API ggi_widget* ggiWidgetCreateOvlWLWidget(uint32_t options, double minimum, double maximum);

// What both kinds share.
class overlay : public ggi_widget {
 public:
  explicit overlay(const char* type_name) : ggi_widget(type_name) { flags |= WIDGET_FOCUSABLE; }
  bool control(std::string_view message, void* record) override;
  void arrange() override { ask_merge(); }
  void pointer_moved(bool) override { ask_merge(); }
  void focus_moved(bool) override { ask_merge(); }
  void assigned() override { ask_merge(); }

 protected:
  virtual void prepare() {}  // before the picture is merged; scripts may run
  virtual void draw(view& where, const picture<rpix>& to, int x, int y) = 0;  // into its picture
  void ask_merge();
};
