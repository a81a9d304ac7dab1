// Finds where tubes such as vessels fork.
#include <algorithm>
#include <bit>
#include <cstdio>
#include <deque>
#include <span>

#include "core/vectors.h"
#include "modules/command/experimental/experimental.h"
#include "processing/framed_mask.h"
#include "processing/voxel_groups.h"
#include "volume/placement.h"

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

// What a fill reaches in one step, as places in a framed mask. The order matters: it tells which part of a
// front is the first.
using front = std::vector<size_t>;

// Where each voxel of a front stands in it.
class front_numbers {
 public:
  void set(const front& voxels) {
    const size_t slots = std::bit_ceil(2 * voxels.size() + 8);
    if (slots > slots_.size()) slots_.resize(slots);
    last_ = slots - 1;
    std::fill_n(slots_.begin(), slots, slot{});
    for (size_t i = 0; i < voxels.size(); ++i) {
      size_t at = first_slot(voxels[i]);
      while (slots_[at].place) at = (at + 1) & last_;
      slots_[at] = {voxels[i], i};
    }
  }
  size_t operator[](size_t place) const {
    size_t at = first_slot(place);
    while (slots_[at].place != place) at = (at + 1) & last_;
    return slots_[at].number;
  }

 private:
  struct slot {
    size_t place = 0, number = 0;  // 0 is no place: it lies in the frame
  };
  // Neighbours of a row are neighbours here, too.
  size_t first_slot(size_t place) const {
    return (place / 8 * 0x9E3779B97F4A7C15 >> 20 << 3 | place % 8) & last_;
  }

  std::vector<slot> slots_;
  size_t last_ = 0;
};

vector3 direction_of(const vector3& way) { return unit_vector(way, {}); }

struct fork_rules {
  int tolerance;  // so many fronts may lie in parts without a fork
  int history;    // fronts that a direction spans
  double bias;    // by how much a branch must go on straighter than the others
};

// Follows the tubes of one class.
class tube_follower {
 public:
  tube_follower(const voxel_mask& members, const voxel_mask& nothing, const fork_rules& rules)
      : rules_(rules), left_(members), kept_(members), front_(nothing) {}

  bool is_left(const voxel_position& at) const { return left_.has(at); }

  void follow(const voxel_position& seed) {
    centres_.clear();
    int parted = 0;  // fronts one after the other
    now_.assign(1, left_.place(seed));
    for (next_front(); !now_.empty() && !abort_wanted(); next_front()) {
      const size_t first = group();
      parted = first < now_.size() ? parted + 1 : 0;
      const vector3 middle = centre_of(now_);
      remember(middle);
      if (first == now_.size() || parted < rules_.tolerance) continue;
      for (const size_t at : now_) kept_.clear(at);
      go_straight_on(first);
      for (const size_t at : now_) kept_.set(at);
    }
  }

  void mark_taken(const voxel_mask& members, voxel_mask* taken) const { left_.mark_missing(members, taken); }
  // Of these, the branches that were left behind.
  void mark_cut(const voxel_mask& members, voxel_mask* cut) const { kept_.mark_missing(members, cut); }

 private:
  void next_front() {
    next_.clear();
    for (const size_t from : now_) {
      for (uint32_t found = left_.neighbours(from); found; found &= found - 1) {
        next_.push_back(left_.next_to(from, std::countr_zero(found)));
        left_.clear(next_.back());
      }
    }
    now_.swap(next_);
  }

  // Sorts the front into parts that touch each other nowhere: first that of its first voxel. In each the
  // voxels stand as they are reached from its first one. Returns the size of the first part.
  size_t group() {
    numbers_.set(now_);
    for (const size_t at : now_) front_.set(at);
    next_.clear();
    size_t first = 0, reached = 0;
    for (const size_t start : now_) {
      if (!front_.has(start)) continue;
      if (!first) first = next_.size();
      front_.clear(start);
      next_.push_back(start);
      for (; reached < next_.size(); ++reached) {
        const size_t from = next_[reached], before = next_.size();
        for (uint32_t found = front_.neighbours(from); found; found &= found - 1) {
          next_.push_back(front_.next_to(from, std::countr_zero(found)));
          front_.clear(next_.back());
        }
        if (next_.size() - before > 1) {
          std::ranges::sort(next_.begin() + static_cast<ptrdiff_t>(before), next_.end(), {},
                            [&](size_t place) { return numbers_[place]; });
        }
      }
    }
    now_.swap(next_);
    return first ? first : now_.size();
  }

  vector3 centre_of(std::span<const size_t> voxels) const {
    int64_t x = 0, y = 0, z = 0;
    for (const size_t place : voxels) {
      const voxel_position at = left_.position(place);
      x += at.x;
      y += at.y;
      z += at.z;
    }
    const auto sum = vector3{static_cast<double>(x), static_cast<double>(y), static_cast<double>(z)};
    return 1.0 / static_cast<double>(voxels.size()) * sum;
  }

  void remember(const vector3& centre) {
    centres_.push_front(centre);
    if (centres_.size() > 2 * static_cast<size_t>(rules_.history) + 1) centres_.pop_back();
  }

  // Leaves only the part that goes on in the direction from before; neither if that is not clear.
  void go_straight_on(size_t first_size) {
    const auto history = static_cast<size_t>(rules_.history);
    const vector3 recent = centres_[std::min(history, centres_.size() - 1)];
    const vector3 oldest = centres_.size() > 2 * history ? centres_[2 * history] : vector3{-1, -1, -1};
    const vector3 before = centres_.size() > 2 * history ? direction_of(oldest - recent) : vector3{};
    const std::span<const size_t> all = now_;
    const vector3 first = centre_of(all.first(first_size)), others = centre_of(all.subspan(first_size));
    const vector3 to_first = direction_of(recent - first), to_others = direction_of(recent - others);
    const double of_first = dot(to_first, before), of_others = dot(to_others, before);
    fprintf(stderr,
            "oldhist is %f %f %f\noldhist is %f %f %f\n"
            "newhist is %f %f %f\nangle1: %f\nnewhist is %f %f %f\nangle2: %f\n",
            oldest.x, oldest.y, oldest.z, before.x, before.y, before.z, to_others.x, to_others.y, to_others.z,
            of_others, to_first.x, to_first.y, to_first.z, of_first);
    const auto end_of_first = now_.begin() + static_cast<ptrdiff_t>(first_size);
    if (of_first > of_others + rules_.bias) {
      now_.erase(end_of_first, now_.end());
      centres_.front() = first;
    } else if (of_others > of_first + rules_.bias) {
      now_.erase(now_.begin(), end_of_first);
      centres_.front() = others;
    } else {
      now_.clear();
    }
  }

  const fork_rules rules_;
  framed_mask left_;   // what no tube has taken yet
  framed_mask kept_;   // all but branches that were cut off
  framed_mask front_;  // what is not grouped yet
  front now_, next_;
  front_numbers numbers_;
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
  uint8_t branches[256];
  sets_makemaptrans(from, cut, branches);
  // A tube has one class, and no class sees what becomes of the others.
  voxel_mask left(classes, from), found(classes.width, classes.height, classes.depth);
  for (int own = 0; own < 256 && !operation_aborted(); ++own) {
    const uint8_t taken = change[own], branch = branches[own];
    if (!change.from().has(own) || own == taken || own == branch || taken == branch) continue;
    voxel_mask members(classes, class_selection::only(own));
    members.keep(left);
    left.remove(members);
    found.clear();
    tube_follower tubes(members, found, rules);
    const waitbar progress("Finding forks.", classes.depth);
    for (int z = 0; z < classes.depth && !operation_aborted(); ++z) {
      for (int y = 0; y < classes.height; ++y) {
        members.each_in_row(y, z, [&](int x) {
          if (tubes.is_left({x, y, z})) tubes.follow({x, y, z});
        });
      }
      waitbarUpdate(0, 1, 0);
    }
    tubes.mark_taken(members, &found);
    class_change(taken).apply(classes, found);
    tubes.mark_cut(members, &found);
    class_change(branch).apply(classes, found);
  }
  return call.done("Fork detection completed.");
}
