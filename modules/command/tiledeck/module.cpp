// Commands that make, end and choose views, and what is written into their pictures.
#include <cstddef>
#include <cstdlib>
#include <cstring>

#include "commands/object_references.h"
#include "commands/setters.h"
#include "gui/event_loop.h"
#include "gui/font.h"
#include "gui/recording.h"
#include "gui/save_delivery.h"
#include "language/module.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/sync.h"
#include "modules/command_common/new_names.h"
#include "view/turns.h"
#include "view/view.h"

ZT_MODULE(command, tiledeck);

namespace {

int view_add(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name)");
  const std::string wanted = read_new_name(call);
  if (call.answered()) return 0;
  const std::string name = free_name(wanted, sizeof view::name - 1, view_find_view_by_name);
  if (view_create_view(name.c_str(), 0) != 0) return call.fail("Not enough memory for a view.");
  return added(call, name.c_str());
}

view* read_view(command_call& call) {
  view* where = nullptr;
  call.read("view", parse_getview, &where);
  if (!call.answered() && !where) call.invalid("view");
  return where;
}

int view_del(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(view)");
  view* const where = read_view(call);
  if (call.answered()) return 0;
  if (!viewroot->next) return call.fail("The last view has to stay.");
  view_destroy_view(where, where->widget ? 0 : 1);  // a window with widgets may hold others, too
  return call.ok();
}

int view_set(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(view)");
  view* const where = read_view(call);
  if (call.answered()) return 0;
  view_set_current(where);
  currenderer = where->current_renderer;
  sync_send_indirect(reinterpret_cast<void**>(&curview));
  sync_send_indirect(reinterpret_cast<void**>(&currenderer));
  command_turn::note_chosen_view();
  return call.ok();
}

int view_save(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "(target)");
  call.current_view();
  const std::string target = call.file("target", 2047);
  call.need_end();
  if (call.answered()) return 0;
  view* const where = draw_current_view();
  if (!where) return call.fail("The view or its volume has ended.");
  if (save_view_picture(where, target.c_str()) != 0) return call.fail("The picture was not saved.");
  rc_set_int(context, 0);
  return call.ok();
}

int view_record(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([plug-in])", command_call::optional);
  view* const where = call.current_view();
  const std::string plugin = call.rest() ? call.word(255, "plug-in") : "";
  if (call.answered()) return 0;
  const bool recorded = where->save_handle;
  view_stop_recording(where);
  if (plugin.empty()) return recorded ? call.ok() : call.fail("Nothing is recorded.");
  where->save_handle = module_save_open(plugin.c_str(), nullptr, nullptr, where, curvoxelfield);
  return where->save_handle ? call.ok() : call.fail("HELP SAVE lists what can record.");
}

int list_fonts(command_call& call) {
  tcp_connection* const reply = call.context()->reply;
  const font* each;
  for (int n = 0; (each = font_find_bynumber(n)); ++n) {
    tcp_printf(reply, "300-%d %s %dx%d\n", n, each->name, each->glyphs.width, each->glyphs.height);
  }
  tcp_printf(reply, "300 End of List.\n");
  return 0;
}

int view_font(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([-d] [number])", command_call::optional);
  bool for_all = false;
  while (call.option("d")) for_all = true;
  if (call.answered()) return 0;
  if (!call.rest()) return list_fonts(call);
  view* const where = for_all ? nullptr : call.current_view();
  font* const chosen = font_find_bynumber(call.int_in(0, INT32_MAX, "number"));
  if (!call.answered() && !chosen) call.invalid("number");
  if (call.answered()) return 0;
  if (for_all) {
    global_state.text_font = chosen;
    view_mark_all_for_disp_with(VIEW_MERGE);
  } else {
    where->font = chosen;
    sync_send_bytes(where, &where->font, sizeof(void*));
    where->changed |= VIEW_MERGE;
  }
  return call.ok();
}

int view_dataline(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(line [text])");
  view* const where = call.current_view();
  const uint32_t line = call.uint_in(0, 9, "line=0..9");
  if (call.answered()) return 0;
  const auto text = call.next_text(1023);
  free(where->datalines[line]);
  where->datalines[line] = text ? strdup(text->c_str()) : nullptr;
  where->changed |= VIEW_MERGE;
  return call.ok();
}

cmdentry commands[] = {
    cmd_section("# Views"),
    {"VIEW_ADD", "Make a new view (name)", view_add},
    {"VIEW_DEL", "End a view (view)", view_del},
    {"VIEW_SET", "Choose the current view (view)", view_set},
    {.name = "VIEW_BACKGROUND",
     .help = "Show or set the colour behind everything ([red green blue])",
     .handler = tcp_cmd_color,
     .value = &curview,
     .offset = offsetof(view, background),
     .view_flags = VIEW_MERGE},
    {"VIEW_SAVE", "Save the view's picture to a file, a printer or an archive (target)", view_save},
    {"VIEW_RECORD", "Record the view, or end that ([plug-in])", view_record},

    cmd_section("# Text in views"),
    {"VIEW_FONT", "List the fonts, or choose that of the view ([-d] [number])", view_font},
    {"VIEW_DATALINE", "Set a line of text that the view shows (line [text])", view_dataline},
    {},
};

}  // namespace

ZT_COMMAND_MODULE(tiledeck, commands)
