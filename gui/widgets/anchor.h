// The root of a window's widgets: it places its children where they wish to be, runs the pass that measures,
// places and paints, and brings input to whom it concerns.
//
// Painting follows damage. What changed, moved, came or went leaves its rectangle; then all that touches it
// is painted, back to front, cut to it, and shown at once. So a dialog lies steadily over a moving view.
//
// Its callback is activated when the user closes the window; without one the window's handlers decide.
#pragma once

#include <memory>
#include <vector>

#include "gui/widgets/widget.h"

struct painted_part {
  widget_area area;
  bool of_view;  // nothing but views changed there
};

class ZT_API_CLASS widget_anchor : public ggi_widget {
 public:
  explicit widget_anchor(ggi_visual* visual);

  ggi_visual* visual() const { return visual_; }  // of the window
  void resize(int width, int height);             // with the window

  bool wants_pass() const { return must_layout_ || !damage_.empty(); }
  void damage(const widget_area& part, bool of_view);  // is painted in the next pass
  void layout();  // measures and places all; part of the pass, unless somebody has to know the sizes before
  // One pass: which parts were painted anew. Runs no script.
  std::vector<painted_part> redraw();
  // Paints one widget for while a command runs. Nothing is measured or placed: false when that is due first.
  bool paint_at_once(ggi_widget* widget);

  bool process(const gii_event& event,
               const std::shared_ptr<auth_session>& session);  // true when a widget took it
  const widget_pointer& pointer() const { return pointer_; }

  ggi_widget* focus() const { return focus_.empty() ? nullptr : focus_.back(); }
  void move_focus(ggi_widget* to);  // null: nobody has it
  bool tab(bool backwards);         // to the next one that can have it in the same dialog

  int most_children() const override { return INT32_MAX; }
  void arrange() override;
  void paint(widget_canvas& to) override;
  bool layered() const override { return true; }
  widget_anchor* as_anchor() override { return this; }

 private:
  friend class ggi_widget;
  friend class widget_tree;
  ~widget_anchor() override;

  void want_layout();
  void paint_tree(ggi_widget* widget, const widget_area& part);
  void forget(const ggi_widget* tree);  // which leaves the window
  void update_pointer(const gii_event& event);
  void find_hovered(bool in_window);
  void focus_pressed();
  bool press_hotkey(const widget_event& what);
  bool ask(ggi_widget* widget, const widget_event& what);
  void start_rest();

  ggi_visual* visual_;
  bool must_layout_ = false;
  bool painting_ = false;
  std::vector<painted_part> damage_;
  uint32_t next_stamp_ = 0;
  widget_pointer pointer_;
  double last_press_ = -1;
  int last_clicks_ = 0;
  uint32_t last_button_ = 0;
  std::vector<ggi_widget*> hovered_path_;  // from the top level down to the deepest
  std::vector<ggi_widget*> focus_;         // who had it; the last has it now
  ggi_widget* pressed_ = nullptr;          // took the press, and is asked first until the release
  ggi_widget* taker_ = nullptr;            // of the event that is under way
  int rest_timer_ = -1;
};
