#include "gui/dialogs.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <utility>

#include "core/asker.h"
#include "core/bell.h"
#include "core/global_state.h"
#include "core/lock.h"
#include "core/log.h"
#include "core/main_thread.h"
#include "core/paths.h"
#include "core/timer.h"
#include "gui/event_loop.h"
#include "gui/input_events.h"
#include "gui/widgets/anchor.h"
#include "gui/widgets/stock.h"
#include "gui/window.h"
#include "images/colorframe.h"
#include "language/command.h"
#include "view/turns.h"

namespace {

enum dialog_answer : int {
  ANSWER_OK = 1,
  ANSWER_CANCEL = 2,
  ANSWER_HELP = 4,
  ANSWER_YES = 8,
  ANSWER_NO = 16,
  ANSWER_TIME_OUT = 0x10000,
  ANSWER_ENTRY = 0x100000,  // and its number
};

struct button_label {
  const char* text;
  int answer;
};
constexpr button_label ok = {"  OK  ", ANSWER_OK}, yes = {"  Yes ", ANSWER_YES}, no = {"  No  ", ANSWER_NO},
                       cancel = {"Cancel", ANSWER_CANCEL};

constexpr int margin = 12, gap = 12;  // pixels
constexpr int message_columns = 60;
constexpr size_t most_open = 16;  // a timer may ask again and again
constexpr int longest_string = 1023;

// ---- Dialogs that are open ----

struct open_dialog {
  int answer = 0;
  bool detached = false;
  ggi_widget* top = nullptr;  // null when it is gone
  window* own = nullptr;      // its window, if it has one
  window* before = nullptr;   // the current window until then
  int timer = -1;

  void close() {
    if (timer >= 0) MRTimerDel(std::exchange(timer, -1));
    if (ggi_widget* const widget = std::exchange(top, nullptr)) {
      widget->callback = nullptr;
      ggiWidgetDestroy(widget);
    }
    window* const frame = std::exchange(own, nullptr);
    if (!frame || !window_exists(frame)) return;
    window_destroy(frame);
    if (window_exists(before)) window_set_current(before);
  }
};
using dialog_ptr = std::shared_ptr<open_dialog>;

std::vector<dialog_ptr> dialogs;  // under the command lock
bell answered;

void forget(const dialog_ptr& dialog) {
  const open_dialog* const gone = dialog.get();
  dialog->close();
  std::erase_if(dialogs, [=](const dialog_ptr& each) { return each.get() == gone; });
}

void answer(const dialog_ptr& dialog, int with) {
  if (dialog->answer) return;
  dialog->answer = with;
  command_was_ran = 1;
  if (dialog->detached) {
    forget(dialog);
  } else {
    answered.ring();
  }
}

// For a widget whose activation is an answer.
widget_callback answers(const dialog_ptr& dialog, int with) {
  return [=](ggi_widget&, widget_cbtype reason, const widget_event*) {
    if (reason == WIDGET_ACTIVATE) answer(dialog, with);
  };
}

// The one place where the program waits for a user's decision.
int wait_for_answer(const dialog_ptr& dialog) {
  const auto waits = [&] { return !dialog->answer && global_state.quit == -1; };
  const kept_choice ours;  // which the question may be about
  if (on_main_thread()) {
    while (waits()) acceptInputAndRedraw();
  } else {
    constexpr int look_after_client_ms = 200;
    bell_listener listener(&answered);
    while (waits() && !nobody_waits()) {
      const command_lock_break others_run;
      listener.wait(-1, look_after_client_ms);
    }
  }
  return dialog->answer ? dialog->answer : ANSWER_CANCEL;
}

// ---- Where they lie ----

// Not smaller than what has to be seen of it; not larger than its window.
widget_size fitting_size(const dialog_place& where, const widget_sizes& wanted, const widget_size& most) {
  const auto fit = [](int asked, int least, int optimal, int limit) {
    return std::clamp(asked > 0 ? std::max(asked, least) : optimal, 1, std::max(limit, 1));
  };
  return {fit(where.width, wanted.minimum.width, wanted.optimal.width, most.width),
          fit(where.height, wanted.minimum.height, wanted.optimal.height, most.height)};
}

void settle(ggi_widget* top, const dialog_place& where, const widget_size& most, bool inside) {
  widget_anchor* const root = top->anchor();
  const bool centred = where.x == -1 && where.y == -1;
  widget_size size = {std::max(where.width, 0), std::max(where.height, 0)};
  for (int round = 0; round < 2; ++round) {  // its width may change the height that it needs
    top->wish = {0, 0, size.width, size.height};
    top->ask_layout();
    root->layout();
    size = fitting_size(where, top->wanted(), most);
  }
  top->wish = {where.x, where.y, size.width, size.height};
  if (centred) top->wish.x = (most.width - size.width) / 2;
  if (centred) top->wish.y = (most.height - size.height) / 2;
  if (inside) top->wish.x = std::clamp(top->wish.x, 0, most.width - size.width);
  if (inside) top->wish.y = std::clamp(top->wish.y, 0, most.height - size.height);
  top->ask_layout();
}

bool open_window(const dialog_ptr& dialog, const dialog_place& where, const char* title) {
  window* const own = window_allocate(title);
  if (window_create_visual(own) != 0) {
    window_free(own);
    return false;
  }
  dialog->own = own;
  dialog->before = window_get_current();
  window_alloc_visualanchor_if_needed(own);
  own->root->callback = answers(dialog, ANSWER_CANCEL);
  ggiWidgetLinkChild(own->root, -1, dialog->top);
  settle(dialog->top, where, {ggi_largest_size, ggi_largest_size}, true);
  window_resize(own, dialog->top->wish.width, dialog->top->wish.height);
  dialog->top->wish = {};  // it fills its window, whatever size that gets
  dialog->top->stretch = STRETCH_ALL;
  dialog->top->ask_layout();
  if (where.x >= 0) window_move(own, where.x, where.y);
  if (!dialog->detached) own->flags |= WINDOW_MODAL;
  window_set_current(own);
  window_raise(own);
  return true;
}

// Shows the widget and waits. The answer, or ANSWER_CANCEL when nobody waits for one. `read` runs before the
// widgets end.
template <class Read>
int show(const dialog_ptr& dialog, ggi_widget* top, ggi_widget* focus, const dialog_place& where,
         const char* title, const dialog_options& options, Read&& read) {
  dialog->top = top;
  dialog->detached = options.detached;
  struct guard {
    const dialog_ptr& dialog;
    ~guard() {
      if (!dialog->detached || !dialog->top) forget(dialog);
    }
  } const closes{dialog};
  if (dialogs.size() >= most_open) {
    debug_printf(LOG_SYS_WIDGET, LOG_SEV_ERROR, "Too many dialogs are open: \"%s\" is cancelled.\n", title);
    dialog->detached = false;
    return ANSWER_CANCEL;
  }
  dialogs.push_back(dialog);
  input_forget_presses(!options.detached);
  if (where.parent) {
    window_alloc_visualanchor_if_needed(where.parent);
    ggiWidgetLinkChild(where.parent->root, -1, top);
    const bool inside = options.inside || (where.x == -1 && where.y == -1);
    settle(top, where, {where.parent->width, where.parent->height}, inside);
  } else if (!open_window(dialog, where, title)) {
    dialog->detached = false;
    return ANSWER_CANCEL;
  }
  // Whoever ends the widgets, such as a script that closes the window, ends the dialog.
  const widget_callback activated = top->callback;
  top->callback = [=](ggi_widget& widget, widget_cbtype reason, const widget_event* event) {
    if (reason == WIDGET_DESTROY) {
      dialog->top = nullptr;
      if (window* const own = std::exchange(dialog->own, nullptr)) own->flags |= WINDOW_CLOSES;
      answer(dialog, ANSWER_CANCEL);
    } else if (activated) {
      activated(widget, reason, event);
    }
  };
  if (focus && !options.detached) ggiWidgetFocus(focus);
  if (options.seconds > 0) {
    const auto ring = [](timer_entry* timer, double) {
      const auto all = dialogs;
      for (const dialog_ptr& each : all) {
        if (each->timer != timer->id) continue;
        each->timer = -1;
        answer(each, ANSWER_TIME_OUT);
      }
      return 0;
    };
    dialog->timer = MRTimerAdd(options.seconds, TIMER_ONCE, ring, nullptr);
  }
  wake_event_loop();
  if (options.detached) return ANSWER_CANCEL;
  const int result = wait_for_answer(dialog);
  if (dialog->top) read(result);
  return result;
}

// ---- What they are made of ----

ggi_widget* button_row(const dialog_ptr& dialog, const std::vector<button_label>& labels) {
  ggi_widget* const row = ggiWidgetCreateContainerLine(gap - 4, {});
  row->stretch = STRETCH_EAST;
  for (const button_label& each : labels) {
    ggi_widget* const button = ggiWidgetMakeTextbutton(each.text);
    button->callback = answers(dialog, each.answer);
    ggiWidgetLinkChild(row, -1, button);
  }
  return row;
}

// A stack with a margin; in a window of the program it gets a title of its own.
ggi_widget* dialog_frame(const dialog_ptr& dialog, const dialog_place& where, const char* title,
                         const widget_palette& colors, std::initializer_list<ggi_widget*> parts) {
  ggi_widget* const body = ggiWidgetCreateContainerStack(gap, parts);
  body->padding = {margin, margin, margin, margin};
  ggi_widget* const top = where.parent ? ggiWidgetCreateWindow(title, body) : ggiWidgetCreateFrame(body, 0);
  top->colors = &colors;
  top->callback = answers(dialog, ANSWER_CANCEL);
  return top;
}

ggi_widget* scrolled_message(const char* text) {
  const font* const letters = widget_font();
  const int line = letters ? letters->glyphs.yspacing : 10;
  return ggiWidgetCreateContainerScroller(ggiWidgetCreateMessage(text, message_columns), 10 * line, 3 * line);
}

ggi_widget* icon(const char* name) {
  const std::string path = name ? find_shared_file(std::string("images/widget/") + name) : "";
  ggi_colorframe* const picture = path.empty() ? nullptr : ggi_colorframe_read_ppm(path.c_str());
  constexpr ggi_color white = {0xffff, 0xffff, 0xffff, 0xffff};
  ggi_widget* const made = picture ? ggiWidgetCreateImage(picture, &white) : nullptr;
  if (made) made->stretch = STRETCH_NORTH;
  return made;
}

int ask(const dialog_place& where, const char* text, const char* title, const char* options,
        const widget_palette& colors, const char* picture, const std::vector<button_label>& labels) {
  const auto dialog = std::make_shared<open_dialog>();
  ggi_widget* const buttons = button_row(dialog, labels);
  ggi_widget* const message =
      ggiWidgetCreateContainerLine(gap, {icon(picture), scrolled_message(text ? text : "")});
  ggi_widget* const top = dialog_frame(dialog, where, title, colors, {message, buttons});
  return show(dialog, top, buttons, where, title, parse_dialog_options(options), [](int) {});
}

std::vector<std::string> split(const char* text) {
  std::vector<std::string> parts(1);
  for (; *text; ++text) {
    if (*text == '/') {
      parts.emplace_back();
    } else {
      parts.back() += *text;
    }
  }
  return parts;
}

std::vector<file_filter> read_filters(const char* text) {
  std::vector<std::string> parts = split(text && *text ? text : "All/*");
  std::vector<file_filter> filters;
  for (size_t i = 0; i + 1 < parts.size(); i += 2) {
    std::string& ending = parts[i + 1];
    if (ending.starts_with('*')) ending.erase(0, 1);
    filters.push_back({parts[i], ending});
  }
  return filters;
}

// With the answers 1, 2, 4, 8 and 16.
std::vector<std::string> read_buttons(const char* text, const char* options) {
  if (!text) return {"Open"};
  std::vector<std::string> labels = split(text);
  labels.resize(std::clamp<size_t>(labels.size(), 2, 5));
  if (labels[0].empty()) labels[0] = "Open";
  if (labels[1].empty()) labels[1] = "Cancel";
  labels.erase(std::find(labels.begin() + 2, labels.end(), ""), labels.end());
  if (labels.size() == 2 && options && strchr(options, 'h')) labels.emplace_back("Help");
  return labels;
}

widget_palette with(widget_palette palette, std::initializer_list<std::pair<int, ggi_color>> entries) {
  for (const auto& [index, color] : entries) palette.colors[index] = color;
  return palette;
}

constexpr ggi_color black = {0, 0, 0, 0xffff}, white = {0xffff, 0xffff, 0xffff, 0xffff},
                    pale_blue = {0x4444, 0x4444, 0x8888, 0xffff};

}  // namespace

const widget_palette pal_confirm =
    with(ggiWidgetPalCreateRGB(0x2222, 0x2222, 0x6666),
         {{PAL_TITLE_TEXT, white}, {PAL_TITLE, {0, 0, 0xffff, 0xffff}}, {PAL_INACTIVE_TITLE, pale_blue}});
const widget_palette pal_options =
    with(ggiWidgetPalCreateRGB(0x4444, 0x4444, 0x4444), {{PAL_EMPTY, black},
                                                         {PAL_DARK_EDGE, black},
                                                         {PAL_TITLE_TEXT, white},
                                                         {PAL_TITLE, {0xffff, 0, 0, 0xffff}},
                                                         {PAL_INACTIVE_TITLE, pale_blue}});
const widget_palette pal_caution = ggiWidgetPalCreateRGB(0xff00, 0xe800, 0x0000);
const widget_palette pal_warning = ggiWidgetPalCreateRGB(0xfa00, 0xa600, 0x1a00);
const widget_palette pal_danger =
    with(ggiWidgetPalCreateRGB(0xe200, 0x1a00, 0x2200), {{PAL_TITLE_TEXT, white}});

dialog_options parse_dialog_options(const char* text) {
  dialog_options options;
  while (text && *text) {
    const int letter = toupper(static_cast<unsigned char>(*text++));
    if (letter == 'D') {
      options.detached = true;
    } else if (letter == 'I') {
      options.inside = true;
    } else if (letter == 'T') {
      char* rest;
      options.seconds = static_cast<int>(std::clamp(strtol(text, &rest, 0), 0L, 86400L * 365));
      text = rest;
    } else {
      break;
    }
  }
  return options;
}

void widget_message(const dialog_place& where, severity kind, const char* text, const char* title,
                    const char* options) {
  static const struct {
    const char* title;
    const widget_palette& colors;
    const char* picture;
  } kinds[] = {
      {"Information", pal_options, nullptr},   {"CAUTION", pal_caution, "warning.ppm"},
      {"WARNING", pal_warning, "warning.ppm"}, {"DANGER", pal_danger, "warning.ppm"},
      {"Error!", pal_confirm, "error.ppm"},
  };
  const auto& row = kinds[static_cast<int>(kind)];
  ask(where, text, title ? title : row.title, options, row.colors, row.picture, {ok});
}

bool widget_check_confirm(const dialog_place& where, const char* question, const char* title,
                          const char* options) {
  return ask(where, question, title ? title : "Confirmation request", options, pal_confirm, nullptr,
             {yes, no}) == ANSWER_YES;
}

std::optional<std::string> widget_get_string(const dialog_place& where, const char* question,
                                             const char* title, const char* options, const char* preset) {
  const auto dialog = std::make_shared<open_dialog>();
  ggi_widget* const field = ggiWidgetCreateText(preset, 30, longest_string);
  field->callback = answers(dialog, ANSWER_OK);
  ggi_widget* const text = ggiWidgetCreateMessage(question ? question : "Enter Parameters:", message_columns);
  title = title ? title : "Enter Parameters";
  ggi_widget* const top =
      dialog_frame(dialog, where, title, pal_options, {text, field, button_row(dialog, {ok, cancel})});
  std::optional<std::string> entered;
  show(dialog, top, field, where, title, parse_dialog_options(options), [&](int result) {
    if (result == ANSWER_OK) entered = ggiWidgetGetText(field);
  });
  return entered;
}

std::optional<std::string> widget_get_string_quick(const dialog_place& where, const char* options,
                                                   const char* preset) {
  if (!where.parent) return {};
  const auto dialog = std::make_shared<open_dialog>();
  ggi_widget* const field = ggiWidgetCreateText(preset, std::clamp(where.width, 1, 1000), longest_string);
  field->callback = answers(dialog, ANSWER_OK);
  ggi_widget* const row = ggiWidgetCreateContainerLine(4, {field, button_row(dialog, {{"OK", ANSWER_OK}})});
  ggi_widget* const top = ggiWidgetCreateAntiButton(ggiWidgetCreateFrame(row, 3));
  top->colors = &pal_options;
  top->callback = answers(dialog, ANSWER_CANCEL);
  dialog_place place = where;
  place.width = place.height = 0;
  std::optional<std::string> entered;
  show(dialog, top, field, place, "", parse_dialog_options(options), [&](int result) {
    if (result == ANSWER_OK) entered = ggiWidgetGetText(field);
  });
  return entered;
}

int widget_dropdown(const dialog_place& where, const char* options, const std::vector<std::string>& entries) {
  if (!where.parent || entries.empty()) return -1;
  const auto dialog = std::make_shared<open_dialog>();
  ggi_widget* const menu = ggiWidgetCreateContainerStack(0, {});
  for (size_t i = 0; i < entries.size(); ++i) {
    ggi_widget* const entry = ggiWidgetMakeMenuTextbutton(entries[i].c_str());
    entry->callback = answers(dialog, ANSWER_ENTRY + static_cast<int>(i));
    ggiWidgetLinkChild(menu, -1, entry);
  }
  ggi_widget* const scrolled = ggiWidgetCreateContainerScroller(menu, 40, 40);
  ggi_widget* const top = ggiWidgetCreateAntiButton(ggiWidgetCreateFrame(scrolled, 1));
  top->colors = &pal_options;
  top->callback = answers(dialog, ANSWER_CANCEL);
  dialog_options how = parse_dialog_options(options);
  how.detached = false;  // there would be nothing to choose
  const int result = show(dialog, top, menu, where, "", how, [](int) {});
  return result >= ANSWER_ENTRY ? result - ANSWER_ENTRY : -1;
}

std::optional<std::string> widget_open_file(const dialog_place& where, const char* folder, const char* file,
                                            const char* filters, const char* buttons, const char* options,
                                            const char* title) {
  const auto dialog = std::make_shared<open_dialog>();
  title = title ? title : "Select File";
  ggi_widget* const files = ggiWidgetCreateFileDialog(
      where.width > 0 ? where.width - 40 : 480, where.height > 0 ? where.height - 140 : 360,
      folder ? folder : ".", file ? file : "", read_filters(filters));
  files->callback = answers(dialog, ANSWER_OK);
  const std::vector<std::string> texts = read_buttons(buttons, options);
  std::vector<button_label> labels;
  labels.reserve(texts.size());
  for (const std::string& each : texts) labels.push_back({each.c_str(), 1 << labels.size()});
  ggi_widget* const top =
      dialog_frame(dialog, where, title, pal_options, {files, button_row(dialog, labels)});
  std::optional<std::string> chosen;
  show(dialog, top, files, where, title, parse_dialog_options(options), [&](int result) {
    const std::string path = ggiWidgetGetChosenFile(files);
    if (path.empty() || result == ANSWER_CANCEL || result > ANSWER_NO) return;
    const int button = result == ANSWER_HELP ? 3 : result == ANSWER_YES ? 4 : 5;
    chosen = result == ANSWER_OK ? path : "//**" + std::to_string(button) + "**//" + path;
  });
  return chosen;
}
