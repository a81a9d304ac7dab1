// GREY16 and CLASS8 files: a name, the sizes, an empty line, and the values of one field.
#include <atomic>
#include <cstring>
#include <string>

#include "core/file_access.h"
#include "files/blocks.h"
#include "files/field_merge.h"
#include "files/metaimage.h"
#include "files/table.h"
#include "files/volume_source.h"
#include "volume/elements.h"
#include "volume/field_access.h"
#include "volume/sets.h"
#include "volume/volume_object.h"

namespace {

constexpr int log_system = LOG_SYS_LOADSAVE;

template <class T>
struct plain_format;

template <>
struct plain_format<uint16_t> {
  static constexpr file_type type = MAGIC_GREY16;
  static constexpr const char* first_line = "GREY16\n";
  static constexpr const char* field = "Norm";
  static constexpr const char* name = "Grey";
  static constexpr const char* short_name = "grey";
};

template <>
struct plain_format<uint8_t> {
  static constexpr file_type type = MAGIC_CLASS8;
  static constexpr const char* first_line = "CLASS8\n";
  static constexpr const char* field = "Class";
  static constexpr const char* name = "Class";
  static constexpr const char* short_name = "class";
};

template <class T>
extrafield* find_field() {
  return volume_getfield_checksize_defpath(plain_format<T>::field, element_type_of<T>);
}

std::string title(const char* verb, const char* what) { return std::string(verb) + " " + what + "."; }

template <class T>
bool write_values(FILE* stream, const extrafield& field) {
  const T* const values = field.plane<T>();
  return write_blocks(
      stream, sizeof(T), curvoxelfield->mult[2], title("Saving", plain_format<T>::name).c_str(),
      [&](void* block, size_t first, size_t count) { memcpy(block, values + first, count * sizeof(T)); });
}

template <class T>
int save_field(const char* path, bool with_header) {
  const extrafield* const field = find_field<T>();
  if (!field) return FILE_NO_FIELD;
  saved_file file(path);
  if (!file) return FILE_NOT_OPENED_TO_SAVE;
  const ef_vector& size = curvoxelfield->size;
  if (with_header) {
    fprintf(file.stream(), "%s%d %d %d\n\n", plain_format<T>::first_line, size[0], size[1], size[2]);
  }
  return write_values<T>(file.stream(), *field) && file.commit() ? 0 : int{FILE_NOT_WRITTEN};
}

int bad_format(const char* message, const char* name) {
  debug_printf(log_system, LOG_SEV_ERROR, message, name);
  return FILE_BAD_FORMAT;
}

// How many of a file's slices the current volume has, or a file_result.
int common_slices(int x, int y, int z) {
  const ef_vector& size = curvoxelfield->size;
  if (x != size[0] || y != size[1]) {
    debug_printf(log_system, LOG_SEV_ERROR, "Cannot merge if size doesn't match.\n");
    return FILE_OTHER_SIZE;
  }
  if (z != size[2]) {
    debug_printf(log_system, LOG_SEV_WARNING, "Size doesn't match. Will do partial merge.\n");
  }
  return std::min(z, size[2]);
}

// The same for the file whose header comes next.
template <class T>
int read_header(FILE* stream) {
  using format = plain_format<T>;
  char line[1024] = "";
  fgets(line, sizeof line, stream);
  if (strncmp(line, format::first_line, sizeof(T) == 1 ? 6 : 7) != 0) {
    return bad_format("%s file not in a known format.\n", format::name);
  }
  int x = 0, y = 0, z = 0;
  if (!fgets(line, sizeof line, stream) || sscanf(line, "%d %d %d", &x, &y, &z) != 3 || z < 1) {
    return bad_format("%s file not in a known format.\n", format::name);
  }
  const int slices = common_slices(x, y, z);
  while (fgets_killcrnl(line, sizeof line, stream) && *line) continue;
  return slices;
}

// Combines values with voxels from `first` on, but for those of protected classes.
template <class T, class Combine>
void merge_values(const T* values, size_t first, size_t count, extrafield* field, Combine combine) {
  const auto* const classes =
      static_cast<uint8_t*>(volume_getfield_dataptr_checksize_defpath("Class", EF_U8));
  T* const voxels = field->plane<T>();
  for (size_t i = 0; i < count; ++i) {
    if (!is_protected(classes, first + i)) voxels[first + i] = combine(voxels[first + i], values[i]);
  }
}

template <class T>
int merge_field(volume_source& source, int rule) {
  using format = plain_format<T>;
  if (source.type() != format::type) {
    debug_printf(log_system, LOG_SEV_WARNING, "Merge_%s: failed open_file_for_load().\n", format::short_name);
    return FILE_NOT_OPENED_TO_LOAD;
  }
  extrafield* const field = find_field<T>();
  if (!field) return FILE_NO_FIELD;
  const int slices = read_header<T>(source.stream());
  if (slices < 0) return slices;

  bool complete = false;
  std::atomic<bool> begun = false;
  with_merge_rule<T>(rule, [&](auto combine) {
    complete = read_blocks(source.stream(), sizeof(T), slices * static_cast<size_t>(curvoxelfield->mult[1]),
                           title("Loading", format::name).c_str(),
                           [&](const void* block, size_t first, size_t count) {
                             begun = true;
                             merge_values(static_cast<const T*>(block), first, count, field, combine);
                           });
  });
  field_merged(field);
  if (complete && source.arrived_whole()) return 0;
  const int result = bad_format("Short read on loading %s.\n", format::short_name);
  return begun ? int{FILE_MERGED_PART} : result;
}

}  // namespace

void field_merged(extrafield* field) {
  extrafield_changed(field);
  curvoxelfield->changed |= VOLUME_CHANGED;
  update_volume_object(curvoxelfield);
}

int voxel_save_grey(voxelfield* volume, const char* path, int nifti) {
  if (nifti == 1) return voxel_save_grey_NIFTI(volume, path);
  return nifti == 0 ? save_field<uint16_t>(path, true) : int{FILE_NO_FIELD};
}

bool write_classes(FILE* stream) {
  const extrafield* const field = find_field<uint8_t>();
  return field && write_values<uint8_t>(stream, *field);
}

int voxel_save_class(const char* path, int meta_image) {
  if (meta_image == 1) return save_metaimage(path);
  return save_field<uint8_t>(path, meta_image == 0);
}

int voxel_merge_grey(const char* path, int rule) {
  volume_source source(path, {});
  return merge_field<uint16_t>(source, rule);
}

int voxel_merge_class(const char* path, int rule) {
  volume_source source(path, volume_converters());
  if (is_foreign(source)) return merge_foreign_labels(source, path, rule);
  return merge_field<uint8_t>(source, rule);
}
