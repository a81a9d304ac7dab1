// Widgets by commands: scripts build the contents of windows.
//
// A new kind is a function that reads its arguments and makes it, and a row with widget_add<that function>.
// The options for the place, the stretching and the command are the same for all.
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <ctime>

#include "commands/object_references.h"
#include "core/paths.h"
#include "core/tokenise.h"
#include "gui/event_loop.h"
#include "gui/widgets/control.h"
#include "gui/widgets/frames.h"
#include "gui/widgets/meters.h"
#include "gui/widgets/overlays.h"
#include "gui/widgets/stock.h"
#include "gui/widgets/view_widgets.h"
#include "gui/window.h"
#include "gui/window_placement.h"
#include "images/colorframe.h"
#include "language/input_vars.h"
#include "language/module.h"
#include "modules/command_common/new_names.h"
#include "view/view.h"

ZT_MODULE(command, widget);

namespace {

constexpr size_t longest_name = 31, longest_text = 4095;

ggi_widget* find_widget(const char* name) {
  const varentry* const all = var_var_find_inscope(rootscope, "widget");
  const varentry* const found =
      all && all->has_scope() ? var_var_find_inscope(all->as_scope(), name) : nullptr;
  return found && found->methods == widget_methods ? static_cast<ggi_widget*>(found->funcarg) : nullptr;
}

// ---- The kinds ----

std::string read_text(command_call& call) { return call.next_text(longest_text).value_or(""); }

ggi_widget* make_view(command_call& call) {
  view* shown = nullptr;
  call.read("view", parse_getview, &shown);
  if (!call.answered() && !shown) call.invalid("view");
  return call.answered() ? nullptr : ggiWidgetCreateViewWidget(shown);
}

ggi_widget* make_label(command_call& call) {
  const auto text = call.next_text(longest_text);
  return ggiWidgetCreateMRLabel(text ? text->c_str() : nullptr);
}

ggi_widget* make_message(command_call& call) {
  const int columns = call.int_in(1, 1000, "columns=1..1000");
  const std::string text = read_text(call);
  return call.answered() ? nullptr : ggiWidgetCreateMessage(text.c_str(), columns);
}

ggi_widget* make_button(command_call& call) { return ggiWidgetMakeTextbutton(read_text(call).c_str()); }

ggi_widget* make_text(command_call& call) {
  const int columns = call.int_in(1, 1000, "columns=1..1000");
  const int most = call.int_in(1, longest_text, "length=1..4095", 1023);
  const std::string text = read_text(call);
  return call.answered() ? nullptr : ggiWidgetCreateText(text.c_str(), columns, most);
}

// A picture of the shared data by its name there, or a path.
std::string find_picture(const std::string& name) {
  char path[1024];
  const std::string shared = "images/widget/" + name;
  return getfilepath(shared_data_path, shared.c_str(), R_OK, path, sizeof path) ? path : name;
}

// The same, but a file where the path leads comes first.
std::string picture_path(command_call& call) {
  const std::string name = call.file("file");
  return access(name.c_str(), R_OK) == 0 ? name : find_picture(name);
}

// Null when the command has been answered.
ggi_colorframe* load_picture(command_call& call, const std::string& path) {
  if (call.answered()) return nullptr;
  ggi_colorframe* picture = ggi_colorframe_read_png(path.c_str());
  if (!picture) picture = ggi_colorframe_read_ppm(path.c_str());
  if (!picture) picture = ggi_colorframe_read_jpg(path.c_str());
  if (!picture) call.fail("The picture cannot be read.");
  return picture;
}

ggi_widget* make_image(command_call& call) {
  ggi_colorframe* const picture = load_picture(call, picture_path(call));
  return picture ? ggiWidgetCreateImage(picture, nullptr) : nullptr;
}

ggi_widget* make_textarea(command_call& call) {
  const int columns = call.int_in(1, 1000, "columns=1..1000");
  const int least = call.int_in(1, 1000, "minlines=1..1000");
  const int most = call.int_in(least, 1000, "maxlines=minlines..1000");
  const int size = call.int_in(2, 1 << 20, "buffersize=2..1048576");
  const std::string text = read_text(call);
  if (call.answered()) return nullptr;
  return ggiWidgetCreateMRTextArea(text.c_str(), columns, least, most, size, TEXT_AREA_EDITABLE);
}

struct wanted_size {
  int width, height;
};
wanted_size read_size(command_call& call) {
  const int width = call.int_in(1, ggi_largest_size, "width=1..16384");
  return {width, call.int_in(1, ggi_largest_size, "height=1..16384")};
}

ggi_widget* make_vumeter(command_call& call) {
  const wanted_size size = read_size(call);
  return call.answered() ? nullptr : ggiWidgetCreateVUMeterWidget("", size.width, size.height);
}

ggi_widget* make_waitbar(command_call& call) {
  const wanted_size size = read_size(call);
  const std::string tag = read_text(call);
  return call.answered() ? nullptr : ggiWidgetCreateWaitbarWidget(tag.c_str(), size.width, size.height);
}

ggi_widget* make_busy(command_call& call) {
  const std::string path = picture_path(call), tag = read_text(call);
  if (call.answered()) return nullptr;
  ggi_widget* const made = ggiWidgetCreateMRWaitimage(tag.c_str(), path.c_str());
  if (!made) call.fail("The picture cannot be read.");
  return made;
}

ggi_widget* make_timer(command_call& call) {
  const int timer = call.int_in(0, INT32_MAX, "timer");
  return call.answered() ? nullptr : ggiWidgetCreateTimerWidget(timer);
}

ggi_widget* make_trigger(command_call& call) {
  const int rearm = call.int_in(0, 1, "rearm=0..1", 0);
  return call.answered() ? nullptr : ggiWidgetCreateTriggerWidget(rearm);
}

constexpr ggi_color white = {0xffff, 0xffff, 0xffff, 0xffff}, black = {0, 0, 0, 0xffff};

ggi_color read_color(command_call& call) {
  ggi_color color = white;
  if (call.rest()) call.read("color", parse_getcolor, &color);
  color.a = 0xffff;
  return color;
}

template <bool Whole>
ggi_widget* make_slider(command_call& call) {
  const auto read = [&](const char* what) -> double {
    return Whole ? call.int_in(-INT32_MAX, INT32_MAX, what) : call.double_in(-1e12, 1e12, what);
  };
  const double minimum = read("minimum"), maximum = read("maximum");
  const ggi_color color = read_color(call);
  if (call.answered()) return nullptr;
  const std::string track = find_picture("track.png"), handle = find_picture("handle.png");
  ggi_widget* const made =
      Whole ? ggiWidgetCreateMRFancyISlider(track.c_str(), &white, handle.c_str(), &color,
                                            static_cast<int>(minimum), static_cast<int>(maximum))
            : ggiWidgetCreateMRFancySlider(track.c_str(), &white, handle.c_str(), &color, minimum, maximum);
  if (!made) call.fail("The pictures of sliders cannot be read.");
  return made;
}

// What sets a widget apart from others of its kind, such as "toggle|front".
uint32_t read_traits(command_call& call, const char* what, const bitname* names) {
  int32_t traits = 0;
  if (!call.answered() && call.rest()) call.read(what, parse_getnamedbits, &traits, names);
  return static_cast<uint32_t>(traits);
}

uint32_t read_overlay_traits(command_call& call) {
  static const bitname names[] = {{"passive", OVL_PASSIVE}, {"press", OVL_ACTIVATE_ON_PRESS},
                                  {"toggle", OVL_TOGGLE},   {"cells", OVL_GRID},
                                  {"front", OVL_FRONT},     {"drag", OVL_DRAG},
                                  {"hover", OVL_HOVER},     {}};
  return read_traits(call, "traits=passive/press/toggle/cells/front/drag/hover", names);
}

// Over a view: its picture shows them, so the window need not.
ggi_widget* over_view(ggi_widget* made) {
  if (made) made->set_flag(WIDGET_HIDDEN, true);
  return made;
}

ggi_widget* make_overlay(command_call& call) {
  const std::string text = read_text(call);
  constexpr ggi_color nothing;
  const text_colors plain = {white, black, nothing},
                    hovered = {{0xffff, 0xe000, 0x4000, 0xffff}, black, nothing};
  const text_colors states[3] = {plain, hovered, plain};
  const bool looked_up = text.find("${") != text.npos;
  const uint32_t traits = read_overlay_traits(call);
  if (call.answered()) return nullptr;
  return over_view(
      ggiWidgetCreateOvlImageWidgetFromText(traits, text.c_str(), nullptr, states, 1, looked_up));
}

ggi_widget* make_overlay_image(command_call& call) {
  const std::string path = picture_path(call);
  const uint32_t traits = read_overlay_traits(call);
  const int columns = call.int_in(1, 1000, "columns=1..1000", 1),
            rows = call.int_in(1, 1000, "rows=1..1000", 1);
  ggi_colorframe* const picture = load_picture(call, path);
  if (!picture) return nullptr;
  return over_view(
      ggiWidgetCreateOvlImageGridWidgetFromColorFrames(traits, picture, nullptr, nullptr, columns, rows, 1));
}

ggi_widget* make_winlevel(command_call& call) {
  const double minimum = call.double_in(-1e12, 1e12, "minimum"),
               maximum = call.double_in(-1e12, 1e12, "maximum");
  static const bitname names[] = {{"bounds", WL_MINMAX}, {"invert", WL_INVERT}, {"flipx", WL_FLIP_X},
                                  {"flipy", WL_FLIP_Y},  {"hover", WL_HOVER},   {}};
  const uint32_t traits = read_traits(call, "traits=bounds/invert/flipx/flipy/hover", names);
  return call.answered() ? nullptr : over_view(ggiWidgetCreateOvlWLWidget(traits, minimum, maximum));
}

// What WIDGET_GROUP_BEGIN opens.
const struct group_kind {
  const char* name;
  ggi_widget* (*make)(command_call& call);
} group_kinds[] = {
    {"line",
     [](command_call& call) {
       return ggiWidgetCreateContainerLine(call.int_in(0, 1000, "gap=0..1000", 6), {});
     }},
    {"stack",
     [](command_call& call) {
       return ggiWidgetCreateContainerStack(call.int_in(0, 1000, "gap=0..1000", 6), {});
     }},
    {"frame",
     [](command_call& call) {
       return ggiWidgetCreateFrame(nullptr, call.int_in(0, 1000, "padding=0..1000", 6));
     }},
    {"scroller",
     [](command_call& call) {
       const int width = call.int_in(1, ggi_largest_size, "width=1..16384", 50);
       return ggiWidgetCreateContainerScroller(nullptr, width,
                                               call.int_in(1, ggi_largest_size, "height=1..16384", 50));
     }},
    {"view", make_view},
    {"overlay", [](command_call&) { return ggiWidgetCreateOverlayWidget({}); }},
    {"border",
     [](command_call& call) {
       const ggi_color color = read_color(call);
       ggi_widget* const made = call.answered()
                                    ? nullptr
                                    : ggiWidgetCreateMRFancyBorder(find_picture("frame.png").c_str(), &color);
       if (!made && !call.answered()) call.fail("The picture of the border cannot be read.");
       return made;
     }},
    {"least", [](command_call&) { return ggiWidgetCreateMRConstrainer(); }},
    {"share",
     [](command_call& call) {
       const double left = call.double_in(0, 1, "left=0..1"), top = call.double_in(0, 1, "top=0..1");
       const double right = call.double_in(left, 1, "right=left..1"),
                    bottom = call.double_in(top, 1, "bottom=top..1");
       return ggiWidgetCreateMRProPos(left, top, right, bottom);
     }},
    {"section",
     [](command_call& call) {
       const int open = call.int_in(0, 1, "open=0..1", 1);
       return ggiWidgetCreateContainerOptSection(open, SECTION_GROWS_HIGH, 0.1, nullptr);
     }},
    {"note",
     [](command_call& call) {
       const int seconds = call.int_in(1, 86400, "seconds=1..86400", 5);
       return ggiWidgetCreateCToolTip(nullptr, static_cast<int>(time(nullptr)) + seconds);
     }},
    {"window", [](command_call& call) { return ggiWidgetCreateWindow(read_text(call).c_str(), nullptr); }},
};

ggi_widget* make_group(command_call& call) {
  const std::string wanted = call.word(longest_name, "kind");
  const auto* const kind = std::find_if(std::begin(group_kinds), std::end(group_kinds),
                                        [&](const group_kind& row) { return wanted == row.name; });
  if (!call.answered() && kind == std::end(group_kinds)) call.invalid("kind");
  return call.answered() ? nullptr : kind->make(call);
}

// ---- Where they go ----

// A script keeps the name of its open group in a variable of its own, so that others may build at the same
// time. The macros that it calls see it, too.
constexpr const char* group_variable = "widgetgroup";

varentry* open_group(const cmd_context* context) {
  for (; context; context = context->parent) {
    varentry* const found = context->scope ? var_var_find_inscope(context->scope, group_variable) : nullptr;
    if (found && found->type == VAR_STRING && find_widget(found->as_string())) return found;
  }
  return nullptr;
}

void set_open_group(cmd_context* context, const ggi_widget* group) {
  if (varentry* const old = var_var_find_inscope(context->scope, group_variable)) {
    var_var_destroy_inscope(context->scope, old);
  }
  if (group) var_add_string(context->scope, group_variable, group->name.c_str());
}

struct common_options {
  window* where = nullptr;
  widget_area area;
  std::string stretch, command;
};

common_options read_options(command_call& call) {
  common_options options;
  while (const char option = call.option("wsc")) {
    if (option == 's') options.stretch = call.word(4, "stretch=NSWE");
    if (option == 'c') options.command = call.word(longest_text, "command");
    if (option != 'w') continue;
    call.read("window", parse_getwindow, &options.where);
    if (!call.answered() && !options.where) call.invalid("window");
    options.area.x = call.int_in(-ggi_largest_size, ggi_largest_size, "x");
    options.area.y = call.int_in(-ggi_largest_size, ggi_largest_size, "y");
    options.area.width = call.int_in(0, ggi_largest_size, "width=0..16384");
    options.area.height = call.int_in(0, ggi_largest_size, "height=0..16384");
  }
  return options;
}

uint32_t stretch_bits(const std::string& letters) {
  constexpr char names[] = "NWSE";  // in the order of widget_stretch
  uint32_t bits = 0;
  for (const char letter : letters) {
    if (const char* const found = strchr(names, toupper(static_cast<unsigned char>(letter))))
      bits |= 1u << (found - names);
  }
  return bits;
}

// The command finds the members of the widget's variable in $widget.
widget_callback runs(const std::string& line) {
  const size_t end = std::min(line.find(' '), line.size());
  const std::string name = line.substr(0, end), args = line.substr(std::min(end + 1, line.size()));
  return [=](ggi_widget& widget, widget_cbtype reason, const widget_event* event) {
    constexpr uint32_t told = WIDGET_ACTIVATE | WIDGET_STATECHANGE | WIDGET_DRAG_START | WIDGET_DRAG_ENTER |
                              WIDGET_DRAG_DROP | WIDGET_DRAG_CANCEL | WIDGET_HOVER_START;
    if (!(reason & told)) return;
    var_scope* const members = var_scope_create();
    const varentry* const variable = widget.variable();
    for (int i = 0; variable && variable->has_scope() && i < variable->as_scope()->count; ++i) {
      varentry* const member = variable->as_scope()->entries[i];
      var_var_add_toscope_byref(members, member->name, VAR_LINK, member);
    }
    var_add_string(members, "name", widget.name.c_str());
    var_add_string(members, "reason", widgetCbtypeToString(reason));
    accept_input_schedule_command(name.c_str(), args.empty() ? nullptr : args.c_str(), 0, 1, nullptr, nullptr,
                                  members, event ? event->session : nullptr);
  };
}

template <ggi_widget* (*Make)(command_call&)>
int widget_add(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, strchr(row->help, '('));
  const common_options options = read_options(call);
  const std::string wanted = call.word(longest_name, "name");
  if (!call.answered() && wanted.empty()) call.invalid("name");
  const varentry* const group = options.where ? nullptr : open_group(context);
  ggi_widget* const parent = group ? find_widget(group->as_string()) : nullptr;
  if (!call.answered() && !parent && !options.where) {
    return call.fail("No group is open: say -w window x y width height.");
  }
  if (!call.answered() && parent && static_cast<int>(parent->children().size()) >= parent->most_children()) {
    return call.fail("The group is full.");
  }
  if (call.answered()) return 0;
  ggi_widget* const made = Make(call);
  if (call.answered()) {
    ggiWidgetDestroy(made);
    return 0;
  }
  const std::string name = free_name(wanted, longest_name, find_widget);
  if (!options.stretch.empty()) made->stretch = stretch_bits(options.stretch);
  if (!options.command.empty()) made->callback = runs(options.command);
  if (parent) {
    ggiWidgetLinkChild(parent, -1, made);
  } else {
    const widget_area& area = options.area;
    window_attach_widget(options.where, nullptr, made, area.x, area.y, area.width, area.height, 0);
  }
  ggiWidgetPublish(made, name.c_str());
  if (Make == make_group) set_open_group(context, made);
  return added(call, name.c_str());
}

int widget_group_end(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "()", command_call::optional);
  if (call.answered()) return 0;
  const varentry* const group = open_group(context);
  if (!group) return call.fail("No group is open.");
  const ggi_widget* outer = find_widget(group->as_string())->parent();
  if (outer && (!outer->parent() || find_widget(outer->name.c_str()) != outer)) outer = nullptr;
  set_open_group(context, outer);
  return call.ok();
}

int widget_del(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name)");
  const std::string name = call.word(longest_name, "name");
  ggi_widget* const widget = call.answered() ? nullptr : find_widget(name.c_str());
  if (!call.answered() && !widget) call.invalid("name");
  if (call.answered()) return 0;
  ggiWidgetDestroy(widget);
  return call.ok();
}

// What stands over a view changes its pictures: the normal one, that under the pointer, the disabled one.
int widget_picture(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name tint/stamp/underlay mask color/file)");
  const std::string name = call.word(longest_name, "name");
  ggi_widget* const widget = call.answered() ? nullptr : find_widget(name.c_str());
  if (!call.answered() && !widget) call.invalid("name");
  const std::string change = call.word(longest_name, "tint/stamp/underlay");
  const bool tints = change == "tint", stamps = change == "stamp";
  if (!call.answered() && !tints && !stamps && change != "underlay") call.invalid("tint/stamp/underlay");
  const int mask = call.int_in(1, 7, "mask=1..7");
  bool taken = false;
  if (tints) {
    ggi_color color = white;
    call.read("color", parse_getcolor, &color);
    color.a = 0xffff;
    if (call.answered()) return 0;
    constexpr ggi_color nothing;
    control_tint request = {mask, &nothing, &color};
    taken = ggiWidgetSendControl(widget, CONTROL_SELF, "X-OverlayImageTint", &request) != 0;
  } else {
    const std::string path = picture_path(call);
    if (call.answered()) return 0;
    ggi_colorframe* const readable = ggi_colorframe_read_png(path.c_str());
    if (!readable) return call.fail("The picture cannot be read.");
    ggi_colorframe_free(readable);
    control_png request = {mask, path.c_str()};
    taken =
        ggiWidgetSendControl(widget, CONTROL_SELF,
                             stamps ? "X-OverlayImageStampPNG" : "X-OverlayImageUnderlayPNG", &request) != 0;
  }
  return taken ? call.ok() : call.fail("The widget has no such picture.");
}

int vumeter(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name level)");
  const std::string meter = call.word(63, "meter");
  const int level = call.int_in(0, 100, "level=0..100");
  return call.answered() ? 0 : call.elements(window_update_vumeters(meter.c_str(), level));
}

cmdentry commands[] = {
    cmd_section("# Groups"),
    {"WIDGET_GROUP_BEGIN", "Open a group for the next widgets ([opts] name kind ...)",
     widget_add<make_group>},
    {"WIDGET_GROUP_END", "Close the group that was opened last ()", widget_group_end},

    cmd_section("# Widgets"),
    {"WIDGET_VIEW", "Show a view in a window ([opts] name view)", widget_add<make_view>},
    {"WIDGET_LABEL", "Show a text ([opts] name [text])", widget_add<make_label>},
    {"WIDGET_MESSAGE", "Show a text that wraps ([opts] name columns text)", widget_add<make_message>},
    {"WIDGET_BUTTON", "Make a button ([opts] name text)", widget_add<make_button>},
    {"WIDGET_TEXT", "Make a line to type into ([opts] name columns [length [text]])", widget_add<make_text>},
    {"WIDGET_IMAGE", "Show a picture file ([opts] name file)", widget_add<make_image>},
    {"WIDGET_TEXTAREA", "Make an area to type into ([opts] name columns minlines maxlines buffersize [text])",
     widget_add<make_textarea>},
    {"WIDGET_SLIDER", "Choose a number with a handle ([opts] name minimum maximum [color])",
     widget_add<make_slider<false>>},
    {"WIDGET_SLIDER_INT", "Choose a whole number with a handle ([opts] name minimum maximum [color])",
     widget_add<make_slider<true>>},
    {"WIDGET_DEL", "End a widget with all that is in it (name)", widget_del},

    cmd_section("# Over a view"),
    {"WIDGET_OVERLAY", "Write over a view ([opts] name text [traits])", widget_add<make_overlay>},
    {"WIDGET_OVERLAY_IMAGE", "Put a picture over a view ([opts] name file [traits [columns rows]])",
     widget_add<make_overlay_image>},
    {"WIDGET_PICTURE", "Colour a picture over a view, or put another over or under it (name change mask ...)",
     widget_picture},
    {"WIDGET_WINLEVEL", "Show and change a grey window over a view ([opts] name minimum maximum [traits])",
     widget_add<make_winlevel>},

    cmd_section("# Progress, levels and time"),
    {"WIDGET_WAITBAR", "Show the progress of commands ([opts] name width height [tag])",
     widget_add<make_waitbar>},
    {"WIDGET_BUSY", "Step through a picture's frames while there is progress ([opts] name file [tag])",
     widget_add<make_busy>},
    {"WIDGET_VUMETER", "Show a level ([opts] name width height)", widget_add<make_vumeter>},
    {"VUMETER", "Set the level of a meter (name level)", vumeter},
    {"WIDGET_TIMER", "Run a command with each event of a timer ([opts] name timer)", widget_add<make_timer>},
    {"WIDGET_TRIGGER", "Run a command when a variable is set ([opts] name [rearm])",
     widget_add<make_trigger>},
    {},
};

}  // namespace

ZT_COMMAND_MODULE(widget, commands)
