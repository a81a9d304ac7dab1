#include "core/slice_stacks.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <map>
#include <numeric>
#include <set>
#include <span>
#include <tuple>
#include <utility>

// Slices of one direction are put together in three steps:
// - Those beside each other are of several stations.
// - Those above each other lie in rows: at even distances, and with gaps between the rows. Where they do not,
//   scans overlap, and a key tells which slice is of which.
// - Several at a place of a row are of several times, which a key tells, too.
// What has the same places is one volume then.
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

// Slices at the same place, in their order; the places from the lowest up.
std::vector<slices> places_of(slices members) {
  constexpr double same_place = 0.01;  // mm
  std::ranges::stable_sort(members, {}, [](const slice& s) { return std::tie(s.depth, s.order); });
  std::vector<slices> places;
  for (slice& next : members) {
    if (places.empty() || next.depth - places.back()[0].depth > same_place) places.emplace_back();
    places.back().push_back(std::move(next));
  }
  for (slices& place : places) std::ranges::stable_sort(place, {}, &slice::order);
  return places;
}

double length_of(std::span<const slices> places) { return places.back()[0].depth - places[0][0].depth; }

// Places that follow one another at about the same distance.
struct row {
  std::span<slices> places;
  std::vector<int> index;  // of each place, as slices may be missing
  bool even = true;

  [[nodiscard]] size_t missing() const { return index.back() + 1 - places.size(); }
  [[nodiscard]] double step() const { return index.back() > 0 ? length_of(places) / index.back() : 0; }
};

// The index of every place on a grid of so many steps; empty when one is farther off than that, in steps.
std::vector<int> grid_of(std::span<const slices> places, size_t steps, double farthest) {
  std::vector<int> index;
  for (const slices& place : places) {
    const double depth = place[0].depth - places[0][0].depth;
    const double at = depth > 0 ? depth / length_of(places) * static_cast<double>(steps) : 0;
    const int nearest = static_cast<int>(std::round(at));
    if (std::abs(at - nearest) > farthest || (!index.empty() && nearest == index.back())) return {};
    index.push_back(nearest);
  }
  return index;
}

// It is even when the places lie on a grid, from which a few slices may be missing.
row row_of(std::span<slices> places) {
  constexpr double farthest = 0.1;
  std::vector<int> index = grid_of(places, places.size() - 1, farthest);
  for (size_t steps = places.size(); index.empty() && 4 * steps <= 5 * places.size(); ++steps)
    index = grid_of(places, steps, farthest);
  if (!index.empty()) return {places, std::move(index)};
  index.resize(places.size());
  std::iota(index.begin(), index.end(), 0);
  return {places, std::move(index), false};
}

// Positions with one decimal may be off by 0.1 mm against each other, which is much of a short step.
bool are_rounded(std::span<const slices> places) {
  const double step = length_of(places) / static_cast<double>(places.size() - 1);
  return !grid_of(places, places.size() - 1, std::min(0.101 / step, 0.45)).empty();
}

// How many places follow one another at about the same distance.
size_t regular_start(std::span<const slices> places) {
  if (places.size() < 3) return places.size();
  const auto step_at = [&](size_t i) { return places[i + 1][0].depth - places[i][0].depth; };
  double usual = std::min(step_at(0), step_at(1));
  size_t count = 1;
  while (count < places.size() && std::abs(step_at(count - 1) - usual) <= 0.25 * usual) {
    ++count;
    usual = length_of(places.first(count)) / static_cast<double>(count - 1);
  }
  return count;
}

// The rows that lie one behind the other.
std::vector<row> rows_of(std::span<slices> places) {
  if (row all = row_of(places); all.even || are_rounded(places)) return {std::move(all)};
  std::vector<row> rows;
  while (!places.empty()) {
    const size_t count = regular_start(places);
    row next = row_of(places.first(count));
    places = places.subspan(count);
    if (!rows.empty()) {
      // A single slice may be missing between it and the row before.
      row& before = rows.back();
      const size_t end = before.places.size();
      row both = row_of({before.places.data(), end + count});
      if (both.even && both.index[end] == both.index[end - 1] + 2) {
        before = std::move(both);
        continue;
      }
    }
    rows.push_back(std::move(next));
  }
  return rows;
}

// Are the slices an even row, or several that are farther apart than the slices in them? Any two places are a
// row, and others may seem to lack some: only more than two for each of these say something.
bool are_rows(slices members) {
  std::vector<slices> places = places_of(std::move(members));
  const std::vector<row> rows = rows_of(places);
  if (!std::ranges::all_of(rows, &row::even)) return false;
  if (rows.size() == 1) return places.size() > 2;
  const auto meet = [](const row& a, const row& b) {
    return b.places[0][0].depth - a.places.back()[0].depth < 1.25 * std::max(a.step(), b.step());
  };
  size_t guesses = 0;
  for (const row& row : rows) guesses += 1 + row.missing();
  return places.size() > 2 * guesses && std::ranges::adjacent_find(rows, meet) == rows.end();
}

// Stations of a long scan may lie beside each other, also when one goes on behind the other. A slice belongs
// to the nearest one; best to one that it lies straight behind.
std::vector<slices> stations_of(slices members) {
  // Corners move on from slice to slice when a gantry is tilted, and a little when a patient moves.
  constexpr double moved = 5;  // mm
  std::ranges::stable_sort(members, {}, &slice::depth);
  std::vector<slices> stations;
  for (slice& next : members) {
    const auto aside = [&](const slices& known) {
      const slice& last = known.back();
      return std::hypot(last.corner[0] - next.corner[0], last.corner[1] - next.corner[1]);
    };
    const auto behind = [&](const slices& known) { return next.depth - known.back().depth; };
    const auto distance = [&](const slices& known) {
      return std::pair(aside(known) > moved, aside(known) + behind(known));
    };
    const auto nearest = std::ranges::min_element(stations, {}, distance);
    const bool goes_on = nearest != stations.end() && aside(*nearest) <= moved + behind(*nearest);
    (goes_on ? *nearest : stations.emplace_back()).push_back(std::move(next));
  }
  return stations;
}

// Scans that overlap make no rows together, but each alone does, and a key tells which is which.
std::vector<slices> scans_of(const slices& members) {
  if (are_rows(members)) return {members};
  for (size_t key = 0; key < slice_place().order.size(); ++key) {
    std::map<double, slices> parts;
    for (const slice& member : members) parts[member.order[key]].push_back(member);
    std::vector<slices> scans;
    for (auto& [number, part] : parts) scans.push_back(std::move(part));
    if (std::ranges::all_of(scans, are_rows)) return scans;
  }
  return {members};
}

// How many times there are; 0 when more slices than so many have the same as another one at their place, or
// when the limit is reached.
size_t count_times(std::span<const slices> places, size_t copies, size_t limit, const auto& time) {
  std::set<double> all;
  for (size_t i = 0; i < places.size(); ++i) {
    std::set<double> own;
    for (const slice& s : places[i]) own.insert(time(s, i));
    const size_t equal = places[i].size() - own.size();
    if (equal > copies) return 0;
    copies -= equal;
    all.merge(own);
    if (all.size() >= limit) return 0;
  }
  return all.size();
}

// By how much a key that counts slices grows from place to place, as a rule; else 0. It goes by the lowest
// number of each place, or by the highest, since slices may be missing.
double growth_of(const row& row, size_t key, bool by_highest) {
  const auto number_at = [&](size_t i) {
    const auto [lowest, highest] =
        std::ranges::minmax_element(row.places[i], {}, [&](const slice& s) { return s.order[key]; });
    return (by_highest ? highest : lowest)->order[key];
  };
  std::vector<double> steps;
  for (size_t i = 1; i < row.places.size(); ++i)
    steps.push_back((number_at(i) - number_at(i - 1)) / (row.index[i] - row.index[i - 1]));
  if (!std::ranges::all_of(steps, [](double step) { return std::isfinite(step); }) || steps.empty()) return 0;
  const auto middle = steps.begin() + static_cast<std::ptrdiff_t>((steps.size() - 1) / 2);
  std::ranges::nth_element(steps, middle, {}, [](double step) { return std::abs(step); });
  return *middle == std::round(*middle) ? *middle : 0;
}

// Slices are of one time when a key is equal; or when it counts all slices, and grows evenly from place to
// place: by 1 time by time, by the number of times place by place, or by more when others were counted, too.
// What makes the fewest times is right. False when no key tells.
bool find_times(const row& row, size_t copies = 0) {
  const size_t most = std::ranges::max(row.places, {}, &slices::size).size();
  size_t fewest = most + most / 2 + 1;  // with more, keys stand for single slices
  bool found = false;
  const auto consider = [&](size_t key, double growth) {
    const auto time = [&](const slice& s, size_t i) { return s.order[key] - growth * row.index[i]; };
    const size_t count = count_times(row.places, copies, fewest, time);
    if (count == 0) return;
    fewest = count;
    found = true;
    for (size_t i = 0; i < row.places.size(); ++i)
      for (slice& s : row.places[i]) s.time = time(s, i);
  };
  const auto times = static_cast<double>(most);
  for (const double growth : {0.0, 1.0, -1.0, times, -times})
    for (size_t key = 0; key < slice_place().order.size(); ++key) consider(key, growth);
  for (size_t key = 0; key < slice_place().order.size(); ++key)
    for (const bool by_highest : {false, true}) {
      // Numbers in which every other slice was taken first seem to grow by less. One slice may have a copy.
      const double growth = growth_of(row, key, by_highest);
      if (std::abs(growth) >= times - 1) consider(key, growth);
    }
  return found;
}

// A few slices may have been sent twice under different names: the second ones are of a time of their own.
bool find_times_of_copied(const row& row) {
  if (!find_times(row, row.places.size() / 4)) return false;
  for (slices& place : row.places) {
    std::set<double> own;
    for (slice& s : place)
      while (!own.insert(s.time).second)
        s.time = std::isfinite(s.time) ? std::nextafter(s.time, slice_place::unknown) : 0;
  }
  return true;
}

// At which places each time has slices.
std::map<double, std::vector<size_t>> places_of_times(std::span<const slices> places) {
  std::map<double, std::vector<size_t>> found;
  for (size_t i = 0; i < places.size(); ++i)
    for (const slice& s : places[i]) found[s.time].push_back(i);
  return found;
}

// Does each time go on where another one ends? Then they are parts of one scan, which may share that place.
bool are_parts(std::span<const slices> places) {
  std::multiset<std::pair<size_t, size_t>> ends;
  for (const auto& [time, at] : places_of_times(places)) ends.emplace(at.front(), at.back());
  size_t end = 0;
  for (const auto& [first, last] : ends) {
    if (first < end || first == last) return false;
    end = last;
  }
  return true;
}

// Without a key, slices are of one time that have the same turn at their places. Where more or fewer lie than
// usual, nobody knows which these are: such places are kept apart.
void count_turns(std::span<slices> places) {
  std::map<size_t, int> sizes;
  for (const slices& place : places) ++sizes[place.size()];
  const size_t usual =
      std::ranges::max_element(sizes, {}, [](const auto& size) { return size.second; })->first;
  double apart = 1e6;
  for (size_t i = 0; i < places.size(); ++i) {
    const size_t size = places[i].size();
    if (i > 0 && size != places[i - 1].size()) apart += 1e6;
    double time = usual == 1 || size == usual ? 0 : apart;
    for (slice& s : places[i]) s.time = time++;
  }
}

// Times with slices at the same places make a volume. The largest comes first.
std::vector<slices> volumes_of(std::span<const slices> places) {
  std::map<std::vector<size_t>, slices> found;
  std::map<double, slices*> volume_of_time;
  for (const auto& [time, at] : places_of_times(places)) volume_of_time[time] = &found[at];
  for (const slices& place : places)
    for (const slice& s : place) volume_of_time[s.time]->push_back(s);
  std::vector<slices> volumes;
  volumes.reserve(found.size());
  for (auto& [at, volume] : found) volumes.push_back(std::move(volume));
  std::ranges::stable_sort(volumes, std::greater(), &slices::size);
  return volumes;
}

// Of a row with the same times at each place. Their order is kept, unless that would mix them.
slice_stack stack_of(const row& row) {
  const auto in_order = [&](const slices& place) {
    return std::ranges::equal(place, row.places[0], {}, &slice::time, &slice::time);
  };
  if (!std::ranges::all_of(row.places, in_order))
    for (slices& place : row.places) std::ranges::stable_sort(place, {}, &slice::time);
  slice_stack stack;
  stack.height = row.index.back() + 1;
  stack.times = static_cast<int>(row.places[0].size());
  stack.missing = static_cast<int>(row.missing());
  stack.even = row.even;
  for (size_t i = 0; i < row.places.size(); ++i)
    for (int time = 0; time < stack.times; ++time)
      stack.members.push_back({row.places[i][time].number, row.index[i], time});
  return stack;
}

// Were slices taken in groups, such as those through the discs of a spine? Lost slices leave whole steps
// between the others, and hardly ever as many in each group.
bool are_groups(const std::vector<row>& rows) {
  const row& first = rows[0];
  const auto is_like_first = [&](const row& each) {
    return each.even && each.missing() == 0 && each.places.size() == first.places.size();
  };
  const auto is_off = [&](const row& each) {
    const double steps = (each.places[0][0].depth - first.places[0][0].depth) / first.step();
    return std::abs(steps - std::round(steps)) > 0.1;
  };
  return first.places.size() > 2 && std::ranges::all_of(rows, is_like_first) &&
         std::ranges::any_of(rows, is_off);
}

// The volumes of a scan, row by row. `timed` slices know their times.
std::vector<slice_stack> stacks_of(slices members, bool timed = false) {
  std::vector<slices> places = places_of(std::move(members));
  const std::vector<row> rows = rows_of(places);
  std::vector<slice_stack> stacks;
  for (const row& row : rows) {
    if (!timed && ((!find_times(row) && !find_times_of_copied(row)) || are_parts(row.places)))
      count_turns(row.places);
    const size_t first = stacks.size();
    size_t count = 0;
    const std::vector<slices> volumes = volumes_of(row.places);
    for (const slices& volume : volumes) {
      count += volume.size();
      if (volumes.size() == 1)
        stacks.push_back(stack_of(row));
      else
        std::ranges::move(stacks_of(volume, true), std::back_inserter(stacks));
    }
    stacks[first].parted = volumes.size() > 1 && count > row.places.size() + 1;  // a slice may have a copy
    stacks[first].cut |= &row != &rows.back();
  }
  const bool groups = are_groups(rows);
  const auto lacks_slices = [&](const slice_stack& stack) {
    return !stack.whole || stack.missing > 0 || stack.parted || (stack.cut && !groups);
  };
  if (std::ranges::any_of(stacks, lacks_slices))
    for (slice_stack& stack : stacks) stack.whole = false;
  return stacks;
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
      for (slices& station : stations_of(std::move(group)))
        for (slices& scan : scans_of(station))
          std::ranges::move(stacks_of(std::move(scan)), std::back_inserter(stacks));
      continue;
    }
    std::ranges::stable_sort(group, {}, &slice::order);
    slice_stack& stack = stacks.emplace_back();
    for (const slice& member : group) stack.members.push_back({member.number, stack.height++, 0});
  }
  return stacks;
}
