#include "gui/widgets/widget.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <deque>
#include <iterator>
#include <optional>
#include <utility>

#include "core/main_thread.h"
#include "core/paths.h"
#include "gui/widgets/anchor.h"
#include "gui/widgets/tree.h"
#include "language/command.h"
#include "language/input_vars.h"

struct posted_callback {
  ggi_widget* widget;
  widget_cbtype reason;
  std::optional<widget_event> event;
  std::function<void()> action;  // instead of the callback
};

namespace {

std::deque<posted_callback> posted;
std::vector<ggi_widget*> ended;  // while somebody holds them
int holds = 0;
ggi_widget* dragged = nullptr;

}  // namespace

// ---- Links ----

void widget_tree::attach(ggi_widget* parent, int position, ggi_widget* child) {
  auto& list = parent->children_;
  const bool in_range = position >= 0 && position < static_cast<int>(list.size());
  list.insert(in_range ? list.begin() + position : list.end(), child);
  child->parent_ = parent;
  child->area_ = {};
  child->ask_layout();
}

void widget_tree::detach(ggi_widget* child) {
  if (widget_anchor* const anchor = child->anchor()) {
    anchor->damage(child->area_, false);
    anchor->forget(child);
  }
  child->parent_->ask_layout();
  std::erase(child->parent_->children_, child);
  child->parent_ = nullptr;
}

void widget_tree::restack(ggi_widget* child, int depth) {
  auto& list = child->parent_->children_;
  std::erase(list, child);
  list.insert(list.end() - std::clamp<std::ptrdiff_t>(depth, 0, std::ssize(list)), child);
  child->changed();
}

void widget_tree::end(ggi_widget* widget) {
  while (!widget->children_.empty()) {
    ggi_widget* const child = widget->children_.back();
    widget->children_.pop_back();
    child->parent_ = nullptr;
    end(child);
  }
  std::erase_if(posted, [=](const posted_callback& each) { return each.widget == widget; });
  if (dragged == widget) dragged = nullptr;
  if (widget->callback) widget->callback(*widget, WIDGET_DESTROY, nullptr);
  widget->callback = nullptr;
  withdraw(widget);
  if (holds > 0) {
    ended.push_back(widget);
  } else {
    delete widget;
  }
}

void widget_tree::release() {
  while (!ended.empty()) {
    ggi_widget* const last = ended.back();
    ended.pop_back();
    delete last;
  }
}

void widget_tree::show(ggi_widget* widget, varentry* variable) {
  withdraw(widget);
  widget->variable_ = variable;
  variable->funcarg = widget;
  var_hold(variable);
}

void widget_tree::withdraw(ggi_widget* widget) {
  varentry* const variable = std::exchange(widget->variable_, nullptr);
  if (!variable) return;
  variable->funcarg = nullptr;
  if (!(variable->flags & VAR_GONE) && variable->scope) var_var_destroy_inscope(variable->scope, variable);
  var_release(variable);
}

void widget_tree::drag(ggi_widget* widget) {
  dragged = widget;
  if (widget_anchor* const anchor = widget->anchor()) anchor->pressed_ = nullptr;
}

void widget_tree::drop(const widget_event& what, const ggi_widget* taker) {
  if (!dragged) return;
  if (!taker) dragged->fire(WIDGET_DRAG_CANCEL, &what);
  dragged = nullptr;
}

// ---- The base ----

ggi_widget::~ggi_widget() = default;

widget_anchor* ggi_widget::anchor() const {
  ggi_widget* top = const_cast<ggi_widget*>(this);
  while (top->parent_) top = top->parent_;
  return top->as_anchor();
}

ggi_visual* ggi_widget::visual() const {
  const widget_anchor* const top = anchor();
  return top ? top->visual() : nullptr;
}

const widget_palette& ggi_widget::palette() const {
  const ggi_widget* with = this;
  while (with && !with->colors) with = with->parent_;
  return with ? *with->colors : pal_standard;
}

bool ggi_widget::focused() const {
  const widget_anchor* const top = anchor();
  return top && top->focus() == this;
}

bool ggi_widget::has_focus_inside() const {
  const widget_anchor* const top = anchor();
  return top && contains(top->focus());
}

bool ggi_widget::enabled() const {
  for (const ggi_widget* each = this; each; each = each->parent_) {
    if (each->flags & WIDGET_DISABLED) return false;
  }
  return true;
}

bool ggi_widget::contains(const ggi_widget* other) const {
  while (other && other != this) other = other->parent_;
  return other;
}

void ggi_widget::changed(const widget_area& part) {
  if (widget_anchor* const top = anchor()) top->damage(part & area_, false);
}

void ggi_widget::ask_layout() {
  widget_anchor* const top = anchor();
  if (!top) return;
  top->want_layout();
  top->damage(area_, false);
}

void ggi_widget::fire(widget_cbtype reason, const widget_event* event) {
  if (!callback) return;
  posted.push_back({this, reason, event ? std::optional(*event) : std::nullopt, {}});
  wake_event_loop();
}

void ggi_widget::later(std::function<void()> action) {
  posted.push_back({this, {}, {}, std::move(action)});
  wake_event_loop();
}

void ggi_widget::measure_all() {
  for (ggi_widget* each : children_) each->measure_all();
  wanted_ = measure();
  const auto complete = [this](widget_size& size) {
    size.width =
        std::clamp(std::max(size.width, at_least.width) + padding.left + padding.right, 0, ggi_largest_size);
    size.height = std::clamp(std::max(size.height, at_least.height) + padding.top + padding.bottom, 0,
                             ggi_largest_size);
  };
  complete(wanted_.minimum);
  complete(wanted_.optimal);
  wanted_.optimal.width = std::max(wanted_.optimal.width, wanted_.minimum.width);
  wanted_.optimal.height = std::max(wanted_.optimal.height, wanted_.minimum.height);
}

void ggi_widget::place(const widget_area& where) {
  if (!(where == area_)) {
    widget_anchor* const top = anchor();
    if (top) top->damage(area_, false);
    area_ = where;
    if (top) top->damage(area_, false);
  }
  arrange();
}

void ggi_widget::place_in_cell(const widget_area& cell) {
  const auto align = [this](int start, int room, int optimal, uint32_t near, uint32_t far, int* size) {
    const bool at_start = stretch & near, at_end = stretch & far;
    *size = at_start && at_end ? room : std::min(room, optimal);
    return at_start ? start : at_end ? start + room - *size : start + (room - *size) / 2;
  };
  widget_area mine;
  mine.x = align(cell.x, cell.width, wanted_.optimal.width, STRETCH_WEST, STRETCH_EAST, &mine.width);
  mine.y = align(cell.y, cell.height, wanted_.optimal.height, STRETCH_NORTH, STRETCH_SOUTH, &mine.height);
  place(mine);
}

// What was asked in between may have ended any of them.
bool ggi_widget::offer_to_children(const widget_event& what) {
  const bool for_all = !what.is_key() && !what.is_pointer();
  std::vector<ggi_widget*> order(children_.rbegin(), children_.rend());
  bool blocked = false;
  if (!for_all) {
    const auto modal =
        std::ranges::find_if(order, [](ggi_widget* each) { return each->flags & WIDGET_MODAL; });
    blocked = modal != order.end();
    if (blocked) order = {*modal};
  }
  if (!blocked && what.is_pointer()) {
    std::erase_if(order, [&](ggi_widget* each) { return !each->covers(what.pointer.x, what.pointer.y); });
    if (layered() && order.size() > 1) order.resize(1);
  }
  if (what.is_key()) {
    std::stable_partition(order.begin(), order.end(),
                          [](ggi_widget* each) { return each->has_focus_inside(); });
  }
  for (ggi_widget* each : order) {
    widget_anchor* const top = each->parent_ == this ? anchor() : nullptr;
    if (top && top->ask(each, what) && !for_all) return true;
  }
  return blocked;
}

void ggi_widget::set_flag(uint32_t flag, bool on) {
  const uint32_t before = flags;
  flags = on ? flags | flag : flags & ~flag;
  if (flags != before) changed();
}

var_hooks ggi_widget::on_assignment() {
  const auto tell = [](varentry* entry) {
    if (entry->funcarg) static_cast<ggi_widget*>(entry->funcarg)->assigned();
  };
  return {.notify = tell, .owner = this};
}

// ---- Trees ----

int ggiWidgetLinkChild(ggi_widget* parent, int position, ggi_widget* child) {
  if (!child || child->parent() || static_cast<int>(parent->children().size()) >= parent->most_children()) {
    fprintf(stderr, "ERROR: Leaf widget %s got non-NULL childchange message.\n", parent->type);
    return 1;
  }
  widget_tree::attach(parent, position, child);
  return 0;
}

int ggiWidgetUnlinkChild(ggi_widget* child) {
  if (!child->parent()) return 1;
  widget_tree::detach(child);
  return 0;
}

int ggiWidgetRestack(ggi_widget* child, int depth) {
  if (!child->parent()) return 1;
  widget_tree::restack(child, depth);
  return 0;
}

void ggiWidgetDestroy(ggi_widget* widget) {
  if (!widget) return;
  ggiWidgetUnlinkChild(widget);
  widget_tree::end(widget);
}

ggi_widget* ggiWidgetFindByName(ggi_widget* tree, const char* name) {
  if (!tree || tree->name == name) return tree;
  for (ggi_widget* each : tree->children()) {
    if (ggi_widget* const found = ggiWidgetFindByName(each, name)) return found;
  }
  return nullptr;
}

int ggiWidgetSendControl(ggi_widget* widget, widget_control_mode mode, const char* name, void* record) {
  if (!widget) return 0;
  const widget_hold hold;
  int count = widget->control(name, record) ? 1 : 0;
  if (mode == CONTROL_SELF) return count;
  const std::vector<ggi_widget*> children = widget->children();
  for (ggi_widget* each : children) {
    if (mode == CONTROL_FIRST && count) break;
    if (each->parent() == widget) count += ggiWidgetSendControl(each, mode, name, record);
  }
  return count;
}

static ggi_widget* first_focusable(ggi_widget* tree) {
  if (tree->flags & WIDGET_DISABLED) return nullptr;
  if (tree->flags & WIDGET_FOCUSABLE) return tree;
  if (ggi_widget* const target = tree->focus_target()) return target;
  for (ggi_widget* each : tree->children()) {
    if (ggi_widget* const found = first_focusable(each)) return found;
  }
  return nullptr;
}

void ggiWidgetFocus(ggi_widget* widget) {
  widget_anchor* const top = widget->anchor();
  ggi_widget* const target = top && widget->enabled() ? first_focusable(widget) : nullptr;
  if (target) top->move_focus(target);
}

void ggiWidgetUnfocus(ggi_widget* widget) {
  if (widget->has_focus_inside()) widget->anchor()->move_focus(nullptr);
}

void ggiWidgetSetFlag(ggi_widget* widget, uint32_t flag, int on) { widget->set_flag(flag, on != 0); }

void ggiWidgetStartDragging(ggi_widget* widget, const widget_event* event) {
  widget_tree::drag(widget);
  auto& shown = global_event.drag;
  shown = {};
  zt_strncpy(shown.type, widget->type, sizeof shown.type);
  zt_strncpy(shown.name, widget->name.c_str(), sizeof shown.name);
  const varentry* const variable = widget->variable();
  const varentry* const value =
      variable && variable->has_scope() ? var_var_find_inscope(variable->as_scope(), "value") : nullptr;
  if (value) var_tostring(value, shown.content, sizeof shown.content);
  widget->fire(WIDGET_DRAG_START, event);
}

ggi_widget* ggiWidgetGetDragged() { return dragged; }

// ---- Variables ----

var_scope* widget_methods = nullptr;

varentry* ggiWidgetPublish(ggi_widget* widget, const char* name) {
  varentry* all = var_var_find_inscope(rootscope, "widget");
  if (!all) all = var_add_array(rootscope, "widget");
  if (!all->has_scope()) return nullptr;
  if (varentry* const old = var_var_find_inscope(all->as_scope(), name)) {
    var_var_destroy_inscope(all->as_scope(), old);
  }
  varentry* const variable = var_add_struct(all->as_scope(), name);
  widget->name = name;
  if (widget_methods) var_set_methods(variable, widget_methods);
  widget_tree::show(widget, variable);
  widget->publish(variable->as_scope());
  return variable;
}

// ---- Callbacks ----

widget_hold::widget_hold() { ++holds; }

widget_hold::~widget_hold() {
  if (--holds == 0) widget_tree::release();
}

bool widgets_callbacks_wait() { return !posted.empty(); }

// Those that come meanwhile wait for the next time, unless a callback runs the event loop.
int widgets_run_callbacks() {
  const widget_hold hold;
  int count = 0;
  for (size_t left = posted.size(); left > 0 && !posted.empty(); --left) {
    const posted_callback next = posted.front();
    posted.pop_front();
    command_was_ran = 1;
    ++count;
    if (next.action) {
      next.action();
      continue;
    }
    const widget_callback callback = next.widget->callback;  // which may give the widget another one
    if (callback) callback(*next.widget, next.reason, next.event ? &*next.event : nullptr);
  }
  return count;
}

const char* widgetCbtypeToString(uint32_t reason) {
  static const bitname names[] = {
      {"enter", WIDGET_ENTER},
      {"leave", WIDGET_LEAVE},
      {"focus_get", WIDGET_FOCUS_GET},
      {"focus_release", WIDGET_FOCUS_RELEASE},
      {"statechange", WIDGET_STATECHANGE},
      {"activate", WIDGET_ACTIVATE},
      {"selected", WIDGET_SELECT},
      {"deselected", WIDGET_DESELECT},
      {"destroy", WIDGET_DESTROY},
      {"drag_start", WIDGET_DRAG_START},
      {"drag_enter", WIDGET_DRAG_ENTER},
      {"drag_drop", WIDGET_DRAG_DROP},
      {"drag_cancel", WIDGET_DRAG_CANCEL},
      {"hover_start", WIDGET_HOVER_START},
      {"hover_end", WIDGET_HOVER_END},
  };
  for (const bitname& each : names) {
    if (each.value == static_cast<int32_t>(reason)) return each.name;
  }
  return nullptr;
}
