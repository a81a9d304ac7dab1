// Finds what straight lines between two slices cross, without going along all of each line.
//
//   leaping_lines lines(members, near, far - near);     // slices of a mask
//   lines.look_ahead();
//   lines.add(u, v, leaping_lines::from_near, to_u, to_v, count);  // to points of the far slice, side by
//   side lines.look_ahead();                                 // now and then: less is left, so leaps get
//   longer lines.each_found([](int u, int v, int slice) { ... });
//
// They are the lines of for_each_voxel_between(). A map holds how far away the next voxel is that no line has
// met yet. The far slice itself does not belong to it.
#pragma once

#include <cstdint>

#include "processing/voxel_mask.h"

class ZT_API_CLASS leaping_lines {
 public:
  // Is the map worth its memory, and does it have less than 2^31 voxels and sides of less than 2^15?
  static bool suit(const voxel_mask& members, int slices);

  leaping_lines(const voxel_mask& members, int first, int slices);
  void look_ahead();
  enum direction { from_near, from_far };
  // There must be room to read `room_behind` points more.
  static constexpr int room_behind = 16;
  void add(int u, int v, direction way, const int32_t* to_u, const int32_t* to_v, int count);

  template <class Body>
  void each_found(const Body& body) const;

 private:
  const voxel_mask& members_;
  const int first_, slices_;
  const scratch<uint8_t> distances_;  // 0: a member that no line has met
};

template <class Body>
void leaping_lines::each_found(const Body& body) const {
  const uint8_t* distance = distances_.data();
  for (int slice = first_; slice < first_ + slices_; ++slice) {
    for (int v = 0; v < members_.height; ++v, distance += members_.width) {
      members_.each_in_row(v, slice, [&](int u) {
        if (distance[u] != 0) body(u, v, slice);
      });
    }
  }
}
