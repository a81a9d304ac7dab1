// Loading and merging files by what is in them.
#include <glob.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <list>
#include <string>
#include <vector>

#include "core/log.h"
#include "files/slices.h"
#include "files/table.h"
#include "files/volume_files.h"
#include "files/volume_source.h"
#include "processing/distance.h"
#include "view/view.h"
#include "view/volumes_in_view.h"
#include "volume/volume_list.h"
#include "volume/volume_object.h"

namespace {

constexpr int log_system = LOG_SYS_LOADSAVE;

// Null when the program cannot read what came out, which is logged.
const volume_format* format_of(const volume_source& source, const char* path) {
  const volume_format* const format = source.stream() ? find_volume_format(source.type()) : nullptr;
  if (!format && source.stream()) {
    debug_printf(log_system, LOG_SEV_INFO,
                 "WARNING: load_as_3d32: File %s not in a convertible format. Innermost format is %s (%d).\n",
                 path, magictomime(source.type()), source.type());
  }
  return format;
}

// Volumes are called after their file.
std::string name_of(const char* path) {
  const char* const slash = strrchr(path, '/');
  return slash ? slash + 1 : "Loader";
}

// The volume that is to hold what was loaded; null without memory.
voxelfield* make_room(const loaded_volume& loaded, const char* path, voxelfield* into) {
  if (into) {
    if (!loaded.name.empty()) voxelfield_rename_unique(into, loaded.name.c_str());
    return into;
  }
  const ef_vector size = ef_vector_all(1);
  return voxelfield_create((loaded.name.empty() ? name_of(path) : loaded.name).c_str(), &size, 3, 0);
}

// A file may ask for its depths to be made: what the view shows of the volume, then how far rays may leap.
void make_depths_if_asked(voxelfield* volume, view* where) {
  if (strcmp(metadata_text(volume->metadata, "Data/Postprocess"), "gengda") != 0) return;
  if (renderer* const shown = where ? where->current_renderer : nullptr) {
    for (int i = 0; i < 32; ++i) shown->classes[i].opacity = 0;
    voxel_recalc_hide(volume, shown, 0);
  }
  voxel_distances_make(volume, nullptr, nullptr);
  volume_metadata_erase_var(volume->metadata, "Data/Postprocess");
}

void finish_volume(voxelfield* volume, view* where) {
  voxel_make_matrix(volume);
  make_depths_if_asked(volume, where);
  voxelfield_checkphysicalsize(volume);
  update_volume_object(volume);
}

struct load_request {
  voxelfield* into;
  view* where;
  const char* path;
  int mode;
};

// Puts complete volumes into the list, in place of what the mode says.
int list_volumes(std::list<loaded_volume>& volumes, const load_request& request) {
  if (request.mode == LOAD_INSTEAD) volumes_destroy(volumes_to_replace(request.mode));
  voxelfield* into = request.mode == LOAD_INTO ? request.into : nullptr;
  for (loaded_volume& loaded : volumes) {
    voxelfield* const volume = make_room(loaded, request.path, into);
    if (!volume) return FILE_NO_MEMORY;
    volume_take(volume, loaded.data.get());
    finish_volume(volume, request.where);
    into = nullptr;
  }
  volume_data_changed();
  if (request.where) view_getfromvars(request.where);
  return 0;
}

int load(const volume_format& format, volume_source& source, const load_request& request) {
  std::list<loaded_volume> volumes;
  const int result = format.read(source.stream(), request.path, &volumes);
  if (result != 0) return result;
  if (!source.arrived_whole()) {
    debug_printf(log_system, LOG_SEV_ERROR, "%s is damaged.\n", request.path);
    return FILE_BAD_FORMAT;
  }
  return list_volumes(volumes, request);
}

int merge(const volume_format& format, volume_source& source, voxelfield* into) {
  if (!into) return FILE_NO_VOLUME;
  const int result = format.merge(source.stream(), into);
  if (result != 0) return result;
  return source.arrived_whole() ? 0 : int{FILE_BAD_FORMAT};
}

// Pictures and lists of them.
int load_slices(const volume_source& source, const char* path, int mode) {
  if (source.is_or_was({MAGIC_PFL})) return voxel_load_pfl(path, mode);
  const bool picture = source.is_or_was({MAGIC_16HL, MAGIC_PBM, MAGIC_PGM, MAGIC_PPM, MAGIC_DICOM, MAGIC_PNG,
                                         MAGIC_JPEG, MAGIC_GIF, MAGIC_FST});
  return picture ? voxel_load_numbered(path, mode) : int{FILE_NOT_OPENED_TO_LOAD};
}

// A name that stands for several files: a folder, or a pattern such as "series/*.dcm". Empty for any other.
std::vector<std::string> files_of_name(const char* name) {
  std::error_code error;
  if (std::filesystem::is_directory(name, error)) return {name};
  if (std::filesystem::exists(name, error)) return {};
  glob_t found = {};
  std::vector<std::string> files;
  // NOLINTNEXTLINE(concurrency-mt-unsafe): under the command lock
  if (glob(name, 0, nullptr, &found) == 0) files.assign(found.gl_pathv, found.gl_pathv + found.gl_pathc);
  globfree(&found);
  return files;
}

int load_several(view* where, const std::vector<std::string>& files, int mode) {
  const std::vector<voxelfield*> older = volumes_to_replace(mode);
  const voxelfield* const newest = voxelfieldroot;
  voxel_load_files(where, files);
  if (voxelfieldroot == newest) return FILE_NOT_OPENED_TO_LOAD;
  volumes_destroy(older);
  return 0;
}

}  // namespace

std::vector<voxelfield*> volumes_to_replace(int mode) {
  if (mode == LOAD_INTO && curvoxelfield) return {curvoxelfield};
  std::vector<voxelfield*> all;
  for (voxelfield* volume = voxelfieldroot; volume && mode == LOAD_INSTEAD; volume = volume->next)
    all.push_back(volume);
  return all;
}

int voxel_load_autodetect(voxelfield* volume, view* where, const char* path, int list_mode, int mode) {
  if (const std::vector<std::string> files = files_of_name(path); !files.empty())
    return load_several(where, files, mode) == 0 ? int{LOADED_VOLUMES} : int{FILE_NOT_OPENED_TO_LOAD};
  volume_source source(path, volume_converters());
  if (const volume_format* const format = format_of(source, path)) {
    const int result = load(*format, source, {volume, where, path, mode});
    if (result != 0) return result;
    return format->type == MAGIC_MXND32 ? LOADED_VOLUMES : LOADED_VOLUME;
  }
  return load_slices(source, path, std::max(list_mode, mode)) == 0 ? int{LOADED_LIST}
                                                                   : int{FILE_NOT_OPENED_TO_LOAD};
}

int voxel_merge_autodetect(voxelfield* volume, view*, const char* path) {
  volume_source source(path, volume_converters());
  const volume_format* const format = format_of(source, path);
  if (!format) return FILE_NOT_OPENED_TO_LOAD;
  const int result = merge(*format, source, volume);
  if (result != 0) return result;
  return format->type == MAGIC_MXND32 ? LOADED_VOLUMES : LOADED_VOLUME;
}
