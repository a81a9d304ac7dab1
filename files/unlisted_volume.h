// A volume that nobody sees yet: it is being read, and goes away again when that fails.
#pragma once

#include "volume/voxelfield.h"

class unlisted_volume {
 public:
  unlisted_volume();
  ~unlisted_volume();
  unlisted_volume(const unlisted_volume&) = delete;
  unlisted_volume& operator=(const unlisted_volume&) = delete;

  voxelfield* get() { return &record_; }
  voxelfield* operator->() { return &record_; }

 private:
  voxelfield record_;
};
