#include "processing/wave_kernels.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "core/big_memory.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/wave_kernels.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace mass_waves::HWY_NAMESPACE {

static void cut_row_here(const uint64_t* bits, size_t words, const double* until, double* waves) {
  eight_numbers ends[4] = {}, starts[4] = {};  // of runs
  const auto* const table = reinterpret_cast<const eight_numbers*>(until);
  const auto add = [](const eight_numbers* at, eight_numbers(&sums)[4]) HWY_ATTR {
#pragma GCC unroll 4
    for (int k = 0; k < 4; ++k) sums[k] += at[k];
  };
  uint64_t before = 0;
  for (size_t i = 0; i <= words; ++i) {
    const uint64_t word = i < words ? bits[i] : 0, moved = word << 1 | before;
    uint64_t starting = word & ~moved, ending = moved & ~word;
    for (; starting && ending; starting &= starting - 1, ending &= ending - 1) {
      add(table + 4 * (64 * i + std::countr_zero(starting)), starts);
      add(table + 4 * (64 * i + std::countr_zero(ending)), ends);
    }
    if (starting) add(table + 4 * (64 * i + std::countr_zero(starting)), starts);
    if (ending) add(table + 4 * (64 * i + std::countr_zero(ending)), ends);
    before = word >> 63;
  }
  for (int k = 0; k < 4; ++k) ends[k] -= starts[k];
  std::memcpy(waves, ends, sizeof ends);
}

// Adds to the sums of some places what the waves make of groups of eight voxels.
template <int Groups>
static HWY_INLINE void add_groups(const double* parts, const eight_points* turns, size_t step,
                                  const size_t* groups, const uint8_t* places, vector3** sums) {
  eight_numbers x[Groups] = {}, y[Groups] = {}, z[Groups] = {};
  for (int k = 0; k < at_once; ++k, parts += 6, turns += step) {
#pragma GCC unroll 4
    for (int i = 0; i < Groups; ++i) {
      const eight_numbers cosine = turns[groups[i]].real, sine = turns[groups[i]].imaginary;
      x[i] -= parts[0] * sine;
      x[i] -= parts[1] * cosine;
      y[i] -= parts[2] * sine;
      y[i] -= parts[3] * cosine;
      z[i] -= parts[4] * sine;
      z[i] -= parts[5] * cosine;
    }
  }
#pragma GCC unroll 4
  for (int i = 0; i < Groups; ++i) {
    double added[3][8];
    std::memcpy(added[0], &x[i], sizeof x[i]);
    std::memcpy(added[1], &y[i], sizeof y[i]);
    std::memcpy(added[2], &z[i], sizeof z[i]);
    for (uint32_t left = places[groups[i]]; left; left &= left - 1, ++*sums) {
      const int at = std::countr_zero(left);
      (*sums)->x += added[0][at];
      (*sums)->y += added[1][at];
      (*sums)->z += added[2][at];
    }
  }
}

static void add_waves_here(const double* parts, const eight_points* turns, const uint64_t* places,
                           size_t words, vector3* sums) {
  const auto* const bytes = reinterpret_cast<const uint8_t*>(places);
  const size_t all = 8 * words;
  constexpr int together = 4;
  size_t groups[together], count = 0;
  for (size_t group = 0; group < all; ++group) {
    if (!bytes[group]) continue;
    groups[count++] = group;
    if (count < together) continue;
    add_groups<together>(parts, turns, all, groups, bytes, &sums);
    count = 0;
  }
  for (size_t i = 0; i < count; ++i) add_groups<1>(parts, turns, all, groups + i, bytes, &sums);
}

// What is left of the cube after its rows were taken together.
struct cube_face {
  std::vector<double> along, across;  // by z and y
};

static void take_rows_together(const weighted_cube& cube, const double* cosines, const double* sines,
                               cube_face* face) {
  const int count = cube.reach.x + 1;
  for (int z = 0; z <= cube.reach.z; ++z) {
    for (int y = 0; y <= cube.reach.y; ++y) {
      const double* const weights = cube.row(y, z);
      eight_numbers along = {}, across = {};
      int x = 0;
      for (; x + 8 <= count; x += 8) {
        eight_numbers w, c, s;
        std::memcpy(&w, weights + x, sizeof w);
        std::memcpy(&c, cosines + x, sizeof c);
        std::memcpy(&s, sines + x, sizeof s);
        across += w * c;
        along += w * s;
      }
      double sum_along = 0, sum_across = 0;
      for (; x < count; ++x) {
        sum_across += weights[x] * cosines[x];
        sum_along += weights[x] * sines[x];
      }
      for (int i = 0; i < 8; ++i) {
        sum_along += along[i];
        sum_across += across[i];
      }
      const size_t at = static_cast<size_t>(z) * (cube.reach.y + 1) + y;
      face->along[at] = sum_along;
      face->across[at] = sum_across;
    }
  }
}

struct three {
  eight_numbers x, y, z;
};

// The face's part in eight waves along y, for each slice.
static void take_columns_together(const weighted_cube& cube, const cube_face& face, const eight_points* turns,
                                  three* slices) {
  for (int z = 0; z <= cube.reach.z; ++z) {
    const double* const along = &face.along[static_cast<size_t>(z) * (cube.reach.y + 1)];
    const double* const across = &face.across[static_cast<size_t>(z) * (cube.reach.y + 1)];
    three sum = {};
    for (int y = 0; y <= cube.reach.y; ++y) {
      sum.x += along[y] * turns[y].real;
      sum.y += across[y] * turns[y].imaginary;
      sum.z += across[y] * turns[y].real;
    }
    sum.z *= static_cast<double>(z);
    slices[z] = sum;
  }
}

// The same in each wave along z, up to half of them.
static void take_slices_together(int reach, const three* slices, const double* cosines, const double* sines,
                                 int waves, three* products) {
  for (int wave = 0; wave < waves; ++wave, cosines += reach + 1, sines += reach + 1) {
    three sum = {};
    for (int z = 0; z <= reach; ++z) {
      sum.x += cosines[z] * slices[z].x;
      sum.y += cosines[z] * slices[z].y;
      sum.z += sines[z] * slices[z].z;
    }
    products[wave] = sum;
  }
}

static void multiply(const eight_points* line, int length, const int* waves, const three* products,
                     double y_sign, eight_points* const (&results)[3]) {
  const int half = length / 2;
  for (int i = 0; i < length; ++i) {
    const int wave = waves[i];
    const three& by = products[wave > half ? length - wave : wave];
    const eight_numbers y = y_sign * by.y, z = wave > half ? -by.z : by.z;
    results[0][i] = {line[i].real * by.x, line[i].imaginary * by.x};
    results[1][i] = {line[i].real * y, line[i].imaginary * y};
    results[2][i] = {line[i].real * z, line[i].imaginary * z};
  }
}

// Takes eight waves along y out of a plane, or puts them back. Those without a row are left out.
static void take_lines(const eight_points* plane, const wave_plan& plan, const int (&rows)[8],
                       eight_points* line) {
  for (int k = 0; k < 8; ++k) {
    if (rows[k] < 0) continue;
    for (int block = 0; block < plan.blocks; ++block) {
      const eight_points& from = plane[static_cast<size_t>(block) * plan.rows.length() + rows[k]];
      for (int i = 0; i < 8; ++i) {
        line[block * 8 + i].real[k] = from.real[i];
        line[block * 8 + i].imaginary[k] = from.imaginary[i];
      }
    }
  }
}

static void put_lines(const eight_points* line, const wave_plan& plan, const int (&rows)[8],
                      eight_points* plane) {
  for (int k = 0; k < 8; ++k) {
    if (rows[k] < 0) continue;
    for (int block = 0; block < plan.blocks; ++block) {
      eight_points& to = plane[static_cast<size_t>(block) * plan.rows.length() + rows[k]];
      for (int i = 0; i < 8; ++i) {
        to.real[i] = line[block * 8 + i].real[k];
        to.imaginary[i] = line[block * 8 + i].imaginary[k];
      }
    }
  }
}

static void gather_mass_here(const wave_plan& plan, int wave, eight_points* const (&planes)[3]) {
  const int rows = plan.rows.length(), half = plan.slices.length() / 2 + 1;
  const ptrdiff_t slices = plan.slices.length();
  const sizes& reach = plan.cube.reach;
  std::vector<double> cosines, sines;
  for (int x = 0; x <= reach.x; ++x) {
    const size_t part = plan.along_x.part(wave, x);
    cosines.push_back((x ? 2 : 1) * plan.along_x.cosines[part]);
    sines.push_back(2 * x * plan.along_x.sines[part]);
  }
  const size_t face_size = static_cast<size_t>(reach.y + 1) * (reach.z + 1);
  cube_face face = {std::vector<double>(face_size), std::vector<double>(face_size)};
  take_rows_together(plan.cube, cosines.data(), sines.data(), &face);

  for (int block = 0; block < plan.blocks; ++block) {
    plan.rows.into_waves(planes[0] + static_cast<size_t>(block) * rows);
  }
  const scratch<eight_points> lines(4 * slices);
  eight_points* const line = lines.data();
  eight_points* const results[3] = {line + slices, line + 2 * slices, line + 3 * slices};
  const scratch<three> columns(reach.z + 1), products(half);
  const scratch<eight_points> turns(reach.y + 1);
  for (int first = 0; first <= rows / 2; first += 8) {
    for (int y = 0; y <= reach.y; ++y) {
      for (int k = 0; k < 8; ++k) {
        const size_t part = plan.along_y.part(first + k, y);
        turns[y].real[k] = (y ? 2 : 1) * plan.along_y.cosines[part];
        turns[y].imaginary[k] = 2 * y * plan.along_y.sines[part];
      }
    }
    take_columns_together(plan.cube, face, turns.data(), columns.data());
    take_slices_together(reach.z, columns.data(), plan.cosines.data(), plan.sines.data(), half,
                         products.data());
    for (const int way : {1, -1}) {  // waves that run up and down share all but a sign
      int chosen[8];
      for (int k = 0; k < 8; ++k) {
        const int up = first + k;
        const bool is_own = way > 0 ? up <= rows / 2 : up > 0 && 2 * up < rows;
        chosen[k] = is_own ? plan.row_of[way > 0 ? up : rows - up] : -1;
      }
      std::fill_n(line, slices, eight_points{});
      take_lines(planes[0], plan, chosen, line);
      plan.slices.into_waves(line);
      multiply(line, plan.slices.length(), plan.wave_of.data(), products.data(), way, results);
      for (int i = 0; i < 3; ++i) {
        plan.slices.out_of_waves(results[i]);
        put_lines(results[i], plan, chosen, planes[i]);
      }
    }
  }
  for (eight_points* const plane : planes) {
    for (int block = 0; block < plan.blocks; ++block) {
      plan.rows.out_of_waves(plane + static_cast<size_t>(block) * rows);
    }
  }
}

}  // namespace mass_waves::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace mass_waves {
HWY_EXPORT(cut_row_here);
HWY_EXPORT(gather_mass_here);
HWY_EXPORT(add_waves_here);

void cut_row(const uint64_t* bits, size_t words, const double* until, double* waves) {
  HWY_DYNAMIC_DISPATCH(cut_row_here)(bits, words, until, waves);
}

void gather_mass(const wave_plan& plan, int wave, eight_points* const (&planes)[3]) {
  HWY_DYNAMIC_DISPATCH(gather_mass_here)(plan, wave, planes);
}

void add_waves(const double* parts, const eight_points* turns, const uint64_t* places, size_t words,
               vector3* sums) {
  HWY_DYNAMIC_DISPATCH(add_waves_here)(parts, turns, places, words, sums);
}
}  // namespace mass_waves
#endif
