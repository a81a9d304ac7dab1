#include "files/series.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <set>
#include <string>

#include "files/numbered_name.h"

static const char* text_of(const voxelfield& volume, const char* name) {
  return metadata_text(volume.metadata, name);
}

void set_copies_apart(std::vector<voxelfield*>* placeholders, std::vector<voxelfield*>* copies) {
  std::set<std::string> instances;
  std::erase_if(*placeholders, [&](voxelfield* volume) {
    const std::string instance = text_of(*volume, "Dicom/(0008,0018)*");
    if (instance.empty() || instances.insert(instance).second) return false;
    copies->push_back(volume);
    return true;
  });
}

slice_place place_of(const voxelfield& placeholder) {
  const auto number = [&](const char* name) {
    const char* const text = text_of(placeholder, name);
    return *text ? atof(text) : slice_place::unknown;
  };
  slice_place place;
  place.series =
      std::string(text_of(placeholder, "Dicom/(0020,000e)*")) + ' ' + text_of(placeholder, "Image/PNMSize");
  place.depth = number("Image/PositioninIOPz");
  place.corner = {atof(text_of(placeholder, "Image/PositioninIOPx")),
                  atof(text_of(placeholder, "Image/PositioninIOPy"))};
  std::array<double, 8>& d = place.plane;
  sscanf(text_of(placeholder, "Dicom/(0020,0037)*"), "%lf\\%lf\\%lf\\%lf\\%lf\\%lf", &d[0], &d[1], &d[2],
         &d[3], &d[4], &d[5]);
  sscanf(text_of(placeholder, "Dicom/(0028,0030)*"), "%lf\\%lf", &d[6], &d[7]);
  // Temporal position, trigger time, acquisition, echo, diffusion weight, instance, time of the acquisition.
  const char* const keys[] = {"Dicom/(0020,0100)*", "Dicom/(0018,1060)*", "Dicom/(0020,0012)*",
                              "Dicom/(0018,0086)*", "Dicom/(0018,9087)*", "Dicom/(0020,0013)*",
                              "Dicom/(0008,0032)*"};
  for (size_t i = 0; i < std::size(keys); ++i) place.order[i] = number(keys[i]);
  return place;
}

void place_by_numbers(const std::vector<voxelfield*>& placeholders, std::vector<slice_place>* places) {
  std::map<std::string, std::vector<size_t>> series;
  for (size_t i = 0; i < places->size(); ++i) series[(*places)[i].series].push_back(i);
  for (const auto& [name, members] : series) {
    std::vector<slice_place> numbered;
    std::string first, rest;
    for (const size_t i : members) {
      slice_place place = (*places)[i];
      const bool told = std::isfinite(place.depth) ||
                        std::ranges::any_of(place.order, [](double key) { return std::isfinite(key); });
      if (told || !split_numbered_name(text_of(*placeholders[i], "Data/Path"), &rest, &place.depth)) break;
      if (numbered.empty()) first = rest;
      if (rest != first) break;
      numbered.push_back(place);
    }
    if (numbered.size() < members.size()) continue;
    const std::vector<slice_stack> stacks = arrange_slices(numbered);
    if (stacks.size() != 1 || stacks[0].times != 1 || !stacks[0].even) continue;
    for (size_t i = 0; i < members.size(); ++i) (*places)[members[i]] = numbered[i];
  }
}
