// The renderer "Rasterbuf": shows a picture that is already there, such as the buffer of another view, moved,
// turned, sheared or in another size.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>
#include <vector>

#include "commands/command_call.h"
#include "core/global_state.h"
#include "core/tokenise.h"
#include "gui/view_overlays.h"
#include "language/results.h"
#include "modules/renderer_common/frame.h"
#include "modules/renderer_common/instance_record.h"
#include "modules/renderer_common/registration.h"
#include "view/transforms.h"
#include "volume/field_access.h"

ZT_MODULE(renderer, rasterbuf);

namespace {

enum own_flags : uint32_t {
  IGNORES_ZOOM = 0x10000,    // "Priv0"
  IGNORES_ASPECT = 0x20000,  // "Priv1"
};

struct rasterbuf_settings {
  std::string field = "Source";
  double position[2] = {0, 0};          // in the field, in pixels
  double directions[4] = {1, 0, 0, 1};  // from a pixel to the next in its row, and in its column
  double origin[2] = {0, 0};            // where the view shows that position, as parts of its size
  uint32_t shown = 0;                   // stamp of the field in the last frame
};

constexpr instance_record<rasterbuf_settings> records{"Rasterbuf"};

rasterbuf_settings* rasterbuf_getdata(renderer* instance) {
  rasterbuf_settings* const found = records.find(*instance);
  return found ? found : records.make(instance, {});
}

// ---- The picture ----

bool belongs_to(const view& where, const renderer& instance, const extrafield* field) {
  for (extrafield* list : {where.fields, instance.fields}) {
    if (extrafield_get_byname(&list, field->name) == field) return true;
  }
  return false;
}

// 16 binary places, as far as sums of them stay within 64 bits.
int64_t to_steps(double pixels) {
  constexpr double most = 1LL << 44;
  return std::llround(std::max(-most, std::min(pixels * 65536, most)));
}

void rasterbuf_renderframe(view* where, renderer* instance, int quality) {
  frame next(where, instance, quality);
  if (!next.find_volume() || !next.find_buffers()) return;
  rasterbuf_settings* const settings = rasterbuf_getdata(instance);
  if (!settings) return;
  const extrafield* const field = field_get(settings->field.c_str(), GF_RENDERER, instance);
  picture<rpix> source(field);
  if (!source) return;
  settings->shown = field->version;
  // Before it is drawn over.
  std::vector<rpix> copy;
  if (source.data == picture<rpix>(instance->fields, right_eye.pixels).data) {
    copy.assign(source.data, source.data + source.size());
    source.data = copy.data();
  }

  view_fromcamera(where);
  const double zoom = instance->flags & IGNORES_ZOOM ? 1 : where->zoom;
  const vector3 aspect = instance->flags & IGNORES_ASPECT ? vector3{1, 1, 1} : where->aspect;
  const double* const directions = settings->directions;
  const int64_t right[] = {to_steps(directions[0] / zoom * aspect.x),
                           to_steps(directions[1] / zoom * aspect.x)};
  const int64_t down[] = {to_steps(directions[2] / zoom * aspect.y),
                          to_steps(directions[3] / zoom * aspect.y)};
  const int column = static_cast<int>(where->width * settings->origin[0]);
  const int row = static_cast<int>(where->height * settings->origin[1]);

  next.draw_flat([&](int y, int step, rpix* pixels, rvox*) {
    const auto start = [&](int i) {
      return to_steps(settings->position[i]) + (y - row) * down[i] - column * right[i];
    };
    int64_t from_x = start(0), from_y = start(1);
    for (int x = 0; x < where->width; x += step, from_x += step * right[0], from_y += step * right[1]) {
      const int64_t i = from_x >> 16, j = from_y >> 16;
      if (i < 0 || j < 0 || i >= source.width || j >= source.height) continue;
      pixels[x] = source(static_cast<int>(i), static_cast<int>(j));
    }
  });
}

void rasterbuf_drawoverlay(view* where, renderer* instance) {
  if (!renderer_get_defaultfield(instance)) return;
  view_draw_infodata_basics(where);
  view_draw_infodata_mousemodes(where, 5, 23);
  view_draw_record(where);
  view_draw_configured(where);
}

// ---- Commands ----

const char* const modenames[] = {"Field", nullptr};

renderer_type rasterbuf_type = {
    .name = "Rasterbuf",
    .renderframe = rasterbuf_renderframe,
    .drawoverlay = rasterbuf_drawoverlay,
    .modenames = modenames,
};

// A command that tells a setting when nothing is given, else changes it.
class setting_call : public command_call {
 public:
  setting_call(const cmdentry* row, cmd_context* context, char* args, const char* synopsis_text)
      : command_call(row, context, args) {
    if (!currenderer || currenderer->type != &rasterbuf_type) {
      fail("Command not valid for this renderer.");
      return;
    }
    settings_ = rasterbuf_getdata(currenderer);
    if (!settings_) fail("Can't get extradata.");
    synopsis(synopsis_text, optional);
    asks_ = !rest();
  }
  rasterbuf_settings* operator->() const { return settings_; }
  bool asks() const { return asks_; }

  int tell(const char* text) {
    if (!answered()) rc_set_string(context(), settings_->field.c_str());
    return ok(text);
  }
  template <size_t Count>
  int tell(const double (&values)[Count], int places) {
    std::string text;
    for (const double value : values) {
      char number[400];
      snprintf(number, sizeof number, "%s%.*f", text.empty() ? "" : " ", places, value);
      text += number;
    }
    return tell(text.c_str());
  }
  int take() {
    if (!answered()) currenderer->changed = RENDERER_CHANGED;
    return ok();
  }
  template <size_t Count>
  int take(double (&values)[Count]) {
    for (double& value : values) {
      if (!answered() && parse_getdouble(cursor(), &value) != 0) usage();
    }
    return take();
  }

 private:
  rasterbuf_settings* settings_ = nullptr;
  bool asks_ = false;
};

int mod_render_rasterbuf_field(cmdentry* row, cmd_context* context, char* args) {
  setting_call call(row, context, args, "fieldpath");
  if (call.answered()) return 0;
  if (call.asks()) return call.tell(call->field.c_str());
  const auto path = call.next_word(255);
  if (!path) return call.usage();
  call->field = *path;
  return call.take();
}

int mod_render_rasterbuf_pos(cmdentry* row, cmd_context* context, char* args) {
  setting_call call(row, context, args, "x y");
  if (call.answered()) return 0;
  return call.asks() ? call.tell(call->position, 2) : call.take(call->position);
}

int mod_render_rasterbuf_dir(cmdentry* row, cmd_context* context, char* args) {
  setting_call call(row, context, args, "x y");
  if (call.answered()) return 0;
  return call.asks() ? call.tell(call->directions, 3) : call.take(call->directions);
}

int mod_render_rasterbuf_vieworigin(cmdentry* row, cmd_context* context, char* args) {
  setting_call call(row, context, args, "x y");
  if (call.answered()) return 0;
  if (call.asks()) return call.tell(call->origin, 2);
  const double x = call.double_in(0, 1, "x=0..1");
  if (!call.answered()) call->origin[0] = x;
  const double y = call.double_in(0, 1, "y=0..1");
  if (!call.answered()) call->origin[1] = y;
  return call.take();
}

cmdentry commands[] = {
    {.name = "RB_FIELD",
     .help = "Set the field to render (fieldpath)",
     .handler = mod_render_rasterbuf_field},
    {.name = "RB_POS",
     .help = "Set the starting position on the field to render (x y)",
     .handler = mod_render_rasterbuf_pos},
    {.name = "RB_DIR",
     .help = "Set direction for next pixel on the field to render (lx ly dx dy)",
     .handler = mod_render_rasterbuf_dir},
    {.name = "RB_VIEWORIGIN",
     .help = "Set the starting position on the field to render (x y)",
     .handler = mod_render_rasterbuf_vieworigin},
    {},
};

// Fields change without a word to the renderers, as the pictures of other views do. Those of the same view
// change with every frame.
int follow_fields(cmdentry*, cmd_context*, char*) {
  records.each([](const view& where, renderer* instance, const rasterbuf_settings* settings) {
    if (instance->type != &rasterbuf_type) return;
    const extrafield* const field = field_get(settings->field.c_str(), GF_RENDERER, instance);
    if (!field || field->version == settings->shown || belongs_to(where, *instance, field)) return;
    instance->changed |= RENDERER_CHANGED;
  });
  return 0;
}

cmdentry events[] = {
    {.name = "RasterbufFollowsField",
     .help = "Draws pictures again when those that they show change.",
     .handler = follow_fields,
     .offset = EVENT_POSTRENDER},
    {},
};

const module_table tables[] = {
    {"RB special commands", commands, &rasterbuf_type.bindings.command},
    {"Rasterbuf", &rasterbuf_type},
    {"RB events", events, &global_state.event},
};

}  // namespace

int mod_renderer_rasterbuf_init(void*) { return add_tables(tables); }

int mod_renderer_rasterbuf_exit(void*) {
  remove_tables(tables);
  records.remove_all();
  return 0;
}
