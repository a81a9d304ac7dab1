// Lists of slice files and their placeholder volumes.
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "core/descriptor.h"
#include "core/file_access.h"
#include "core/log.h"
#include "core/parallel.h"
#include "core/tokenise.h"
#include "core/waitbar.h"
#include "files/numbered_name.h"
#include "files/picture_reader.h"
#include "files/resident_converter.h"
#include "files/slice_planes.h"
#include "files/slices.h"
#include "files/volume_files.h"
#include "volume/placement.h"
#include "volume/volume_list.h"

namespace {

constexpr int log_system = LOG_SYS_LOADSAVE;

bool readable(const std::string& path) { return access(path.c_str(), R_OK) == 0; }

// The names as the interface wants them; null, which is logged, without memory.
char* joined_names(const std::string& names) {
  auto* const copy = static_cast<char*>(malloc(std::max<size_t>(names.size(), 1)));
  if (copy)
    std::ranges::copy(names, copy);
  else
    debug_printf(log_system, LOG_SEV_ERROR, "Cannot realloc string list.\n");
  return copy;
}

// --- Headers of files, as comment lines. Runs on workers.

// A slice file of the program's own brings its comments itself.
std::string fst_comments(FILE* stream) {
  std::string comments;
  char line[1024];
  while (fgets_killcrnl(line, sizeof line, stream) && strcmp(line, "FIELD") != 0)
    if (*line == '#') comments += std::string(line) + '\n';
  // Name, type and dimensions, then the size.
  for (int i = 0; i < 4; ++i)
    if (!fgets_nocomment_killcrnl(line, sizeof line, stream)) return comments;
  int width, height;
  if (sscanf(line, "%d %d", &width, &height) != 2) width = height = capsule_size;
  return comments + "Image/PNMSize:\t" + std::to_string(width) + ' ' + std::to_string(height) + '\n';
}

std::string read_rest(FILE* stream) {
  std::string text;
  char block[16384];
  for (size_t got; (got = fread(block, 1, sizeof block, stream)) > 0;) text.append(block, got);
  return text;
}

}  // namespace

std::string picture_comments(const std::string& path, converter_crew& converters, int worker) {
  std::string comments;
  int type = getmagic(path.c_str());
  if (resident_converter* const converter = converters.of_worker(worker, type)) {
    converter->header(path, comments);
    return comments;
  }
  // A program for each of hundreds of headers would take far longer than the pictures themselves.
  if (type == MAGIC_16HL || (type >= MAGIC_PBM && type <= MAGIC_PPM)) {
    FILE* const picture = open_path_stream(path.c_str());
    if (picture) comments = pnm_comments(picture);
    if (picture) fclose(picture);
    return comments;
  }
  FILE* const stream = open_picture_file_for_load_as_pnm(path.c_str(), &type, 1, -1);
  if (!stream) return comments;
  if (type == MAGIC_IMAGE_COMMENTS)
    comments = read_rest(stream);
  else if (type == MAGIC_FST)
    comments = fst_comments(stream);
  else
    debug_printf(log_system, LOG_SEV_ERROR, "Unknown inbound format %s(%d)\n", magictomime(type), type);
  fclose(stream);
  return comments;
}

namespace {

// --- Placeholders.

void read_comments(volume_metadata* store, std::string& comments) {
  metadata_lines lines(store);
  for (char* line = comments.data(); *line;) {
    char* const end = strchrnul(line, '\n');
    char* const next = *end ? end + 1 : end;
    *end = 0;
    if (const char* const rubbish = lines.add(line))
      printf("P5split Have rubbish : Unparseable=%s\n", rubbish);
    line = next;
  }
}

// Which picture of the file belongs to which slice.
void number_slices(volume_metadata* store) {
  const std::string text = metadata_text(store, "Dicom/(0028,0008)*");
  char* cursor = const_cast<char*>(text.c_str());
  int frames = 0;
  constexpr int most = 1 << 20;
  volume_metadata_erase_var(store, "Data/SliceNr");  // from when the slice was part of another volume
  ef_vector slice = ef_vector_all(-1);
  if (parse_getsint(&cursor, &frames) != 0 || frames < 1 || frames > most) {
    volume_metadata_set_var(store, "Data/SliceNr", "0", &slice);
    return;
  }
  for (slice[2] = 0; slice[2] < frames; ++slice[2])
    volume_metadata_set_var(store, "Data/SliceNr", std::to_string(slice[2]).c_str(), &slice);
}

voxelfield* make_placeholder(const char* path, int number, int group, std::string& comments) {
  char name[16];
  snprintf(name, sizeof name, "_FN_%04d", number);
  const ef_vector size = ef_vector_all(1);
  voxelfield* const volume = voxelfield_create(name, &size, 3, 0);
  if (!volume) return nullptr;
  volume->group = group;
  volume->flags |= VOL_NOTLOADED;
  volume->changed |= VOLUME_CHANGED;  // what views show is another volume now
  read_comments(volume->metadata, comments);
  volume_metadata_erase_var(volume->metadata, "Data/Path");
  volume_metadata_set_var(volume->metadata, "Data/Path", path, nullptr);
  volume_metadata_set_derived(volume->metadata);
  number_slices(volume->metadata);
  voxel_getfromvars(volume, 3);
  voxelfield_checkphysicalsize(volume);
  return volume;
}

}  // namespace

int voxel_make_placeholders(const char* names, int count, slice_file** entries) {
  *entries = nullptr;
  if (count <= 0) return 0;
  auto* const files = static_cast<slice_file*>(calloc(count, sizeof(slice_file)));
  if (!files) return -1;
  for (int i = 0; i < count; ++i, names += strlen(names) + 1) files[i].path = names;

  char title[64];
  snprintf(title, sizeof title, "Checking %d files", count);
  waitbarInit(title, count);
  const int group = get_voxelfield_maxgroup() + 1;
  const std::shared_ptr<converter_crew> converters = picture_crew();
  int made = 0;
  constexpr int at_once = 1024;  // headers in memory
  std::vector<std::string> comments(at_once);
  for (int first = 0; first < count && made == first; first += at_once) {
    const int end = std::min(count, first + at_once);
    parallel_bands(end - first, 1, [&](int64_t i, int64_t, int worker) {
      comments[i] = picture_comments(files[first + i].path, *converters, worker);
      waitbarUpdate(worker, 1, 0);
    });
    for (int i = first; i < end; ++i) {
      files[i].volume = make_placeholder(files[i].path, i, group, comments[i - first]);
      if (!files[i].volume) break;
      ++made;
    }
  }
  waitbarExit();
  *entries = files;
  return made;
}

// With `named` the first file was asked for, and the others only follow it.
static int list_files(const char* names, int count, int mode, bool named) {
  const std::vector<voxelfield*> older = volumes_to_replace(mode);
  voxelfield* const current = curvoxelfield;
  slice_file* files;
  const int made = voxel_make_placeholders(names, count, &files);
  // Documents and damaged files have no size. What is there already stays then, and as long as nothing can be
  // read that takes its place.
  const auto is_picture = [&](const slice_file& file) {
    return *metadata_text(file.volume->metadata, "Image/PNMSize") != 0 &&
           (mode == LOAD_NEW || read_picture_file(file.path, -1, [](const slice_picture&) {}) == 0);
  };
  const bool found = std::any_of(files, files + (named ? std::min(made, 1) : made), is_picture);
  for (int i = 0; i < made && !found; ++i) voxelfield_destroy(files[i].volume);
  if (found && named) voxelfield_set_by_vf(files[0].volume);
  free(files);
  if (!found) {
    if (current) voxelfield_set_by_vf(current);
    return -1;
  }
  volumes_destroy(older);
  return 0;
}

int voxel_load_P5list(const char* names, int count, int mode) {
  return list_files(names, count, mode, false);
}

int voxel_numbered_names(const char* first, int* count, char** names) {
  const int most = *count;
  std::string list, path = first;
  for (*count = 0; readable(path);) {
    list += path + '\0';
    if (++*count == most) break;
    const std::string lettered = next_lettered_name(path);
    path = !lettered.empty() && readable(lettered) ? lettered : next_numbered_name(path);
  }
  *names = joined_names(list);
  if (!*names) *count = 0;
  return 0;
}

int voxel_load_P5(const char* first, int maximum, int mode) {
  int count = maximum;
  char* names;
  voxel_numbered_names(first, &count, &names);
  const int result = list_files(names, count, mode, true);
  free(names);
  return result;
}

int voxel_load_numbered(const char* first, int mode) { return voxel_load_P5(first, 0, mode); }

int voxel_load_pfl(const char* path, int mode) {
  FILE* const stream = open_file_for_load(path, MAGIC_PFL);
  if (!stream) return 1;
  std::string names;
  int count = 0;
  char line[1024];
  fgets_killcrnl(line, sizeof line, stream);
  for (; fgets_nocomment_noempty_killcrnl(line, sizeof line, stream); ++count)
    names += std::string(line) + '\0';
  fclose(stream);
  return voxel_load_P5list(names.c_str(), count, mode);
}
