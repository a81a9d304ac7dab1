#include "volume/volume_object.h"

#include <cstring>
#include <new>

MirelVolume::MirelVolume(voxelfield* volume) : volume_(volume) { name = volume->name; }

const char* MirelVolume::getAttribute(const char* wanted) {
  static std::string answer;
  const std::string_view attribute = wanted;
  if (attribute.starts_with("meta/")) {
    const char* text = nullptr;
    return volume_metadata_get_var_byname_old(volume_->metadata, wanted + 5, &text) == 0 ? text : nullptr;
  }
  if (attribute == "size") {
    answer = std::to_string(volume_->size[0]);
    for (int i = 1; i < volume_->dimensions; ++i) answer += "x" + std::to_string(volume_->size[i]);
  } else if (attribute == "selnum") {
    answer = std::to_string(volume_->selnum);
  } else if (attribute == "group") {
    answer = std::to_string(volume_->group);
  } else {
    return MirelObject::getAttribute(wanted);
  }
  return answer.c_str();
}

const char* MirelVolume::getType() { return "Volume"; }

MirelObject* MirelVolume::Next() { return volume_->next ? volume_->next->object : nullptr; }

MirelObject* MirelVolume::Prev() {
  voxelfield* before = voxelfieldroot;
  while (before && before->next != volume_) before = before->next;
  return before ? before->object : nullptr;
}

MirelObject* MirelVolume::Top() { return staticTop(); }
MirelObject* MirelVolume::staticTop() { return voxelfieldroot ? voxelfieldroot->object : nullptr; }

int add_volume_object(voxelfield* volume) {
  volume->object = new MirelVolume(volume);
  return 0;
}

int del_volume_object(voxelfield* volume) {
  delete volume->object;
  volume->object = nullptr;
  return 0;
}

MirelVolume* get_volume_object(const voxelfield* volume) { return volume->object; }
void* get_volume_object_void(const voxelfield* volume) { return volume->object; }
int update_volume_object(const voxelfield* volume) { return volume->object ? 0 : 1; }

voxelfield* get_vf_from_objectptr(MirelObject* object) {
  voxelfield* volume = object ? voxelfieldroot : nullptr;
  while (volume && volume->object != object) volume = volume->next;
  return volume;
}
