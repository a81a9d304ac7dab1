#include "processing/mask_fill.h"

#include <utility>

#include "core/parallel.h"

void mask_fill::region::add(int z, int y, int first, int last) {
  z_min = std::min(z_min, z);
  z_max = std::max(z_max, z);
  y_min = std::min(y_min, y);
  y_max = std::max(y_max, y);
  word_min = std::min(word_min, first);
  word_max = std::max(word_max, last);
}

void mask_fill::region::operator+=(const region& other) {
  if (other.z_max < 0) return;
  add(other.z_min, other.y_min, other.word_min, other.word_max);
  add(other.z_max, other.y_max, other.word_min, other.word_max);
  count += other.count;
}

mask_fill::mask_fill(const voxel_mask& members)
    : free_(members, 2),
      taken_(members.width, members.height, members.depth),
      even_(members.width, members.height, members.depth),
      odd_(members.width, members.height, members.depth),
      part_((members.words + 63) / 64),
      layer_parts_(static_cast<size_t>(members.height) * members.depth),
      next_parts_(layer_parts_.size()) {
  taken_.clear();
}

bool mask_fill::start(const voxel_position& seed) {
  const int word = seed.x / 64;
  const uint64_t bit = uint64_t{1} << seed.x % 64;
  uint64_t& taken = taken_.row(seed.y, seed.z)[word];
  if (!(free_.row(seed.y, seed.z)[word] & ~taken & bit)) return false;
  taken |= bit;
  ++count_;
  uint64_t* const row = layer_->row(seed.y, seed.z);
  const size_t part = word / part_;
  uint64_t& parts = layer_parts_[row_number(seed.y, seed.z)];
  if (!(parts >> part & 1))
    std::fill(row + part * part_, row + std::min((part + 1) * part_, taken_.words), 0);
  parts |= uint64_t{1} << part;
  row[word] |= bit;
  layer_region_.add(seed.z, seed.y, word, word);
  changed_.add(seed.z, seed.y, word, word);
  return true;
}

void mask_fill::start(const voxel_mask& seeds) {
  forget_layer();
  const int last_word = static_cast<int>(seeds.words) - 1;
  for (int z = 0; z < seeds.depth; ++z) {
    for (int y = 0; y < seeds.height; ++y) {
      const uint64_t* const row = seeds.row(y, z);
      uint64_t& parts = layer_parts_[row_number(y, z)];
      for (size_t i = 0; i < seeds.words; ++i) parts |= uint64_t{row[i] != 0} << i / part_;
      if (!parts) continue;
      std::copy_n(row, seeds.words, layer_->row(y, z));
      layer_region_.add(z, y, 0, last_word);
    }
  }
}

// What the last layer has in three slices: a row for each y, of which three are kept. Other words are 0.
struct mask_fill::merged_rows {
  explicit merged_rows(size_t words) : bits{std::vector<uint64_t>(words + 2), bits[0], bits[0]} {}
  std::vector<uint64_t> bits[3];  // with a word more at both ends
  uint64_t parts[3] = {};
};

void mask_fill::merge_rows(int y, int z, merged_rows* all) const {
  uint64_t *const sum = all->bits[y % 3].data() + 1, &reached = all->parts[y % 3];
  each_word(reached, [&](size_t i) { sum[i] = 0; });
  reached = 0;
  if (y >= taken_.height) return;
  for (int near = std::max(z - 1, 0); near <= std::min(z + 1, taken_.depth - 1); ++near) {
    const uint64_t parts = layer_parts_[row_number(y, near)];
    if (!parts) continue;
    reached |= parts;
    const uint64_t* const row = layer_->row(y, near);
    each_word(parts, [&](size_t i) { sum[i] |= row[i]; });
  }
}

void mask_fill::spread_slice(int z, const region& around, ways way, merged_rows* above, region* found) {
  const uint64_t* const sums[] = {above->bits[0].data() + 1, above->bits[1].data() + 1,
                                  above->bits[2].data() + 1};
  const auto sum = [&](size_t i) { return sums[0][i] | sums[1][i] | sums[2][i]; };
  for (int y = std::max(around.y_min - 1, 0); y <= around.y_min; ++y) merge_rows(y, z, above);
  for (int y = around.y_min; y <= around.y_max; ++y) {
    merge_rows(y + 1, z, above);
    uint64_t& parts = next_parts_[row_number(y, z)];
    parts = 0;
    const uint64_t reached = above->parts[0] | above->parts[1] | above->parts[2];
    if (!reached) continue;
    const uint64_t* const free = free_.row(y, z);
    uint64_t *const taken = taken_.row(y, z), *const next = next_->row(y, z);
    int low = INT_MAX, high = -1;
    each_word(reached | reached << 1 | reached >> 1, [&](size_t i) {
      const uint64_t here = sum(i);
      uint64_t news = here | here << 1 | sum(i - 1) >> 63 | here >> 1 | sum(i + 1) << 63;
      news &= free[i] & ~taken[i];
      next[i] = news;
      if (!news) return;
      if (way == take_at_once) taken[i] |= news;
      parts |= uint64_t{1} << i / part_;
      found->count += std::popcount(news);
      low = std::min(low, static_cast<int>(i));
      high = static_cast<int>(i);
    });
    if (parts) found->add(z, y, low, high);
  }
  for (int y = 0; y < 3; ++y) merge_rows(taken_.height + y, z, above);  // empty again
}

// Calls body(first, end, &mine) for slices of a region, on the workers if it is worth it, and adds up what
// they find.
template <class Body>
mask_fill::region mask_fill::in_slices(const region& all, const Body& body) const {
  if (all.z_max < 0) return {};
  const int64_t slices = all.z_max - all.z_min + 1;
  const int64_t words = slices * (all.y_max - all.y_min + 1) * (all.word_max - all.word_min + 1);
  constexpr int64_t worth_workers = 1 << 14;
  region found;
  if (words < worth_workers) {
    body(all.z_min, all.z_max + 1, &found);
    return found;
  }
  std::vector<region> parts(max_workers);
  parallel_bands(slices, 4, [&](int64_t begin, int64_t end, int worker) {
    region mine;
    body(all.z_min + static_cast<int>(begin), all.z_min + static_cast<int>(end), &mine);
    parts[worker] += mine;
  });
  for (const region& part : parts) found += part;
  return found;
}

mask_fill::region mask_fill::spread_around(ways way) {
  if (layer_region_.z_max < 0) return {};
  region around = layer_region_;
  around.z_min = std::max(around.z_min - 1, 0);
  around.z_max = std::min(around.z_max + 1, taken_.depth - 1);
  around.y_min = std::max(around.y_min - 1, 0);
  around.y_max = std::min(around.y_max + 1, taken_.height - 1);
  around.word_min = std::max(around.word_min - 1, 0);
  around.word_max = std::min(around.word_max + 1, static_cast<int>(taken_.words) - 1);
  return in_slices(around, [&](int begin, int end, region* mine) {
    merged_rows above(taken_.words);
    for (int z = begin; z < end; ++z) spread_slice(z, around, way, &above, mine);
  });
}

void mask_fill::finish_layer(const region& found) {
  reached_ = {};
  forget_layer();
  std::swap(layer_, next_);
  layer_parts_.swap(next_parts_);
  layer_region_ = found;
  changed_ += found;
  count_ += found.count;
}

int64_t mask_fill::spread() {
  const region found = spread_around(take_at_once);
  finish_layer(found);
  return found.count;
}

int64_t mask_fill::reach_next() {
  reached_ = spread_around(only_reach);
  return reached_.count;
}

void mask_fill::each_reached(const word_visit& visit) const {
  in_slices(reached_, [&](int begin, int end, region*) {
    for (int z = begin; z < end; ++z) {
      for (int y = reached_.y_min; y <= reached_.y_max; ++y) {
        each_word(next_parts_[row_number(y, z)], [&](size_t i) {
          const uint64_t voxels = next_->row(y, z)[i];
          if (voxels) visit(static_cast<int>(i), y, z, voxels);
        });
      }
    }
  });
}

int64_t mask_fill::take_reached(const word_test& accepted) {
  const region found = in_slices(reached_, [&](int begin, int end, region* mine) {
    for (int z = begin; z < end; ++z) {
      for (int y = reached_.y_min; y <= reached_.y_max; ++y) {
        uint64_t& parts = next_parts_[row_number(y, z)];
        const uint64_t reached = std::exchange(parts, 0);
        each_word(reached, [&](size_t i) {
          uint64_t& voxels = next_->row(y, z)[i];
          if (voxels) voxels = accepted(static_cast<int>(i), y, z, voxels);
          if (!voxels) return;
          parts |= uint64_t{1} << i / part_;
          taken_.row(y, z)[i] |= voxels;
          mine->count += std::popcount(voxels);
          mine->add(z, y, static_cast<int>(i), static_cast<int>(i));
        });
      }
    }
  });
  finish_layer(found);
  return found.count;
}

void mask_fill::forget_layer() {
  const auto forget = [this](std::vector<uint64_t>& parts, region& all) {
    for (int z = all.z_min; z <= all.z_max; ++z) {
      for (int y = all.y_min; y <= all.y_max; ++y) parts[row_number(y, z)] = 0;
    }
    all = {};
  };
  forget(layer_parts_, layer_region_);
  forget(next_parts_, reached_);
}

template <class Body>
void mask_fill::each_changed_row(const Body& body) const {
  in_slices(changed_, [&](int begin, int end, region*) {
    for (int z = begin; z < end; ++z) {
      for (int y = changed_.y_min; y <= changed_.y_max; ++y) body(y, z);
    }
  });
}

void mask_fill::mark(const voxels<uint8_t>& classes, const class_change& change) const {
  each_changed_row([&](int y, int z) {
    const int first = 64 * changed_.word_min, end = std::min(64 * (changed_.word_max + 1), taken_.width);
    change.apply(classes.row(y, z).data() + first, end - first, taken_.row(y, z) + changed_.word_min);
  });
}

void mask_fill::keep() {
  each_changed_row([&](int y, int z) {
    for (int i = changed_.word_min; i <= changed_.word_max; ++i) {
      free_.row(y, z)[i] &= ~std::exchange(taken_.row(y, z)[i], 0);
    }
  });
  forget_layer();
  changed_ = {};
  count_ = 0;
}
