// How often each grey value occurs.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "volume/voxels.h"

constexpr int grey_values = 65536;

// Adds the voxels of a block to the counts, all of them or those whose class is in one of the sets. The
// caller opens the progress bar.
ZT_API void grey_histogram(const voxels<const uint16_t>& grey, const voxels<const uint8_t>& classes,
                           uint32_t class_sets, uint64_t counts[grey_values]);
