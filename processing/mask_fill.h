// Fills that spread through the voxels of a mask layer by layer, 64 voxels at a time, from many seeds in
// turn.
//
//   mask_fill fill(members);                    // where may it go?
//   fill.start(seed);
//   for (int layer = 0; layer < 10 && fill.spread(); ++layer) {
//   }
//   fill.mark(classes, change);                 // or whatever else is done with the voxels that it took
//
//   fill.keep();                                // the next fills cannot go there any more
//   fill.start(another_seed);
//
// A layer costs what its surroundings do, not what the block does. Where the way there matters, too, such as
// the step between two grey values, use voxel_fill; for whole areas voxel_areas is faster.
//
// A fill that asks more of the voxels that it reaches takes a layer in steps:
//
//   while (fill.reach_next() && !ended) {
//     fill.each_reached([&](int word, int y, int z, uint64_t) { ... });   // prepare for the questions
//     fill.take_reached([&](int word, int y, int z, uint64_t voxels) { return voxels & ...; });
//   }
#pragma once

#include <algorithm>
#include <bit>
#include <climits>
#include <functional>
#include <vector>

#include "processing/voxel_mask.h"

class ZT_API_CLASS mask_fill {
 public:
  explicit mask_fill(const voxel_mask& members);

  // Takes a voxel into the last layer, if it is free. There may be several seeds.
  bool start(const voxel_position& seed);
  // Makes these voxels the last layer, members or not, but takes none of them.
  void start(const voxel_mask& seeds);
  // Takes all of the 26 neighbours of the last layer that are free: the next layer. Returns how many.
  int64_t spread();

  // The same in steps. Voxel i of a word is number 64 * word + i of its row. Workers visit several words at a
  // time.
  using word_visit = std::function<void(int word, int y, int z, uint64_t voxels)>;
  using word_test = std::function<uint64_t(int word, int y, int z, uint64_t voxels)>;
  int64_t reach_next();
  void each_reached(const word_visit& visit) const;
  int64_t take_reached(const word_test& accepted);
  bool is_in_layer(const voxel_position& at) const;  // the last one that was taken

  // What was taken since the last keep().
  int64_t count() const { return count_; }
  const voxel_mask& taken() const { return taken_; }
  void mark(const voxels<uint8_t>& classes, const class_change& change) const;
  // Calls body(position) for the voxels of the last layer, by z, y and x.
  template <class Body>
  void each_of_layer(const Body& body) const;

  void keep();

 private:
  struct region {  // rows, and words of them
    int z_min = INT_MAX, z_max = -1, y_min = INT_MAX, y_max = -1, word_min = INT_MAX, word_max = -1;
    int64_t count = 0;
    void add(int z, int y, int first, int last);
    void operator+=(const region& other);
  };

  struct merged_rows;

  size_t row_number(int y, int z) const { return static_cast<size_t>(z) * taken_.height + y; }
  template <class Body>
  void each_word(uint64_t parts, const Body& body) const;
  void merge_rows(int y, int z, merged_rows* all) const;
  enum ways { take_at_once, only_reach };
  void spread_slice(int z, const region& around, ways way, merged_rows* above, region* found);
  region spread_around(ways way);
  template <class Body>
  region in_slices(const region& all, const Body& body) const;
  void finish_layer(const region& found);
  void forget_layer();
  template <class Body>
  void each_changed_row(const Body& body) const;

  voxel_mask free_, taken_, even_, odd_;  // taken voxels count as free until they are kept
  voxel_mask *layer_ = &even_, *next_ = &odd_;
  const size_t part_;                               // words; a row has up to 64 parts
  std::vector<uint64_t> layer_parts_, next_parts_;  // a bit for each that has voxels; others are arbitrary
  region layer_region_, reached_, changed_;
  int64_t count_ = 0;
};

template <class Body>
void mask_fill::each_word(uint64_t parts, const Body& body) const {
  for (; parts; parts &= parts - 1) {
    const size_t first = std::countr_zero(parts) * part_, end = std::min(first + part_, taken_.words);
    for (size_t i = first; i < end; ++i) body(i);
  }
}

inline bool mask_fill::is_in_layer(const voxel_position& at) const {
  const size_t word = at.x / 64;
  return layer_parts_[row_number(at.y, at.z)] >> word / part_ & 1 &&
         layer_->row(at.y, at.z)[word] >> at.x % 64 & 1;
}

template <class Body>
void mask_fill::each_of_layer(const Body& body) const {
  const region& all = layer_region_;
  for (int z = all.z_min; z <= all.z_max; ++z) {
    for (int y = all.y_min; y <= all.y_max; ++y) {
      each_word(layer_parts_[row_number(y, z)], [&](size_t i) {
        for (uint64_t left = layer_->row(y, z)[i]; left; left &= left - 1) {
          body(voxel_position{static_cast<int>(i) * 64 + std::countr_zero(left), y, z});
        }
      });
    }
  }
}
