// Reads the pictures that a slice file holds, whatever its format. Knows no volume and may run on any thread.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>

struct slice_picture {
  int number;  // within the file, from 0
  int width, height;
  int type;              // volume_type
  uint8_t* planes;       // as slice_store takes them
  bool records = false;  // from voxel records, which do not tell colours from grey values

  size_t pixels() const { return static_cast<size_t>(width) * height; }
};
// Edges of the picture that stands for an encapsulated file.
constexpr int capsule_size = 32;

using picture_body = std::function<void(const slice_picture&)>;

// The stream comes from open_picture_file_for_load_as_pnm. 0, or a file_result; what is wrong is logged under
// the path's name.
int read_pictures(FILE* stream, const char* path, const picture_body& body);
