#include <doctest/doctest.h>

#include <cmath>
#include <map>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

namespace {

// The tops by their definition, with a search from each element; their first coordinates by value.
std::multimap<double, int> plain_tops(const extrafield& field, int radius, double height) {
  const auto read = [&](const ef_vector& at) {
    size_t index = 0, plane = 0;
    for (int k = 0; k < field.dimensions; ++k) {
      (k < field.plane_dimensions ? index : plane) +=
          at[k] * (k < field.plane_dimensions ? field.plane_mult[k] : field.outer_mult[k]);
    }
    const double value = static_cast<double>(extrafield_getval_linear_double(&field, index, plane));
    return height > 0 ? value : -value;
  };
  const auto less = [](const ef_vector& a, const ef_vector& b) {
    return std::lexicographical_compare(a.v, a.v + 8, b.v, b.v + 8);
  };
  std::multimap<double, int> tops;
  each_position(field.size, [&](const ef_vector& top) {
    std::vector<ef_vector> reached = {top};
    std::map<ef_vector, bool, decltype(less)> seen(less);
    seen[top] = true;
    for (size_t i = 0; i < reached.size(); ++i) {
      ef_vector from = field.size, to = field.size;
      for (int k = 0; k < 8; ++k) {
        from[k] = std::max(reached[i][k] - 1, 0);
        to[k] = std::min(reached[i][k] + 1, field.size[k] - 1);
      }
      ef_vector at = from;
      for (int k = 0; k < 8;) {
        const double value = read(at);
        if (value > read(top) + 0.001) return;
        if (read(top) - value <= std::abs(height) && !seen[at]) {
          int distance = 0;
          for (int d = 0; d < 8; ++d) distance += (at[d] - top[d]) * (at[d] - top[d]);
          if (distance >= radius * radius) return;
          seen[at] = true;
          reached.push_back(at);
        }
        for (k = 0; k < 8 && ++at[k] > to[k]; ++k) at[k] = from[k];
      }
    }
    tops.emplace(-read(top), top[0]);
  });
  return tops;
}

}  // namespace

TEST_CASE("what stands out of a field is found") {
  const staged_module module("command", "field");
  test_volume volume(1, 1, 1);
  const struct {
    int type, dimensions, plane_dimensions;
    int32_t sizes[4];
  } shapes[] = {{EF_U8, 1, 1, {80}},          {EF_S16, 2, 2, {66, 4}},    {EF_F32, 3, 3, {6, 5, 4}},
                {EF_F96, 4, 2, {3, 4, 2, 3}}, {EF_U16, 3, 2, {65, 1, 2}}, {EF_S64, 1, 1, {1}}};
  std::mt19937 random(3);
  int found = 0;
  for (const auto& shape : shapes) {
    for (const int values : {2, 5, 50}) {
      CAPTURE(shape.type);
      CAPTURE(values);
      extrafield* const field =
          extrafield_alloc_dim("f", shape.type, shape.dimensions, shape.plane_dimensions, shape.sizes);
      extrafield_add(&volume.fields, field);
      for (size_t plane = 0; plane < field->plane_count; ++plane) {
        for (size_t i = 0; i < field->plane_elements; ++i) {
          extrafield_setval_linear_double(field, i, plane, static_cast<double>(random() % values));
        }
      }
      for (const int radius : {1, 2, 4, 1000}) {
        for (const double height : {3.0, 20.0, 0.0, -1.0}) {
          const std::string line = "FIELD_HATOP f " + std::to_string(radius) + " " + std::to_string(height);
          CAPTURE(line);
          const std::multimap<double, int> tops = plain_tops(*field, radius, height);
          found += static_cast<int>(tops.size());
          const std::string text =
              "303 Found " + std::to_string(tops.size()) + (height > 0 ? " maxima." : " minima.");
          with_workers([&] {
            CHECK(answer(line) == (tops.empty() ? "504 Error: Can't use hatop or nothing found." : text));
          });
        }
      }
      extrafield_del(&volume.fields, field);
      extrafield_free(field);
    }
  }
  CHECK(found > 500);
}

TEST_CASE("what is no number is no top, and hides none") {
  const staged_module module("command", "field");
  test_volume volume(1, 1, 1);
  extrafield* const field = extrafield_alloc_1d("f", EF_F32, 7);
  extrafield_add(&volume.fields, field);
  const float values[] = {0, NAN, 0, 9, 0, NAN, INFINITY};
  std::copy_n(values, 7, field->plane<float>());
  CHECK(answer("FIELD_HATOP f 3 5") == "303 Found 3 maxima.");
  CHECK(answer("FIELD_HATOP f 3 nan") == "506 Parameter 3 (height) invalid");
}
