// Saving the current volume as numbered slice files.
#include <algorithm>
#include <ctime>
#include <string>
#include <utility>
#include <vector>

#include "core/dicom_uid.h"
#include "core/file_access.h"
#include "core/log.h"
#include "core/process.h"
#include "core/waitbar.h"
#include "files/numbered_name.h"
#include "files/slices.h"
#include "files/volume_files.h"
#include "volume/field_access.h"
#include "volume/placement.h"
#include "volume/voxels.h"

namespace {

// A file, or the input of a command.
class slice_output {
 public:
  explicit slice_output(const std::string& path) {
    if (!path.starts_with('|')) {
      stream_ = fileio_fopensavefile(path.c_str(), nullptr);
    } else if (spawn_process({"sh", "-c", path.substr(1)}, {.pipe_in = true}, &command_)) {
      stream_ = fdopen(command_.in, "wb");
      if (stream_) command_.in = -1;
    }
  }
  ~slice_output() {
    if (!stream_) return;
    if (command_.pid < 0) {
      fileio_discard(stream_);
    } else {
      fclose(stream_);
      wait_process(command_);
    }
  }
  slice_output(const slice_output&) = delete;
  slice_output& operator=(const slice_output&) = delete;

  FILE* stream() const { return stream_; }
  // Has everything arrived?
  bool finish(saved_set& stack) {
    FILE* const stream = std::exchange(stream_, nullptr);
    if (command_.pid < 0) return stack.finish(stream);
    const bool written = !ferror(stream);
    return (fclose(stream) == 0) & written & (wait_process(command_) == 0);
  }

 private:
  FILE* stream_ = nullptr;
  child_process command_;
};

class metadata_copy {
 public:
  metadata_copy() { volume_metadata_init(&store_); }
  ~metadata_copy() { volume_metadata_destroy(&store_); }
  metadata_copy(const metadata_copy&) = delete;
  metadata_copy& operator=(const metadata_copy&) = delete;

  volume_metadata& get() { return store_; }
  void set(const char* name, const std::string& text) {
    volume_metadata_set_var(&store_, name, text.c_str(), nullptr);
  }
  void erase(const char* name) {
    while (volume_metadata_erase_var(&store_, name) == 0) continue;
  }

 private:
  volume_metadata store_;
};

// What the metadata says about one slice, as if there were no others.
void copy_slice_metadata(const volume_metadata& source, int z, metadata_copy& target) {
  const ef_vector place = {{-1, -1, z, 0, 0, 0, 0, 0}};
  for (int i = 0; i < source.count; ++i) {
    volume_metadata_value* value;
    const int missing =
        volume_metadata_get_var_byname(&source, source.vars[i].name, &place, 0, 0, nullptr, &value);
    if (missing) continue;
    // What was said of slices that have become columns or rows holds for none of the new ones. Older files
    // name the first voxel of a slice.
    const ef_vector& of = value->slice;
    if (of[2] == -1 && (of[0] != -1 || of[1] != -1)) continue;
    target.set(source.vars[i].name, value->text ? value->text : "");
  }
}

// Frames of one file, slices made of one, and those of volumes that were joined with a copy share an
// identifier.
bool has_own_identifier(const volume_metadata& source, int z) {
  const ef_vector place = {{-1, -1, z, 0, 0, 0, 0, 0}};
  volume_metadata_var* var;
  volume_metadata_value* found;
  if (z == 0 ||
      volume_metadata_get_var_byname(&source, "Dicom/(0008,0018)*", &place, 0, 0, &var, &found) != 0)
    return true;
  return std::none_of(var->values, var->values + var->count, [&](const volume_metadata_value& value) {
    return value.slice[2] < z && value.text == found->text;  // equal texts are one in the pool
  });
}

std::string list_of(const char* separator, std::initializer_list<double> numbers) {
  std::string text;
  for (const double number : numbers) text += (text.empty() ? "" : separator) + std::to_string(number);
  return text;
}

void describe_series(const voxelfield& volume) {
  volume_metadata* const store = volume.metadata;
  const time_t now = time(nullptr);
  const ef_vector everywhere = ef_vector_all(-1);
  volume_metadata_set_var(store, "Image/SeriesOID", oid_get_new_series_id(), &everywhere);
  volume_metadata_set_var(store, "Image/SeriesDate", oid_get_dicom_date(now), &everywhere);
  volume_metadata_set_var(store, "Image/SeriesTime", oid_get_dicom_time(now), &everywhere);
}

void describe_slice(const voxelfield& volume, int z, metadata_copy& slice) {
  copy_slice_metadata(*volume.metadata, z, slice);
  settle_scale(&slice.get());
  const double* const size = volume.metadata->physicalsize;
  const double* const normal = volume.orientation + 6;
  const bool in_mm = std::string(volume.metadata->physicalsize_unit) == "mm";
  const double distance =
      in_mm && size[2] > 0 ? size[2] : volume.scale[2];  // single pictures may have no depth
  if (!has_own_identifier(*volume.metadata, z)) slice.erase("Dicom/(0008,0018)*");  // else taken for copies
  slice.erase("Dicom/(0028,0008)*");  // how many frames there were in the file that it came from
  slice.erase("Dicom/(0028,0030)*");
  slice.erase("Dicom/(0020,0032)*");
  const vector3 first = world_to_patient(volume)(vector_of(volume.offset));
  const vector3 place = first + z * distance * vector_of(normal);
  slice.set("Image/PatientOffset", list_of(" ", {place.x, place.y, place.z}));
  if (in_mm) {
    slice.set("Dicom/(0028,0030)PixelSpacing", list_of("\\", {size[1], size[0]}));
    slice.set("Dicom/(0020,0032)Image Position (Patient)", list_of("\\", {place.x, place.y, place.z}));
    if (!volume_has_sides(volume)) {  // rows and columns still lead somewhere
      const double* const axes = volume.orientation;
      slice.erase("Dicom/(0020,0037)*");
      slice.set("Dicom/(0020,0037)ImageOrientationPatient",
                list_of("\\", {axes[0], axes[1], axes[2], axes[3], axes[4], axes[5]}));
      slice.set("Image/PatientSides", "unknown");
    }
  } else {
    slice.set("Image/PositioninIOPz", std::to_string(z * distance));  // for the order
  }
  const vector3 in_world = voxel_to_world(volume)({0, 0, static_cast<double>(z)});
  slice.set("Image/Offset", list_of(" ", {in_world.x, in_world.y, in_world.z}));
  const time_t now = time(nullptr);
  slice.set("Image/InstanceOID", oid_get_new_instance_id());
  slice.set("Image/InstanceDate", oid_get_dicom_date(now));
  slice.set("Image/InstanceTime", oid_get_dicom_time(now));
  slice.set("Image/Number", std::to_string(z));
}

// The standard fields of the volume's first block, the view's own ones in their place.
struct slice_fields {
  voxels<const uint16_t> norm;
  voxels<const uint8_t> classes, depth;

  explicit slice_fields(const voxelfield& volume)
      : norm(find<uint16_t>(volume, "Norm")),
        classes(find<uint8_t>(volume, "Class")),
        depth(find<uint8_t>(volume, "Depth")) {}

 private:
  template <class T>
  static voxels<const T> find(const voxelfield& volume, const char* name) {
    const void* const data = volume_getfield_dataptr_checksize_defpath(name, element_type_of<T>);
    return {static_cast<const T*>(data), volume.size[0], volume.size[1], volume.size[2]};
  }
};

void write_grey(FILE* stream, std::span<const uint16_t> values) {
  std::vector<uint16_t> swapped(values.size());
  for (size_t i = 0; i < values.size(); ++i)
    swapped[i] = static_cast<uint16_t>(values[i] << 8 | values[i] >> 8);
  fwrite(swapped.data(), sizeof(uint16_t), swapped.size(), stream);
}

void write_picture(FILE* stream, const slice_fields& fields, int z, const volume_metadata& metadata) {
  fputs("P5\n", stream);
  volume_write_metadata(stream, "# ", metadata);
  fprintf(stream, "%d %d\n65535\n", fields.norm.width, fields.norm.height);
  write_grey(stream, fields.norm.slice(z));
}

void write_fields(FILE* stream, const slice_fields& fields, int z, const volume_metadata& metadata) {
  const int width = fields.norm.width, height = fields.norm.height;
  const size_t pixels = fields.norm.slice_size();
  fputs("MIREL_FST\n", stream);
  volume_write_metadata(stream, "# ", metadata);
  fprintf(stream, "FIELD\nNorm\nU16 2\n2\n%d %d\n%zu\n", width, height, 2 * pixels);
  write_grey(stream, fields.norm.slice(z));
  fputs("\nENDFIELD\n", stream);
  const auto write_bytes = [&](const char* name, const voxels<const uint8_t>& field) {
    if (!field) return;
    fprintf(stream, "FIELD\n%s\nU8 1\n2\n%d %d\n%zu\n", name, width, height, pixels);
    fwrite(field.slice(z).data(), 1, pixels, stream);
    fputs("\nENDFIELD\n", stream);
  };
  write_bytes("Class", fields.classes);
  write_bytes("Depth", fields.depth);
}

int save_slice(const voxelfield& volume, const slice_fields& fields, int z, const std::string& path,
               int options, saved_set& stack) {
  slice_output output(path);
  if (!output.stream()) {
    debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_ERROR, "Unable to open file %s !\n", path.c_str());
    return FILE_NOT_OPENED_TO_SAVE;
  }
  metadata_copy metadata;
  describe_slice(volume, z, metadata);
  (options & STACK_FST ? write_fields : write_picture)(output.stream(), fields, z, metadata.get());
  return output.finish(stack) ? 0 : int{FILE_NOT_WRITTEN};
}

}  // namespace

int voxel_save_P5(view* where, const char* path, int options) {
  voxelfield* const volume = curvoxelfield;
  if (!volume) return FILE_NO_FIELD;
  const slice_fields fields(*volume);
  if (!fields.norm) return FILE_NO_FIELD;
  if (volume->type & VOL_RGB && !(options & STACK_FST)) {
    debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_ERROR, "Only SAVEP5 -f keeps colours.\n");
    return FILE_NO_FIELD;
  }
  volume_stamp_metadata(volume, where);
  describe_series(*volume);

  std::string name = path;
  saved_set stack;
  int result = 0;
  waitbarInit("Saving image stack.", volume->size[2]);
  for (int z = 0; z < volume->size[2] && result == 0; ++z) {
    result = save_slice(*volume, fields, z, name, options, stack);
    if (!(options & STACK_ONE_PATH)) name = next_numbered_name(name);
    waitbarUpdate(0, 1, 0);
  }
  waitbarExit();
  return result || stack.commit() ? result : int{FILE_NOT_WRITTEN};
}
