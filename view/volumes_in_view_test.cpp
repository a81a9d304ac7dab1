#include "view/volumes_in_view.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cstring>

#include "view/registration.h"
#include "view/view_testing.h"

TEST_CASE("layers lie over each other as their files say") {
  // Their first voxels have the same middle. Some volumes begin there, others with the corner of that voxel.
  const struct {
    double edge, begin;
    const char* unit = "mm";
  } cases[] = {{1, 0}, {5, 0}, {1, -0.5}, {5, -2.5}, {200, -100, "um"}};
  const vector3 middle = {0.5, 0.5, 0.5};
  for (const auto& below : cases) {
    for (const auto& above : cases) {
      view_world world;
      const auto make = [](const char* name, const auto& form) {
        voxelfield* const volume = make_volume(name);
        std::fill_n(volume->scale, 3, form.edge);
        std::fill_n(volume->offset, 3, form.begin);
        strcpy(volume->metadata->physicalsize_unit, form.unit);
        volume_set_patient_place(voxel_make_matrix(volume), {0, 0, 0});
        return volume;
      };
      voxelfield* const layer = make("above", above);
      const voxelfield* const lowest = make("below", below);
      view& where = *world.add("Main");
      const auto place = [&](const voxelfield& volume) {
        return text_of(voxel_to_view(volume, where)(middle));
      };
      const std::string wanted = text_of(voxel_to_world(*lowest)(middle));
      CHECK(place(*lowest) == wanted);
      CHECK(place(*layer) == wanted);
      view_go_to_voxel(&where, *layer, 0, 0, 0);
      CHECK(text_of(where.vpos) == wanted);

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

TEST_CASE("layers of a patient who lies prone or feet first lie over each other, too") {
  const struct {
    const char* position;
    double orientation[9];
    vector3 way;  // in the world, to what lies 10, 20 and 30 mm further to the left, back and head
  } cases[] = {
      {"head first, prone", {-1, 0, 0, 0, -1, 0, 0, 0, 1}, {-10, -20, 30}},
      {"feet first", {-1, 0, 0, 0, 1, 0, 0, 0, -1}, {-10, 20, -30}},
      {"sagittal slices", {0, 1, 0, 0, 0, -1, -1, 0, 0}, {20, -30, -10}},
  };
  for (const auto& patient : cases) {
    CAPTURE(patient.position);
    view_world world;
    const auto make = [&](const char* name, const vector3& place) {
      voxelfield* const volume = make_volume(name);
      volume->has_orientation = true;
      std::copy_n(patient.orientation, 9, volume->orientation);
      std::copy_n(&place.x, 3, volume->offset);
      strcpy(volume->metadata->physicalsize_unit, "mm");
      volume_set_patient_place(voxel_make_matrix(volume), place);
      return volume;
    };
    const voxelfield* const layer = make("above", {15, 26, 37});
    const voxelfield* const lowest = make("below", {5, 6, 7});
    const view& where = *world.add("Main");
    const vector3 middle = {0.5, 0.5, 0.5};
    CHECK(text_of(voxel_to_view(*layer, where)(middle) - voxel_to_world(*lowest)(middle)) ==
          text_of(patient.way));
  }
}

TEST_CASE("layers draw the volume that they name, whichever way its umlauts are written") {
  view_world world;
  view* const where = world.add("Main");
  constexpr const char* spellings[] = {"M\xfcller", "M\xc3\xbcller"};
  for (const char* const name : spellings) {
    voxelfield* const volume = make_volume(name, sizes(4, 3, 2));
    make_volume("current");
    for (const char* const field : spellings) {
      strcpy(where->current_renderer->field, field);
      CHECK(volume_getfield_renderer("Norm", EF_U16, where, where->current_renderer, volume));
    }
    voxelfield_destroy(volume);
  }
}
