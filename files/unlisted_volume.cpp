#include "files/unlisted_volume.h"

unlisted_volume::unlisted_volume() {
  voxelfield_base_init(&record_);
  *record_.name = 0;  // so that no renderer can show it
}

unlisted_volume::~unlisted_volume() {
  if (record_.metadata) voxel_free_field(&record_);
}
