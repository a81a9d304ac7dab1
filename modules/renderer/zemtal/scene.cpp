#include "modules/renderer/zemtal/scene.h"

#include <cmath>
#include <cstdlib>

static rvox whole(const rvox& p) { return {p.x & ~0xffff, p.y & ~0xffff, p.z & ~0xffff}; }

raycast_scene::raycast_scene(const scene& the_scene, const camera& from)
    : what(the_scene),
      instance(*the_scene.instance),
      mode(about_mode<raycast_rows>(instance.rendermodenum)),
      depth_limit(::depth_limit(instance.frontcut + instance.maxdepth)),
      fading(instance.light ? 65536 / instance.light : 65536),
      gauge_(from, true),
      view_{from.right, from.down, normalized(from.direction)} {
  const volume_metadata* const data = what.volume->metadata;
  const double factor = data ? data->hu_factor : 0, offset = data ? data->hu_offset : 0;
  const auto raw = [=](double value) {
    constexpr double limit = 1 << 24;
    value = factor != 0 ? std::nearbyint((value - offset) / factor) : std::trunc(value + 0.5);
    return static_cast<int32_t>(std::fmin(std::fmax(value, -limit), limit));
  };
  grey_min = raw(instance.gwindow.min);
  grey_range = raw(instance.gwindow.max) - grey_min;
  if (grey_range == 0) grey_range = 1;
  farthest = farthest_depth(what, gauge_);
  reaches_all = farthest <= depth_limit && (farthest >> 8) * fading <= 65536;
}

rvox raycast_scene::light_for(const ray& start) const {
  if (instance.lightmode == LIGHT_PARALLEL) {
    const auto fixed = [](double value) { return static_cast<int32_t>(value * 65536); };
    return {fixed(view_.forward.x), fixed(view_.forward.y), fixed(view_.forward.z)};
  }
  const vector3 light = light_of_ray(instance.lightmode, start.direction, view_);
  const vector3 dimmed = 0.85 * light;
  const bool usual = length(dimmed) < 2;  // or its products with normals would not fit
  return to_fixed(instance.lightmode == LIGHT_FLAT_TOP && usual ? dimmed : normalized(light));
}

int32_t raycast_scene::depth_of(const rvox& place) const { return std::abs(gauge_(whole(place))); }

const clut_color& raycast_scene::grey_color(int row, int value) const {
  const uint8_t marked = what.overlay[value];
  return what.color(marked != 0xff ? marked : row, what.columns[value]);
}

bool raycast_scene::show_slice(const rvox& at, rpix* pixel, rvox* hit) const {
  const ptrdiff_t voxel = what.element(at);
  const int number = class_of(voxel);
  const clut_class& record = instance.classes[number];
  if (number >= slice_classes || !is_opaque(record) || what.is_cut(record.options, at)) return false;
  if (instance.classes[what.volume->classmap[number]].opacity == 0) return false;
  const clut_color& color = grey_color(number, what.norm[voxel]);
  *pixel = {color.r, color.g, color.b, color.a, depth_of(at)};
  *hit = at;
  return true;
}
