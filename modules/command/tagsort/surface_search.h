// What commands share that look at the surface around a voxel along the normal that "Norm" holds there.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <vector>

#include "commands/voxel_call.h"
#include "processing/framed_mask.h"
#include "volume/placement.h"

// The axis through a voxel along its normal.
class normal_axis {
 public:
  normal_axis(const voxel_position& seed, uint16_t code) : seed_(seed) {
    const int32_t* const parts = polartab[code];
    normal_ = {parts[0] / 4096.0, parts[1] / 4096.0, parts[2] / 4096.0};
  }
  struct place {
    double height, radius;
  };
  place of(const voxel_position& at) const {
    const vector3 way = {static_cast<double>(at.x - seed_.x), static_cast<double>(at.y - seed_.y),
                         static_cast<double>(at.z - seed_.z)};
    const double height = dot(way, normal_);
    return {height, length(way - height * normal_)};
  }

 private:
  const voxel_position seed_;
  vector3 normal_;
};

// What a worker notes about the voxels around one of them. There is no need to clear it for the next one.
class notes {
 public:
  // For voxels up to this height and radius, and their neighbours.
  notes(double height, double radius)
      : reach_(static_cast<int>(std::hypot(std::max(radius, 0.0), height)) + 4),
        side_(2 * reach_ + 1),
        numbers_(side_ * side_ * side_) {}
  void start(const voxel_position& seed) {
    seed_ = seed;
    if (last_ > UINT32_MAX - 4) {
      std::ranges::fill(numbers_, 0);
      last_ = 0;
    }
    last_ += 2;
  }
  enum kinds { unknown, taken, border };
  kinds operator[](const voxel_position& at) const {
    const uint32_t number = numbers_[index(at)];
    return number < last_ ? unknown : number == last_ ? taken : border;
  }
  void set(const voxel_position& at, kinds kind) { numbers_[index(at)] = last_ + (kind == border); }
  void operator+=(const notes&) {}
  int reach() const { return reach_; }  // along each axis

  std::vector<voxel_position> waiting, found;  // lists for whoever looks around

 private:
  size_t index(const voxel_position& at) const {
    return ((at.z - seed_.z + reach_) * side_ + at.y - seed_.y + reach_) * side_ + at.x - seed_.x + reach_;
  }

  const int reach_;
  const size_t side_;
  uint32_t last_ = 0;
  voxel_position seed_ = {};
  std::vector<uint32_t> numbers_;
};

// Calls body(neighbour) for those in the mask.
template <class Body>
void each_member_around(const framed_mask& members, const voxel_position& at, const Body& body) {
  for (uint32_t left = members.neighbours(at); left; left &= left - 1) {
    const voxel_position& step = all_neighbours[std::countr_zero(left)];
    body(voxel_position{at.x + step.x, at.y + step.y, at.z + step.z});
  }
}

inline int answer_search(voxel_call* call, const char* what, int height, int radius) {
  char text[100];
  snprintf(text, sizeof text, "%s (%d %d) now.", what, height, radius);
  return call->done(text);
}
