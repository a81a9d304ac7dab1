#include "gui/widgets/meters.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "core/waitbar.h"
#include "gui/widgets/control.h"
#include "gui/widgets/view_widgets.h"
#include "images/colorframe.h"

namespace {

// ---- Invisible ones ----

class timer_widget : public ggi_widget {
 public:
  explicit timer_widget(int timer) : ggi_widget("MRTimerWidget"), timer_(timer) {}
  bool event(const widget_event& what) override {
    if (!what.is_command(GII_TIMER) || what.event.command.timer.id != timer_) return false;
    fired_ = 1;
    fire(WIDGET_ACTIVATE, &what);
    return true;
  }
  void publish(var_scope* scope) override {
    const var_field fields[] = {{"value", fired_, on_assignment()}};
    publish_fields(scope, fields);
  }

 private:
  const int timer_;
  int32_t fired_ = 0;
};

class trigger_widget : public ggi_widget {
 public:
  explicit trigger_widget(bool rearm) : ggi_widget("MRTriggerWidget"), rearm_(rearm) {}
  void publish(var_scope* scope) override {
    const var_field fields[] = {{"value", value_, on_assignment()}};
    publish_fields(scope, fields);
  }
  void assigned() override {
    if (value_ == 0) armed_ = true;
    if (value_ == 0 || !armed_) return;
    armed_ = rearm_;
    if (rearm_) value_ = 0;
    fire(WIDGET_ACTIVATE);
  }

 private:
  const bool rearm_;
  bool armed_ = true;
  int32_t value_ = 0;
};

// ---- Progress ----

struct shown_progress {
  waitbar_progress now = {};
  char title[64] = "";
  bool running;

  explicit shown_progress(const std::string& tag)
      : running(tag.empty() ? waitbar_state(&now, title, sizeof title)
                            : waitbar_state_tagged(tag.c_str(), &now, title, sizeof title)) {}
};

class waitbar_widget : public ggi_widget {
 public:
  waitbar_widget(const char* tag, int width, int height)
      : ggi_widget("MRWaitbarWidget"), tag_(tag ? tag : ""), size_{std::max(width, 0), std::max(height, 0)} {}

  int most_children() const override { return INT32_MAX; }
  widget_sizes measure() override {
    const auto least = [](int size) { return std::min(std::max(size / 4, 5), size); };
    return {{least(size_.width), least(size_.height)}, size_};
  }
  void arrange() override {
    for (ggi_widget* each : children()) each->place(inside());
  }

  void paint(widget_canvas& to) override {
    const shown_progress shown(tag_);
    if (!shown.running && view_behind(this)) return;
    const widget_area all = inside();
    to.fill(area(), PAL_EMPTY);
    if (shown.running && shown.now.total > 0) {
      // Two kinds of marks, then what is done.
      constexpr ggi_color red = {0xffff, 0x4000, 0x4000, 0xffff}, yellow = {0xffff, 0xffff, 0, 0xffff};
      int at = 0;
      int64_t sum = 0;
      const auto part = [&](int64_t more, const ggi_color& color) {
        sum += more;
        const int end =
            static_cast<int>(std::clamp(sum, int64_t{0}, shown.now.total) * all.width / shown.now.total);
        to.fill({all.x + at, all.y, end - at, all.height}, color);
        at = std::max(at, end);
      };
      part(shown.now.mark2, red);
      part(shown.now.mark1, yellow);
      part(shown.now.done, to.color(PAL_DONE));
    }
    const font* const letters = widget_font();
    if (!shown.running || !letters || all.height < letters->glyphs.height / 2) return;
    to.text(all.x + 4, all.y + (all.height - letters->glyphs.height) / 2, shown.title,
            readable_on(to.color(PAL_EMPTY)), letters);
  }
  bool opaque() const override { return !view_behind(this); }
  bool shows_progress() const override { return true; }

 private:
  const std::string tag_;
  const widget_size size_;
};

class busy_image : public ggi_widget {
 public:
  busy_image(const char* tag, ggi_colorframe* picture, int width, int height)
      : ggi_widget("MRWaitimageWidget"),
        tag_(tag ? tag : ""),
        picture_(picture),
        frame_{std::clamp(width, 1, picture->width), std::clamp(height, 1, picture->height)} {}

  widget_sizes measure() override { return {{5, 5}, frame_}; }
  void paint(widget_canvas& to) override {
    const shown_progress shown(tag_);
    const int columns = picture_->width / frame_.width, rows = picture_->height / frame_.height;
    const int64_t done = shown.now.done + shown.now.mark1 + shown.now.mark2;
    if (!shown.running) step_ = 0;
    if (shown.running && done != last_done_) step_ = (step_ + 1) % (columns * rows);
    last_done_ = done;
    to.fill(area(), flags & WIDGET_SELECTED ? PAL_HIGHLIGHT : PAL_BACKGROUND);
    to.picture({inside().x, inside().y, frame_.width, frame_.height}, *picture_,
               step_ % columns * frame_.width, step_ / columns * frame_.height);
  }
  bool shows_progress() const override { return true; }
  bool control(std::string_view message, void* record) override {
    if (message != "X-OverlayImageTint") return false;
    const auto& request = *static_cast<control_tint*>(record);
    ggi_colorframe_tint(picture_, request.tint, request.modulation);
    changed();
    return true;
  }

 private:
  ~busy_image() override { ggi_colorframe_free(picture_); }

  const std::string tag_;
  ggi_colorframe* const picture_;
  const widget_size frame_;
  int step_ = 0;
  int64_t last_done_ = 0;
};

// ---- Level ----

class vu_meter : public ggi_widget {
 public:
  vu_meter(const char* meter, int width, int height)
      : ggi_widget("MRVUMeterWidget"), meter_(std::string(meter).substr(0, 63)), size_{width, height} {}

  widget_sizes measure() override { return {{5, 5}, size_}; }
  void paint(widget_canvas& to) override {
    const widget_area all = inside();
    to.fill(area(), PAL_EMPTY);
    // Green up to 60, yellow at 80, red at 100.
    const auto share = [this](int from) {
      return static_cast<uint16_t>(std::clamp(level_ - from, 0, 20) * 0xffff / 20);
    };
    const ggi_color color = {share(60), static_cast<uint16_t>(0xffff - share(80)), 0x3333, 0xffff};
    to.fill({all.x, all.y, level_ * all.width / 100, all.height}, color);
  }
  bool opaque() const override { return true; }
  bool control(std::string_view message, void* record) override {
    if (message != "X-VUMeterUpdate") return false;
    const auto& update = *static_cast<control_meter*>(record);
    if ((meter_.empty() ? name : meter_) != update.name) return false;
    level_ = update.level;
    assigned();
    return true;
  }
  void publish(var_scope* scope) override {
    const var_field fields[] = {{"value", level_, on_assignment()}};
    publish_fields(scope, fields);
  }
  void assigned() override {
    level_ = std::clamp(level_, 0, 100);
    changed();
  }

 private:
  const std::string meter_;
  const widget_size size_;
  int32_t level_ = 0;
};

}  // namespace

ggi_widget* ggiWidgetCreateTimerWidget(int timer) { return new timer_widget(timer); }

ggi_widget* ggiWidgetCreateTriggerWidget(int rearm) { return new trigger_widget(rearm != 0); }

ggi_widget* ggiWidgetCreateWaitbarWidget(const char* tag, int width, int height) {
  return new waitbar_widget(tag, width, height);
}

ggi_widget* ggiWidgetCreateWaitimageWidget(const char* tag, ggi_colorframe* picture, int frame_width,
                                           int frame_height) {
  return new busy_image(tag, picture, frame_width, frame_height);
}

ggi_widget* ggiWidgetCreateMRWaitimage(const char* tag, const char* path) {
  char *key = nullptr, *text = nullptr;
  ggi_colorframe* picture = ggi_colorframe_read_png_txt(path, &key, &text);
  if (!picture) picture = ggi_colorframe_read_ppm(path);
  int width = picture ? picture->width / 2 : 0, height = picture ? picture->height / 2 : 0;
  if (text) sscanf(text, "%d %d", &width, &height);
  free(key);
  free(text);
  return picture ? ggiWidgetCreateWaitimageWidget(tag, picture, width, height) : nullptr;
}

ggi_widget* ggiWidgetCreateVUMeterWidget(const char* name, int width, int height) {
  return new vu_meter(name, width, height);
}
