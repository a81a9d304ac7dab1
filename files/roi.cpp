// ROI files: runs of voxels per slice, as 16-bit words with the low byte first.
#include <memory>
#include <vector>

#include "core/descriptor.h"
#include "core/file_access.h"
#include "files/field_merge.h"
#include "volume/field_access.h"
#include "volume/sets.h"

namespace {

constexpr int log_system = LOG_SYS_LOADSAVE;

struct voxel_run {
  size_t first;
  size_t length;
};

class roi_reader {
 public:
  roi_reader(FILE* stream, const voxelfield& volume) : stream_(stream), volume_(volume) {}

  // All runs that lie in the volume, or false when the file is malformed.
  bool read(std::vector<voxel_run>* runs) {
    uint16_t plane;
    while (read_words(&plane, 1)) {
      if (plane & 0x8000) {
        extended_ = true;
        debug_printf(log_system, LOG_SEV_DEBUG, "Extended ROI.\n");
      }
      if (!read_slice(plane & 0x7fff, runs)) return false;
    }
    return true;
  }

 private:
  bool read_words(uint16_t* words, size_t count) { return fread(words, 2, count, stream_) == count; }

  bool read_slice(int z, std::vector<voxel_run>* runs) {
    debug_printf(log_system, LOG_SEV_DEBUG, "Have data for plane %d.\n", z);
    uint16_t words;
    if (!read_words(&words, 1)) return fail("Error reading wordcount for slice %d.\n", z);
    if (words % 2 != 0 || words <= 2) return fail("Strange wordcount %d\n", words);
    for (int pair = 0; pair < words / 2 - 1; ++pair) {
      uint16_t run[2];
      if (!read_words(run, 2)) return fail("Error reading wordpair %d on slice %d.\n", pair, z);
      const size_t start = extended_ ? run[0] | (run[1] & 0xf000) << 4 : run[0];
      const size_t length = extended_ ? run[1] & 0xfff : run[1];
      const auto slice = static_cast<size_t>(volume_.mult[1]);
      if (start + length > slice) {
        debug_printf(log_system, LOG_SEV_ERROR,
                     "Error in wordpair %d on slice %d:\npos=%zu,len=%zu does not fit volume.\n", pair, z,
                     start, length);
      } else if (z < volume_.size[2]) {
        runs->push_back({z * slice + start, length});
      }
    }
    return true;
  }

  template <class... Numbers>
  static bool fail(const char* message, Numbers... numbers) {
    debug_printf(log_system, LOG_SEV_ERROR, message, numbers...);
    return false;
  }

  FILE* stream_;
  const voxelfield& volume_;
  bool extended_ = false;
};

}  // namespace

int voxel_merge_roi(view*, const char* path, int rule, int class_value) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(open_path_stream(path), fclose);
  if (!file) return FILE_NOT_OPENED_TO_LOAD;
  extrafield* const field = volume_getfield_checksize_defpath("Class", EF_U8);
  if (!field) return FILE_NO_FIELD;
  std::vector<voxel_run> runs;
  if (!roi_reader(file.get(), *curvoxelfield).read(&runs)) return FILE_BAD_FORMAT;
  auto* const classes = field->plane<uint8_t>();
  const auto value = static_cast<uint8_t>(class_value);
  with_merge_rule<uint8_t>(rule, [&](auto combine) {
    for (const voxel_run& run : runs) {
      for (size_t i = run.first; i < run.first + run.length; ++i) {
        if (!is_protected(classes, i)) classes[i] = combine(classes[i], value);
      }
    }
  });
  field_merged(field);
  return 0;
}
