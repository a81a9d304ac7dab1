// What the rays of a picture share: the volume with its fields, and where it lies.
//
// Rays walk among voxels. Positions are 16.16 fixed point: 65536 is one voxel, and voxel i holds the
// positions from i to i + 1. Each step is one voxel long, whatever its direction.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "core/vectors.h"
#include "modules/renderer_common/bricks.h"
#include "view/lamina.h"
#include "view/render.h"
#include "volume/voxelfield.h"

// What goes too far comes round to positions that no volume has.
inline rvox moved(const rvox& from, const rvox& step, int steps) {
  const auto along = [steps](int32_t place, int32_t length) {
    return static_cast<int32_t>(static_cast<uint32_t>(place) + static_cast<uint32_t>(length) * steps);
  };
  return {along(from.x, step.x), along(from.y, step.y), along(from.z, step.z)};
}

// How soon a ray leaves the brick that it is in.
class brick_exit {
 public:
  explicit brick_exit(const rvox& step)
      : step_(step), inverse_{inverse(step.x), inverse(step.y), inverse(step.z)} {}

  // Never too many.
  int steps_from(const rvox& at) const {
    return 1 + static_cast<int>(std::min({way(at.x, step_.x) * inverse_[0], way(at.y, step_.y) * inverse_[1],
                                          way(at.z, step_.z) * inverse_[2]}));
  }

 private:
  static float inverse(int32_t length) {
    constexpr float below_one = 1 - 1e-6F;
    return below_one / static_cast<float>(std::max(std::abs(length), 1));
  }
  static float way(int32_t place, int32_t length) {
    constexpr int32_t inside = (brick_edge << 16) - 1;
    return static_cast<float>((length > 0 ? ~place : place) & inside);
  }

  rvox step_;
  float inverse_[3];
};

// Leads a ray over what shows nothing, with one look at each brick.
class empty_space {
 public:
  empty_space(const leap_table& leaps, const rvox& step) : leaps_(leaps ? &leaps : nullptr), exit_(step) {}

  // How many steps the ray can take from the place that it has come to; 0 when there may be something to see.
  int steps_from(const rvox& at) {
    if (!leaps_ || known_steps_-- != 0) return 0;
    const int leaps = leaps_->at(at), steps = exit_.steps_from(at);
    known_steps_ = leaps > 0 ? 0 : steps - 1;
    return leaps > 0 ? std::max(leaps, steps) : 0;
  }
  // After any other move than these or single steps.
  void look_again() { known_steps_ = 0; }
  void turn(const rvox& step) {
    exit_ = brick_exit(step);
    look_again();
  }

 private:
  const leap_table* const leaps_;  // none without a table
  brick_exit exit_;
  int known_steps_ = 0;  // until the ray comes to a brick that it knows nothing of
};

// Steps of a ray.
struct way_span {
  int first, steps;
};

// With the window's limits as they stand.
std::array<uint16_t, 256> find_byte_columns(const value_range& window);

struct scene {
  const view* where;
  const renderer* instance;
  const voxelfield* volume;
  const uint16_t* norm;  // of the selected point, as the other two; any may be null
  const uint8_t* classes;
  const uint8_t* depth;
  const uint8_t* distances;  // how far rays may leap: "Depth", unless the renderer wants to see every voxel
  int size[3];
  ptrdiff_t row, slice;  // elements from a voxel to its neighbours along y and z
  int min[3], max[3];    // only voxels in this box are drawn
  rvox corner;           // its first position, and its size
  rvox extent;
  affine_map to_view, to_voxel;
  lamina_loccut cuts[16];
  const uint16_t* columns;                 // of the colour table, for each grey value
  std::array<uint16_t, 256> byte_columns;  // the same for values that have no unit: densities, distances
  const depth_leaps* by_depth;             // as "Depth" says
  const uint8_t* overlay;                  // rows of the colour table for marked grey values, else 0xff

  // Of the voxel that holds a position.
  ptrdiff_t element(const rvox& p) const { return (p.x >> 16) + (p.y >> 16) * row + (p.z >> 16) * slice; }
  bool holds(const rvox& p) const {
    const auto within = [](int32_t place, int32_t from, int32_t room) {
      return static_cast<uint32_t>(place) - static_cast<uint32_t>(from) < static_cast<uint32_t>(room);
    };
    return within(p.x, corner.x, extent.x) & within(p.y, corner.y, extent.y) &
           within(p.z, corner.z, extent.z);
  }
  // Is the voxel of a position in the volume, and the next one along each axis?
  bool has_neighbours(const rvox& p) const {
    const auto inner = [](int32_t place, int voxels) {
      return static_cast<uint32_t>(place) < static_cast<uint32_t>(voxels - 1) << 16;
    };
    return inner(p.x, size[0]) & inner(p.y, size[1]) & inner(p.z, size[2]);
  }
  // How many steps a ray can go from a position in the box without leaving it.
  int steps_inside(const rvox& p, const rvox& step) const {
    const auto along = [](int32_t place, int32_t speed, int32_t from, int32_t room) {
      if (speed > 0) return (from + (room - 1) - place) / speed;
      return speed < 0 ? (place - from) / -speed : INT32_MAX;
    };
    return std::min({along(p.x, step.x, corner.x, extent.x), along(p.y, step.y, corner.y, extent.y),
                     along(p.z, step.z, corner.z, extent.z)});
  }
  // What is left of a ray's way in the box without the empty parts at its ends.
  way_span way_through(const leap_table& empty, const rvox& start, const rvox& step) const {
    const auto leap = [&empty](rvox at, const rvox& way, int steps) {
      empty_space space(empty, way);
      int done = 0;
      while (done < steps) {
        const int next = space.steps_from(at);
        if (next == 0) break;
        at = moved(at, way, next);
        done += next;
      }
      return done;
    };
    const int steps = steps_inside(start, step) + 1, first = leap(start, step, steps);
    if (first >= steps) return {0, 0};
    return {first, steps - first - leap(moved(start, step, steps - 1), {-step.x, -step.y, -step.z}, steps)};
  }
  bool has_cuts() const {
    return std::ranges::any_of(cuts, [](const lamina_loccut& cut) { return cut != lamina_loccut{}; });
  }
  // By one of the planes that a class record asks for.
  bool is_cut(uint32_t options, const rvox& p) const {
    for (uint32_t asked = options >> 16; asked; asked &= asked - 1) {
      const lamina_loccut& cut = cuts[std::countr_zero(asked)];
      const uint32_t side = static_cast<uint32_t>(cut.a) * (p.x >> 16) +
                            static_cast<uint32_t>(cut.b) * (p.y >> 16) +
                            static_cast<uint32_t>(cut.c) * (p.z >> 16);
      if (static_cast<int32_t>(side) < cut.d) return true;
    }
    return false;
  }
  bool is_hidden(int record) const { return instance->classes[record].opacity == 0; }
  const clut_color& color(int row_number, int column) const {
    return instance->clut[row_number * 512 + column];
  }
};
