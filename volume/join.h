// Volumes put together, for the operations that choose them in different ways.
#pragma once

#include <span>
#include <vector>

#include "volume/voxelfield.h"

// Appends the members to the target along a dimension, in their order, and destroys them. All must have the
// same sizes in the other dimensions; how many dimensions their records name does not matter. -1 when they
// don't fit; throws std::bad_alloc when memory is short. Nothing has changed then.
int volumes_join(voxelfield* target, std::span<voxelfield* const> members, int dimension);

// Makes one volume of the members, each at its `grouppos`, and destroys them. Null when two would overlap or
// memory is short; the members then stay.
voxelfield* volumes_stack(const char* name, const std::vector<voxelfield*>& members);

// What the metadata of a volume that was put together say about placement and grey values. Without a word
// from DICOM it keeps what it has.
void volume_follow_metadata(voxelfield* volume);
// Only how to show it: the volume may have been cut, moved, turned or resampled since, and stays there. Its
// grey values stand for what they stood for, once there are any.
void volume_follow_metadata_in_place(voxelfield* volume);
