#include "commands/table.h"

#include "commands/handlers.h"
#include "commands/setters.h"
#include "core/global_state.h"
#include "core/paths.h"
#include "language/bindings.h"
#include "language/vars.h"
#include "platform/gii.h"
#include "processing/region_growing.h"

namespace {

cmdentry commands[] = {
    cmd_section("# Help system"),
    {"HELP", "Shows help texts for commands/modules/etc.", tcp_cmd_help},
    {"MAN", "Shows a man page for a given command (cmd)", tcp_cmd_man},
    {"APROPOS", "Shows all commands whose short help text matches the given string.(keyword)",
     tcp_cmd_apropos},
    {"APORPOS", "Common typo, see APROPOS", tcp_cmd_apropos},

    cmd_section("# Variables"),
    {"DECLARE", "Declare a variable (type $var)", tcp_cmd_declare},
    {"UNDECLARE", "Explicitly undeclare a variable ($var).", tcp_cmd_undeclare},
    {"BFS", "Breadth first search (startvoxel [onlysteps])", tcp_cmd_bfs},

    cmd_section("# Synchronization"),
    {"SYNC", "Synchronize properties of renderers/views/etc. (add/del/show [opts])", tcp_cmd_sync},

    cmd_section("# Finding voxels"),
    {"FINDVOXEL", "Search for voxels (i/d/g/c range).", tcp_cmd_findvoxel},
    {"FINDVOXELCUBE", "Find the smalled cube containing given voxels (i/d/g/c range).",
     tcp_cmd_findvoxelcube},

    cmd_section("# control structures"),
    {.name = "QUITPROGRAM",
     .help = "Quit zemtal (returncode)",
     .handler = tcp_cmd_integer,
     .value = &global_state.quit,
     .minimum = -1,
     .maximum = 255},

    cmd_section("#  conditions and jumps"),
    {"IF", "Execute command if condition is true (cond)", tcp_cmd_if},
    {"ELSE", "Execute command if last if condition was false.(command)", tcp_cmd_else},
    {"GOTO", "Jump in a macro file (label)", tcp_cmd_goto},
    {"EVAL", "Evaluate parameters as if they had been entered as a command (command)", tcp_cmd_eval},

    cmd_section("#  loops"),
    {"{", "Open a loop block (name [condition]).", tcp_cmd_loop_open},
    {"}", "Close a loop block (name [iterator] [condition]).", tcp_cmd_loop_close},
    {"BREAK", "Break out of a loop block ([label])", tcp_cmd_loop_break},
    {"CONTINUE", "Restart a loop block ([name])", tcp_cmd_loop_continue},
    {"CASE", "Case label - ignored when encountered ([label])", tcp_cmd_loop_case},

    cmd_section("#  macros/subroutines"),
    {"MACRO", "Run a macro (macro_path)", tcp_cmd_runmacro},
    {"!", "Run a macro (macro_path)", tcp_cmd_runmacro},
    {"CALL", "Run a function with parameters (func(knobs))", tcp_cmd_call},
    {"FUNCTION", "Declare a function with parameters (name(knobs...))", tcp_cmd_function},
    {"SCHEDULE", "Execute command later.(command)", tcp_cmd_schedule},
    {"RETURN", "Return from this function, giving a result (returncode)", tcp_cmd_return},
    {"QUIT", "Quit this connection ([returncode])", tcp_cmd_quit},
    {"EXIT", "Exit application immediately ([returncode])", tcp_cmd_exit},
    {"SCRIPTCACHE_FLUSH", "Flush the scripting cache", tcp_cmd_scriptcache_flush},
    {"SCRIPT_OUTPUT", "Set the file to which script outputs get logged (path)", tcp_cmd_script_output},

    cmd_section("# (Un)registering new commands/keys/mouse actions"),
    {"REGISTER", "Register a macro to a key/mouse/cmd (resname [opts] scope type ...)", tcp_cmd_register},
    {"UNREGISTER", "Unregister a key/mouse/cmd (resname scope type ...)", tcp_cmd_unregister},
    {"RESFLAGS", "Set ressource flags (resname scope type flags)", tcp_cmd_resflags},

    {"ALLOW", "Allow usage of a given feature.", tcp_cmd_allow},

    cmd_section("# Handling sessions"),
    {"SESSION_SHOW", "Show current session parameters ([sessionid])", tcp_cmd_session_show},
    {"SESSION_CHECK", "Check whether a session could be established for (user)", tcp_cmd_session_check},
    {"SESSION_ADD", "Add a session entry ([flags] [user])", tcp_cmd_session_add},
    {"SESSION_SET", "Set current session parameters ([-opts])", tcp_cmd_session_set},

    cmd_section("# loading and saving data"),
    {"LOAD", "Load a volume file or a set of stacked images ([opts] filename)", tcp_cmd_load},
    {"MERGE", "Merge a file into the current volume (filename)", tcp_cmd_merge},
    {"MERGECLASS", "Merge a class file ([-oxasmM] filename)", tcp_cmd_mergeclass},
    {"MERGEROI", "Merge a .roi file ([-oxasmM] class filename)", tcp_cmd_mergeroi},
    {"MERGEGREY", "Merge a grey file ([-oxasmM] filename)", tcp_cmd_mergegrey},
    {"LOAD_SLICES", "Load the slices of the current volume ([opts])", tcp_cmd_load_slices},
    {"SAVE", "Save the current volume as a 3D32 file ([opts] filename)", tcp_cmd_save},
    {"SAVEP5", "Save a stack of P5 images ([-f] [-s] filename)", tcp_cmd_saveP5},
    {"SAVECLASS", "Save a CLASS file ([-i] filename)", tcp_cmd_saveclass},
    {"SAVEGREY", "Save a GREY16 file ([-n] filename)", tcp_cmd_savegrey},

    cmd_section("# simple debugging IO"),
    {"ECHO", "Echo a comment to the current view (text).", tcp_cmd_echo},
    {"CECHO", "Echo a comment to the console (text).", tcp_cmd_cecho},
    {"DEBUG", "Echo a comment standard error channel ([opts] text).", tcp_cmd_debug},
    {"TIME", "Execute command and return runtime (command)", tcp_cmd_time},
    {"CAPTION", "Echo a comment to the current view at next render (text)", tcp_cmd_caption},
    {"WAITBAR", "Set the waitbar title ([opts])", tcp_cmd_waitbar},
    {"MULTICAST", "Echo a string to the multicast Mirel status channel.(string)", tcp_cmd_multicast},
    {"MULTICAST_HANDLER",
     "Set a command to handle information from the multicast Mirel status channel.(string)",
     tcp_cmd_multicast_handler},
    {"MGI", "Output text from an Mirel Gateway Interface script ([opts] text).", tcp_cmd_mgi},

    cmd_section("# Input management"),
    {"GETINPUT", "Get input ([wait])", tcp_cmd_getinput},
    {"EVENT_INJECT", "Add an event to the input system ([opts] type [typeopts])", tcp_cmd_event_inject},
    {"INPUT_ADD", "Add a GGI input to the input system (name helptext inputspec)", tcp_cmd_input_add},
    {"INPUT_DEL", "Remove a GGI input from the input system (name)", tcp_cmd_input_del},
    {"SELECTION_SET", "Set the selection content (text)", tcp_cmd_selection_set},
    {"CLIPBOARD_SET", "Set the clipboard content (text)", tcp_cmd_clipboard_set},

    cmd_section("# waiting"),
    {"USLEEP", "Sleep/wait for given time (microseconds)", tcp_cmd_usleep},
    {"TIMER_ADD", "Add a timer event. ([opts] interval command)", tcp_cmd_timer_add},
    {"TIMER_DEL", "Remove a timer event. (id)", tcp_cmd_timer_del},
    {"TIMER_EVENT", "Add a timer event to be catched by WIDGET_TIMER. ([opts] interval)",
     tcp_cmd_timer_event},

    cmd_section("# running external programs"),
    {"SPAWNPROCESS", "Spawn an external process (commandline)", tcp_cmd_spawnprocess},
    {"SPAWN_BGTASK", "Spawn an external process in the background (commandline)", tcp_cmd_spawn_bgtask},
    {"VARFROMPROCESS", "Read a variable from the output of an external process (var commandline).",
     tcp_cmd_varfromprocess},
    {"CECHOPROCESS", "CECHO output of an external process (commandline).", tcp_cmd_cechoprocess},
    {"PLAYAUDIO", "Play the given Mirel sound (soundname)", tcp_cmd_playaudio},
    {"FILE_VIEW", "View a file via the OS registered applications (filename)", tcp_cmd_file_view},

    cmd_section("# Font management"),
    {"FONT_LOAD_TTF", "Load a TTF as a font (name path px py)", cmd_font_load_ttf},
    {},
};

// Long operations look for it.
int intcommand_key_escape(keyentry*, const gii_key_event*, input_point,
                          const std::shared_ptr<auth_session>&) {
  global_state.escape = 1;
  return 1;
}

keyentry keys[] = {
    {.name = "ESC", .key = gii_escape, .help = "Escape from a command.", .handler = intcommand_key_escape},
    {}};

void owner() { intcommand_init(); }

}  // namespace

int intcommand_init() {
  command_register(&global_state.command, "internal", commands, owner, RESOURCE_ACTIVE | RESOURCE_VISIBLE,
                   500);
  keys_register(&global_state.key, "internal", keys, owner, RESOURCE_ACTIVE | RESOURCE_VISIBLE, 500);
  var_scope* const internal = var_find_scope_inscope(rootscope, "$root.module.internal", nullptr);
  if (!internal) {
    debug_printf(LOG_SYS_INITEXIT, LOG_SEV_ERROR, "intcommand_init:Can't access global scope.\n");
    return 1;
  }
  bfs_init(internal);
  if (!find_installed_file("macros").empty()) return 0;
  debug_printf(LOG_SYS_INITEXIT, LOG_SEV_ERROR, "intcommand_init:Can't find macro path.\n");
  return 1;
}
