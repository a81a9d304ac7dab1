// One slice file: opened whatever its format, read picture by picture, put into a volume.
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "core/file_access.h"
#include "core/log.h"
#include "files/picture_reader.h"
#include "files/slice_planes.h"
#include "files/slices.h"
#include "files/volume_files.h"
#include "volume/reshape.h"
#include "volume/sets.h"
#include "volume/volume_list.h"
#include "volume/volume_object.h"

namespace {

constexpr int log_system = LOG_SYS_LOADSAVE;

bool is_pnm(int type) { return type == MAGIC_16HL || (type >= MAGIC_PBM && type <= MAGIC_PPM); }
bool is_slice_stream(int type) {
  return is_pnm(type) || type == MAGIC_3D32 || type == MAGIC_ND32 || type == MAGIC_FST;
}

// What makes pictures, or volumes of several, of other formats.
std::vector<converter> picture_converters(int slice) {
  std::vector<std::string> dicom = {"mirel_dicom_to_P5"};
  if (slice < 0)
    dicom.emplace_back("-a");
  else
    dicom.insert(dicom.end(), {"-N", "-s", std::to_string(slice)});
  return {{MAGIC_DICOM, dicom},
          {MAGIC_PNG, {"pngtopnm"}},
          {MAGIC_JPEG, {"djpeg"}},
          {MAGIC_GIF, {"giftopnm"}},
          {MAGIC_TIFF, {"mirel_lsm_to_3d32"}}};
}

// The program that prints a picture's metadata; empty when there is none.
std::vector<std::string> header_program(int type) {
  if (type == MAGIC_DICOM) return {"mirel_dicom_to_P5", "-H"};
  if (type == MAGIC_TIFF) return {"mirel_lsm_to_3d32", "-H"};
  if (is_pnm(type)) return {"mirel_pnm_header"};
  return {};
}

int open_header(int data, int* type) {
  if (header_program(*type).empty()) data = convert_data(data, picture_converters(-1), type);
  const std::vector<std::string> program = header_program(*type);
  if (program.empty() || data < 0) return data;
  *type = MAGIC_IMAGE_COMMENTS;
  return pipethrough(data, program);
}

}  // namespace

FILE* open_picture_file_for_load_as_pnm(const char* path, int* type, int header, int slice) {
  debug_printf(log_system, LOG_SEV_DEBUG, "Trying to getmagic_open_compressed %s. ", path);
  int data;
  *type = getmagic_open_compressed(path, &data);
  debug_printf(log_system, LOG_SEV_DEBUG, "Result: fd=%d, magic %d.\n", data, *type);
  if (data >= 0)
    data = header ? open_header(data, type) : convert_data(data, picture_converters(slice), type);
  const bool readable = is_slice_stream(*type) || *type == MAGIC_IMAGE_COMMENTS;
  if (data >= 0 && readable) {
    if (FILE* const stream = fdopen(data, "rb")) return stream;
  }
  if (data >= 0) {
    close(data);
    debug_printf(log_system, LOG_SEV_INFO,
                 "WARNING: %s: File %s not in a convertible format. Innermost format is %s (%d).\n",
                 "load_as_pnm", path, magictomime(*type), *type);
  }
  *type = MAGIC_ERROR;
  return nullptr;
}

int read_picture_file(const char* path, int slice, const picture_body& body) {
  debug_printf(log_system, LOG_SEV_DEBUG, "Detecting format of file %s slice %d.\n", path, slice);
  int type;
  FILE* const stream = open_picture_file_for_load_as_pnm(path, &type, 0, slice);
  debug_printf(log_system, LOG_SEV_DEBUG, "Result: %p, format %d.\n", static_cast<void*>(stream), type);
  if (!stream) {
    debug_printf(log_system, LOG_SEV_ERROR, "Unable to open file %s !\n", path);
    return FILE_NOT_OPENED_TO_LOAD;
  }
  const int result = read_pictures(stream, path, body);
  fclose(stream);
  return result;
}

int voxel_read_slice(voxelfield* volume, const ef_vector* position, const char* path, int slice, int merge,
                     slice_store store, void* context) {
  if (!volume) return FILE_NO_VOLUME;
  ef_vector place = *position;
  const int result = read_picture_file(path, slice, [&](const slice_picture& picture) {
    volume->type = type_with(*volume, picture);
    if (picture.type == VOL_CAPSULE && volume->mult[2] == 1) {
      voxel_padto(volume, picture.width, picture.height, 1, 0, 0, 0, 1);
    }
    store(volume, &place, merge, path, slice, picture.number, picture.planes, picture.width, picture.height,
          context);
    ++place[2];
  });
  if (result == 0) slices_changed(volume);
  return result;
}

// --- Into the volume.

int type_with(const voxelfield& volume, const slice_picture& picture) {
  if (!picture.records) return picture.type;
  return strcmp(metadata_text(volume.metadata, "Dicom/(0028,0004)*"), "RGB") == 0 ? int{VOL_RGB}
                                                                                  : picture.type;
}

void slices_changed(voxelfield* volume) {
  each_standard_field(volume, [](extrafield* field, const standard_field&) { extrafield_changed(field); });
  volume->changed |= VOLUME_CHANGED;
  update_volume_object(volume);
}

slice_planes::slice_planes(voxelfield* volume, const ef_vector& position) {
  place_ = position;
  for (int i = 0; i < 8; ++i) place_[i] = std::clamp(place_[i], 0, volume->size[i] - 1);
  norm_ = volume_block<uint16_t>(volume, "Norm", place_);
  classes_ = volume_block<uint8_t>(volume, "Class", place_);
  depth_ = volume_block<uint8_t>(volume, "Depth", place_);
  width_ = volume->size[0] - place_[0];
  height_ = volume->size[1] - place_[1];
}

void slice_planes::store(const slice_picture& picture, bool merge) const {
  const size_t pixels = picture.pixels(), width = std::min(picture.width, width_);
  std::vector<uint8_t> kept;  // of a row: voxels of protected classes
  for (int j = 0; j < std::min(picture.height, height_); ++j) {
    const size_t from = static_cast<size_t>(j) * picture.width;
    const auto row = [&](const auto& block) { return &block(place_[0], place_[1] + j, place_[2]); };
    if (merge && classes_) {
      kept.resize(width);
      for (size_t i = 0; i < width; ++i) kept[i] = is_protected(row(classes_), i);
    }
    const auto copy = [&](const auto& block, auto&& value) {
      if (!block) return;
      auto* const to = row(block);
      if (kept.empty()) {
        for (size_t i = 0; i < width; ++i) to[i] = value(i);
      } else {
        for (size_t i = 0; i < width; ++i)
          if (!kept[i]) to[i] = value(i);
      }
    };
    const uint8_t* const norm = picture.planes + 2 * from;
    const uint8_t* const classes = picture.planes + 2 * pixels + from;
    copy(norm_, [norm](size_t i) { return static_cast<uint16_t>(norm[2 * i] << 8 | norm[2 * i + 1]); });
    copy(classes_, [classes](size_t i) { return classes[i]; });
    copy(depth_, [depth = classes + pixels](size_t i) { return depth[i]; });
  }
}

int voxel_store_slice(voxelfield* volume, const ef_vector* position, int merge, const char*, int, int picture,
                      const uint8_t* planes, int width, int height, void*) {
  const slice_picture source = {picture, width, height, volume->type, const_cast<uint8_t*>(planes)};
  slice_planes(volume, *position).store(source, merge);
  return 0;
}
