#include "files/series.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <set>
#include <span>
#include <string>

#include "files/numbered_name.h"

static const char* text_of(const voxelfield& volume, const char* name) {
  return metadata_text(volume.metadata, name);
}

// Some programs empty the identifiers of series, or leave those of a template in all that they write: the
// patient, the day and the size of the pictures tell them apart, too.
constexpr const char* series_keys[] = {"Dicom/(0010,0010)*", "Dicom/(0010,0020)*", "Dicom/(0010,0030)*",
                                       "Dicom/(0008,0020)*", "Dicom/(0020,000d)*", "Dicom/(0020,000e)*",
                                       "Image/PNMSize"};
// Temporal position, trigger time, acquisition, echo, diffusion weight, instance, time of the acquisition. Of
// a PET all these may be missing, but not the time of its frame.
constexpr const char* order_keys[] = {"Dicom/(0020,0100)*", "Dicom/(0018,1060)*", "Dicom/(0020,0012)*",
                                      "Dicom/(0018,0086)*", "Dicom/(0018,9087)*", "Dicom/(0020,0013)*",
                                      "Dicom/(0008,0032)*", "Dicom/(0054,1300)*"};

static std::string texts_of(const voxelfield& volume, std::span<const char* const> names) {
  std::string texts;
  for (const char* const name : names) (texts += text_of(volume, name)) += '\n';
  return texts;
}

void set_copies_apart(std::vector<voxelfield*>* placeholders, std::vector<voxelfield*>* copies) {
  std::set<std::string> instances;
  std::erase_if(*placeholders, [&](voxelfield* volume) {
    const std::string instance = text_of(*volume, "Dicom/(0008,0018)*");
    if (instance.empty()) return false;
    const std::string place = text_of(*volume, "Dicom/(0020,0032)*");
    const std::string slice = texts_of(*volume, series_keys) + texts_of(*volume, order_keys) + place;
    if (instances.insert(slice + '\n' + instance).second) return false;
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
  place.series = texts_of(placeholder, series_keys);
  place.depth = number("Image/PositioninIOPz");
  place.corner = {atof(text_of(placeholder, "Image/PositioninIOPx")),
                  atof(text_of(placeholder, "Image/PositioninIOPy"))};
  std::array<double, 8>& d = place.plane;
  sscanf(text_of(placeholder, "Dicom/(0020,0037)*"), "%lf\\%lf\\%lf\\%lf\\%lf\\%lf", &d[0], &d[1], &d[2],
         &d[3], &d[4], &d[5]);
  // X-rays tell the size of the scanned or of the detector's pixels.
  for (const char* const name : {"Dicom/(0018,2010)*", "Dicom/(0018,1164)*", "Dicom/(0028,0030)*"})
    sscanf(text_of(placeholder, name), "%lf\\%lf", &d[6], &d[7]);
  for (size_t i = 0; i < std::size(order_keys); ++i) place.order[i] = number(order_keys[i]);
  return place;
}

namespace {

struct numbered_picture {
  size_t index;  // in the list of all
  std::string path;
  double number = slice_place::unknown;
};
// Pictures whose names differ in their numbers only, by what else is in these.
using named_scans = std::map<std::string, std::vector<numbered_picture>>;

// What stands behind the numbers of all names, such as "_16bit.tif".
std::string common_ending(const std::vector<numbered_picture>& pictures) {
  std::string ending = pictures[0].path;
  for (const numbered_picture& other : pictures) {
    const auto differ = std::mismatch(ending.rbegin(), ending.rend(), other.path.rbegin(), other.path.rend());
    ending.erase(ending.begin(), differ.first.base());
  }
  if (ending.find('/') != std::string::npos) return {};
  return ending.substr(std::min(ending.find_first_not_of("0123456789"), ending.size()));
}

named_scans scans_of(const std::vector<voxelfield*>& placeholders, const std::vector<size_t>& members) {
  std::vector<numbered_picture> pictures;
  for (const size_t i : members) pictures.push_back({i, text_of(*placeholders[i], "Data/Path")});
  const size_t behind = common_ending(pictures).size();
  named_scans scans;
  for (numbered_picture& next : pictures) {
    std::string rest = next.path;
    split_numbered_name(next.path.substr(0, next.path.size() - behind), &rest, &next.number);
    scans[rest].push_back(next);
  }
  return scans;
}

// Is each a scan of its own? Then they have pictures of the same numbers, or of none. But where there are as
// many names as pictures of a name, the numbers count something else, such as colours; and a series may go on
// with the next letter.
bool are_apart(const named_scans& scans, size_t pictures) {
  if (pictures <= scans.size() * scans.size()) return false;
  std::set<std::string> paths;
  std::set<double> numbers;
  for (const auto& [name, scan] : scans) {
    for (const numbered_picture& next : scan) {
      paths.insert(next.path);
      if (std::isfinite(next.number)) numbers.insert(next.number);
    }
  }
  return numbers.size() < pictures && std::ranges::none_of(paths, [&](const std::string& path) {
           return paths.contains(next_lettered_name(path));
         });
}

void place_scan(const std::vector<numbered_picture>& scan, std::vector<slice_place>* places) {
  std::vector<slice_place> numbered;
  for (const numbered_picture& next : scan) {
    numbered.push_back((*places)[next.index]);
    numbered.back().depth = next.number;
  }
  const std::vector<slice_stack> stacks = arrange_slices(numbered);
  if (stacks.size() != 1 || stacks[0].times != 1 || !stacks[0].even) return;
  for (size_t i = 0; i < scan.size(); ++i) (*places)[scan[i].index] = numbered[i];
}

}  // namespace

void place_by_numbers(const std::vector<voxelfield*>& placeholders, std::vector<slice_place>* places) {
  const auto told = [&](size_t i) {
    const slice_place& place = (*places)[i];
    return std::isfinite(place.depth) ||
           std::ranges::any_of(place.order, [](double key) { return std::isfinite(key); });
  };
  std::map<std::string, std::vector<size_t>> series;
  for (size_t i = 0; i < places->size(); ++i) series[(*places)[i].series].push_back(i);
  for (const auto& [name, members] : series) {
    if (std::ranges::any_of(members, told)) continue;
    const named_scans scans = scans_of(placeholders, members);
    if (scans.size() > 1 && !are_apart(scans, members.size())) continue;
    for (const auto& [rest, scan] : scans) {
      for (const numbered_picture& next : scan) (*places)[next.index].series += ' ' + rest;
      place_scan(scan, places);
    }
  }
}
