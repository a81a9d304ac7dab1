#include "core/slice_stacks.h"

#include <doctest/doctest.h>

#include <cmath>

// The stacks of slices at those depths: what lies at each height, "-" for nothing, times side by side.
static std::string stacks_of(const std::vector<double>& depths) {
  std::vector<slice_place> slices(depths.size());
  for (size_t i = 0; i < depths.size(); ++i) slices[i].depth = depths[i];
  std::string text;
  for (const slice_stack& stack : arrange_slices(slices)) {
    std::vector<std::string> rows(stack.height);
    for (const auto& member : stack.members) rows[member.z] += static_cast<char>('a' + member.slice);
    text += text.empty() ? "" : " ";
    for (const std::string& row : rows) text += row.empty() ? "-" : row;
  }
  return text;
}

TEST_CASE("slices become stacks") {
  const struct {
    std::vector<double> depths;
    std::string stacks;
  } cases[] = {
      {{7}, "a"},
      {{4, 2, 0}, "cba"},
      {{0, 2, 6, 8}, "ab-cd"},    // one is missing
      {{0, 2, 4, 204}, "abc d"},  // a gap is no spacing
      {{200, 0, 202, 204}, "b acd"},
      {{0, 5, 10, 20, 30, 40}, "abc def"},  // two rows of their own
      {{0, 3.1, 5.9, 9, 12.2}, "abcde"},    // nearly even
      {{0, 2, 0, 2}, "acbd"},               // two times
      {{0, 2, 0}, "ab c"},                  // one only at the first place
      {{0, 100}, "ab"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.stacks);
    CHECK(stacks_of(c.depths) == c.stacks);
  }
}

TEST_CASE("rounded positions are even") {
  std::vector<slice_place> slices(300);
  for (int i = 0; i < 300; ++i) slices[i].depth = std::floor(62.5 * i) / 100;
  CHECK(arrange_slices(slices)[0].even);
  slices[299].depth += 0.1;
  CHECK(!arrange_slices(slices)[0].even);
}

TEST_CASE("only slices of one series and direction are stacked") {
  std::vector<slice_place> slices(5);
  for (int i = 0; i < 5; ++i) slices[i].depth = i;
  slices[1].series = "other";
  slices[3].orientation[0] = 1;
  slices[4].depth = slice_place::unknown;
  const auto stacks = arrange_slices(slices);
  REQUIRE(stacks.size() == 4);
  CHECK(stacks[0].members.size() == 2);
}
