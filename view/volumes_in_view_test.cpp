#include "view/volumes_in_view.h"

#include <doctest/doctest.h>

#include "view/view_testing.h"

TEST_CASE("layers lie over each other as their files say") {
  // Their first voxels have the same middle. Some volumes begin there, others with the corner of that voxel.
  const struct { double edge, begin; } cases[] = {{1, 0}, {5, 0}, {1, -0.5}, {5, -2.5}};
  for (const auto& below : cases) {
    for (const auto& above : cases) {
      view_world world;
      const auto make = [](const char* name, const auto& form) {
        voxelfield* const volume = make_volume(name);
        std::fill_n(volume->scale, 3, form.edge);
        std::fill_n(volume->offset, 3, form.begin);
        volume_set_patient_place(voxel_make_matrix(volume), {0, 0, 0});
        return volume;
      };
      const voxelfield* const layer = make("above", above);
      const voxelfield* const lowest = make("below", below);
      const view& where = *world.add("Main");
      const vector3 middle = {0.5, 0.5, 0.5};
      CHECK(text_of(voxel_to_layer(*lowest, where)(middle)) == text_of(voxel_to_world(*lowest)(middle)));
      CHECK(text_of(voxel_to_layer(*layer, where)(middle)) == text_of(voxel_to_world(*lowest)(middle)));
    }
  }
}
