#include "files/series.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <set>
#include <string>
#include <tuple>

#include "core/log.h"

namespace {

const char* text_of(const voxelfield& volume, const char* name) {
  return metadata_text(volume.metadata, name);
}

constexpr double unknown = std::numeric_limits<double>::infinity();
double number_of(const voxelfield& volume, const char* name) {
  const char* const text = text_of(volume, name);
  return *text ? atof(text) : unknown;
}

struct slice {
  voxelfield* volume;
  std::string series;  // with the size
  std::array<double, 6> orientation;
  double depth;  // along the normal
  // What tells several pictures of the same place apart, the most telling first.
  std::array<double, 7> order;
};

slice describe(voxelfield* volume, int number_in_list) {
  slice result = {
      volume,
      std::string(text_of(*volume, "Dicom/(0020,000e)*")) + ' ' + text_of(*volume, "Image/PNMSize"),
      {},
      number_of(*volume, "Image/PositioninIOPz"),
      {}};
  std::array<double, 6>& d = result.orientation;
  sscanf(text_of(*volume, "Dicom/(0020,0037)*"), "%lf\\%lf\\%lf\\%lf\\%lf\\%lf", &d[0], &d[1], &d[2], &d[3],
         &d[4], &d[5]);
  // Temporal position, trigger time, acquisition, echo, diffusion weight, instance.
  const char* const keys[] = {"Dicom/(0020,0100)*", "Dicom/(0018,1060)*", "Dicom/(0020,0012)*",
                              "Dicom/(0018,0086)*", "Dicom/(0018,9087)*", "Dicom/(0020,0013)*"};
  for (size_t i = 0; i < std::size(keys); ++i) result.order[i] = number_of(*volume, keys[i]);
  result.order.back() = number_in_list;
  return result;
}

bool same_stack(const slice& a, const slice& b) {
  constexpr double tolerance = 0.01;
  for (size_t i = 0; i < a.orientation.size(); ++i)
    if (std::abs(a.orientation[i] - b.orientation[i]) > tolerance) return false;
  return a.series == b.series && std::isfinite(a.depth) == std::isfinite(b.depth);
}

using slices = std::vector<slice>;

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

// The index of every place. Where single slices are missing from an even row, their indices are left out.
std::vector<int> place_numbers(const std::vector<slices>& places) {
  const auto count = static_cast<int>(places.size());
  std::vector<int> numbers(places.size());
  for (int i = 0; i < count; ++i) numbers[i] = i;
  const auto depth = [&](int i) { return places[i][0].depth; };
  double step = unknown;
  for (int i = 1; i < count; ++i) step = std::min(step, depth(i) - depth(i - 1));
  if (count < 3) return numbers;

  const double length = depth(count - 1) - depth(0), steps = std::round(length / step);
  const bool mostly_there = steps < 2.0 * count;
  std::vector<int> even;
  for (int i = 0; i < count && mostly_there; ++i) {
    const double number = (depth(i) - depth(0)) / length * steps;
    if (std::abs(number - std::round(number)) > 0.1) break;
    even.push_back(static_cast<int>(std::round(number)));
  }
  const char* const series = text_of(*places[0][0].volume, "Dicom/(0008,103e)*");
  if (even.size() != places.size()) {
    debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_WARNING, "The slices of series %s are not evenly spaced.\n",
                 series);
    return numbers;
  }
  if (even.back() >= count) {
    debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_WARNING, "%d slices of series %s are missing.\n",
                 even.back() + 1 - count, series);
  }
  return even;
}

// As many times as every place has; what is left over makes further stacks.
void add_placed_stacks(slices members, std::vector<slice_stack>* stacks) {
  while (!members.empty()) {
    const std::vector<slices> places = places_of(std::move(members));
    const std::vector<int> numbers = place_numbers(places);
    const size_t times = std::ranges::min(places, {}, &slices::size).size();
    members.clear();
    slice_stack& stack = stacks->emplace_back();
    for (size_t i = 0; i < places.size(); ++i) {
      for (size_t time = 0; time < times; ++time)
        stack.members.push_back({places[i][time].volume, numbers[i], static_cast<int>(time)});
      members.insert(members.end(), places[i].begin() + static_cast<std::ptrdiff_t>(times), places[i].end());
    }
  }
}

}  // namespace

std::vector<slice_stack> arrange_slices(const std::vector<voxelfield*>& placeholders,
                                        std::vector<voxelfield*>* copies) {
  std::vector<slices> groups;
  std::set<std::string> instances;
  int number = 0;
  for (voxelfield* const volume : placeholders) {
    const std::string instance = text_of(*volume, "Dicom/(0008,0018)*");
    if (!instance.empty() && !instances.insert(instance).second) {
      copies->push_back(volume);
      continue;
    }
    const slice next = describe(volume, number++);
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
    for (const slice& member : group)
      stack.members.push_back({member.volume, static_cast<int>(stack.members.size()), 0});
  }
  return stacks;
}
