// Volumes as objects: scripts, widgets and renderers ask them for attributes and for an icon.
#pragma once

#include "volume/object.h"
#include "volume/voxelfield.h"

class ZT_API_CLASS MirelVolume : public MirelObject {
 public:
  explicit MirelVolume(voxelfield* volume);

  // Zero for both is 32 x 32, for one a square.
  ggi_colorframe* getIconCf(int width, int height, int) override;
  const char* getAttribute(const char* name) override;  // a shared buffer: copy at once
  const char* getType() override;
  MirelObject* Next() override;
  MirelObject* Prev() override;
  MirelObject* Top() override;
  void update() {}
  static MirelObject* staticTop();

  voxelfield* volume() const { return volume_; }

 private:
  voxelfield* volume_;
};

ZT_API int add_volume_object(voxelfield* volume);
ZT_API int del_volume_object(voxelfield* volume);
ZT_API MirelVolume* get_volume_object(const voxelfield* volume);
ZT_API void* get_volume_object_void(const voxelfield* volume);
ZT_API int update_volume_object(const voxelfield* volume);
// Null for other objects, also for those that have gone: renderers remember the volume of their last picture.
ZT_API voxelfield* get_vf_from_objectptr(MirelObject* object);
