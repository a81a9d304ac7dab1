// Each change of shape on fields whose elements tell where they come from.
#include "volume/extrafield.h"
#include "volume/field_testing.h"

static field_ptr marked(int type, ef_vector size, int dimensions, int plane_dimensions) {
  field_ptr field(extrafield_alloc_dim("test", type, dimensions, plane_dimensions, size.v));
  REQUIRE(field);
  mark_positions(*field);
  return field;
}

static ef_vector plus(ef_vector a, const ef_vector& b) { return *ef_vector_addto(&a, &b); }
static const auto unmoved = [](const ef_vector& position) { return position; };

TEST_CASE("a field grows and every element keeps its position") {
  const struct {
    ef_vector before, after;
    int dimensions, plane_dimensions;
  } cases[] = {
      {{{2, 2, 1, 1, 1, 1, 1, 1}}, {{3, 3, 1, 1, 1, 1, 1, 1}}, 3, 3},
      {{{300, 200, 45, 1, 1, 1, 1, 1}}, {{301, 200, 46, 1, 1, 1, 1, 1}}, 3, 3},  // more than one window
      {{{64, 50, 40, 3, 2, 1, 1, 1}}, {{64, 50, 40, 4, 3, 1, 1, 1}}, 5, 3},      // planes only
      {{{60, 50, 40, 3, 2, 1, 1, 1}}, {{64, 51, 40, 4, 3, 1, 1, 1}}, 5, 3},
      {{{200, 150, 20, 2, 1, 1, 1, 1}}, {{201, 150, 20, 3, 1, 1, 1, 1}}, 4, 3},  // large planes
      {{{30, 5, 4, 9, 1, 1, 1, 1}}, {{33, 6, 5, 10, 1, 1, 1, 1}}, 4, 1},
  };
  with_workers([&] {
    for (const auto& c : cases) {
      const field_ptr field = marked(EF_U32, c.before, c.dimensions, c.plane_dimensions);
      REQUIRE(extrafield_realloc(field.get(), &c.after) == 0);
      CHECK(field->size == c.after);
      REQUIRE(extrafield_copyup(field.get(), &c.before) == 0);
      CHECK(misplaced(*field, c.before, unmoved) == 0);
    }
  });
}

TEST_CASE("a field is cut to a part") {
  const struct {
    ef_vector size, offset, part;
    int dimensions, plane_dimensions;
  } cases[] = {
      {{{4, 4, 1, 1, 1, 1, 1, 1}}, {{1, 1, 0}}, {{2, 2, 1, 1, 1, 1, 1, 1}}, 3, 3},
      {{{300, 200, 45, 1, 1, 1, 1, 1}}, {{0, 1, 3}}, {{299, 199, 40, 1, 1, 1, 1, 1}}, 3, 3},
      {{{200, 150, 20, 3, 1, 1, 1, 1}}, {{5, 0, 0, 1}}, {{190, 150, 20, 2, 1, 1, 1, 1}}, 4, 3},
      {{{60, 50, 40, 4, 3, 1, 1, 1}}, {{5, 6, 7, 1, 2}}, {{50, 40, 30, 2, 1, 1, 1, 1}}, 5, 3},
      {{{60, 50, 40, 4, 3, 1, 1, 1}}, {{0, 0, 0, 2, 1}}, {{60, 50, 40, 1, 2, 1, 1, 1}}, 5, 3},
  };
  with_workers([&] {
    for (const auto& c : cases) {
      const field_ptr field = marked(EF_U32, c.size, c.dimensions, c.plane_dimensions);
      REQUIRE(extrafield_cut_to_subspace(field.get(), &c.offset, &c.part) == 0);
      CHECK(field->size == c.part);
      CHECK(misplaced(*field, c.part, [&](const ef_vector& p) { return plus(p, c.offset); }) == 0);
    }
  });
}

TEST_CASE("a field is placed in another, and taken out again") {
  const ef_vector small = {{50, 40, 30, 2, 1, 1, 1, 1}}, large = {{64, 60, 40, 4, 1, 1, 1, 1}};
  const ef_vector offset = {{14, 3, 10, 1}};
  with_workers([&] {
    const field_ptr part = marked(EF_U16, small, 4, 3), whole = marked(EF_U16, large, 4, 3);
    REQUIRE(extrafield_copy_into(whole.get(), part.get(), &offset) == 0);
    const auto origin = [&](const ef_vector& p) {
      ef_vector inner = p;
      for (int i = 0; i < 4; ++i) {
        inner[i] -= offset[i];
        if (inner[i] < 0 || inner[i] >= small[i]) return p;
      }
      return inner;
    };
    CHECK(misplaced(*whole, large, origin) == 0);
    extrafield_setbytes(part.get(), 0);
    REQUIRE(extrafield_copyclip_into(part.get(), whole.get(), &offset) == 0);
    CHECK(misplaced(*part, small, unmoved) == 0);
  });
}

TEST_CASE("what does not fit changes nothing") {
  const ef_vector size = {{4, 3, 2, 2, 1, 1, 1, 1}};
  const field_ptr field = marked(EF_U16, size, 4, 3), part(extrafield_clone("part", field.get()));
  const ef_vector huge = {{INT32_MAX, INT32_MAX, INT32_MAX, 2, 1, 1, 1, 1}},
                  none = {{4, 3, 0, 2, 1, 1, 1, 1}};
  const ef_vector too_large = {{1 << 20, 1 << 16, 1 << 6, 2, 1, 1, 1, 1}};
  const ef_vector wider = {{5, 3, 2, 2, 1, 1, 1, 1}};
  for (const ef_vector& offset : {ef_vector{{-1}}, ef_vector{{1}}, ef_vector{{0, 0, 0, 1}}}) {
    CHECK(extrafield_copy_into(field.get(), part.get(), &offset) == -1);
    CHECK(extrafield_copyclip_into(part.get(), field.get(), &offset) == -1);
    CHECK(extrafield_cut_to_subspace(field.get(), &offset, &size) == -1);
  }
  for (const ef_vector& sizes : {huge, none, too_large}) CHECK(extrafield_realloc(field.get(), &sizes) == -1);
  CHECK(extrafield_cut_to_subspace(field.get(), &ef_vector_null, &none) == -1);
  CHECK(extrafield_copyup(field.get(), &wider) == -1);
  CHECK(extrafield_redim(field.get(), 3) == 1);
  CHECK(extrafield_redim(field.get(), 9) == 1);
  CHECK(extrafield_swap_full(field.get(), 0, 4) == 1);
  CHECK(extrafield_swap_simple(field.get(), 2, 3) == 1);
  CHECK(extrafield_unmoasic(field.get(), 3, 1) == -1);
  CHECK(field->size == size);
  CHECK(misplaced(*field, size, unmoved) == 0);
}

TEST_CASE("dimensions come and go") {
  const field_ptr field = marked(EF_U8, {{4, 3, 2, 1, 1, 1, 1, 1}}, 4, 3);
  CHECK(extrafield_redim(field.get(), 3) == 0);
  CHECK(extrafield_redim(field.get(), 6) == 0);
  CHECK(field->dimensions == 6);
  CHECK(field->plane_dimensions == 3);
  CHECK(misplaced(*field, field->size, unmoved) == 0);
}

TEST_CASE("any two dimensions change places") {
  const auto swap_in = [](int type, const ef_vector& size, int a, int b) {
    CAPTURE(type);
    CAPTURE(a);
    CAPTURE(b);
    const field_ptr field = marked(type, size, 6, 3);
    const uint32_t version = field->version;
    ef_vector swapped = size;
    std::swap(swapped[a], swapped[b]);
    REQUIRE(extrafield_swap_full(field.get(), a, b) == 0);
    CHECK(field->size == swapped);
    CHECK(field->clip.max == swapped);
    CHECK(field->version == version);
    CHECK(misplaced(*field, swapped, [&](ef_vector p) {
            std::swap(p[a], p[b]);
            return p;
          }) == 0);
  };
  with_workers([&] {
    for (const int type : {EF_U8, EF_U16, EF_U32, EF_F64, EF_F96}) {
      for (int a = 0; a < 6; ++a) {
        for (int b = 0; b < 6; ++b) {
          if (type == EF_U32 ? b < a : a != 0 || b != 2) continue;
          swap_in(type, {{37, 20, 35, 3, 2, 1, 1, 1}}, a, b);
        }
      }
      swap_in(type, {{1, 1, 1, 5, 3, 2, 1, 1}}, 3, 4);  // planes as small as an element
    }
  });
  const field_ptr row = marked(EF_U8, {{5, 1, 1, 1, 1, 1, 1, 1}}, 3, 3);
  CHECK(extrafield_swap_simple(row.get(), 0, 2) == 0);
  CHECK(row->size == ef_vector{{1, 1, 5, 1, 1, 1, 1, 1}});
}

TEST_CASE("a mosaic becomes a stack") {
  const ef_vector size = {{128, 120, 20, 3, 1, 1, 1, 1}};
  const int across = 4, down = 3;
  with_workers([&] {
    const field_ptr field = marked(EF_U32, size, 4, 3);
    REQUIRE(extrafield_unmoasic(field.get(), across, down) == 0);
    const ef_vector stack = {{32, 40, 240, 3, 1, 1, 1, 1}};
    CHECK(field->size == stack);
    REQUIRE(extrafield_realloc(field.get(), &stack) == 0);
    CHECK(misplaced(*field, stack, [&](ef_vector p) {
            const int tile = p[2] % (across * down);
            return ef_vector{
                {p[0] + tile % across * 32, p[1] + tile / across * 40, p[2] / (across * down), p[3]}};
          }) == 0);
  });
}
