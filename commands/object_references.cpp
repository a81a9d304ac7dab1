#include <bit>
#include <cmath>
#include <cstring>
#include <iterator>
#include <string>

#include "commands/object_references.h"
#include "core/tokenise.h"
#include "gui/window.h"
#include "language/vars.h"
#include "view/view.h"
#include "volume/field_access.h"
#include "volume/placement.h"

static constexpr int longest_reference = 255;

// One word that names an object; false when there is none or it is too long.
static bool read_reference(char** cursor, std::string* word) {
  char buffer[longest_reference + 1];
  if (parse_getstring(cursor, buffer, sizeof buffer, nullptr) != 0) return false;
  *word = buffer;
  return true;
}

int parse_getview(char** cursor, view** result) {
  std::string word;
  if (!read_reference(cursor, &word)) return 1;
  *result = word == "*" ? nullptr : word == "." ? curview : view_find_view_by_name(word.c_str());
  return word == "*" || word == "." || *result ? 0 : 1;
}

int parse_getwindow(char** cursor, window** result) {
  std::string word;
  if (!read_reference(cursor, &word)) return 1;
  *result = word == "*" ? nullptr : word == "." ? window_get_current() : window_find_by_name(word.c_str());
  return word == "*" || *result ? 0 : 1;
}

int parse_getrenderer(char** cursor, renderer** result, view** where) {
  std::string word;
  if (!read_reference(cursor, &word)) return 1;
  view* container = curview;
  if (const size_t slash = word.find('/'); slash != std::string::npos) {
    const std::string name = word.substr(0, slash);
    word.erase(0, slash + 1);
    if (name == "*") {
      if (!where) return 1;
      container = nullptr;
    } else if (name != ".") {
      container = view_find_view_by_name(name.c_str());
      if (!container) return 1;
    }
  }
  renderer* found = nullptr;
  if (word != "*") {
    if (!container) return 1;
    found = word == "." ? container->current_renderer : view_renderer_get_byname(container, word.c_str());
    if (!found) return 1;
  }
  if (where) *where = container;
  *result = found;
  return 0;
}

int parse_getvolume(char** cursor, voxelfield** result) {
  std::string word;
  if (!read_reference(cursor, &word)) return 1;
  *result = word == "*" ? nullptr : word == "." ? curvoxelfield : get_voxelfield_by_name(word.c_str());
  return word == "*" || word == "." || *result ? 0 : 1;
}

int parse_getvolopt(char** cursor, voxelfield** result) {
  *result = curvoxelfield;
  const int option = parse_getopt(cursor, "Vr");
  if (option == 'V') return parse_getvolume(cursor, result);
  if (option != 'r') return option < 0 ? 0 : 1;
  renderer* instance = nullptr;
  if (parse_getrenderer(cursor, &instance, nullptr) != 0 || !instance) return 1;
  *result = renderer_get_defaultfield(instance);
  return *instance->field && !*result ? 1 : 0;
}

int parse_getfield(char** cursor, int kind, void* container, extrafield** result) {
  std::string word;
  if (!read_reference(cursor, &word)) return 1;
  *result = field_get(word.c_str(), kind, container);
  return *result ? 0 : 1;
}

int parse_getfield_curvol(char** cursor, extrafield** result) {
  return parse_getfield(cursor, GF_VOL_CURRENT, nullptr, result);
}

int parse_getvartype(char** cursor, uint32_t* type) {
  *type = VAR_VOID;
  std::string word;
  if (!read_reference(cursor, &word)) return 1;
  for (uint32_t i = 0; var_type_names[i]; ++i) {
    if (word != var_type_names[i]) continue;
    *type = i;
    return 0;
  }
  return 1;
}

static int read_channels(char** cursor, uint16_t* const* channels, int count) {
  for (int i = 0; i < count; ++i) {
    uint32_t value = 0;
    if (const int result = parse_gethex(cursor, &value)) return result;
    *channels[i] = static_cast<uint16_t>(value);
  }
  return 0;
}

int parse_getcolor(char** cursor, ggi_color* color) {
  uint16_t* const channels[] = {&color->r, &color->g, &color->b};
  return read_channels(cursor, channels, 3);
}

int parse_getcolor_a(char** cursor, ggi_color* color) {
  uint16_t* const channels[] = {&color->r, &color->g, &color->b, &color->a};
  return read_channels(cursor, channels, 4);
}

// The number of the axis that a character names, -1 for none: by letter in either case, or by digit.
static int axis_number(char c) {
  static constexpr char letters[] = "xyztsu";
  if (c >= '0' && c <= '9') return c - '0';
  const char* found = strchr(letters, c | 0x20);
  return found ? static_cast<int>(found - letters) : -1;
}

static bool is_world_mark(char c) { return c == 'g' || c == 'G'; }

// The axis of the current volume that lies closest to a world axis, and whether it points the other way.
// False without a volume.
static bool nearest_axis(int world_axis, int* axis, bool* reversed) {
  if (!curvoxelfield) return false;
  const vector3 axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  const auto [x, y, z] = volume_axes_along(*curvoxelfield, axes[world_axis]);
  const double along[] = {x, y, z};
  *axis = 0;
  for (int i = 1; i < 3; ++i) {
    if (std::abs(along[i]) > std::abs(along[*axis])) *axis = i;
  }
  *reversed = along[*axis] < 0;
  return true;
}

int parse_getaxisset(char** cursor, uint32_t* bits, uint32_t constraints) {
  if (parse_skipwhitespace(cursor) != 0) return 1;
  uint32_t signs[3] = {};  // 1 positive, 2 negative
  bool named[3] = {};
  int axis = -1;
  bool world = false;
  for (;; ++*cursor) {
    const char c = **cursor;
    if (const int number = axis_number(c); number >= 0 && number < 3) {
      axis = number;
      named[axis] = true;
    } else if (c == '+' || c == '-') {
      if (axis >= 0) signs[axis] |= c == '+' ? 1 : 2;
    } else if (is_world_mark(c)) {
      world = true;
    } else {
      break;
    }
  }
  uint32_t result = 0;
  for (int i = 0; i < 3; ++i) {
    if (!named[i]) continue;
    uint32_t half = signs[i] ? signs[i] : 3;
    int number = i;
    bool reversed = false;
    if (world && !nearest_axis(i, &number, &reversed)) return 1;
    if (reversed) half = half >> 1 | (half & 1) << 1;
    result |= half << (2 * number);
  }
  if (!result) return 1;
  const int halves = std::popcount(result);
  const int axes = std::popcount((result | result >> 1) & 0x15);
  if ((constraints & 1 && halves > 1) || (constraints & 2 && axes > 1)) return 1;
  *bits = result;
  return 0;
}

static int read_axis(char** cursor, int* axis, int count) {
  if (parse_skipwhitespace(cursor) != 0) return 1;
  bool world = false;
  while (is_world_mark(**cursor)) {
    world = true;
    ++*cursor;
  }
  const int number = axis_number(**cursor);
  if (number < 0 || number >= (world ? 3 : count)) return 1;
  bool reversed;
  if (!world) {
    *axis = number;
  } else if (!nearest_axis(number, axis, &reversed)) {
    return 1;
  }
  ++*cursor;
  return 0;
}

int parse_getaxis(char** cursor, int* axis) { return read_axis(cursor, axis, 3); }
int parse_getaxis2(char** cursor, int* axis) { return read_axis(cursor, axis, 10); }
