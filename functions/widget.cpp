// $root.func.widget: dialogs; and the methods of widget variables.

#include "gui/widgets/widget.h"

#include <algorithm>

#include "core/log.h"
#include "functions/adapter.h"
#include "gui/dialogs.h"
#include "gui/window.h"
#include "platform/ggi.h"

// The first five arguments of all dialogs.
static bool read_argument(func_call& call, const char*, dialog_place& place) {
  std::optional<int32_t> x, y;
  std::optional<std::string_view> window_name;
  if (!read_argument(call, "winname", window_name) || !read_argument(call, "x", x) ||
      !read_argument(call, "y", y) || !read_argument(call, "w", place.width) ||
      !read_argument(call, "h", place.height)) {
    return false;
  }
  if (window_name && !window_name->empty()) {
    place.parent = window_find_by_name(std::string(*window_name).c_str());
    if (!place.parent) {
      debug_printf(LOG_SYS_FUNCTION, LOG_SEV_ERROR, "func.widget.*: window not found.\n");
      return false;
    }
  }
  place.width = std::min(place.width, ggi_largest_size);
  place.height = std::min(place.height, ggi_largest_size);
  place.x = x.value_or(-1);
  place.y = y.value_or(-1);
  // With both missing the dialog knows better where its middle is.
  if (place.parent && place.x < 0 && place.y >= 0) place.x = (place.parent->width - place.width) / 2;
  if (place.parent && place.y < 0 && place.x >= 0) place.y = (place.parent->height - place.height) / 2;
  if (place.x < 0 || place.y < 0) place.x = place.y = -1;
  return true;
}

namespace {

constexpr size_t most_labels = 199;

struct menu_labels {
  std::vector<std::string> texts;
};

bool read_argument(func_call& call, const char* label, menu_labels& labels) {
  const varentry* const given = call.next();
  if (!given) return true;
  if (given->type == VAR_STRING) {
    std::string_view text = given->value ? given->as_string() : "";
    while (!text.empty() && labels.texts.size() < most_labels) {
      const size_t end = std::min(text.find('\n'), text.size());
      labels.texts.emplace_back(text.substr(0, end));
      text.remove_prefix(std::min(end + 1, text.size()));
    }
    return true;
  }
  if (given->type != VAR_ARRAY || !given->value) return call.fail_argument(label, "be a string, if given.");
  for (int i = 0; i < static_cast<int>(most_labels); ++i) {
    const varentry* const text = var_var_find_inscope(given->as_scope(), var_number_name(i));
    if (!text || text->type != VAR_STRING) break;
    labels.texts.emplace_back(text->value ? text->as_string() : "");
  }
  return true;
}

using text_option = std::optional<std::string_view>;

// What dialogs take: null for what is not given.
class c_text {
 public:
  explicit c_text(const text_option& text) : given_(text), text_(text.value_or("")) {}
  operator const char*() const { return given_ ? text_.c_str() : nullptr; }

 private:
  const bool given_;
  const std::string text_;
};

template <severity Kind>
void message(dialog_place where, const char* text, text_option title, text_option options) {
  const std::string kept = text;  // the variable may change while the box is open
  widget_message(where, Kind, kept.c_str(), c_text(title), c_text(options));
}

int32_t confirm(dialog_place where, const char* question, text_option title, text_option options) {
  const std::string kept = question;
  return widget_check_confirm(where, kept.c_str(), c_text(title), c_text(options));
}

std::optional<std::string> get_string(dialog_place where, const char* question, text_option title,
                                      text_option options, text_option preset) {
  const std::string kept = question;
  return widget_get_string(where, kept.c_str(), c_text(title), c_text(options), c_text(preset));
}

std::optional<std::string> get_string_quick(dialog_place where, text_option options, text_option preset) {
  return widget_get_string_quick(where, c_text(options), c_text(preset));
}

std::optional<std::string> get_file(dialog_place where, text_option folder, text_option file,
                                    text_option filters, text_option buttons, text_option options,
                                    text_option title) {
  return widget_open_file(where, c_text(folder), c_text(file), c_text(filters),
                          c_text(buttons ? buttons : text_option("Open")), c_text(options), c_text(title));
}

int32_t dropdown(dialog_place where, text_option options, const menu_labels& labels) {
  return widget_dropdown(where, c_text(options), labels.texts);
}

std::optional<std::string> dropdown_text(dialog_place where, text_option options, const menu_labels& labels) {
  const int chosen = widget_dropdown(where, c_text(options), labels.texts);
  return chosen < 0 ? std::optional<std::string>() : labels.texts[chosen];
}

template <severity Kind>
constexpr func_callback message_function =
    script_function<message<Kind>, "", "question ", "title", "options">;

const function_row rows[] = {
    {"info", message_function<severity::info>},
    {"caution", message_function<severity::caution>},
    {"warning", message_function<severity::warning>},
    {"danger", message_function<severity::danger>},
    {"error", message_function<severity::error>},
    {"confirm", script_function<confirm, "", "question ", "title", "options">},
    {"getstring", script_function<get_string, "", "question ", "title", "options", "defaultanswer">},
    {"getstring_quick", script_function<get_string_quick, "", "options", "defaultanswer">},
    {"getfile", script_function<get_file, "", "dir", "startfile", "extlist", "okstring", "options", "title">},
    {"dropdown", script_function<dropdown, "", "options", "labels">},
    {"dropdown_n", script_function<dropdown, "", "options", "labels">},
    {"dropdown_s", script_function<dropdown_text, "", "options", "labels">},
};

// ---- Methods ----

// The widget whose variable a method was called on; an error without one.
ggi_widget* widget_of(func_call& call) {
  const varentry* const self = call.self;
  const bool is_widget = self && self->methods == widget_methods && self->funcarg;
  if (!is_widget) call.fail("Widget method called improperly");
  return is_widget ? static_cast<ggi_widget*>(self->funcarg) : nullptr;
}

void focus(func_call& call) {
  if (ggi_widget* const widget = widget_of(call)) ggiWidgetFocus(widget);
}

void unfocus(func_call& call) {
  if (ggi_widget* const widget = widget_of(call)) ggiWidgetUnfocus(widget);
}

template <uint32_t Flag>
void set_flag(func_call& call, std::optional<int32_t> on) {
  if (ggi_widget* const widget = widget_of(call)) ggiWidgetSetFlag(widget, Flag, on.value_or(1));
}

const function_row methods[] = {
    {"focus", script_function<focus>},
    {"unfocus", script_function<unfocus>},
    {"setfocusable", script_function<set_flag<WIDGET_FOCUSABLE>, "argument">},
    {"setinactive", script_function<set_flag<WIDGET_DISABLED>, "argument">},
    {"setselectable", script_function<set_flag<WIDGET_SELECTABLE>, "argument">},
    {"setselected", script_function<set_flag<WIDGET_SELECTED>, "argument">},
    {"setmodal", script_function<set_flag<WIDGET_MODAL>, "argument">},
};

}  // namespace

varentry* functions_widget_init(var_scope* func) {
  if (widget_methods) var_scope_destroy(widget_methods);
  widget_methods = var_scope_create();
  add_functions(widget_methods, methods);
  return add_functions(var_add_struct(func, "widget")->as_scope(), rows);
}
