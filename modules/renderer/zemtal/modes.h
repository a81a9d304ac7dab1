// The modes of the ray caster. What they make of a ray is in kernel.cpp.
#pragma once

#include <tuple>

#include "modules/renderer_common/mode_rows.h"

// Which voxels a mode looks at, of the classes that are visible at all. With OPAQUE_COLORS it measures the
// depth itself, and only of what it shows.
enum cast_sight { ALL_VOXELS, UNCUT_VOXELS, OPAQUE_VOXELS, OPAQUE_COLORS };

// Who draws beside the rays of kernel.cpp: brightest.h and clouds.h do it in their place where nothing needs
// a look at each sample. Reliefs get their colours from the depths that the rays leave.
enum cast_helper { NO_HELPER, BRIGHTEST, CLOUD, SIMPLE_RELIEF, RELIEF };

struct raycast_mode {
  const char* name = nullptr;
  cast_sight sees = ALL_VOXELS;
  cast_helper helper = NO_HELPER;
};

inline constexpr std::tuple raycast_rows = {
    mode_row{raycast_mode{"XYZ", UNCUT_VOXELS}, [](auto& ray) { return ray.translucent_layers(); }},
    mode_row{raycast_mode{"XYT"}, [](auto& ray) { return ray.layers_with_thickness(true); }},
    mode_row{raycast_mode{"XYZT2"}, [](auto& ray) { return ray.layers_with_thickness(false); }},
    mode_row{raycast_mode{"SMN"}, [](auto& ray) { return ray.spheres(); }},
    mode_row{raycast_mode{"ZSH", OPAQUE_VOXELS, SIMPLE_RELIEF}, [](auto& ray) { return ray.depth_only(); }},
    mode_row{raycast_mode{"KES", OPAQUE_VOXELS}, [](auto& ray) { return ray.first_edge(); }},
    mode_row{raycast_mode{"KE", UNCUT_VOXELS}, [](auto& ray) { return ray.all_edges(); }},
    mode_row{raycast_mode{"GRY", OPAQUE_VOXELS}, [](auto& ray) { return ray.grey(); }},
    mode_row{raycast_mode{"MIP", OPAQUE_COLORS, BRIGHTEST}, [](auto& ray) { return ray.extreme(true); }},
    mode_row{raycast_mode{"MiIP", OPAQUE_COLORS}, [](auto& ray) { return ray.extreme(false); }},
    mode_row{raycast_mode{"VFG", UNCUT_VOXELS, CLOUD}, [](auto& ray) { return ray.weighted_by_grey(); }},
    mode_row{raycast_mode{"RGB", UNCUT_VOXELS}, [](auto& ray) { return ray.raw_values(); }},
    mode_row{raycast_mode{"QRG", UNCUT_VOXELS}, [](auto& ray) { return ray.normal_as_color(); }},
    mode_row{raycast_mode{"REFR"}, [](auto& ray) { return ray.refraction(); }},
    mode_row{raycast_mode{"ZSH2", OPAQUE_VOXELS, RELIEF}, [](auto& ray) { return ray.depth_only(); }},
};
// Their names.
constexpr const char* const* raycast_modes = mode_names<raycast_rows>.data();
