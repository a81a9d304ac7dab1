// A row is cut into runs where a step is too large, or where the mask ends. Where a step to one of the four
// neighbouring rows before it is small enough, the runs on both sides are joined.
#include "processing/grey_areas.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "processing/run_links.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/grey_areas.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace grey_areas::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

// Bit i: do a[i] and b[i] differ by at most the tolerance? For whole words of bits.
static void compare(const uint16_t* a, const uint16_t* b, size_t words, uint16_t tolerance, uint64_t* near) {
  const hn::CappedTag<uint16_t, 32> tag;
  const size_t lanes = hn::Lanes(tag);
  const auto limit = hn::Set(tag, tolerance);
  for (size_t i = 0; i < words; ++i) {
    near[i] = 0;
    for (size_t j = 0; j < 64; j += lanes) {
      const auto left = hn::LoadU(tag, a + 64 * i + j), right = hn::LoadU(tag, b + 64 * i + j);
      const auto difference = hn::Sub(hn::Max(left, right), hn::Min(left, right));
      const auto small = hn::Eq(hn::Max(difference, limit), limit);
      uint8_t bytes[8] = {};
      hn::StoreMaskBits(tag, small, bytes);
      uint64_t bits;
      std::memcpy(&bits, bytes, sizeof bits);
      near[i] |= bits << j;
    }
  }
}

}  // namespace grey_areas::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace grey_areas {
HWY_EXPORT(compare);

namespace {

constexpr size_t margin = 4;  // voxels around a copied row that comparisons may touch

class grey_rows {
 public:
  grey_rows(const voxel_mask& members, const voxels<const uint16_t>& grey, int tolerance)
      : members_(members),
        grey_(grey),
        tolerance_(static_cast<uint16_t>(std::min(tolerance, 65535))),
        words_(members.words * members.height * members.depth) {
    links.join(members.depth, *this);
  }

  void mark(const voxel_position& seed, voxel_mask* found) {
    links.choose(run_at(line(seed.y, seed.z), seed.x));
    parallel_slabs(members_.depth, [&](int64_t first, int64_t last, int) {
      for (int z = static_cast<int>(first); z < last; ++z) {
        for (int y = 0; y < members_.height; ++y) mark_row(y, z, found->row(y, z));
      }
    });
  }

  // What run_links asks of its layers.
  int64_t find_runs(int z) const {
    const size_t words = members_.words;
    std::vector<uint16_t> row(64 * words + 2 * margin);
    std::vector<uint64_t> near(words);
    int64_t count = 0;
    for (int y = 0; y < members_.height; ++y) {
      copy_row(y, z, &row);
      HWY_DYNAMIC_DISPATCH(compare)(&row[margin], &row[margin - 1], words, tolerance_, near.data());
      uint64_t previous = 0;
      for (size_t i = 0; i < words; ++i) {
        const uint64_t any = members_.row(y, z)[i];
        const uint64_t starts = any & ~((any << 1 | previous >> 63) & near[i]);
        line(y, z)[i] = {any, starts, 0};
        count += std::popcount(starts);
        previous = any;
      }
    }
    return count;
  }

  void number_runs(int z, int64_t before) {
    for (int y = 0; y < members_.height; ++y) {
      for (size_t i = 0; i < members_.words; ++i) {
        run_word& word = line(y, z)[i];
        word.before = before;
        for (int left = std::popcount(word.starts); left > 0; --left) links.begin(before++, 1);
      }
    }
  }

  int64_t join_within(int z) {
    return join_rows(z, [&](int y, const auto& join) {
      if (y > 0) join(y - 1, z);
    });
  }
  int64_t join_before(int z) {
    return join_rows(z, [&](int y, const auto& join) {
      for (int near_y = std::max(y - 1, 0); near_y <= std::min(y + 1, members_.height - 1); ++near_y) {
        join(near_y, z - 1);
      }
    });
  }

  run_links links;

 private:
  run_word* line(int y, int z) const {
    return words_.data() + (static_cast<size_t>(z) * members_.height + y) * members_.words;
  }
  void copy_row(int y, int z, std::vector<uint16_t>* copy) const {
    const auto row = grey_.row(y, z);
    std::copy(row.begin(), row.end(), copy->begin() + margin);
  }

  // Lets neighbours(y, join) name the rows to join each row of a slice with.
  template <class Neighbours>
  int64_t join_rows(int z, const Neighbours& neighbours) {
    std::vector<uint16_t> here(64 * members_.words + 2 * margin), there(here);
    std::vector<uint64_t> near(members_.words);
    int64_t joined = 0;
    for (int y = 0; y < members_.height; ++y) {
      copy_row(y, z, &here);
      neighbours(y, [&](int near_y, int near_z) {
        copy_row(near_y, near_z, &there);
        for (const int step : {0, -1, 1}) {
          HWY_DYNAMIC_DISPATCH(compare)
          (&here[margin], &there[margin + step], members_.words, tolerance_, near.data());
          joined += join(line(y, z), line(near_y, near_z), step, near);
        }
      });
    }
    return joined;
  }

  // Joins runs at x of one row with those at x + step of another, where their values are near. Once is enough
  // as long as both runs go on.
  int64_t join(const run_word* a, const run_word* b, int step, const std::vector<uint64_t>& near) {
    int64_t joined = 0;
    uint64_t previous = 0;
    for (size_t i = 0; i < near.size(); ++i) {
      const run_word other = shifted(b, i, step);
      const uint64_t places = a[i].any & other.any & near[i];
      const uint64_t go_on = (places << 1 | previous >> 63) & ~a[i].starts & ~other.starts;
      for (uint64_t left = places & ~go_on; left; left &= left - 1) {
        const int x = static_cast<int>(i) * 64 + std::countr_zero(left);
        joined += links.unite(run_at(a, x), run_at(b, x + step));
      }
      previous = places;
    }
    return joined;
  }

  // Word i as if x + step were x.
  run_word shifted(const run_word* row, size_t i, int step) const {
    if (step == 0) return row[i];
    const run_word here = row[i];
    if (step < 0) {
      const run_word before = i > 0 ? row[i - 1] : run_word{};
      return {here.any << 1 | before.any >> 63, here.starts << 1 | before.starts >> 63, 0};
    }
    const run_word behind = i + 1 < members_.words ? row[i + 1] : run_word{};
    return {here.any >> 1 | behind.any << 63, here.starts >> 1 | behind.starts << 63, 0};
  }

  void mark_row(int y, int z, uint64_t* found) const {
    const run_word* const words = line(y, z);
    bool marks = false;  // does the run that goes on belong to the area?
    for (size_t i = 0; i < members_.words; ++i) {
      int64_t next = words[i].before;
      uint64_t chosen = marks ? ~uint64_t{0} : 0;
      for (uint64_t left = words[i].starts; left; left &= left - 1) {
        marks = links.is_chosen(static_cast<int32_t>(next++));
        const uint64_t from_here = ~uint64_t{0} << std::countr_zero(left);
        chosen = marks ? chosen | from_here : chosen & ~from_here;
      }
      found[i] = words[i].any & chosen;
    }
  }

  const voxel_mask& members_;
  const voxels<const uint16_t> grey_;
  const uint16_t tolerance_;
  const scratch<run_word> words_;
};

}  // namespace
}  // namespace grey_areas

void mark_gradual_area(const voxel_mask& members, const voxels<const uint16_t>& grey, int tolerance,
                       const voxel_position& seed, voxel_mask* found) {
  grey_areas::grey_rows(members, grey, tolerance).mark(seed, found);
}
#endif
