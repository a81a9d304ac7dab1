// What the rays of an eye share in the ray caster.
//
// It draws volumes whose voxels carry their surface: "Class" says what a voxel is, "Norm" in which direction
// its surface looks, or its grey value, and "Depth" how far a ray may leap from it.
#pragma once

#include <vector>

#include "modules/renderer/zemtal/modes.h"
#include "modules/renderer_common/camera.h"
#include "modules/renderer_common/light.h"
#include "modules/renderer_common/scene.h"

constexpr int all_light = 0x8000;                         // what a ray has left at its start
constexpr int slice_classes = 32;                         // the first ones show grey values
constexpr int flat_column = 448, thickness_column = 384;  // of the colour table
inline bool is_opaque(const clut_class& record) { return record.opacity > 0x7fff; }

struct raycast_scene {
  raycast_scene(const scene& the_scene, const camera& from);

  rvox light_for(const ray& start) const;  // 16.16
  int class_of(ptrdiff_t voxel) const { return what.classes ? what.classes[voxel] : 0; }
  // Of a voxel, from the eye along the view's direction: 24.8 fixed point.
  int32_t depth_of(const rvox& place) const;
  // In a row of the colour table, or the one that a mark of the value asks for.
  const clut_color& grey_color(int row, int value) const;
  // Of the grey window.
  int percent_of(int value) const { return std::clamp((value - grey_min) * 100 / grey_range, 0, 100); }
  const depth_gauge& gauge() const { return gauge_; }
  // A voxel from which rays leap on is no surface: where the volume is cut through it, its grey value shows.
  // False when it is not to be seen.
  bool show_slice(const rvox& at, rpix* pixel, rvox* hit) const;

  const scene& what;
  const renderer& instance;
  const raycast_mode mode;
  const int32_t depth_limit;
  const int64_t fading;          // of 65536, per unit of depth
  int32_t grey_min, grey_range;  // the grey window in raw values
  // Does nothing in the volume lie so deep that rays end there?
  bool reaches_all = false;
  int32_t farthest = 0;

 private:
  const depth_gauge gauge_;
  const light_frame view_;
};
