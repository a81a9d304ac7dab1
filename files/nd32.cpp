#include "files/nd32.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <string>

#include "core/big_memory.h"
#include "core/file_access.h"
#include "core/file_numbers.h"
#include "core/tokenise.h"
#include "files/blocks.h"
#include "files/source_slices.h"
#include "files/standard_planes.h"
#include "files/volume_files.h"
#include "volume/placement.h"
#include "volume/sets.h"
#include "volume/volume_list.h"
#include "volume/volume_object.h"

using std::string_view_literals::operator""sv;

namespace {

constexpr int log_system = LOG_SYS_LOADSAVE;
constexpr int line_size = 10240;

struct volume_shape {
  int dimensions = 3;
  ef_vector size = ef_vector_all(1);

  size_t slice_elements() const { return static_cast<size_t>(size[0]) * size[1]; }
  // All records, SIZE_MAX when there are more than that.
  size_t bytes() const {
    size_t product = sizeof(uint32_t);
    for (const int32_t extent : size.v) {
      if (__builtin_mul_overflow(product, static_cast<size_t>(extent), &product)) return SIZE_MAX;
    }
    return product;
  }
};

bool read_sizes(char* line, volume_shape* shape) {
  for (int i = 0; i < shape->dimensions; ++i) {
    if (parse_getsint(&line, &shape->size[i]) != 0 || shape->size[i] < 1) {
      debug_printf(log_system, LOG_SEV_ERROR, "nD32 file - cannot parse dimension at %d.\n", i);
      return false;
    }
  }
  return true;
}

// The lines in front of the metadata.
bool read_shape(FILE* stream, volume_shape* shape) {
  char line[line_size] = "";
  fgets(line, sizeof line, stream);
  const bool any_dimensions = strncmp(line, "nD32", 4) == 0;
  if (!any_dimensions && strncmp(line, "3D32", 4) != 0) {
    debug_printf(log_system, LOG_SEV_ERROR, "Volume file not in a known format.\n");
    return false;
  }
  if (any_dimensions) {
    char* cursor = fgets(line, sizeof line, stream);
    if (!cursor || parse_getsint(&cursor, &shape->dimensions) != 0 || shape->dimensions < 3 ||
        shape->dimensions > 7) {
      debug_printf(log_system, LOG_SEV_ERROR, "nD32 file dimension %d invalid.\n", shape->dimensions);
      return false;
    }
  }
  *line = 0;
  fgets(line, sizeof line, stream);
  return read_sizes(line, shape);
}

// What the metadata says about where the voxels are is kept.
bool skip_metadata(FILE* stream, std::string* representation) {
  char line[line_size], *name, *text;
  ef_vector slices;
  while (fgets_killcrnl(line, sizeof line, stream)) {
    if (!*line) return true;
    const bool is_text = volume_metadata_parse_comment(line, &name, &text, &slices) == 0;
    if (is_text && strcmp(name, numbers_in_place::key) == 0) *representation = text;
  }
  return false;
}

void read_metadata(FILE* stream, volume_metadata* store) {
  char line[line_size];
  metadata_lines lines(store);
  while (fgets_killcrnl(line, sizeof line, stream) && *line) {
    if (const char* const rubbish = lines.add(line)) {
      printf("Have rubbish : Unparseable=%s\n", rubbish);
    }
  }
}

// Is there one voxel for each picture of a series that was never loaded?
bool is_placeholder(const voxelfield& volume) {
  int width, height;
  return volume.mult[1] == 1 && source_picture_size(volume, &width, &height) && (width > 1 || height > 1);
}

// A series whose slices are still in files of their own says where they are, mostly slice by slice.
bool has_sources(const voxelfield& volume) {
  volume_metadata_var* var;
  if (volume_metadata_get_var_byname(volume.metadata, "Data/Path", nullptr, 0, 1, &var, nullptr) != 0)
    return false;
  return volume.flags & VOL_NOTLOADED ||
         std::any_of(var->values, var->values + var->count,
                     [](const volume_metadata_value& value) { return value.slice != ef_vector_all(-1); });
}

// Where each slice came from, unless the file knows better.
void note_source(const voxelfield& volume, const char* path, bool converted) {
  if (has_sources(volume)) return;
  // The program's own files have one scale, whatever the slices had where they came from.
  if (!converted) settle_scale(volume.metadata);
  const ef_vector everywhere = ef_vector_all(-1);
  volume_metadata_erase_var(volume.metadata, "Data/Path");
  volume_metadata_set_var(volume.metadata, "Data/Path", path, &everywhere);
  volume_metadata_erase_var(volume.metadata, "Data/SliceNr");
  ef_vector slice;
  slice[0] = slice[1] = -1;
  int number = 0;
  do {
    volume_metadata_set_var(volume.metadata, "Data/SliceNr", std::to_string(number++).c_str(), &slice);
  } while (ef_vector_next(&slice, 2, ef_vector_null, volume.size));
}

void log_metadata(const volume_metadata& store) {
  if (!debug_wanted(log_system, LOG_SEV_DEBUG)) return;
  debug_printf(log_system, LOG_SEV_DEBUG, "Comments:\n");
  for (int i = 0; i < store.count; ++i) {
    const volume_metadata_var& var = store.vars[i];
    for (int n = 0; n < var.count; ++n) {
      const volume_metadata_value& value = var.values[n];
      debug_printf(log_system, LOG_SEV_DEBUG, "%03d: %s(%d)[%d,%d,%d,%d,%d,%d,...]=%s\n", i, var.name, n,
                   value.slice[0], value.slice[1], value.slice[2], value.slice[3], value.slice[4],
                   value.slice[5], value.text);
    }
  }
}

int32_t type_of(const volume_metadata* store) {
  if (metadata_text(store, "Dicom/(0028,0004)*") == "RGB"sv) return VOL_RGB;
  return metadata_text(store, "Image/Colours") == "directions"sv ? VOL_NORMRGB : VOL_NORMAL;
}

// What the header says about the volume.
void apply_metadata(voxelfield* volume, const char* path, bool converted) {
  const ef_vector everywhere = ef_vector_all(-1);
  volume_metadata* const store = volume->metadata;
  voxel_getfromvars(volume, 3);
  volume_metadata_erase_var(store, numbers_in_place::key);
  log_metadata(*store);
  volume_metadata_set_var(store, "Voxel/Sourceformat", "3D32", &everywhere);
  if (is_placeholder(*volume)) volume->flags |= VOL_NOTLOADED;
  note_source(*volume, path, converted);
  volume_metadata_dump_vars(store);
  volume_metadata_consolidate(store, &volume->size);
  volume_metadata_dump_vars(store);
  volume->type = type_of(store);
}

// Hands the records to the body: those in the stream or, when it was converted, those of the grey values that
// the converter has left where they were.
bool read_records(const volume_input& input, const char* representation, size_t voxels, const char* title,
                  const block_body& body) {
  const auto place = input.source ? numbers_in_place::from(representation) : std::nullopt;
  if (!place) return read_blocks(input.stream, sizeof(uint32_t), voxels, title, body);
  if (fseeko(input.source, place->offset, SEEK_SET) != 0) return false;
  const size_t size = place->numbers.size();
  return read_blocks(input.source, size, voxels, title, [&](const void* data, size_t first, size_t count) {
    constexpr size_t most = 4096;
    uint16_t grey[most];
    uint32_t records[most];
    const std::span bytes(static_cast<const uint8_t*>(data), count * size);
    for (size_t done = 0; done < count; done += most) {
      const size_t part = std::min(most, count - done);
      place->numbers.code(bytes.subspan(done * size, part * size), place->scale, grey);
      for (size_t i = 0; i < part; ++i) records[i] = uint32_t{grey[i]} << 16;
      body(records, first + done, part);
    }
  });
}

int short_read() {
  debug_printf(log_system, LOG_SEV_ERROR, "Short read on loading 3D volume.\n");
  return FILE_BAD_FORMAT;
}

// Voxels of protected classes stay as they are.
void merge_records(const uint32_t* records, size_t count, const voxel_pointers& to) {
  for (size_t i = 0; i < count; ++i) {
    if (is_protected(to.classes, i)) continue;
    if (to.depth) to.depth[i] = static_cast<uint8_t>(records[i]);
    if (to.classes) to.classes[i] = static_cast<uint8_t>(records[i] >> 8);
    if (to.norm) to.norm[i] = static_cast<uint16_t>(records[i] >> 16);
  }
}

// The slice of the volume that slice `number` of the file goes to; -1 when the volume ends before.
int64_t matching_slice(size_t number, const volume_shape& file, const voxelfield& volume) {
  int64_t slice = 0, step = 1;
  for (int d = 2; d < 8; ++d) {
    const auto at = static_cast<int32_t>(number % file.size[d]);
    number /= file.size[d];
    if (at >= volume.size[d]) return -1;
    slice += at * step;
    step *= volume.size[d];
  }
  return slice;
}

}  // namespace

static int read_into(voxelfield* unlisted, const volume_input& input, const char* path) {
  FILE* const stream = input.stream;
  volume_shape shape;
  if (!read_shape(stream, &shape)) return FILE_BAD_FORMAT;
  if (!stream_may_hold(stream, shape.bytes())) return short_read();
  {
    const memory_on_arrival slowly(!is_plain_file(stream));  // a few packed bytes may promise gigabytes
    if (voxel_allocate_field(unlisted, shape.dimensions, &shape.size, 0, 0) != 0) {
      debug_printf(log_system, LOG_SEV_ERROR, "Unable to alloc field.\n");
      return FILE_NO_MEMORY;
    }
  }
  read_metadata(stream, unlisted->metadata);
  const standard_planes planes(unlisted);
  const size_t block = unlisted->mult[2];
  const bool complete = read_records(
      input, metadata_text(unlisted->metadata, numbers_in_place::key), unlisted->mult[7], "Loading nD.",
      [&](void* data, size_t first, size_t count) {
        split_into_planes(block, first, count, [&](size_t plane, size_t offset, size_t piece, size_t done) {
          split_records(static_cast<uint32_t*>(data) + done, piece, planes.at(plane, offset));
        });
      });
  if (!complete) return short_read();
  volume_fill_offsets(unlisted);
  apply_metadata(unlisted, path, input.converted);
  planes.mark_changed();
  unlisted->changed |= VOLUME_CHANGED;
  return 0;
}

int nd32_read(const volume_input& input, const char* path, std::list<loaded_volume>* volumes) {
  return read_into(volumes->emplace_back().data.get(), input, path);
}

int nd32_merge(const volume_input& input, voxelfield* into) {
  FILE* const stream = input.stream;
  volume_shape shape;
  if (!read_shape(stream, &shape)) return FILE_BAD_FORMAT;
  if (shape.size[0] != into->size[0] || shape.size[1] != into->size[1]) {
    debug_printf(log_system, LOG_SEV_ERROR, "Cannot merge if size doesn't match.\n");
    return FILE_OTHER_SIZE;
  }
  if (shape.size != into->size) {
    debug_printf(log_system, LOG_SEV_WARNING, "Size doesn't match. Will do partial merge.\n");
  }
  std::string representation;
  if (!stream_may_hold(stream, shape.bytes()) || !skip_metadata(stream, &representation)) return short_read();

  const standard_planes planes(into);
  const size_t slice_elements = shape.slice_elements();
  std::atomic<bool> begun = false;
  const bool complete = read_records(
      input, representation.c_str(), shape.bytes() / sizeof(uint32_t), "Merging 3D.",
      [&](void* data, size_t first, size_t count) {
        begun = true;
        split_into_planes(
            slice_elements, first, count, [&](size_t number, size_t offset, size_t piece, size_t done) {
              const int64_t slice = matching_slice(number, shape, *into);
              if (slice < 0) return;
              const voxel_pointers to =
                  planes.at(slice / into->size[2], slice % into->size[2] * slice_elements + offset);
              merge_records(static_cast<uint32_t*>(data) + done, piece, to);
            });
      });
  planes.mark_changed();
  into->changed |= VOLUME_CHANGED;
  update_volume_object(into);
  if (complete) return 0;
  short_read();
  return begun ? FILE_MERGED_PART : FILE_BAD_FORMAT;
}
