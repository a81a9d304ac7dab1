#include <doctest/doctest.h>

#include <cmath>
#include <deque>

#include "processing/neighbours.h"
#include "processing/surface_normals.h"
#include "processing/voxel_groups.h"
#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"
#include "volume/placement.h"

namespace {

struct world {
  marking_sets sets;
  staged_module module{"command", "experimental"};
};

// Gives the pieces of the classes 1, 2 and 3, slice by slice, 10 or 11 when the lowest border class at their
// side is 3 or 4, else 12.
void plain_pieces(plain_block& block, int axis) {
  const plain_block before = block;
  const int u = axis == 0 ? 1 : 0, v = axis == 2 ? 1 : 2;
  std::vector<bool> done(before.classes.size());
  for (size_t start = 0; start < done.size(); ++start) {
    const int own = before.classes[start];
    if (own < 1 || own > 3 || done[start]) continue;
    std::vector<size_t> piece = {start};
    done[start] = true;
    int touched = 256;
    for (size_t i = 0; i < piece.size(); ++i) {
      for (int n = 0; n < 9; ++n) {
        auto at = before.position(piece[i]);
        at[u] += n % 3 - 1;
        at[v] += n / 3 - 1;
        if (n == 4) continue;
        if (!before.contains(at[0], at[1], at[2])) {
          touched = -1;
          continue;
        }
        const size_t voxel = before.index(at[0], at[1], at[2]);
        const int value = before.classes[voxel];
        if (value == 3 || value == 4) touched = std::min(touched, value);
        if (value != own || done[voxel]) continue;
        done[voxel] = true;
        piece.push_back(voxel);
      }
    }
    for (const size_t voxel : piece) {
      block.classes[voxel] = static_cast<uint8_t>(touched == 3 ? 10 : touched == 4 ? 11 : 12);
    }
  }
}

using vector = std::array<double, 3>;

// Follows the tubes of the classes 1 to 3 front by front. They become 10 to 12; what is left behind at forks
// becomes 20.
class plain_follower {
 public:
  plain_follower(plain_block* block, int tolerance, size_t history, double bias)
      : block_(*block), tolerance_(tolerance), history_(history), bias_(bias) {}

  void run() {
    for (size_t i = 0; i < block_.classes.size(); ++i) {
      if (block_.classes[i] >= 1 && block_.classes[i] <= 3) follow(i);
    }
  }

 private:
  using front = std::vector<voxel_position>;
  uint8_t& value(const voxel_position& at) { return block_.classes[block_.index(at.x, at.y, at.z)]; }
  void mark(const front& voxels, int to) {
    for (const voxel_position& at : voxels) value(at) = static_cast<uint8_t>(to);
  }

  void follow(size_t seed) {
    const int own = block_.classes[seed];
    const auto [x, y, z] = block_.position(seed);
    front now = {{x, y, z}};
    centres_.clear();
    for (int parted = 0;;) {
      front next;
      for (const voxel_position& at : now) {
        for (const voxel_position& step : all_neighbours) {
          const voxel_position to = {at.x + step.x, at.y + step.y, at.z + step.z};
          if (!block_.contains(to.x, to.y, to.z) || value(to) != own) continue;
          value(to) = static_cast<uint8_t>(own + 9);
          next.push_back(to);
        }
      }
      if (next.empty()) return;
      front first, others;
      for (const front& part : touching_groups(next)) {
        front& whole = first.empty() ? first : others;
        whole.insert(whole.end(), part.begin(), part.end());
      }
      now = first;
      now.insert(now.end(), others.begin(), others.end());
      centres_.push_front(centre_of(now));
      parted = others.empty() ? 0 : parted + 1;
      if (others.empty() || parted < tolerance_) continue;
      mark(now, 20);
      const vector3 recent = centres_[std::min(history_, centres_.size() - 1)];
      const vector3 before =
          centres_.size() > 2 * history_ ? unit(centres_[2 * history_] - recent) : vector3{};
      const double of_first = dot(unit(recent - centre_of(first)), before);
      const double of_others = dot(unit(recent - centre_of(others)), before);
      if (std::abs(of_first - of_others) <= bias_) return;
      now = of_first > of_others ? first : others;
      mark(now, own + 9);
      centres_.front() = centre_of(now);
    }
  }

  static vector3 unit(const vector3& v) { return unit_vector(v, {}); }
  static vector3 centre_of(const front& voxels) {
    vector3 sum = {};
    for (const voxel_position& at : voxels) sum = sum + vector3{at.x + 0.0, at.y + 0.0, at.z + 0.0};
    return 1.0 / static_cast<double>(voxels.size()) * sum;
  }

  plain_block& block_;
  const int tolerance_;
  const size_t history_;
  const double bias_;
  std::deque<vector3> centres_;
};

// How far a point is from a line through the middle of the block.
double distance_to_line(const vector& point, const vector& middle, const vector& direction, bool one_way) {
  double along = 0, squares = 0;
  for (int i = 0; i < 3; ++i) along += (point[i] - middle[i]) * direction[i];
  if (one_way) along = std::max(along, 0.0);
  for (int i = 0; i < 3; ++i) squares += std::pow(point[i] - middle[i] - along * direction[i], 2);
  return std::sqrt(squares);
}

}  // namespace

TEST_CASE("pieces get the classes of what they touch") {
  const world all;
  for (int axis = 0; axis < 3; ++axis) {
    const std::string line = std::string("LOWCOMP ") + "xyz"[axis] + " 1-3 3,4 10-12";
    CHECK(compare_all(line, [&](const random_volume&, std::vector<plain_block>& blocks) {
      plain_pieces(blocks[0], axis);
      return "301 O.K.";
    }));
  }
  test_volume volume(5, 5, 1);
  CHECK(answer("LOWCOMP z 1 3,4 10,11") == "403 Error: No border target.target set must be 1 larger");
  CHECK(answer("LOWCOMP z 1 3 254-255") == "301 O.K.");
  CHECK(answer("LOWCOMP t 1 3 10,11") == "506 Parameter 1 (axis=0..2) invalid");
  CHECK(answer("LOWCOMP z 1 x 10,11") == "506 Parameter 2 (border_set=0-255) invalid");
  CHECK(answer("LOWCOMP z 5 1 10,11") == "403 Error: No valid classes in one set.");
}

TEST_CASE("forks of hollow tubes are found, straight tubes have none") {
  const world all;
  vec_init();
  for (const double radius : {1.5, 2.3, 4.2}) {
    for (const bool forks : {false, true}) {
      CAPTURE(radius);
      CAPTURE(forks);
      test_volume volume(50, 40, 20);
      const vector middle = {24.5, 14.5, 9.5};
      const auto fill = [&] {
        for (int z = 0; z < 20; ++z) {
          for (int y = 0; y < 40; ++y) {
            for (int x = 0; x < 50; ++x) {
              const vector at = {x + 0.0, y + 0.0, z + 0.0};
              const double trunk = distance_to_line(at, middle, {1, 0, 0}, false);
              const double branch = forks ? distance_to_line(at, middle, {0, 1, 0}, true) : 100;
              const double distance = std::min(trunk, branch);
              volume.classes()(x, y, z) = distance < radius ? 2 : distance < radius + 1.8 ? 1 : 0;
              // Inside lies towards the middle line.
              vector3 inside = {0, middle[1] - y, middle[2] - z};
              if (branch < trunk) inside = {middle[0] - x, 0, middle[2] - z};
              volume.grey()(x, y, z) = normal_code(inside);
            }
          }
        }
      };
      std::vector<uint8_t> first;
      with_workers([&] {
        fill();
        CHECK(answer("FINDFORK2 1 100") == "303 O.K. Filled up to fork.");
        const voxels<uint8_t> now = volume.classes();
        const std::vector<uint8_t> classes(now.data, now.data + now.size());
        CHECK(std::ranges::count(classes, 100) > 0);
        int found = 0;
        for (int z = 0; z < 20; ++z) {
          for (int y = 0; y < 32; ++y) {
            for (int x = 8; x < 42; ++x) {  // open ends look like anything
              if (now(x, y, z) < 101) continue;
              ++found;
              CHECK(std::hypot(x - middle[0], y - middle[1], z - middle[2]) < 3 * radius + 5);
              CHECK(volume.grey()(x, y, z) == 65536 + 100 - 376);
              CHECK(volume.depth()(x, y, z) == 0);
            }
          }
        }
        CHECK((found > 0) == forks);
        if (first.empty()) first = classes;
        CHECK(classes == first);
      });
    }
  }
  test_volume volume(5, 5, 5);
  CHECK(answer("FINDFORK2 1 1") == "506 Parameter 2 (to=0..255) invalid");
}

TEST_CASE("at a fork the straighter branch is followed") {
  const world all;
  test_volume volume(60, 50, 15);
  const auto draw = [&] {
    for (int z = 0; z < 15; ++z) {
      for (int y = 0; y < 50; ++y) {
        for (int x = 0; x < 60; ++x) {
          const vector at = {x + 0.0, y + 0.0, z + 0.0}, fork = {25, 7, 7};
          const double distance = std::min(distance_to_line(at, fork, {1, 0, 0}, false),
                                           distance_to_line(at, fork, {0.5, 0.866, 0}, true));
          volume.classes()(x, y, z) = distance < 3 ? 1 : 0;
        }
      }
    }
  };
  draw();
  CHECK(answer("FINDFORK3 2 1 10 20 6 0.1") == "303 O.K. Fork detection completed.");
  CHECK(volume.classes()(5, 7, 7) == 10);
  CHECK(volume.classes()(55, 7, 7) == 10);
  const voxels<uint8_t> now = volume.classes();
  CHECK(std::count(now.data, now.data + now.size(), 20) > 10);
  draw();
  CHECK(answer("FINDFORK3 2 1 10 20") == "303 O.K. Fork detection completed.");  // every fork ends it
  CHECK(std::count(now.data, now.data + now.size(), 20) > 20);
  draw();
  CHECK(answer("FINDFORK3 2 1 1 20") == "303 O.K. Fork detection completed.");
  CHECK(std::count(now.data, now.data + now.size(), 20) == 0);
  CHECK(answer("FINDFORK3 2 1 10 20 101") == "506 Parameter 5 (history=0..100) invalid");
  CHECK(answer("FINDFORK3 2 1 10 20 5 3") == "506 Parameter 6 (bias=0..2) invalid");
  CHECK(answer("FINDFORK3 1001") == "506 Parameter 1 (tolerance=0..1000) invalid");
}

TEST_CASE("tubes are followed front by front") {
  const world all;
  const struct {
    const char* line;
    int tolerance, history;
    double bias;
  } cases[] = {{"FINDFORK3 0 1-3 10-12 20 1 0", 0, 1, 0},
               {"FINDFORK3 2 1-3 10-12 20 2 0.1", 2, 2, 0.1},
               {"FINDFORK3 1 1-3 10-12 20", 1, 0, 0.2}};
  for (const auto& c : cases) {
    CHECK(compare_all(
        c.line,
        [&](const random_volume&, std::vector<plain_block>& blocks) {
          plain_follower(&blocks[0], c.tolerance, c.history, c.bias).run();
          return "303 O.K. Fork detection completed.";
        },
        4));
  }
}
