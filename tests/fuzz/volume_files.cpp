// Feeds the readers of volume files with whatever libFuzzer thinks of. How to build and run: README.md here.
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "core/file_access.h"
#include "core/log.h"
#include "files/table.h"
#include "files/volume_files.h"
#include "program/root_vars.h"
#include "volume/sets.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);

static voxelfield* make_target() {
  const ef_vector size = {{4, 3, 2, 1, 1, 1, 1, 1}};
  return voxelfield_create("target", &size, 3, 0);
}

static void set_up() {
  debug_set_file("/dev/null");
  if (!freopen("/dev/null", "w", stdout)) abort();  // the readers print what they cannot parse
  view_vars_init();
  sets_init();
}

int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  [[maybe_unused]] static const bool ready = (set_up(), true);
  const int file = memfd_create("volume", MFD_CLOEXEC);
  if (write(file, data, size) != static_cast<ssize_t>(size)) abort();
  const std::string path = "/proc/self/fd/" + std::to_string(file);

  // What other programs would have to unpack or convert is not tried here.
  const int type = getmagic(path.c_str());
  if (find_volume_format(type)) {
    voxelfield* const target = make_target();
    voxel_merge_autodetect(target, nullptr, path.c_str());
    voxel_load_autodetect(target, nullptr, path.c_str(), 0, LOAD_INTO);
  } else {
    make_target();
    if (type == MAGIC_GREY16) voxel_merge_grey(path.c_str(), MERGE_ADD);
    if (type == MAGIC_CLASS8) voxel_merge_class(path.c_str(), MERGE_MAX);
    if (type == MAGIC_UNKNOWN) voxel_merge_roi(nullptr, path.c_str(), MERGE_XOR, 3);
  }
  while (voxelfieldroot) voxelfield_destroy(voxelfieldroot);
  close(file);
  return 0;
}
