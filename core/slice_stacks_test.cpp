#include "core/slice_stacks.h"

#include <doctest/doctest.h>

#include <cmath>
#include <map>
#include <set>

// What lies at each height of the stacks, "-" for nothing, times side by side.
static std::string text_of(const std::vector<slice_stack>& stacks) {
  std::string text;
  for (const slice_stack& stack : stacks) {
    std::vector<std::string> rows(stack.height);
    for (const auto& member : stack.members) rows[member.z] += static_cast<char>('a' + member.slice);
    text += text.empty() ? "" : " ";
    for (const std::string& row : rows) text += row.empty() ? "-" : row;
  }
  return text;
}

static std::string stacks_of(const std::vector<double>& depths) {
  std::vector<slice_place> slices(depths.size());
  for (size_t i = 0; i < depths.size(); ++i) slices[i].depth = depths[i];
  return text_of(arrange_slices(slices));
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

TEST_CASE("slices that were taken in groups are all there") {
  const struct {
    std::vector<double> depths;
    bool whole;
  } cases[] = {
      {{0, 3, 6, 35, 38, 41, 71, 74, 77}, true},
      {{0, 3, 6, 35, 38, 71, 74, 77}, false},  // a group lacks one
      {{0, 3, 6, 30, 33, 36}, false},          // seven slices may be missing between them
      {{0, 3, 6, 35, 38, 41, 44, 47}, false},
      {{0, 2, 4, 6, 8, 12, 14, 16, 18}, false},
      {{0, 2, 4, 6}, true},
  };
  for (const auto& c : cases) {
    CAPTURE(c.depths.size());
    std::vector<slice_place> slices(c.depths.size());
    for (size_t i = 0; i < slices.size(); ++i) slices[i].depth = c.depths[i];
    for (const slice_stack& stack : arrange_slices(slices)) CHECK(stack.whole == c.whole);
  }
}

TEST_CASE("rounded positions are even") {
  std::vector<slice_place> slices(300);
  for (int i = 0; i < 300; ++i) slices[i].depth = std::floor(62.5 * i) / 100;
  CHECK(arrange_slices(slices)[0].even);
  slices[299].depth += 0.1;
  CHECK(!arrange_slices(slices)[0].even);
  slices.pop_back();
  slices.erase(slices.begin() + 100);
  CHECK(arrange_slices(slices)[0].missing == 1);
}

TEST_CASE("positions with one decimal make a row") {
  std::vector<slice_place> slices(80);
  for (int i = 0; i < 80; ++i) {
    slices[i].depth = std::round(2.5 * (i % 40) - 73) / 10;
    slices[i].order[5] = i;
  }
  const auto stacks = arrange_slices(slices);
  REQUIRE(stacks.size() == 1);
  CHECK(stacks[0].height == 40);
  CHECK(stacks[0].times == 2);
}

TEST_CASE("slices of different times are never at the same one") {
  constexpr int places = 5, times = 8;
  const struct {
    std::string headers;
    void (*describe)(slice_place&, int place, int time);
  } cases[] = {
      {"times", [](slice_place& s, int, int time) { s.order[0] = time; }},
      {"counted time by time",
       [](slice_place& s, int place, int time) { s.order[5] = time * places + place; }},
      {"counted downwards", [](slice_place& s, int place, int time) { s.order[5] = time * places - place; }},
      {"counted place by place",
       [](slice_place& s, int place, int time) { s.order[5] = place * times + time; }},
      {"counted with pictures that are not here",
       [](slice_place& s, int place, int time) { s.order[5] = place * (times + 1) + time; }},
      {"counted as they were taken, every other one first",
       [](slice_place& s, int place, int time) { s.order[5] = time * places + 3 * place % places; }},
      {"triggered by a pulse",
       [](slice_place& s, int place, int time) {
         s.order[1] = 500 + (3 * place + 4 * time) % 9;
         s.order[2] = time;
       }},
      {"two beds",
       [](slice_place& s, int place, int time) {
         s.order[2] = 2 * time + (place < 3 ? 0 : 1);
         s.order[5] = time * places + place;
       }},
  };
  for (const auto& c : cases) {
    for (const std::set<int>& lost : {std::set<int>(), {0}, {13}, {29}, {7, 20}, {27, 28, 29}}) {
      CAPTURE(c.headers);
      CAPTURE(lost.size());
      std::vector<slice_place> slices;
      std::vector<int> time_of;
      for (int i = 0; i < places * times; ++i) {
        if (lost.contains(i)) continue;
        slices.emplace_back().depth = i % places;
        c.describe(slices.back(), i % places, i / places);
        time_of.push_back(i / places);
      }
      const auto stacks = arrange_slices(slices);
      CHECK((stacks.size() == 1) == lost.empty());
      CHECK(stacks[0].parted == !lost.empty());
      CHECK(stacks[0].times >= times - static_cast<int>(lost.size()));
      size_t count = 0;
      for (const slice_stack& stack : stacks) {
        std::map<int, int> found;
        for (const auto& member : stack.members)
          CHECK(found.emplace(member.time, time_of[member.slice]).first->second == time_of[member.slice]);
        count += stack.members.size();
      }
      CHECK(count == slices.size());
    }
  }
}

TEST_CASE("a slice that was sent twice leaves the others where they are") {
  constexpr int places = 8, times = 3;
  std::vector<slice_place> slices(places * times);
  for (int i = 0; i < places * times; ++i) {
    slices[i].depth = i % places;
    slices[i].order[1] = 500 + 7 * i % 11;  // triggered by a pulse
    slices[i].order[2] = i / places;
  }
  slices.push_back(slices[10]);
  const auto stacks = arrange_slices(slices);
  REQUIRE(stacks.size() == 2);
  CHECK(stacks[0].height == places);
  for (const auto& member : stacks[0].members) CHECK(member.time == slices[member.slice].order[2]);
}

TEST_CASE("times are known when each place lacks another one") {
  std::vector<slice_place> slices;
  for (int i = 0; i < 9; ++i) {
    if (i % 3 == i / 3) continue;
    slices.emplace_back().depth = i % 3;
    slices.back().order[0] = i / 3;
  }
  CHECK(text_of(arrange_slices(slices)) == "ef cd ab");
}

TEST_CASE("acquisitions at other places are stacks of their own") {
  std::vector<slice_place> slices(20);
  for (int i = 0; i < 20; ++i) {
    slices[i].depth = i < 8 ? 5 * i : 1.3 + 3 * (i - 8);
    slices[i].order[2] = i < 8 ? 1 : 2;
  }
  const auto stacks = arrange_slices(slices);
  REQUIRE(stacks.size() == 2);
  CHECK(stacks[0].height == 8);
  CHECK(stacks[1].height == 12);
}

TEST_CASE("stations behind each other are no rows of their first, second and third slices") {
  for (const double next : {19.2, 36.0}) {
    std::vector<slice_place> slices(15);
    for (int i = 0; i < 15; ++i) {
      slices[i].depth = next * (i / 5) + 3 * (i % 5);
      slices[i].order[1] = i % 5;
    }
    CHECK(text_of(arrange_slices(slices)) == "abcde fghij klmno");
    slices.erase(slices.begin() + 7);
    CHECK(text_of(arrange_slices(slices)) == "abcde fg-hi jklmn");
  }
}

TEST_CASE("acquisitions of several places are kept apart") {
  const struct {
    int first_end, second_start, end;
    std::string stacks;
    bool parted;
  } cases[] = {
      {4, 0, 6, "efghij abcd", true},  // the second is longer
      {4, 2, 7, "efghi abcd", true},   // they overlap
      {4, 3, 7, "abcdfgh e", false},   // one goes on where the other ends
      {4, 4, 7, "abcdefg", false},
  };
  for (const auto& c : cases) {
    CAPTURE(c.stacks);
    std::vector<slice_place> slices(c.first_end + c.end - c.second_start);
    for (int i = 0; i < static_cast<int>(slices.size()); ++i) {
      slices[i].depth = i < c.first_end ? i : c.second_start + i - c.first_end;
      slices[i].order[2] = i < c.first_end ? 1 : 2;
    }
    const auto stacks = arrange_slices(slices);
    CHECK(text_of(stacks) == c.stacks);
    CHECK(stacks[0].parted == c.parted);
  }
}

TEST_CASE("stations beside each other are no times") {
  const struct {
    double beside, deeper;
  } cases[] = {{350, 0}, {350, 0.2}, {350, 0.5}, {8, 4}};  // the last one lies behind the first, too
  for (const auto& second : cases) {
    std::vector<slice_place> slices(8);
    for (int i = 0; i < 8; ++i) {
      slices[i].depth = i % 4 + (i < 4 ? 0 : second.deeper);
      slices[i].corner = {2.5 * (i % 4), i < 4 ? 0 : second.beside};  // of a tilted gantry
    }
    CHECK(text_of(arrange_slices(slices)) == "abcd efgh");
  }
}

TEST_CASE("only slices of one series and direction are stacked") {
  std::vector<slice_place> slices(5);
  for (int i = 0; i < 5; ++i) slices[i].depth = i;
  slices[1].series = "other";
  slices[3].plane[0] = 1;
  slices[4].depth = slice_place::unknown;
  const auto stacks = arrange_slices(slices);
  REQUIRE(stacks.size() == 4);
  CHECK(stacks[0].members.size() == 2);
}
