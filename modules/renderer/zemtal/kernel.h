// The ray caster for volumes whose voxels carry their surface: "Class" says what a voxel is, "Norm" in which
// direction its surface looks, or its grey value, and "Depth" how far a ray may leap from it.
#pragma once

#include "modules/renderer_common/camera.h"
#include "modules/renderer_common/light.h"
#include "modules/renderer_common/scene.h"

enum raycast_mode : int {
  CAST_XYZ,
  CAST_XYT,
  CAST_XYZT2,
  CAST_SMN,
  CAST_ZSH,
  CAST_KES,
  CAST_KE,
  CAST_GRY,
  CAST_MIP,
  CAST_MIIP,
  CAST_VFG,
  CAST_RGB,  // stands for all behind the last one, too
  CAST_QRG,
  CAST_REFR,
  CAST_ZSH2,
};
extern const char* const raycast_modes[];  // their names

// What all rays of an eye share.
struct raycast_scene {
  raycast_scene(const scene& the_scene, const camera& from);

  rvox light_for(const ray& start) const;  // 16.16

  const scene& what;
  const renderer& instance;
  const int32_t depth_limit;
  const int64_t fading;  // of 65536, per unit of depth
  const depth_gauge depth_of;
  int64_t grey_min, grey_range;  // the grey window in raw values

 private:
  const light_frame view_;
};

class raycast_kernel {
 public:
  raycast_kernel(const scene& what, const camera& from) : shared_(what, from) {}
  void trace(const ray& start, rpix* pixel, rvox* hit) const;

 private:
  const raycast_scene shared_;
};
