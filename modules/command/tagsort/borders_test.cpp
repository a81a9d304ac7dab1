#include <doctest/doctest.h>

#include <filesystem>
#include <set>
#include <vector>

#include "processing/neighbours.h"
#include "processing/simple_points.h"
#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

namespace {

using voxel_list = std::vector<size_t>;

template <class Body>
void each_neighbour_of(const plain_block& block, size_t at, Body&& body) {
  const auto [x, y, z] = block.position(at);
  for (size_t i = 0; i < all_neighbours.size(); ++i) {
    const voxel_position& step = all_neighbours[i];
    if (block.contains(x + step.x, y + step.y, z + step.z)) {
      body(block.index(x + step.x, y + step.y, z + step.z), i);
    }
  }
}

voxel_list borders_of(const plain_block& block, const std::set<int>& from) {
  voxel_list found;
  for (size_t i = 0; i < block.classes.size(); ++i) {
    bool differs = false;
    each_neighbour_of(block, i,
                      [&](size_t next, size_t) { differs |= block.classes[next] != block.classes[i]; });
    if (differs && from.count(block.classes[i])) found.push_back(i);
  }
  return found;
}

void flood(const std::set<int>& from, const std::set<int>& open, int repeats, bool carries,
           plain_block* block) {
  voxel_list queue = borders_of(*block, from);
  for (int i = 0; i < repeats; ++i) {
    voxel_list next;
    for (const size_t at : queue) {
      each_neighbour_of(*block, at, [&](size_t to, size_t) {
        if (!open.count(block->classes[to])) return;
        block->classes[to] = block->classes[at];
        if (carries) block->grey[to] = block->grey[at], block->distance[to] = block->distance[at];
        next.push_back(to);
      });
    }
    queue = next;
  }
}

// Does the removal of a voxel keep the parts of the object and of the background around it? Tried out in a
// cube of 27 cells: 0 background, 1 object.
bool keeps_topology(uint32_t configuration) {
  int cells[27] = {};
  const auto cell = [](const voxel_position& at) { return (at.x + 1) * 9 + (at.y + 1) * 3 + at.z + 1; };
  for (size_t i = 0; i < 26; ++i) cells[cell(all_neighbours[i])] = configuration >> i & 1;
  const auto parts = [&](int wanted, int farthest,
                         bool only_at_faces) {  // corners are 3 away from the centre
    int count = 0;
    std::set<int> seen;
    for (const voxel_position& first : all_neighbours) {
      const int away = std::abs(first.x) + std::abs(first.y) + std::abs(first.z);
      if (cells[cell(first)] != wanted || seen.count(cell(first)) || (only_at_faces && away != 1)) continue;
      ++count;
      std::vector<voxel_position> reached = {first};
      seen.insert(cell(first));
      for (size_t i = 0; i < reached.size(); ++i) {
        for (const voxel_position& next : all_neighbours) {
          const int x = next.x - reached[i].x, y = next.y - reached[i].y, z = next.z - reached[i].z;
          const bool touches =
              farthest == 3 ? std::max({x * x, y * y, z * z}) == 1 : x * x + y * y + z * z == 1;
          if (!touches || std::abs(next.x) + std::abs(next.y) + std::abs(next.z) > farthest) continue;
          if (cells[cell(next)] == wanted && seen.insert(cell(next)).second) reached.push_back(next);
        }
      }
    }
    return count;
  };
  return parts(1, 3, false) == 1 && parts(0, 2, true) == 1;
}

template <class MayLeave>
int64_t thin(const std::set<int>& from, int to, int spared, const MayLeave& may_leave, plain_block* block) {
  voxel_list queue = borders_of(*block, from);
  int64_t count = 0;
  for (size_t i = 0; i < queue.size(); ++i) {
    const size_t at = queue[i];
    if (!from.count(block->classes[at]) || block->classes[at] == spared) continue;
    uint32_t configuration = 0;
    voxel_list around;
    each_neighbour_of(*block, at, [&](size_t next, size_t n) {
      if (!from.count(block->classes[next])) return;
      configuration |= uint32_t{1} << n;
      around.push_back(next);
    });
    if (!may_leave(configuration)) continue;
    block->classes[at] = static_cast<uint8_t>(to);
    queue.insert(queue.end(), around.begin(), around.end());
    ++count;
  }
  return count;
}

// The table of simple points is kept in the working directory.
struct folder_of_its_own {
  const std::filesystem::path before = std::filesystem::current_path();
  folder_of_its_own() {
    const auto path = std::filesystem::temp_directory_path() / ("simple_points." + std::to_string(getpid()));
    std::filesystem::create_directory(path);
    std::filesystem::current_path(path);
  }
  ~folder_of_its_own() {
    const auto path = std::filesystem::current_path();
    std::filesystem::current_path(before);
    std::filesystem::remove_all(path);
  }
};

}  // namespace

TEST_CASE("borders between classes are marked") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const auto mark = [](const std::set<int>& from, const std::vector<int>& to) {
    return [=](const random_volume&, std::vector<plain_block>& blocks) {
      for (plain_block& block : blocks) {
        for (const size_t i : borders_of(block, from)) {
          const size_t number = std::distance(from.begin(), from.find(block.classes[i]));
          block.classes[i] = static_cast<uint8_t>(to[std::min(number, to.size() - 1)]);
        }
      }
      return "301 O.K.";
    };
  };
  CHECK(compare_all("MARKCC_BORDER 1-3 20", mark({1, 2, 3}, {20})));
  CHECK(compare_all("MARKCC_BORDER 0-1,5", mark({0, 1}, {2, 3}), 3));
  // Whole cubes have none inside.
  test_volume volume(130, 9, 8);
  std::fill_n(volume.classes().data, volume.classes().size(), 1);
  CHECK(answer("MARKCC_BORDER 1 2") == "301 O.K.");
  CHECK(std::count(volume.classes().data, volume.classes().data + volume.classes().size(), 2) == 0);
  volume.classes()(64, 4, 4) = 0;
  CHECK(answer("MARKCC_BORDER 1 2") == "301 O.K.");
  CHECK(std::count(volume.classes().data, volume.classes().data + volume.classes().size(), 2) == 26);
}

TEST_CASE("classes flood others, whoever comes first") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const auto plain = [](const std::set<int>& from, const std::set<int>& open, int repeats, bool carries) {
    return [=](const random_volume&, std::vector<plain_block>& blocks) {
      for (plain_block& block : blocks) flood(from, open, repeats, carries, &block);
      return "301 O.K.";
    };
  };
  CHECK(compare_all("MARKCC_FLOOD 1 1-3 0", plain({1, 2, 3}, {0}, 1, false)));
  CHECK(compare_all("MARKCC_FLOOD 100000 3,4", plain({3, 4}, {0, 1, 2, 6, 7}, 99, false)));
  CHECK(compare_all(
      "MARKCC_FLOOD_DG 3 30-49 0-29",
      [&](const random_volume& v, std::vector<plain_block>& blocks) {
        std::set<int> from, open;
        for (int i = 0; i < 50; ++i) (i < 30 ? open : from).insert(i);
        open.erase(5);
        return plain(from, open, 3, true)(v, blocks);
      },
      50));
}

TEST_CASE("an object is thinned to its skeleton") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const folder_of_its_own folder;
  const simple_points made;
  CHECK(std::filesystem::file_size("syndromes.dat") == 1 << 23);
  for (uint32_t i = 1; i < 1 << 26; i += 10007) {
    if (made.may_leave(i) != keeps_topology(i)) FAIL(i);
  }
  CHECK(!made.may_leave(0));
  CHECK(compare_all("MARKCC_TOPOSKEL 1-7 20", [](const random_volume&, std::vector<plain_block>& blocks) {
    for (plain_block& block : blocks) thin({1, 2, 3, 4, 5, 6, 7}, 20, 5, keeps_topology, &block);
    return "301 O.K.";
  }));

  // Large enough for several workers in the first rounds, with a few holes.
  random_volume volume(90, 70, 40, 1, 50, 1);
  for (uint8_t& value : volume.blocks[0].classes) value = value == 0 ? 0 : value == 5 ? 5 : 1;
  plain_block expected = volume.blocks[0];
  const auto table = [&](uint32_t configuration) { return made.may_leave(configuration); };
  CHECK(thin({1, 5}, 20, 5, table, &expected) > 20000);
  with_workers([&] {
    volume.fill();
    CHECK(answer("MARKCC_TOPOSKEL 1,5 20") == "301 O.K.");
    CHECK(volume.now(0) == expected);
  });

  // A file that was cut short or damaged is made again.
  std::filesystem::resize_file("syndromes.dat", 1000);
  CHECK(simple_points().may_leave(1));
  CHECK(std::filesystem::file_size("syndromes.dat") == 1 << 23);
}
