#include "modules/renderer_common/lit_scene.h"

#include <algorithm>
#include <cmath>

static std::array<double, 13> make_sigma_table() {
  std::array<double, 13> table = {1};
  for (int k = 1; k < 13; ++k) table[k] = std::exp(-k / 2.0) / std::sqrt(k);
  return table;
}
const std::array<double, 13> sigma_table = make_sigma_table();

// `finestep` 1 stands for 6, and from 100 on counts from there.
static int refinements_of(int finestep) {
  constexpr int bits_of_step = 32;
  const int count = finestep >= 100 ? finestep - 100 : finestep == 1 ? 6 : finestep;
  return std::clamp(count, 0, bits_of_step);
}

lit_scene::lit_scene(const scene& the_scene, const camera& from, const lit_settings& all)
    : what(the_scene),
      instance(*the_scene.instance),
      settings(all),
      mode_number(the_scene.volume->type == VOL_RGB ? mode_named<lit_modes>("RGB") : instance.rendermodenum),
      mode(about_mode<lit_modes>(mode_number)),
      inverted(instance.flags & RENDERER_INVPAL ? 256 : 0),
      background_row(the_scene.volume->classmap[0] + inverted),
      refinements(refinements_of(instance.finestep)),
      depth_limit(::depth_limit(std::trunc(instance.frontcut + instance.maxdepth))),
      fading(instance.light >= 1 ? 1.0 / 256 / instance.light : 1),
      depth_of(from, false),
      reaches_all(farthest_depth(the_scene, depth_of) <= depth_limit),
      inverse_scale{static_cast<float>(1 / what.volume->scale[0]),
                    static_cast<float>(1 / what.volume->scale[1]),
                    static_cast<float>(1 / what.volume->scale[2])},
      view_{from.right, from.down, from.turned_direction} {}

vector3 lit_scene::light_for(const ray& start) const {
  if (instance.lightmode == LIGHT_PARALLEL) return view_.forward;
  const vector3 light = light_of_ray(instance.lightmode, start.direction, view_);
  if (instance.lightmode == LIGHT_FLAT_TOP) return 0.85 * light;
  const double* const scale = what.volume->scale;
  return normalized({light.x * scale[0], light.y * scale[1], light.z * scale[2]});
}
