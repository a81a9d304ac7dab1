// Slices: planar cuts through a volume across the view's direction, in tiles that show neighbouring slices or
// the positions of a series. A policy says what a voxel is:
//
//   struct my_voxels {
//     static constexpr bool raw_rows;               // "MoveClass" deforms classes; their numbers are rows
//     explicit my_voxels(const scene& what);
//     int record(ptrdiff_t voxel) const;            // of the class records
//     uint32_t value(ptrdiff_t voxel) const;        // grey
//     uint32_t value_at(const rvox& place) const;   // the same between voxels
//     number_field values() const;                  // where they come from
//   };
//
// A row of pixels is cut to the volume before anything is read, so that no pixel asks where it lies.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <map>
#include <vector>

#include "modules/renderer_common/camera.h"
#include "modules/renderer_common/frame.h"
#include "modules/renderer_common/number_field.h"
#include "modules/renderer_common/overlay.h"
#include "modules/renderer_common/samplers.h"
#include "net/position_bus.h"
#include "processing/deformation.h"
#include "volume/placement.h"

enum slice_mode : int { SLICE_GREY, SLICE_MIP, SLICE_MIIP, SLICE_CVP, SLICE_RGB, SLICE_NORMRGB };
constexpr const char* greymodes2d[] = {"GREY", "MIP", "MiIP", "CVP", "RGB", "NORMRGB", nullptr};

// Where the pixels of a row lie, in voxels.
struct pixel_line {
  vector3 start, step;

  rvox at(int x) const { return to_fixed(start + x * step); }
};

struct pixel_span {
  int first, end;
};

struct voxel_box {
  int min[3], max[3];

  explicit voxel_box(const clip_box& box, const voxelfield& volume);
  bool holds(const rvox& p) const;
  // Of the first `count` pixels those whose voxels lie in the box.
  pixel_span pixels_inside(const pixel_line& line, int count) const;
};

// What a slice shows of the voxels of a class record.
struct slice_look {
  const clut_color* colors;
  uint32_t opacity;
  uint32_t options;   // they choose the cut planes
  bool hidden, pale;  // the record, or that of its colours
  bool takes_marks;   // marked grey values have colours of their own
};

// The tiles of a view, and what their pixels are made from.
class slice_layout {
 public:
  explicit slice_layout(const frame& next);

  struct tile {
    int left, width, row;  // the row of pixels within the tile
    int64_t number;        // of its slice, counted from the renderer's own
  };
  // Calls draw(tile) for the tiles that a row of pixels goes through.
  template <class Draw>
  void each_tile(int y, Draw&& draw) const {
    if (!has_tiles() || y / height_ >= where_.mosaic_y) return;
    const int64_t first = (int64_t{y / height_} - where_.mosaic_dy) * where_.mosaic_x - where_.mosaic_dx;
    for (int i = 0; i < where_.mosaic_x; ++i) draw(tile{i * width_, width_, y % height_, first + i});
  }
  pixel_line line_of(const tile& part) const;
  // Along the view's direction, by a world unit.
  const vector3& deeper() const { return deeper_; }
  // The position that a slice shows, in the dimensions from the fourth on; false outside the volume.
  bool find_place(int64_t number, ef_vector* place) const;
  // Reshapes the meshes that show this slice in other views.
  void outline(const affine_map& to_view) const;
  int64_t slices() const { return has_tiles() ? int64_t{where_.mosaic_x} * where_.mosaic_y : 0; }
  int64_t first_slice() const { return -int64_t{where_.mosaic_dy} * where_.mosaic_x - where_.mosaic_dx; }
  bool moves_on() const;  // do slices show different positions?

 private:
  bool has_tiles() const { return width_ > 0 && height_ > 0; }

  const view& where_;
  const renderer& instance_;
  const voxelfield& volume_;
  const ef_vector& selected_;
  const int width_, height_;  // of a tile
  vector3 right_, down_, deeper_, origin_;
};

std::array<slice_look, 256> slice_looks(const scene& what, bool raw_rows);
// Thickness of what the slab modes look at, in world units.
int slab_thickness(const renderer& instance);

template <class Voxels>
class slice_kernel {
 public:
  // In the mode "CVP" a walk ends where the grey value falls by more than the tolerance.
  slice_kernel(const frame& next, int tolerance)
      : layout_(next),
        what_(next.what()),
        instance_(*what_.instance),
        mode_(what_.volume->type == VOL_RGB       ? int{SLICE_RGB}
              : what_.volume->type == VOL_NORMRGB ? int{SLICE_NORMRGB}
                                                  : instance_.rendermodenum),
        tolerance_(tolerance),
        thickness_(slab_thickness(instance_)),
        looks_(slice_looks(what_, Voxels::raw_rows)),
        whole_({ef_vector_null, what_.volume->size}, *what_.volume),
        shown_(what_.volume->clip, *what_.volume),
        bright_(instance_.clip, *what_.volume) {
    layout_.outline(what_.to_view);
    find_sources(next);
  }

  void draw_row(int y, int step, rpix* pixels, rvox* hits) const {
    layout_.each_tile(y, [&](const slice_layout::tile& part) {
      if (const source* const from = source_of(part.number)) {
        draw_part(*from, layout_.line_of(part), part, step, pixels + part.left, hits + part.left);
      }
    });
  }

 private:
  struct source {
    scene what;
    Voxels voxels;
    explicit source(const scene& from) : what(from), voxels(what) {}
    source(const source&) = delete;
  };

  void find_sources(const frame& next) {
    if (!layout_.moves_on()) {
      if (next.what().norm) same_ = &all_.emplace_back(next.what());
      return;
    }
    for (int64_t i = 0; i < layout_.slices(); ++i) {
      ef_vector place;
      const int64_t number = layout_.first_slice() + i;
      if (!layout_.find_place(number, &place)) continue;
      const scene what = next.at(place);
      if (what.norm) by_number_[number] = &all_.emplace_back(what);
    }
  }
  const source* source_of(int64_t number) const {
    if (!layout_.moves_on()) return same_;
    const auto found = by_number_.find(number);
    return found == by_number_.end() ? nullptr : found->second;
  }

  // Calls body(x, position) for the pixels of a span that are drawn.
  template <class Body>
  static void each_pixel(const pixel_line& line, const pixel_span& span, int offset, int step, Body&& body) {
    const int first = (span.first + offset + step - 1) / step * step - offset;
    for (int x = first; x < span.end; x += step) body(x, line.at(x));
  }

  // Calls body(x, grey) for the same pixels.
  template <class Body>
  void each_value(const source& from, const pixel_line& line, const pixel_span& span, int offset, int step,
                  Body&& body) const {
    const Voxels& voxels = from.voxels;
    if (instance_.finestep == 0) {
      return each_pixel(line, span, offset, step, [&](int x, const rvox& at) {
        body(x, static_cast<uint16_t>(voxels.value(what_.element(at))));
      });
    }
    if (!many_places_) {
      return each_pixel(line, span, offset, step,
                        [&](int x, const rvox& at) { body(x, static_cast<uint16_t>(voxels.value_at(at))); });
    }
    constexpr int together = 256;
    rvox places[together];
    uint16_t greys[together];
    int count = 0, next = 0;
    const auto pass_on = [&] {
      find_between(what_, voxels.values(), {places, static_cast<size_t>(count)}, greys);
      for (int i = 0; i < count; ++i, next += step) body(next, greys[i]);
      count = 0;
    };
    each_pixel(line, span, offset, step, [&](int x, const rvox& at) {
      if (count == 0) next = x;
      places[count++] = at;
      if (count == together) pass_on();
    });
    pass_on();
  }

  void draw_part(const source& from, const pixel_line& line, const slice_layout::tile& part, int step,
                 rpix* pixels, rvox* hits) const {
    const pixel_span span = shown_.pixels_inside(line, part.width);
    if (span.first >= span.end) return;
    std::vector<uint16_t> greys(part.width);
    find_greys(from, line, span, part.left, step, greys.data());
    const pixel_span bright = bright_.pixels_inside(line, part.width);
    const bool cuts = what_.has_cuts();
    const bool grey = mode_ != SLICE_RGB && mode_ != SLICE_NORMRGB;
    // Kept here, as pixels that are written might change them for all that the compiler knows.
    const ptrdiff_t row = what_.row, slice = what_.slice;
    const uint16_t* const columns = what_.columns;
    const uint8_t* const overlay = what_.overlay;
    const uint16_t* const values = greys.data();
    const slice_look* const looks = looks_.data();
    const bool deformed = Voxels::raw_rows && instance_.flags & RENDERER_MOVECLASS && from.what.classes &&
                          deformstack_count() > 0;
    const Voxels voxels = from.voxels;
    each_pixel(line, span, part.left, step, [=, this, &from](int x, const rvox& at) {
      const ptrdiff_t voxel = (at.x >> 16) + (at.y >> 16) * row + (at.z >> 16) * slice;
      const slice_look& own = looks[voxels.record(voxel)];
      const slice_look& look = deformed ? looks[deformed_class(from.what, at)] : own;
      const bool dimmed = own.hidden | look.pale | (x < bright.first) | (x >= bright.end);
      const int shift = dimmed || (cuts && what_.is_cut(own.options, at)) ? 2 : 0;
      hits[x] = at;
      if (!grey) [[unlikely]] {
        pixels[x] = mode_ == SLICE_RGB ? packed_color(from.what, voxel) : direction_color(from.what, voxel);
        pixels[x].a >>= shift;
        return;
      }
      const uint8_t marked = look.takes_marks ? overlay[values[x]] : 0xff;
      const clut_color* const colors = marked != 0xff ? &what_.color(marked, 0) : look.colors;
      const clut_color color = colors[columns[values[x]]];
      const uint32_t alpha = color.a * look.opacity >> 16;
      pixels[x] = {color.r, color.g, color.b, static_cast<uint16_t>(static_cast<uint16_t>(alpha) >> shift),
                   0};
    });
  }

  void find_greys(const source& from, const pixel_line& line, const pixel_span& span, int offset, int step,
                  uint16_t* greys) const {
    // Calls body(x, value) for the pixels whose place lies in the volume when all go on by some world units.
    const auto each_deeper = [&](double units, auto&& body) {
      const pixel_line moved_line = {line.start + units * layout_.deeper(), line.step};
      const pixel_span inside = whole_.pixels_inside(moved_line, span.end);
      each_value(from, moved_line, {std::max(span.first, inside.first), inside.end}, offset, step, body);
    };
    const auto slab = [&](auto&& body) {
      for (int k = 1; k <= thickness_ + 1; ++k) each_deeper(k - thickness_ / 2.0, body);
    };
    switch (mode_) {
      case SLICE_GREY:
        return each_value(from, line, span, offset, step, [greys](int x, uint16_t grey) { greys[x] = grey; });
      case SLICE_MIP:
        return slab([greys](int x, uint16_t grey) { greys[x] = std::max(greys[x], grey); });
      case SLICE_MIIP:
        std::fill_n(greys, span.end, 0xffff);
        return slab([greys](int x, uint16_t grey) { greys[x] = std::min(greys[x], grey); });
      case SLICE_CVP:
        each_pixel(line, span, offset, step, [&](int x, const rvox& at) {
          greys[x] = static_cast<uint16_t>(from.voxels.value(what_.element(at)));
        });
        return climb(each_deeper, span.end, greys);
      default:
        return;
    }
  }

  // To the best value that is reached before the grey values fall, forwards or backwards.
  template <class EachDeeper>
  void climb(EachDeeper&& each_deeper, int count, uint16_t* greys) const {
    const std::vector<uint16_t> middle(greys, greys + count);
    for (const int direction : {-1, 1}) {
      std::vector<uint16_t> best = middle;
      std::vector<uint8_t> ended(count);
      for (int k = 1; k <= thickness_; ++k) {
        each_deeper(direction * k, [&](int x, uint16_t grey) {
          if (ended[x]) return;
          if (best[x] - grey > tolerance_) ended[x] = 1;
          best[x] = std::max(best[x], grey);
        });
      }
      for (int x = 0; x < count; ++x) greys[x] = std::max(greys[x], best[x]);
    }
  }

  static int deformed_class(const scene& from, const rvox& at) {
    const ef_vector& size = from.volume->size;  // as they lie in memory
    const voxels<const uint8_t> classes = {from.classes, size[0], size[1], size[2]};
    return deformed_value(classes, at.x >> 16, at.y >> 16, at.z >> 16);
  }

  static rpix packed_color(const scene& from, ptrdiff_t voxel, uint32_t opacity) {
    const uint32_t norm = from.norm[voxel];
    return {twice(from.classes ? from.classes[voxel] : 0), twice(norm & 0xff), twice(norm >> 8),
            static_cast<uint16_t>(opacity), 0};
  }
  rpix packed_color(const scene& from, ptrdiff_t voxel) const {
    return packed_color(from, voxel, instance_.classes[0].opacity);
  }
  // "Norm" holds a direction, and "Class" how much there is of it.
  rpix direction_color(const scene& from, ptrdiff_t voxel) const {
    const int32_t* const direction = polartab[from.norm[voxel]];
    const auto channel = [](int32_t part) {
      return static_cast<uint16_t>(std::min(std::abs(part) * 65535 >> 12, 65535));
    };
    const int strength = from.classes ? from.classes[voxel] : 255;
    return {channel(direction[0]), channel(direction[1]), channel(direction[2]),
            what_.color(0, what_.columns[strength]).a, 0};
  }

  const slice_layout layout_;
  const scene& what_;
  const renderer& instance_;
  const int mode_, tolerance_, thickness_;
  const bool many_places_ = serves_many_places(what_);
  const std::array<slice_look, 256> looks_;
  const voxel_box whole_, shown_, bright_;  // the volume; of it what is drawn, and what is not dimmed
  std::deque<source> all_;
  const source* same_ = nullptr;
  std::map<int64_t, const source*> by_number_;
};

template <class Voxels>
void render_slices(view* where, renderer* instance, int quality, int tolerance) {
  frame next(where, instance, quality);
  if (!next.find_volume() || !next.find_buffers()) return;
  next.prepare();
  const slice_kernel<Voxels> kernel(next, tolerance);
  next.draw_flat([&](int y, int step, rpix* pixels, rvox* hits) { kernel.draw_row(y, step, pixels, hits); });
}

inline renderer_type slice_renderer_type(const char* name, void (*render)(view*, renderer*, int quality)) {
  return {.name = name,
          .renderframe = render,
          .drawoverlay = render_draw_overlay_xy,
          .bus_send = bus_send_2d,
          .bus_receive = bus_receive_2d,
          .modenames = greymodes2d};
}
