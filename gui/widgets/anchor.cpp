#include "gui/widgets/anchor.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "core/global_state.h"
#include "core/main_thread.h"
#include "core/timer.h"
#include "gui/input_events.h"
#include "gui/widgets/tree.h"
#include "volume/extrafield.h"

namespace {

constexpr ggi_color dark_cyan = {0x0000, 0x5050, 0x5050, 0xffff};
constexpr double rest_before_hover = 0.5;
constexpr size_t most_parts = 16;

int64_t pixels(const widget_area& area) { return int64_t{area.width} * area.height; }

void list_focusable(ggi_widget* tree, std::vector<ggi_widget*>* found) {
  if (tree->flags & WIDGET_DISABLED) return;
  if (tree->flags & WIDGET_FOCUSABLE) found->push_back(tree);
  for (ggi_widget* each : tree->children()) list_focusable(each, found);
}

ggi_widget* find_hotkey(ggi_widget* tree, uint32_t symbol) {
  if (tree->flags & WIDGET_DISABLED) return nullptr;
  if (tree->hotkey == symbol) return tree;
  for (ggi_widget* each : tree->children()) {
    if (ggi_widget* const found = find_hotkey(each, symbol)) return found;
  }
  return nullptr;
}

ggi_widget* child_under(const ggi_widget* parent, int x, int y) {
  const auto& list = parent->children();
  for (auto each = list.rbegin(); each != list.rend(); ++each) {
    if ((*each)->flags & WIDGET_MODAL) return (*each)->covers(x, y) ? *each : nullptr;
  }
  for (auto each = list.rbegin(); each != list.rend(); ++each) {
    if ((*each)->covers(x, y)) return *each;
  }
  return nullptr;
}

}  // namespace

widget_anchor::widget_anchor(ggi_visual* visual) : ggi_widget("VisualAnchor"), visual_(visual) {
  int width, height;
  ggiGetMode(visual, &width, &height);
  resize(width, height);
}

widget_anchor::~widget_anchor() {
  if (rest_timer_ >= 0) MRTimerDel(rest_timer_);
}

void widget_anchor::resize(int width, int height) {
  damage_.clear();
  area_ = {0, 0, width, height};
  want_layout();
  damage(area_, false);
}

void widget_anchor::want_layout() {
  if (!std::exchange(must_layout_, true)) wake_event_loop();
}

// ---- The pass ----

void widget_anchor::damage(const widget_area& part, bool of_view) {
  if (painting_) return;
  if (!wants_pass()) wake_event_loop();
  painted_part added = {part & area_, of_view};
  if (added.area.empty()) return;
  // Two that together cover little else become one.
  for (size_t i = 0; i < damage_.size();) {
    const widget_area both = damage_[i].area | added.area;
    if (pixels(both) > pixels(damage_[i].area) + pixels(added.area) && damage_.size() < most_parts) {
      ++i;
      continue;
    }
    added = {both, damage_[i].of_view && added.of_view};
    damage_.erase(damage_.begin() + static_cast<std::ptrdiff_t>(i));
    i = 0;
  }
  damage_.push_back(added);
}

void widget_anchor::arrange() {
  for (ggi_widget* each : children()) {
    const widget_size& optimal = each->wanted().optimal;
    const widget_area& asked = each->wish;
    const auto size = [each](int wanted, int room, int likes, uint32_t both) {
      return wanted > 0 ? wanted : (each->stretch & both) == both ? std::max(room, 0) : likes;
    };
    each->place({asked.x, asked.y,
                 size(asked.width, area().width - asked.x, optimal.width, STRETCH_WEST | STRETCH_EAST),
                 size(asked.height, area().height - asked.y, optimal.height, STRETCH_NORTH | STRETCH_SOUTH)});
  }
}

void widget_anchor::paint(widget_canvas& to) { to.fill(area(), dark_cyan); }

void widget_anchor::paint_tree(ggi_widget* widget, const widget_area& part) {
  const widget_area mine = widget->area_ & part;
  if (mine.empty()) return;
  widget->stamp_ = next_stamp_;
  const std::vector<ggi_widget*>& above = widget->children_;
  const auto hides_all = [&](const ggi_widget* each) {
    return each->opaque() && !(each->flags & WIDGET_HIDDEN) && (each->area_ & mine) == mine;
  };
  size_t first = above.size();
  while (first > 0 && !hides_all(above[first - 1])) --first;
  const bool seen = !(widget->flags & WIDGET_HIDDEN);
  if (first == 0 && seen) {
    widget_canvas to(visual_, widget->palette(), mine);
    widget->paint(to);
  }
  for (size_t i = first ? first - 1 : 0; i < above.size(); ++i) paint_tree(above[i], mine);
  if (seen) {
    widget_canvas to(visual_, widget->palette(), mine);
    widget->paint_over(to);
  }
}

// A text that wraps learns its width in the first round and its height in the second.
void widget_anchor::layout() {
  for (int round = 0; must_layout_ && round < 2; ++round) {
    must_layout_ = false;
    measure_all();
    arrange();
  }
  must_layout_ = false;
}

std::vector<painted_part> widget_anchor::redraw() {
  const bool moved = must_layout_;
  layout();
  std::vector<painted_part> parts;
  parts.swap(damage_);
  if (!parts.empty()) next_stamp_ = eversion_current++;
  painting_ = true;
  for (const painted_part& each : parts) {
    paint_tree(this, each.area);
    ggiFlushRegion(visual_, each.area.x, each.area.y, each.area.width, each.area.height);
  }
  painting_ = false;
  ggiSetGCClipping(visual_, 0, 0, area_.width, area_.height);
  if (moved && !hovered_path_.empty()) find_hovered(true);  // another one may be under the pointer now
  return parts;
}

bool widget_anchor::paint_at_once(ggi_widget* widget) {
  if (painting_ || must_layout_) return false;
  next_stamp_ = eversion_current++;
  painting_ = true;
  const widget_area& part = widget->area();
  paint_tree(this, part);
  ggiFlushRegion(visual_, part.x, part.y, part.width, part.height);
  painting_ = false;
  ggiSetGCClipping(visual_, 0, 0, area_.width, area_.height);
  return true;
}

// ---- Focus ----

void widget_anchor::forget(const ggi_widget* tree) {
  const auto gone = [=](const ggi_widget* each) { return tree->contains(each); };
  for (ggi_widget* each : hovered_path_) {
    if (gone(each)) each->hovered_ = false;
  }
  std::erase_if(hovered_path_, gone);
  if (gone(pressed_)) pressed_ = nullptr;
  if (gone(taker_)) taker_ = nullptr;
  const bool had_focus = !focus_.empty() && gone(focus_.back());
  std::erase_if(focus_, gone);
  if (!had_focus || focus_.empty() || !focus_.back()) return;
  // Back to who had it before.
  focus_.back()->focus_moved(true);
  focus_.back()->changed();
}

void widget_anchor::move_focus(ggi_widget* to) {
  ggi_widget* const from = focus();
  if (from == to) return;
  std::erase(focus_, to);
  focus_.push_back(to);
  const auto tell = [](ggi_widget* whom, bool here) {
    if (!whom) return;
    whom->focus_moved(here);
    whom->changed();
    for (ggi_widget* each = whom->parent(); here && each; each = each->parent())
      each->show_part(whom->area());
    whom->fire(here ? WIDGET_FOCUS_GET : WIDGET_FOCUS_RELEASE);
  };
  tell(from, false);
  tell(to, true);
}

bool widget_anchor::tab(bool backwards) {
  ggi_widget* scope = nullptr;
  for (ggi_widget* each : children()) {
    if (each->flags & WIDGET_MODAL || (!scope && each->contains(focus()))) scope = each;
  }
  if (!scope && !children().empty()) scope = children().back();
  std::vector<ggi_widget*> all;
  if (scope) list_focusable(scope, &all);
  if (all.empty()) return false;
  const size_t here = std::ranges::find(all, focus()) - all.begin();
  const size_t step = backwards ? all.size() - 1 : 1;
  move_focus(here == all.size() ? (backwards ? all.back() : all.front()) : all[(here + step) % all.size()]);
  return true;
}

bool widget_anchor::press_hotkey(const widget_event& what) {
  const auto modal =
      std::ranges::find_if(children(), [](ggi_widget* each) { return each->flags & WIDGET_MODAL; });
  ggi_widget* const scope = modal == children().end() ? this : *modal;
  ggi_widget* const found = what.key() ? find_hotkey(scope, what.key()) : nullptr;
  if (!found) return false;
  if (found->flags & WIDGET_FOCUSABLE) move_focus(found);
  found->hotkey_pressed(what);
  return true;
}

// A press gives the focus to what lies under the pointer and can have it; one outside of the dialog that has
// it takes it away.
void widget_anchor::focus_pressed() {
  for (auto each = hovered_path_.rbegin(); each != hovered_path_.rend(); ++each) {
    if ((*each)->flags & WIDGET_FOCUSABLE && (*each)->enabled()) {
      move_focus(*each);
      return;
    }
  }
  if (focus() && (hovered_path_.empty() || !hovered_path_.front()->contains(focus()))) move_focus(nullptr);
}

// ---- Input ----

bool widget_anchor::ask(ggi_widget* widget, const widget_event& what) {
  if (widget->flags & WIDGET_DISABLED && (what.is_key() || what.is_pointer())) return false;
  if (!widget->event(what)) return false;
  if (!taker_ && contains(widget)) taker_ = widget;  // the deepest comes first
  return true;
}

void widget_anchor::update_pointer(const gii_event& event) {
  widget_pointer& now = pointer_;
  now.dx = now.dy = now.wheel = 0;
  now.modifiers = input_modstate_get();
  switch (event.any.type) {
    case evPtrAbsolute:
      if (now.x >= 0) now.dx = event.pointer.x - now.x;
      if (now.y >= 0) now.dy = event.pointer.y - now.y;
      now.x = event.pointer.x;
      now.y = event.pointer.y;
      now.wheel = event.pointer.wheel;
      return;
    case evPtrRelative:
      now.dx = event.pointer.x;
      now.dy = event.pointer.y;
      now.wheel = event.pointer.wheel;
      return;
    case evPtrButtonPress: {
      const double when = event.any.seconds + 1e-6 * event.any.microseconds;
      const int most_pixels = global_config.doubleclick_pixels;
      const bool again = event.button.button == last_button_ && last_press_ >= 0 && when >= last_press_ &&
                         (when - last_press_) * 1000 <= global_config.doubleclick_ms &&
                         std::abs(now.x - now.pressed_x) <= most_pixels &&
                         std::abs(now.y - now.pressed_y) <= most_pixels;
      now.clicks = again ? std::min(last_clicks_ + 1, 3) : 1;
      last_clicks_ = now.clicks;
      last_press_ = when;
      last_button_ = event.button.button;
      now.pressed_x = now.x;
      now.pressed_y = now.y;
      now.buttons |= 1u << (event.button.button & 31);
      return;
    }
    case evPtrButtonRelease:
      now.buttons &= ~(1u << (event.button.button & 31));
      return;
    default:
      return;
  }
}

void widget_anchor::find_hovered(bool in_window) {
  std::vector<ggi_widget*> path;
  if (in_window) {
    for (ggi_widget* each = this; (each = child_under(each, pointer_.x, pointer_.y));) path.push_back(each);
  }
  const std::vector<ggi_widget*> before = std::exchange(hovered_path_, path);
  const auto tell = [](ggi_widget* whom, bool in) {
    whom->hovered_ = in;
    whom->pointer_moved(in);
    whom->fire(in ? WIDGET_ENTER : WIDGET_LEAVE);
  };
  for (auto each = before.rbegin(); each != before.rend(); ++each) {
    if (std::ranges::find(path, *each) == path.end()) tell(*each, false);
  }
  for (ggi_widget* each : path) {
    if (std::ranges::find(before, each) == before.end()) tell(each, true);
  }
}

// Says once that the pointer rests.
void widget_anchor::start_rest() {
  if (rest_timer_ >= 0 && MRTimerRestart(rest_timer_) == 0) return;
  const auto tell = [](timer_entry* timer, double) {
    auto* const anchor = static_cast<widget_anchor*>(timer->data);
    anchor->rest_timer_ = -1;
    gii_event rests = gii_new_event(evCommand, 0);
    rests.command.code = GII_POINTER_RESTS;
    anchor->process(rests, nullptr);
    return 0;
  };
  rest_timer_ = MRTimerAdd(rest_before_hover, TIMER_ONCE, tell, this);
}

bool widget_anchor::process(const gii_event& event, const std::shared_ptr<auth_session>& session) {
  const widget_hold hold;
  update_pointer(event);
  const widget_event what = {event, pointer_, session};
  ggi_widget* const outer_taker = std::exchange(taker_, nullptr);  // a dialog may run within an event

  if (what.is_pointer()) {
    find_hovered(area().contains(pointer_.x, pointer_.y));
    if (!hovered_path_.empty()) start_rest();
  }
  if (what.is_command(GII_POINTER_LEFT)) find_hovered(false);
  const bool presses = what.pressed() >= 1 && what.pressed() <= 3;
  if (presses) focus_pressed();

  const bool held = pressed_ && (what.moves() || what.released());
  if (!held || !ask(pressed_, what)) this->event(what);

  if (taker_ && !contains(taker_)) taker_ = nullptr;
  if (presses && !pressed_) pressed_ = taker_;
  if (what.released()) {
    if (pointer_.buttons == 0) pressed_ = nullptr;
    pointer_.clicks = 0;
    widget_tree::drop(what, taker_);
  }
  bool taken = taker_;
  taker_ = outer_taker;
  if (!taken && what.is_key()) {
    taken = press_hotkey(what) || (what.key() == GII_TAB && tab(what.shift()));
  }
  return taken;
}
