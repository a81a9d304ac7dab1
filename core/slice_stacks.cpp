#include "core/slice_stacks.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <set>
#include <span>
#include <tuple>
#include <utility>

namespace {

struct slice : slice_place {
  int number;
  double time = 0;  // equal for all that belong together
};
using slices = std::vector<slice>;

bool same_stack(const slice& a, const slice& b) {
  constexpr double tolerance = 0.01;
  for (size_t i = 0; i < a.plane.size(); ++i)
    if (std::abs(a.plane[i] - b.plane[i]) > tolerance) return false;
  return a.series == b.series && std::isfinite(a.depth) == std::isfinite(b.depth);
}

constexpr double same_place = 0.01;  // mm

// Slices at the same place, in their order; the places from the lowest up.
std::vector<slices> places_of(slices members) {
  std::ranges::stable_sort(members, {}, [](const slice& s) { return std::tie(s.depth, s.order); });
  std::vector<slices> places;
  for (const slice& next : members) {
    if (places.empty() || next.depth - places.back()[0].depth > same_place) places.emplace_back();
    places.back().push_back(next);
  }
  for (slices& place : places) std::ranges::stable_sort(place, {}, &slice::order);
  return places;
}

double length_of(std::span<const slices> places) { return places.back()[0].depth - places[0][0].depth; }

double step_at(std::span<const slices> places, size_t i) {
  return places[i + 1][0].depth - places[i][0].depth;
}

// The index of every place in an even row from which single slices may be missing; empty for any other.
std::vector<int> even_row(std::span<const slices> places) {
  if (places.size() < 2) return {0};
  double smallest = slice_place::unknown, sum = 0, count = 0;
  for (size_t i = 0; i + 1 < places.size(); ++i) smallest = std::min(smallest, step_at(places, i));
  // Positions may be rounded, which adds up when steps are counted.
  for (size_t i = 0; i + 1 < places.size(); ++i)
    if (step_at(places, i) < 1.5 * smallest) sum += step_at(places, i), ++count;
  const double length = length_of(places), steps = std::round(length / sum * count);
  if (steps > 1.25 * static_cast<double>(places.size())) return {};
  std::vector<int> row;
  for (const slices& place : places) {
    const double index = (place[0].depth - places[0][0].depth) / length * steps;
    if (std::abs(index - std::round(index)) > 0.1) return {};
    row.push_back(static_cast<int>(std::round(index)));
  }
  return row;
}

// Stations of a long scan may lie beside each other, at nearly the same depths.
std::vector<slices> stations_of(const slices& members) {
  const auto beside = [](const slice& a, const slice& b) {
    constexpr double far = 5;  // mm; the corners move a little when a patient does
    return std::hypot(a.corner[0] - b.corner[0], a.corner[1] - b.corner[1]) > far;
  };
  const auto holds_several = [&](const slices& place) {
    return std::ranges::any_of(place, [&](const slice& s) { return beside(s, place[0]); });
  };
  const std::vector<slices> places = places_of(members);
  const bool same_depths = std::ranges::any_of(places, holds_several);
  if (!same_depths && !even_row(places).empty()) return {members};
  std::vector<slices> stations;
  for (const slices& place : places) {
    for (const slice& next : place) {
      // Those of a tilted gantry move on from slice to slice.
      const auto station =
          std::ranges::find_if(stations, [&](const slices& known) { return !beside(known.back(), next); });
      if (station == stations.end())
        stations.push_back({next});
      else
        station->push_back(next);
    }
  }
  // Depths that differ by little look like a single uneven row.
  const auto is_row = [](const slices& station) {
    return station.size() > 2 && !even_row(places_of(station)).empty();
  };
  if (!same_depths && !std::ranges::all_of(stations, is_row)) return {members};
  return stations;
}

// Do even rows lie one behind the other, with gaps between them that are so many times wider than a step?
bool are_stations(std::span<const slices> places, double wider) {
  size_t first = 0, longest = 0;
  for (size_t i = 0; i < places.size(); ++i) {
    const auto is_gap = [&](size_t at) { return step_at(places, at) > wider * step_at(places, first); };
    if (i + 1 < places.size() && (i == first || !is_gap(i))) continue;
    const std::span<const slices> row = places.subspan(first, i + 1 - first);
    if (row.size() < 2 || even_row(row).empty() || (first > 0 && !is_gap(first - 1))) return false;
    longest = std::max(longest, row.size());
    first = i + 1;
  }
  return longest > 2;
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

// Were slices taken in groups, such as those through the discs of a spine? Lost slices leave whole steps
// between the others, and hardly ever as many in each group.
bool are_groups(std::span<const slices> places) {
  const size_t count = places.size() < 6 ? 0 : regular_start(places);
  if (count < 3 || places.size() % count != 0) return false;
  const double step = length_of(places.first(count)) / static_cast<double>(count - 1);
  bool whole_steps = true;
  for (size_t first = 0; first < places.size(); first += count) {
    const std::vector<int> row = even_row(places.subspan(first, count));
    if (row.empty() || row.back() >= static_cast<int>(count)) return false;
    const double steps = first > 0 ? step_at(places, first - 1) / step : 3;
    if (steps < 2.5) return false;
    whole_steps &= std::abs(steps - std::round(steps)) < 0.1;
  }
  return !whole_steps;
}

// Acquisitions that overlap, but have places of their own, are no row together. They are kept apart when each
// is one. The first, second and third slices of stations may be rows, too.
std::vector<slices> rows_of(const slices& members) {
  const std::vector<slices> all = places_of(members);
  // A step with a missing slice is twice as wide.
  if (!even_row(all).empty() || are_stations(all, 1.5) || are_stations(all, 2.5)) return {members};
  for (size_t key = 0; key < slice_place().order.size(); ++key) {
    std::map<double, slices> parts;
    for (const slice& member : members) parts[member.order[key]].push_back(member);
    std::vector<slices> rows;
    double length = 0;
    for (const auto& [number, part] : parts) {
      const std::vector<slices> places = places_of(part);
      if (places.size() < 3 || even_row(places).empty()) break;
      length += length_of(places);
      rows.push_back(part);
    }
    if (rows.size() == parts.size() && length > length_of(all)) return rows;
  }
  return {members};
}

// How many times there are; 0 when slices of one place have the same, or when the limit is reached.
size_t count_times(std::span<const slices> places, size_t limit, const auto& time) {
  std::set<double> all;
  for (size_t i = 0; i < places.size(); ++i) {
    std::set<double> own;
    for (const slice& s : places[i]) own.insert(time(s, i));
    if (own.size() < places[i].size()) return 0;
    all.merge(own);
    if (all.size() >= limit) return 0;
  }
  return all.size();
}

// Slices are of one time when a key is equal; or when it counts all slices, and grows evenly from place to
// place. What makes the fewest times is right. False when no key tells.
bool find_times(std::span<slices> places, const std::vector<int>& row, size_t most) {
  size_t fewest = most + most / 2 + 1;  // with more, keys stand for single slices
  bool found = false;
  const auto consider = [&](const auto& time) {
    const size_t times = count_times(places, fewest, time);
    if (times == 0) return;
    fewest = times;
    found = true;
    for (size_t i = 0; i < places.size(); ++i)
      for (slice& s : places[i]) s.time = time(s, i);
  };
  constexpr size_t keys = std::tuple_size_v<decltype(slice_place::order)>;
  for (size_t key = 0; key < keys; ++key) consider([&](const slice& s, size_t) { return s.order[key]; });
  if (fewest <= most) return true;
  fewest = most + 1;
  // Time by time it grows by 1 from place to place; place by place, by the number of times.
  const auto times = static_cast<double>(most);
  for (size_t key = 0; key < keys; ++key)
    for (const double step : {1.0, -1.0, times, -times})
      consider([&](const slice& s, size_t i) { return s.order[key] - step * row[i]; });
  return found;
}

// Without a key, slices are of one time that have the same turn at their places. Where more or fewer lie than
// usual, nobody knows which these are: such places are kept apart.
void count_turns(std::span<slices> places) {
  std::map<size_t, int> sizes;
  for (const slices& place : places) ++sizes[place.size()];
  const size_t usual =
      std::ranges::max_element(sizes, {}, [](const auto& size) { return size.second; })->first;
  size_t before = usual;
  double apart = 0;
  for (slices& place : places) {
    if (place.size() != std::exchange(before, place.size())) apart += 1e6;
    const double first = usual == 1 || place.size() == usual ? 0 : apart;
    for (size_t turn = 0; turn < place.size(); ++turn) place[turn].time = first + static_cast<double>(turn);
  }
}

// Times with slices at the same places make a volume. The largest comes first.
std::vector<slices> volumes_of(std::span<const slices> places) {
  std::map<double, std::vector<size_t>> places_of_time;
  for (size_t i = 0; i < places.size(); ++i)
    for (const slice& s : places[i]) places_of_time[s.time].push_back(i);
  std::map<std::vector<size_t>, slices> found;
  for (const slices& place : places)
    for (const slice& s : place) found[places_of_time[s.time]].push_back(s);
  std::vector<slices> volumes;
  volumes.reserve(found.size());
  for (auto& [at, volume] : found) volumes.push_back(std::move(volume));
  std::ranges::stable_sort(volumes, std::greater(), &slices::size);
  return volumes;
}

// Does each scan go on where another one ends? They may share that place.
bool are_joined(std::vector<slices> scans) {
  std::ranges::sort(scans, {}, [](const slices& scan) { return scan.front().depth; });
  const auto overlap = [](const slices& a, const slices& b) {
    return b.front().depth < a.back().depth - same_place;
  };
  const auto is_single = [](const slices& scan) {
    return scan.size() > 1 && scan.front().time == scan.back().time;
  };
  return std::ranges::all_of(scans, is_single) && std::ranges::adjacent_find(scans, overlap) == scans.end();
}

// The volumes of places that do not have the same times.
std::vector<slices> part_times(std::span<slices> places, bool told) {
  if (told) {
    std::vector<slices> volumes = volumes_of(places);
    if (volumes.size() > 1 && !are_joined(volumes)) return volumes;
  }
  count_turns(places);
  return volumes_of(places);
}

// Does each place have the same times? Their order is kept, unless that would mix them.
bool match_times(std::span<slices> places) {
  const auto matches = [&](const slices& place) {
    return std::ranges::equal(place, places[0], {}, &slice::time, &slice::time);
  };
  if (std::ranges::all_of(places, matches)) return true;
  for (slices& place : places) std::ranges::stable_sort(place, {}, &slice::time);
  return std::ranges::all_of(places, matches);
}

slice_stack stack_of(std::span<const slices> places, const std::vector<int>& row) {
  slice_stack stack;
  stack.height = row.back() + 1;
  stack.times = static_cast<int>(places[0].size());
  stack.missing = stack.height - static_cast<int>(places.size());
  for (size_t i = 0; i < places.size(); ++i)
    for (int time = 0; time < stack.times; ++time)
      stack.members.push_back({places[i][time].number, row[i], time});
  return stack;
}

// Slices at the same place are several times. Those that lack slices make further stacks, whose gaps are told
// by the first. `timed` slices know their times.
void add_placed_stacks(slices members, std::vector<slice_stack>* stacks, bool timed = false,
                       bool further = false) {
  std::vector<slices> places = places_of(std::move(members));
  for (std::span<slices> rest = places; !rest.empty();) {
    std::span<slices> part = rest;
    std::vector<int> row = even_row(part);
    if (row.empty()) {
      part = rest.first(regular_start(rest));
      row = even_row(part);
    }
    const bool even = !row.empty();
    for (int i = 0; row.size() < part.size(); ++i) row.push_back(i);
    rest = rest.subspan(part.size());

    const size_t most = std::ranges::max(part, {}, &slices::size).size();
    const bool told = timed || (most > 1 && find_times(part, row, most));
    const size_t first = stacks->size();
    if (match_times(part)) {
      stacks->push_back(stack_of(part, row));
      stacks->back().even = even;
    } else {
      size_t count = 0;
      const std::vector<slices> volumes = part_times(part, told);
      for (const slices& volume : volumes) {
        count += volume.size();
        add_placed_stacks(volume, stacks, told, further || &volume != volumes.data());
      }
      (*stacks)[first].parted = count > part.size() + 1;  // a slice may have a copy
    }
    (*stacks)[first].cut |= !further && !rest.empty();
  }
}

void add_scan(slices members, std::vector<slice_stack>* stacks) {
  const bool groups = are_groups(places_of(members));
  const size_t first = stacks->size();
  add_placed_stacks(std::move(members), stacks);
  const std::span<slice_stack> scan = std::span(*stacks).subspan(first);
  const auto lacks_slices = [&](const slice_stack& stack) {
    return stack.missing > 0 || stack.parted || (stack.cut && !groups);
  };
  const bool whole = std::ranges::none_of(scan, lacks_slices);
  for (slice_stack& stack : scan) stack.whole = whole;
}

}  // namespace

std::vector<slice_stack> arrange_slices(const std::vector<slice_place>& all) {
  std::vector<slices> groups;
  for (const slice_place& place : all) {
    slice next = {place, static_cast<int>(&place - all.data())};
    for (double& key : next.order)
      if (std::isnan(key)) key = slice_place::unknown;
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
      for (const slices& station : stations_of(group))
        for (slices& row : rows_of(station)) add_scan(std::move(row), &stacks);
      continue;
    }
    std::ranges::stable_sort(group, {}, &slice::order);
    slice_stack& stack = stacks.emplace_back();
    for (const slice& member : group) stack.members.push_back({member.number, stack.height++, 0});
  }
  return stacks;
}
