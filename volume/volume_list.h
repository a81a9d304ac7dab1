// What the files of the volume layer share: standard fields, sizes, and the list of all volumes.
#pragma once

#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "volume/voxelfield.h"

struct standard_field {
  const char* name;
  element_type type;
  uint8_t fill;  // every byte of new voxels
};
constexpr standard_field field_norm = {"Norm", EF_U16, 0};
constexpr standard_field field_class = {"Class", EF_U8, 0};
constexpr standard_field field_depth = {"Depth", EF_U8, 1};
constexpr standard_field standard_fields[] = {field_norm, field_class, field_depth};

// Calls visit(field, kind) for those that the volume has. Stops, and is false, where that returns false.
template <class Visit>
bool each_standard_field(voxelfield* volume, Visit&& visit) {
  for (const standard_field& kind : standard_fields) {
    extrafield* const field = extrafield_get_byname(&volume->fields, kind.name);
    if (!field) continue;
    if constexpr (std::is_void_v<decltype(visit(field, kind))>) {
      visit(field, kind);
    } else if (!visit(field, kind)) {
      return false;
    }
  }
  return true;
}
// Adds the field in the volume's present sizes. False when memory is short.
bool volume_add_field(voxelfield* volume, const standard_field& kind);
// Writes the sizes into the record with all that follows from them; the clip box becomes the whole volume.
// False, and nothing changed, when memory is short.
bool volume_set_size(voxelfield* volume, const ef_vector& size);
// Of rows and slices. To call when all voxels of a volume with memory_on_arrival are there.
void volume_fill_offsets(voxelfield* volume);
// Moves all data, sizes and placement from a record outside the list into a listed volume, whose own are
// freed. The volume keeps its name, its place in the list, its variables and, if the record has none, its
// frame of reference.
void volume_take(voxelfield* volume, voxelfield* source);
// Destroys volumes that are in the list: many at once without a walk for each.
void volumes_destroy(std::span<voxelfield* const> volumes);

// Find a volume again after others have run commands, by voxelfield::number: none when it has ended, or has
// taken another scan. 0 stands for no volume.
uint64_t number_of_current_volume();
voxelfield* get_voxelfield_with(uint64_t number);
void choose_volume_or_none(uint64_t number);
// Set when a volume becomes the current one, but not when it follows one that has ended or is found again.
extern bool current_volume_was_chosen;

// Metadata are read and written by way of the current volume: another one is that for a while.
class as_current_volume {
 public:
  explicit as_current_volume(voxelfield* volume) : before_(std::exchange(curvoxelfield, volume)) {}
  ~as_current_volume() { curvoxelfield = before_; }
  as_current_volume(const as_current_volume&) = delete;
  as_current_volume& operator=(const as_current_volume&) = delete;

 private:
  voxelfield* before_;
};
