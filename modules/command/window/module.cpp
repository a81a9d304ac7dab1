// Windows of the program: scripts build their consoles in them.
#include "language/module.h"
#include "commands/command_call.h"
#include "commands/object_references.h"
#include "gui/recording.h"
#include "gui/save_delivery.h"
#include "gui/window.h"
#include "gui/window_placement.h"
#include "modules/command_common/new_names.h"

ZT_MODULE(command, window);

namespace {

constexpr size_t longest_name = 31;

window* read_window(command_call& call) {
  window* which = nullptr;
  call.read("window", parse_getwindow, &which);
  if (!call.answered() && !which) call.invalid("window");
  return which;
}

int window_add(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name width height [x y])");
  const std::string wanted = read_new_name(call);
  const int width = call.int_in(1, ggi_largest_size, "width=1..16384");
  const int height = call.int_in(1, ggi_largest_size, "height=1..16384");
  const int x = call.int_in(-ggi_largest_size, ggi_largest_size, "x=-16384..16384", window_unplaced);
  const int y = call.int_in(-ggi_largest_size, ggi_largest_size, "y=-16384..16384", window_unplaced);
  if (call.answered()) return 0;
  window* const made = window_allocate(free_name(wanted, longest_name, window_find_by_name).c_str());
  if (window_create_visual(made) != 0) {
    window_free(made);
    return call.fail("The window cannot be opened.");
  }
  window_resize(made, width, height);
  if (x != window_unplaced && y != window_unplaced) window_move(made, x, y);
  ggiFlush(made->visual);  // shows it, although nothing is in it yet
  window_set_current(made);
  return added(call, made->name);
}

int window_size(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(window width height)");
  window* const which = read_window(call);
  const int width = call.int_in(1, ggi_largest_size, "width=1..16384");
  const int height = call.int_in(1, ggi_largest_size, "height=1..16384");
  if (call.answered()) return 0;
  window_resize(which, width, height);
  return call.ok();
}

int window_del(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(window)");
  window* const which = read_window(call);
  if (call.answered()) return 0;
  window_destroy(which);
  return call.ok();
}

int rename_window(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(window name)");
  window* const which = read_window(call);
  const std::string wanted = read_new_name(call);
  if (call.answered()) return 0;
  const auto is_taken = [=](const char* name) {
    const window* const other = window_find_by_name(name);
    return other && other != which;
  };
  window_rename(which, free_name(wanted, longest_name, is_taken).c_str());
  return added(call, which->name);
}

int window_state(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(window iconify/maximize/restore)");
  window* const which = read_window(call);
  const std::string wanted = call.word(longest_name, "iconify/maximize/restore");
  if (call.answered()) return 0;
  constexpr struct {
    const char* name;
    void (*change)(window* which);
  } states[] = {{"iconify", window_iconify}, {"maximize", window_maximize}, {"restore", window_deiconify}};
  for (const auto& state : states) {
    if (wanted != state.name) continue;
    state.change(which);
    return call.ok();
  }
  return call.invalid("iconify/maximize/restore");
}

int window_place(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(window reference side [edges])");
  window *which = nullptr, *reference = nullptr;
  call.read("window", parse_getwindow, &which);
  call.read("reference", parse_getwindow, &reference);
  const std::string side = call.word(6, "side=NSWEAB");
  const int orient = window_relorient_parse_pos_string(side.c_str());
  if (!call.answered() && orient < 0) call.invalid("side=NSWEAB");
  const std::string edges = call.rest() ? call.word(5, "edges=NSWE-") : "";
  const int alignment = window_relorient_parse_align_string(edges.c_str());
  if (!call.answered() && alignment < 0) call.invalid("edges=NSWE-");
  if (call.answered()) return 0;
  if (!which || !reference || which == reference) return call.fail("A window is placed beside another one.");
  which->orient = static_cast<uint32_t>(orient | alignment);
  which->orient_ref = reference;
  window_reorient(reference);
  return call.ok();
}

int window_record(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(window [plug-in])");
  window* const which = read_window(call);
  const std::string plugin = call.rest() ? call.word(255, "plug-in") : "";
  if (call.answered()) return 0;
  const bool recorded = which->save_plugin;
  window_stop_recording(which);
  if (plugin.empty()) return recorded ? call.ok() : call.fail("Nothing is recorded.");
  which->save_plugin = module_save_open(plugin.c_str(), nullptr, which, nullptr, curvoxelfield);
  return which->save_plugin ? call.ok() : call.fail("HELP SAVE lists what can record.");
}

cmdentry commands[] = {
    {"WINDOW_ADD", "Open a window (name width height [x y])", window_add},
    {"WINDOW_SIZE", "Give a window another size (window width height)", window_size},
    {"WINDOW_RENAME", "Give a window another name and title (window name)", rename_window},
    {"WINDOW_STATE", "Iconify, maximize or restore a window (window iconify/maximize/restore)", window_state},
    {"WINDOW_DEL", "Close a window (window)", window_del},
    {"WINDOW_RECORD", "Record a window, or end that (window [plug-in])", window_record},
    {"WINDOW_PLACE", "Keep a window beside another one (window reference side [edges])", window_place},
    {},
};

}  // namespace

ZT_COMMAND_MODULE(window, commands)
