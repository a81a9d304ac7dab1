#include "volume/field_access.h"

#include <cmath>
#include <string>

#include "view/view.h"
#include "view/volumes_in_view.h"
#include "volume/field_testing.h"

static void redirect(aliaslist** list, const char* from, const char* to) {
  aliaslist_add(list, aliaslist_alloc(from, to));
}

namespace {

// A view with one renderer, both current and found by name.
struct test_view {
  view picture;
  renderer layer;
  renderer_node node = {nullptr, &layer};

  test_view() {
    strcpy(picture.name, "Main");
    strcpy(layer.name, "Layer");
    picture.renderers = &node;
    picture.current_renderer = &layer;
    viewroot = curview = &picture;
  }
  ~test_view() {
    extrafield_del_all(&picture.fields);
    extrafield_del_all(&layer.fields);
    viewroot = curview = nullptr;
  }
};

}  // namespace

TEST_CASE("paths lead to fields") {
  test_volume volume(4, 3, 2);
  test_view shown;
  extrafield* const grey = extrafield_get_byname(&volume.fields, "Norm");
  extrafield* const table = extrafield_alloc_1d("Table", EF_U8, 3);
  extrafield* const drawn = extrafield_alloc_1d("Norm", EF_U8, 3);
  extrafield_add(&global_fields, table);
  extrafield_add(&shown.layer.fields, drawn);
  redirect(&volume.aliases, "Grey", "Norm");
  redirect(&volume.aliases, "far", "/global/Table");
  redirect(&volume.aliases, "a", "b");
  redirect(&volume.aliases, "b", "a");

  const std::string long_name(60, 'n');
  const struct {
    std::string path;
    int kind;
    const extrafield* found;
  } cases[] = {
      {"Norm", GF_VOL_CURRENT, grey},
      {"norm", GF_VOL_CURRENT, nullptr},
      {"/vol/current/Norm", GF_NONE, grey},
      {"Grey", GF_VOL_CURRENT, grey},
      {"*Grey", GF_VOL_CURRENT, nullptr},
      {"far", GF_VOL_CURRENT, table},
      {"/view/current//global/Table", GF_NONE, table},  // the rest is a path again
      {"a", GF_VOL_CURRENT, nullptr},
      {"/vol/none/Norm", GF_NONE, nullptr},
      {"/vol/current", GF_NONE, nullptr},
      {"/elsewhere/Norm", GF_VOL_CURRENT, nullptr},
      {"/renderer/Main/Layer/Norm", GF_NONE, drawn},
      {"/renderer/current/Norm", GF_NONE, drawn},
      {"/renderer/Other/Layer/Norm", GF_NONE, nullptr},
      {"/renderer/Main/" + long_name + "/Norm", GF_NONE, nullptr},
      {"Norm", GF_RENDERER_CURRENT, drawn},
      {"Norm", GF_VIEW, nullptr},  // without a view
  };
  for (const auto& c : cases) {
    CAPTURE(c.path);
    CHECK(field_get(c.path.c_str(), c.kind, nullptr) == c.found);
  }

  const char* name = nullptr;
  CHECK(field_getal_nolinks("/vol/current/Grey", GF_NONE, nullptr, &name) == &volume.aliases);
  CHECK(std::string(name) == "Grey");
  CHECK(field_getdir_nolinks("/global/", GF_NONE, nullptr, &name) == &global_fields);
  CHECK(std::string(name).empty());
  extrafield_del_all(&global_fields);
}

TEST_CASE("only fields that fit the volume are handed out") {
  test_volume volume(4, 3, 2);
  test_view shown;
  extrafield* const grey = extrafield_get_byname(&volume.fields, "Norm");
  CHECK(volume_getfield_checksize_defpath("Norm", EF_U8) == nullptr);
  extrafield_add(&shown.picture.fields, extrafield_alloc_3d_s3("Norm", EF_U16, 4, 3, 1));
  CHECK(volume_getfield_checksize_defpath("Norm", EF_U16) == grey);
  extrafield* const own = extrafield_alloc_3d_s3("Norm", EF_U16, 4, 3, 2);
  extrafield_add(&shown.picture.fields, own);
  CHECK(volume_getfield_checksize_defpath("Norm", EF_U16) == own);
  CHECK(volume_getfield_checksize_volume("Norm", &volume, EF_U16) == grey);

  CHECK(volume_getfield_renderer("Norm", EF_U16, &shown.picture, &shown.layer, &volume) == own);
  strcpy(shown.layer.field, "another");
  CHECK(volume_getfield_renderer("Norm", EF_U16, &shown.picture, &shown.layer, &volume) == nullptr);
}

TEST_CASE("blocks and ranges of a volume with five dimensions") {
  test_volume volume(6, 5, 4, 3, 2);
  test_view shown;
  const extrafield* const grey = extrafield_get_byname(&volume.fields, "Norm");
  const auto at = [&](ef_vector position) {
    return volume_getfield_dataptr_checksize_volume_at("Norm", &volume, EF_U16, &position);
  };
  CHECK(at({{5, 7, 9, 1, 1}}) == grey->planes[4]);
  CHECK(at({{0, 0, 0, 3}}) == nullptr);
  CHECK(at({{0, 0, 0, -1}}) == nullptr);

  const auto blocks = [](const voxel_range& range) {
    std::string seen;
    range.for_each_block(
        [&](const ef_vector& p) { seen += std::to_string(p[3]) + std::to_string(p[4]) + " "; });
    return seen;
  };
  voxel_range range;
  CHECK(blocks(range) == "00 10 20 01 11 21 ");
  CHECK(range.blocks() == 6);
  volume.clip = {{{0, 0, 0, 1, 1}}, {{6, 5, 4, 3, 2, 1, 1, 1}}};
  CHECK(range.choose('c'));
  CHECK(blocks(range) == "11 21 ");
  shown.layer.selectedpoint = {{3, 3, 3, 2, 0}};
  CHECK(range.choose('s'));
  CHECK(blocks(range) == "20 ");
  shown.layer.selectedpoint = {{3, 3, 3, 9, -1}};  // of a longer series: the picture shows the last time
  CHECK(range.choose('s'));
  CHECK(blocks(range) == "20 ");
  CHECK(range.volume == &volume);
  curview = nullptr;
  CHECK(range.choose('a'));
  CHECK(range.choose('s'));  // nothing selected: as it was
  CHECK(range.blocks() == 6);
  curvoxelfield = nullptr;
  CHECK(range.choose('c'));
  CHECK_FALSE(range.volume);
}

TEST_CASE("bounding boxes") {
  test_volume volume(64, 64, 32);
  volume.offset[0] = 10;
  const auto text = [](const double* v) {
    char buffer[100];
    snprintf(buffer, sizeof buffer, "%.1f %.1f %.1f", v[0], v[1], v[2]);
    return std::string(buffer);
  };
  bbox box;
  gcs_get_bbox_vf2(&volume, &box);
  CHECK(text(box.min) == "10.0 0.0 0.0");
  CHECK(text(box.max) == "74.0 64.0 32.0");
  CHECK(text(box.extent) == "64.0 64.0 32.0");
  double outside[] = {0, 70, 20};
  gcs_clip_bbox_vf(outside, &volume);
  CHECK(text(outside) == "10.0 64.0 20.0");

  view picture;  // looks along x
  picture.vright = {0, 1, 0};
  picture.vdown = {0, 0, 1};
  picture.vdir = {1, 0, 0};
  gcs_get_viewaligned_bbox_vf2(&volume, &picture, &box);
  CHECK(text(box.min) == "0.0 0.0 10.0");
  CHECK(text(box.max) == "64.0 32.0 74.0");

  const double c = std::sqrt(0.5), turned[] = {c, -c, 0, c, c, 0, 0, 0, 1};
  std::copy_n(turned, 9, volume.v2w);
  double extent[3];
  gcs_get_bbox_vf(&volume, nullptr, nullptr, extent);
  CHECK(text(extent) == "90.5 90.5 32.0");
  double voxel[] = {5, 50, 31};
  lcs_clip_gcsbbox_vf(voxel, &volume);
  CHECK(text(voxel) == "5.0 50.0 31.0");

  bbox_clear(&box);
  const double far[] = {2000000, 0, 0};
  bbox_add(&box, far);
  CHECK(box.min[0] == 1000000);
  CHECK(box.max[0] == 2000000);
}
