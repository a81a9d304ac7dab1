#include <doctest/doctest.h>
#include <stdlib.h>

#include <cmath>
#include <thread>

#include "processing/median.h"
#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"
#include "view/renderer.h"
#include "view/view_testing.h"

namespace {

// Classes 1 and 2 are the input set; 5 is protected.
struct toning {
  toning() {
    sets_init();
    sets[1] = sets[2] = SET_INPUT;
    sets[5] = SET_PROTECTED;
  }
  ~toning() { sets_init(); }
  staged_module module{"command", "tagtone"};
};

using class_list = std::vector<int>;
const class_list all_classes = {0, 1, 2, 3, 4, 6, 7};

// The grey values of some classes become value(block, voxel).
template <class Value>
auto change(const class_list& classes, Value value) {
  return [=](plain_block& block) {
    int64_t count = 0;
    const plain_block before = block;
    for (size_t i = 0; i < block.grey.size(); ++i) {
      if (std::find(classes.begin(), classes.end(), block.classes[i]) == classes.end()) continue;
      block.grey[i] = static_cast<uint16_t>(static_cast<int>(value(before, i)));
      ++count;
    }
    return count;
  };
}

}  // namespace

TEST_CASE("grey values are set for classes") {
  const toning world;
  const auto to = [](int grey) { return [=](const plain_block&, size_t) { return grey; }; };
  compare("MARKGC", works_on::all_blocks, change({1, 2}, to(65535)));
  compare("MARKGC 3-6 77", works_on::all_blocks, change({3, 4, 6}, to(77)));
  compare("MARKGC -c 3", works_on::clip_box, change({3}, to(65535)));
  compare("MARKGC_MIX 1,3 1000", works_on::first_block,
          change({1, 3}, [](const plain_block& b, size_t i) { return 0.5 * 1000 + 0.5 * b.grey[i]; }));
  compare("MARKGC_MIX 1,3 1000 0.3", works_on::first_block,
          change({1, 3}, [](const plain_block& b, size_t i) { return 0.3 * 1000 + (1 - 0.3) * b.grey[i]; }));
  compare("MARKBITGD 0xf0 0x3c 3", works_on::first_block, [](plain_block& block) {
    for (size_t i = 0; i < block.grey.size(); ++i) {
      if (block.distance[i] == 3) block.grey[i] = static_cast<uint16_t>((block.grey[i] & ~0xf0) | 0x30);
    }
    return std::count(block.distance.begin(), block.distance.end(), 3);
  });
}

TEST_CASE("grey values are computed") {
  const toning world;
  const auto times = [](double factor, int offset) {
    return [=](const plain_block& b, size_t i) { return b.grey[i] * factor + offset; };
  };
  compare("MARKGG_ADD 60", works_on::all_blocks, change(all_classes, times(1, 60)));
  compare("MARKGG_ADD -60 1-5", works_on::all_blocks, change({1, 2, 3, 4}, times(1, -60)));
  compare("MARKGG_ADD -c -60", works_on::clip_box, change(all_classes, times(1, -60)));
  compare("MARKGG_MULT 0.3 3", works_on::all_blocks, change({3}, times(0.3, 0)));
  compare("MARKGG_MULT -700.5", works_on::all_blocks, change(all_classes, times(-700.5, 0)));
}

TEST_CASE("grey values are compared with a plane") {
  const toning world;
  // The voxel that lies in the plane across an axis.
  const auto in_plane = [](const plain_block& b, size_t i, int axis, int plane) {
    int at[] = {static_cast<int>(i) % b.width, static_cast<int>(i) / b.width % b.height,
                static_cast<int>(i) / b.width / b.height};
    at[axis] = plane;
    return b.index(at[0], at[1], at[2]);
  };
  for (int axis = 0; axis < 3; ++axis) {
    const std::string name = {"xyz"[axis]};
    compare("MARKGG_PLANEADD " + name + " 0", works_on::first_block,
            change(all_classes, [=](const plain_block& b, size_t i) {
              return b.grey[i] + 1000 - b.grey[in_plane(b, i, axis, 0)];
            }));
    const std::string mask = axis == 0 ? "0" : axis == 1 ? "*,0" : "*,*,0";
    for (const bool only_plane : {false, true}) {
      compare("MARKGG_IMGSUB " + std::string(only_plane ? "-n " : "") + mask + " 0.5 2", works_on::all_blocks,
              [=](plain_block& block) {
                int64_t count = 0;
                const plain_block before = block;
                for (size_t i = 0; i < block.grey.size(); ++i) {
                  const size_t reference = in_plane(block, i, axis, 0);
                  if ((reference == i) != only_plane || block.classes[i] == 5) continue;
                  block.grey[i] =
                      static_cast<uint16_t>(0.5 * before.grey[reference] + 2 * before.grey[i] + 0.5);
                  ++count;
                }
                return count;
              });
    }
  }
}

TEST_CASE("a series is compared with one of its blocks") {
  const toning world;
  random_volume volume(5, 4, 3, 4, 3, 1);
  CHECK(answer("MARKGG_IMGSUB *,*,*,1") == "305 O.K. 180 voxels changed");
  for (int t = 0; t < 4; ++t) {
    plain_block expected = volume.blocks[t];
    for (size_t i = 0; i < expected.grey.size() && t != 1; ++i) {
      expected.grey[i] = static_cast<uint16_t>(1000 + expected.grey[i] - volume.blocks[1].grey[i]);
    }
    CHECK(volume.now(t) == expected);
  }
  CHECK(answer("MARKGG_IMGSUB *,*,*,4") == "506 Parameter 1 (planemask) invalid");
}

TEST_CASE("grey values become differences and come back") {
  const toning world;
  random_volume volume(5, 4, 3, 2, 3, 1);
  CHECK(answer("MARKGG_DELTA") == "301 O.K.");
  const auto& grey = volume.blocks[0].grey;
  CHECK(volume.now(0).grey[1] == static_cast<uint16_t>(grey[1] - grey[0]));
  CHECK(volume.now(1).grey[0] == static_cast<uint16_t>(volume.blocks[1].grey[0] - grey.back()));
  CHECK(answer("MARKGG_DELTA -i") == "301 O.K.");
  CHECK(volume.now(0) == volume.blocks[0]);
  CHECK(volume.now(1) == volume.blocks[1]);
}

TEST_CASE("each worker has its own noise") {
  const toning world;
  const struct {
    std::string options;
    int seed, last_class;
    bool impulses, multiplies;
    double sigma, mu;
  } cases[] = {
      {"-s 7 300 -50", 7, 255, false, false, 300, -50},
      {"-s -1 -d Salt -c Multiply 0.5 2", -1, 255, true, true, 0.5, 2},
      {"-s 7 -d s -c a 0.1 65500 0-3", 7, 3, true, false, 0.1, 65500},
  };
  for (const auto& c : cases) {
    CAPTURE(c.options);
    with_workers([&] {
      random_volume volume(9, 8, 7, 2, 8, 1);
      plain_block expected = volume.blocks[0];
      const int workers = std::max(global_config.threads, 1), slab = expected.depth / workers;
      int hits = 0;
      for (int worker = 0; worker < workers; ++worker) {
        drand48_data state;
        srand48_r(c.seed + worker, &state);
        const int end = worker == workers - 1 ? expected.depth : (worker + 1) * slab;
        for (size_t i = expected.index(0, 0, worker * slab); i < expected.index(0, 0, end); ++i) {
          if (expected.classes[i] == 5 || expected.classes[i] > c.last_class) continue;
          double drawn = 0;
          drand48_r(&state, &drawn);
          const bool hit = !c.impulses || drawn < c.sigma;
          const double noise = c.impulses ? hit * c.mu : drawn * c.sigma + c.mu;
          const double value = c.multiplies ? expected.grey[i] * noise : expected.grey[i] + noise;
          expected.grey[i] = static_cast<uint16_t>(value > 65535 ? 65535 : value < 0 ? 0 : value + 0.5);
          hits += hit;
        }
      }
      CHECK(answer("MARKGC_NOISE " + c.options) == "305 O.K. " + std::to_string(hits) + " voxels changed");
      CHECK(volume.now(0) == expected);
      CHECK(volume.now(1) == volume.blocks[1]);
    });
  }
}

TEST_CASE("medians go where the command says") {
  const toning world;
  const struct {
    std::string line;
    median_cube cube;
  } cases[] = {{"MEDIAN 2", {2}}, {"GAUSSMEDIAN 0.7", {1, 0.7}}, {"GAUSSMEDIAN 1 3", {3, 1}}};
  for (const auto& c : cases) {
    CAPTURE(c.line);
    random_volume volume(9, 8, 7, 2, 8, 1);
    plain_block in_place = volume.blocks[0], back = in_place;
    median_in_place({in_place.grey.data(), 9, 8, 7}, c.cube, "test");
    median_into_back({back.grey.data(), 9, 8, 7}, {back.classes.data(), 9, 8, 7},
                     {back.distance.data(), 9, 8, 7}, c.cube, "test");
    CHECK(answer("FILT_" + c.line) == "305 O.K. 504 voxels changed");
    CHECK(volume.now(0) == in_place);
    volume.fill();
    const uint32_t before = extrafield_get_byname(&volume.fields, "Class")->version;
    CHECK(answer("FILTB_" + c.line) == "305 O.K. 504 voxels changed");
    CHECK(volume.now(0) == back);
    CHECK(extrafield_get_byname(&volume.fields, "Class")->version != before);
    CHECK(volume.now(1).grey == volume.blocks[1].grey);
  }
}

TEST_CASE("the abort key stops a median, and what it wrote is marked") {
  const toning world;
  for (const std::string line : {"FILT_MEDIAN 9", "FILTB_MEDIAN 9"}) {
    CAPTURE(line);
    random_volume volume(40, 40, 400, 1, 8, 1);
    const char* const written = line == "FILT_MEDIAN 9" ? "Norm" : "Class";
    const uint32_t before = extrafield_get_byname(&volume.fields, written)->version;
    const std::jthread user([](const std::stop_token& done) {
      while (!done.stop_requested()) std::atomic_ref(global_state.escape) = 1;
    });
    CHECK(answer(line) == "504 Error: Stopped.");
    CHECK(volume.changed == VOLUME_CHANGED);
    CHECK(extrafield_get_byname(&volume.fields, written)->version != before);
    const size_t slice = 40 * 40;
    const auto now = volume.now(0), old = volume.blocks[0];
    CHECK(std::equal(now.grey.end() - slice, now.grey.end(), old.grey.end() - slice));
    CHECK(std::equal(now.classes.end() - slice, now.classes.end(), old.classes.end() - slice));
  }
  std::atomic_ref(global_state.escape) = 0;
}

TEST_CASE("colours become grey values or entries of the colour table") {
  const toning world;
  const view_world views;
  view where;
  renderer instance;
  std::vector<clut_color> colors(512 * 512);
  curview = &where;
  where.current_renderer = &instance;
  instance.clut = colors.data();
  std::mt19937 random(1);
  const auto any = [&] { return static_cast<uint16_t>(random()); };
  for (int i = 3 * 512; i < 5 * 512; ++i) colors[i] = {any(), any(), any(), 0};

  random_volume volume(9, 8, 7, 1, 255, 1);
  for (auto& grey : volume.blocks[0].grey) grey = any();
  plain_block grey = volume.blocks[0], mapped = grey;
  for (size_t i = 0; i < grey.grey.size(); ++i) {
    const int r = grey.classes[i], g = grey.grey[i] & 255, b = grey.grey[i] >> 8;
    grey.grey[i] = static_cast<uint16_t>(76 * r + 150 * g + 29 * b);
    grey.classes[i] = 9;
  }
  double missed[3] = {};
  for (size_t i = 0; i < mapped.grey.size(); ++i) {
    int wanted[3] = {mapped.classes[i], mapped.grey[i] & 255, mapped.grey[i] >> 8};
    for (int k = 0; k < 3 && i % 9 != 0; ++k) wanted[k] = static_cast<int>(wanted[k] + 0.4 * missed[k]);
    int least = 1 << 30, best = 0;
    for (int entry = 3 * 512; entry < 5 * 512; ++entry) {
      const int r = wanted[0] - colors[entry].r / 256, g = wanted[1] - colors[entry].g / 256,
                b = wanted[2] - colors[entry].b / 256;
      if (r * r + g * g + b * b >= least) continue;
      least = r * r + g * g + b * b;
      best = entry;
    }
    mapped.classes[i] = static_cast<uint8_t>(best / 512);
    mapped.grey[i] = static_cast<uint16_t>(best % 512);
    const int shown[3] = {colors[best].r / 256, colors[best].g / 256, colors[best].b / 256};
    for (int k = 0; k < 3; ++k) missed[k] = wanted[k] - shown[k];
  }
  volume.fill();
  volume.type = VOL_RGB;
  CHECK(answer("MARKGC_FROMRGB -g 9") == "305 O.K. 504 voxels changed");
  CHECK(volume.now(0) == grey);
  CHECK(volume.type == VOL_NORMAL);
  volume.fill();
  CHECK(answer("MARKGC_FROMRGB 3-5") == "305 O.K. 504 voxels changed");
  CHECK(volume.now(0) == mapped);
  where.current_renderer = nullptr;
  curview = nullptr;
}

TEST_CASE("statistics of all blocks") {
  const toning world;
  with_workers([] {
    random_volume volume(70, 5, 6, 4, 8, 1);
    int count = 0, lowest = 65535, highest = 0;
    double sum = 0, squares = 0;
    for (const plain_block& block : volume.blocks) {
      for (size_t i = 0; i < block.grey.size(); ++i) {
        const int grey = block.grey[i];
        if (block.classes[i] < 4 || grey < 10 || grey > 79) continue;  // grey values go from 0 to 99
        ++count;
        lowest = std::min(lowest, grey);
        highest = std::max(highest, grey);
        sum += grey;
        squares += grey * grey;
      }
    }
    char text[200];
    snprintf(text, sizeof text, "303 Stats: Count=%d Min=%d Max=%d Avg=%f Sigma=%f", count, lowest, highest,
             sum / count, std::sqrt(squares / count - sum / count * (sum / count)));
    CHECK(answer("GETSTATS -N 10 20 4-7") == text);
  });
}
