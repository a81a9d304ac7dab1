#include <doctest/doctest.h>

#include <cmath>

#include "processing/deformation.h"
#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"
#include "view/view.h"
#include "volume/placement.h"

namespace {

// 0 where something holds, 1 elsewhere; counts the former.
template <class Where>
auto marks(const Where& where) {
  return [=](plain_block& block) {
    int64_t count = 0;
    const plain_block before = block;
    for (size_t i = 0; i < block.distance.size(); ++i) {
      const bool marked = where(before, i);
      block.distance[i] = !marked;
      count += marked;
    }
    return count;
  };
}

// Gives the depths that value(block, voxel) returns, but for -1, and counts them.
template <class Value>
auto values(const Value& value) {
  return [=](plain_block& block) {
    int64_t count = 0;
    const plain_block before = block;
    for (size_t i = 0; i < block.distance.size(); ++i) {
      const int depth = value(before, i);
      if (depth < 0) continue;
      block.distance[i] = static_cast<uint8_t>(depth);
      ++count;
    }
    return count;
  };
}

}  // namespace

TEST_CASE("depths are marked") {
  const staged_module module("command", "tagreach");
  const marking_sets classes;
  const auto grey = [](int low, int high) {
    return marks([=](const plain_block& b, size_t i) { return b.grey[i] >= low && b.grey[i] <= high; });
  };
  compare("MARKDG 20 50", works_on::all_blocks, grey(20, 50));
  compare("MARKDG -c 1000 2000", works_on::clip_box, grey(1000, 2000));  // no hit
  compare("MARKDG 50 20", works_on::all_blocks,
          marks([](const plain_block& b, size_t i) { return b.grey[i] < 20 || b.grey[i] > 50; }));
  compare("MARKDD 0 3", works_on::first_block,
          marks([](const plain_block& b, size_t i) { return b.distance[i] <= 3; }));
  const auto class_in = [](int low, int high) {
    return marks([=](const plain_block& b, size_t i) { return b.classes[i] >= low && b.classes[i] <= high; });
  };
  compare("MARKDC 2-5", works_on::all_blocks, class_in(2, 5));
  compare("MARKDC -c", works_on::clip_box, class_in(1, 2));  // the input set
  const auto all_become = [](int depth, const std::string& reply) {
    return [=](const random_volume&, std::vector<plain_block>& blocks) {
      for (plain_block& block : blocks) std::fill(block.distance.begin(), block.distance.end(), depth);
      return reply;
    };
  };
  CHECK(compare_all("MARKDG -1", all_become(1, "303 O.K. Changed all voxels")));
  CHECK(compare_all("MARKD_ALL 77", all_become(77, "301 O.K.")));
}

TEST_CASE("depths take other values over") {
  vec_init();
  const staged_module module("command", "tagreach");
  const marking_sets classes;
  compare("MARKDG_GRAD 5 40 10 200", works_on::first_block, values([](const plain_block& b, size_t i) {
            double sum = 0;
            for (int axis = 0; axis < 3; ++axis) {
              sum += std::pow(
                  b.grey[b.along(axis, i, 1).value_or(i)] - b.grey[b.along(axis, i, -1).value_or(i)], 2);
            }
            return static_cast<int>(
                std::lround(10 + (std::clamp(std::sqrt(sum) / 2, 5.0, 40.0) - 5) * (190 / 35.0)));
          }));
  compare("MARKDG_GRAD 7 7 3", works_on::first_block, values([](const plain_block&, size_t) { return 3; }));
  compare("MARKDC_COPY 2 6", works_on::first_block, values([](const plain_block& b, size_t i) {
            return b.distance[i] >= 2 && b.distance[i] <= 6 ? b.classes[i] : -1;
          }));
  compare("MARKDG_CURVE 0-3 2", works_on::first_block, values([](const plain_block& b, size_t i) {
            if (b.classes[i] > 3) return -1;
            int widest = 0;
            const auto [x, y, z] = b.position(i);
            for (int n = 0; n < 125; ++n) {
              const int at[] = {x + n % 5 - 2, y + n / 5 % 5 - 2, z + n / 25 - 2};
              if (!b.contains(at[0], at[1], at[2])) continue;
              const size_t near = b.index(at[0], at[1], at[2]);
              if (b.classes[near] > 3) continue;
              const int32_t *u = polartab[b.grey[i]], *v = polartab[b.grey[near]];
              const int product = u[0] * v[0] + u[1] * v[1] + u[2] * v[2];
              widest = std::max(widest, (4096 - product / 4096) * 180 / 8192);
            }
            return widest;
          }));
  for (const bool deformed : {false, true}) {
    const deform_entry one_up = {deform_map_move, {}, {0, 0, 1}, {}, {}};
    if (deformed) deformstack_push(&one_up);
    CHECK(compare_all(deformed ? "CLASSTODEPTH -d" : "CLASSTODEPTH",
                      [=](const random_volume&, std::vector<plain_block>& blocks) {
                        for (plain_block& b : blocks) {
                          for (size_t i = 0; i < b.distance.size(); ++i) {
                            const auto from = b.along(2, i, deformed ? 1 : 0);
                            b.distance[i] = from ? b.classes[*from] : uint8_t{0};
                          }
                        }
                        return "303 O.K. Saved class to depth.";
                      }));
  }
  deformstack_clear();
}

TEST_CASE("opposite normals differ by 180 degrees") {
  vec_init();
  const staged_module module("command", "tagreach");
  const marking_sets classes;
  test_volume volume(4, 1, 1);
  const uint16_t up = 180 * 360, down = 0, side = 90 * 360;
  const uint16_t codes[] = {up, down, side, side};
  std::copy_n(codes, 4, volume.grey().data);
  CHECK(answer("MARKDG_CURVE 0 1") == "305 O.K. 4 voxels changed");
  CHECK(std::vector<int>(volume.depth().data, volume.depth().data + 4) == std::vector{180, 180, 90, 0});
}

TEST_CASE("visible classes and distances") {
  const staged_module module("command", "tagreach");
  const marking_sets classes;
  test_volume volume(9, 1, 1);
  volume.classes()(2, 0, 0) = 7;
  CHECK(answer("MARKDC_VIS").substr(0, 3) == "555");
  view picture;
  renderer shown;
  picture.current_renderer = &shown;
  for (auto& each : shown.classes) each.opacity = 0;
  shown.classes[7].opacity = 1;
  curview = &picture;
  const auto depths = [&] { return std::vector<int>(volume.depth().data, volume.depth().data + 9); };
  CHECK(answer("MARKDC_VIS x") == "501 Usage: MARKDC_VIS no parameters");
  CHECK(answer("MARKDC_VIS") == "303 O.K. Copied depth from visible classes.");
  CHECK(depths() == std::vector{1, 1, 0, 1, 1, 1, 1, 1, 1});
  std::fill_n(volume.depth().data, 9, 1);
  CHECK(answer("MAKEDIST 2") == "501 Usage: MAKEDIST [1 for recalc_hide]");
  CHECK(answer("MAKEDIST 1") == "303 O.K. Made distance info.");
  CHECK(depths() == std::vector{2, 1, 0, 1, 2, 3, 4, 5, 6});
  curview = nullptr;
}

TEST_CASE("depth commands refuse what does not fit") {
  const staged_module module("command", "tagreach");
  const marking_sets classes;
  test_volume volume(3, 3, 3);
  const struct {
    std::string line, reply;
  } cases[] = {{"MARKDG 0 70000", "506 Parameter 2 (to=0..65535) invalid"},
               {"MARKDG ?", "501 Usage: MARKDG (min max)"},
               {"MARKD_ALL -x", "506 Parameter 1 (to=0..255) invalid"},
               {"MARKD_ALL 256", "506 Parameter 1 (to=0..255) invalid"},
               {"MARKDC -x 1", "501 Usage: MARKDC ([-dsac] classset)"},
               {"MARKDG_GRAD help", "506 Parameter 1 (mingrad=0..) invalid"},
               {"MARKDG_GRAD 0 1 300", "506 Parameter 3 (mindepth=0..255) invalid"},
               {"MARKDG_CURVE x", "506 Parameter 1 (set) invalid"},
               {"MARKDG_CURVE 1 11", "506 Parameter 2 (min=1..10) invalid"},
               {"MARKDC_COPY 5 3", "506 Parameter 2 (to=0..255) invalid"}};
  volume.changed = 0;
  for (const auto& c : cases) CHECK(answer(c.line) == c.reply);
  CHECK(volume.changed == 0);
}
