// Shows a view and lets the user work in it. Overlays are its children.
//
// The widget keeps the picture as the window has it, in blocks of 256 x 256 pixels. After a frame only blocks
// whose checksum is a new one are taken over and painted, so a view that stands still costs no painting.
#include <zlib.h>

#include <algorithm>
#include <string>
#include <vector>

#include "core/global_state.h"
#include "core/parallel.h"
#include "gui/input_bindings.h"
#include "gui/widgets/anchor.h"
#include "gui/widgets/control.h"
#include "gui/widgets/view_widgets.h"
#include "gui/window.h"
#include "language/command.h"
#include "language/sync.h"
#include "view/render.h"
#include "view/view.h"

namespace {

constexpr int block = 256;
constexpr int cells = 32;  // a side of a cell in the view's table of changes, and of that table

enum stereo_mode { OFF, REDGREEN, REDCYAN, REDBLUE, LEFTRIGHT, UPDOWN, LINEBLANK, DISPLAY3D };

ggi_pixel packed(uint32_t r, uint32_t g, uint32_t b) { return (r & 0xff00) << 8 | (g & 0xff00) | b >> 8; }
ggi_pixel packed(const rpix& from) { return packed(from.r, from.g, from.b); }

// Both eyes of a view; without a left one the right one serves twice.
struct eyes {
  picture<rpix> right, left;
  int mode;
  int x, y;  // of the picture in the window

  void pack(int column, int row, int count, ggi_pixel* to) const {
    const rpix* const r = right.row(row) + column;
    const rpix* const l = left.row(row) + column;
    const auto fill = [=](auto&& pixel) {
      for (int i = 0; i < count; ++i) to[i] = pixel(i);
    };
    switch (mode) {
      case REDGREEN:
        return fill([=](int i) { return packed(l[i].r, r[i].g, (uint32_t{l[i].b} + r[i].b) / 2); });
      case REDCYAN:
        return fill([=](int i) { return packed(l[i].r, r[i].g, r[i].g); });
      case REDBLUE:
        return fill([=](int i) { return packed(l[i].r, (uint32_t{l[i].g} + r[i].g) / 2, r[i].b); });
      case LEFTRIGHT:
        return fill([this, column, row](int i) {
          const int from = 2 * (column + i);
          return packed(from < right.width ? right(from, row) : left(from - right.width, row));
        });
      case UPDOWN: {
        const int from = 2 * row;
        const rpix* const line = from < right.height ? right.row(from) : left.row(from - right.height);
        return fill([=](int i) { return packed(line[column + i]); });
      }
      case LINEBLANK: {
        const rpix* const line = (y + row) % 2 ? r : l;
        return fill([=](int i) { return packed(line[i]); });
      }
      case DISPLAY3D:
        return fill([=, this](int i) { return packed((x + column + i) % 2 ? r[i] : l[i]); });
      default:
        return fill([=](int i) { return packed(r[i]); });
    }
  }
};

class view_widget : public ggi_widget {
 public:
  explicit view_widget(view* shown) : ggi_widget("MRViewWidget"), view_(shown) {
    flags |= WIDGET_FOCUSABLE;
    stretch = STRETCH_ALL;
    shown->widget = this;
    shown->changed |= VIEW_REDISPLAY | VIEW_RESIZED;
  }
  ~view_widget() override {
    if (view* const where = shown()) where->widget = nullptr;
  }

  // Null when the view has ended, or is shown by another widget.
  view* shown() const { return view_exists(view_) && view_->widget == this ? view_ : nullptr; }

  int most_children() const override { return INT32_MAX; }
  widget_sizes measure() override { return {{10, 10}, {64, 64}}; }

  void arrange() override {
    for (ggi_widget* each : children()) each->place_in_cell(inside());
    view* const where = shown();
    if (!where) return;
    where->window = window_find_by_vis(visual());
    where->x = inside().x;
    where->y = inside().y;
    const widget_size now = {inside().width, inside().height};
    if (now == told_) return;
    told_ = now;
    later([this] { tell_size(); });
  }

  void paint(widget_canvas& to) override {
    const widget_area content = inside();
    const widget_area seen = {content.x, content.y, std::min(width_, content.width),
                              std::min(height_, content.height)};
    if ((to.clip() & seen) != to.clip()) to.fill(area(), ggi_color{0, 0, 0, 0xffff});
    const widget_canvas within(to.visual(), palette(), to.clip() & seen);
    if (!within.clip().empty()) ggiPutBox(to.visual(), seen.x, seen.y, width_, height_, pixels_.data());
  }
  bool opaque() const override { return true; }

  void take_picture();
  bool event(const widget_event& what) override;

 private:
  void tell_size() const;
  void make_current(view* where, const widget_event& what);
  bool run_mouse(uint32_t kind, uint32_t button, const widget_event& what);
  input_point in_view(const widget_event& what) const {
    return {what.pointer.x - inside().x, what.pointer.y - inside().y};
  }

  view* const view_;
  std::vector<ggi_pixel> pixels_;  // of the picture that is shown
  int width_ = 0, height_ = 0;
  widget_size told_ = {-1, -1};
};

bool has_changes(const view& where, int column, int row) {
  for (int y = row / cells; y < (row + block) / cells; ++y) {
    for (int x = column / cells; x < (column + block) / cells; ++x) {
      if (where.tiles[y % cells] >> x % cells & 1) return true;
    }
  }
  return false;
}

// Those of the blocks that were taken last; not known for a new size.
picture<uint32_t> checksums(view* where, int columns, int rows, bool* known) {
  const picture<uint32_t> sums(where->fields, color_checksums);
  *known = sums.has_size(columns, rows);
  extrafield* const field = extrafield_get_byname(&where->fields, color_checksums);
  if (!field || *known) return sums;
  crcf_realloc(field, columns, rows);
  crcf_zero(field);
  return picture<uint32_t>(field);
}

void view_widget::take_picture() {
  view* const where = shown();
  if (!where || !anchor()) return;
  anchor()->layout();  // what is seen depends on it
  eyes from = {
      picture<rpix>(where->fields, right_eye.pixels), {}, where->stereo_mode, inside().x, inside().y};
  if (!from.right.has_size(where->width, where->height)) return;
  const picture<rpix> left(where->fields, left_eye.pixels);
  from.left = from.mode != OFF && left.has_size(where->width, where->height) ? left : from.right;

  const int columns = (where->width + block - 1) / block, rows = (where->height + block - 1) / block;
  bool known;
  const picture<uint32_t> sums = checksums(where, columns, rows, &known);
  const bool all =
      !known || where->changed & VIEW_RESIZED || width_ != where->width || height_ != where->height;
  if (width_ != where->width || height_ != where->height) {
    pixels_.assign(size_t(where->width) * where->height, 0);  // throws without memory
    width_ = where->width;
    height_ = where->height;
    changed();
  }

  std::vector<widget_area> taken(size_t(columns) * rows);
  const auto take = [&](int64_t first, int64_t last, int) {
    std::vector<ggi_pixel> scratch(size_t{block} * block);
    for (auto i = static_cast<int>(first); i < last; ++i) {
      const int x = i % columns * block, y = i / columns * block;
      if (x >= inside().width || y >= inside().height) continue;  // not seen; a new size takes all anew
      if (!all && !has_changes(*where, x, y)) continue;
      const int width = std::min(block, width_ - x), height = std::min(block, height_ - y);
      for (int row = 0; row < height; ++row) from.pack(x, y + row, width, &scratch[size_t(row) * width]);
      const auto* const bytes = reinterpret_cast<const Bytef*>(scratch.data());
      const Bytef size[2] = {static_cast<Bytef>(width), static_cast<Bytef>(height)};
      const auto sum = static_cast<uint32_t>(crc32(crc32(0, bytes, width * height * 4), size, 2));
      if (!all && sums && sums.data[i] == sum) continue;
      if (sums) sums.data[i] = sum;
      for (int row = 0; row < height; ++row) {
        std::copy_n(&scratch[size_t(row) * width], width, &pixels_[size_t(y + row) * width_ + x]);
      }
      taken[i] = {x, y, width, height};
    }
  };
  parallel_slabs(int64_t{columns} * rows, take);
  std::ranges::fill(where->tiles, 0);
  where->changed = (where->changed & ~(VIEW_REDISPLAY | VIEW_RESIZED)) | VIEW_SAVE_DUE;

  widget_anchor* const top = anchor();
  for (const widget_area& each : taken) {
    const widget_area here = {inside().x + each.x, inside().y + each.y, each.width, each.height};
    if (top && !each.empty()) top->damage(here & inside(), true);
  }
}

void view_widget::tell_size() const {
  view* const where = shown();
  if (!where) return;
  const std::string size = std::to_string(told_.width) + " " + std::to_string(told_.height);
  std::string text = std::string("VIEW ") + where->name + " " + size;
  where->changed |= VIEW_RESIZED;
  evdata_set("VIEW", where->name, "RESIZE", size.c_str());
  command_do_action_on_event(&where->bindings.event, EVENT_RESIZE, text.data(), nullptr);
}

// ---- Input ----

void view_widget::make_current(view* where, const widget_event& what) {
  if (where == curview) return;
  view_set_current(where);
  currenderer = where->current_renderer;
  sync_send_indirect(reinterpret_cast<void**>(&curview));
  sync_send_indirect(reinterpret_cast<void**>(&currenderer));
  fire(WIDGET_ACTIVATE, &what);
}

// What runs may end the view and this widget.
bool view_widget::run_mouse(uint32_t kind, uint32_t button, const widget_event& what) {
  view* const where = shown();
  if (!where) return false;
  const widget_pointer& pointer = what.pointer;
  mouse_event event;
  event.relative = {pointer.dx, pointer.dy};
  event.absolute = event.window = {pointer.x, pointer.y};
  event.view = in_view(what);
  event.wheel = {0, pointer.wheel};
  event.kind = kind;
  event.button = button;
  event.buttons = pointer.buttons >> 1 & 0x1f;
  event.modifiers = pointer.modifiers;
  scoped_context context;
  context.session = what.session;
  if (variable() && variable()->has_scope()) {
    var_var_add_toscope_byref(context.scope, "widget", VAR_SCOPEPTR, variable()->as_scope());
  }
  return mouse_do_actions(where, &event, &context) != 0;
}

bool view_widget::event(const widget_event& what) {
  const widget_pointer& pointer = what.pointer;
  const bool on_picture = inside().contains(pointer.x, pointer.y);
  if (what.is_pointer()) input_mousestate.view = in_view(what);
  if (offer_to_children(what)) return true;

  // A key that nobody else wants is for the view under the pointer.
  if (what.key() && what.event.key.modifiers <= 3 && hovered() && !focused()) {
    const ggi_widget* const other = anchor()->focus();
    if (!other || other->type == type) ggiWidgetFocus(this);
  }
  view* const where = shown();
  if (!where) return false;
  if (has_focus_inside()) make_current(where, what);

  if (what.released() && on_picture && ggiWidgetGetDragged()) {
    fire(WIDGET_DRAG_DROP, &what);
    return true;
  }
  const uint32_t repeated = pointer.clicks == 2 ? MOUSE_DOUBLE : pointer.clicks == 3 ? MOUSE_TRIPLE : 0u;
  if (what.moves()) return run_mouse(MOUSE_MOVE | repeated, 0, what);
  if (const uint32_t number = what.pressed() + what.released()) {
    const uint32_t button = mouse_translate_button_number(number);
    if (!button || (what.pressed() && !on_picture)) return false;
    const bool ran = run_mouse((what.pressed() ? MOUSE_PRESS : MOUSE_RELEASE) | repeated, button, what);
    return ran || what.pressed();  // the moves until the release are for the view
  }
  if (what.is_command(GII_POINTER_RESTS) && hovered()) {
    fire(WIDGET_HOVER_START, &what);
    const int near = global_config.doubleclick_pixels;
    const bool stayed =
        std::abs(pointer.x - pointer.pressed_x) < near && std::abs(pointer.y - pointer.pressed_y) < near;
    return run_mouse(MOUSE_HOVER | repeated | (pointer.clicks && stayed ? MOUSE_LONG : 0u), 0, what);
  }
  if (!what.key() || !has_focus_inside()) return false;
  return keys_do_actions(where, &what.event.key, in_view(what), what.session) != 0;
}

[[gnu::constructor]] void draw_overlays_of_views() {
  view_prepare_widgets = [](view* where) {
    ggiWidgetSendControl(where->widget, CONTROL_TREE, "X-OverlayPrepare", nullptr);
  };
  view_draw_widgets = [](view* where) {
    control_overlay message = {where, nullptr};
    ggiWidgetSendControl(where->widget, CONTROL_TREE, "X-OverlayRedraw", &message);
  };
}

}  // namespace

void view_redraw_overlays(view* where, renderer* layer) {
  if (!where->widget) return;
  if (view_bind_render_context) view_bind_render_context(where);
  control_overlay message = {where, layer};
  ggiWidgetSendControl(where->widget, CONTROL_TREE, "X-OverlayRedraw", &message);
  if (view_bind_render_context) view_bind_render_context(nullptr);
}

ggi_widget* ggiWidgetCreateViewWidget(view* shown) { return new view_widget(shown); }

view* view_behind(const ggi_widget* widget) {
  for (; widget; widget = widget->parent()) {
    if (const auto* const shows = dynamic_cast<const view_widget*>(widget)) return shows->shown();
  }
  return nullptr;
}

void view_widgets_take_pictures() {
  for (view* each = viewroot; each; each = each->next) {
    const bool changed = std::ranges::any_of(each->tiles, [](uint32_t row) { return row != 0; });
    if (each->widget && (changed || each->changed & VIEW_RESIZED)) {
      static_cast<view_widget*>(each->widget)->take_picture();
    }
  }
}
