// The inner loops of processing/mass_waves.h.
#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <numbers>
#include <vector>

#include "core/vectors.h"
#include "processing/fourier_lines.h"

namespace mass_waves {

constexpr int at_once = 16;  // waves along x

struct sizes {
  int x, y, z;
};

// Sines and cosines of whole parts of a turn.
struct circle {
  std::vector<double> cosines, sines;
  explicit circle(int parts) {
    for (int i = 0; i < parts; ++i) {
      cosines.push_back(std::cos(2 * std::numbers::pi * i / parts));
      sines.push_back(std::sin(2 * std::numbers::pi * i / parts));
    }
  }
  size_t part(int64_t wave, int64_t place) const {
    return static_cast<size_t>((wave * place) % static_cast<int64_t>(cosines.size()));
  }
};

// What counts for how much: weights by z, y and x, in a cube that no two voxels of the volume leave.
struct weighted_cube {
  sizes reach;
  std::vector<double> weights;
  const double* row(int y, int z) const {
    return &weights[(static_cast<size_t>(z) * (reach.y + 1) + y) * (reach.x + 1)];
  }
};

// What is the same for all waves along x.
struct wave_plan {
  const weighted_cube& cube;
  const circle &along_x, &along_y, &along_z;
  const fourier_lines &rows, &slices;  // along y, and along z
  std::vector<int> row_of, wave_of;    // of each wave along y, and at each place along z
  std::vector<double> cosines, sines;  // of the cube's slices, for each wave along z
  int blocks;                          // of eight slices
};

// The mask's part in some waves, for a row: real numbers, then imaginary ones. `until` has the same for what
// lies before each place, if all of it is mass.
void cut_row(const uint64_t* bits, size_t words, const double* until, double* waves);

// Makes the sums' part in a wave along x of the mask's, which stands in the first plane: by blocks of eight
// slices, which lie side by side, and rows.
void gather_mass(const wave_plan& plan, int wave, eight_points* const (&planes)[3]);

// Adds to the sums of some places in a row what the waves make of them. `parts` has a real and an imaginary
// number for each wave and direction; `turns` the cosines and sines for each wave and all voxels of a row.
void add_waves(const double* parts, const eight_points* turns, const uint64_t* places, size_t words,
               vector3* sums);

}  // namespace mass_waves
