#include "volume/join.h"

#include <cstring>

#include "core/grey_scale.h"
#include "volume/field_testing.h"
#include "volume/placement.h"
#include "volume/reshape.h"
#include "volume/volume_testing.h"

// A volume of one grey value, with metadata that tell where it comes from.
static voxelfield* make_grey(const std::string& name, const ef_vector& size, int grey) {
  voxelfield* const volume = make_volume(name, size);
  const extrafield* const norm = field_of(volume, "Norm");
  for (size_t plane = 0; plane < norm->plane_count; ++plane) {
    std::fill_n(norm->plane<uint16_t>(plane), norm->plane_elements, static_cast<uint16_t>(grey));
  }
  volume_metadata_set_var(volume->metadata, "Origin", name.c_str(), nullptr);
  volume_metadata_set_var(volume->metadata, "Patient", "one", nullptr);
  return volume;
}

// The first grey value of every slice, block by block.
static std::string slices(voxelfield* volume) {
  const extrafield* const norm = field_of(volume, "Norm");
  std::string text;
  for (size_t plane = 0; plane < norm->plane_count; ++plane) {
    if (plane) text += "|";
    for (int z = 0; z < volume->size[2]; ++z) {
      text += std::to_string(norm->plane<uint16_t>(plane)[volume->index(0, 0, z)]);
    }
  }
  return text;
}

// What the metadata say about a slice.
static std::string origin(const voxelfield* volume, int z, int t = -1) {
  const ef_vector slice{{-1, -1, z, t, -1, -1, -1, -1}};
  volume_metadata_var* var;
  volume_metadata_value* value;
  const int found = volume_metadata_get_var_byname(volume->metadata, "Origin", &slice, 0, 0, &var, &value);
  return found == 0 ? value->text : "(none)";
}

static int values_of_patient(const voxelfield* volume) {
  volume_metadata_var* var;
  volume_metadata_value* value;
  int count = 0;
  while (volume_metadata_get_var_byname(volume->metadata, "Patient", nullptr, count, 0, &var, &value) == 0) {
    ++count;
  }
  return count;
}

TEST_CASE("two volumes become one") {
  with_workers([] {
    const volume_world world;
    voxelfield* const a = make_grey("a", sizes(4, 4, 3), 1);
    voxelfield* const b = make_grey("b", sizes(4, 4, 5), 2);
    CHECK(voxel_join_fields(a, a, 2) == -1);
    CHECK(voxel_join_fields(a, b, 1) == -1);
    CHECK(voxel_join_fields(a, b, 3) == -1);
    CHECK(voxel_join_fields(a, make_volume("c", sizes(4, 4, 3, 2)), 2) == -1);
    b->flags = VOL_NOTLOADED | VOL_INVERTED;
    a->turn[0] = -1;
    CHECK(voxel_join_fields(a, b, 2) == 0);
    CHECK(a->size == sizes(4, 4, 8));
    CHECK(slices(a) == "11122222");
    CHECK(a->flags == VOL_NOTLOADED);
    CHECK(a->turn[0] == -1);  // nothing in the metadata says otherwise
    CHECK((origin(a, 2) == "a" && origin(a, 3) == "b" && origin(a, 7) == "b"));
    CHECK(values_of_patient(a) == 1);
    CHECK(slices(b) == "22222");
    CHECK((origin(b, 0) == "b" && b->metadata->vars[0].count == 1));
  });
}

TEST_CASE("joined grey values stand for the numbers that they stood for") {
  const volume_world world;
  voxelfield* const a = make_grey("a", sizes(2, 2, 1), 1);
  voxelfield* const b = make_grey("b", sizes(2, 2, 1), 2);
  const grey_scale scale = {0.5, 10};
  volume_set_scale(b, scale);
  REQUIRE(voxel_join_fields(a, b, 2) == 0);
  const auto number = [](voxelfield* volume, int z) {
    return volume_scale(*volume).number(field_of(volume, "Norm")->plane<uint16_t>()[volume->index(0, 0, z)]);
  };
  CHECK(number(a, 0) == doctest::Approx(1));
  CHECK(number(a, 1) == doctest::Approx(11));
  CHECK(slices(b) == "2");
  CHECK(volume_scale(*b) == scale);
}

TEST_CASE("selected volumes are joined by their numbers") {
  const volume_world world;
  voxelfield* const third = make_grey("third", sizes(4, 4, 2), 3);
  voxelfield* const first = make_grey("first", sizes(4, 4, 1), 1);
  voxelfield* const second = make_grey("second", sizes(4, 4, 1), 2);
  make_volume("other");
  third->selnum = 3;
  second->selnum = 2;
  CHECK(voxel_join_selected_fields(2) == -1);  // there is no first one
  first->selnum = 1;
  CHECK(voxel_join_selected_fields(1) == -1);
  CHECK(voxel_join_selected_fields(8) == -1);
  curvoxelfield = second;

  extrafield* const depth = field_of(third, "Depth");
  extrafield_del(&third->fields, depth);
  extrafield_free(depth);
  CHECK(voxel_join_selected_fields(2) == 0);
  CHECK(slices(first) == "1233");
  CHECK(field_of(first, "Depth")->plane<uint8_t>()[63] == 1);
  CHECK((origin(first, 1) == "second" && origin(first, 3) == "third"));
  CHECK(listed() == "other first");
  CHECK(curvoxelfield == first);
}

TEST_CASE("volumes become a series") {
  const volume_world world;
  voxelfield* const first = make_grey("first", sizes(4, 4, 2), 1);
  voxelfield* const second = make_grey("second", sizes(4, 4, 2, 2), 2);
  first->selnum = 1;
  second->selnum = 2;
  CHECK(voxel_join_selected_fields(3) == 0);
  CHECK(first->dimensions == 4);
  CHECK(slices(first) == "11|22|22");
  CHECK((origin(first, 0, 0) == "first" && origin(first, 1, 2) == "second"));
  CHECK(listed() == "first");

  first->selnum = 1;
  CHECK(voxel_join_selected_fields(5) == 0);  // one volume is its own series
  CHECK(first->dimensions == 6);

  // It stays selected, and does not get into the next series.
  make_grey("other", sizes(4, 4, 2), 3)->selnum = 1;
  make_grey("more", sizes(4, 4, 2), 4)->selnum = 2;
  CHECK(voxel_join_selected_fields(3) == -1);
  first->selnum = 0;
  CHECK(voxel_join_selected_fields(3) == 0);
  CHECK(first->size[3] == 3);
}

TEST_CASE("a group is stacked by its positions") {
  const volume_world world;
  const struct {
    std::string name;
    int grey, t, u;
  } members[] = {{"a", 1, 0, 1}, {"b", 2, 2, -1}, {"c", 3, 1, 1}};
  for (const auto& m : members) {
    voxelfield* const volume = make_grey(m.name, sizes(3, 2, 2), m.grey);
    volume->group = 4;
    volume->type = VOL_RGB;
    volume->offset[0] = 7;
    volume->turn[0] = volume->turn[4] = -1;
    volume_metadata_set_var(volume->metadata, "Dicom/(0028,1053)RescaleSlope", "1", nullptr);
    volume->grouppos[3] = m.t;
    volume->grouppos[4] = m.u;
  }
  make_volume("other");
  CHECK(voxelfield_joingroup("stack", 5, 9) == -1);
  CHECK(voxelfield_joingroup("other", 4, 4) == 0);
  voxelfield* const stack = get_voxelfield_by_name("other_0000");
  REQUIRE(stack);
  CHECK(curvoxelfield == stack);
  CHECK(listed() == "other_0000 other");
  CHECK(stack->dimensions == 5);
  CHECK(slices(stack) == "00|00|22|11|33|00");
  CHECK(field_of(stack, "Depth")->plane<uint8_t>(0)[0] == 1);
  CHECK(origin(stack, 1, 2) == "b");
  CHECK((stack->type == VOL_RGB && stack->offset[0] == 7 && stack->group == 0));
  CHECK((stack->turn[0] == -1 && stack->v2w[4] == -1));  // also where the metadata tells nothing of it

  // Along z these would cover each other.
  for (int i = 0; i < 2; ++i) {
    voxelfield* const volume = make_grey("thick", sizes(3, 2, 2), 1);
    volume->group = 8;
    volume->grouppos[2] = i;
  }
  const std::string before = listed();
  CHECK(voxelfield_joingroup("stack", 8, 8) == -1);
  CHECK(listed() == before);

  // Nor must one take the other's place.
  curvoxelfield->grouppos = curvoxelfield->next->grouppos = ef_vector_null;
  CHECK(voxelfield_joingroup("stack", 8, 8) == -1);
  CHECK(listed() == before);

  // Greys don't become colours.
  voxelfield* const second = curvoxelfield;
  second->grouppos = {{0, 0, 0, 1, 0, 0, 0, 0}};
  second->type = VOL_RGB;
  CHECK(voxelfield_joingroup("stack", 8, 8) == -1);
  second->type = VOL_NORMAL;
  CHECK(voxelfield_joingroup("stack", 8, 8) == 0);
}

TEST_CASE("slices of a DICOM series get their distance from their positions") {
  const volume_world world;
  for (int z = 0; z < 4; ++z) {
    voxelfield* const slice = make_grey("s" + std::to_string(z), sizes(2, 2, 1), z);
    slice->selnum = z + 1;
    const std::string position = "0\\0\\" + std::to_string(-2.5 * z);
    volume_metadata_set_var(slice->metadata, "Dicom/(0020,0032)Image Position (Patient)", position.c_str(),
                            nullptr);
    volume_metadata_set_var(slice->metadata, "Dicom/(0028,0030)Pixel Spacing", "0.5\\0.5", nullptr);
    voxel_getfromvars(slice, 3);
  }
  CHECK(voxel_join_selected_fields(2) == 0);
  CHECK(slices(voxelfieldroot) == "0123");
  CHECK(voxelfieldroot->scale[0] == 0.5);
  CHECK(voxelfieldroot->scale[2] == 2.5);
  CHECK(std::string(voxelfieldroot->metadata->physicalsize_unit) ==
        "mm");  // though no slice knew its thickness

  // What has become of the volume since then is not in its metadata.
  voxelfield* const volume = voxelfieldroot;
  CHECK(voxel_sizedown(1, 2, 2, 1, 0, 1) == 0);
  CHECK(voxel_scaledown(1, 2) == 0);
  const double offset[] = {7, 8, 9};
  std::copy_n(offset, 3, volume->offset);
  volume->turn[0] = volume->turn[4] = -1;
  CHECK(voxel_join_fields(volume, make_grey("more", sizes(1, 1, 3), 9), 2) == 0);
  CHECK(slices(volume) == "12999");
  CHECK(std::equal(offset, offset + 3, volume->offset));
  CHECK((volume->scale[1] == 1 && volume->scale[2] == 2.5 && volume->v2w[0] == -0.5 && volume->v2w[4] == -1));
}

TEST_CASE("single slices stay where they lie, whatever their order") {
  const struct {
    std::vector<double> heights;
    double scale;
  } orders[] = {{{0, 2, 4}, 2}, {{4, 2, 0}, 2}, {{9, 6, 3}, 3}};
  for (const auto& order : orders) {
    for (const bool grouped : {false, true}) {
      for (const bool from_dicom : {false, true}) {
        CAPTURE(order.heights);
        CAPTURE(grouped);
        CAPTURE(from_dicom);
        const volume_world world;
        for (int i = 0; i < 3; ++i) {
          voxelfield* const slice = make_grey("s" + std::to_string(i), sizes(2, 2, 1), i + 1);
          slice->offset[2] = order.heights[i];
          slice->has_orientation = from_dicom;
          slice->selnum = i + 1;
          slice->group = 3;
          slice->grouppos[2] = i + 1;  // what lay at 0 is not among them
        }
        REQUIRE((grouped ? voxelfield_joingroup("stack", 3, 3) : voxel_join_selected_fields(2)) == 0);
        voxelfield& joined = *voxelfieldroot;
        CHECK(slices(&joined) == (grouped ? "0123" : "123"));
        CHECK(joined.scale[2] == order.scale);
        for (int i = 0; i < 3; ++i) {
          const vector3 voxel = {0, 0, static_cast<double>(i + grouped)};
          CHECK(voxel_to_world(joined)(voxel) == vector3{0, 0, order.heights[i]});
        }
      }
    }
  }
}
