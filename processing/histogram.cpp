#include "processing/histogram.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>

#include "core/big_memory.h"
#include "core/parallel.h"
#include "core/waitbar.h"
#include "volume/sets.h"

namespace {

using class_members = std::array<uint8_t, 256>;  // 1 for the classes that count

using counters = uint32_t[grey_values];

// Neighbours often have the same value, and a counter takes a few cycles from one step to the next. So four
// voxels in a row are counted together, when others follow.
constexpr int together = 4;
struct four_voxels {
  uint64_t grey = 0;
  uint32_t classes = 0;
  bool operator==(const four_voxels&) const = default;
};

// Without classes all voxels count.
template <bool HasClasses>
void count_voxels(std::span<const uint16_t> grey, const uint8_t* classes, const class_members& members,
                  counters& counts) {
  four_voxels latest;
  uint32_t times = 0;
  const auto count_latest = [&] {
    for (int i = 0; i < together; ++i) {
      const uint32_t counted = HasClasses ? members[latest.classes >> 8 * i & 255] : 1;
      counts[latest.grey >> 16 * i & 65535] += counted * times;
    }
  };
  size_t at = 0;
  for (; at + together <= grey.size(); at += together) {
    four_voxels now;
    std::memcpy(&now.grey, &grey[at], sizeof now.grey);
    if (HasClasses) std::memcpy(&now.classes, &classes[at], sizeof now.classes);
    if (now != latest) {
      count_latest();
      latest = now;
      times = 0;
    }
    ++times;
  }
  count_latest();
  for (; at < grey.size(); ++at) counts[grey[at]] += HasClasses ? members[classes[at]] : 1;
}

}  // namespace

void grey_histogram(const voxels<const uint16_t>& grey, const voxels<const uint8_t>& classes,
                    uint32_t class_sets, uint64_t* counts) {
  class_members members;
  for (int c = 0; c < 256; ++c) members[c] = (sets[c] & class_sets) != 0;
  const bool all = !classes || std::ranges::find(members, 0) == members.end();
  std::mutex lock;
  parallel_slabs(grey.depth, [&](int64_t first, int64_t last, int worker) {
    const scratch<counters> memory(1);
    counters& mine = memory[0];
    std::ranges::fill(mine, 0);
    for (int z = static_cast<int>(first); z < last && !operation_aborted(); ++z) {
      if (all) {
        count_voxels<false>(grey.slice(z), nullptr, members, mine);
      } else {
        count_voxels<true>(grey.slice(z), classes.slice(z).data(), members, mine);
      }
      waitbarUpdate(worker, 1, 0);
    }
    const std::lock_guard guard(lock);
    for (int value = 0; value < grey_values; ++value) counts[value] += mine[value];
  });
}
