#include "processing/deformation.h"

#include <doctest/doctest.h>

#include <array>
#include <climits>
#include <string>
#include <vector>

namespace {

using position = std::array<int, 3>;

const deform_entry move = {deform_map_move, {}, {1, 2, 3}, {}, {}};
const deform_entry twice = {deform_map_scale, {10, 10, 10}, {2, 2, 2}, {}, {}};
const deform_entry quad = {deform_map_quad, {0, 0, 0}, {10, 0, 0}, {0, 0.1, 0}, {0, 0, 0.1}};
const deform_entry quadlin = {deform_map_quadlin, {0, 0, 0}, {10, 0, 0}, {0, 0.1, 0}, {0, 0, 0.1}};
const deform_entry none = {deform_map_quad, {}, {}, {}, {}};
const deform_entry far = {deform_map_move, {}, {1e300, 0, -1e300}, {}, {}};
const deform_entry third = {deform_map_scale, {}, {0.34, -0.34, 1}, {}, {}};

}  // namespace

TEST_CASE("positions go through the stack from its top") {
  const struct {
    std::string name;
    std::vector<deform_entry> stack;
    position from, to;
  } cases[] = {
      {"empty", {}, {4, 5, 6}, {4, 5, 6}},
      {"move", {move}, {4, 5, 6}, {5, 7, 9}},
      {"scale", {twice}, {11, 9, 10}, {12, 8, 10}},
      {"move, then scale", {twice, move}, {11, 9, 10}, {14, 12, 16}},
      {"scale, then move", {move, twice}, {11, 9, 10}, {13, 10, 13}},
      {"bump", {quad}, {5, 0, 0}, {0, 0, 0}},
      {"behind a bump", {quad}, {11, 0, 0}, {11, 0, 0}},
      {"beside a bump", {quad}, {5, 11, 0}, {5, 11, 0}},
      {"bump without an end", {quadlin}, {11, 0, 0}, {1, 0, 0}},
      {"no direction", {none}, {5, 5, 5}, {5, 5, 5}},
      {"cut toward zero", {third}, {8, 8, 1}, {2, -2, 1}},
      {"beyond all numbers", {far}, {1, 1, 1}, {INT_MAX, 1, INT_MIN}},
  };
  for (const auto& c : cases) {
    CAPTURE(c.name);
    for (const deform_entry& entry : c.stack) REQUIRE(deformstack_push(&entry) == 0);
    position at = c.from;
    deformstack_apply(at.data());
    CHECK(at == c.to);
    deformstack_clear();
  }
}

TEST_CASE("the stack has a bottom and a limit") {
  CHECK(deformstack_pop() == -1);
  CHECK(deformstack_settop(&move) == -1);
  for (int i = 0; i < 1024; ++i) REQUIRE(deformstack_push(&move) == 0);
  CHECK(deformstack_push(&move) == -1);
  CHECK(deformstack_count() == 1024);
  deformstack_clear();
  CHECK(deformstack_count() == 0);
}
