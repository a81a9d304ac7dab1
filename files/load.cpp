// Loading and merging files by what is in them, in the order in which a LOAD goes.
//
// A name stands for one file, or for several: a folder or a pattern. A file holds a volume, or pictures.
// Those of a single name are listed as placeholders, whose voxels come later; several files at once become
// volumes.
#include <glob.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <list>
#include <set>
#include <string>
#include <vector>

#include "core/character_sets.h"
#include "core/file_access.h"
#include "core/file_numbers.h"
#include "core/log.h"
#include "core/slice_stacks.h"
#include "files/field_merge.h"
#include "files/numbered_name.h"
#include "files/resident_converter.h"
#include "files/scene_files.h"
#include "files/series.h"
#include "files/slices.h"
#include "files/table.h"
#include "files/volume_files.h"
#include "files/volume_source.h"
#include "language/vars.h"
#include "processing/distance.h"
#include "view/view.h"
#include "view/volumes_in_view.h"
#include "volume/join.h"
#include "volume/placement.h"
#include "volume/volume_list.h"
#include "volume/volume_names.h"
#include "volume/volume_object.h"

namespace {

constexpr int log_system = LOG_SYS_LOADSAVE;

struct load_request {
  voxelfield* into;
  view* where;
  const char* path;
  int mode;
  bool silent = false;  // whoever asks tells the log about files that are neither volumes nor pictures
};

std::vector<std::string> files_of_name(const char* name);
int load_several(const std::vector<std::string>& files, const load_request& request);
int load_file(const load_request& request, int list_mode);
const volume_format* format_of(const volume_source& source, const char* path);
int load_volumes(const volume_format& format, volume_source& source, const load_request& request);
int list_slices(const volume_source& source, const char* path, int mode);

}  // namespace

int voxel_load_autodetect(voxelfield* volume, view* where, const char* path, int list_mode, int mode) {
  const load_request request = {volume, where, path, mode};
  if (const std::vector<std::string> files = files_of_name(path); !files.empty())
    return load_several(files, request);
  return load_file(request, list_mode);
}

bool tell_of_lost_differences(const voxelfield& volume, const char* path) {
  const double step = atof(metadata_text(volume.metadata, lost_differences_key));
  if (step == 0) return false;
  debug_printf(
      log_system, LOG_SEV_WARNING,
      "%s: The range of its numbers is so large that those have become equal that differ by less than "
      "%.3g.\n",
      path, step);
  volume_metadata_erase_var(volume.metadata, lost_differences_key);
  return true;
}

int voxel_merge_autodetect(voxelfield* volume, view*, const char* path) {
  volume_source source(path, volume_converters());
  const volume_format* const format = format_of(source, path);
  if (!format) return FILE_NOT_OPENED_TO_LOAD;
  if (!volume) return FILE_NO_VOLUME;
  if (!format->merge) {
    debug_printf(log_system, LOG_SEV_ERROR, "%s can be loaded, but not merged (%s)\n", path,
                 magictomime(format->type));
    return FILE_NOT_OPENED_TO_LOAD;
  }
  if (is_foreign(source)) return merge_foreign_voxels(source, path, volume);
  const int result = format->merge(source.input(), volume);
  if (result != 0) return result;
  if (!source.arrived_whole()) return FILE_MERGED_PART;
  return format->type == MAGIC_MXND32 ? LOADED_VOLUMES : LOADED_VOLUME;
}

std::vector<voxelfield*> volumes_to_replace(int mode) {
  if (mode == LOAD_INTO && curvoxelfield) return {curvoxelfield};
  std::vector<voxelfield*> all;
  for (voxelfield* volume = voxelfieldroot; volume && mode == LOAD_INSTEAD; volume = volume->next)
    all.push_back(volume);
  return all;
}

namespace {

// --- A name that stands for several files.

// A folder, or a pattern such as "series/*.dcm". Empty for the name of one file.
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

// Lets those that come have the names of those that will go, by which scripts look for them every time.
class lent_names {
 public:
  explicit lent_names(const std::vector<voxelfield*>& owners) : owners_(owners) {
    for (const voxelfield* owner : owners_) names_of_volumes().remove(owner);
  }
  ~lent_names() {
    for (voxelfield* owner : owners_) names_of_volumes().add(owner);
  }
  lent_names(const lent_names&) = delete;
  lent_names& operator=(const lent_names&) = delete;

 private:
  const std::vector<voxelfield*>& owners_;
};

int load_several(const std::vector<std::string>& files, const load_request& request) {
  const std::vector<voxelfield*> older = volumes_to_replace(request.mode);
  const voxelfield* const newest = voxelfieldroot;
  int told = LOADED_VOLUMES;
  {
    const lent_names names(older);
    if (voxel_load_files(request.where, files, &told) > 0) told |= LOADED_PART;
  }
  if (voxelfieldroot == newest) return FILE_NOT_OPENED_TO_LOAD;
  volumes_destroy(older);
  return told;
}

// --- One file.

int load_file(const load_request& request, int list_mode) {
  volume_source source(request.path, volume_converters());
  if (source.is_or_was({MAGIC_TSA, MAGIC_MSA}))
    return load_scene_file(request.path, source.type()) == 0 ? int{LOADED_OBJECT} : int{FILE_BAD_FORMAT};
  if (const volume_format* const format = format_of(source, request.path)) {
    const int result = load_volumes(*format, source, request);
    if (result != 0) return result;
    return format->type == MAGIC_MXND32 ? LOADED_VOLUMES : LOADED_VOLUME;
  }
  const int listed = list_slices(source, request.path, std::max(list_mode, request.mode));
  if (listed == 0) return LOADED_LIST;
  source.finish();
  if (!request.silent) {
    const char* const reason =
        access(request.path, R_OK) == 0 ? magictomime(source.stored_type()) : strerror(errno);
    debug_printf(log_system, LOG_SEV_ERROR, "Cannot load %s (%s)\n", request.path, reason);
  }
  return FILE_NOT_OPENED_TO_LOAD;
}

// --- One file that holds volumes.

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

int put_into_list(std::list<loaded_volume>& volumes, const load_request& request, int faults);

// The slices of a tilted gantry are shifted against each other, but voxels are measured as if they stood
// upright.
bool tell_of_tilt(const voxelfield& volume, const char* slices) {
  const double* const axes = volume_patient_axes(volume);
  const vector3 right = {axes[0], axes[1], axes[2]}, down = {axes[3], axes[4], axes[5]};
  const double upright = std::abs(dot(cross(right, down), {axes[6], axes[7], axes[8]}));
  if (upright > 0.9998) return false;  // one degree
  debug_printf(
      log_system, LOG_SEV_WARNING,
      "The slices of %s were taken with a tilted gantry: volumes are measured %.1f %% too large, and "
      "lengths across slices are wrong.\n",
      slices, 100 / upright - 100);
  return true;
}

// Of the frames of a file, which a converter has put together.
int tell_of_frames(const voxelfield& volume, const char* path) {
  int told = 0;
  if (const char* const missing = metadata_text(volume.metadata, missing_slices_key); *missing) {
    if (const int count = atoi(missing))
      debug_printf(log_system, LOG_SEV_WARNING, "%d slices of %s are missing.\n", count, path);
    else
      debug_printf(log_system, LOG_SEV_WARNING,
                   "%s has a gap, or not the same slices at all times: some are other volumes.\n", path);
    told |= LOADED_PART;
  }
  if (*metadata_text(volume.metadata, uneven_slices_key)) {
    debug_printf(log_system, LOG_SEV_WARNING, "The slices of %s are not evenly spaced.\n", path);
    told |= LOADED_UNEVEN;
  }
  for (const char* const key : {missing_slices_key, uneven_slices_key})
    volume_metadata_erase_var(volume.metadata, key);
  return told;
}

int load_volumes(const volume_format& format, volume_source& source, const load_request& request) {
  std::list<loaded_volume> volumes;
  const int result = format.read(source.input(), request.path, &volumes);
  if (result != 0) return result;
  if (!source.arrived_whole()) {
    debug_printf(log_system, LOG_SEV_ERROR, "%s is damaged.\n", request.path);
    return FILE_BAD_FORMAT;
  }
  int told = 0;
  for (loaded_volume& volume : volumes) {
    if (tell_of_lost_differences(*volume.data.get(), request.path)) told |= LOADED_COARSE;
    if (tell_of_tilt(*volume.data.get(), request.path)) told |= LOADED_UNEVEN;
    told |= tell_of_frames(*volume.data.get(), request.path);
  }
  const int listed = put_into_list(volumes, request, told);
  return listed == 0 ? told : listed;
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

// What a LOAD answers, as bits of load_result: the start page tells it of volumes for which nobody gave one.
void set_faults(const voxelfield& volume, int faults, bool further = false) {
  varentry* const told = volume.vars ? var_var_find_inscope(volume.vars, "faults") : nullptr;
  if (told) var_set_int(told, faults | (further ? told->as_int() : 0));
}

// Puts complete volumes into the list, in place of what the mode says.
int put_into_list(std::list<loaded_volume>& volumes, const load_request& request, int faults) {
  if (request.mode == LOAD_INSTEAD) volumes_destroy(volumes_to_replace(request.mode));
  voxelfield* into = request.mode == LOAD_INTO ? request.into : nullptr;
  for (loaded_volume& loaded : volumes) {
    voxelfield* const volume = make_room(loaded, request.path, into);
    if (!volume) return FILE_NO_MEMORY;
    volume_take(volume, loaded.data.get());
    finish_volume(volume, request.where);
    set_faults(*volume, faults);
    into = nullptr;
  }
  volume_data_changed();
  if (request.where) view_getfromvars(request.where);
  return 0;
}

// --- One file that holds pictures, or a list of such files.

int list_slices(const volume_source& source, const char* path, int mode) {
  if (source.is_or_was({MAGIC_PFL})) return voxel_load_pfl(path, mode);
  const bool picture = source.is_or_was({MAGIC_16HL, MAGIC_PBM, MAGIC_PGM, MAGIC_PPM, MAGIC_DICOM, MAGIC_PNG,
                                         MAGIC_JPEG, MAGIC_GIF, MAGIC_FST});
  return picture ? voxel_load_numbered(path, mode) : int{FILE_NOT_OPENED_TO_LOAD};
}

// --- Several files: volumes, and slices that become volumes.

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

const char* text_of(const voxelfield& volume, const char* name) {
  return metadata_text(volume.metadata, name);
}

bool is_document(const voxelfield& placeholder) { return *text_of(placeholder, "Data/Document"); }

bool holds_several(const voxelfield& placeholder) {
  return atoi(text_of(placeholder, "Dicom/(0028,0008)*")) > 1;
}

// A picture stands for all whose numbers follow, a file of several for itself. Nobody wants the neighbours of
// a damaged one: there are none then.
std::vector<std::string> numbered_series(const std::string& first) {
  slice_file* files;
  bool alone = false, readable = false;
  if (voxel_make_placeholders(first.c_str(), 1, &files) == 1) {
    voxelfield* const volume = files[0].volume;
    alone = is_document(*volume) || holds_several(*volume);
    readable = !alone && *text_of(*volume, "Image/PNMSize") && voxel_load_slices(volume, 0) == 0;
    voxelfield_destroy(volume);
  }
  free(files);
  if (alone) return {first};
  if (!readable) return {};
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

// Is the picture before it in its folder one of the same series?
bool goes_on_with_series(const voxelfield& slice) {
  const auto same_series = [&](const std::string& name) {
    slice_file* files;
    if (access(name.c_str(), R_OK) != 0 || voxel_make_placeholders(name.c_str(), 1, &files) != 1)
      return false;
    const bool same = place_of(*files[0].volume).series == place_of(slice).series;
    voxelfield_destroy(files[0].volume);
    free(files);
    return same;
  };
  return std::ranges::any_of(previous_numbered_names(text_of(slice, "Data/Path")), same_series);
}

std::string series_name(const voxelfield& slice) {
  std::string name = text_of(slice, "Dicom/(0008,103e)*");
  if (name.empty()) {
    name = text_of(slice, "Data/Path");
    name.erase(0, name.rfind('/') + 1);
  }
  name = utf8_as_text(name);
  std::ranges::replace(name, '/', '_');  // which parts the names in field paths
  return name;
}

// For the log, which may tell of hundreds of scans with series of the same name.
std::string series_and_folder(const voxelfield& slice) {
  const std::string path = text_of(slice, "Data/Path");
  const size_t end = path.rfind('/');
  return series_name(slice) + (end == path.npos ? "" : " in " + path.substr(0, end));
}

void tell_of_gaps(const slice_stack& stack, const char* series) {
  if (stack.missing > 0) {
    debug_printf(log_system, LOG_SEV_WARNING, "%d slices of series %s are missing.\n", stack.missing, series);
  }
  if (stack.parted) {
    debug_printf(log_system, LOG_SEV_WARNING,
                 "Not all times of series %s have the same slices: some are other volumes.\n", series);
  }
  if (stack.cut) {
    debug_printf(log_system, LOG_SEV_WARNING, "Series %s has a gap: what lies behind it is another volume.\n",
                 series);
  } else if (!stack.even) {
    debug_printf(log_system, LOG_SEV_WARNING, "The slices of series %s are not evenly spaced.\n", series);
  }
}

// The volume with all its voxels; null when memory is short or no slice could be read.
voxelfield* make_volume(const slice_stack& stack, const std::vector<voxelfield*>& slices, int* unread) {
  std::vector<voxelfield*> members;
  for (const auto& [slice, z, time] : stack.members) {
    slices[slice]->grouppos = {{0, 0, z, time, 0, 0, 0, 0}};
    members.push_back(slices[slice]);
  }
  const std::string name = series_name(*members[0]);
  tell_of_gaps(stack, series_and_folder(*members[0]).c_str());
  voxelfield* const volume = volumes_stack(name.c_str(), members);
  if (!volume) volumes_destroy(members);
  if (!volume || load_all_slices(volume, unread) == 0) return volume;
  voxelfield_destroy(volume);
  return nullptr;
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
      else if (!load_volume(file))
        fail(file);
    }
  }

  // How many of the files that were named could not be loaded, and of the slices of those that were.
  int finish(int* told) {
    const std::set<std::string> chosen(slices_.begin(), slices_.end());
    if (slices_.size() == 1) slices_ = numbered_series(slices_[0]);
    if (slices_.empty() && !chosen.empty()) report(*chosen.begin());
    sort_by_number(slices_);
    std::vector<voxelfield*> slices = placeholders(chosen);
    set_copies_apart(&slices, &left_over_);
    volumes_destroy(left_over_);
    make_volumes(slices);
    if (told) *told |= told_;
    return failed_;
  }

 private:
  bool load_volume(const std::string& path) {
    const int result = load_file(
        {.into = nullptr, .where = where_, .path = path.c_str(), .mode = LOAD_NEW, .silent = true}, 0);
    if (result < 0) return false;
    told_ |= result;
    return true;
  }

  // A folder may hold anything.
  void fail(const std::string& path) {
    if (named_.contains(path)) report(path);
  }
  void report(const std::string& path) {
    ++failed_;
    debug_printf(log_system, LOG_SEV_ERROR, "Cannot load %s\n", path.c_str());
  }

  // Those of single pictures. A file of several is a volume by itself, and loaded if it was chosen, not when
  // its number happens to follow.
  std::vector<voxelfield*> placeholders(const std::set<std::string>& chosen) {
    const std::string names = flat(slices_);
    slice_file* files;
    const int count = voxel_make_placeholders(names.c_str(), static_cast<int>(slices_.size()), &files);
    std::vector<voxelfield*> single;
    if (count > 0 && named_.contains(files[0].path)) {
      first_ = files[0].volume;
      study_ = text_of(*first_, study_key);
      begins_series_ = !goes_on_with_series(*first_);
    }
    for (int i = 0; i < count; ++i) {
      const std::string path = files[i].path;
      const bool picture = *text_of(*files[i].volume, "Image/PNMSize");
      const bool several = holds_several(*files[i].volume);
      (picture && !several ? single : left_over_).push_back(files[i].volume);
      const bool volume = several && chosen.contains(path);
      if (picture && (!volume || load_volume(path))) {
        if (volume) consider(curvoxelfield, files[i].volume == first_, text_of(*files[i].volume, study_key));
        continue;
      }
      if (is_document(*files[i].volume))
        fail(path);
      else
        report(path);  // a damaged picture
    }
    free(files);
    for (size_t i = std::max(count, 0); i < slices_.size(); ++i) fail(slices_[i]);
    return single;
  }

  // The largest volume is shown in the end. But pictures of other patients may lie behind one that was named:
  // it is shown then, or a series of its study when it begins a short survey, as many studies do.
  void consider(voxelfield* volume, bool named, const std::string& study) {
    constexpr int short_survey = 10;
    const bool related = !study_.empty() && study == study_;
    const bool survey = begins_series_ && volume->size[2] <= short_survey;
    const int rank = named && !survey ? 2 : named || related ? 1 : 0;
    const std::pair worth(rank, volume->mult[7]);
    if (shown_ && worth <= best_) return;
    shown_ = volume;
    best_ = worth;
  }

  void make_volumes(const std::vector<voxelfield*>& slices) {
    std::vector<slice_place> places(slices.size());
    std::ranges::transform(slices, places.begin(), [](const voxelfield* slice) { return place_of(*slice); });
    place_by_numbers(slices, &places);
    for (const slice_stack& stack : arrange_slices(places)) {
      const voxelfield& slice = *slices[stack.members[0].slice];
      const std::string first = text_of(slice, "Data/Path");
      const std::string study = stack.members.size() > 1 ? text_of(slice, study_key) : "";
      const bool named = std::ranges::any_of(
          stack.members, [&](const auto& member) { return slices[member.slice] == first_; });
      int unread = 0;
      voxelfield* const volume = make_volume(stack, slices, &unread);
      failed_ += unread;
      if (!volume) {
        report(first);
        continue;
      }
      const bool uneven =
          tell_of_tilt(*volume, ("series " + series_and_folder(*volume)).c_str()) || !stack.even;
      const int faults = (stack.whole && unread == 0 ? 0 : LOADED_PART) | (uneven ? LOADED_UNEVEN : 0);
      set_faults(*volume, faults);
      told_ |= faults;
      consider(volume, named, study);
    }
    if (!shown_) return;
    voxelfield_set_by_vf(shown_);
    if (where_) view_getfromvars(where_);
  }

  view* where_;
  std::set<std::string> named_;
  std::vector<std::string> slices_;
  std::vector<voxelfield*> left_over_;
  static constexpr const char* study_key = "Dicom/(0020,000d)*";
  const voxelfield* first_ = nullptr;  // the placeholder of the first picture, when it was named
  std::string study_;                  // its study
  bool begins_series_ = true;          // no other one of its series comes before it
  voxelfield* shown_ = nullptr;        // the current volume in the end
  std::pair<int, int64_t> best_;       // what makes it that
  std::shared_ptr<converter_crew> converters_ = picture_crew();
  int failed_ = 0, told_ = 0;
};

}  // namespace

int voxel_load_files(view* where, const std::vector<std::string>& names, int* told) {
  voxelfield* const current = curvoxelfield;
  const voxelfield* const newest = voxelfieldroot;
  file_loader loader(where);
  for (const std::string& name : names) loader.add(name);
  const int failed = loader.finish(told);
  if (voxelfieldroot != newest && failed > 0) set_faults(*curvoxelfield, LOADED_PART, true);
  if (voxelfieldroot == newest && current) voxelfield_set_by_vf(current);
  return failed;
}
