#include "core/slice_stacks.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <tuple>

namespace {

struct slice : slice_place {
  int number;
};
using slices = std::vector<slice>;

bool same_stack(const slice& a, const slice& b) {
  constexpr double tolerance = 0.01;
  for (size_t i = 0; i < a.orientation.size(); ++i)
    if (std::abs(a.orientation[i] - b.orientation[i]) > tolerance) return false;
  return a.series == b.series && std::isfinite(a.depth) == std::isfinite(b.depth);
}

// Slices at the same place, in their order; the places from the lowest up.
std::vector<slices> places_of(slices members) {
  constexpr double same_place = 0.01;  // mm
  std::ranges::stable_sort(members, {}, [](const slice& s) { return std::tie(s.depth, s.order); });
  std::vector<slices> places;
  for (const slice& next : members) {
    if (places.empty() || next.depth - places.back()[0].depth > same_place) places.emplace_back();
    places.back().push_back(next);
  }
  for (slices& place : places) std::ranges::stable_sort(place, {}, &slice::order);
  return places;
}

double step_at(std::span<const slices> places, size_t i) {
  return places[i + 1][0].depth - places[i][0].depth;
}

// The index of every place in an even row from which single slices may be missing; empty for any other.
std::vector<int> even_row(std::span<const slices> places) {
  double step = slice_place::unknown;
  for (size_t i = 0; i + 1 < places.size(); ++i) step = std::min(step, step_at(places, i));
  const double length = places.back()[0].depth - places[0][0].depth, steps = std::round(length / step);
  if (steps > 1.25 * static_cast<double>(places.size())) return {};
  std::vector<int> row;
  for (const slices& place : places) {
    const double index = places.size() < 2 ? 0 : (place[0].depth - places[0][0].depth) / length * steps;
    if (std::abs(index - std::round(index)) > 0.1) return {};
    row.push_back(static_cast<int>(std::round(index)));
  }
  return row;
}

// Positions may be rounded, which adds up when steps are counted.
bool is_even(std::span<const slices> places) {
  const double first = places[0][0].depth;
  const double step = (places.back()[0].depth - first) / static_cast<double>(places.size() - 1);
  for (size_t i = 1; i < places.size(); ++i)
    if (std::abs(places[i][0].depth - first - step * static_cast<double>(i)) > 0.1 * step) return false;
  return true;
}

// How many places follow one another at about the same distance. There are at least three.
size_t regular_start(std::span<const slices> places) {
  constexpr double tolerance = 0.25;
  double sum = step_at(places, 0);
  if (sum > (1 + tolerance) * step_at(places, 1)) return 1;
  size_t count = 2;
  for (; count < places.size(); ++count) {
    const double step = step_at(places, count - 1), usual = sum / static_cast<double>(count - 1);
    if (std::abs(step - usual) > tolerance * usual) break;
    sum += step;
  }
  return count;
}

// As many times as every place has; what is left over makes further stacks.
void add_placed_stacks(slices members, std::vector<slice_stack>* stacks, bool copies = false) {
  slices left_over;
  const std::vector<slices> places = places_of(std::move(members));
  for (std::span<const slices> rest = places; !rest.empty();) {
    std::vector<int> row = even_row(rest);
    const size_t count = row.empty() ? regular_start(rest) : rest.size();
    const auto part = rest.first(count);
    slice_stack& stack = stacks->emplace_back();
    stack.even = !row.empty() || is_even(part);
    for (int i = 0; row.size() < count; ++i) row.push_back(i);
    const size_t times = std::ranges::min(part, {}, &slices::size).size();
    stack.height = row.back() + 1;
    stack.times = static_cast<int>(times);
    stack.missing = stack.height - static_cast<int>(count);
    stack.cut = !copies && count < rest.size();
    for (size_t i = 0; i < count; ++i) {
      for (size_t time = 0; time < times; ++time)
        stack.members.push_back({part[i][time].number, row[i], static_cast<int>(time)});
      left_over.insert(left_over.end(), part[i].begin() + static_cast<std::ptrdiff_t>(times), part[i].end());
    }
    rest = rest.subspan(count);
  }
  if (!left_over.empty()) add_placed_stacks(std::move(left_over), stacks, true);
}

}  // namespace

std::vector<slice_stack> arrange_slices(const std::vector<slice_place>& all) {
  std::vector<slices> groups;
  for (const slice_place& place : all) {
    const slice next = {place, static_cast<int>(&place - all.data())};
    const auto group =
        std::ranges::find_if(groups, [&](const slices& known) { return same_stack(known[0], next); });
    if (group == groups.end())
      groups.push_back({next});
    else
      group->push_back(next);
  }
  std::vector<slice_stack> stacks;
  for (slices& group : groups) {
    if (std::isfinite(group[0].depth)) {
      add_placed_stacks(std::move(group), &stacks);
      continue;
    }
    std::ranges::stable_sort(group, {}, &slice::order);
    slice_stack& stack = stacks.emplace_back();
    for (const slice& member : group) stack.members.push_back({member.number, stack.height++, 0});
  }
  return stacks;
}
