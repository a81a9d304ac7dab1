// Widgets: what windows are made of.
//
// A window holds a tree of widgets below its anchor. Widgets are made, changed and ended under the command
// lock, by any thread; the main thread measures, places and paints them in one pass per frame, and only what
// changed. How to write a new type:
//
//   // Shows a level that scripts set ($root.widget.dose.value = 40) and users click at.
//   class dose_bar : public ggi_widget {
//    public:
//     dose_bar() : ggi_widget("DoseBar") {}
//
//     widget_sizes measure() override { return {{5, 5}, {100, 12}}; }
//
//     void paint(widget_canvas& to) override {
//       const widget_area all = inside();
//       to.fill(all, PAL_EMPTY);
//       to.fill({all.x, all.y, all.width * std::clamp(level_, 0, 100) / 100, all.height}, PAL_DONE);
//     }
//
//     bool event(const widget_event& what) override {
//       if (what.pressed() != 1 || inside().empty()) return false;
//       level_ = (what.pointer.x - inside().x) * 100 / inside().width;
//       changed();                         // is painted anew
//       fire(WIDGET_STATECHANGE, &what);   // tells whoever made it
//       return true;
//     }
//
//     void publish(var_scope* scope) override {
//       const var_field fields[] = {{"value", level_, on_assignment()}};
//       publish_fields(scope, fields);
//     }
//
//    private:
//     int32_t level_ = 0;
//   };
//
//   ggi_widget* ggiWidgetCreateDoseBar() { return new dose_bar; }
//
// A container overrides most_children(), measure() from its children's wanted() and arrange(), which calls
// place() for each; its children are painted and get their events by themselves. containers.cpp has examples.
//
// Rules:
// - Nothing here runs a script: what fire() reports is worked off when no widget is at work. So callbacks may
//   do anything, open a dialog or end the widget itself.
// - measure(), arrange() and paint() change no other widget. A text whose height depends on its width calls
//   ask_layout() from arrange(), and is measured a second time, never a third.
// - A widget ends by ggiWidgetDestroy, never by delete.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/export.h"
#include "gui/widgets/geometry.h"
#include "gui/widgets/palette.h"
#include "gui/widgets/widget_canvas.h"
#include "language/var_fields.h"
#include "platform/gii.h"

struct auth_session;
class ggi_widget;
class widget_anchor;

enum widget_flags : uint32_t {
  WIDGET_FOCUSABLE = 0x2,
  WIDGET_SELECTED = 0x10,  // drawn highlighted
  WIDGET_SELECTABLE = 0x20,
  WIDGET_DISABLED = 0x100,     // with all below it: takes neither keys nor pointer
  WIDGET_MODAL = 0x200,        // takes all keys and pointer events of its parent
  WIDGET_HIDDEN = 0x10000000,  // not painted, but has its place and its events
};

enum widget_stretch : uint32_t {  // the sides to which it sticks in a larger cell; opposite ones stretch it
  STRETCH_NORTH = 0x1,
  STRETCH_WEST = 0x2,
  STRETCH_SOUTH = 0x4,
  STRETCH_EAST = 0x8,
  STRETCH_ALL = 0xf,
};

enum widget_cbtype : uint32_t {  // why a callback runs
  WIDGET_ENTER = 0x1,
  WIDGET_LEAVE = 0x2,
  WIDGET_FOCUS_GET = 0x4,
  WIDGET_FOCUS_RELEASE = 0x8,
  WIDGET_STATECHANGE = 0x10,
  WIDGET_ACTIVATE = 0x20,
  WIDGET_SELECT = 0x40,
  WIDGET_DESELECT = 0x80,
  WIDGET_DESTROY = 0x100,  // at once, without event; the widget is about to end
  WIDGET_DRAG_START = 0x200,
  WIDGET_DRAG_ENTER = 0x400,
  WIDGET_DRAG_DROP = 0x800,
  WIDGET_DRAG_CANCEL = 0x1000,
  WIDGET_HOVER_START = 0x2000,
  WIDGET_HOVER_END = 0x4000,
};
ZT_API const char* widgetCbtypeToString(uint32_t reason);  // null for what is not exactly one of them

// The pointer of a window, as of the event that comes with it.
struct widget_pointer {
  int x = -1, y = -1;      // in the window
  int dx = 0, dy = 0;      // since the event before
  int wheel = 0;           // below 0 does what the Down key does
  uint32_t buttons = 0;    // that are held: bit n for button n
  uint32_t modifiers = 0;  // as getggimodmask() has them
  int clicks = 0;          // 1 to 3 from a press to its release, else 0
  int pressed_x = -1, pressed_y = -1;
};

struct widget_event {
  gii_event event = {};
  widget_pointer pointer = {};
  std::shared_ptr<auth_session> session;  // of the user who made it

  gii_event_type type() const { return event.any.type; }
  uint32_t key() const {  // the symbol of a key that went down or repeats, else 0
    return type() == evKeyPress || type() == evKeyRepeat ? event.key.symbol : 0;
  }
  uint32_t pressed() const { return type() == evPtrButtonPress ? event.button.button : 0; }
  uint32_t released() const { return type() == evPtrButtonRelease ? event.button.button : 0; }
  bool moves() const { return type() == evPtrAbsolute || type() == evPtrRelative; }
  bool is_key() const { return type() >= evKeyPress && type() <= evKeyRepeat; }
  bool is_pointer() const { return type() >= evPtrRelative && type() <= evPtrButtonRelease; }
  bool is_command(uint32_t code) const { return type() == evCommand && event.command.code == code; }
  bool shift() const { return (pointer.modifiers & 0x10001) != 0; }
  bool control() const { return (pointer.modifiers & 0x20002) != 0; }
};

using widget_callback =
    std::function<void(ggi_widget& widget, widget_cbtype reason, const widget_event* event)>;

class ZT_API_CLASS ggi_widget {
 public:
  explicit ggi_widget(const char* type_name) : type(type_name) {}
  ggi_widget(const ggi_widget&) = delete;
  ggi_widget& operator=(const ggi_widget&) = delete;

  // ---- What a type overrides ----
  virtual int most_children() const { return 0; }
  virtual widget_sizes measure() { return {}; }  // without padding; the children are measured already
  virtual void arrange() {}                      // inside() is new
  virtual void paint(widget_canvas& to) {}       // below its children
  virtual void paint_over(widget_canvas& to) {}  // above them
  // True when it is taken. A container offers it to its children.
  virtual bool event(const widget_event& what) { return offer_to_children(what); }
  // Messages of control.h. True when it was for this widget.
  virtual bool control(std::string_view message, void* record) { return false; }
  virtual void pointer_moved(bool in) {}                    // it came in or left; hovered() tells, too
  virtual void focus_moved(bool here) {}                    // focused() tells, too
  virtual void hotkey_pressed(const widget_event& what) {}  // after it got the focus, if it can have it
  virtual ggi_widget* focus_target() { return nullptr; }    // gets the focus instead of the first below it
  virtual void publish(var_scope* scope) {}                 // adds `value`
  virtual void assigned() { ask_layout(); }                 // a script changed the value
  virtual bool covers(int x, int y) const {
    return area_.contains(x, y);
  }                                                      // is a pointer there on the widget?
  virtual void show_part(const widget_area& part) {}     // of something below it: scrolls there
  virtual bool opaque() const { return false; }          // paints every pixel of its area
  virtual bool layered() const { return false; }         // only the topmost child under the pointer is asked
  virtual bool shows_progress() const { return false; }  // is painted while a command runs, too
  virtual widget_anchor* as_anchor() { return nullptr; }

  // ---- What whoever makes it may set before it is shown; ask_layout() afterwards ----
  const char* const type;
  std::string name;
  widget_padding padding;
  uint32_t stretch = 0;  // of widget_stretch
  uint32_t flags = 0;    // of widget_flags
  widget_size at_least;  // minimum and optimal size are not below it
  widget_area wish;  // its place in an anchor; without a size the optimal one, or to the edge if it stretches
  uint32_t hotkey = 0;                     // symbol
  const widget_palette* colors = nullptr;  // of it and all below; null: as its parent
  widget_callback callback;

  // ---- What a type asks ----
  ggi_widget* parent() const { return parent_; }
  const std::vector<ggi_widget*>& children() const { return children_; }
  ggi_widget* child() const { return children_.empty() ? nullptr : children_.front(); }
  widget_anchor* anchor() const;  // null while it is in no window
  ggi_visual* visual() const;     // null as well; for the clipboards
  const widget_palette& palette() const;
  const widget_sizes& wanted() const { return wanted_; }  // with padding
  const widget_area& area() const { return area_; }
  widget_area inside() const {
    return area_.shrunk(padding.left, padding.top, padding.right, padding.bottom);
  }
  bool focused() const;
  bool has_focus_inside() const;  // or on itself
  bool hovered() const { return hovered_; }
  bool enabled() const;                             // with all above it
  bool contains(const ggi_widget* other) const;     // or is it
  varentry* variable() const { return variable_; }  // $root.widget.<name>, or null
  uint32_t stamp() const { return stamp_; }         // of its last painting

  // ---- What a type does ----
  void changed() { changed(area_); }      // is painted in the next frame
  void changed(const widget_area& part);  // that part
  void ask_layout();                      // its size may have changed: all is measured and placed
  void fire(widget_cbtype reason, const widget_event* event = nullptr);  // runs the callback, later
  void later(std::function<void()> action);     // when no widget is at work, unless it has ended by then
  void place(const widget_area& where);         // for arrange() of its parent
  void place_in_cell(const widget_area& cell);  // by its stretch flags
  bool offer_to_children(const widget_event& what);
  void set_flag(uint32_t flag, bool on);
  var_hooks on_assignment();  // for the fields that publish() adds

 protected:
  virtual ~ggi_widget();

 private:
  friend class widget_anchor;
  friend class widget_tree;

  void measure_all();

  ggi_widget* parent_ = nullptr;
  std::vector<ggi_widget*> children_;  // the last one on top
  widget_sizes wanted_;
  widget_area area_;
  bool hovered_ = false;
  uint32_t stamp_ = 0;
  varentry* variable_ = nullptr;
};

// ---- Trees ----

// The parent owns the child from now on. Position -1 appends. 1 when it takes no more.
ZT_API int ggiWidgetLinkChild(ggi_widget* parent, int position, ggi_widget* child);
ZT_API int ggiWidgetUnlinkChild(ggi_widget* child);         // the caller owns it again; 1 without a parent
ZT_API int ggiWidgetRestack(ggi_widget* child, int depth);  // among its parent's; 0 is on top
ZT_API void ggiWidgetDestroy(ggi_widget* widget);           // with all below; null is fine
ZT_API ggi_widget* ggiWidgetFindByName(ggi_widget* tree, const char* name);

enum widget_control_mode { CONTROL_SELF = 0, CONTROL_TREE = 1, CONTROL_FIRST = 2 };
// How many took it.
ZT_API int ggiWidgetSendControl(ggi_widget* widget, widget_control_mode mode, const char* name, void* record);

ZT_API void ggiWidgetFocus(ggi_widget* widget);
ZT_API void ggiWidgetUnfocus(ggi_widget* widget);  // when it or something below has the focus
ZT_API void ggiWidgetSetFlag(ggi_widget* widget, uint32_t flag, int on);

// Drag and drop: from a press until the release. The widget below the pointer then gets the release.
ZT_API void ggiWidgetStartDragging(ggi_widget* widget, const widget_event* event);
ZT_API ggi_widget* ggiWidgetGetDragged();

// Makes the variable $root.widget.<name>, with the value and the methods of widgets. It ends with the widget.
ZT_API varentry* ggiWidgetPublish(ggi_widget* widget, const char* name);
ZT_API var_scope* widget_methods;  // that such variables get

// Runs the callbacks that wait; how many.
int widgets_run_callbacks();
bool widgets_callbacks_wait();

// Keeps widgets that end in memory as long as it lives: for whoever calls scripts from event().
class ZT_API_CLASS widget_hold {
 public:
  widget_hold();
  ~widget_hold();
  widget_hold(const widget_hold&) = delete;
  widget_hold& operator=(const widget_hold&) = delete;
};
