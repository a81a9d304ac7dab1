#include "view/clut.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "core/descriptor.h"
#include "core/file_access.h"
#include "core/log.h"
#include "view/renderer.h"
#include "volume/voxelfield.h"

int32_t gammatable[65536];

namespace {

constexpr size_t class_rows = 512;
constexpr size_t colors = 512;  // of a class
constexpr int greys = 65536;

uint16_t displayed(size_t intensity) { return static_cast<uint16_t>(gammatable[intensity]); }

}  // namespace

void clut_gamma_reset(double gamma) {
  const double unit = 1.0 / 65535, exponent = 1 / gamma;
  for (int i = 0; i < greys; ++i) {
    const double value = std::pow(i * unit, exponent) * 65535 + 0.5;
    gammatable[i] = value > 0 ? static_cast<int32_t>(std::min(value, 65535.0)) : 0;
  }
}

// From black to full red, then on towards white.
void clut_reset(renderer* instance) {
  constexpr size_t ramp = 448;
  clut_color* const row = instance->clut;
  const uint16_t full = displayed(65535), none = displayed(0);
  for (size_t i = 0; i < ramp; ++i) row[i] = {displayed(i * 65535 / ramp), none, none, 0xffff};
  for (size_t i = 0; i < colors - ramp; ++i) {
    const uint16_t other = displayed(i * 65535 / (colors - ramp));
    row[ramp + i] = {full, other, other, 0xffff};
  }
  for (size_t i = 1; i < class_rows; ++i) std::copy_n(row, colors, row + i * colors);
}

// ---- Colour table files ----

namespace {

constexpr const char* wrong_size = "clut file must be 512x512.\n";

struct stream_close {
  void operator()(FILE* stream) const { fclose(stream); }
};

void keep_larger(uint16_t* difference, int before, int after) {
  *difference = static_cast<uint16_t>(std::max<int>(*difference, std::abs(after - before)));
}

int refuse(int result, const char* message) {
  fputs(message, stderr);
  return result;
}

}  // namespace

int clut_load(renderer* instance, const char* path, clut_color* difference) {
  if (difference) *difference = {};
  if (!instance) {
    debug_printf(LOG_SYS_RENDERER, LOG_SEV_DEBUG, "clut_load: no renderer.\n");
    return -1;
  }
  const int type = getmagic(path);
  if (type == MAGIC_ERROR) return refuse(1, "Clut file not found.\n");
  if (type != MAGIC_PPM) return refuse(2, "clut file must be P6 format.\n");
  const std::unique_ptr<FILE, stream_close> stream(open_path_stream(path));
  if (!stream) return 1;

  char line[1024];
  if (!fgets(line, sizeof line, stream.get()) || strcmp(line, "P6\n") != 0) return 2;
  const auto next_numbers = [&](long* first, long* second) {
    char* rest = line;
    if (!fgets_nocomment_killcrnl(line, sizeof line, stream.get())) *line = 0;
    *first = strtol(line, &rest, 10);
    *second = strtol(rest, nullptr, 10);
  };
  long width, height, depth, unused;
  next_numbers(&width, &height);
  if (width != colors || height != class_rows) return refuse(3, wrong_size);
  next_numbers(&depth, &unused);
  if (depth != 65535) return refuse(3, "clut file must be 16 bit deep.\n");

  // The table changes only when the picture is complete.
  constexpr size_t count = size_t{colors} * class_rows;
  std::vector<unsigned char> samples(count * 6);
  if (fread(samples.data(), 6, count, stream.get()) != count) return refuse(3, wrong_size);
  for (size_t i = 0; i < count; ++i) {
    const unsigned char* const sample = &samples[i * 6];
    const auto channel = [sample](size_t c) { return displayed(sample[2 * c] << 8 | sample[2 * c + 1]); };
    const clut_color before = std::exchange(instance->clut[i], {channel(0), channel(1), channel(2), 0xffff});
    if (!difference) continue;
    const clut_color& after = instance->clut[i];
    keep_larger(&difference->r, before.r, after.r);
    keep_larger(&difference->g, before.g, after.g);
    keep_larger(&difference->b, before.b, after.b);
    keep_larger(&difference->a, before.a, after.a);
  }
  return 0;
}

// ---- Tables over the grey values ----

namespace {

// A table of the instance, made on first use. What a command made under the same name is replaced when it
// does not serve.
extrafield* grey_table(renderer* instance, const char* name, element_type type, int initial,
                       const char* complaint) {
  extrafield* table = extrafield_get_byname(&instance->fields, name);
  if (table && table->type == type && table->plane_elements >= greys) return table;
  if (table) {
    extrafield_del(&instance->fields, table);
    extrafield_free(table);
  }
  table = extrafield_alloc_1d(name, type, greys);
  if (!table) {
    fputs(complaint, stderr);
    return nullptr;
  }
  extrafield_setbytes(table, initial);
  extrafield_add(&instance->fields, table);
  return table;
}

struct grey_bounds {
  double low, high;
};

// "_Clut2D", with the bounds it was computed for beside it.
extrafield* clut2d_field(renderer* instance) {
  extrafield* const table =
      grey_table(instance, "_Clut2D", EF_U16, 0, "YIKES. Cannot allocate a clut2d-extrafield.\n");
  if (!table) return nullptr;
  if (!table->side) {
    auto* const bounds = static_cast<grey_bounds*>(malloc(sizeof(grey_bounds)));
    table->side = bounds;
    if (!bounds) {
      fputs("YIKES. Cannot allocate mem for clut2d-privdata.\n", stderr);
      return nullptr;
    }
    *bounds = {-1, -1};
  }
  return table;
}

extrafield* overlay_field(renderer* instance) {
  return grey_table(instance, "_OvlLut", EF_U8, 0xff, "YIKES. Cannot allocate ovllut-extrafield.\n");
}

// The bounds of a range in physical units as raw grey values, whole numbers.
grey_bounds raw_bounds(const voxelfield& volume, const value_range& range) {
  const volume_metadata* const data = volume.metadata;
  const double scale = data ? data->hu_factor : 0, offset = data ? data->hu_offset : 0;
  const auto raw = [=](double value) {
    value = scale != 0 ? std::nearbyint((value - offset) / scale) : std::trunc(value + 0.5);
    constexpr double limit = 1e15;  // beyond it a step of 1 is lost
    return std::isnan(value) ? 0 : std::clamp(value, -limit, limit);
  };
  return {raw(range.min), raw(range.max)};
}

}  // namespace

uint16_t* clut2d_get(renderer* instance) {
  extrafield* const table = clut2d_field(instance);
  return table ? table->plane<uint16_t>() : nullptr;
}

void clut2d_reset(renderer* instance) {
  extrafield* const table = clut2d_field(instance);
  const voxelfield* const volume = renderer_get_defaultfield(instance);
  if (!table || !volume) return;
  auto [low, high] = raw_bounds(*volume, instance->gwindow);
  if (volume->flags & VOL_INVERTED) std::swap(low, high);
  auto* const known = static_cast<grey_bounds*>(table->side);
  if (known->low == low && known->high == high) return;
  *known = {low, high};

  auto* const columns = table->plane<uint16_t>();
  const long double slope = low == high ? 0 : 511 / (static_cast<long double>(high) - low);
  for (int grey = 0; grey < greys; ++grey) {
    const long double column = low == high ? (grey > high ? 511 : 0) : slope * (grey - low);
    columns[grey] = static_cast<uint16_t>(std::clamp<long double>(column, 0, 511));
  }
  extrafield_changed(table);
}

uint8_t* ovllut_get(renderer* instance) {
  extrafield* const table = overlay_field(instance);
  return table ? table->plane<uint8_t>() : nullptr;
}

void ovlclut_recalc(renderer* instance) {
  static constexpr uint8_t mark_classes[] = {0, 8, 0xff, 4, 4, 4, 0};
  extrafield* const table = overlay_field(instance);
  if (!table) return;
  extrafield_setbytes(table, 0xff);
  const voxelfield* const volume = renderer_get_defaultfield(instance);
  if (!volume) return;
  auto* const classes = table->plane<uint8_t>();
  const auto mark = [classes](double first, double last, uint8_t value) {
    const auto from = static_cast<int>(std::clamp<double>(first, 0, greys));
    const auto to = static_cast<int>(std::clamp<double>(last + 1, from, greys));
    std::fill(classes + from, classes + to, value);
  };
  for (size_t i = 0; i < std::size(mark_classes); ++i) {
    const auto [low, high] = raw_bounds(*volume, instance->gmark[i]);
    if (low <= high) {
      mark(low, high, mark_classes[i]);
    } else {  // all but the greys between them
      mark(0, high - 1, mark_classes[i]);
      mark(low + 1, greys - 1, mark_classes[i]);
    }
  }
}
