#include "volume/extrafield.h"

#include <cstring>
#include <limits>
#include <random>
#include <string>
#include <vector>

#include "volume/elements.h"
#include "volume/field_testing.h"

static field_ptr make(int type, std::initializer_list<int32_t> sizes, int plane_dimensions) {
  return field_ptr(
      extrafield_alloc_dim("test", type, static_cast<int>(sizes.size()), plane_dimensions, std::data(sizes)));
}

template <class T>
static field_ptr row(int type, std::initializer_list<T> values) {
  field_ptr field = make(type, {static_cast<int32_t>(values.size())}, 1);
  std::copy(values.begin(), values.end(), field->plane<T>());
  return field;
}

template <class T>
static std::vector<T> values(const field_ptr& field) {
  const auto elements = plane_elements<T>(*field, 0);
  return {elements.begin(), elements.end()};
}

TEST_CASE("a field of four dimensions has a plane for each position of the last") {
  const field_ptr field = make(EF_U16, {10, 20, 30, 5}, 3);
  REQUIRE(field);
  CHECK(field->plane_elements == 6000);
  CHECK(field->plane_count == 5);
  CHECK(field->plane_bytes == 12000);
  CHECK(field->clip.max == ef_vector{{10, 20, 30, 5, 1, 1, 1, 1}});
  CHECK(std::vector<int64_t>(field->plane_mult, field->plane_mult + 4) ==
        std::vector<int64_t>{1, 10, 200, 0});
  CHECK(std::vector<int64_t>(field->outer_mult, field->outer_mult + 5) ==
        std::vector<int64_t>{0, 0, 0, 1, 0});
  CHECK(field->version == field->range_version + 1);
}

TEST_CASE("fields that cannot be are refused") {
  CHECK_FALSE(make(EF_U8, {2, -1, 2}, 3));
  CHECK_FALSE(make(EF_PRIVATE, {2, 2}, 2));
  CHECK_FALSE(make(EF_U8, {2, 2}, 3));
  CHECK_FALSE(make(EF_U64, {INT32_MAX, INT32_MAX, INT32_MAX}, 3));
  CHECK_FALSE(make(EF_U8, {1, 1, 1, INT32_MAX, 64}, 3));  // small planes, but too many
}

TEST_CASE("names are cut, and the newest field of a name is found") {
  extrafield* list = nullptr;
  const std::string name(40, 'n');
  for (int i = 1; i <= 2; ++i) extrafield_add(&list, extrafield_alloc_1d(name.c_str(), EF_U8, i));
  CHECK_FALSE(extrafield_get_byname(&list, name.c_str()));
  const extrafield* const found = extrafield_get_byname(&list, name.substr(0, 31).c_str());
  REQUIRE(found);
  CHECK(found->size[0] == 2);
  extrafield_del_all(&list);
  CHECK_FALSE(list);
}

TEST_CASE("reals become elements") {
  const struct {
    int type;
    double value;
    long double stored;
  } cases[] = {
      {EF_U8, 200.9, 200},
      {EF_U8, 300, 44},  // the low bits
      {EF_S16, -3.7, -3},
      {EF_S32, -2147483648.0, -2147483648.0L},
      {EF_S32, std::numeric_limits<double>::quiet_NaN(), 0},
      {EF_U64, 9223372036854775808.0, 9223372036854775808.0L},
      {EF_F32, 0.1, 0.1f},
      {EF_F96, 0.1, 0.1},
  };
  for (const auto& c : cases) {
    CAPTURE(c.type);
    CAPTURE(c.value);
    const field_ptr field = make(c.type, {2}, 1);
    CHECK(extrafield_setval_linear_double(field.get(), 1, 0, c.value) == 0);
    CHECK(extrafield_getval_linear_double(field.get(), 1, 0) == c.stored);
    CHECK(extrafield_setval_linear_double(field.get(), 2, 0, c.value) == -1);
  }
}

TEST_CASE("every type converts to every other") {
  CHECK([] {
    const field_ptr from = row<int8_t>(EF_S8, {-1, 5}), to = make(EF_U16, {2}, 1);
    return extrafield_copy(from.get(), to.get()) == 0 &&
           values<uint16_t>(to) == std::vector<uint16_t>{65535, 5};
  }());
  CHECK([] {
    const field_ptr from = row<float>(EF_F32, {2.9f, -2.9f}), to = make(EF_S32, {2}, 1);
    return extrafield_copy(from.get(), to.get()) == 0 && values<int32_t>(to) == std::vector<int32_t>{2, -2};
  }());
  // What both types hold comes through.
  for (int from_type = EF_U8; from_type <= static_cast<int>(EF_F96); ++from_type) {
    for (int to_type = EF_U8; to_type <= static_cast<int>(EF_F96); ++to_type) {
      CAPTURE(from_type);
      CAPTURE(to_type);
      const field_ptr from = make(from_type, {100, 3}, 1), to = make(to_type, {100, 3}, 1);
      for (size_t i = 0; i < 100; ++i)
        extrafield_setval_linear_double(from.get(), i, 2, static_cast<double>(i));
      REQUIRE(extrafield_copy(from.get(), to.get()) == 0);
      size_t wrong = 0;
      for (size_t i = 0; i < 100; ++i) wrong += extrafield_getval_linear_double(to.get(), i, 2) != i;
      CHECK(wrong == 0);
    }
  }
  CHECK(extrafield_copy(make(EF_U8, {10, 20}, 2).get(), make(EF_U16, {20, 10}, 2).get()) == 1);
}

TEST_CASE("differences") {
  const field_ptr grey = row<uint16_t>(EF_U16, {5, 3, 3}), bytes = row<int8_t>(EF_S8, {-128, 127});
  CHECK(extrafield_delta(grey.get(), 0) == 0);
  CHECK(values<uint16_t>(grey) == std::vector<uint16_t>{5, 65534, 0});
  CHECK(extrafield_delta(bytes.get(), 0) == 0);
  CHECK(values<int8_t>(bytes) == std::vector<int8_t>{-128, -1});

  with_workers([] {
    for (const int type : {EF_U8, EF_S16, EF_U64, EF_F64, EF_F96}) {
      CAPTURE(type);
      const field_ptr field = make(type, {641, 1000, 3}, 2);
      std::minstd_rand random(7);
      for (size_t plane = 0; plane < 3; ++plane) {
        for (size_t i = 0; i < field->plane_elements; ++i) {
          extrafield_setval_linear_double(field.get(), i, plane, random() % 128);
        }
      }
      const field_ptr original(extrafield_clone("original", field.get()));
      REQUIRE(extrafield_delta(field.get(), 0) == 0);
      if (type == EF_S16) {
        CHECK(field->plane<int16_t>(1)[0] ==
              original->plane<int16_t>(1)[0] - original->plane<int16_t>(0)[field->plane_elements - 1]);
      }
      REQUIRE(extrafield_delta(field.get(), 1) == 0);
      for (size_t plane = 0; plane < 3; ++plane) {
        CHECK(memcmp(field->planes[plane], original->planes[plane], field->plane_bytes) == 0);
      }
    }
  });
}

TEST_CASE("fields as text") {
  const struct {
    int type;
    std::string text, written;
    int result;
  } cases[] = {
      {EF_U8, "1 2\n255", "1\n2\n255\n", 0},
      {EF_S8, "-1 -128 127", "-1\n-128\n127\n", 0},
      {EF_U64, "18446744073709551615 0 1", "18446744073709551615\n0\n1\n", 0},
      {EF_F32, "0.5 -1.25 3", "0.5000\n-1.2500\n3.0000\n", 0},
      {EF_F96, "1e10 0 0.00005", "10000000000.0000\n0.0000\n5e-05\n", 0},
      {EF_F32, "0.00074 0.1 -0.3333", "0.00074\n0.1000\n-0.3333\n", 0},
      {EF_U16, "7 x 9", "7\n0\n0\n", 1},
      {EF_S32, "7", "7\n0\n0\n", 1},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    const field_ptr field = make(c.type, {3}, 1);
    const uint32_t version = field->version;
    std::FILE* file = tmpfile();
    fwrite(c.text.data(), 1, c.text.size(), file);
    rewind(file);
    CHECK(extrafield_load_ascii(file, field.get()) == c.result);
    CHECK(field->version != version);
    fclose(file);

    char* written = nullptr;
    size_t size = 0;
    file = open_memstream(&written, &size);
    CHECK(extrafield_save_ascii(file, field.get()) == 0);
    fclose(file);
    CHECK(std::string(written, size) == c.written);
    free(written);
  }
}
