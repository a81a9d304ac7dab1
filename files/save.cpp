// Saving whole volumes: 3D32, nD32 and mXnD32 files.
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>

#include "core/file_access.h"
#include "core/log.h"
#include "core/tokenise.h"
#include "files/source_slices.h"
#include "files/standard_planes.h"
#include "files/volume_files.h"
#include "view/view.h"
#include "volume/placement.h"
#include "volume/volume_list.h"

namespace {

constexpr int log_system = LOG_SYS_LOADSAVE;

// The fields as differences, as long as they are being written.
class as_differences {
 public:
  as_differences(voxelfield* volume, bool wanted) : volume_(wanted ? volume : nullptr) {
    if (volume_) voxel_delta(volume_, 0);
  }
  ~as_differences() {
    if (volume_) voxel_delta(volume_, 1);
  }
  as_differences(const as_differences&) = delete;
  as_differences& operator=(const as_differences&) = delete;

 private:
  voxelfield* volume_;
};

std::string now() {
  const time_t seconds = time(nullptr);
  char text[32];
  ctime_r(&seconds, text);
  text[strcspn(text, "\n")] = 0;
  return text;
}

std::string list_of(const int32_t* sizes, int count) {
  std::string text;
  for (int i = 0; i < count; ++i) text += (i > 0 ? " " : "") + std::to_string(sizes[i]);
  return text;
}

void write_sizes(FILE* stream, int dimensions, const ef_vector& size, bool headers_only) {
  fputs(dimensions == 3 ? "3D32\n" : ("nD32\n" + std::to_string(dimensions) + "\n").c_str(), stream);
  const std::string sizes = list_of(size.v, dimensions);
  if (headers_only) {
    const ef_vector ones = ef_vector_all(1);
    fprintf(stream, "%s\nHeadersOnly/Size:\t%s\n", list_of(ones.v, dimensions).c_str(), sizes.c_str());
  } else {
    fprintf(stream, "%s\n", sizes.c_str());
  }
}

}  // namespace

void volume_stamp_metadata(voxelfield* volume, view* where) {
  const as_current_volume current(volume);
  global_settovars();
  voxel_settovars(volume);
  if (where) view_settovars(where);
  const ef_vector everywhere = ef_vector_all(-1);
  volume_metadata_set_var(volume->metadata, "Data/Generator", "zemtal", &everywhere);
  volume_metadata_set_var(volume->metadata, "Data/CreationDate", now().c_str(), &everywhere);
}

void volume_write_metadata(FILE* stream, const char* prefix, const volume_metadata& store) {
  for (int i = 0; i < store.count; ++i) {
    const volume_metadata_var& var = store.vars[i];
    for (int n = 0; n < var.count; ++n) {
      const volume_metadata_value& value = var.values[n];
      std::string key = var.name;
      if (value.slice != ef_vector_all(-1)) {
        key += "[" + std::string(volume_metadata_getslicevecstring(&value.slice)) + "]";
      }
      write_comment_maxlen(stream, 256, prefix, key.c_str(), value.text ? value.text : "");
    }
  }
}

int voxel_save_scenery_3D_file(voxelfield* volume, view* where, FILE* stream, int options) {
  const int dimensions = volume->dimensions == 8 && volume->size[7] == 1 ? 7 : volume->dimensions;
  if (dimensions > 7) {
    debug_printf(log_system, LOG_SEV_ERROR, "No volume file holds %d dimensions.\n", dimensions);
    return FILE_NO_FIELD;
  }
  const as_differences differences(volume, options & SAVE_DIFFERENCES);
  ef_vector size = volume->size;
  if (options & SAVE_SOURCE &&
      (!*metadata_text(volume->metadata, "Data/Path") || !source_picture_size(*volume, &size[0], &size[1]) ||
       has_other_shape_than_sources(*volume) || sources_scale_differently(*volume) ||
       sources_were_replaced(*volume))) {
    return -1;
  }
  const bool headers_only = options & SAVE_HEADERS;
  write_sizes(stream, dimensions, size, headers_only);
  volume_stamp_metadata(volume, where);
  volume_write_metadata(stream, "", *volume->metadata);
  fputc('\n', stream);

  int result = 0;
  if (headers_only) {
    fwrite("\0\0\0", 1, 4, stream);
  } else if (options & SAVE_SOURCE) {
    result = write_source_slices(stream, *volume, size[0], size[1]);
  } else if (!write_records(stream, volume, "Saving nD.")) {
    return FILE_NOT_WRITTEN;
  }
  return ferror(stream) ? int{FILE_NOT_WRITTEN} : result;
}

// A volume that lacks some of its slices is better than none, but takes no older file's place.
static int finish(saved_file& file, const char* path, int result) {
  if (result > 0 && access(path, F_OK) == 0) return result;
  return file.commit() ? result : int{FILE_NOT_WRITTEN};
}

int voxel_save_scenery_3D(voxelfield* volume, view* where, const char* path, int options) {
  if (!volume) return FILE_NO_VOLUME;
  saved_file file(path);
  if (!file) return FILE_NOT_OPENED_TO_SAVE;
  const int result = voxel_save_scenery_3D_file(volume, where, file.stream(), options);
  if (result < 0) return result;
  return finish(file, path, result);
}

int voxel_save_scenery_all(view* where, const char* path, int options) {
  saved_file file(path);
  if (!file) return FILE_NOT_OPENED_TO_SAVE;
  fputs("mXnD32\n", file.stream());
  int result = 0;
  for (voxelfield* volume = voxelfieldroot; volume; volume = volume->next) {
    char* name;
    if (parse_string_makeescaped(volume->name, &name, 0) != 0) return FILE_NO_MEMORY;
    fprintf(file.stream(), "Volume/Name:\t%s\n\n", name);
    free(name);
    const int member = voxel_save_scenery_3D_file(volume, where, file.stream(), options);
    if (member < 0) return member;
    result = std::max(result, member);
  }
  return finish(file, path, result);
}
