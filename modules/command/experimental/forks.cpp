// Finds where tubes such as vessels fork.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <deque>
#include <numeric>

#include "core/vectors.h"
#include "modules/command/experimental/experimental.h"
#include "processing/neighbours.h"
#include "processing/voxel_groups.h"
#include "volume/placement.h"

uint8_t cuts[256];

// ---- In the wall of a hollow tube, whose voxels know the way inside ----

namespace {

struct found_fork {
  size_t seed;  // the voxel of the wall from where it was found
  voxel_position centre;
  int branches;
};

struct found_forks : std::vector<found_fork> {
  void operator+=(const found_forks& other) { insert(end(), other.begin(), other.end()); }
};

class wall_probe {
 public:
  wall_probe(const voxels<uint8_t>& classes, const voxels<uint16_t>& directions, uint8_t wall)
      : classes_(classes), directions_(directions), wall_(wall) {}

  // Looks from a voxel of the wall across the tube, and into how many branches the wall goes on around the
  // middle. No branches when there is no other side.
  found_fork operator()(const voxel_position& seed) {
    const int width = half_voxels_across(seed);
    if (width < 0) return {};
    const voxel_position centre = on_the_way(seed, width / 2);
    if (!contains(classes_, centre)) return {};
    // The ball reaches half a lumen beyond the wall.
    const double radius = 3.0 * width / 8 + 1;
    const size_t index = &classes_(seed.x, seed.y, seed.z) - classes_.data;
    return {index, centre, static_cast<int>(touching_groups(wall_leaving(seed, centre, radius)).size())};
  }

 private:
  static constexpr int farthest = 60;                 // half voxels across a tube
  static constexpr int reach = 3 * farthest / 8 + 3;  // of the ball and what touches it
  static constexpr int side = 2 * reach + 1;

  voxel_position on_the_way(const voxel_position& seed, int half_voxels) const {
    const int32_t* const direction = polartab[directions_(seed.x, seed.y, seed.z)];
    const auto at = [&](int start, int axis) { return start + ((half_voxels * direction[axis]) >> 13); };
    return {at(seed.x, 0), at(seed.y, 1), at(seed.z, 2)};
  }

  int half_voxels_across(const voxel_position& seed) const {
    bool inside = false;
    for (int i = 0; i < farthest; ++i) {
      const voxel_position at = on_the_way(seed, i);
      if (!contains(classes_, at)) return i;
      const bool is_wall = classes_(at.x, at.y, at.z) == wall_;
      if (is_wall && inside) return i;
      inside |= !is_wall;
    }
    return -1;
  }

  // What a fill through the wall reaches first outside the ball.
  std::vector<voxel_position> wall_leaving(const voxel_position& seed, const voxel_position& centre,
                                           double radius) {
    const auto seen = [&](const voxel_position& at) -> char& {
      return seen_[((at.z - centre.z + reach) * side + at.y - centre.y + reach) * side + at.x - centre.x +
                   reach];
    };
    std::vector<voxel_position> leaving;
    inside_.assign(1, seed);
    seen(seed) = true;
    for (size_t i = 0; i < inside_.size(); ++i) {
      const voxel_position from = inside_[i];
      each_neighbour(classes_, all_neighbours, from, [&](const voxel_position& at, size_t) {
        if (classes_(at.x, at.y, at.z) != wall_ || seen(at)) return;
        seen(at) = true;
        const double x = at.x - centre.x, y = at.y - centre.y, z = at.z - centre.z;
        (x * x + y * y + z * z < radius * radius ? inside_ : leaving).push_back(at);
      });
    }
    for (const voxel_position& at : inside_) seen(at) = false;
    for (const voxel_position& at : leaving) seen(at) = false;
    return leaving;
  }

  const voxels<uint8_t> classes_;
  const voxels<uint16_t> directions_;
  const uint8_t wall_;
  std::vector<char> seen_ = std::vector<char>(size_t{side} * side * side);  // around the centre
  std::vector<voxel_position> inside_;
};

}  // namespace

int mod_command_experimental_filltofork2(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(from to)");
  for (const char* field : {"Class", "Depth", "Norm"}) call.writes(field);
  const auto from = static_cast<uint8_t>(call.uint_in(0, 255, "from=0..255"));
  const uint32_t to = call.uint_in(0, 255, "to=0..255");
  if (!call.answered() && from == to) call.invalid("to=0..255");
  const std::vector<voxel_block> blocks = call.blocks();
  if (blocks.empty()) return 0;
  const voxel_block& block = blocks.front();
  const voxel_mask wall(block.classes, class_selection::only(from));
  found_forks found = call.each_slice("Finding forks.", found_forks(),
                                      [&, probe = wall_probe(block.classes, block.grey, from)](
                                          const slice_rows& slice, found_forks& mine) mutable {
                                        for (const voxel_row& at : slice) {
                                          if (abort_wanted()) return;
                                          wall.each_in_row(at.y, at.z, [&](int x) {
                                            const found_fork fork = probe({x, at.y, at.z});
                                            if (fork.branches >= 2) mine.push_back(fork);
                                          });
                                        }
                                      });
  if (operation_aborted()) return call.stopped();
  std::ranges::sort(found, {}, &found_fork::seed);  // the last one wins
  for (const auto& [seed, at, branches] : found) {
    block.classes(at.x, at.y, at.z) = static_cast<uint8_t>(to + branches - 2);
    block.grey(at.x, at.y, at.z) = static_cast<uint16_t>(to - 376);
    block.depth(at.x, at.y, at.z) = 0;
  }
  return call.done("Filled up to fork.");
}

// ---- In solid tubes, which are followed from end to end ----

namespace {

using front = std::vector<voxel_position>;  // what a fill reaches in one step

vector3 centre_of(const front& voxels) {
  vector3 sum = {};
  for (const voxel_position& at : voxels) sum = sum + vector3{at.x + 0.0, at.y + 0.0, at.z + 0.0};
  return 1.0 / static_cast<double>(voxels.size()) * sum;
}

vector3 direction_of(const vector3& way) {
  const double size = length(way);
  return size > 0 ? 1 / size * way : vector3{};
}

struct fork_rules {
  int tolerance;  // so many fronts may lie in parts without a fork
  int history;    // fronts that a direction spans
  double bias;    // by how much a branch must go on straighter than the others
};

class tube_follower {
 public:
  // `left` holds what no tube has taken yet.
  tube_follower(const voxels<uint8_t>& classes, const fork_rules& rules, const voxel_mask& left)
      : classes_(classes), rules_(rules), left_(left) {}

  void follow(const voxel_position& seed, uint8_t taken_class, uint8_t cut_class) {
    const uint8_t own = classes_(seed.x, seed.y, seed.z);
    centres_.clear();
    int parted = 0;  // fronts one after the other
    for (front now = next_front({seed}, own, taken_class); !now.empty() && !abort_wanted();
         now = next_front(now, own, taken_class)) {
      std::vector<front> parts = touching_groups(now);
      parted = parts.size() > 1 ? parted + 1 : 0;
      const front first = std::move(parts.front());
      front others;
      for (size_t i = 1; i < parts.size(); ++i) others.insert(others.end(), parts[i].begin(), parts[i].end());
      if (others.empty() || parted < rules_.tolerance) {
        remember(centre_of(now));
        now = first;
        now.insert(now.end(), others.begin(), others.end());
        continue;
      }
      mark(now, cut_class);
      now = straighter(first, others, centre_of(now));
      mark(now, taken_class);
      if (now.empty()) return;
    }
  }

 private:
  front next_front(const front& from, uint8_t own, uint8_t taken_class) const {
    front next;
    for (const voxel_position& at : from) {
      each_neighbour(classes_, all_neighbours, at, [&](const voxel_position& to, size_t) {
        uint8_t& value = classes_(to.x, to.y, to.z);
        if (value != own || !left_.has(to.x, to.y, to.z)) return;
        left_.row(to.y, to.z)[to.x / 64] &= ~(uint64_t{1} << to.x % 64);
        value = taken_class;
        next.push_back(to);
      });
    }
    return next;
  }

  void mark(const front& voxels, uint8_t value) const {
    for (const voxel_position& at : voxels) classes_(at.x, at.y, at.z) = value;
  }

  void remember(const vector3& centre) {
    centres_.push_front(centre);
    if (centres_.size() > 2 * static_cast<size_t>(rules_.history) + 1) centres_.pop_back();
  }

  // The part that goes on in the direction from before; neither if that is not clear.
  front straighter(const front& first, const front& others, const vector3& middle) {
    remember(middle);
    const auto history = static_cast<size_t>(rules_.history);
    const vector3 recent = centres_[std::min(history, centres_.size() - 1)];
    const vector3 oldest = centres_.size() > 2 * history ? centres_[2 * history] : vector3{-1, -1, -1};
    const vector3 before = centres_.size() > 2 * history ? direction_of(oldest - recent) : vector3{};
    print("oldhist", oldest);
    print("oldhist", before);
    const auto straightness = [&](const front& part, int number) {
      const vector3 way = direction_of(recent - centre_of(part));
      print("newhist", way);
      fprintf(stderr, "angle%d: %f\n", number, dot(way, before));
      return dot(way, before);
    };
    const double of_others = straightness(others, 1), of_first = straightness(first, 2);
    const front* const chosen = of_first > of_others + rules_.bias   ? &first
                                : of_others > of_first + rules_.bias ? &others
                                                                     : nullptr;
    if (!chosen) return {};
    centres_.front() = centre_of(*chosen);
    return *chosen;
  }
  static void print(const char* what, const vector3& v) {
    fprintf(stderr, "%s is %f %f %f\n", what, v.x, v.y, v.z);
  }

  const voxels<uint8_t> classes_;
  const fork_rules rules_;
  const voxel_mask& left_;
  std::deque<vector3> centres_;  // of the fronts, the newest first
};

}  // namespace

int mod_command_experimental_filltofork3(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(tolerance from to cuts [history [bias]])");
  call.writes("Class");
  fork_rules rules = {};
  rules.tolerance = static_cast<int>(call.uint_in(0, 1000, "tolerance=0..1000"));
  const uint32_t from = call.class_set("input_set=0-255"), to = call.class_set("output_set=0-255"),
                 cut = call.class_set("cut_set=0-255");
  rules.history = static_cast<int>(call.uint_in(0, 100, "history=0..100", 0));
  rules.bias = call.double_in(0, 2, "bias=0..2", 0.2);
  constexpr const char* none = "No valid classes in one set.";
  call.drop_protected(from, none);
  if (!call.answered() && (sets_number(to) == 0 || sets_number(cut) == 0)) call.forbid(none);
  const std::vector<voxel_block> blocks = call.blocks();
  if (blocks.empty()) return 0;

  const voxels<uint8_t>& classes = blocks.front().classes;
  const class_change change(from, to);
  sets_makemaptrans(from, cut, cuts);
  const voxel_mask left(classes, from);
  tube_follower tubes(classes, rules, left);
  const waitbar progress("Finding forks.", classes.depth);
  for (int z = 0; z < classes.depth && !operation_aborted(); ++z) {
    for (int y = 0; y < classes.height; ++y) {
      for (int x = 0; x < classes.width; ++x) {
        if (!left.row(y, z)[x / 64]) {
          x |= 63;
          continue;
        }
        if (!left.has(x, y, z)) continue;
        const uint8_t own = classes(x, y, z), taken = change[own], branch = cuts[own];
        if (own != taken && own != branch && taken != branch) tubes.follow({x, y, z}, taken, branch);
      }
    }
    waitbarUpdate(0, 1, 0);
  }
  return call.done("Fork detection completed.");
}
