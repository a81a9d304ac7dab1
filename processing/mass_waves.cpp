#include "processing/mass_waves.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/big_memory.h"
#include "core/waitbar.h"
#include "processing/mask_growth.h"
#include "processing/surface_normals.h"
#include "processing/wave_kernels.h"

namespace mass_waves {
static weighted_cube cube_of(const nearby_mass& near, const voxel_mask& mask) {
  const auto within = [&](int size) { return std::min(near.radius(), size - 1); };
  weighted_cube cube = {{within(mask.width), within(mask.height), within(mask.depth)}, {}};
  for (int z = 0; z <= cube.reach.z; ++z) {
    for (int y = 0; y <= cube.reach.y; ++y) {
      for (int x = 0; x <= cube.reach.x; ++x) cube.weights.push_back(near.weight(x, y, z));
    }
  }
  return cube;
}

// Rounding errors stay far below this, if the sum of all squares is a measure for them.
static double largest_error(const weighted_cube& cube, int64_t voxels) {
  double squares = 0;
  size_t i = 0;
  for (int z = 0; z <= cube.reach.z; ++z) {
    for (int y = 0; y <= cube.reach.y; ++y) {
      for (int x = 0; x <= cube.reach.x; ++x, ++i) {
        squares += cube.weights[i] * cube.weights[i] * (x * x + y * y + z * z);
      }
    }
  }
  return 0x1p-50 * std::sqrt(squares * static_cast<double>(voxels));
}

// Where all or nothing around a voxel is mass, the sum is nothing.
class even_places {
 public:
  even_places(const char* title, const nearby_mass& near, const voxel_mask& mask)
      : reach_(near.radius()), some_(mask, 2), gaps_(mask.width, mask.height, mask.depth) {
    parallel_slabs(mask.depth, [&](int64_t first, int64_t last, int) {
      for (int z = static_cast<int>(first); z < last; ++z) {
        for (int y = 0; y < mask.height; ++y) {
          for (size_t i = 0; i < mask.words; ++i) {
            gaps_.row(y, z)[i] = ~mask.row(y, z)[i] & row_word(static_cast<int>(i), 0, mask.width - 1);
          }
        }
      }
    });
    for (voxel_mask* const grown : {&some_, &gaps_}) {
      for (int axis = 0; axis < 3 && reach_ > 0; ++axis) {
        grow_mask(title, grown, nullptr, axis, reach_, GROW_UP | GROW_DOWN);
      }
    }
  }

  bool has(int x, int y, int z) const {
    if (!some_.has(x, y, z)) return true;
    const auto inside = [this](int at, int size) { return at >= reach_ && at + reach_ < size; };
    return !gaps_.has(x, y, z) && inside(x, some_.width) && inside(y, some_.height) && inside(z, some_.depth);
  }

 private:
  const int reach_;
  voxel_mask some_, gaps_;
};

// Waves leave rounding errors, of which the largest may be `doubt`: what should be equal, or nothing, becomes
// so, and where a sum might be nothing but an error it is computed anew.
static void settle(const char* title, const nearby_mass& near, const voxel_mask& from, const voxel_mask& mask,
                   double doubt, const int64_t* first_of_row, vector3* sums) {
  constexpr double unit = nearby_mass::unit;
  const even_places even(title, near, mask);
  parallel_bands(mask.depth, 1, [&](int64_t begin, int64_t end, int) {
    for (int z = static_cast<int>(begin); z < end && !abort_wanted(); ++z) {
      for (int y = 0; y < mask.height; ++y) {
        vector3* sum = sums + first_of_row[static_cast<size_t>(z) * mask.height + y];
        std::vector<int> weak;
        std::vector<vector3*> sums_of_weak;
        from.each_in_row(y, z, [&](int x) {
          const double size = ::length(*sum);
          if (doubt < unit / 2 || size > 0x1p20 * doubt) {
            const double step = doubt < unit / 2 ? unit : std::exp2(std::ilogb(size) - 32);
            const auto rounded = [&](double value) {
              return near.heaviest() * step * std::nearbyint(value / step) + 0.0;  // never -0
            };
            *sum = {rounded(sum->x), rounded(sum->y), rounded(sum->z)};
          } else if (even.has(x, y, z)) {
            *sum = {};
          } else {
            weak.push_back(x);
            sums_of_weak.push_back(sum);
          }
          ++sum;
        });
        if (weak.empty()) continue;
        const std::vector<vector3> exact = near.directions_from(weak, y, z, mask);
        for (size_t i = 0; i < weak.size(); ++i) *sums_of_weak[i] = exact[i];
      }
    }
  });
}

}  // namespace mass_waves

void sum_by_waves(const char* title, const nearby_mass& near, const voxel_mask& from, const voxel_mask& mask,
                  const int64_t* first_of_row, vector3* sums) {
  using namespace mass_waves;
  const int width = mask.width, height = mask.height, depth = mask.depth;
  const weighted_cube cube = cube_of(near, mask);
  const fourier_lines rows(height + cube.reach.y), slices(depth + cube.reach.z);
  const int length = width + cube.reach.x;
  const circle along_x(length), along_y(rows.length()), along_z(slices.length());
  wave_plan plan = {cube, along_x, along_y, along_z,        rows, slices, std::vector<int>(rows.length()),
                    {},   {},      {},      (depth + 7) / 8};
  for (int i = 0; i < rows.length(); ++i) plan.row_of[rows.frequency(i)] = i;
  for (int i = 0; i < slices.length(); ++i) plan.wave_of.push_back(slices.frequency(i));
  for (int wave = 0; wave <= slices.length() / 2; ++wave) {
    for (int z = 0; z <= cube.reach.z; ++z) {
      const size_t part = along_z.part(wave, z);
      plan.cosines.push_back((z ? 2 : 1) * along_z.cosines[part]);
      plan.sines.push_back(2 * along_z.sines[part]);
    }
  }

  const size_t plane = static_cast<size_t>(plan.blocks) * rows.length();
  const scratch<eight_points> planes(plane * 3 * at_once);
  const size_t groups = mask.words * 8;  // of eight voxels in a row
  const scratch<double> until((mask.words * 64 + 1) * 2 * at_once);
  const scratch<eight_points> turns(groups * at_once);
  const int waves = length / 2 + 1;
  const double share = 1.0 / length / rows.length() / slices.length();
  const waitbar progress(title, waves);
  const auto each_block = [&](const auto& body) {  // of eight slices
    parallel_bands(int64_t{plan.blocks} * height, 8, [&](int64_t begin, int64_t end, int) {
      for (int64_t i = begin; i < end; ++i) body(static_cast<int>(i / height), static_cast<int>(i % height));
    });
  };
  for (int first = 0; first < waves && !operation_aborted(); first += at_once) {
    const int count = std::min(at_once, waves - first);
    for (int k = 0; k < at_once; ++k) {
      double real = 0, imaginary = 0;
      const double weight = k >= count ? 0 : first + k == 0 || 2 * (first + k) == length ? share : 2 * share;
      for (int x = 0; x <= static_cast<int>(mask.words) * 64; ++x) {
        until[static_cast<size_t>(x) * 2 * at_once + k] = real;
        until[(static_cast<size_t>(x) * 2 + 1) * at_once + k] = imaginary;
        const size_t part = along_x.part(first + k, x);
        real += along_x.cosines[part];
        imaginary -= along_x.sines[part];
        if (x == static_cast<int>(mask.words) * 64) break;
        turns[k * groups + x / 8].imaginary[x % 8] = weight * along_x.sines[part];
        turns[k * groups + x / 8].real[x % 8] = weight * along_x.cosines[part];
      }
    }
    each_block([&](int block, int y) {
      for (int i = 0; i < 8; ++i) {
        double parts[2 * at_once] = {};
        const int z = 8 * block + i;
        if (z < depth) {
          cut_row(mask.row(y, z), mask.words, until.data(), parts);
        }
        for (size_t k = 0; k < static_cast<size_t>(count); ++k) {
          eight_points& point = planes[3 * k * plane + static_cast<size_t>(block) * rows.length() + y];
          point.real[i] = parts[k];
          point.imaginary[i] = parts[at_once + k];
        }
      }
    });
    parallel_bands(count, 1, [&](int64_t begin, int64_t end, int worker) {
      for (int64_t k = begin; k < end && !abort_wanted(); ++k) {
        eight_points* const mine = planes.data() + 3 * k * plane;
        for (int block = 0; block < plan.blocks; ++block) {
          std::fill_n(mine + static_cast<size_t>(block) * rows.length() + height, rows.length() - height,
                      eight_points{});
        }
        gather_mass(plan, first + static_cast<int>(k), {mine, mine + plane, mine + 2 * plane});
        waitbarUpdate(worker, 1, 0);
      }
    });
    each_block([&](int block, int y) {
      for (int z = 8 * block; z < std::min(8 * block + 8, depth); ++z) {
        if (from.ends_of_row(y, z).first < 0) continue;
        double parts[6 * at_once] = {};
        for (int k = 0; k < count; ++k) {
          for (int i = 0; i < 3; ++i) {
            const eight_points& point =
                planes[(3 * k + i) * plane + static_cast<size_t>(block) * rows.length() + y];
            parts[6 * k + 2 * i] = point.real[z % 8];
            parts[6 * k + 2 * i + 1] = point.imaginary[z % 8];
          }
        }
        add_waves(parts, turns.data(), from.row(y, z), from.words,
                  sums + first_of_row[static_cast<size_t>(z) * height + y]);
      }
    });
  }
  if (operation_aborted()) return;
  settle(title, near, from, mask, largest_error(cube, mask.count()), first_of_row, sums);
}
