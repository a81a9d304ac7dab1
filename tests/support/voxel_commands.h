// Compares commands with a plain way to do the same, on small random volumes.
#pragma once

#include <algorithm>
#include <array>
#include <cstdlib>
#include <functional>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "language/command.h"
#include "tests/support/captured.h"
#include "volume/field_testing.h"
#include "volume/sets.h"

// The answer to a command line, its line end left out.
inline std::string answer(const std::string& line) {
  captured output;
  scoped_context context;
  context.reply = &output;
  const size_t end = line.find(' ');
  std::string args = end == std::string::npos ? "" : line.substr(end + 1);
  if (!command_do_action(&global_state.command, line.substr(0, end).c_str(),
                         args.empty() ? nullptr : args.data(), &context)) {
    return "no such command";
  }
  std::string text = output.take();
  if (!text.empty() && text.back() == '\n') text.pop_back();
  return text;
}

// A block of a volume as plain arrays, x fastest.
struct plain_block {
  int width, height, depth, t;
  std::vector<uint16_t> grey;
  std::vector<uint8_t> classes, distance;

  size_t index(int x, int y, int z) const { return (size_t(z) * height + y) * width + x; }
  std::array<int, 3> position(size_t i) const {
    const size_t w = width, h = height;
    return {static_cast<int>(i % w), static_cast<int>(i / w % h), static_cast<int>(i / w / h)};
  }
  bool contains(int x, int y, int z) const {
    return x >= 0 && x < width && y >= 0 && y < height && z >= 0 && z < depth;
  }
  // The voxel that lies so far from another one along an axis, if there is one.
  std::optional<size_t> along(int axis, size_t i, int offset) const {
    std::array<int, 3> p = position(i);
    p[axis] += offset;
    if (!contains(p[0], p[1], p[2])) return {};
    return index(p[0], p[1], p[2]);
  }
  bool operator==(const plain_block&) const = default;
};

struct random_volume : test_volume {
  std::vector<plain_block> blocks;  // what it holds at first

  // `classes` different ones, in clumps that are longer along x.
  random_volume(int x, int y, int z, int t, int classes, unsigned seed) : test_volume(x, y, z, t) {
    std::mt19937 random(seed);
    int value = 0;
    for (int i = 0; i < t; ++i) {
      plain_block block{x, y, z, i, {}, {}, {}};
      for (size_t n = size_t(x) * y * z; n-- > 0;) {
        if (random() % 3 == 0) value = static_cast<int>(random() % classes);
        block.classes.push_back(static_cast<uint8_t>(value));
        block.grey.push_back(static_cast<uint16_t>(random() % 100));
        block.distance.push_back(static_cast<uint8_t>(random() % 10));
      }
      blocks.push_back(block);
    }
    clip = {{{1, 1, 0, t / 3, 0, 0, 0, 0}}, {{x, y, z, std::max(1, t - 1), 1, 1, 1, 1}}};
    fill();
  }
  void fill() {
    for (const plain_block& block : blocks) {
      const ef_vector position = {{0, 0, 0, block.t, 0, 0, 0, 0}};
      std::copy(block.grey.begin(), block.grey.end(), volume_block<uint16_t>(this, "Norm", position).data);
      std::copy(block.classes.begin(), block.classes.end(),
                volume_block<uint8_t>(this, "Class", position).data);
      std::copy(block.distance.begin(), block.distance.end(),
                volume_block<uint8_t>(this, "Depth", position).data);
    }
  }
  plain_block now(int t) {
    const ef_vector position = {{0, 0, 0, t, 0, 0, 0, 0}};
    plain_block block = blocks[t];
    std::copy_n(volume_block<uint16_t>(this, "Norm", position).data, block.grey.size(), block.grey.begin());
    std::copy_n(volume_block<uint8_t>(this, "Class", position).data, block.grey.size(),
                block.classes.begin());
    std::copy_n(volume_block<uint8_t>(this, "Depth", position).data, block.grey.size(),
                block.distance.begin());
    return block;
  }
};

// `plain` changes the blocks as the command should and returns the answer. With all worker counts the command
// must leave the same voxels. Returns whether anything changes, so that a test can tell that it tested
// something.
inline bool compare_all(const std::string& line,
                        const std::function<std::string(random_volume&, std::vector<plain_block>&)>& plain,
                        int classes = 8) {
  CAPTURE(line);
  const int sizes[][4] = {{70, 5, 6, 1}, {5, 7, 9, 4}, {1, 1, 3, 2}, {130, 3, 2, 1}, {64, 9, 17, 1}};
  bool changes = false;
  for (const auto& size : sizes) {
    const int x = size[0], t = size[3];
    CAPTURE(x);
    random_volume volume(x, size[1], size[2], t, classes, static_cast<unsigned>(x));
    std::vector<plain_block> expected = volume.blocks;
    const std::string expected_answer = plain(volume, expected);
    changes |= expected != volume.blocks;
    with_workers([&] {
      volume.fill();
      volume.changed = 0;
      CHECK(answer(line) == expected_answer);
      if (expected != volume.blocks) CHECK(volume.changed == VOLUME_CHANGED);
      for (int i = 0; i < t; ++i) {
        CAPTURE(i);
        CHECK(volume.now(i) == expected[i]);
      }
    });
  }
  return changes;
}

enum class works_on { first_block, all_blocks, clip_box };

// For commands that answer with the code 305: `plain` changes one block and returns its count.
inline void compare(const std::string& line, works_on where,
                    const std::function<int64_t(plain_block&)>& plain) {
  CHECK(compare_all(line, [&](const random_volume& volume, std::vector<plain_block>& blocks) {
    int64_t count = 0;
    for (plain_block& block : blocks) {
      const bool chosen = where == works_on::all_blocks || (where == works_on::first_block && block.t == 0) ||
                          (where == works_on::clip_box && block.t >= volume.clip.min[3] &&
                           block.t < std::max(volume.clip.max[3], volume.clip.min[3] + 1));
      if (chosen) count += plain(block);
    }
    return "305 O.K. " + std::to_string(count) + " voxels changed";
  }));
}

// Gives the voxels of some classes for which where(block, voxel) holds those of another list.
template <class Where>
auto plain_remark(const std::vector<int>& from, const std::vector<int>& to, Where where) {
  return [=](plain_block& block) {
    int64_t count = 0;
    for (size_t i = 0; i < block.classes.size(); ++i) {
      const auto found = std::find(from.begin(), from.end(), block.classes[i]);
      if (found == from.end() || !where(block, i)) continue;
      block.classes[i] = static_cast<uint8_t>(to[std::min<size_t>(found - from.begin(), to.size() - 1)]);
      ++count;
    }
    return count;
  };
}

// Classes 1 and 2 go to 9 and 10 if a command names none; 5 is protected.
struct marking_sets {
  marking_sets() {
    sets_init();
    sets[1] = sets[2] = SET_INPUT;
    sets[9] = sets[10] = SET_OUTPUT;
    sets[5] = SET_PROTECTED;
  }
  ~marking_sets() { sets_init(); }
};
