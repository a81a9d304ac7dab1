// Looks at the surface around each voxel along the normal that "Norm" holds there.
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "commands/voxel_call.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/framed_mask.h"
#include "volume/placement.h"

namespace {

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

// A patch of surface that stays within a cylinder around its first voxel is a polyp.
//
// Whether it is one depends on those that were found before, since their voxels are surface no more. So
// workers look ahead at many voxels; then the results are taken over in order, and what was overtaken by a
// polyp nearby is looked at again.
class polyp_search {
 public:
  polyp_search(const voxel_block& block, const voxel_mask& members, double height, double radius)
      : grey_(block.grey), surface_(members), height_(height), radius_(radius) {
    members.each([&](const voxel_position& at) { seeds_.push_back(at); });
    const notes empty(std::max(std::abs(height), 0.5), radius);
    notes_ = std::vector<notes>(std::max(worker_count(), 1), empty);
  }

  void run(voxel_mask* found) {
    constexpr size_t ahead = 1024;
    const waitbar progress("Finding polyps.", static_cast<int64_t>(seeds_.size()));
    std::vector<std::vector<voxel_position>> patches(std::min(ahead, seeds_.size()));
    for (size_t first = 0; first < seeds_.size() && !operation_aborted(); first += ahead) {
      const size_t count = std::min(ahead, seeds_.size() - first);
      parallel_bands(static_cast<int64_t>(count), 16, [&](int64_t begin, int64_t end, int worker) {
        for (int64_t i = begin; i < end && !abort_wanted(); ++i)
          find_patch(seeds_[first + i], &notes_[worker], &patches[i]);
      });
      if (operation_aborted()) return;
      std::vector<voxel_position> polyps;  // among these
      for (size_t i = 0; i < count; ++i) {
        const voxel_position& seed = seeds_[first + i];
        if (is_outdated(seed, patches[i], polyps)) find_patch(seed, &notes_.front(), &patches[i]);
        if (patches[i].empty()) continue;
        polyps.push_back(seed);
        for (const voxel_position& at : patches[i]) {
          surface_.clear(at);
          found->row(at.y, at.z)[at.x / 64] |= uint64_t{1} << at.x % 64;
        }
      }
      waitbarUpdate(0, static_cast<int>(count), 0);
    }
  }

 private:
  // The voxels of the polyp that begins here; none if there is none.
  void find_patch(const voxel_position& seed, notes* mine, std::vector<voxel_position>* patch) const {
    patch->clear();
    if (!surface_.has(seed)) return;
    const normal_axis axis(seed, grey_(seed.x, seed.y, seed.z));
    mine->start(seed);
    mine->set(seed, notes::taken);
    patch->push_back(seed);
    // The last ones first: that leads out of the cylinder soonest.
    std::vector<voxel_position>& waiting = mine->waiting;
    waiting.assign(1, seed);
    bool leaves = false;
    while (!waiting.empty() && !leaves) {
      const voxel_position from = waiting.back();
      waiting.pop_back();
      each_member_around(surface_, from, [&](const voxel_position& at) {
        const normal_axis::place place = axis.of(at);
        const double above = height_ < 0 ? -place.height : place.height;
        if (leaves || above > std::abs(height_)) return;
        leaves = above < -0.5 || place.radius > radius_;
        if (leaves || (*mine)[at] != notes::unknown) return;
        mine->set(at, notes::taken);
        patch->push_back(at);
        waiting.push_back(at);
      });
    }
    if (leaves) patch->clear();
  }

  // Could polyps that were found since change the result?
  bool is_outdated(const voxel_position& seed, const std::vector<voxel_position>& patch,
                   const std::vector<voxel_position>& polyps) const {
    if (!patch.empty()) {
      return !std::ranges::all_of(patch, [&](const voxel_position& at) { return surface_.has(at); });
    }
    const int far = 2 * (static_cast<int>(std::hypot(std::max(std::abs(height_), 0.5), radius_)) + 3);
    return std::ranges::any_of(polyps, [&](const voxel_position& at) {
      return std::abs(at.x - seed.x) <= far && std::abs(at.y - seed.y) <= far &&
             std::abs(at.z - seed.z) <= far;
    });
  }

  const voxels<uint16_t> grey_;
  framed_mask surface_;
  const double height_, radius_;
  std::vector<voxel_position> seeds_;
  std::vector<notes> notes_;
};

int reply(voxel_call* call, const char* what, int height, int radius) {
  char text[100];
  snprintf(text, sizeof text, "%s (%d %d) now.", what, height, radius);
  return call->ok(text);
}

class_change disjoint_classes(voxel_call* call) {
  const uint32_t from = call->class_set("fromset", SET_INPUT), to = call->class_set("toset", SET_OUTPUT);
  return call->map_classes(from, to, "No valid input classes.", voxel_call::disjoint);
}

}  // namespace

int mod_command_tagsort_markcg_polyp(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(zmax rmax [from to])");
  call.reads("Norm");
  call.writes("Class");
  const int height = call.int_in(-500, 500, "zmax=0..-+500");
  const int radius = call.int_in(-500, 500, "rmax=0..-+500");
  const class_change change = disjoint_classes(&call);
  if (call.answered()) return 0;
  call.change_found(change, [&](const voxel_block& block, const voxel_mask& members, voxel_mask* found) {
    polyp_search(block, members, 0.1 * height, 0.1 * radius).run(found);
  });
  return reply(&call, "Marking polyps", height, radius);
}

namespace {

struct band {
  double lowest, highest, radius;
};

// In how many pieces does the surface around a voxel leave the cylinder along its normal?
int count_exits(const framed_mask& surface, const voxel_position& seed, uint16_t normal, const band& limits,
                notes* mine) {
  const normal_axis axis(seed, normal);
  std::vector<voxel_position>&waiting = mine->waiting, &border = mine->found;
  mine->start(seed);
  mine->set(seed, notes::taken);
  waiting.assign(1, seed);
  border.clear();
  while (!waiting.empty()) {
    const voxel_position from = waiting.back();
    waiting.pop_back();
    each_member_around(surface, from, [&](const voxel_position& at) {
      const normal_axis::place place = axis.of(at);
      if (place.height < limits.lowest || place.height > limits.highest) return;
      if ((*mine)[at] != notes::unknown) return;
      const bool leaves = place.radius > limits.radius;
      mine->set(at, leaves ? notes::border : notes::taken);
      (leaves ? border : waiting).push_back(at);
    });
  }
  int pieces = 0;
  for (const voxel_position& first : border) {
    if ((*mine)[first] != notes::border) continue;
    ++pieces;
    mine->set(first, notes::taken);
    waiting.assign(1, first);
    while (!waiting.empty()) {
      const voxel_position from = waiting.back();
      waiting.pop_back();
      each_member_around(surface, from, [&](const voxel_position& at) {
        if ((*mine)[at] != notes::border) return;
        mine->set(at, notes::taken);
        waiting.push_back(at);
      });
    }
  }
  return pieces;
}

}  // namespace

int mod_command_tagsort_markcg_surfclass(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.reads("Norm");
  call.writes("Class");
  call.synopsis("(zmin zmax rmax from to)");
  const int lowest = call.int_in(-500, 500, "zmin=-500..0");
  const int highest = call.int_in(-500, 500, "zmax=0..500");
  call.number_from(2);
  const int radius = call.int_in(-500, 500, "rmax=0..-+500");
  const uint32_t from = call.class_set("fromset", SET_INPUT), to = call.class_set("toset", SET_OUTPUT);
  call.map_classes(from, to, "No valid input classes.", call.disjoint);
  const uint32_t all = call.scratch_set();
  if (call.answered()) return 0;

  sets_all(all);
  uint8_t class_of[256];  // by the number of pieces
  sets_makemaptrans(all, to, class_of);
  const band limits = {0.1 * lowest, 0.1 * highest, 0.1 * radius};
  const notes empty(std::max(std::abs(limits.lowest), std::abs(limits.highest)), limits.radius);
  for (const voxel_block& block : call.blocks()) {
    // Voxels that have got their class still are surface.
    const voxel_mask seeds(block.classes, from);
    const framed_mask surface(voxel_mask(block.classes, from | to));
    each_slice("SurfClassify", {block}, empty, [&](const slice_rows& slice, notes& mine) {
      for (const voxel_row& at : slice) {
        seeds.each_in_row(at.y, at.z, [&](int x) {
          if (abort_wanted()) return;
          const int pieces = count_exits(surface, {x, at.y, at.z}, at.grey[x], limits, &mine);
          at.classes[x] = class_of[std::min(pieces, 255)];
        });
      }
    });
  }
  return reply(&call, "Classifying surfaces", highest, radius);
}
