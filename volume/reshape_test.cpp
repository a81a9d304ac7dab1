#include "volume/reshape.h"

#include <cstring>
#include <functional>

#include "core/global_state.h"
#include "volume/field_testing.h"
#include "volume/placement.h"
#include "volume/volume_testing.h"

// A row of grey values, as a text.
static std::string greys(voxelfield* volume, size_t block = 0) {
  const extrafield* const norm = field_of(volume, "Norm");
  std::string text;
  for (size_t i = 0; i < norm->plane_elements; ++i) {
    text += (i ? " " : "") + std::to_string(norm->plane<uint16_t>(block)[i]);
  }
  return text;
}

static voxelfield* make_marked(const ef_vector& size) {
  voxelfield* const volume = make_volume("v", size);
  for (const char* name : {"Norm", "Class", "Depth"}) mark_positions(*field_of(volume, name));
  return volume;
}

// How many voxels of the volume do not hold what a marked volume had at the position that `origin` gives? An
// origin of -1 along x stands for a new voxel.
static size_t misplaced(voxelfield* volume, const std::function<ef_vector(ef_vector)>& origin) {
  size_t wrong = 0;
  for (const std::string name : {"Norm", "Class", "Depth"}) {
    const extrafield& field = *field_of(volume, name.c_str());
    const int fill = name == "Depth";
    wrong += field.size != volume->size;
    each_position(volume->size, [&](const ef_vector& position) {
      const ef_vector from = origin(position);
      const uint64_t value = from[0] < 0 ? fill : mark(from);
      wrong += memcmp(element_at(field, position), &value, field.element_size) != 0;
    });
  }
  return wrong;
}

// Larger than the buffers that rows pass through would show nothing more: small ones have all the corners.
static const ef_vector shapes[] = {sizes(5, 4, 3), sizes(5, 4, 3, 3), sizes(1, 7, 1), sizes(300, 200, 9)};

TEST_CASE("mosaics") {
  with_workers([] {
    const volume_world world;
    voxelfield* const volume = make_marked(sizes(12, 6, 2, 3));
    CHECK(voxel_unmosaic(volume, 5, 1) == -1);
    CHECK(voxel_unmosaic(volume, 1, 4) == -1);
    REQUIRE(voxel_unmosaic(volume, 3, 2) == 0);
    CHECK(volume->size == sizes(4, 3, 12, 3));
    CHECK((volume->offset[0] == 4 && volume->offset[1] == 1.5 && volume->offset[2] == 0));
    CHECK(misplaced(volume, [](ef_vector at) {
            const int part = at[2] % 6;
            return ef_vector{{at[0] + part % 3 * 4, at[1] + part / 3 * 3, at[2] / 6, at[3]}};
          }) == 0);
  });
}

TEST_CASE("padding") {
  with_workers([] {
    for (const ef_vector& size : shapes) {
      const volume_world world;
      voxelfield* const volume = make_marked(size);
      CHECK(voxel_padto(volume, size[0] + 1, size[1], size[2], 2, 0, 0, 0) == -1);
      CHECK(voxel_padto(volume, size[0], size[1], size[2], -1, 0, 0, 0) == -1);
      CHECK(misplaced(volume, [](ef_vector p) { return p; }) == 0);
      CHECK(voxel_padto(volume, size[0] + 3, size[1] + 2, size[2] + 4, 2, 1, 3, 0) == 0);
      CHECK(volume->size == sizes(size[0] + 3, size[1] + 2, size[2] + 4, size[3]));
      CHECK(volume->clip.max == volume->size);
      const size_t wrong = misplaced(volume, [&](ef_vector p) {
        const ef_vector from{{p[0] - 2, p[1] - 1, p[2] - 3, p[3]}};
        const bool old = from[0] >= 0 && from[0] < size[0] && from[1] >= 0 && from[1] < size[1] &&
                         from[2] >= 0 && from[2] < size[2];
        return old ? from : ef_vector_all(-1);
      });
      CHECK(wrong == 0);
    }
  });
}

TEST_CASE("cropping keeps every block and the place in the world") {
  with_workers([] {
    for (const ef_vector& size : {sizes(5, 4, 3), sizes(5, 4, 3, 3), sizes(300, 200, 9)}) {
      const volume_world world;
      voxelfield* const volume = make_marked(size);
      volume->scale[1] = 2;
      voxel_turn_matrix_init(volume);
      CHECK(voxel_sizedown(size[0], 0, 1, 0, 0, 0) == -1);
      CHECK(voxel_sizedown(size[0], 1, 1, 1, 0, 0) == -1);
      CHECK(voxel_sizedown(size[0], size[1], size[2], 0, 0, 0) == 0);
      CHECK(volume->offset[1] == 0);
      CHECK(misplaced(volume, [](ef_vector p) { return p; }) == 0);

      CHECK(voxel_sizedown(size[0] - 2, size[1] - 2, 2, 1, 2, 1) == 0);
      CHECK(volume->size == sizes(size[0] - 2, size[1] - 2, 2, size[3]));
      CHECK((volume->offset[0] == 1 && volume->offset[1] == 4 && volume->offset[2] == 1));
      CHECK(misplaced(volume, [](ef_vector p) {
              return ef_vector{{p[0] + 1, p[1] + 2, p[2] + 1, p[3]}};
            }) == 0);
    }
  });
}

TEST_CASE("exchanging dimensions") {
  const volume_world world;
  voxelfield* const volume = make_marked(sizes(2, 3, 4, 2));
  volume->clip.max = ef_vector_all(1);
  const ef_vector slice{{-1, -1, 3, -1, -1, -1, -1, -1}};
  volume_metadata_set_var(volume->metadata, "key", "text", &slice);
  CHECK(voxel_dim_swap_simple(volume, 0, 2) == -1);
  CHECK(voxel_dim_swap_simple(volume, 2, 3) == -1);
  CHECK(voxel_dim_swap_full(volume, 0, 9) == -1);
  CHECK(misplaced(volume, [](ef_vector p) { return p; }) == 0);
  CHECK(voxel_dim_swap_full(volume, 0, 2) == 0);
  CHECK(volume->size == sizes(4, 3, 2, 2));
  CHECK(volume->clip.max == volume->size);
  CHECK(volume->index(3, 2, 1) == 3 + 2 * 4 + 12);
  CHECK(volume->metadata->vars[0].values[0].slice[0] == 3);
  CHECK(misplaced(volume, [](ef_vector p) { return ef_vector{{p[2], p[1], p[0], p[3]}}; }) == 0);
  CHECK(voxel_dim_swap_full(volume, 1, 3) == 0);
  CHECK(volume->mult[2] == 16);
  CHECK(misplaced(volume, [](ef_vector p) { return ef_vector{{p[2], p[3], p[0], p[1]}}; }) == 0);
}

TEST_CASE("changing the number of dimensions") {
  const volume_world world;
  voxelfield* const volume = make_marked(sizes(2, 3, 4, 2));
  CHECK(voxel_redim_field(volume, 3) == -1);
  CHECK(voxel_redim_field(volume, 9) == -1);
  CHECK(volume->dimensions == 4);
  CHECK(voxel_redim_field(volume, 6) == 0);
  CHECK(field_of(volume, "Class")->dimensions == 6);
  CHECK(voxel_redim_field(volume, 4) == 0);
  CHECK(misplaced(volume, [](ef_vector p) { return p; }) == 0);
}

TEST_CASE("scaling by an integer") {
  const struct {
    int axis, factor;
    std::string before, up, down;
  } cases[] = {{0, 2, "0 100", "0 50 100 100", "50"},
               {0, 2, "10 20 31 41 7", "10 15 20 25 31 36 41 24 7 7", "15 36"},
               {1, 3, "0 10 65535", "0 3 6 10 21851 43693 65535 65535 65535", "21848"},
               {2, 2, "65535 65535 1", "65535 65535 65535 32768 1 1", "65535"}};
  with_workers([&] {
    for (const auto& c : cases) {
      CAPTURE(c.before);
      CAPTURE(c.axis);
      for (const bool up : {true, false}) {
        const volume_world world;
        ef_vector size = ef_vector_all(1);
        size[c.axis] = static_cast<int>(std::ranges::count(c.before, ' ')) + 1;
        voxelfield* const volume = make_volume("v", size);
        char* text = const_cast<char*>(c.before.c_str());
        for (int i = 0; i < size[c.axis]; ++i) {
          field_of(volume, "Norm")->plane<uint16_t>()[i] = static_cast<uint16_t>(strtol(text, &text, 10));
        }
        volume->scale[c.axis] = volume->metadata->physicalsize[c.axis] = 6;
        CHECK((up ? voxel_scaleup : voxel_scaledown)(c.axis, c.factor) == 0);
        CHECK(greys(volume) == (up ? c.up : c.down));
        const double edge = up ? 6.0 / c.factor : 6.0 * c.factor;
        CHECK(volume->scale[c.axis] == doctest::Approx(edge));
        CHECK(volume->v2w[size_t{4} * c.axis] == doctest::Approx(edge));
        CHECK(volume->metadata->physicalsize[c.axis] == doctest::Approx(edge));
      }
    }
  });
}

TEST_CASE("what is known of a slice stays with it") {
  const struct {
    std::string name;
    std::function<int(voxelfield*)> change;
    std::string left;
  } cases[] = {
      {"cut", [](voxelfield*) { return voxel_sizedown(2, 2, 3, 0, 0, 2); }, "0:c 1:d 2:e "},
      {"padded", [](voxelfield* v) { return voxel_padto(v, 2, 2, 9, 0, 0, 3, 0); },
       "3:a 4:b 5:c 6:d 7:e 8:f "},
      {"finer", [](voxelfield*) { return voxel_scaleup(2, 3); }, "0:a 3:b 6:c 9:d 12:e 15:f "},
      {"coarser", [](voxelfield*) { return voxel_scaledown(2, 4); }, "0:a "},
      {"taken apart", [](voxelfield* v) { return voxel_unmosaic(v, 2, 1); }, "0:a 2:b 4:c 6:d 8:e 10:f "},
      {"other axis", [](voxelfield*) { return voxel_scaledown(0, 2); }, "0:a 1:b 2:c 3:d 4:e 5:f "}};
  for (const auto& c : cases) {
    CAPTURE(c.name);
    const volume_world world;
    voxelfield* const volume = make_volume("v", sizes(2, 2, 6));
    for (int z = 0; z < 6; ++z) {
      const ef_vector slice{{-1, -1, z, -1, -1, -1, -1, -1}};
      volume_metadata_set_var(volume->metadata, "slice", std::string(1, static_cast<char>('a' + z)).c_str(),
                              &slice);
    }
    volume_metadata_set_var(volume->metadata, "whole", "text", nullptr);
    CHECK(c.change(volume) == 0);
    REQUIRE(volume->metadata->count == 2);
    const volume_metadata_var& variable = volume->metadata->vars[0];
    std::string left;
    for (int i = 0; i < variable.count; ++i) {
      left += std::to_string(variable.values[i].slice[2]) + ':' + variable.values[i].text + ' ';
    }
    CHECK(left == c.left);
  }
}

TEST_CASE("scaling classes and depths of every block") {
  with_workers([] {
    for (const ef_vector& size : {sizes(5, 4, 6), sizes(5, 4, 6, 3), sizes(300, 200, 9)}) {
      for (int axis = 0; axis < 3; ++axis) {
        CAPTURE(axis);
        const volume_world world;
        voxelfield* const volume = make_marked(size);
        const auto kept = [&](auto&& origin) {
          size_t wrong = 0;
          for (const char* name : {"Class", "Depth"}) {
            wrong += misplaced(*field_of(volume, name), volume->size, origin);
          }
          return wrong;
        };
        CHECK(voxel_scaleup(axis, 3) == 0);
        CHECK(kept([axis](ef_vector p) { return p[axis] /= 3, p; }) == 0);
        CHECK(voxel_scaledown(axis, 3) == 0);
        CHECK(volume->size == size);
        CHECK(kept([](ef_vector p) { return p; }) == 0);
        CHECK(voxel_scaledown(axis, size[axis] + 1) == -1);
        CHECK(voxel_scaledown(axis, 2) == 0);
        CHECK(kept([axis](ef_vector p) { return p[axis] = 2 * p[axis] + 1, p; }) == 0);
      }
    }
  });
  CHECK(voxel_scaleup(0, 2) == -1);  // no volume
}

TEST_CASE("an operation that one field refuses changes none") {
  const volume_world world;
  voxelfield* const volume = make_marked(sizes(4, 4, 4));
  extrafield* const depth = field_of(volume, "Depth");
  extrafield_del(&volume->fields, depth);
  extrafield_free(depth);
  extrafield_add(&volume->fields, extrafield_alloc_3d_s3("Depth", EF_U8, 2, 3, 4));
  CHECK(voxel_dim_swap_full(volume, 0, 1) == 0);  // each has its own sizes
  CHECK(voxel_padto(volume, 9, 9, 9, 0, 0, 0, 0) == -1);
  CHECK(voxel_scaledown(0, 2) == -1);
  CHECK(voxel_sizedown(3, 3, 3, 0, 0, 0) == -1);
  CHECK(voxel_unmosaic(volume, 2, 2) == -1);
  const ef_vector huge = sizes(INT32_MAX, INT32_MAX, 9);
  CHECK(voxel_reallocate_field(volume, &huge) == -1);
  CHECK(volume->size == sizes(4, 4, 4));
  CHECK(volume->index(1, 1, 1) == 21);
  CHECK(field_of(volume, "Norm")->size == volume->size);
  CHECK(misplaced(*field_of(volume, "Norm"), volume->size,
                  [](ef_vector p) { return std::swap(p[0], p[1]), p; }) == 0);
}

TEST_CASE("standard fields that are missing") {
  const volume_world world;
  voxelfield* const volume = make_volume("v", sizes(2, 2, 2, 2));
  CHECK(voxel_allocate_depth(nullptr) == -1);
  CHECK(voxel_allocate_depth(volume) == -4);
  CHECK(voxel_allocate_class(volume) == -4);
  extrafield* const depth = field_of(volume, "Depth");
  extrafield_del(&volume->fields, depth);
  extrafield_free(depth);
  CHECK(voxel_padto(volume, 3, 3, 3, 0, 0, 0, 0) == 0);
  CHECK(voxel_allocate_depth(volume) == 0);
  CHECK(field_of(volume, "Depth")->plane<uint8_t>(1)[26] == 1);
}

TEST_CASE("attributes go over to a smaller volume") {
  const volume_world world;
  voxelfield* const source = make_volume("source", sizes(9, 9, 9));
  voxelfield* const target = make_volume("target", sizes(4, 4, 4));
  source->clip = {sizes(5, 1, 0), sizes(8, 3, 9)};
  source->scale[2] = 3;
  source->group = 5;
  voxel_turn_matrix_init(source);
  voxel_attribute_copy(target, source);
  CHECK(std::string(target->name) == "target");
  CHECK((target->clip.min[0] == 3 && target->clip.max[0] == 4));
  CHECK((target->clip.min[1] == 1 && target->clip.max[1] == 3 && target->clip.max[2] == 4));
  CHECK(target->v2w[8] == 3);
  CHECK(target->group == 5);
}
