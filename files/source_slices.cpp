#include "files/source_slices.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "core/tokenise.h"
#include "files/slices.h"
#include "files/standard_planes.h"
#include "files/unlisted_volume.h"
#include "files/volume_files.h"

namespace {

const char* first_text(const voxelfield& volume, const char* name, const ef_vector& slice) {
  volume_metadata_value* value;
  const bool found =
      volume_metadata_get_var_byname(volume.metadata, name, &slice, 0, 0, nullptr, &value) == 0;
  return found && value->text ? value->text : "";
}

// Neighbouring slices that come from the same file.
struct source_run {
  std::string path;
  std::vector<int> pictures;  // their numbers in the file
  std::vector<bool> stored;
};

int store_wanted(voxelfield* volume, const ef_vector*, int merge, const char* path, int slice, int picture,
                 const uint8_t* planes, int width, int height, void* context) {
  auto& run = *static_cast<source_run*>(context);
  for (size_t z = 0; z < run.pictures.size(); ++z) {
    if (run.pictures[z] != picture) continue;
    const ef_vector position = {{0, 0, static_cast<int32_t>(z)}};
    voxel_store_slice(volume, &position, merge, path, slice, picture, planes, width, height, nullptr);
    run.stored[z] = true;
  }
  return 0;
}

int write_run(FILE* stream, source_run& run, int width, int height) {
  unlisted_volume slices;
  const ef_vector size = {{width, height, static_cast<int32_t>(run.pictures.size()), 1, 1, 1, 1, 1}};
  if (voxel_allocate_field(slices.get(), 3, &size, 0, 0) != 0) return FILE_NO_MEMORY;
  run.stored.assign(run.pictures.size(), false);
  voxel_read_slice(slices.get(), &ef_vector_null, run.path.c_str(), -1, 0, store_wanted, &run);
  if (!write_records(stream, slices.get(), "Piping to nD.")) return FILE_NOT_WRITTEN;
  return std::ranges::find(run.stored, false) == run.stored.end() ? 0 : 1;
}

}  // namespace

bool source_picture_size(const voxelfield& volume, int* width, int* height) {
  const char* const text = metadata_text(volume.metadata, "Image/PNMSize");
  char* cursor = const_cast<char*>(text);  // only read
  return parse_getsint(&cursor, width) == 0 && parse_getsint(&cursor, height) == 0 && *width > 0 &&
         *height > 0;
}

bool has_other_shape_than_sources(const voxelfield& volume) {
  int width, height;
  return !(volume.flags & VOL_NOTLOADED) && source_picture_size(volume, &width, &height) &&
         (width != volume.size[0] || height != volume.size[1]);
}

int write_source_slices(FILE* stream, const voxelfield& volume, int width, int height) {
  int result = 0;
  source_run run;
  const auto finish_run = [&] {
    if (result < 0 || run.pictures.empty()) return;
    const int written = write_run(stream, run, width, height);
    result = written < 0 ? written : std::max(result, written);
    run.pictures.clear();
  };
  ef_vector position;
  do {
    const std::string path = first_text(volume, "Data/Path", position);
    if (path != run.path) finish_run();
    run.path = path;
    run.pictures.push_back(atoi(first_text(volume, "Data/SliceNr", position)));
  } while (ef_vector_next(&position, 2, ef_vector_null, volume.size));
  finish_run();
  return result;
}
