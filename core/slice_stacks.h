// Slices whose headers are known, files of a series or frames of one file: which belong together, and where
// in their volume does each lie?
#pragma once

#include <array>
#include <limits>
#include <string>
#include <vector>

struct slice_place {
  static constexpr double unknown = std::numeric_limits<double>::infinity();

  std::string series;                 // with all else that must be equal
  std::array<double, 8> plane = {};   // directions of its rows and columns, sizes of its pixels
  std::array<double, 2> corner = {};  // in the plane, in mm
  double depth = unknown;             // along the normal, in mm
  // What tells several pictures of the same place apart, the most telling first.
  std::array<double, 8> order = {unknown, unknown, unknown, unknown, unknown, unknown, unknown, unknown};
};

struct slice_stack {
  struct member {
    int slice;  // its number in the list
    int z, time;
  };
  std::vector<member> members;
  int height = 0, times = 1;
  int missing = 0;      // single slices in an even row: their places stay empty
  bool parted = false;  // some times have other places, or lack slices: they are further stacks
  bool even = true;     // else the distances differ
  bool cut = false;     // the slices go on behind a gap, as another stack
  bool whole = true;    // else this stack, or another one of its scan, lacks slices
};

// Slices of the same series and orientation make a stack, in the direction of their normal. Several at the
// same place are several times.
std::vector<slice_stack> arrange_slices(const std::vector<slice_place>& slices);

// With these keys a converter says how many slices a volume lacks, and that they are not evenly spaced.
constexpr const char* missing_slices_key = "Data/MissingSlices";
constexpr const char* uneven_slices_key = "Data/UnevenSlices";
