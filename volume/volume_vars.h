// $vol[name]: what scripts see of a volume's record, and the links to the current one.
#pragma once

#include "volume/voxelfield.h"

void volume_vars_create(voxelfield* volume);
void volume_vars_remove(voxelfield* volume);
// Gives the structure the new name. False when it is missing.
bool volume_vars_rename(voxelfield* volume, const char* name);
// The member "meta"; it comes and goes with the metadata store.
void volume_vars_bind_metadata(voxelfield* volume);
void volume_vars_release_metadata(voxelfield* volume);
// Points $vol[current] and $vol[.] at the current volume.
void volume_vars_follow_current();
