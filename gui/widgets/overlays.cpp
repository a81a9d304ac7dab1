#include "gui/widgets/overlays.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <string>
#include <utility>

#include "gui/widgets/control.h"
#include "gui/widgets/view_widgets.h"
#include "images/colorframe.h"
#include "language/input_vars.h"
#include "view/render.h"
#include "view/view.h"

// ---- What they share ----

void overlay::ask_merge() {
  if (view* const where = view_behind(this)) where->changed |= VIEW_MERGE;
  changed();
}

bool overlay::control(std::string_view message, void* record) {
  if (message == "X-OverlayPrepare") {
    prepare();
    return true;
  }
  if (message != "X-OverlayRedraw") return false;
  const auto& request = *static_cast<control_overlay*>(record);
  if (request.renderer) return true;
  const picture<rpix> to(request.view->fields, right_eye.pixels);
  const ggi_widget* const shows = request.view->widget;
  if (to && shows) draw(*request.view, to, inside().x - shows->inside().x, inside().y - shows->inside().y);
  return true;
}

namespace {

struct frame_delete {
  void operator()(ggi_colorframe* frame) const { ggi_colorframe_free(frame); }
};
using frame_ptr = std::unique_ptr<ggi_colorframe, frame_delete>;

constexpr uint16_t opaque_pixel = 0xffff;
constexpr int32_t front_depth = static_cast<int32_t>(0xe0000000);

uint16_t mix(uint16_t below, uint16_t above, uint16_t alpha) {
  return static_cast<uint16_t>((uint32_t{below} * (opaque_pixel - alpha) + uint32_t{above} * alpha) >> 16);
}

class stack_of_layers : public ggi_widget {
 public:
  stack_of_layers() : ggi_widget("MROverlayWidget") { stretch = STRETCH_ALL; }
  int most_children() const override { return INT32_MAX; }
  widget_sizes measure() override {
    widget_sizes all;
    const auto grow = [](widget_size& size, const widget_size& by) {
      size = {std::max(size.width, by.width), std::max(size.height, by.height)};
    };
    for (const ggi_widget* each : children()) {
      grow(all.minimum, each->wanted().minimum);
      grow(all.optimal, each->wanted().optimal);
    }
    return all;
  }
  void arrange() override {
    for (ggi_widget* each : children()) each->place_in_cell(inside());
  }
  // Where no child is, the view gets the pointer.
  bool covers(int x, int y) const override {
    return std::ranges::any_of(children(), [=](const ggi_widget* each) { return each->covers(x, y); });
  }
};

class overlay_image : public overlay {
 public:
  enum state { NORMAL, HOVERED, DISABLED };

  overlay_image(uint32_t options, int columns, int rows, double scale)
      : overlay("MROvlImageWidget"),
        options_(options),
        columns_(std::max(columns, 1)),
        rows_(std::max(rows, 1)),
        scale_(std::isfinite(scale) && scale > 0 ? scale : 1) {}

  void set(state which, frame_ptr picture) {
    if (picture && scale_ != 1) {
      const auto scaled = [this](int size) {
        return static_cast<int>(std::clamp(size * scale_ + 0.5, 1.0, double{ggi_largest_size}));
      };
      frame_ptr other(
          ggi_colorframe_resize(picture.get(), scaled(picture->width), scaled(picture->height), 0, 0, 0, 0));
      if (other) picture = std::move(other);
    }
    pictures_[which] = std::move(picture);
  }
  void set_text(const std::string& text, const font* which, const text_colors (&colors)[3]);
  void expand_before_drawing(const char* source, const font* which, const text_colors (&tones)[3]) {
    source_ = source;
    font_ = which;
    std::copy(tones, tones + 3, colors_);
  }

  widget_sizes measure() override {
    widget_size size;
    for (const frame_ptr& each : pictures_) {
      if (each)
        size = {std::max(size.width, each->width / columns_), std::max(size.height, each->height / rows_)};
    }
    return {size, size};
  }

  void paint(widget_canvas& to) override {
    const ggi_colorframe* const picture = shown();
    if (!picture) return;
    const widget_area cell = this->cell(*picture);
    to.fill(area(), flags & WIDGET_SELECTED ? PAL_HIGHLIGHT : PAL_BACKGROUND);
    to.picture({inside().x, inside().y, cell.width, cell.height}, *picture, cell.x, cell.y);
  }

  bool event(const widget_event& what) override;
  bool control(std::string_view message, void* record) override;
  void pointer_moved(bool in) override {
    if (in && options_ & OVL_DRAG && ggiWidgetGetDragged()) fire(WIDGET_DRAG_ENTER);
    ask_merge();
  }
  void hotkey_pressed(const widget_event& what) override { activate(what); }
  void publish(var_scope* scope) override {
    const var_field fields[] = {{"value", value_, on_assignment()}};
    publish_fields(scope, fields);
  }

 protected:
  void prepare() override;
  void draw(view& where, const picture<rpix>& to, int x, int y) override;

 private:
  const ggi_colorframe* shown() const {
    state now = !enabled() ? DISABLED : NORMAL;
    if (enabled() && (hovered() || focused() || (options_ & OVL_TOGGLE && value_))) now = HOVERED;
    if (forced_ >= 0) now = static_cast<state>(forced_);
    return (pictures_[now] ? pictures_[now] : pictures_[NORMAL]).get();
  }
  widget_area cell(const ggi_colorframe& picture) const {
    const int number = value_ >= 0 && value_ < int64_t{columns_} * rows_ ? value_ : 0;
    const int width = picture.width / columns_, height = picture.height / rows_;
    return {number % columns_ * width, number / columns_ * height, width, height};
  }
  bool step(int64_t by) {
    const int64_t count = int64_t{columns_} * rows_;
    value_ = static_cast<int32_t>(((value_ + by) % count + count) % count);
    return true;
  }
  bool activate(const widget_event& what);
  template <class Change>
  void change(int32_t mask, Change&& change_one);

  const uint32_t options_;
  const int columns_, rows_;
  const double scale_;
  frame_ptr pictures_[3];
  int forced_ = -1;
  int32_t value_ = 0;
  bool pressed_ = false;
  // Of texts that are looked up.
  std::string source_, expanded_;
  const font* font_ = nullptr;
  text_colors colors_[3] = {};
};

bool same(const ggi_color& a, const ggi_color& b) { return a == b; }
bool same(const text_colors& a, const text_colors& b) {
  return same(a.text, b.text) && same(a.outline, b.outline) && same(a.background, b.background);
}

void overlay_image::set_text(const std::string& text, const font* which, const text_colors (&tones)[3]) {
  const char* shown_text = text.c_str();
  forced_ = *shown_text >= 0x10 && *shown_text <= 0x12 ? *shown_text++ - 0x10 : -1;
  if (!which) which = font_getdefault();
  if (!which) return;
  for (const state each : {NORMAL, HOVERED, DISABLED}) {
    const bool own = each == NORMAL || !same(tones[each], tones[NORMAL]);
    set(each, frame_ptr(own ? font_draw_o_new_colorframe(which, shown_text, &tones[each]) : nullptr));
  }
}

void overlay_image::prepare() {
  if (source_.empty() || !view_expand_text) return;
  char text[1024];
  view_expand_text(source_.c_str(), text, sizeof text);
  if (expanded_ == text && pictures_[NORMAL]) return;
  expanded_ = text;
  const widget_size before = measure().optimal;
  set_text(expanded_, font_, colors_);
  if (!(measure().optimal == before)) ask_layout();  // else it is drawn with this picture anyway
}

void overlay_image::draw(view& where, const picture<rpix>& to, int x, int y) {
  const ggi_colorframe* const from = shown();
  if (!from) return;
  const widget_area part = cell(*from);
  const widget_area seen = widget_area{x, y, part.width, part.height} &
                           widget_area{0, 0, to.width, to.height} &
                           widget_area{x, y, inside().width, inside().height};
  for (int row = seen.y; row < seen.bottom(); ++row) {
    const ggi_color* above = from->pixels + int64_t{part.y + row - y} * from->width + part.x + (seen.x - x);
    rpix* below = to.row(row) + seen.x;
    for (const rpix* const end = below + seen.width; below != end; ++below, ++above) {
      if (!above->a) continue;
      if (above->a == opaque_pixel) {
        *below = {above->r, above->g, above->b, opaque_pixel, below->depth};
      } else {
        below->r = mix(below->r, above->r, above->a);
        below->g = mix(below->g, above->g, above->a);
        below->b = mix(below->b, above->b, above->a);
      }
      if (options_ & OVL_FRONT) below->depth = front_depth;
    }
  }
}

bool overlay_image::activate(const widget_event& what) {
  if (options_ & OVL_TOGGLE) {
    value_ ^= 1;
  } else if (options_ & OVL_GRID) {
    step(1);
  } else {
    value_ = 1;
  }
  pressed_ = false;
  ask_merge();
  fire(options_ & OVL_GRID ? WIDGET_STATECHANGE : WIDGET_ACTIVATE, &what);
  return true;
}

bool overlay_image::event(const widget_event& what) {
  if (options_ & OVL_PASSIVE) return false;
  const bool within = covers(what.pointer.x, what.pointer.y);
  if (what.is_command(GII_POINTER_RESTS) && hovered() && options_ & OVL_HOVER)
    fire(WIDGET_HOVER_START, &what);
  if (what.key() && focused()) {
    if (what.key() == ' ') return activate(what);
    const int by = what.key() == GII_UP     ? -columns_
                   : what.key() == GII_DOWN ? columns_
                   : what.key() == GII_LEFT ? -1
                                            : what.key() == GII_RIGHT;
    if (!by || !(options_ & OVL_GRID)) return false;
    step(by);
    ask_merge();
    fire(WIDGET_STATECHANGE, &what);
    return true;
  }
  const uint32_t button = what.pressed() + what.released();
  if (what.moves() && pressed_ && !within && options_ & OVL_DRAG) {
    pressed_ = false;
    ggiWidgetStartDragging(this, &what);
    return true;
  }
  if (button != 1 && button != 2) return pressed_ && what.moves();
  global_pointer.met = what.pressed() ? 2 : 4;
  global_pointer.buttonnum = static_cast<int32_t>(button);
  if (what.pressed()) {
    pressed_ = true;
    return !(options_ & OVL_ACTIVATE_ON_PRESS) || activate(what);
  }
  const bool was_pressed = std::exchange(pressed_, false);
  if (!within) return was_pressed;
  if (options_ & OVL_DRAG && ggiWidgetGetDragged()) {
    fire(WIDGET_DRAG_DROP, &what);
    return true;
  }
  if (!was_pressed && !(options_ & OVL_ACTIVATE_ON_PRESS)) return false;
  if (options_ & OVL_GRID && button == 2) step(-2);  // one back in all
  return activate(what);
}

// A picture that is missing begins as a copy of the normal one.
template <class Change>
void overlay_image::change(int32_t mask, Change&& change_one) {
  for (const state each : {DISABLED, HOVERED, NORMAL}) {
    if (!(mask >> each & 1) || !pictures_[NORMAL]) continue;
    if (!pictures_[each]) pictures_[each].reset(ggi_colorframe_clone(pictures_[NORMAL].get()));
    if (pictures_[each]) change_one(*pictures_[each]);
  }
}

// The PNG over or under the picture, from the top left corner.
void combine(ggi_colorframe& picture, const ggi_colorframe& png, bool under) {
  const int width = std::min(picture.width, png.width), height = std::min(picture.height, png.height);
  for (int y = 0; y < height; ++y) {
    ggi_color* own = picture.pixels + int64_t{y} * picture.width;
    const ggi_color* other = png.pixels + int64_t{y} * png.width;
    for (const ggi_color* const end = own + width; own != end; ++own, ++other) {
      const ggi_color &below = under ? *other : *own, &above = under ? *own : *other;
      const uint32_t rest = uint32_t{opaque_pixel} - own->a;
      const auto alpha =
          static_cast<uint16_t>(opaque_pixel - ((rest * ((uint32_t{opaque_pixel} - other->a) >> 1)) >> 15));
      const uint16_t cover = above.a;
      *own = {mix(below.r, above.r, cover), mix(below.g, above.g, cover), mix(below.b, above.b, cover),
              alpha};
    }
  }
}

bool overlay_image::control(std::string_view message, void* record) {
  if (message == "X-OverlayImageTint") {
    const auto& request = *static_cast<control_tint*>(record);
    change(request.mask,
           [&](ggi_colorframe& picture) { ggi_colorframe_tint(&picture, request.tint, request.modulation); });
  } else if (message == "X-OverlayImageStampPNG" || message == "X-OverlayImageUnderlayPNG") {
    const auto& request = *static_cast<control_png*>(record);
    const frame_ptr png(ggi_colorframe_read_png(request.path));
    const bool under = message == "X-OverlayImageUnderlayPNG";
    if (png) change(request.mask, [&](ggi_colorframe& picture) { combine(picture, *png, under); });
  } else {
    return overlay::control(message, record);
  }
  ask_merge();
  return true;
}

frame_ptr read_picture(const char* path) {
  if (!path) return nullptr;
  frame_ptr picture(ggi_colorframe_read_png(path));
  if (!picture) picture.reset(ggi_colorframe_read_ppm(path));
  if (!picture) picture.reset(ggi_colorframe_read_jpg(path));
  if (picture) return picture;
  picture.reset(ggi_colorframe_alloc(1, 1));
  if (picture) *picture->pixels = {};
  return picture;
}

}  // namespace

ggi_widget* ggiWidgetCreateOverlayWidget(std::initializer_list<ggi_widget*> children) {
  auto* const made = new stack_of_layers;
  for (ggi_widget* each : children) {
    if (each) ggiWidgetLinkChild(made, -1, each);
  }
  return made;
}

ggi_widget* ggiWidgetCreateOvlImageGridWidgetFromColorFrames(uint32_t options, ggi_colorframe* normal,
                                                             ggi_colorframe* hovered,
                                                             ggi_colorframe* disabled, int columns, int rows,
                                                             double scale) {
  auto* const made = new overlay_image(options, columns, rows, scale);
  made->set(overlay_image::NORMAL, frame_ptr(normal));
  made->set(overlay_image::HOVERED, frame_ptr(hovered));
  made->set(overlay_image::DISABLED, frame_ptr(disabled));
  return made;
}

ggi_widget* ggiWidgetCreateOvlImageGridWidget(uint32_t options, const char* normal, const char* hovered,
                                              const char* disabled, int columns, int rows, double scale) {
  return ggiWidgetCreateOvlImageGridWidgetFromColorFrames(
      options, read_picture(normal).release(), read_picture(hovered).release(),
      read_picture(disabled).release(), columns, rows, scale);
}

ggi_widget* ggiWidgetCreateOvlImageWidgetFromText(uint32_t options, const char* text, const font* which,
                                                  const text_colors (&colors)[3], double scale, int expands) {
  auto* const made = new overlay_image(options, 1, 1, scale);
  made->set_text(expands ? "" : text, which, colors);
  if (expands) made->expand_before_drawing(text, which, colors);
  return made;
}
