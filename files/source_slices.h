// Saving a volume whose slices are still in files of their own, without loading it.
#pragma once

#include <cstdio>

#include "volume/voxelfield.h"

// What the metadata says about the size of those pictures. False when it does not.
bool source_picture_size(const voxelfield& volume, int* width, int* height);
// Was the volume cut, padded or resampled since it was loaded? The pictures would come to lie in its corner.
bool has_other_shape_than_sources(const voxelfield& volume);
// Do grey values of some pictures stand for other numbers than those of others? Loading makes them equal.
bool sources_scale_differently(const voxelfield& volume);
// Do files hold other pictures than those that they were listed with? So it is when another disc is in the
// drive: they would come into this patient's volume. The log tells which.
bool sources_were_replaced(const voxelfield& volume);
// Writes the records of all slices. 1 when a slice could not be read, which is empty then; else 0 or a
// file_result.
int write_source_slices(FILE* stream, const voxelfield& volume, int width, int height);
