#include "modules/command/surgery/nearby_patches.h"

#include <atomic>
#include <bit>
#include <span>

#include "core/parallel.h"
#include "core/waitbar.h"

namespace {

// 128 voxels of a row.
struct long_row {
  uint64_t low = 0, high = 0;

  bool any() const { return low | high; }
  long_row operator|(const long_row& o) const { return {low | o.low, high | o.high}; }
  long_row operator&(const long_row& o) const { return {low & o.low, high & o.high}; }
  long_row beside() const { return {low << 1 | low >> 1 | high << 63, high << 1 | high >> 1 | low >> 63}; }
  bool has(int x) const { return (x < 64 ? low : high) >> x % 64 & 1; }
  void set(int x) { (x < 64 ? low : high) |= uint64_t{1} << x % 64; }
  void clear(int x) { (x < 64 ? low : high) &= ~(uint64_t{1} << x % 64); }
  // The first voxel from x on that is in the row, or is not; 128 if there is none.
  int next(int x, bool in) const {
    for (; x < 128; x = x / 64 * 64 + 64) {
      const uint64_t word = (x < 64 ? low : high) ^ (in ? 0 : ~uint64_t{0});
      if (const uint64_t left = word >> x % 64) return x + std::countr_zero(left);
    }
    return 128;
  }
};

// Rows side by side, with an empty one all around.
class row_grid {
 public:
  void clear(int height, int depth) {
    height_ = height + 2;
    rows_.assign(static_cast<size_t>(height_) * (depth + 2), {});
  }
  long_row& operator()(int y, int z) { return rows_[static_cast<size_t>(z + 1) * height_ + y + 1]; }
  const long_row& operator()(int y, int z) const {
    return rows_[static_cast<size_t>(z + 1) * height_ + y + 1];
  }
  // Which voxels of a row have neighbours here?
  long_row near(int y, int z) const {
    long_row others = (*this)(y - 1, z) | (*this)(y + 1, z);
    for (int i = -1; i <= 1; ++i) others = others | (*this)(y + i, z - 1) | (*this)(y + i, z + 1);
    return others | (others | (*this)(y, z)).beside();
  }

 private:
  int height_ = 0;
  std::vector<long_row> rows_;
};

// A voxel of a patch. They sort by label, then by place.
class seed {
 public:
  seed(uint32_t label, int x, int y, int z) : key_(uint64_t{label} << 24 | z << 16 | y << 8 | x) {}
  uint32_t label() const { return static_cast<uint32_t>(key_ >> 24); }
  int z() const { return key_ >> 16 & 255; }
  int y() const { return key_ >> 8 & 255; }
  int x() const { return key_ & 255; }
  bool operator<(const seed& other) const { return key_ < other.key_; }

 private:
  uint64_t key_;
};

struct box {
  int first_y, last_y, first_z, last_z;
};

}  // namespace

// A part of the rows, and as much around it as the steps reach.
class nearby_patches::tile {
 public:
  tile(nearby_patches* near, int left, int top, int rows)
      : near_(*near),
        steps_(near->steps_),
        x_(left - steps_),
        y_(top - steps_),
        z_(near->rows_.first_slice - steps_),
        height_(rows + 2 * steps_),
        depth_(near->rows_.end_slice - near->rows_.first_slice + 2 * steps_) {
    for (row_grid* grid : {&members_, &patch_, &reached_, &next_, &tried_, &next_tried_}) {
      grid->clear(height_, depth_);
    }
    const box all = {0, height_ - 1, 0, depth_ - 1};
    each_row(all,
             [&](int y, int z) { each_marked(near->members_, y, z, [&](int x) { members_(y, z).set(x); }); });
    each_row(all, [&](int y, int z) {
      const long_row near_members = members_.near(y, z);  // only from there a patch can grow
      if (!near_members.any()) return;
      each_marked(near->patched_, y, z, [&](int x) {
        if (!near_members.has(x)) return;
        const uint32_t label = patch_of(near->block_, {x + x_, y + y_, z + z_});
        seeds_.emplace_back(label, x, y, z);
      });
    });
    std::sort(seeds_.begin(), seeds_.end());
  }

  // Notes where the patches arrive. Takes room for their runs; false when there is too little.
  bool look_around(std::atomic<int64_t>* room) {
    for (size_t first = 0, end; first < seeds_.size(); first = end) {
      for (end = first; end < seeds_.size() && seeds_[end].label() == seeds_[first].label();) ++end;
      if (abort_wanted()) return true;
      const int64_t count = grow({&seeds_[first], end - first});
      if (room->fetch_sub(count) < count) return false;
    }
    return true;
  }

 private:
  template <class Body>
  void each_marked(const voxel_mask& mask, int y, int z, const Body& body) const {
    const int in_y = y + y_, in_z = z + z_;
    if (in_y < 0 || in_y >= mask.height || in_z < 0 || in_z >= mask.depth) return;
    const int first = std::max(x_, 0), last = std::min(x_ + 127, mask.width - 1);
    for (int i = first / 64; i <= last / 64; ++i) {
      uint64_t left = mask.row(in_y, in_z)[i] & row_word(i, first, last);
      for (; left; left &= left - 1) body(i * 64 + std::countr_zero(left) - x_);
    }
  }

  box wider(const box& b) const {
    return {std::max(b.first_y - 1, 0), std::min(b.last_y + 1, height_ - 1), std::max(b.first_z - 1, 0),
            std::min(b.last_z + 1, depth_ - 1)};
  }
  template <class Body>
  static void each_row(const box& b, const Body& body) {
    for (int z = b.first_z; z <= b.last_z; ++z) {
      for (int y = b.first_y; y <= b.last_y; ++y) body(y, z);
    }
  }

  // Returns how many runs it noted.
  int64_t grow(std::span<const seed> seeds) {
    box all = {height_, 0, seeds.front().z(), seeds.back().z()};
    for (const seed& s : seeds) {
      patch_(s.y(), s.z()).set(s.x());
      all = {std::min(all.first_y, s.y()), std::max(all.last_y, s.y()), all.first_z, all.last_z};
    }
    all = wider(all);
    bool more = false;
    each_row(all, [&](int y, int z) {
      reached_(y, z) = patch_.near(y, z) & members_(y, z);
      more |= reached_(y, z).any();
    });
    for (int step = 1; step < steps_ && more; ++step) {
      all = wider(all);
      more = false;
      each_row(all, [&](int y, int z) {
        const long_row before = reached_(y, z), now = before | (reached_.near(y, z) & members_(y, z));
        more |= now.low != before.low || now.high != before.high;
        next_(y, z) = now;
      });
      std::swap(reached_, next_);
    }
    // A voxel of the patch may have reached only itself.
    if (steps_ > 1) {
      for (const seed& s : seeds) {
        if (abort_wanted()) break;
        long_row& row = reached_(s.y(), s.z());
        if (is_inside(s) && row.has(s.x()) && !reaches_another(s)) row.clear(s.x());
      }
    }
    const int64_t count = note_reached(all, seeds.front().label());
    each_row(all, [&](int y, int z) { reached_(y, z) = next_(y, z) = {}; });
    for (const seed& s : seeds) patch_(s.y(), s.z()) = {};
    return count;
  }

  bool is_inside(const seed& s) const {
    return s.x() >= steps_ && s.y() >= steps_ && s.z() >= steps_ && s.x() < 128 - steps_ &&
           s.y() < height_ - steps_ && s.z() < depth_ - steps_;
  }

  bool reaches_another(const seed& s) {
    if (patch_.near(s.y(), s.z()).has(s.x())) return true;
    box all = {s.y(), s.y(), s.z(), s.z()};
    tried_(s.y(), s.z()).set(s.x());
    bool found = false;
    for (int step = 0; step < steps_ && !found; ++step) {
      all = wider(all);
      each_row(all, [&](int y, int z) {
        const long_row near = tried_.near(y, z);
        long_row others = near & patch_(y, z);
        if (y == s.y() && z == s.z()) others.clear(s.x());
        found |= others.any();
        next_tried_(y, z) = tried_(y, z) | (near & members_(y, z));
      });
      std::swap(tried_, next_tried_);
    }
    each_row(all, [&](int y, int z) { tried_(y, z) = next_tried_(y, z) = {}; });
    return found;
  }

  int64_t note_reached(const box& all, uint32_t label) {
    const row_range& rows = near_.rows_;
    const size_t tiles_before = (x_ + steps_) / near_.across_;
    const box inside = {std::max(all.first_y, steps_), std::min(all.last_y, height_ - steps_ - 1),
                        std::max(all.first_z, steps_), std::min(all.last_z, depth_ - steps_ - 1)};
    int64_t count = 0;
    each_row(inside, [&](int y, int z) {
      const long_row& row = reached_(y, z);
      if (!row.any()) return;
      std::vector<run>& runs =
          near_.found_[tiles_before * rows.count() + static_cast<size_t>(z - steps_) * rows.rows() + y + y_ -
                       rows.first_row];
      const int end = 128 - steps_;
      for (int first = row.next(steps_, true), behind; first < end; first = row.next(behind, true)) {
        behind = std::min(row.next(first, false), end);
        runs.push_back(
            {label, static_cast<uint8_t>(first - steps_), static_cast<uint8_t>(behind - 1 - steps_)});
        ++count;
      }
    });
    return count;
  }

  nearby_patches& near_;
  const int steps_, x_, y_, z_, height_, depth_;
  row_grid members_, patch_, reached_, next_, tried_, next_tried_;
  std::vector<seed> seeds_;
};

bool nearby_patches::look_around(const row_range& rows) {
  constexpr int tile_rows = 32;
  constexpr int64_t most_runs = 2 << 20;
  rows_ = rows;
  const int tiles_across = (members_.width + across_ - 1) / across_;
  const int tiles_down = (rows.rows() + tile_rows - 1) / tile_rows;
  found_.clear();
  found_.resize(static_cast<size_t>(tiles_across) * rows.count());
  std::atomic<int64_t> room = rows.count() > 1 ? most_runs : INT64_MAX;
  std::atomic<bool> fits = true;
  parallel_bands(int64_t{tiles_across} * tiles_down, 1, [&](int64_t first, int64_t last, int) {
    for (int i = static_cast<int>(first); i < last && fits && !abort_wanted(); ++i) {
      const int y = rows.first_row + i / tiles_across * tile_rows;
      tile here(this, i % tiles_across * across_, y, std::min(tile_rows, rows.end_row - y));
      if (!here.look_around(&room)) fits = false;
    }
  });
  return fits;
}
