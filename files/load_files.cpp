// Files as a user names them: whole volumes, and slices that become volumes.
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <set>

#include "core/file_access.h"
#include "core/log.h"
#include "files/series.h"
#include "files/slices.h"
#include "files/volume_files.h"
#include "view/view.h"
#include "volume/join.h"
#include "volume/volume_list.h"

namespace {

// Slices, as far as their beginning tells: a file of several pictures is a volume of its own.
bool is_slice_file(const std::string& path) {
  int type = getmagic(path.c_str());
  if (type == MAGIC_GZIP || type == MAGIC_BZIP2 || type == MAGIC_LZMA) {
    int data;
    type = getmagic_open_compressed(path.c_str(), &data);
    if (data >= 0) close(data);
  }
  return type == MAGIC_16HL || type == MAGIC_FST || type == MAGIC_GIF || type == MAGIC_TIFF ||
         (type >= MAGIC_PBM && type <= MAGIC_JPEG);
}

std::string flat(const std::vector<std::string>& names) {
  std::string list;
  for (const std::string& name : names) list += name + '\0';
  return list;
}

std::vector<std::string> numbered_series(const std::string& first) {
  int count = 0;
  char* names;
  voxel_numbered_names(first.c_str(), &count, &names);
  std::vector<std::string> series;
  for (const char* name = names; count > 0; --count, name += series.back().size() + 1)
    series.emplace_back(name);
  free(names);
  return series;
}

// Patterns of the command line are sorted as texts, and put slice 10 before slice 2.
void sort_by_number(std::vector<std::string>& names) {
  if (!std::ranges::is_sorted(names)) return;
  std::ranges::sort(
      names, [](const std::string& a, const std::string& b) { return strverscmp(a.c_str(), b.c_str()) < 0; });
}

const char* text_of(const voxelfield& volume, const char* name) {
  return metadata_text(volume.metadata, name);
}

std::string stack_name(const slice_stack& stack) {
  const voxelfield& first = *stack.members[0].volume;
  std::string name = text_of(first, "Dicom/(0008,103e)*");
  if (name.empty()) {
    name = text_of(first, "Data/Path");
    name.erase(0, name.rfind('/') + 1);
  }
  std::ranges::replace(name, '/', '_');  // which parts the names in field paths
  return name;
}

// The volume with all its voxels; null when memory is short or no slice could be read.
voxelfield* make_volume(const slice_stack& stack) {
  std::vector<voxelfield*> members;
  for (const auto& [volume, z, time] : stack.members) {
    volume->grouppos = {{0, 0, z, time, 0, 0, 0, 0}};
    members.push_back(volume);
  }
  voxelfield* const volume = volumes_stack(stack_name(stack).c_str(), members);
  if (!volume) volumes_destroy(members);
  if (!volume || voxel_load_slices(volume, 0) == 0) return volume;
  voxelfield_destroy(volume);
  return nullptr;
}

bool load_volume(view* where, const std::string& path) {
  return voxel_load_autodetect(nullptr, where, path.c_str(), 0, LOAD_NEW) >= 0;
}

// All files in a folder and below it that may be volumes or pictures.
std::vector<std::string> files_below(const std::string& folder) {
  namespace fs = std::filesystem;
  std::vector<std::string> files;
  std::error_code error;
  constexpr auto options = fs::directory_options::skip_permission_denied;
  for (fs::recursive_directory_iterator entry(folder, options, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string path = entry->path();
    if (entry->is_regular_file(error) && getmagic(path.c_str()) > MAGIC_UNKNOWN) files.push_back(path);
  }
  std::ranges::sort(files);
  return files;
}

class file_loader {
 public:
  explicit file_loader(view* where) : where_(where) {}

  void add(const std::string& name) {
    named_.insert(name);
    std::error_code error;
    const std::vector<std::string> files =
        std::filesystem::is_directory(name, error) ? files_below(name) : std::vector{name};
    if (files.empty()) fail(name);
    for (const std::string& file : files) {
      if (is_slice_file(file))
        slices_.push_back(file);
      else if (!load_volume(where_, file))
        fail(file);
    }
  }

  // How many of the files that were named could not be loaded.
  int finish() {
    const std::set<std::string> chosen(slices_.begin(), slices_.end());
    if (slices_.size() == 1) slices_ = numbered_series(slices_[0]);
    sort_by_number(slices_);
    const std::vector<slice_stack> stacks = arrange_slices(placeholders(chosen), &left_over_);
    volumes_destroy(left_over_);
    make_volumes(stacks);
    return failed_;
  }

 private:
  // A folder may hold anything.
  void fail(const std::string& path) {
    if (named_.contains(path)) report(path);
  }
  void report(const std::string& path) {
    ++failed_;
    debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_ERROR, "Cannot load %s\n", path.c_str());
  }

  // Those of single pictures. A file of several is a volume by itself, and loaded if it was chosen, not when
  // its number happens to follow.
  std::vector<voxelfield*> placeholders(const std::set<std::string>& chosen) {
    const std::string names = flat(slices_);
    slice_file* files;
    const int count = voxel_make_placeholders(names.c_str(), static_cast<int>(slices_.size()), &files);
    std::vector<voxelfield*> single;
    for (int i = 0; i < count; ++i) {
      const std::string path = files[i].path;
      const bool picture = *text_of(*files[i].volume, "Image/PNMSize");
      const bool several = atoi(text_of(*files[i].volume, "Dicom/(0028,0008)*")) > 1;
      (picture && !several ? single : left_over_).push_back(files[i].volume);
      if (!picture || (several && chosen.contains(path) && !load_volume(where_, path))) fail(path);
    }
    free(files);
    for (size_t i = std::max(count, 0); i < slices_.size(); ++i) fail(slices_[i]);
    return single;
  }

  void make_volumes(const std::vector<slice_stack>& stacks) {
    voxelfield* largest = nullptr;
    for (const slice_stack& stack : stacks) {
      const std::string first = text_of(*stack.members[0].volume, "Data/Path");
      voxelfield* const volume = make_volume(stack);
      if (!volume)
        report(first);
      else if (!largest || volume->mult[7] > largest->mult[7])
        largest = volume;
    }
    if (!largest) return;
    voxelfield_set_by_vf(largest);  // not the survey pictures that many series begin with
    if (where_) view_getfromvars(where_);
  }

  view* where_;
  std::set<std::string> named_;
  std::vector<std::string> slices_;
  std::vector<voxelfield*> left_over_;
  int failed_ = 0;
};

}  // namespace

int voxel_load_files(view* where, const std::vector<std::string>& names) {
  file_loader loader(where);
  for (const std::string& name : names) loader.add(name);
  return loader.finish();
}
