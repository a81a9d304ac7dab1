// What each mode of the lit kernel makes of the samples along a ray.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "modules/renderer_common/leaps.h"
#include "modules/renderer_common/lit_scene.h"

constexpr int32_t reached = -2;  // of a ray's hit: it met the volume, but shows nothing yet

// Neighbouring rays start a part of a step apart.
inline rvox dithered(const ray& start) {
  const rvox& step = start.step;
  return moved(start.position, {step.x * start.phase / 4, step.y * start.phase / 4, step.z * start.phase / 4},
               1);
}

template <class Voxels>
class lit_ray {
 public:
  lit_ray(const lit_scene& shared, const Voxels& voxels, const leap_table& empty, const ray& start,
          rpix* pixel, rvox* hit)
      : shared_(shared),
        what_(shared.what),
        voxels_(voxels),
        empty_(empty, start.step),
        at_(start.position),
        step_(start.step),
        light_(shared.light_for(start)),
        columns_(shared.instance.finestep ? voxels.columns_between() : voxels.columns()),
        row_(shared.background_row),
        pixel_(*pixel),
        hit_(*hit) {}

  template <size_t Mode>
  void run() {
    for (; what_.holds(at_); at_ = moved(at_, step_, 1)) {
      if (const int steps = state_ == INSIDE ? 0 : empty_.steps_from(at_); steps > 0) {
        at_ = moved(at_, step_, steps - 1);
        continue;
      }
      voxel_ = what_.element(at_);
      if (what_.distances) {
        const int distance = what_.distances[voxel_];
        if (distance > 0 && distance <= Voxels::farthest_leap) {
          at_ = moved(at_, step_, distance - 1);
          continue;
        }
      }
      if (!is_shown()) continue;
      const outcome result = std::get<Mode>(lit_modes).sample(*this);
      if (result == DONE) return;
      if (result == FINISH) return put(0xffff);
      if (result == RAY_END) break;
    }
    put(shown_alpha(left_));
  }

 private:
  enum outcome { GO_ON, RAY_END, FINISH, DONE };

  bool is_shown() const {
    const clut_class& record = shared_.instance.classes[voxels_.record(voxel_)];
    return record.opacity != 0 && !what_.is_cut(record.options, at_);
  }

  void put(uint16_t alpha) {
    pixel_.r = red_;
    pixel_.g = green_;
    pixel_.b = blue_;
    pixel_.a = alpha;
  }

  // ---- Shared steps ----

  // The class row changes with each lookup, unless all classes share the background's.
  void look_up(ptrdiff_t voxel) {
    if (shared_.instance.flags & RENDERER_SYMPAL) return;
    row_ = voxels_.row_of(voxels_.record(voxel)) + shared_.inverted;
  }
  uint32_t opacity() const { return shared_.instance.classes[row_].opacity; }
  int alpha_here() const { return what_.color(row_, voxels_.columns_between()[voxels_.value_at(at_)]).a; }

  bool too_deep() {
    pixel_.depth = shared_.depth_of(at_);
    return pixel_.depth > shared_.depth_limit;
  }

  // Halves the step until the place lies close where it comes to be behind() a surface, as it is now.
  template <class Behind>
  void refine(const Behind& behind) {
    bool is_behind = true;
    for (int i = 1; i < shared_.refinements; ++i) {
      const rvox part = {step_.x >> i, step_.y >> i, step_.z >> i};
      at_ = moved(at_, part, is_behind ? -1 : 1);
      is_behind = behind();
    }
    empty_.look_again();
  }

  // Between the values on both sides of a place, so that the order of the voxels does not matter.
  vector3 differences_around(const rvox& place) const {
    const int distance = shared_.settings.gradient_distance;
    const auto difference = [&](const rvox& way) {
      return static_cast<double>(voxels_.value_at(moved(place, way, 1))) -
             voxels_.value_at(moved(place, way, -1));
    };
    return {difference({distance, 0, 0}), difference({0, distance, 0}), difference({0, 0, distance})};
  }

  vector3 gaussian_derivative() const {
    vector3 sum = {};
    for (int z = -2; z <= 2; ++z) {
      for (int y = -2; y <= 2; ++y) {
        for (int x = -2; x <= 2; ++x) {
          const double value = voxels_.value_at(moved(at_, {x, y, z}, 65536));
          const double weight = sigma_table[x * x + y * y + z * z] * value;
          sum = sum + weight * vector3{double(x), double(y), double(z)};
        }
      }
    }
    return sum;
  }

  vector3 gaussian_regression() const {
    constexpr double unit = 1.0 / 65536;
    const vector3 place = {at_.x * unit - 0.5, at_.y * unit - 0.5, at_.z * unit - 0.5};
    const int middle[] = {at_.x >> 16, at_.y >> 16, at_.z >> 16};
    int first[3], last[3];
    for (int i = 0; i < 3; ++i) {
      first[i] = std::max(middle[i] - 2, 0);
      last[i] = std::min(middle[i] + 2, what_.size[i] - 1);
    }
    const double here = voxels_.value_at(at_);
    vector3 sum = {};
    for (int z = first[2]; z <= last[2]; ++z) {
      for (int y = first[1]; y <= last[1]; ++y) {
        for (int x = first[0]; x <= last[0]; ++x) {
          const vector3 out = vector3{double(x), double(y), double(z)} - place;
          const double distance = length(out);
          const double density = voxels_.density(x + y * what_.row + z * what_.slice) - here;
          const double weight = std::exp(-distance * distance / 2) * density;
          sum = sum + (distance > 0 ? weight / distance * out : vector3{weight, 0, 0});
        }
      }
    }
    return sum;
  }

  // Lets every voxel show as a small bump.
  vector3 grooved(const vector3& gradient) const {
    const double depth = shared_.settings.groove_depth;
    if (depth < 0) return gradient;
    const auto bump = [depth](double component, int32_t place) {
      const double out = (place & 0xffff) / 65536.0 - 0.5;
      return (1 - depth) * component - 32 * depth * out * out * out * out * out;
    };
    const vector3 normal = normalized(gradient);
    return {bump(normal.x, at_.x), bump(normal.y, at_.y), bump(normal.z, at_.z)};
  }

  // Both sides of a surface look the same.
  int shade(const vector3& gradient, double scale) const {
    const double brightness = std::abs(scale * dot(normalized(gradient), light_));
    return brightness < 511 ? static_cast<int>(brightness) : 511;
  }

  // Adds a colour with a share of 0x8000.
  void add(const clut_color& color, uint32_t share) {
    red_ = static_cast<uint16_t>(red_ + (color.r * share >> 15));
    green_ = static_cast<uint16_t>(green_ + (color.g * share >> 15));
    blue_ = static_cast<uint16_t>(blue_ + (color.b * share >> 15));
  }

  outcome go_on_or_finish() {
    alpha_ = static_cast<uint16_t>(~left_);
    return left_ <= no_light ? FINISH : GO_ON;
  }

 public:
  // ---- Modes, whose rows in lit_modes.h name these ----

  // All surfaces that the ray enters, one over the other.
  outcome lit_surfaces(bool snapped) {
    look_up(voxel_);
    if (opacity() == 0) return GO_ON;
    const int alpha = alpha_here();
    if (state_ == INSIDE) {
      if (alpha < surface_alpha) state_ = 0;
      return GO_ON;
    }
    if (alpha <= surface_alpha) return GO_ON;
    refine([this] { return alpha_here() > surface_alpha; });
    if (too_deep()) return RAY_END;
    hit_ = at_;
    state_ = INSIDE;
    const auto within = [this](int32_t place, int axis) {
      return std::clamp(place >> 16, 0, what_.size[axis] - 1);
    };
    const int sample_row = row_;
    look_up(within(at_.x, 0) + within(at_.y, 1) * what_.row + within(at_.z, 2) * what_.slice);
    // What hides nothing there would leave holes in a surface beside it, or stain it.
    if (opacity() == 0 || alpha_here() <= surface_alpha) row_ = sample_row;
    const uint32_t own = opacity() & 0xffff;
    const uint32_t share = left_ * own >> 16;
    if (share == 0) return GO_ON;

    constexpr int quarters = ~0x3fff;
    const rvox from = snapped ? rvox{at_.x & quarters, at_.y & quarters, at_.z & quarters} : at_;
    const double cue = std::max(1 - pixel_.depth * shared_.fading, 0.0);
    const int column = shade(shared_.gradient(differences_around(from)), 511 * cue);
    add(what_.color(row_, column), share);
    left_ = static_cast<int>((0xffff - own) * left_ >> 16);
    return go_on_or_finish();
  }

  outcome first_surface(bool regression) {
    look_up(voxel_);
    if (opacity() == 0 || alpha_here() <= surface_alpha) return GO_ON;
    refine([this] { return alpha_here() > surface_alpha; });
    if (too_deep()) return RAY_END;
    const int column = shade(grooved(regression ? gaussian_regression() : gaussian_derivative()), 511);
    const clut_color& color = what_.color(row_, column);
    pixel_ = {color.r, color.g, color.b, 0xffff, pixel_.depth};
    hit_ = at_;
    return DONE;
  }

  // Leaves the row of colours and the depth, of which the picture is made later.
  outcome depth_only(bool accumulated) {
    const auto behind = [this, accumulated] {
      uint32_t value = voxels_.value_at(at_);
      if (accumulated) value += voxels_.value_at(moved(at_, step_, 1));
      return value > surface_value;
    };
    if (!behind()) return GO_ON;
    look_up(voxel_);
    if (opacity() == 0) return GO_ON;
    refine(behind);
    if (too_deep()) return RAY_END;
    pixel_.r = static_cast<uint16_t>(row_);
    if (accumulated) pixel_.a = 0xffff;
    hit_ = at_;
    return DONE;
  }

  // The less a surface faces the light, the brighter it gets: from 0 to 511.
  int turned_away() const { return 511 - shade(grooved(gaussian_derivative()), 511); }

  outcome dark_surface() {
    const auto behind = [this] { return voxels_.value_at(at_) > surface_value; };
    if (!behind()) return GO_ON;
    refine(behind);
    if (too_deep()) return RAY_END;
    const int grey = turned_away();
    red_ = green_ = blue_ = static_cast<uint16_t>(grey << 7 | grey >> 2);
    hit_ = at_;
    return FINISH;
  }

  // Adds up all surfaces, where the ray enters and where it leaves.
  outcome contours() {
    const uint32_t value = voxels_.value_at(at_);
    if (state_ == INSIDE ? value >= surface_value : value <= surface_value) return GO_ON;
    if (state_ == INSIDE) {
      refine([this] { return voxels_.value_at(at_) < surface_value; });
      state_ = 0;
    } else {
      refine([this] { return voxels_.value_at(at_) > surface_value; });
      state_ = INSIDE;
      pixel_.depth = shared_.depth_of(at_);
      hit_ = at_;
    }
    const int64_t more = int64_t{turned_away()} * std::max(shared_.instance.opacity, 0) >> 5;
    red_ = green_ = blue_ = static_cast<uint16_t>(std::min<int64_t>(red_ + more, 0xffff));
    left_ = 0;
    return GO_ON;
  }

  uint32_t chosen_value() const {
    return shared_.instance.finestep ? voxels_.value_at(at_) : voxels_.value(voxel_);
  }

  outcome most_opaque() {
    if (too_deep()) return RAY_END;
    const uint32_t value = chosen_value();
    look_up(voxel_);
    const clut_color& color = what_.color(row_, columns_[value]);
    const auto alpha = static_cast<uint16_t>(color.a * opacity() >> 16);
    if (alpha <= alpha_) return GO_ON;
    left_ = all_light - static_cast<int>(opacity()) / 2;
    hit_ = at_;
    red_ = color.r;
    green_ = color.g;
    blue_ = color.b;
    alpha_ = alpha;
    return alpha == 0xffff ? RAY_END : GO_ON;
  }

  // The sum of the values goes into the depth.
  outcome sum() {
    if (pixel_.depth == no_depth) pixel_.depth = 0;
    if (shared_.depth_of(at_) > shared_.depth_limit) return RAY_END;
    const uint32_t value = voxels_.value(voxel_);
    look_up(voxel_);
    const clut_color& color = what_.color(row_, voxels_.columns()[value]);
    pixel_.depth = static_cast<int32_t>(std::min<int64_t>(int64_t{pixel_.depth} + value, no_depth - 1));
    const auto brighter = [this](uint16_t channel, uint16_t more) {
      return static_cast<uint16_t>(std::min<uint32_t>(channel + (more * opacity() >> 24), 0xffff));
    };
    red_ = brighter(red_, color.r);
    green_ = brighter(green_, color.g);
    blue_ = brighter(blue_, color.b);
    if (hit_.x < 0) {
      hit_ = at_;
      left_ = 0;
    }
    return GO_ON;
  }

  // The less a surface faces the light, the darker it gets.
  clut_color darkened(const clut_color& color) {
    const uint32_t dark = shared_.darkness(voxels_.densities(), at_, step_, light_, &trail_);
    const auto darker = [dark](uint16_t channel) {
      return static_cast<uint16_t>(channel - (channel * dark >> 9));
    };
    return {darker(color.r), darker(color.g), darker(color.b), color.a};
  }

  // The ray shows the place that contributes most.
  outcome cloud() {
    const uint32_t value = chosen_value();
    look_up(voxel_);
    const clut_color& color = what_.color(row_, columns_[value]);
    const uint32_t alpha = color.a * opacity() >> 16;
    const uint32_t share = left_ * alpha >> 16;
    if (static_cast<int>(share) > state_) {
      hit_ = at_;
      if (too_deep()) return RAY_END;
      state_ = static_cast<int>(share);
    } else if (share == 0) {
      return GO_ON;
    }
    add(share < faint_share ? color : darkened(color), share);
    left_ = static_cast<int>((0x10000 - alpha) * left_ >> 16);
    return go_on_or_finish();
  }

  // Takes in all colours between those of the last sample and of this one.
  outcome integrated_cloud() {
    const uint32_t value = chosen_value();
    look_up(voxel_);
    const int column = columns_[value];
    if (last_column_ < 0) last_column_ = column;
    const int direction = last_column_ <= column ? 1 : -1;
    const double share_of_each = 1.0 / (std::abs(column - last_column_) + 1);
    pixel_.depth = shared_.depth_of(at_);
    const int left_before = left_;
    uint16_t red = 0, green = 0, blue = 0;
    for (int i = last_column_; i != column + direction; i += direction) {
      const clut_color& color = what_.color(row_, i);
      const uint16_t alpha = integrated_alpha(color.a * opacity() >> 16, share_of_each);
      const uint32_t share = alpha * left_ >> 16;
      if (share == 0) continue;
      red = static_cast<uint16_t>(red + (color.r * share >> 15));
      green = static_cast<uint16_t>(green + (color.g * share >> 15));
      blue = static_cast<uint16_t>(blue + (color.b * share >> 15));
      left_ = static_cast<int>((0x10000u - alpha) * left_ >> 16);
      if (left_ <= no_light) break;
    }
    last_column_ = column;
    const clut_color color = {red, green, blue, 0};
    add(left_before - left_ < static_cast<int>(faint_share) ? color : darkened(color), all_light);
    return go_on_or_finish();
  }

  outcome packed_color() {
    if (too_deep()) return RAY_END;
    const clut_color color = voxels_.packed_color(voxel_);
    red_ = color.r;
    green_ = color.g;
    blue_ = color.b;
    hit_ = at_;
    return FINISH;
  }

 private:
  static constexpr int INSIDE = 1;

  const lit_scene& shared_;
  const scene& what_;
  const Voxels& voxels_;
  empty_space empty_;
  rvox at_;
  const rvox step_;
  const vector3 light_;
  ptrdiff_t voxel_ = 0;
  const uint16_t* const columns_;  // of the colour table, by chosen_value()
  int row_;                        // of the colour table
  rpix& pixel_;
  rvox& hit_;
  uint16_t red_ = 0, green_ = 0, blue_ = 0, alpha_ = 0;
  int left_ = all_light;
  slope_trail trail_;
  int last_column_ = -1;
  int state_ = 0;  // of surfaces: INSIDE one; of clouds: the largest share yet
};
