// The only way to worker threads for voxels and image rows.
//
//   parallel_slabs(depth, [&](int first, int last, int worker) {
//     for (int z = first; z < last; ++z) ...
//   });
//
// The split is fixed: as many equal slabs as there are workers, the last takes the rest; without workers the
// body runs inline, once. Results must not depend on the split. The first exception of a worker is thrown
// again here.
#pragma once

#include <cstdint>
#include <functional>

#include "core/export.h"

constexpr int max_workers = 32;

// global_config.threads, within 0 to max_workers.
ZT_API_CLASS int worker_count();

using slab_body = std::function<void(int64_t first, int64_t last, int worker)>;
ZT_API_CLASS void parallel_slabs(int64_t count, const slab_body& body);
// The same with a number of workers of the caller's.
ZT_API_CLASS void parallel_slabs(int workers, int64_t count, const slab_body& body);

// Small bands from an atomic counter, for work whose cost varies over the range: rays, codecs.
ZT_API_CLASS void parallel_bands(int64_t count, int64_t band, const slab_body& body);

// The same for single steps, on a few threads of their own: for what goes on beside commands and pictures,
// and must neither wait for them nor hold them up.
void parallel_aside(int64_t count, const std::function<void(int64_t)>& step);
