// Grows a region of one class from a seed, steered by the distance map in "Depth".
//
// The seed climbs to the thickest place of its class; from there the core is flooded, whose distance is large
// enough; layers are added around it, and small planar pockets next to its surface are closed.
#pragma once

#include <cstdint>
#include <optional>

#include "core/export.h"
#include "volume/voxels.h"

struct queue;
struct var_scope;

// $root.module.internal.bfs
struct region_tunables {
  int32_t distance = 5;        // voxels of a smaller depth are the core's border
  int32_t addlayers = -1;      // below 0: as many as `distance`
  int32_t pocketsize = 100;    // pockets of fewer voxels are closed; at most 2000
  int32_t pocketloops = 3;     // each looks at the planes across x, y and z
  int32_t pocketdepth = 1000;  // steps that a pocket may reach away from the surface
  int32_t fillcolor = 6;       // the region's class; outside 0 to 255 the one that the user paints with
};
ZT_API region_tunables bfs_tunables;
ZT_API int bfs_init(var_scope* parent);

// Grows in the current volume: 0 the core alone, 1 with its layers, any other value with the pockets, too.
// `painted` is the class that the user paints with. The result is what is left to do: 0 after the full run or
// when nothing was done. There is none when the core is larger than a region may be. Then a part is marked,
// as after the abort key.
std::optional<int> grow_region(int x, int y, int z, int onlysteps, int painted = -1);

// The number of groups of touching positions in a queue of voxel_position, which is left sorted by group, a
// separator with a negative x behind each.
ZT_API int bfs_get_num_components(queue* positions);
