// Loading the slices of a volume from the files that its metadata names.
#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "core/big_memory.h"
#include "core/file_access.h"
#include "core/file_numbers.h"
#include "core/grey_scale.h"
#include "core/log.h"
#include "core/waitbar.h"
#include "files/resident_converter.h"
#include "files/slice_planes.h"
#include "files/slices.h"
#include "files/source_slices.h"
#include "volume/placement.h"
#include "volume/reshape.h"
#include "volume/volume_list.h"

namespace {

constexpr int log_system = LOG_SYS_LOADSAVE;

size_t slice_index(const voxelfield& volume, const ef_vector& position) {
  size_t index = 0;
  for (int i = 7; i >= 2; --i) index = index * volume.size[i] + position[i];
  return index;
}

// For every slice the first value that holds for it, or null. One walk over the values: a search for each
// slice would take the square of it.
std::vector<const char*> slice_texts(const voxelfield& volume, const char* name) {
  std::vector<const char*> texts(volume.mult[7] / volume.mult[1]);
  volume_metadata_var* var;
  if (volume_metadata_get_var_byname(volume.metadata, name, nullptr, 0, 0, &var, nullptr) != 0) return texts;
  for (int n = 0; n < var->count; ++n) {
    const ef_vector& slice = var->values[n].slice;
    if (slice[0] > 0 || slice[1] > 0) continue;
    ef_vector from, to;
    bool inside = true;
    for (int i = 2; i < 8; ++i) {
      from[i] = std::max(slice[i], 0);
      to[i] = slice[i] < 0 ? volume.size[i] : slice[i] + 1;
      inside &= to[i] <= volume.size[i];
    }
    ef_vector position = from;
    if (!inside) continue;
    do {
      const char*& text = texts[slice_index(volume, position)];
      if (!text) text = var->values[n].text;
    } while (ef_vector_next(&position, 2, from, to));
  }
  return texts;
}

struct slice_entry {
  std::string path;
  int number;  // of the picture in the file
  ef_vector position;
  grey_scale scale;
  const char* range;  // of its numbers, as a converter tells it, or null
  bool read = false;
};

std::vector<slice_entry> slices_of(const voxelfield& volume) {
  const auto paths = slice_texts(volume, "Data/Path"), numbers = slice_texts(volume, "Data/SliceNr");
  const auto slopes = slice_texts(volume, "Dicom/(0028,1053)*");
  const auto intercepts = slice_texts(volume, "Dicom/(0028,1052)*");
  const auto ranges = slice_texts(volume, number_range_key);
  std::vector<slice_entry> entries;
  ef_vector position;
  for (size_t i = 0; i < paths.size(); ++i) {
    if (!numbers[i])
      debug_printf(log_system, LOG_SEV_ERROR, "Cannot find an inFile entry for slice # %d\n",
                   static_cast<int>(i));
    if (!paths[i])
      debug_printf(log_system, LOG_SEV_ERROR, "Cannot find an path entry for slice # %d\n",
                   static_cast<int>(i));
    entries.push_back({paths[i] ? paths[i] : "!!!PATH_UNKNOWN!!!",
                       numbers[i] ? atoi(numbers[i]) : 0,
                       position,
                       {slopes[i] ? atof(slopes[i]) : 1, intercepts[i] ? atof(intercepts[i]) : 0},
                       ranges[i]});
    ef_vector_next(&position, 2, ef_vector_null, volume.size);
  }
  std::ranges::stable_sort(entries, {},
                           [](const slice_entry& entry) { return std::tie(entry.path, entry.number); });
  return entries;
}

// The scale that the volume has to get for the slices that have a file; nothing when it keeps its own.
std::optional<grey_scale> needed_scale(const voxelfield& volume, const std::vector<slice_entry>& entries) {
  if (!voxel_hasHU(&volume)) return std::nullopt;
  std::vector<grey_scale> scales;
  number_range all = {HUGE_VAL, -HUGE_VAL, true};
  bool told = true;
  for (const slice_entry& entry : entries) {
    if (entry.path.starts_with("!!!")) continue;
    scales.push_back(entry.scale);
    number_range own;
    int whole = 0;
    told &= entry.range && sscanf(entry.range, "%lf %lf %d", &own.lowest, &own.highest, &whole) == 3;
    all = {std::min(all.lowest, own.lowest), std::max(all.highest, own.highest), all.whole && whole != 0};
  }
  if (std::ranges::adjacent_find(scales, std::not_equal_to()) != scales.end())
    return told ? scale_for(all.lowest, all.highest, all.whole) : common_scale(scales);
  // Slices with other scales may have been cut off, and the volume still has the scale of all.
  const bool had_others =
      volume.flags & VOL_NOTLOADED || *metadata_text(volume.metadata, "**Dicom/(0028,1053)*");
  if (!had_others || scales.empty() || scales[0] == volume_scale(volume)) return std::nullopt;
  return scales[0];
}

// Has the scale a grey value for all numbers of the other one?
bool reaches(const grey_scale& scale, const grey_scale& other) {
  return std::ranges::all_of(std::array{0.0, largest_grey}, [&](double grey) {
    const double there = (other.number(grey) - scale.intercept) / scale.slope;
    return there > -0.5 && there < largest_grey;
  });
}

// The picture's grey values with another scale.
void rescale(const slice_picture& picture, const grey_scale& from, const grey_scale& to) {
  if (from == to) return;
  const grey_coder changed(from, to);
  uint8_t* const planes = picture.planes;
  for (size_t i = 0; i < picture.pixels(); ++i) {
    const uint16_t grey = changed(planes[2 * i] << 8 | planes[2 * i + 1]);
    planes[2 * i] = static_cast<uint8_t>(grey >> 8);
    planes[2 * i + 1] = static_cast<uint8_t>(grey);
  }
}

// Placeholders have one voxel per picture: makes room for the pictures themselves.
int make_room(voxelfield* volume) {
  if (!(volume->flags & VOL_NOTLOADED) || volume->mult[1] != 1) return 0;
  ef_vector size = volume->size;
  if (!source_picture_size(*volume, &size[0], &size[1])) return 0;
  volume_metadata_var* var;
  if (size[2] == 1 &&
      volume_metadata_get_var_byname(volume->metadata, "Data/SliceNr", nullptr, 0, 0, &var, nullptr) == 0)
    size[2] = std::max(size[2], var->values[var->count - 1].slice[2] + 1);
  const bool more_slices = size[2] > volume->size[2];
  {
    const memory_on_arrival slowly(true);  // headers promise much
    if (voxel_reallocate_field(volume, &size) != 0) return -1;
  }
  volume_fill_offsets(volume);
  if (more_slices) voxel_getfromvars(volume, 3);
  return 0;
}

// Reads the files on the workers, each file once.
class slice_loader {
 public:
  slice_loader(voxelfield* volume, bool merge)
      : volume_(volume), merge_(merge), entries_(slices_of(*volume)) {
    scale_ = needed_scale(*volume, entries_);
    for (size_t i = 0; i < entries_.size(); ++i)
      if (i == 0 || entries_[i].path != entries_[i - 1].path) files_.push_back(i);
    files_.push_back(entries_.size());
  }

  // The number of slices that were read.
  int run() {
    std::atomic_ref(global_state.escape).store(0, std::memory_order_relaxed);
    waitbarInit("Loading slices.", static_cast<int>(entries_.size()));
    parallel_bands(static_cast<int64_t>(files_.size()) - 1, 1, [&](int64_t file, int64_t, int worker) {
      if (operation_aborted()) return;
      read_file(entries_[files_[file]].path,
                std::span(entries_).subspan(files_[file], files_[file + 1] - files_[file]), worker);
      waitbarUpdate(worker, static_cast<int>(files_[file + 1] - files_[file]), 0);
    });
    waitbarExit();
    if (stored_ == 0) return 0;
    volume_->type = type_;
    if (scale_) change_scale(*scale_);
    return stored_;
  }

  // How many of the slices that have a file were not.
  int unread() const {
    const auto has_file = [](const slice_entry& entry) { return !entry.path.starts_with("!!!"); };
    return static_cast<int>(std::ranges::count_if(entries_, has_file)) - stored_;
  }

 private:
  // Slices that could not be read keep their numbers: the scale has to reach these, too.
  void change_scale(const grey_scale& of_read) {
    const grey_scale before = volume_scale(*volume_);
    grey_scale all = of_read;
    if (!(volume_->flags & VOL_NOTLOADED) && !std::ranges::all_of(entries_, &slice_entry::read)) {
      all = reaches(before, of_read) ? before : common_scale(std::array{before, of_read});
      const ef_vector slice = {{volume_->size[0], volume_->size[1], 1, 1, 1, 1, 1, 1}};
      for (const slice_entry& entry : entries_)
        volume_rescale(volume_, entry.position, slice, entry.read ? of_read : before, all);
    }
    volume_set_scale(volume_, all);
  }

  void read_file(const std::string& path, std::span<slice_entry> wanted, int worker) {
    const auto store = [&](const slice_picture& picture) {
      const auto entry = std::ranges::lower_bound(wanted, picture.number, {}, &slice_entry::number);
      if (entry == wanted.end() || entry->number != picture.number) return;
      debug_printf(log_system, LOG_SEV_TRACE, "Load Slice %d from %s to *,*,%d,%d,%d,%d\n", entry->number,
                   path.c_str(), entry->position[2], entry->position[3], entry->position[4],
                   entry->position[5]);
      if (scale_) rescale(picture, entry->scale, *scale_);
      slice_planes(volume_, entry->position).store(picture, merge_);
      type_ = type_with(*volume_, picture);
      entry->read = true;
      ++stored_;
    };
    std::string converted;
    const int type = getmagic(path.c_str());
    resident_converter* const converter = converters_->of_worker(worker, type);
    // Stacks in one TIFF file may be too large to be converted in memory.
    if (!converter || (type == MAGIC_TIFF && wanted.size() > 1)) {
      read_picture_file(path.c_str(), -1, store);
    } else if (converter->pictures(path, converted)) {
      FILE* const stream = fmemopen(converted.data(), converted.size(), "rb");
      if (stream) read_pictures(stream, path.c_str(), store);
      if (stream) fclose(stream);
    } else {
      debug_printf(log_system, LOG_SEV_ERROR, "Unable to open file %s !\n", path.c_str());
    }
  }

  voxelfield* volume_;
  bool merge_;
  std::vector<slice_entry> entries_;
  std::vector<size_t> files_;  // the first entry of each, and the end
  std::optional<grey_scale> scale_;
  std::shared_ptr<converter_crew> converters_ = picture_crew();
  std::atomic<int> stored_{0}, type_{VOL_NORMAL};
};

}  // namespace

bool sources_scale_differently(const voxelfield& volume) {
  return needed_scale(volume, slices_of(volume)).has_value();
}

// What the header of a DICOM file says; empty when it says nothing, or the file is damaged.
static std::string instance_in(const std::string& header) {
  const size_t start = header.find(":\t", header.find("Dicom/(0008,0018)"));
  return start == header.npos ? "" : header.substr(start + 2, header.find('\n', start) - start - 2);
}

bool sources_were_replaced(const voxelfield& volume) {
  const auto paths = slice_texts(volume, "Data/Path"), instances = slice_texts(volume, "Dicom/(0008,0018)*");
  std::map<std::string, std::string> expected;
  for (size_t i = 0; i < paths.size(); ++i)
    if (paths[i] && instances[i]) expected[paths[i]] = instances[i];
  const std::vector<std::pair<std::string, std::string>> files(expected.begin(), expected.end());
  const std::shared_ptr<converter_crew> converters = picture_crew();
  std::atomic<bool> replaced = false;
  parallel_bands(static_cast<int64_t>(files.size()), 1, [&](int64_t i, int64_t, int worker) {
    const auto& [path, instance] = files[i];
    const std::string found = instance_in(picture_comments(path, *converters, worker));
    if (found.empty() || found == instance) return;
    debug_printf(log_system, LOG_SEV_ERROR, "%s holds another picture than before.\n", path.c_str());
    replaced = true;
  });
  return replaced;
}

static int load_slices(voxelfield* volume, bool merge, int* unread) {
  const char* path = nullptr;
  if (!volume || volume_metadata_get_var_byname_old(volume->metadata, "Data/Path", &path) != 0) return -1;
  const ef_vector old_size = volume->size;
  if (has_other_shape_than_sources(*volume) || make_room(volume) != 0) return -1;
  slice_loader loader(volume, merge);
  if (loader.run() == 0 || operation_aborted()) {
    if (volume->size != old_size) voxel_reallocate_field(volume, &old_size);  // a placeholder stays one
    return -1;
  }
  *unread = loader.unread();
  volume->flags &= ~VOL_NOTLOADED;
  slices_changed(volume);
  return 0;
}

int voxel_load_slices(voxelfield* volume, int merge) {
  int unread = 0;
  return load_slices(volume, merge, &unread);
}

int load_all_slices(voxelfield* volume, int* unread) { return load_slices(volume, false, unread); }
