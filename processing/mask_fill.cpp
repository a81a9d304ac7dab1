#include "processing/mask_fill.h"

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
      layer_rows_(static_cast<size_t>(members.height) * members.depth),
      next_rows_(layer_rows_.size()) {
  taken_.clear();
}

bool mask_fill::start(const voxel_position& seed) {
  const int word = seed.x / 64;
  const uint64_t bit = uint64_t{1} << seed.x % 64;
  uint64_t& taken = taken_.row(seed.y, seed.z)[word];
  if (!(free_.row(seed.y, seed.z)[word] & ~taken & bit)) return false;
  taken |= bit;
  ++count_;
  // The words that the layer's region gains must be valid in all its active rows.
  region grown = layer_region_;
  grown.add(seed.z, seed.y, word, word);
  for (int z = layer_region_.z_min; z <= layer_region_.z_max; ++z) {
    for (int y = layer_region_.y_min; y <= layer_region_.y_max; ++y) {
      if (!active(layer_rows_, y, z)) continue;
      uint64_t* const row = layer_->row(y, z);
      std::fill(row + grown.word_min, row + layer_region_.word_min, 0);
      std::fill(row + layer_region_.word_max + 1, row + grown.word_max + 1, 0);
    }
  }
  uint64_t* const row = layer_->row(seed.y, seed.z);
  if (!active(layer_rows_, seed.y, seed.z)) std::fill(row + grown.word_min, row + grown.word_max + 1, 0);
  active(layer_rows_, seed.y, seed.z) = 1;
  row[word] |= bit;
  layer_region_ = grown;
  changed_.add(seed.z, seed.y, word, word);
  return true;
}

void mask_fill::start(const voxel_mask& seeds) {
  forget_layer();
  const int last_word = static_cast<int>(seeds.words) - 1;
  for (int z = 0; z < seeds.depth; ++z) {
    for (int y = 0; y < seeds.height; ++y) {
      const uint64_t* const row = seeds.row(y, z);
      if (std::all_of(row, row + seeds.words, [](uint64_t word) { return word == 0; })) continue;
      std::copy_n(row, seeds.words, layer_->row(y, z));
      active(layer_rows_, y, z) = 1;
      layer_region_.add(z, y, 0, last_word);
    }
  }
}

// `above` has room for a row, with a word more at both ends.
void mask_fill::spread_slice(int z, const region& around, std::vector<uint64_t>* above, region* found) {
  const int first = around.word_min, last = around.word_max;
  for (int y = around.y_min; y <= around.y_max; ++y) {
    bool reached = false;
    for (int near_z = std::max(z - 1, 0); near_z <= std::min(z + 1, taken_.depth - 1); ++near_z) {
      for (int near_y = std::max(y - 1, 0); near_y <= std::min(y + 1, taken_.height - 1); ++near_y) {
        if (!active(layer_rows_, near_y, near_z)) continue;
        if (!reached) std::fill(above->begin() + first, above->begin() + last + 3, 0);
        reached = true;
        const uint64_t* const row = layer_->row(near_y, near_z);
        uint64_t* const sum = above->data() + 1;
        for (int i = layer_region_.word_min; i <= layer_region_.word_max; ++i) sum[i] |= row[i];
      }
    }
    active(next_rows_, y, z) = 0;
    if (!reached) continue;
    const uint64_t *const sum = above->data() + 1, *const free = free_.row(y, z);
    uint64_t *const taken = taken_.row(y, z), *const next = next_->row(y, z);
    uint64_t any = 0;
    for (int i = first; i <= last; ++i) {
      const uint64_t near = sum[i] | sum[i] << 1 | sum[i - 1] >> 63 | sum[i] >> 1 | sum[i + 1] << 63;
      next[i] = near & free[i] & ~taken[i];
      taken[i] |= next[i];
      any |= next[i];
    }
    if (!any) continue;
    active(next_rows_, y, z) = 1;
    int low = first, high = last;
    while (!next[low]) ++low;
    while (!next[high]) --high;
    found->count += count_marked(next + low, high - low + 1);
    found->add(z, y, low, high);
  }
}

int64_t mask_fill::spread() {
  if (layer_region_.z_max < 0) return 0;
  region around = layer_region_;
  around.z_min = std::max(around.z_min - 1, 0);
  around.z_max = std::min(around.z_max + 1, taken_.depth - 1);
  around.y_min = std::max(around.y_min - 1, 0);
  around.y_max = std::min(around.y_max + 1, taken_.height - 1);
  around.word_min = std::max(around.word_min - 1, 0);
  around.word_max = std::min(around.word_max + 1, static_cast<int>(taken_.words) - 1);

  const int64_t slices = around.z_max - around.z_min + 1;
  const int64_t words = slices * (around.y_max - around.y_min + 1) * (around.word_max - around.word_min + 1);
  region found;
  const auto spread_slices = [&](int64_t begin, int64_t end, region* mine) {
    std::vector<uint64_t> above(taken_.words + 2);
    for (int64_t i = begin; i < end; ++i) {
      spread_slice(around.z_min + static_cast<int>(i), around, &above, mine);
    }
  };
  constexpr int64_t worth_workers = 1 << 14;
  if (words < worth_workers) {
    spread_slices(0, slices, &found);
  } else {
    std::vector<region> parts(max_workers);
    parallel_bands(slices, 4, [&](int64_t begin, int64_t end, int worker) {
      region mine;
      spread_slices(begin, end, &mine);
      parts[worker] += mine;
    });
    for (const region& part : parts) found += part;
  }
  forget_layer();
  std::swap(layer_, next_);
  layer_rows_.swap(next_rows_);
  layer_region_ = found;
  changed_ += found;
  count_ += found.count;
  return found.count;
}

void mask_fill::forget_layer() {
  for (int z = layer_region_.z_min; z <= layer_region_.z_max; ++z) {
    for (int y = layer_region_.y_min; y <= layer_region_.y_max; ++y) active(layer_rows_, y, z) = 0;
  }
  layer_region_ = {};
}

template <class Body>
void mask_fill::each_changed_row(const Body& body) const {
  for (int z = changed_.z_min; z <= changed_.z_max; ++z) {
    for (int y = changed_.y_min; y <= changed_.y_max; ++y) body(y, z);
  }
}

void mask_fill::mark(const voxels<uint8_t>& classes, const class_change& change) const {
  each_changed_row([&](int y, int z) {
    const int first = 64 * changed_.word_min, end = std::min(64 * (changed_.word_max + 1), taken_.width);
    change.apply(classes.row(y, z).data() + first, end - first, taken_.row(y, z) + changed_.word_min);
  });
}

void mask_fill::keep() {
  each_changed_row([&](int y, int z) {
    for (int i = changed_.word_min; i <= changed_.word_max; ++i) free_.row(y, z)[i] &= ~taken_.row(y, z)[i];
  });
  undo();
}

void mask_fill::undo() {
  each_changed_row([&](int y, int z) {
    uint64_t* const row = taken_.row(y, z);
    std::fill(row + changed_.word_min, row + changed_.word_max + 1, 0);
  });
  forget_layer();
  changed_ = {};
  count_ = 0;
}
