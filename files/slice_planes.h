// Where the pictures of slice files go: one slice of a volume's standard fields.
#pragma once

#include "files/picture_reader.h"
#include "volume/voxels.h"

class slice_planes {
 public:
  // The position is moved into the volume.
  slice_planes(voxelfield* volume, const ef_vector& position);
  // What lies beyond the volume's edge is left out; with `merge`, voxels of protected classes stay. Workers
  // may store into different slices at the same time.
  void store(const slice_picture& picture, bool merge) const;

 private:
  ef_vector place_;
  voxels<uint16_t> norm_;
  voxels<uint8_t> classes_, depth_;
  int width_, height_;  // of the room from the position on
};

// Opens the file and reads all its pictures, or one. 0 or a file_result.
int read_picture_file(const char* path, int slice, const picture_body& body);
// The type of a volume that holds such pictures: its metadata knows what voxel records do not say.
int type_with(const voxelfield& volume, const slice_picture& picture);
// To be called when slices were stored.
void slices_changed(voxelfield* volume);
