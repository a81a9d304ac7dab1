#include "processing/grey_buffer.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <mutex>
#include <numeric>

#include "core/parallel.h"
#include "core/waitbar.h"
#include "processing/deformation.h"
#include "processing/voxel_block.h"
#include "volume/sets.h"
#include "volume/voxels.h"

namespace {

// Rows of grey values beside their back buffer.
struct two_greys {
  std::span<uint16_t> grey;
  std::span<uint8_t> low, high;
  const slice_rows& place;

  explicit two_greys(const slice_rows& rows) : place(rows) {
    const voxel_row first = *rows.begin();
    const size_t size = static_cast<size_t>(rows.last - rows.first) * first.width();
    grey = {first.grey, size};
    low = {first.classes, size};
    high = {first.depth, size};
  }
  uint16_t back(size_t i) const { return static_cast<uint16_t>(high[i] << 8 | low[i]); }
  void set_back(size_t i, uint16_t value) const {
    low[i] = static_cast<uint8_t>(value);
    high[i] = static_cast<uint8_t>(value >> 8);
  }
};

bool has_back_buffer(voxelfield* volume) {
  return volume_getfield_checksize_volume("Norm", volume, EF_U16) &&
         volume_getfield_checksize_volume("Class", volume, EF_U8) &&
         volume_getfield_checksize_volume("Depth", volume, EF_U8);
}

// Runs change(rows) on the workers and adds up what it returns. It does not stop for the abort key: the two
// images would be torn between their places.
template <class Change>
int64_t change_blocks(voxelfield* volume, const ef_vector* from, const ef_vector* to, const char* title,
                      std::initializer_list<const char*> written, const Change& change) {
  if (!has_back_buffer(volume)) return 0;
  const auto body = [&](const slice_rows& rows, int64_t& sum) {
    const voxel_block& block = rows.block;
    if (block.grey && block.classes && block.depth) sum += change(two_greys(rows));
  };
  const int64_t changed =
      each_slice(title, blocks_of(volume, *from, *to), int64_t{0}, body, at_abort::finish);
  for (const char* name : written) {
    if (changed) extrafield_changed(extrafield_get_byname(&volume->fields, name));
  }
  return changed;
}

}  // namespace

int64_t voxel_copy_back_to_grey(voxelfield* volume, const ef_vector* from, const ef_vector* to) {
  return change_blocks(volume, from, to, "Grey->Back", {"Norm"}, [](const two_greys& slice) {
    uint32_t changed = 0;
    for (size_t i = 0; i < slice.grey.size(); ++i) {
      const uint16_t value = slice.back(i);
      changed += slice.grey[i] != value;
      slice.grey[i] = value;
    }
    return changed;
  });
}

int64_t voxel_xchg_grey_and_back(voxelfield* volume, const ef_vector* from, const ef_vector* to) {
  const auto exchange = [](const two_greys& slice) {
    uint32_t changed = 0;
    for (size_t i = 0; i < slice.grey.size(); ++i) {
      const uint16_t value = slice.back(i);
      changed += slice.grey[i] != value;
      slice.set_back(i, slice.grey[i]);
      slice.grey[i] = value;
    }
    return changed;
  };
  return change_blocks(volume, from, to, "Back<->Grey", {"Norm", "Class", "Depth"}, exchange);
}

int64_t voxel_mix_back_to_grey(voxelfield* volume, const ef_vector* from, const ef_vector* to,
                               double factor) {
  // In double precision one part in ten of a value and nine of the same could fall short of it.
  const long double mix = factor, rest = 1 - mix;
  return change_blocks(volume, from, to, "Mix Back->Grey", {"Norm"}, [=](const two_greys& slice) {
    uint32_t changed = 0;
    for (size_t i = 0; i < slice.grey.size(); ++i) {
      const auto value = static_cast<uint16_t>(mix * slice.back(i) + rest * slice.grey[i]);
      changed += slice.grey[i] != value;
      slice.grey[i] = value;
    }
    return changed;
  });
}

void voxel_copy_grey_to_back(voxelfield* volume, seen how) {
  if (!volume) return;
  const bool deformed = how == seen::deformed && deformstack_count() > 0;
  const auto copy = [=](const two_greys& rows) {
    if (!deformed) {
      for (size_t i = 0; i < rows.grey.size(); ++i) rows.set_back(i, rows.grey[i]);
      return 1;
    }
    const voxels<uint16_t>& grey = rows.place.block.grey;
    size_t i = 0;
    for (const voxel_row& row : rows.place) {
      for (int x = 0; x < row.width(); ++x) rows.set_back(i++, deformed_value(grey, x, row.y, row.z));
    }
    return 1;
  };
  change_blocks(volume, &ef_vector_null, &volume->size, "GreyToBack", {"Class", "Depth"}, copy);
}

void voxel_fill_back_behind_first_block(voxelfield* volume) {
  if (blocks_of(volume, ef_vector_null, volume->size).size() > 1) voxel_copy_grey_to_back(volume);
}

void voxel_set_classes(voxelfield* volume, int value) {
  extrafield* const field = volume_getfield_checksize_volume("Class", volume, EF_U8);
  if (!field) return;
  const auto classes = first_block<uint8_t>(*field);
  parallel_slabs(classes.depth, [&](int64_t first, int64_t last, int) {
    std::memset(classes.data + first * classes.slice_size(), value, (last - first) * classes.slice_size());
  });
  extrafield_changed(field);
}

namespace {

using byte_set = std::array<uint8_t, 256>;  // 1 for the bytes that belong to it

struct box {
  int lo[3], hi[3];  // both included

  void include(const box& other) {
    for (int i = 0; i < 3; ++i) {
      lo[i] = std::min(lo[i], other.lo[i]);
      hi[i] = std::max(hi[i], other.hi[i]);
    }
  }
};

// Grows `found` by the voxels inside `where` that belong to the set, and returns their number.
int64_t find_box(const voxels<const uint8_t>& bytes, const byte_set& members, const box& where, box* found) {
  const box start = *found;
  std::mutex lock;
  int64_t count = 0;
  parallel_slabs(where.hi[2] - where.lo[2] + 1, [&](int64_t first, int64_t last, int worker) {
    box mine = start;
    int64_t my_count = 0;
    for (int z = where.lo[2] + static_cast<int>(first); z < where.lo[2] + last; ++z) {
      for (int y = where.lo[1]; y <= where.hi[1]; ++y) {
        const auto row = bytes.row(y, z);
        uint32_t in_row = 0;
        for (int x = where.lo[0]; x <= where.hi[0]; ++x) in_row += members[row[x]];
        if (in_row == 0) continue;
        my_count += in_row;
        int left = where.lo[0], right = where.hi[0];
        while (!members[row[left]]) ++left;
        while (!members[row[right]]) --right;
        mine.include({{left, y, z}, {right, y, z}});
      }
      waitbarUpdate(worker, 1, 0);
    }
    const std::lock_guard guard(lock);
    found->include(mine);
    count += my_count;
  });
  return count;
}

}  // namespace

int64_t voxel_find_classcube(voxelfield* volume, uint32_t mask, int lo[3], int hi[3], int show_progress) {
  if (!volume_block<const uint8_t>(volume, "Class")) return -1;
  box where, found;
  for (int i = 0; i < 3; ++i) {
    where.lo[i] = std::max(lo[i], 0);
    where.hi[i] = std::min(hi[i], volume->size[i] - 1);
    found.lo[i] = hi[i];
    found.hi[i] = lo[i];
  }
  byte_set members;
  for (int c = 0; c < 256; ++c) members[c] = (sets[c] & mask) != 0;
  const int blocks = std::accumulate(volume->size.v + 3, volume->size.v + 8, 1, std::multiplies());
  if (show_progress) waitbarInit("Find class cube", blocks * (where.hi[2] - where.lo[2] + 1));
  int64_t count = 0;
  for_each_block(*volume, [&](const ef_vector& position, size_t) {
    count += find_box(volume_block<const uint8_t>(volume, "Class", position), members, where, &found);
  });
  if (show_progress) waitbarExit();
  std::copy_n(found.lo, 3, lo);
  std::copy_n(found.hi, 3, hi);
  return count;
}

void voxel_find_inner_cube_d(voxelfield* volume, int* xmin, int* xmax, int* ymin, int* ymax, int* zmin,
                             int* zmax, int dmin, int dmax) {
  constexpr int nowhere = 99999999;
  box found = {{0, 0, 0}, {0, 0, 0}};
  if (volume) {
    const box all = {{0, 0, 0}, {volume->size[0] - 1, volume->size[1] - 1, volume->size[2] - 1}};
    const auto depth = volume_block<const uint8_t>(volume, "Depth");
    found = all;
    if (depth) {
      byte_set members;
      for (int d = 0; d < 256; ++d) members[d] = d >= dmin && d <= dmax;
      found = {{nowhere, nowhere, nowhere}, {0, 0, 0}};
      waitbarInit("Find inner cube", volume->size[2]);
      find_box(depth, members, all, &found);
      waitbarExit();
    }
  }
  *xmin = found.lo[0], *ymin = found.lo[1], *zmin = found.lo[2];
  *xmax = found.hi[0], *ymax = found.hi[1], *zmax = found.hi[2];
}
