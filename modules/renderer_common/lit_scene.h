// What the rays of an eye share in the renderers that find surfaces between voxels.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "modules/renderer_common/camera.h"
#include "modules/renderer_common/light.h"
#include "modules/renderer_common/lit_modes.h"
#include "modules/renderer_common/scene.h"
#include "modules/renderer_common/slope.h"

constexpr int32_t one_voxel = 65536;

// What commands set for all instances of a module's renderer.
struct lit_settings {
  int32_t gradient_distance = one_voxel;  // 16.16
  double groove_depth = -1;               // none below 0
};

// The weights of neighbours by their squared distance.
extern const std::array<double, 13> sigma_table;

struct value_span {
  int first, last;
};

// What all rays of an eye share.
struct lit_scene {
  lit_scene(const scene& the_scene, const camera& from, const lit_settings& all);

  vector3 light_for(const ray& start) const;
  // From the differences of the values around a place.
  vector3 gradient(const vector3& differences) const {
    const double* const scale = what.volume->scale;
    return {differences.x * (1 / scale[0]), differences.y * (1 / scale[1]), differences.z * (1 / scale[2])};
  }
  template <class T>
  [[gnu::always_inline]] slope slope_at(const T* densities, const rvox& at) const {
    return settings.gradient_distance != one_voxel
               ? slope_over(what, densities, settings.gradient_distance, at)
           : instance.finestep == 0 ? slope_between_voxels<true>(what, densities, at)
                                    : slope_between_voxels<false>(what, densities, at);
  }
  // How much darker a sample is than its colour, in 1/512: the less a surface faces the light, the more.
  // Inside of bodies directions are only noise, so half of what the ray knew a step before counts, too.
  template <class T>
  [[gnu::always_inline]] uint32_t darkness(const T* densities, const rvox& at, const rvox& step,
                                           const vector3& light, slope_trail* trail) const {
    if (instance.opacity <= 0) return 0;
    slope here = slope_at(densities, at);
    if (trail->next == at) {
      here = {here.x + trail->kept.x / 2, here.y + trail->kept.y / 2, here.z + trail->kept.z / 2};
    }
    *trail = {moved(at, step, 1), here};
    return darkness(here, light);
  }
  // Of the colour table, for the voxels of a class record.
  template <class Voxels>
  int row_of(const Voxels& voxels, int record) const {
    return instance.flags & RENDERER_SYMPAL ? background_row : voxels.row_of(record) + inverted;
  }
  // Of the colour table, that a part of the volume can show.
  template <class Voxels>
  static std::pair<int, int> columns_of(const Voxels& voxels, const brick_range& part, bool between) {
    const value_span values = between ? Voxels::values_between(part) : Voxels::values(part);
    const uint16_t* const columns = between ? voxels.columns_between() : voxels.columns();
    return std::minmax({int{columns[values.first]}, int{columns[values.last]}});
  }

  const scene& what;
  const renderer& instance;
  const lit_settings& settings;
  const int mode_number;
  const lit_mode mode;
  const int inverted;        // 256 for the second half of the colour table
  const int background_row;  // of the colour table
  const int refinements;     // one more than how often a step is halved to find a surface
  const int32_t depth_limit;
  const double fading;  // per unit of depth
  const depth_gauge depth_of;
  const bool reaches_all;  // nothing in the volume lies so deep that rays end there
  const float inverse_scale[3];

 private:
  uint32_t darkness(const slope& surface, const vector3& light) const {
    const float x = surface.x * inverse_scale[0], y = surface.y * inverse_scale[1],
                z = surface.z * inverse_scale[2];
    const float size = std::sqrt(x * x + y * y + z * z);
    if (size == 0) return 0;
    const float along =
        x * static_cast<float>(light.x) + y * static_cast<float>(light.y) + z * static_cast<float>(light.z);
    const int away = 512 - static_cast<int>(std::min(std::abs(along / size) * 512, 512.0F));
    return static_cast<uint32_t>(std::min<int64_t>(int64_t{away} * instance.opacity >> 10, 512));
  }

  const light_frame view_;
};

constexpr int surface_alpha = 0x8000;       // of the colour table: surfaces lie where it is passed
constexpr uint32_t surface_value = 0x8000;  // in the modes that don't look at colours
constexpr int all_light = 0x8000;           // what a ray has left at its start

// Of a pixel, by what is left.
inline uint16_t shown_alpha(int left) {
  return static_cast<uint16_t>(left <= 256 ? 0xffff : 65536 - 2 * left);
}

constexpr int no_light = 0xff;        // with that little left a ray is done
constexpr uint32_t faint_share = 32;  // of all_light: samples that are not worth a look at the light

// In "IPIVR": how opaque one of several colours is that a ray takes in between two samples.
inline uint16_t integrated_alpha(uint32_t alpha, double share_of_each) {
  const double own = alpha / 65535.0, power2 = own * own, power4 = power2 * power2;
  const double mixed = own * share_of_each + power4 * power4 * (1 - share_of_each);
  return static_cast<uint16_t>(static_cast<uint32_t>(65535 * mixed));
}
