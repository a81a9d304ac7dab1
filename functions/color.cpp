// $root.func.color: named, scaled, saturated and outlined colours of four 16-bit channels.

#include <strings.h>

#include <array>
#include <cstdio>

#include "functions/adapter.h"

namespace {

struct color {
  std::array<uint16_t, 3> rgb = {};
  uint16_t alpha = 65535;

  bool operator==(const color&) const = default;
};

bool read_channel(const var_scope* scope, const char* name, uint16_t& channel) {
  const varentry* member = var_var_find_inscope(scope, name);
  int32_t value = 0;
  if (!member || var_toint(member, &value) != 0) return false;
  channel = static_cast<uint16_t>(value);
  return true;
}

// A struct with r, g, b and perhaps a, or four numbers.
bool read_argument(func_call& call, const char* label, color& value) {
  const varentry* first = call.peek();
  if (first && first->type == VAR_STRUCT) {
    call.next();
    const std::string name = label;
    if (!first->value) return call.fail((name + "-argument is NULL struct.").c_str());
    const var_scope* scope = first->as_scope();
    read_channel(scope, "a", value.alpha);
    const bool complete = read_channel(scope, "r", value.rgb[0]) && read_channel(scope, "g", value.rgb[1]) &&
                          read_channel(scope, "b", value.rgb[2]);
    return complete || call.fail((name + "-argument struct is not vector.").c_str());
  }
  int32_t r = 0, g = 0, b = 0, a = 0;
  if (!read_argument(call, "hr", r) || !read_argument(call, "hg", g) || !read_argument(call, "hb", b) ||
      !read_argument(call, "ha", a)) {
    return false;
  }
  value = {{static_cast<uint16_t>(r), static_cast<uint16_t>(g), static_cast<uint16_t>(b)},
           static_cast<uint16_t>(a)};
  return true;
}

varentry* add_result(func_call& call, const color& value) {
  varentry* result = var_add_struct(call.scope, call.name);
  if (!result) return nullptr;
  const char* const names[] = {"r", "g", "b"};
  for (size_t i = 0; i < 3; ++i) var_add_int(result->as_scope(), names[i], value.rgb[i]);
  var_add_int(result->as_scope(), "a", value.alpha);
  return result;
}

}  // namespace

template <typename Change>
static color change_channels(color value, Change change) {
  for (uint16_t& channel : value.rgb) channel = static_cast<uint16_t>(change(channel));
  return value;
}

static std::optional<color> named(const char* name) {
  static const struct {
    const char* name;
    color value;
  } names[] = {
      {"black", {{0, 0, 0}}},        {"grey", {{32768, 32768, 32768}}}, {"white", {{65535, 65535, 65535}}},
      {"red", {{65535, 0, 0}}},      {"blue", {{0, 0, 65535}}},         {"green", {{0, 65535, 0}}},
      {"cyan", {{0, 65535, 65535}}}, {"yellow", {{65535, 65535, 0}}},   {"magenta", {{65535, 0, 65535}}},
  };
  for (const auto& row : names) {
    if (strcasecmp(row.name, name) == 0) return row.value;
  }
  return {};
}

static color scale(color value, double factor) {
  return change_channels(value, [&](int channel) {
    const double scaled = channel * factor;
    return scaled > 0 ? std::min(scaled, 65535.0) : 0.0;  // also for not-a-number
  });
}

static int32_t equal(color first, color second) { return first == second; }

// The brightest channel becomes full, the others follow in proportion.
static color full_value(color value) {
  const int brightest = std::max<int>(1, *std::max_element(value.rgb.begin(), value.rgb.end()));
  return change_channels(value, [&](unsigned channel) { return channel * 65535u / brightest; });
}

static color full_saturation(color value) {
  const auto [weakest, brightest] = std::minmax_element(value.rgb.begin(), value.rgb.end());
  const int base = *weakest == *brightest ? 0 : *weakest;
  return full_value(change_channels(value, [&](int channel) { return channel - base; }));
}

// Dark colours get a light outline, light ones a dark outline.
static color outline(color value) {
  const bool dark = 299 * value.rgb[0] + 587 * value.rgb[1] + 114 * value.rgb[2] < 32767500;
  return change_channels(value, [&](int channel) { return (channel + (dark ? 3 * 65535 : 0)) / 4; });
}

static varentry* luminance(func_call& call, color value) {
  const double red = value.rgb[0] / 65535.0, green = value.rgb[1] / 65535.0, blue = value.rgb[2] / 65535.0;
  const double y = 0.299 * red + 0.587 * green + 0.114 * blue;
  varentry* result = var_add_struct(call.scope, call.name);
  if (!result) return nullptr;
  var_add_double(result->as_scope(), "y", y);
  var_add_double(result->as_scope(), "u", 0.493 * (blue - y));
  var_add_double(result->as_scope(), "v", 0.877 * (red - y));
  var_add_double(result->as_scope(), "a", value.alpha / 65535.0);
  return result;
}

static std::string text_of(color value, std::optional<int32_t> with_alpha) {
  char text[32];
  const int length = snprintf(text, sizeof text, "%04x %04x %04x", value.rgb[0], value.rgb[1], value.rgb[2]);
  if (with_alpha.value_or(0)) snprintf(text + length, sizeof text - length, " %04x", value.alpha);
  return text;
}

static const function_row rows[] = {
    {"named", script_function<named, "func.color.named: First argument must be a string.">},
    {"scale", script_function<scale, "col", "factor">},
    {"equal", script_function<equal, "col1", "col2">},
    {"maxV", script_function<full_value, "col">},
    {"maxSV", script_function<full_saturation, "col">},
    {"outline", script_function<outline, "col">},
    {"toYUV", script_function<luminance, "col">},
    {"tostring", script_function<text_of, "col", "witha-argument must be convertible to an integer.">},
};

varentry* functions_color_init(var_scope* func) {
  return add_functions(var_add_struct(func, "color")->as_scope(), rows);
}
