#include "modules/renderer/zemtal/kernel.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <cmath>
#include <cstdlib>

#include "modules/renderer_common/leaps.h"
#include "volume/placement.h"

namespace {

constexpr int no_light = 255;                // with that little left it is done
constexpr uint32_t shows_thickness = 0x100;  // among the options of a class
constexpr int most_interfaces = 256;         // that a ray is bent or reflected at

// Channels of 16 bits, or sums of them. Factors are at most 65536.
struct rgb {
  uint32_t r, g, b;
};

rgb rgb_of(const clut_color& color) { return {color.r, color.g, color.b}; }
rgb scaled(const rgb& color, uint32_t factor, int shift) {
  return {color.r * factor >> shift, color.g * factor >> shift, color.b * factor >> shift};
}
uint16_t saturated(uint32_t value) { return static_cast<uint16_t>(std::min<uint32_t>(value, 0xffff)); }

class raycast_ray {
 public:
  raycast_ray(const raycast_scene& shared, const leap_table& empty, const ray& start, rpix* pixel, rvox* hit)
      : shared_(shared),
        what_(shared.what),
        instance_(shared.instance),
        at_(start.position),
        step_(start.step),
        light_(shared.light_for(start)),
        origin_(start.origin),
        direction_(start.direction),
        pixel_(*pixel),
        hit_(*hit),
        empty_(empty, start.step),
        moved_(start.leapt) {}

  template <size_t Mode>
  void run() {
    while (what_.holds(at_)) {
      if (const int steps = empty_.steps_from(at_); steps > 0) {
        at_ = moved(at_, step_, steps);
        continue;
      }
      const ptrdiff_t voxel = what_.element(at_);
      const int distance = what_.distances ? what_.distances[voxel] : 0;
      if (distance > 0) {
        if (!moved_ && shared_.show_slice(at_, &pixel_, &hit_)) return;
        moved_ = true;
        leap(distance);
        continue;
      }
      class_ = shared_.class_of(voxel);
      if (instance_.classes[class_].opacity != 0) {
        if (!moved_ && instance_.flags & RENDERER_CUTBORDERS) return show_border();
        if (!shared_.reaches_all && !measure()) break;
        mapped_ = what_.volume->classmap[class_];
        value_ = what_.norm[voxel];
        const outcome result = sample<Mode>();
        if (result == DONE) return;
        if (result == RAY_END) break;
      }
      at_ = moved(at_, step_, 1);
    }
    end();
  }

 private:
  enum outcome { GO_ON, RAY_END, DONE };

  template <size_t Mode>
  outcome sample() {
    constexpr cast_sight sees = about_modes<raycast_rows>[Mode].sees;
    if (sees != ALL_VOXELS && is_cut()) return GO_ON;
    if ((sees == OPAQUE_VOXELS || sees == OPAQUE_COLORS) && !is_opaque()) return GO_ON;
    if (sees != OPAQUE_COLORS) measure();
    return std::get<Mode>(raycast_rows).sample(*this);
  }

  // How deep the sample lies, and how bright it is there. False when the ray ends before it.
  bool measure() {
    depth_ = shared_.depth_of(at_);
    const int64_t faded = 65536 - (depth_ >> 8) * shared_.fading;
    brightness_ = static_cast<uint32_t>(std::clamp<int64_t>(faded, 0, 65536));
    return depth_ <= shared_.depth_limit && faded >= 0;
  }

  // ---- Before the first leap: the faces where the volume is cut open ----

  void show_border() {
    const ggi_color& color = instance_.cutcolor;
    pixel_ = {color.r, color.g, color.b, color.a, -1};
    hit_ = at_;
  }

  // ---- Through empty space ----

  void leap(int distance) {
    if (instance_.finestep == 0) {
      at_ = moved(at_, step_, distance);
    } else if (distance > 1) {
      at_ = moved(at_, step_, distance - 1);
    } else {
      cross_face();
    }
  }

  // Just behind the next face of the voxel, in parts of a step.
  void cross_face() {
    constexpr int parts = 256;
    const auto parts_to_face = [](int32_t place, int32_t step) {
      if (step == 0) return parts - 1;
      const int32_t way = (step > 0 ? ~place : place) & 0xffff;
      return std::min(way * parts / std::abs(step), parts - 1);
    };
    const int count = 1 + std::min({parts_to_face(at_.x, step_.x), parts_to_face(at_.y, step_.y),
                                    parts_to_face(at_.z, step_.z)});
    at_ = {at_.x + step_.x * count / parts, at_.y + step_.y * count / parts, at_.z + step_.z * count / parts};
  }

  // ---- Colours ----

  bool is_opaque() const { return ::is_opaque(instance_.classes[class_]); }
  bool is_cut() const { return what_.is_cut(instance_.classes[class_].options, at_); }

  // How much the voxel's surface looks along the light: 2^28 when it does.
  int32_t facing() const {
    const int32_t* const normal = polartab[value_];
    return light_.x * normal[0] + light_.y * normal[1] + light_.z * normal[2];
  }

  struct shade {
    const clut_color& color;
    int weight;  // per cent
  };

  // By the light on the surface; codes without a direction have colours of their own.
  shade shaded(int row) const {
    const int special = polartab[value_][3];
    if (special >= 256) return {what_.color(row + 256, thickness_column), 356 - special};
    if (special > 0) return {what_.color(row + 256, 2 * special), 100};
    const int32_t light = facing();
    const bool lit = light >= 0 || instance_.flags & RENDERER_SYMPAL;
    const bool second_half = lit != static_cast<bool>(instance_.flags & RENDERER_INVPAL);
    return {what_.color(row + 256 * second_half, std::min(std::abs(light) >> 19, 511)), 100};
  }

  // The brighter, the more the surface turns away.
  rgb edge(int least) {
    constexpr int32_t full = 1 << 28;
    int away = std::max(full - std::abs(facing()), 0) >> 12;
    const int floor = 5 * least - 25000;
    if (floor > away) away = (away + floor) / 2;
    const uint32_t grey = std::min(away, 0xffff);
    if (instance_.flags & RENDERER_SYMPAL) return {grey, grey, grey};
    const int row = mapped_ + (instance_.flags & RENDERER_INVPAL ? 256 : 0);
    const clut_color& color = what_.color(row, static_cast<int>(grey >> 7));
    alpha_ = color.a;
    return rgb_of(color);
  }

  // ---- Into the pixel ----

  void put(const rgb& color) {
    pixel_ = {saturated(color.r), saturated(color.g), saturated(color.b), alpha_, depth_};
    hit_ = at_;
  }
  outcome show(const rgb& color) {
    put(color);
    return DONE;
  }

  void brighten(const rgb& color) {
    pixel_.r = saturated(pixel_.r + color.r);
    pixel_.g = saturated(pixel_.g + color.g);
    pixel_.b = saturated(pixel_.b + color.b);
  }

  // A layer over what lies behind it; `rounding` is added to the light that it takes, in per cent.
  outcome composite(const clut_color& color, int weight, int rounding = 0) {
    alpha_ = color.a;
    const rgb faded = scaled(rgb_of(color), brightness_, 16);
    const uint32_t share = (left_ >> 7) * weight;
    brighten({faded.r * share / 25600, faded.g * share / 25600, faded.b * share / 25600});
    left_ -= (left_ * weight + rounding) / 100;
    pixel_.a = alpha_;
    pixel_.depth = depth_;
    hit_ = at_;
    return left_ <= no_light ? DONE : GO_ON;
  }

  // The colour of a class that the ray went through, by the length of its way.
  int add_thickness() {
    if (run_start_ == 0) return left_;
    if (run_length_ == 0) run_length_ = depth_ - run_start_;
    const int64_t thickness = int64_t{instance_.opacity} * run_length_ >> 12;
    int64_t left = left_;
    if (thickness < 0) {
      thickness_color_ = {};
    } else if (thickness <= 0xffff) {
      thickness_color_ = scaled(thickness_color_, thickness, 16);
      left -= thickness >> 3;
    } else {
      left -= 0x2000;
    }
    brighten(thickness_color_);
    return static_cast<int>(std::max<int64_t>(left, 0));
  }

  void end() {
    const bool absorbs = hit_.x >= 0;
    if (absorbs && left_ <= 256) return;
    const int left = add_thickness();
    if (absorbs) pixel_.a = static_cast<uint16_t>(65536 - 2 * left);
  }

 public:
  // ---- Modes, whose rows in modes.h name these ----

  outcome depth_only() { return show({mapped_, 0, 0}); }
  outcome first_edge() { return show(scaled(edge(instance_.opacity), brightness_, 16)); }

  outcome translucent_layers() {
    const clut_color& color = shaded(mapped_).color;
    const auto alpha = static_cast<uint16_t>(color.a * instance_.classes[mapped_].opacity >> 16);
    if (alpha == 0) return GO_ON;
    const uint32_t share = (static_cast<uint32_t>(left_) * alpha >> 16) * brightness_ >> 16;
    const rgb more = scaled(rgb_of(color), share, 15);
    put({pixel_.r + more.r, pixel_.g + more.g, pixel_.b + more.b});
    left_ = (0xffff - alpha) * left_ >> 16;
    return left_ <= no_light ? DONE : GO_ON;
  }

  outcome layers_with_thickness(bool edges) {
    if (is_opaque() && !is_cut()) {
      left_ = add_thickness();
      run_length_ = 0;
      const shade layer = shaded(mapped_);
      const outcome result = composite(layer.color, layer.weight);
      run_start_ = 0;
      return result;
    }
    if (seen_[mapped_]) {
      constexpr int gap = 767;  // between two voxels of the same run
      run_length_ = depth_ - run_start_;
      if (run_length_ <= gap) {
        run_length_ = 0;
        run_start_ = depth_;
      }
      return GO_ON;
    }
    if (instance_.classes[mapped_].options & shows_thickness) {
      thickness_color_ = rgb_of(what_.color(mapped_, thickness_column));
      run_start_ = depth_;
    }
    const int strength = std::max(instance_.opacity, 0);
    rgb glow;
    if (edges) {
      glow = edge(strength);
    } else {
      const clut_color& color = shaded(mapped_).color;
      alpha_ = color.a;
      glow = rgb_of(color);
    }
    brighten(scaled(glow, std::min(strength, 4095), 12));
    pixel_.depth = depth_;
    hit_ = at_;
    seen_[mapped_] = true;
    return GO_ON;
  }

  // Each voxel is a ball that grows with its grey value.
  outcome spheres() {
    const vector3 centre = {(at_.x >> 16) + 0.5, (at_.y >> 16) + 0.5, (at_.z >> 16) + 0.5};
    const vector3 out = centre - origin_;
    const double distance = length(out - dot(out, direction_) * direction_);
    const double radius = std::min((value_ - shared_.grey_min) * (0.5 / shared_.grey_range), 0.5);
    if (!(radius > distance)) return GO_ON;
    const clut_color& color = what_.color(mapped_, static_cast<int>(511 * (1 - distance / radius)));
    alpha_ = color.a;
    return show(scaled(rgb_of(color), brightness_, 16));
  }

  outcome all_edges() {
    const int64_t own = instance_.classes[mapped_].opacity;
    const int strength = static_cast<int>(std::clamp<int64_t>(own * instance_.opacity >> 14, 0, 0xffff));
    brighten(scaled(scaled(edge(strength), strength, 16), brightness_, 16));
    pixel_.a = saturated(pixel_.a + alpha_);
    if (pixel_.depth == no_depth) {
      pixel_.depth = depth_;
      hit_ = at_;
    }
    left_ = 0;
    return GO_ON;
  }

  outcome grey() {
    const clut_color& color =
        class_ < slice_classes ? shared_.grey_color(mapped_, value_) : what_.color(mapped_, flat_column);
    alpha_ = color.a;
    return show(rgb_of(color));
  }

  // The brightest or the darkest colour on the way.
  outcome extreme(bool brightest) {
    const clut_color& color =
        class_ < slice_classes ? shared_.grey_color(class_, value_) : what_.color(mapped_, flat_column);
    if (!brightest && hit_.x < 0) pixel_.r = pixel_.g = pixel_.b = 0xffff;
    const bool wins = brightest ? color.r > pixel_.r || color.g > pixel_.g || color.b > pixel_.b
                                : color.r < pixel_.r || color.g < pixel_.g || color.b < pixel_.b;
    left_ = 0;
    alpha_ = color.a;
    if (wins) {
      measure();
      put(rgb_of(color));
    }
    return GO_ON;
  }

  outcome weighted_by_grey() {
    const uint32_t percent = shared_.percent_of(value_);
    const auto weight = static_cast<int>(percent * instance_.classes[mapped_].opacity >> 16);
    return weight == 0 ? GO_ON : composite(what_.color(mapped_, flat_column), weight, 99);
  }

  outcome raw_values() {
    return show(scaled({class_, value_ & 0xffU, uint32_t{value_} >> 8}, brightness_, 8));
  }

  outcome normal_as_color() {
    const auto column = [this](int32_t component) {
      return static_cast<int>(
          std::min<int64_t>((int64_t{component + 4096} * 8 * brightness_ >> 16) * 511 >> 16, 511));
    };
    const int32_t* const normal = polartab[value_];
    return show({what_.color(class_, column(normal[0])).r, what_.color(class_, column(normal[1])).g,
                 what_.color(class_, column(normal[2])).b});
  }

  // Transparent classes are media whose number is a hundred times their refractive index.
  outcome refraction() {
    if (is_opaque() && !is_cut()) {
      const shade layer = shaded(class_);
      return composite(layer.color, layer.weight);
    }
    const double index = class_ * 0.01;
    if (index == index_) return GO_ON;
    if (++interfaces_ > most_interfaces) return RAY_END;
    bend(index);
    left_ = static_cast<int>(int64_t{std::min(instance_.opacity, 4095)} * left_ >> 12);
    return left_ <= no_light ? RAY_END : GO_ON;
  }

 private:
  // Into a medium of that index, or back from its surface.
  void bend(double index) {
    const int32_t* const table = polartab[value_];
    const vector3 normal_in_voxels = {double(table[0]), double(table[1]), double(table[2])};
    vector3 normal = what_.to_view.turn(normal_in_voxels);
    if (const double size = length(normal); size > 0) normal = 1 / size * normal;
    const vector3 incoming = normalized(what_.to_view.turn(direction_));
    const double ratio = index > 0 ? index_ / index : 0;
    const vector3 through = dot(incoming, normal) * normal;
    const vector3 along = ratio * (incoming - through);
    const double sine = length(along);
    vector3 outgoing;
    if (sine > 1 || ratio == 0) {
      outgoing = incoming - 2 * through;
    } else {
      const double depth = length(through);
      const vector3 inwards = depth > 0 ? 1 / depth * through : through;
      outgoing = along + std::sqrt(1 - sine * sine) * inwards;
      index_ = index;
    }
    direction_ = normalized(what_.to_voxel.turn(outgoing));
    step_ = to_fixed(direction_);
    empty_.turn(step_);
  }

  const raycast_scene& shared_;
  const scene& what_;
  const renderer& instance_;
  rvox at_, step_;
  const rvox light_;
  const vector3 origin_;
  vector3 direction_;
  rpix& pixel_;
  rvox& hit_;

  // The current sample.
  uint16_t value_ = 0;
  uint8_t class_ = 0, mapped_ = 0;
  int32_t depth_ = -1;
  uint32_t brightness_ = 65536;

  empty_space empty_;
  bool moved_;               // by a leap
  int left_ = all_light;     // never grows
  uint16_t alpha_ = 0xffff;  // of the last colour
  // Of a transparent class: where the ray met it, and how long it stayed.
  int32_t run_start_ = 0, run_length_ = 0;
  rgb thickness_color_ = {0xffff, 0xffff, 0xffff};
  std::bitset<256> seen_;  // classes that glowed already
  double index_ = 1;       // of refraction
  int interfaces_ = 0;
};

}  // namespace

void raycast_kernel::study(const brick_ranges& parts) {
  if (brightest_search::serves(shared_)) {
    brightest_.emplace(shared_, parts);
    return;
  }
  if (cloud_tracer::serves(shared_)) {
    clouds_.emplace(shared_, parts);
    return;
  }
  const clut_class* const records = shared_.instance.classes;
  empty_ = leaps_around(parts, [records](const brick_range& part) {
    return std::any_of(records + part.class_min, records + part.class_max + 1,
                       [](const clut_class& record) { return record.opacity != 0; });
  });
}

// Everything in one function, so that a ray lives in registers.
template <size_t Mode>
[[gnu::flatten]] static void trace_ray(const raycast_scene& shared, const leap_table& empty, const ray& start,
                                       rpix* pixel, rvox* hit) {
  raycast_ray each(shared, empty, start, pixel, hit);
  each.run<Mode>();
}
template <size_t... Mode>
static constexpr auto ray_tracers(std::index_sequence<Mode...>) {
  return std::array{trace_ray<Mode>...};
}

void raycast_kernel::trace(std::span<ray> rays, rpix* pixels, rvox* hits) const {
  if (brightest_) return brightest_->trace(rays, pixels, hits);
  if (clouds_) return some_at_once(rays, [&](auto some) { clouds_->trace(some, pixels, hits); });
  static constexpr std::array modes = ray_tracers(mode_numbers<raycast_rows>);
  const int mode = shared_.instance.rendermodenum;
  const auto trace_one = modes[shared_.mode.name ? mode : mode_named<raycast_rows>("RGB")];

  const scene& what = shared_.what;
  size_t count = 0;
  for (const ray& each : rays) {
    const bool leaps = what.distances && what.distances[what.element(each.position)] > 0;
    if (leaps && shared_.show_slice(each.position, &pixels[each.pixel], &hits[each.pixel])) continue;
    if (&rays[count] != &each) rays[count] = each;
    ++count;
  }
  rays = rays.first(count);
  if (what.distances) leap_together(what, rays, {.short_of = shared_.instance.finestep ? 1 : 0});
  for (const ray& each : rays) {
    if (!what.holds(each.position)) continue;
    trace_one(shared_, empty_, each, &pixels[each.pixel], &hits[each.pixel]);
  }
}
