#include "volume/index_vector.h"

#include <doctest/doctest.h>

#include <initializer_list>
#include <string>

#include "volume/attachments.h"
#include "volume/sets.h"

TEST_CASE("positions are moved into bounds") {
  const auto all = ef_vector_all;
  const struct {
    std::string what;
    int (*limit)(ef_vector*, const ef_vector*, const ef_vector*);
    int32_t value, low, high, result;
    int changed;
  } cases[] = {
      {"clip", ef_vector_clip, 7, 2, 5, 4, 1},
      {"clip", ef_vector_clip, 1, 2, 5, 2, 1},
      {"clip", ef_vector_clip, 3, 2, 5, 3, 0},
      {"clip, empty", ef_vector_clip, 3, 5, 2, 5, 1},
      {"cyclic", ef_vector_clip_cyclic, 23, 0, 10, 3, 1},
      {"cyclic", ef_vector_clip_cyclic, -1, 0, 10, 9, 1},
      {"cyclic, empty", ef_vector_clip_cyclic, 7, 4, 4, 4, 0},
      {"limit", [](auto* v, auto*, auto* high) { return ef_vector_limit(v, high); }, 12, 0, 10, 10, 1},
      {"limit", [](auto* v, auto*, auto* high) { return ef_vector_limit(v, high); }, -3, 0, 10, 0, 1},
      {"limit1", [](auto* v, auto*, auto* high) { return ef_vector_limit1(v, high); }, 12, 0, 10, 9, 1},
      {"limit1", [](auto* v, auto*, auto* high) { return ef_vector_limit1(v, high); }, 5, 0, 0, 0, 1},
  };
  for (const auto& c : cases) {
    CAPTURE(c.what);
    CAPTURE(c.value);
    ef_vector v = all(c.value);
    const ef_vector low = all(c.low), high = all(c.high);
    CHECK(c.limit(&v, &low, &high) == c.changed);
    CHECK(v == all(c.result));
  }
}

TEST_CASE("sums and products of positions end where the numbers do") {
  ef_vector v = ef_vector_all(INT32_MAX), w = ef_vector_all(INT32_MIN);
  CHECK(*ef_vector_incall(&v) == ef_vector_all(INT32_MAX));
  CHECK(*ef_vector_addto(&v, &v) == ef_vector_all(INT32_MAX));
  CHECK(*ef_vector_max1(&w, &v) == ef_vector_all(INT32_MAX));
  CHECK(*ef_vector_scale(&v, -2) == ef_vector_all(INT32_MIN));
}

TEST_CASE("vectors compare with -1 as any") {
  const ef_vector any = {{-1, -1, -1, 3}}, same = {{7, 8, 9, 3}}, other = {{-1, -1, -1, 5}};
  CHECK(ef_vector_compatible(&any, &same) == 0);
  CHECK(ef_vector_compatible(&any, &other) == 2);
}

TEST_CASE("clip boxes that only touch leave nothing") {
  clip_box a = {{{0}}, ef_vector_all(10)};
  const clip_box b = {{{10}}, {{20, 5, 5, 5, 5, 5, 5, 5}}};
  CHECK(ef_clip_intersect(&a, &b) == 1);
  CHECK(a.min[0] == 0);
  CHECK(a.max == ef_vector{{0, 5, 5, 5, 5, 5, 5, 5}});
}

static int destroyed;

TEST_CASE("attachments are found by kind and destroyed once") {
  const auto kind = [] {};
  extradata* list = nullptr;
  for (int i = 0; i < 2; ++i) {
    extradata* const record = extradata_create(kind);
    record->destructor = [](extradata*) { ++destroyed; };
    extradata_attach(&list, record);
  }
  extradata* const older = list->next;
  CHECK(extradata_destroy_byid(&list, kind) == 0);
  CHECK(extradata_find_byid(&list, kind) == older);
  CHECK(extradata_detach(&list, older) == 0);
  CHECK(extradata_detach(&list, older) == 1);
  extradata_attach(&list, older);
  extradata_destroy_all(&list);
  CHECK(destroyed == 2);
  CHECK(extradata_destroy_byid(&list, kind) == 1);
}

TEST_CASE("class sets and the map between two of them") {
  sets_init();
  CHECK(sets_number(~0u) == 0);
  for (const int c : {3, 4, 5}) sets[c] |= 1;
  for (const int c : {10, 20}) sets[c] |= 2;
  sets_makemap(1, 2);
  int others = 0;
  for (const int c : setmap) others += c;
  CHECK(setmap[3] == 10);
  CHECK(setmap[4] == 20);
  CHECK(setmap[5] == 20);
  CHECK(others == 50);

  CHECK(sets_are_disjoint(1, 2) == 1);
  sets_or(1, 2, 4);
  CHECK(sets_number(4) == 5);
  CHECK(sets_are_disjoint(1, 4) == 0);
  sets_ornot(1, 4, 4);  // the target among the operands
  CHECK(sets_number(4) == 254);
  sets_andnot(4, 1, 8);
  CHECK(sets_number(8) == 251);
  sets_xor(4, 8, 16);
  sets_and(16, 1, 32);
  CHECK(sets_number(16) == 3);
  CHECK(sets_number(32) == 3);
  sets_invert(32);
  CHECK(sets_number(32) == 253);
  sets_copy(2, 32);
  CHECK(sets_number(32) == 2);
  sets_all(64);
  CHECK(sets_number(64) == 256);
  sets_init();
}
