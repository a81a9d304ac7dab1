// The modes of the renderers that find surfaces between voxels. What they make of a ray is in lit_ray.h.
#pragma once

#include <tuple>

#include "modules/renderer_common/mode_rows.h"

// What a mode looks for; rays may leap over everything else.
enum lit_search { ALL_SAMPLES, VISIBLE_COLORS, OPAQUE_COLORS, LARGE_VALUES };

// Who draws beside the rays of lit_ray.h: lit_maximum.h and lit_clouds.h do it in their place where nothing
// needs a look at each sample. Reliefs get their colours from the depths that the rays leave.
enum lit_helper { NO_HELPER, MAXIMUM, CLOUD, INTEGRATED_CLOUD, RELIEF };

struct lit_mode {
  const char* name = nullptr;
  lit_search looks_for = ALL_SAMPLES;
  lit_helper helper = NO_HELPER;
};

inline constexpr std::tuple lit_modes = {
    mode_row{lit_mode{"Gradient", OPAQUE_COLORS}, [](auto& ray) { return ray.lit_surfaces(false); }},
    mode_row{lit_mode{"Z-Shade", LARGE_VALUES, RELIEF}, [](auto& ray) { return ray.depth_only(false); }},
    mode_row{lit_mode{"GaussReg", OPAQUE_COLORS}, [](auto& ray) { return ray.first_surface(true); }},
    mode_row{lit_mode{"GaussInt", OPAQUE_COLORS}, [](auto& ray) { return ray.first_surface(false); }},
    mode_row{lit_mode{"KES", LARGE_VALUES}, [](auto& ray) { return ray.dark_surface(); }},
    mode_row{lit_mode{"KE", LARGE_VALUES}, [](auto& ray) { return ray.contours(); }},
    mode_row{lit_mode{"MAP", ALL_SAMPLES, MAXIMUM}, [](auto& ray) { return ray.most_opaque(); }},
    mode_row{lit_mode{"ADD"}, [](auto& ray) { return ray.sum(); }},
    mode_row{lit_mode{"Akku-ZSH", ALL_SAMPLES, RELIEF}, [](auto& ray) { return ray.depth_only(true); }},
    mode_row{lit_mode{"Grad2", OPAQUE_COLORS}, [](auto& ray) { return ray.lit_surfaces(true); }},
    mode_row{lit_mode{"VR", VISIBLE_COLORS, CLOUD}, [](auto& ray) { return ray.cloud(); }},
    mode_row{lit_mode{"IPIVR", ALL_SAMPLES, INTEGRATED_CLOUD},
             [](auto& ray) { return ray.integrated_cloud(); }},
    mode_row{lit_mode{"RGB"}, [](auto& ray) { return ray.packed_color(); }},
};
// Their names.
constexpr const char* const* greymodes3d = mode_names<lit_modes>.data();
