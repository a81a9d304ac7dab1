// The renderer "plot": a line chart of the meshes that are locked to its view.
#include <algorithm>
#include <cfloat>
#include <climits>
#include <cmath>
#include <cstring>
#include <optional>

#include "commands/command_call.h"
#include "commands/object_references.h"
#include "core/global_state.h"
#include "gui/font.h"
#include "gui/view_overlays.h"
#include "modules/renderer/plot/axes.h"
#include "modules/renderer_common/frame.h"
#include "modules/renderer_common/instance_record.h"
#include "modules/renderer_common/registration.h"
#include "net/position_bus.h"
#include "objects/mesh.h"
#include "view/canvas.h"
#include "view/transforms.h"

ZT_MODULE(renderer, plot);

namespace {

enum axis_names { AXIS_X, AXIS_Y, AXIS_Y2, AXES };
enum axis_flags : uint32_t { MIN_FOLLOWS_DATA = 2, MAX_FOLLOWS_DATA = 4, GRID_LINES = 8 };
constexpr ggi_color black = {0, 0, 0, 0xffff}, white = {0xffff, 0xffff, 0xffff, 0xffff};

struct plotData {
  axis_range current[AXES];  // of this frame
  axis_range wanted[AXES];   // where nothing follows the data
  axis_range data[AXES];
  char labels[AXES][64] = {"x", "y", "y2"};
  uint32_t flags[AXES] = {0x47, 0x47, 0x47};
  char title[1024] = "Plot";
  ggi_color background = black;
  ggi_color axes = white;
  ggi_color minor_axes = white, grid = white;  // PLOT_COLOR takes them; nothing is drawn in them
  ggi_color title_text = white;
  ggi_color label_text = white;
  ggi_color other_text = white;
  uint32_t scene_shown = 0;

  ggi_color* color(char option) {
    switch (option) {
      case 'b':
        return &background;
      case 'a':
        return &axes;
      case 'g':
        return &minor_axes;
      case 'G':
        return &grid;
      case 't':
        return &title_text;
      case 'l':
        return &label_text;
      default:
        return &other_text;
    }
  }
};

constexpr instance_record<plotData> plots{"plot"};

plotData* plot_of(renderer* instance) {
  plotData* const found = plots.find(*instance);
  return found ? found : plots.make(instance, {});
}

// ---- Ranges ----

bool can_show(const vector3& v) {
  constexpr double most = 1e300;  // differences are numbers, too
  return std::abs(v.x) < most && std::abs(v.y) < most && std::abs(v.z) < most;
}

template <class Body>
void each_mesh(const view* where, Body&& body) {
  for (const MirelMesh* const mesh : all_meshes()) {
    if (mesh->visflags != 0 && !mesh->vertices.empty() && strcmp(mesh->lockview, where->name) == 0) {
      body(*mesh);
    }
  }
}

void getRange(plotData* plot, const vector3& v) {
  const double values[] = {v.x, v.y, v.z};
  for (int i = 0; i < AXES; ++i) {
    axis_range& range = plot->data[i];
    if (plot->flags[i] & MIN_FOLLOWS_DATA) range.min = std::min(range.min, values[i]);
    if (plot->flags[i] & MAX_FOLLOWS_DATA) range.max = std::max(range.max, values[i]);
  }
}

void find_ranges(plotData* plot, const view* where) {
  std::ranges::fill(plot->data, axis_range{DBL_MAX, -DBL_MAX, 0});
  bool empty = true;
  each_mesh(where, [&](const MirelMesh& mesh) {
    for (const vector3& vertex : mesh.vertices) {
      if (!can_show(vertex)) continue;
      getRange(plot, vertex);
      empty = false;
    }
  });
  for (int i = 0; i < AXES; ++i) {
    axis_range &data = plot->data[i], &range = plot->current[i];
    if (data.min > data.max) data = {0, 0, 0};
    range = plot->wanted[i];
    if (plot->flags[i] & MIN_FOLLOWS_DATA) range.min = data.min;
    if (plot->flags[i] & MAX_FOLLOWS_DATA) range.max = data.max;
    pdRoundRange(&range);
    if (empty || i == AXIS_Y2 || range.has_room()) continue;
    // Constant values lie in the middle.
    range.min -= range.step;
    range.max += range.step;
  }
}

// ---- Drawing ----

class chart {
 public:
  chart(const canvas& over, const plotData& plot, const font_glyphs& glyphs)
      : over_(over), plot_(plot), glyphs_(glyphs), x_(plot.current[AXIS_X]), y_(plot.current[AXIS_Y]) {
    const axis_range& y2 = plot.current[AXIS_Y2];
    top_ = glyphs.height * (*plot.title ? 2 : 1);
    bottom_ = over.pixels.height - glyphs.height * (*plot.labels[AXIS_X] ? 4 : 2);
    left_ = glyphs.width * (format(y_).width() + 2);
    right_ = over.pixels.width - glyphs.width * (y2.has_room() ? format(y2).width() + 2 : 2);
  }

  void draw(const view* where) const {
    std::fill_n(
        over_.pixels.data, over_.pixels.size(),
        rpix{plot_.background.r, plot_.background.g, plot_.background.b, plot_.background.a, drawn_depth});
    const int middle = over_.pixels.width / 2;
    write_centred(plot_.title, middle, glyphs_.height / 2, plot_.title_text);
    write_centred(plot_.labels[AXIS_X], middle, over_.pixels.height - 3 * glyphs_.height / 2,
                  plot_.label_text);
    render_3drect(over_, {left_, top_, drawn_depth}, right_ - left_, bottom_ - top_, pen_of(plot_.axes));
    draw_ticks();
    each_mesh(where, [this](const MirelMesh& mesh) { draw_lines(mesh); });
  }

 private:
  static numberFormatter format(const axis_range& range) { return {range.min, range.max, 0.05}; }
  static pen pen_of(const ggi_color& color) {
    return {.front = color, .hidden = color, .parts = DRAW_FRONT | DRAW_HIDDEN | DRAW_NEAR};
  }
  int column(double x) const {
    return static_cast<int>(left_ + (right_ - left_) * ((x - x_.min) / (x_.max - x_.min)));
  }
  int row(double y) const {
    return static_cast<int>(bottom_ - (bottom_ - top_) * ((y - y_.min) / (y_.max - y_.min)));
  }
  void line(int x0, int y0, int x1, int y1, const ggi_color& color) const {
    render_3dline(over_, {x0, y0, drawn_depth}, {x1, y1, drawn_depth}, pen_of(color));
  }
  void write(const char* text, int x, int y, const ggi_color& color) const {
    font_draw_rasterbuf(&glyphs_, &glyphs_, over_, x, y, drawn_depth, text, &color, &color);
  }
  void write_centred(const char* text, int x, int y, const ggi_color& color) const {
    write(text, x - static_cast<int>(strlen(text)) * glyphs_.width / 2, y, color);
  }

  void draw_ticks() const {
    const numberFormatter format_x = format(x_), format_y = format(y_);
    int free = INT_MIN;  // where the next label has room
    x_.each_tick([&](double value) {
      const int x = column(value);
      line(x, bottom_, x, bottom_ + glyphs_.height / 2, plot_.axes);
      if (plot_.flags[AXIS_X] & GRID_LINES) line(x, bottom_, x, top_, plot_.axes);
      const std::string text = format_x.toString(value);
      const int half = static_cast<int>(text.size()) * glyphs_.width / 2;
      if (x - half < free) return;
      write_centred(text.c_str(), x, bottom_ + glyphs_.height, plot_.label_text);
      free = x + half + glyphs_.width;
    });
    y_.each_tick([&](double value) {
      const int y = row(value);
      line(left_, y, left_ - glyphs_.width / 2, y, plot_.axes);
      if (plot_.flags[AXIS_Y] & GRID_LINES) line(left_, y, right_, y, plot_.axes);
      const std::string text = format_y.toString(value);
      write(text.c_str(), left_ - (static_cast<int>(text.size()) + 1) * glyphs_.width, y - glyphs_.height / 2,
            plot_.label_text);
    });
  }

  void draw_lines(const MirelMesh& mesh) const {
    if (!x_.has_room() || !y_.has_room()) return;
    for (size_t i = 1; i < mesh.lines.size(); ++i) {
      const vector3 *const from = mesh.point_at(i - 1), *const to = mesh.point_at(i);
      if (!from || !to || !can_show(*from) || !can_show(*to)) continue;
      line(column(from->x), row(from->y), column(to->x), row(to->y), mesh.color);
    }
  }

  const canvas over_;
  const plotData& plot_;
  const font_glyphs& glyphs_;
  const axis_range &x_, &y_;
  int left_, top_, right_, bottom_;  // of the frame
};

void plot_renderframe(view* where, renderer* instance, int quality) {
  frame next(where, instance, quality);
  if (!next.find_volume() || !next.find_buffers()) return;
  plotData* const plot = plot_of(instance);
  const font* const letters = font_getdefault();
  if (!plot || !letters) return;
  view_fromcamera(where);
  next.clear();
  plot->scene_shown = global_state.scene_changes;
  find_ranges(plot, where);
  for (const char* const side : {right_eye.pixels, left_eye.pixels}) {
    const canvas over(extrafield_get_byname(&instance->fields, side));
    if (over) chart(over, *plot, letters->glyphs).draw(where);
  }
}

void plot_drawoverlay(view* where, renderer*) { view_draw_infodata(where); }

// ---- Registration ----

const char* const modenames[] = {"RGB", nullptr};

renderer_type plot_type = {
    .name = "plot",
    .renderframe = plot_renderframe,
    .drawoverlay = plot_drawoverlay,
    .bus_send = bus_send_default,
    .bus_receive = bus_receive_default,
    .modenames = modenames,
};

int mod_render_plot_color(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([opts])");
  renderer* const instance = call.current_renderer();
  if (call.answered()) return 0;
  plotData* const plot = plot_of(instance);
  if (!plot) return 0;
  instance->changed |= RENDERER_CHANGED;
  while (const char option = call.option("bagGtTl")) {
    if (parse_getcolor_a(call.cursor(), plot->color(option)) != 0) return call.usage();
  }
  return call.ok();
}

cmdentry commands[] = {
    {.name = "PLOT_COLOR",
     .help = "Set the color of a plot component ([opts])",
     .handler = mod_render_plot_color},
    {},
};

// Charts are made of meshes, which change without a word to the renderers.
int follow_meshes(cmdentry*, cmd_context*, char*) {
  plots.each([](const view&, renderer* instance, const plotData* plot) {
    if (instance->type != &plot_type || plot->scene_shown == global_state.scene_changes) return;
    instance->changed |= RENDERER_CHANGED;
  });
  return 0;
}

cmdentry events[] = {
    {.name = "PlotFollowsMeshes",
     .help = "Draws charts again when their meshes change.",
     .handler = follow_meshes,
     .offset = EVENT_PRERENDER},
    {},
};

const module_table tables[] = {
    {"plot commands", commands, &plot_type.bindings.command},
    {"plot", &plot_type},
    {"plot events", events, &global_state.event},
};

}  // namespace

int mod_renderer_plot_init(void*) { return add_tables(tables); }

int mod_renderer_plot_exit(void*) {
  remove_tables(tables);
  plots.remove_all();
  return 0;
}
