#include "view/volumes_in_view.h"

#include <doctest/doctest.h>

#include <cstring>

#include "view/registration.h"
#include "view/view_testing.h"

TEST_CASE("layers lie over each other as their files say") {
  // Their first voxels have the same middle. Some volumes begin there, others with the corner of that voxel.
  const struct { double edge, begin; } cases[] = {{1, 0}, {5, 0}, {1, -0.5}, {5, -2.5}};
  const vector3 middle = {0.5, 0.5, 0.5};
  for (const auto& below : cases) {
    for (const auto& above : cases) {
      view_world world;
      const auto make = [](const char* name, const auto& form) {
        voxelfield* const volume = make_volume(name);
        std::fill_n(volume->scale, 3, form.edge);
        std::fill_n(volume->offset, 3, form.begin);
        strcpy(volume->metadata->physicalsize_unit, "mm");
        volume_set_patient_place(voxel_make_matrix(volume), {0, 0, 0});
        return volume;
      };
      voxelfield* const layer = make("above", above);
      const voxelfield* const lowest = make("below", below);
      const view& where = *world.add("Main");
      const auto place = [&](const voxelfield& volume) {
        return text_of(voxel_to_world(volume_as_layer(volume, where), view_get_FoR(&where))(middle));
      };
      const std::string wanted = text_of(voxel_to_world(*lowest)(middle));
      CHECK(place(*lowest) == wanted);
      CHECK(place(*layer) == wanted);

      // Also when their frames of reference are turned against each other about that place.
      const double half_turn[] = {-1, 0, 0, 0, -1, 0, 0, 0, 1}, nowhere[] = {0, 0, 0};
      MRRegistration* const way =
          MRRegistrationAdd("way", layer->FrameOfReference, lowest->FrameOfReference, half_turn, nowhere);
      CHECK(place(*layer) == wanted);
      MRRegistrationDel(MRRegistrationFindByTargets(way->to, way->from));
      MRRegistrationDel(way);

      // A script has made this one, and put it where it should be seen.
      strcpy(layer->metadata->physicalsize_unit, "AU");
      CHECK(place(*layer) == text_of(voxel_to_world(*layer)(middle)));
    }
  }
}
