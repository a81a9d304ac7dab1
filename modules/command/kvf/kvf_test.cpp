#include <doctest/doctest.h>

#include <cmath>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

namespace {

struct world {
  marking_sets sets;
  staged_module module{"command", "kvf"};
};

double gaussian(double d, double width) {
  return width == 0 ? (d == 0 ? 1 : 0) : std::exp(-0.5 * d * d / (width * width));
}
uint16_t rounded(double value) { return static_cast<uint16_t>(std::lround(value)); }
double soft(double d, double width) {
  return std::abs(d) < width ? 0 : std::copysign(std::abs(d) - width, d);
}

// Do two results differ by more than what single precision explains: by one, now and then?
template <class Values>
bool differ(const Values& a, const Values& b) {
  size_t near = 0;
  for (size_t i = 0; i < a.size(); ++i) {
    if (std::abs(int{a[i]} - int{b[i]}) > 1) return true;
    near += a[i] != b[i];
  }
  return near > 1 + a.size() / 1000;
}

// Runs a command with all worker counts on values that spread widely, some of them without data.
void compare_greys(const std::string& line, const std::string& expected_answer, bool first_only,
                   const std::function<uint16_t(const plain_block&, size_t)>& value) {
  CAPTURE(line);
  const int sizes[][4] = {{37, 5, 6, 2}, {5, 40, 9, 1}, {1, 1, 3, 2}, {66, 2, 35, 1}};
  for (const auto& size : sizes) {
    CAPTURE(size[0]);
    random_volume volume(size[0], size[1], size[2], size[3], 8, static_cast<unsigned>(size[0]));
    std::mt19937 random(5);
    for (plain_block& block : volume.blocks) {
      for (uint16_t& grey : block.grey) {
        grey =
            static_cast<uint16_t>(random() % 20 == 0 ? 65535 : 1000 + 300 * (random() % 2) + random() % 100);
      }
    }
    std::vector<plain_block> expected = volume.blocks;
    int64_t count = 0;
    for (plain_block& block : expected) {
      if (first_only && block.t > 0) break;
      for (size_t i = 0; i < block.grey.size(); ++i) {
        const plain_block& before = volume.blocks[block.t];
        if (before.grey[i] == 65535 || before.classes[i] == 5) continue;
        block.grey[i] = value(before, i);
        ++count;
      }
    }
    with_workers([&] {
      volume.fill();
      const std::string all =
          expected_answer.empty() ? "305 O.K. " + std::to_string(count) + " voxels changed" : expected_answer;
      CHECK(answer(line) == all);
      for (int t = 0; t < size[3]; ++t) {
        CHECK_FALSE(differ(volume.now(t).grey, expected[t].grey));
        CHECK(volume.now(t).classes == volume.blocks[t].classes);
      }
    });
  }
}

}  // namespace

TEST_CASE("lines are smoothed where values are similar") {
  const world all;
  for (int axis = 0; axis < 3; ++axis) {
    const auto mean = [=](double sigma, double width, int reach) {
      return [=](const plain_block& b, size_t i) {
        double weights = 0, sum = 0;
        for (int k = -reach; k <= reach; ++k) {
          const auto at = b.along(axis, i, k);
          if (!at) continue;
          const double w = gaussian(k, sigma) * gaussian(b.grey[i] - b.grey[*at], width);
          weights += w;
          sum += w * b.grey[*at];
        }
        return rounded(sum / weights);
      };
    };
    const std::string name = {"xyz"[axis]};
    compare_greys("KVFS " + name + " 2 50", "", false, mean(2, 50, 4));
    compare_greys("KVFS " + name + " 1.5 1000 3", "", false, mean(1.5, 1000, 4));
    compare_greys("KVFS " + name + " 0 50", "", false, mean(0, 50, 0));
    compare_greys("KVFS " + name + " 3 0", "", false, mean(3, 0, 6));
    compare_greys("KVFS " + name + " 100 100000 10", "", false, mean(100, 100000, 1000));
  }
}

TEST_CASE("the group with most of the weight wins") {
  const world all;
  for (const bool whole_sides : {false, true}) {
    for (int axis = 0; axis < 3; ++axis) {
      const std::string line = std::string(whole_sides ? "KVFPN2 " : "KVFPN ") + "xyz"[axis];
      compare_greys(line + " 2 400 2 20", "303 O.K. Filtered.", true, [=](const plain_block& b, size_t i) {
        double votes[3] = {}, weights[3] = {}, sums[3] = {};
        for (int k = -4; k <= 4; ++k) {
          const auto at = b.along(axis, i, k);
          if (!at) continue;
          const int q = b.grey[*at], d = q - b.grey[i], group = d < -20 ? 0 : d > 20 ? 2 : 1;
          const double w = gaussian(k, 2) * gaussian(d, 400);
          votes[group] += w;
          for (int to = 0; to < 3; ++to) {
            const bool in = whole_sides && to != 1 ? (to == 0 ? d < 0 : d > 0) : to == group;
            if (!in) continue;
            const double counts = whole_sides && to == 1 ? 1 : w;
            weights[to] += counts;
            sums[to] += counts * q;
          }
        }
        const double half = (votes[0] + votes[1] + votes[2]) / 2;
        const int chosen = votes[0] > half ? 0 : votes[2] > half ? 2 : 1;
        return rounded(sums[chosen] / weights[chosen]);
      });
    }
  }
}

TEST_CASE("runs of similar values are averaged") {
  const world all;
  sets_zero(SET_PROTECTED);  // they do not matter here
  for (int axis = 0; axis < 3; ++axis) {
    for (const int most : {1, 2, 100}) {
      const std::string line = std::string("KVFSAC ") + "xyz"[axis] + " " + std::to_string(most) + " 90";
      random_volume volume(40, 9, 8, 2, 8, 3);
      plain_block expected = volume.blocks[0];
      for (size_t i = 0; i < expected.grey.size(); ++i) {
        const plain_block& b = volume.blocks[0];
        int sum = 0, count = 0;
        for (const int step : {-1, 1}) {
          for (int n = 0; n < most; ++n) {
            const auto at = b.along(axis, i, step < 0 ? -n : n + 1);
            if (!at || std::abs(b.grey[*at] - b.grey[i]) > 90) break;
            sum += b.grey[*at];
            ++count;
          }
        }
        expected.grey[i] = static_cast<uint16_t>(sum / count);
      }
      with_workers([&] {
        volume.fill();
        CHECK(answer(line) == "303 O.K. Filtered.");
        CHECK(volume.now(0) == expected);
        CHECK(volume.now(1) == volume.blocks[1]);
      });
    }
  }
}

TEST_CASE("centres from the back buffer may lie far from all values") {
  const world all;
  random_volume volume(40, 5, 3, 1, 255, 3);
  plain_block& before = volume.blocks[0];
  for (size_t i = 0; i < before.grey.size(); ++i) before.grey[i] = i % 17 ? before.grey[i] + 500 : 65535;
  plain_block expected = before;
  int count = 0;
  for (size_t i = 0; i < before.grey.size(); ++i) {
    if (before.grey[i] == 65535) continue;
    const int centre = before.classes[i] + 256 * before.distance[i];
    std::vector<std::pair<double, int>> seen;
    double largest = -1e300;
    for (int k = -2; k <= 2; ++k) {
      const auto at = before.along(0, i, k);
      if (!at) continue;
      const int d = centre - before.grey[*at];
      seen.emplace_back(-0.5 * k * k - 0.5 * d * d / (20.0 * 20), before.grey[*at]);
      largest = std::max(largest, seen.back().first);
    }
    double weights = 0, sum = 0;
    for (const auto& [exponent, grey] : seen) {
      weights += std::exp(exponent - largest);
      sum += std::exp(exponent - largest) * grey;
    }
    expected.grey[i] = rounded(sum / weights);
    ++count;
  }
  volume.fill();
  CHECK(answer("FILTSEP_KVF_ZFROMB x 1 20") == "305 O.K. " + std::to_string(count) + " voxels changed");
  CHECK_FALSE(differ(volume.now(0).grey, expected.grey));
  CHECK(volume.now(0).classes == before.classes);
}

TEST_CASE("boxes are weighed into the back buffer") {
  const world all;
  struct sums {
    double grey, weights, values, whole;
  };
  const struct {
    std::string line;
    double width, factor;
    int kind;  // of the difference: 0 gaussian, 1 exponential, 2 soft threshold
    std::function<double(const sums&)> result;
  } cases[] = {
      {"FILTB_KVF 1 0.8 1.2 50", 50, 1, 0, [](const sums& s) { return s.values / s.weights + 0.5; }},
      {"FILTB_KVF 1 0.8 1.2 0", 0, 1, 0, [](const sums& s) { return s.values / s.weights + 0.5; }},
      {"FILTB_NLC 1 0.8 1.2 50 2 2 2 9000", 50, 9000, 0,
       [](const sums& s) { return std::floor(s.weights) * 9000 / s.whole; }},
      {"FILTB_NLC2 1 0.8 1.2 50 2 2 2 9000", 50, 9000, 1,
       [](const sums& s) { return std::floor(s.weights) * 9000 / s.whole; }},
      {"FILTB_NLD 1 0.8 1.2 50 2 2 2 0.0003", 50, 0.0003, 2,
       [](const sums& s) { return 32768 + std::floor(0.0003 * s.values + 0.5); }},
      {"FILTB_NLD_ADD 1 0.8 1.2 50 2 2 2 0.0003", 50, 0.0003, 2,
       [](const sums& s) { return s.grey + std::floor(0.0003 * s.values + 0.5); }},
      {"FILTB_NLD_POSADD 1 0.8 1.2 50 2 2 2 0.0003", 50, 0.0003, 2,
       [](const sums& s) { return s.grey + std::max(0.0, 0.0003 * s.values); }},
      {"FILTB_NLD_NEGADD 1 0.8 1.2 50 2 2 2 0.0003", 50, 0.0003, 2,
       [](const sums& s) { return s.grey + std::min(0.0, 0.0003 * s.values); }},
  };
  const double sigmas[] = {1, 0.8, 1.2};
  const int reach[] = {2, 1, 2};
  for (const auto& c : cases) {
    CAPTURE(c.line);
    random_volume volume(37, 6, 5, 2, 8, 1);
    plain_block& b = volume.blocks[0];
    for (size_t i = 0; i < b.grey.size(); ++i)
      b.grey[i] = i % 31 == 0 ? 65535 : b.grey[i] + (i % 3 ? 1000 : 900);
    std::vector<uint16_t> expected;
    for (size_t i = 0; i < b.grey.size(); ++i) {
      sums s = {static_cast<double>(b.grey[i]), 0, 0, 0};
      const auto [x, y, z] = b.position(i);
      for (int dz = -reach[2]; dz <= reach[2]; ++dz) {
        for (int dy = -reach[1]; dy <= reach[1]; ++dy) {
          for (int dx = -reach[0]; dx <= reach[0]; ++dx) {
            const double k = gaussian(dx, sigmas[0]) * gaussian(dy, sigmas[1]) * gaussian(dz, sigmas[2]);
            s.whole += k;
            if (!b.contains(x + dx, y + dy, z + dz)) continue;
            const int q = b.grey[b.index(x + dx, y + dy, z + dz)], d = q - b.grey[i];
            const double w = c.kind == 0   ? gaussian(d, c.width)
                             : c.kind == 1 ? std::exp(-std::abs(d) / (2 * c.width))
                                           : soft(d, c.width);
            s.weights += k * w;
            s.values += k * w * q;
          }
        }
      }
      const double value = std::clamp(c.result(s), 0.0, 65535.0);
      expected.push_back(b.grey[i] == 65535 ? 65535 : static_cast<uint16_t>(value));
    }
    with_workers([&] {
      volume.fill();
      CHECK(answer(c.line) == "303 O.K. Filtered");
      const plain_block now = volume.now(0);
      std::vector<uint16_t> back;
      for (size_t i = 0; i < b.grey.size(); ++i) back.push_back(now.classes[i] + 256 * now.distance[i]);
      CHECK_FALSE(differ(back, expected));
      CHECK(now.grey == b.grey);
      const plain_block other = volume.now(1);
      CHECK(other.grey == volume.blocks[1].grey);
      CHECK(std::ranges::equal(other.grey, other.classes));  // all below 100
    });
  }
}

TEST_CASE("flat volumes stay flat, and absurd numbers are harmless") {
  const world all;
  random_volume volume(9, 8, 7, 1, 1, 1);
  for (uint16_t& grey : volume.blocks[0].grey) grey = 64000;
  const std::pair<std::string, int> cases[] = {
      {"FILTB_KVF 3", 64000},           {"FILTB_KVF 2 2 2 32 1e300 1e300 1e300", 64000},
      {"FILTB_NLD 2", 32768},           {"FILTB_KVF 1e300", 64000},
      {"FILTB_NLD_ADD 2 2 2 0", 64000}, {"FILTB_NLC 1e300", 0},
      {"FILTB_KVF 2 0 0 0", 64000},
  };
  for (const auto& each : cases) {
    const std::string line = each.first;
    const int result = each.second;
    CAPTURE(line);
    volume.fill();
    CHECK(answer(line) == "303 O.K. Filtered");
    const plain_block now = volume.now(0);
    CHECK(std::ranges::count(now.classes, result % 256) == 504);
    CHECK(std::ranges::count(now.distance, result / 256) == 504);
  }
  volume.fill();
  for (const std::string line : {"KVFSAC x 99 1", "KVFPN y 2 30", "KVFPN2 z 2 0"}) {
    CHECK(answer(line) == "303 O.K. Filtered.");
    CHECK(volume.now(0) == volume.blocks[0]);
  }
}

TEST_CASE("extra fields of any type are filtered along any dimension") {
  const world all;
  random_volume volume(5, 4, 3, 1, 8, 1);
  const int32_t sizes[] = {6, 35, 3, 4};
  for (int type = EF_U8; type <= int{EF_F96}; ++type) {
    for (int axis = 0; axis < 4; ++axis) {
      CAPTURE(type);
      CAPTURE(axis);
      extrafield* const field = extrafield_alloc_dim("f", type, 4, 3, sizes);
      extrafield_add(&volume.fields, field);
      const size_t plane = field->plane_elements, count = plane * field->plane_count;
      const bool whole = type < int{EF_F32};
      std::vector<double> values(count);
      for (size_t i = 0; i < count; ++i) {
        values[i] = static_cast<double>(i * i % 50 + 60 * (i % 2));
        extrafield_setval_linear_double(field, i % plane, i / plane, values[i]);
      }
      size_t step = 1;
      for (int d = 0; d < axis; ++d) step *= sizes[d];
      const auto check = [&](const auto& wanted) {
        double worst = 0;
        for (size_t i = 0; i < count; ++i) {
          const int n = static_cast<int>(i / step % sizes[axis]);
          const double got =
              static_cast<double>(extrafield_getval_linear_double(field, i % plane, i / plane));
          const auto at = [&](int k) { return values[i + k * static_cast<ptrdiff_t>(step)]; };
          worst =
              std::max(worst, std::abs(got - wanted(at, std::max(-n, -4), std::min(4, sizes[axis] - 1 - n))));
        }
        CHECK(worst < (whole ? 0.5001 : 1e-4));
      };
      const std::string all_changed = "305 O.K. " + std::to_string(count) + " voxels changed";
      const std::string at_axis = " f " + std::to_string(axis);
      const uint32_t version = field->version;
      CHECK(answer("KVFS_FIELD" + at_axis + " 2 30") == all_changed);
      CHECK(field->version != version);
      check([](const auto& at, int first, int last) {
        double weights = 0, sum = 0;
        for (int k = first; k <= last; ++k) {
          const double w = gaussian(k, 2) * gaussian(at(k) - at(0), 30);
          weights += w;
          sum += w * at(k);
        }
        return sum / weights;
      });
      for (size_t i = 0; i < count; ++i) {
        extrafield_setval_linear_double(field, i % plane, i / plane, values[i]);
      }
      CHECK(answer("GDS_FIELD" + at_axis + " 2 0.5 60.5") == all_changed);
      check([&](const auto& at, int first, int last) {
        double sum = 0;
        for (int k = first; k <= last; ++k) sum -= k / 4.0 * gaussian(k, 2) * at(k);
        return 0.5 * sum + (whole ? 60 : 60.5);  // cut to whole numbers
      });
      extrafield_del(&volume.fields, field);
      extrafield_free(field);
    }
  }
}

TEST_CASE("constant fields of large numbers stay exact") {
  const world all;
  random_volume volume(5, 4, 3, 1, 8, 1);
  extrafield* const field = extrafield_alloc_1d("f", EF_U64, 40);
  extrafield_add(&volume.fields, field);
  std::fill_n(field->plane<uint64_t>(), 40, 0xfffffffffffffffd);
  CHECK(answer("KVFS_FIELD f 0 3 5") == "305 O.K. 40 voxels changed");
  CHECK(std::count(field->plane<uint64_t>(), field->plane<uint64_t>() + 40, 0xfffffffffffffffd) == 40);
}

TEST_CASE("the noise of a box is estimated") {
  const world all;
  random_volume volume(40, 40, 10, 1, 8, 1);
  std::mt19937 random(1);
  std::normal_distribution<double> noise(1000, 25);
  for (uint16_t& grey : volume.blocks[0].grey) grey = static_cast<uint16_t>(noise(random));
  volume.fill();
  int sigma = 0, sigma2 = 0, mean = 0;
  double q1 = 0, q2 = 0;
  const std::string text = answer("GETNOISE 39 39 9 0 0 0");
  CHECK(sscanf(text.c_str(), "302 O.K. Sigma=%d(Q=%lf) 2Sigma=%d(Q=%lf) Mean=%d", &sigma, &q1, &sigma2, &q2,
               &mean) == 5);
  CHECK(std::abs(sigma - 25) <= 1);
  CHECK(std::abs(sigma2 - 50) <= 2);
  CHECK(std::abs(mean - 999) <= 1);
  CHECK(answer("GETNOISE 3 3 3 3 3 3") == "302 O.K. Sigma=0(Q=nan) 2Sigma=0(Q=nan) Mean=" +
                                              std::to_string(volume.now(0).grey[40 * 40 * 3 + 123]));
}
