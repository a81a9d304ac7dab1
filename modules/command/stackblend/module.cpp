// Commands for the renderers of a view: which there are, how each draws, and its colour table.
#include "language/module.h"
#include <unistd.h>
#include <algorithm>
#include <cstddef>
#include <cstring>

#include "commands/object_references.h"
#include "commands/setters.h"
#include "core/paths.h"
#include "language/reply.h"
#include "modules/command_common/new_names.h"
#include "view/view.h"
#include "volume/sets.h"

ZT_MODULE(command, stackblend);

namespace {

int renderer_changed(command_call& call, view* where, renderer* instance) {
  instance->changed |= RENDERER_CHANGED;
  where->changed |= VIEW_RERENDER;
  return call.ok();
}

int renderer_add(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name)");
  view* const where = call.current_view();
  const std::string wanted = read_new_name(call);
  if (call.answered()) return 0;
  const std::string name = free_name(wanted, sizeof renderer::name - 1, [where](const char* candidate) {
    return view_renderer_get_byname(where, candidate) != nullptr;
  });
  if (view_renderer_create_add(where, name.c_str()) != 0)
    return call.fail("Not enough memory for a renderer.");
  where->changed |= VIEW_RERENDER;
  return added(call, name.c_str());
}

// The view and its renderer instance that the next word names.
struct chosen_renderer {
  view* where = nullptr;
  renderer* instance = nullptr;
  explicit chosen_renderer(command_call& call) {
    call.read("renderer", parse_getrenderer, &instance, &where);
    if (!call.answered() && !instance) call.invalid("renderer");
  }
};

int renderer_del(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(renderer)");
  const auto [where, instance] = chosen_renderer(call);
  if (call.answered()) return 0;
  if (!where->renderers->next) return call.fail("The last renderer of a view has to stay.");
  rendererlist_del(&where->renderers, instance);
  const renderer* const current =
      where->current_renderer == instance ? where->renderers->instance : where->current_renderer;
  view_renderer_set_current(where, current->name);  // which also announces the new list
  renderer_destroy(instance);
  where->changed |= VIEW_MERGE;
  return call.ok();
}

int renderer_set(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(renderer)");
  const auto [where, instance] = chosen_renderer(call);
  if (call.answered()) return 0;
  view_renderer_set_current(where, instance->name);
  where->changed |= VIEW_MERGE;  // what lies over the picture is the current one's
  return call.ok();
}

int renderer_move(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(renderer position)");
  const auto [where, instance] = chosen_renderer(call);
  const int position = call.int_in(0, INT32_MAX, "position");
  if (call.answered()) return 0;
  rendererlist_movetopos(&where->renderers, instance, position);
  view_renderer_set_current(where, where->current_renderer->name);  // announces the new order
  where->changed |= VIEW_MERGE;
  return call.ok();
}

// The name is also the result.
int list_end(command_call& call, const char* current) {
  rc_set_string(call.context(), current);
  tcp_printf(call.context()->reply, "300 End of List.\n");
  return 0;
}

int renderer_type_command(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([name])", command_call::optional);
  renderer* const instance = call.current_renderer();
  if (call.answered()) return 0;
  if (!call.rest()) {
    renderer_list(nullptr, context->reply);
    return list_end(call, renderer_show(nullptr, instance));
  }
  // Kept where the new type has it, too; but where there is only one, nobody has chosen it.
  const bool had_choice = strcmp(rm2string(instance, 1), "-") != 0;
  const std::string mode = rm2string(instance, had_choice ? instance->rendermodenum : -1);
  const std::string name = call.word(127, "name");
  if (call.answered()) return 0;
  if (renderer_select(nullptr, name.c_str(), instance) != 0) return call.invalid("no such renderer type");
  instance->rendermodenum = string2rm(instance, mode.c_str(), 0, 0);
  return renderer_changed(call, curview, instance);
}

int renderer_mode(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([name|*NEXT*])", command_call::optional);
  renderer* const instance = call.current_renderer();
  if (call.answered()) return 0;
  if (!call.rest()) {
    const char* const* const names = instance->type ? instance->type->modenames : nullptr;
    for (int i = 0; names && names[i]; ++i) tcp_printf(context->reply, "300-%s\n", names[i]);
    return list_end(call, rm2string(instance, instance->rendermodenum));
  }
  const std::string name = call.word(127, "name");
  if (call.answered()) return 0;
  const int mode = string2rm(instance, name.c_str(), -1, instance->rendermodenum);
  if (mode < 0) return call.invalid("no such mode");
  instance->rendermodenum = mode;
  return renderer_changed(call, curview, instance);
}

int clut_load_command(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(file)");
  renderer* const instance = call.current_renderer();
  const std::string name = call.file("file");
  if (call.answered()) return 0;
  char path[1024] = "";
  if (name.starts_with('/')) {
    zt_strncpy(path, name.c_str(), sizeof path);
  } else {
    getfilepath(shared_data_path, ("clut/" + name).c_str(), R_OK, path, sizeof path);
  }
  clut_color difference;
  switch (clut_load(instance, path, &difference)) {
    case 0:
      break;
    case 1:
      return call.fail("Colour table not found.");
    default:
      return call.fail("A colour table is a binary PPM file of 512 x 512 colours with 16 bits a channel.");
  }
  instance->changed |= RENDERER_CHANGED;
  curview->changed |= VIEW_RERENDER;
  rc_set_color(context, difference.r, difference.g, difference.b);
  return call.color(&difference.r);
}

// The column in which a grey value is shown; the first and the last one take what lies outside the window.
uint32_t column_of(double grey, const value_range& window) {
  const double width = window.max - window.min;
  return width > 0 ? static_cast<uint32_t>(std::clamp((grey - window.min) / width, 0.0, 1.0) * 511) : 0;
}

int clut_alpha(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([-g] classes from to alpha)");
  renderer* const instance = call.current_renderer();
  bool greys = false;
  while (call.option("g")) greys = true;
  const uint32_t classes = call.class_set("classes");
  uint32_t from = 0, to = 0;
  if (greys) {
    const double lowest = call.double_in(-1e9, 1e9, "from"),
                 highest = call.double_in(lowest, 1e9, "to=from..");
    if (call.answered()) return 0;
    from = column_of(lowest, instance->gwindow);
    to = column_of(highest, instance->gwindow);
  } else {
    from = call.uint_in(0, 511, "from=0..511");
    to = call.uint_in(from, 511, "to=from..511");
  }
  const auto alpha = static_cast<uint16_t>(call.uint_in(0, 65535, "alpha=0..65535"));
  if (call.answered()) return 0;
  for (size_t c = 0; c < 512; ++c) {  // both sets of rows for the 256 classes
    if (!(sets[c % 256] & classes)) continue;
    for (size_t column = from; column <= to; ++column) instance->clut[512 * c + column].a = alpha;
  }
  return renderer_changed(call, curview, instance);
}

cmdentry commands[] = {
    cmd_section("# Renderers of the current view"),
    {"RENDERER_ADD", "Add a renderer to the view (name)", renderer_add},
    {"RENDERER_DEL", "End a renderer (renderer)", renderer_del},
    {"RENDERER_SET", "Choose the current renderer (renderer)", renderer_set},
    {"RENDERER_MOVE", "Choose what a renderer is drawn over (renderer position)", renderer_move},
    {"RENDERER_TYPE", "List the types, or choose that of the renderer ([name])", renderer_type_command},
    {"RENDERER_MODE", "List the modes, or choose that of the renderer ([name])", renderer_mode},

    cmd_section("# Colour tables"),
    {"CLUT_LOAD", "Load the renderer's colour table (file)", clut_load_command},
    {"CLUT_ALPHA", "Set the opacity of colours ([-g] classes from to alpha)", clut_alpha},
    {.name = "CUTBORDERCOLOR",
     .help = "Show or set the colour of lines on cuts ([red green blue alpha])",
     .handler = tcp_cmd_color_a,
     .value = &currenderer,
     .offset = offsetof(renderer, cutcolor),
     .view_flags = VIEW_RERENDER},
    {},
};

}  // namespace

ZT_COMMAND_MODULE(stackblend, commands)
