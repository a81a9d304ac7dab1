#include <doctest/doctest.h>

#include <cmath>
#include <queue>
#include <set>

#include "objects/mesh.h"
#include "processing/neighbours.h"
#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

namespace {

struct world {
  marking_sets sets;
  staged_module module{"command", "surgery"};
};

using place = std::array<int, 3>;

template <class Body>
void plain_neighbours(const plain_block& block, const place& at, const Body& body) {
  for (const voxel_position& step : all_neighbours) {
    const place to = {at[0] + step.x, at[1] + step.y, at[2] + step.z};
    if (block.contains(to[0], to[1], to[2])) body(to, block.index(to[0], to[1], to[2]));
  }
}

// What a fill from a voxel reaches of some classes, in its order. They get another class meanwhile.
std::vector<place> plain_fill(plain_block& block, const place& seed, int from, int to) {
  std::vector<place> reached;
  uint8_t& start = block.classes[block.index(seed[0], seed[1], seed[2])];
  if (start != from) return reached;
  start = static_cast<uint8_t>(to);
  reached.push_back(seed);
  for (size_t i = 0; i < reached.size(); ++i) {
    const place at = reached[i];
    plain_neighbours(block, at, [&](const place& next, size_t voxel) {
      if (block.classes[voxel] != from) return;
      block.classes[voxel] = static_cast<uint8_t>(to);
      reached.push_back(next);
    });
  }
  return reached;
}

std::string text_of(const place& at) {
  return std::to_string(at[0]) + " " + std::to_string(at[1]) + " " + std::to_string(at[2]);
}

// Runs a command whose last argument is the number of a file, and returns what it wrote.
std::string listing(const std::string& line, const std::string& expected_answer) {
  FILE* const file = tmpfile();
  CHECK(answer(line + " " + std::to_string(fileno(file))) == expected_answer);
  std::string text(static_cast<size_t>(ftell((fseek(file, 0, SEEK_END), file))), '\0');
  rewind(file);
  CHECK(fread(text.data(), 1, text.size(), file) == text.size());
  fclose(file);
  return text;
}

int patch_of(const plain_block& block, size_t voxel) {
  return block.distance[voxel] * 65536 + block.grey[voxel];
}

}  // namespace

TEST_CASE("the corners around a region are listed as a fill comes to them") {
  const world all;
  random_volume volume(9, 8, 7, 1, 3, 4);
  plain_block expected = volume.blocks[0];
  const place seed = expected.position(std::ranges::find(expected.classes, 1) - expected.classes.begin());
  const std::vector<place> region = plain_fill(expected, seed, 1, 9);
  std::string text;
  for (const place& at : region) {
    plain_neighbours(expected, at, [&](const place& to, size_t voxel) {
      if (expected.classes[voxel] == 2) text += text_of(to) + "\n";
    });
  }
  REQUIRE(region.size() > 3);
  const std::string changed = "305 O.K. " + std::to_string(region.size() - 1) + " voxels changed";
  CHECK(listing("FIND_NEIGHBOURS " + text_of(seed) + " 1 9 2", changed) == text);
  CHECK(volume.now(0) == expected);
}

TEST_CASE("a start outside the classes stays as it is") {
  const world all;
  test_volume volume(3, 3, 1);
  volume.classes()(1, 1, 0) = 5;
  volume.classes()(0, 0, 0) = 1;
  CHECK(answer("FIND_NEIGHBOURS 1 1 0 1 9 2 -1") == "305 O.K. 1 voxels changed");
  CHECK(volume.classes()(1, 1, 0) == 5);
  CHECK(volume.classes()(0, 0, 0) == 9);
  CHECK(answer("FIND_NEIGHBOURS 1 3 0 1 9 2") == "506 Parameter 1 (Coords out of range.) invalid");
}

TEST_CASE("touching voxels of different patches are listed") {
  const world all;
  random_volume volume(7, 5, 40, 1, 3, 4);
  plain_block& block = volume.blocks[0];
  for (uint16_t& grey : block.grey) grey %= 2;
  for (uint8_t& depth : block.distance) depth %= 2;
  std::string text;
  for (size_t i = 0; i < block.grey.size(); ++i) {
    if (block.classes[i] == 0) continue;
    const auto [x, y, z] = block.position(i);
    for (int n = 0; n < 27; ++n) {
      const place to = {x + n % 3 - 1, y + n / 3 % 3 - 1, z + n / 9 - 1};
      if (!block.contains(to[0], to[1], to[2])) continue;
      const size_t k = block.index(to[0], to[1], to[2]);
      if (block.classes[k] == 0 || patch_of(block, i) == patch_of(block, k)) continue;
      const auto describe = [&](const place& at, size_t voxel) {
        return text_of(at) + " (" + std::to_string(block.grey[voxel]) + " " +
               std::to_string(block.distance[voxel]) + ")";
      };
      text += describe({x, y, z}, i) + " - " + describe(to, k) + "\n";
    }
  }
  REQUIRE(text.size() > 1000);
  with_workers([&] {
    volume.fill();
    CHECK(listing("FIND_DG_NEIGHBOURS 1-2", "301 O.K.") == text);
  });
  CHECK(answer("FIND_DG_NEIGHBOURS 1-2 -1") == "301 O.K.");
}

TEST_CASE("patches near each voxel are listed") {
  const world all;
  for (const int patched : {1, 2}) {  // the voxels may be patches themselves
    for (const int steps : {1, 2, 4, 20}) {
      CAPTURE(patched);
      CAPTURE(steps);
      random_volume volume(140, 35, 12, 1, 8, static_cast<unsigned>(steps));
      plain_block& block = volume.blocks[0];
      for (uint16_t& grey : block.grey) grey %= 30;
      for (uint8_t& depth : block.distance) depth %= 2;
      std::string text;
      for (size_t seed = 0; seed < block.grey.size(); ++seed) {
        if (block.classes[seed] != 1) continue;
        std::vector<uint8_t> classes = block.classes;
        std::set<int> found;
        std::vector<std::pair<place, int>> reached = {{block.position(seed), 0}};
        classes[seed] = 9;
        for (size_t i = 0; i < reached.size(); ++i) {
          const place at = reached[i].first;
          const int step = reached[i].second;
          if (step >= steps) continue;
          plain_neighbours(block, at, [&](const place& to, size_t voxel) {
            if (classes[voxel] == patched) found.insert(patch_of(block, voxel));
            if (classes[voxel] != 1) return;
            classes[voxel] = 9;
            reached.push_back({to, step + 1});
          });
        }
        if (found.size() < 2) continue;
        text += text_of(block.position(seed)) + ":";
        for (const int patch : found) text += " " + std::to_string(patch);
        text += "\n";
      }
      REQUIRE(!text.empty());
      with_workers([&] {
        volume.fill();
        CHECK(
            listing("FIND_DG_ADJPATCHES 1 9 " + std::to_string(patched) + " " + std::to_string(steps) + " 2",
                    "301 O.K.") == text);
        CHECK(volume.now(0) == block);
      });
    }
  }
}

TEST_CASE("regions have a centre, and a voxel that is next to a point") {
  const world all;
  random_volume volume(9, 8, 7, 1, 3, 4);
  for (size_t start = 0; start < volume.blocks[0].classes.size(); start += 37) {
    const place seed = volume.blocks[0].position(start);
    const int from = volume.blocks[0].classes[start];
    plain_block expected = volume.blocks[0];
    const std::vector<place> region = plain_fill(expected, seed, from, 9);
    double sum[3] = {};
    for (const place& at : region) {
      for (int i = 0; i < 3; ++i) sum[i] += at[i];
    }
    char text[100];
    const auto count = static_cast<double>(region.size());
    snprintf(text, sizeof text, "303 O.K. COG is at %.2f %.2f %.2f", sum[0] / count, sum[1] / count,
             sum[2] / count);
    volume.fill();
    CHECK(answer("FIND_COG " + text_of(seed) + " 9") == text);
    CHECK(volume.now(0) == expected);
    for (const place centre : {place{4, 4, 3}, place{0, 0, 0}, seed}) {
      const auto distance = [&](const place& at) {
        return std::hypot(at[0] - centre[0], at[1] - centre[1], at[2] - centre[2]);
      };
      place best = seed;
      for (const place& at : region) {
        if (distance(at) < distance(best)) best = at;
      }
      volume.fill();
      CHECK(answer("FIND_CLOSEST " + text_of(seed) + " " + text_of(centre) + " 9") ==
            "303 O.K. Closest voxel is at " + text_of(best));
      CHECK(volume.now(0) == expected);
    }
  }
  volume.fill();
  const int other = volume.blocks[0].classes[0] == 1 ? 2 : 1;
  CHECK(answer("FIND_COG 0 0 0 9 " + std::to_string(other)) == "303 O.K. COG is at -1.00 -1.00 -1.00");
  CHECK(volume.now(0) == volume.blocks[0]);
}

TEST_CASE("the centre of what is bright near a point") {
  const world all;
  random_volume volume(20, 18, 16, 1, 3, 4);
  const plain_block& block = volume.blocks[0];
  double centre[3] = {9.5, 8, 7};
  for (int round = 0; round < 3; ++round) {
    double weight = 0, sum[3] = {};
    for (size_t i = 0; i < block.grey.size(); ++i) {
      const place at = block.position(i);
      if (std::hypot((at[0] + 0.5 - centre[0]) / 4, (at[1] + 0.5 - centre[1]) / 12,
                     (at[2] + 0.5 - centre[2]) / 3) > 1) {
        continue;
      }
      const double w = (block.grey[i] - 10.0) / 990;
      weight += w;
      for (int k = 0; k < 3; ++k) sum[k] += w * (at[k] + 0.5);
    }
    for (int k = 0; k < 3; ++k) centre[k] = sum[k] / weight;
  }
  char text[100];
  snprintf(text, sizeof text, "303 O.K. GCOG is at %.2f %.2f %.2f", centre[0], centre[1], centre[2]);
  with_workers([&] { CHECK(answer("FINDG_COG 9.5 8 7 4 12 3 10 1000 3") == text); });
  CHECK(answer("FINDG_COG -3 8 7 1 1 1") == "303 O.K. GCOG is at -3.00 8.00 7.00");
  CHECK(answer("FINDG_COG 3 8 7 0 0 0") == "303 O.K. GCOG is at 3.50 8.50 7.50");
  CHECK(answer("FINDG_COG 3 8 7 1 1 1 0 10 4000000000").substr(0, 8) == "303 O.K.");
  CHECK(answer("FINDG_COG 3 8 7 nan 1 1") == "506 Parameter 1 (Cant't get radius vector.) invalid");
  CHECK(answer("FINDG_COG nan 8 7 1 1 1") == "506 Parameter 1 (Cant't get start vector.) invalid");
  CHECK(answer("FINDG_COG -x 3 8 7 1 1 1").substr(0, 3) == "501");
}

TEST_CASE("the axes of a body") {
  const world all;
  test_volume volume(30, 30, 30);
  for (int i = 0; i < 25; ++i) {
    volume.classes()(i + 1, 7, 8) = 1;
    volume.grey()(i + 1, 7, 8) = 2;
  }
  const std::string line =
      "300- Total weight: 25.000000 Center of Gravity: 13.00 7.00 8.00\n"
      "300- Eigenvalue 1: 52.000 Vector: ";
  with_workers([&] {
    const std::string text = answer("FIND_MOMENTS 1");
    CHECK(text.substr(0, line.size()) == line);
    CHECK(text.find("300- Eigenvalue 3: 0.000 Vector: ") != std::string::npos);
    CHECK(text.find("1.00 0.00 0.00\n301 O.K.") != std::string::npos);
  });
  volume.v2w[0] = 2;
  CHECK(answer("FIND_MOMENTS -g -c 1")
            .find("weight: 50.000000 Center of Gravity: 26.00 7.00 8.00\n"
                  "300- Eigenvalue 1: 208.000") != std::string::npos);
  CHECK(answer("FIND_MOMENTS 2") == "504 Error: Error. Maybe empty set?");
}

TEST_CASE("curved lengths lead through the centres of slabs") {
  const world all;
  test_volume volume(40, 20, 5);
  const auto draw = [&] {
    std::fill_n(volume.classes().data, volume.classes().size(), uint8_t{0});
    for (int x = 2; x < 35; ++x) volume.classes()(x, 5 + x / 8, 2) = 3;
  };
  draw();
  // Slabs of ten voxels, but for the last one.
  double expected = 0, last[] = {2, 5};
  for (int slab = 0; slab < 4; ++slab) {
    double sum[2] = {}, count = 0;
    for (int x = 2 + 10 * slab; x < std::min(12 + 10 * slab, 35); ++x) {
      sum[0] += x;
      const int y = 5 + x / 8;
      sum[1] += y;
      ++count;
    }
    expected += std::hypot(sum[0] / count - last[0], sum[1] / count - last[1]);
    last[0] = sum[0] / count;
    last[1] = sum[1] / count;
  }
  expected += std::hypot(34 - last[0], 5 - last[1]);
  char text[50];
  snprintf(text, sizeof text, "303 O.K. Length is %.2f.", expected);
  const size_t meshes = all_meshes().size();
  CHECK(answer("MEASURE_CURVELEN 2 5 2 34 5 2 10 7") == text);
  CHECK(volume.classes()(2, 5, 2) == 7);
  CHECK(volume.classes()(34, 9, 2) == 7);
  CHECK(all_meshes().size() == meshes);
  draw();
  CHECK(answer("MEASURE_CURVELEN 2 5 2 34 5 2 10 2 1") == text);
  CHECK(volume.classes()(2, 5, 2) == 2);
  CHECK(volume.classes()(12, 6, 2) == 4);  // 3 is what is measured
  CHECK(volume.classes()(34, 9, 2) == 5);
  REQUIRE(all_meshes().size() == meshes + 1);
  CHECK(all_meshes()[0]->vertices.size() == 6);
  draw();
  CHECK(answer("MEASURE_CURVELEN 2 5 2 34 5 2 10 7") == text);
  CHECK(all_meshes()[0]->lines == std::vector<int32_t>{0, 1, 2, 3, 4, 5, -1, 6, 7, 8, 9, 10, 11});
  mesh_del(all_meshes()[0]);
  draw();
  CHECK(answer("MEASURE_CURVELEN 2 5 2 34 5 2 0.5 7") == "504 Error: Empty bucket found.Increase width.");
  draw();
  CHECK(answer("MEASURE_CURVELEN 2 5 2 34 5 2 1e-300 7") == "504 Error: Unspecific error.");
  CHECK(answer("MEASURE_CURVELEN 2 5 2 34 5 2 1 3") == "504 Error: Start point has same class as target");
  CHECK(answer("MEASURE_CURVELEN 2 50 2 34 5 2 1 7") == "504 Error: Start point not in volume.");
  volume.classes()(0, 0, 0) = 5;
  CHECK(answer("MEASURE_CURVELEN 0 0 0 34 5 2 1 7") == "504 Error: Start point has protected class.");
  volume.classes()(0, 0, 0) = 8;
  CHECK(answer("MEASURE_CURVELEN 0 0 0 0 0 0 1 7") == "504 Error: No buckets left.");
}

TEST_CASE("boxes are projected into fields") {
  const world all;
  random_volume volume(12, 10, 8, 1, 3, 4);
  extrafield* const field = extrafield_alloc_dim("f", EF_S16, 2, 2, std::array<int32_t, 2>{7, 5}.data());
  extrafield_add(&volume.fields, field);
  const plain_block& block = volume.blocks[0];
  const auto grey_at = [&](const std::array<double, 3>& p) -> double {
    const int sizes[] = {12, 10, 8};
    int low[3];
    double part[3];
    for (int i = 0; i < 3; ++i) {
      if (p[i] < 0 || p[i] >= sizes[i]) return -1;
      const double u = std::max(p[i] - 0.5, 0.0);
      low[i] = static_cast<int>(u);
      part[i] = u - low[i];
    }
    double sum = 0;
    for (int n = 0; n < 8; ++n) {
      double weight = 1;
      int at[3];
      for (int i = 0; i < 3; ++i) {
        const int up = n >> i & 1;
        weight *= up ? part[i] : 1 - part[i];
        at[i] = std::min(low[i] + up, sizes[i] - 1);
      }
      sum += weight * block.grey[block.index(at[0], at[1], at[2])];
    }
    return sum;
  };
  for (const std::string option : {"", "-M ", "-m ", "-D 80 ", "-d 20 "}) {
    CAPTURE(option);
    std::vector<int> expected;
    for (int k = 0; k < 5; ++k) {
      for (int j = 0; j < 7; ++j) {
        double sum = 0, high = -1, low = 1e10;
        int count = 0, above = -1, below = -1;
        for (int i = 0; i < 9; ++i) {
          const double a = i / 8.0, b = j / 6.0, c = k / 4.0;
          const double value = grey_at({-1 + a * 3 + b * 9, -2 + a * 16 + c, 1 + a * 2 + b + c * 8});
          if (value < 0) continue;
          ++count;
          sum += value;
          high = std::max(high, value);
          low = std::min(low, value);
          if (value > 80 && above < 0) above = i;
          if (value < 20 && below < 0) below = i;
        }
        const double mean = count ? sum / count : 0;
        expected.push_back(option == "-M "      ? static_cast<int>(high)
                           : option == "-m "    ? (count ? static_cast<int>(low) : 0)
                           : option == "-D 80 " ? above
                           : option == "-d 20 " ? below
                                                : static_cast<int>(mean));
      }
    }
    with_workers([&] {
      CHECK(answer("PROJECT_TO_FIELD " + option + "f -1 -2 1 3 16 2 9 0 1 0 1 8 9 7 5") == "301 O.K.");
      int differing = 0;  // a mean may be whole but for the rounding
      for (int i = 0; i < 35; ++i) differing += field->plane<int16_t>()[i] != expected[i];
      CHECK(differing <= (option.empty() ? 1 : 0));
    });
  }
  CHECK(answer("PROJECT_TO_FIELD f 0 0 0 1e300 1 1 1 0 0 0 1 0 2147483647 7 5") == "301 O.K.");
  CHECK(answer("PROJECT_TO_FIELD f 0 0 0 1 1 1 1 0 0 0 1 0 9 5 7") ==
        "504 Error: Target field dimension mismatch");
}

namespace {

struct tube_options {
  bool seed, centre, area;
  double line;
  int difference;
  double radius;
};

// Marks tubes cell by cell. Classes 1 and 2 become 6 and 7.
int64_t plain_tubes(plain_block& block, const tube_options& how) {
  const int reach = static_cast<int>(how.radius + 1.5),
            squares = static_cast<int>(std::lround(how.radius * how.radius)),
            most = static_cast<int>(std::lround(squares * M_PI)), side = 2 * reach + 1;
  const plain_block before = block;
  const auto mark = [&](const place& at) {
    if (!before.contains(at[0], at[1], at[2])) return;
    const size_t i = before.index(at[0], at[1], at[2]);
    if (before.classes[i] == 1 || before.classes[i] == 2) block.classes[i] = before.classes[i] + 5;
  };
  int64_t count = 0;
  for (size_t seed = 0; seed < before.classes.size(); ++seed) {
    const auto is_candidate = [&](size_t i) {
      return before.classes[i] == 1 || before.classes[i] == 2 || before.classes[i] == 6 ||
             before.classes[i] == 7;
    };
    if (!is_candidate(seed)) continue;
    const place centre = before.position(seed);
    const int limit = before.grey[seed] + how.difference;
    const auto bright = [&](size_t i) {
      return how.difference < 0 ? before.grey[i] >= limit : before.grey[i] <= limit;
    };
    bool ends[3] = {};
    for (int axis = 0; axis < 3; ++axis) {
      for (int i = -reach; i <= reach; ++i) {
        const auto at = before.along(axis, seed, i);
        ends[axis] |= at && !(is_candidate(*at) && bright(*at));
      }
    }
    int64_t fewest = INT64_MAX;
    int across = 0;
    place middle = {};
    for (const auto& [u, v] : {std::pair{0, 1}, {0, 2}, {1, 2}}) {
      if (!ends[u] || !ends[v]) continue;
      std::vector<int> cells(static_cast<size_t>(side) * side);
      int fitting = 0;
      const auto place_of = [&, in_u = u, in_v = v](int cell) {
        place at = centre;
        at[in_u] += cell % side - reach;
        at[in_v] += cell / side - reach;
        return at;
      };
      for (int i = 0; i < side * side; ++i) {
        const place at = place_of(i);
        if (!before.contains(at[0], at[1], at[2])) continue;
        const size_t voxel = before.index(at[0], at[1], at[2]);
        cells[i] = is_candidate(voxel) && bright(voxel);
        fitting += cells[i];
      }
      if (fitting > most) continue;
      std::vector<int> reached = {reach * side + reach};
      cells[reached[0]] = 2;
      bool enclosed = true;
      double sum_u = 0, sum_v = 0;
      for (size_t i = 0; i < reached.size(); ++i) {
        const int x = reached[i] % side, y = reached[i] / side;
        sum_u += x - reach;
        sum_v += y - reach;
        enclosed &= (x - reach) * (x - reach) + (y - reach) * (y - reach) <= squares;
        for (int n = 0; n < 9; ++n) {
          const int to_x = x + n % 3 - 1, to_y = y + n / 3 - 1;
          if (to_x < 0 || to_y < 0 || to_x >= side || to_y >= side || cells[to_y * side + to_x] != 1)
            continue;
          cells[to_y * side + to_x] = 2;
          reached.push_back(to_y * side + to_x);
        }
      }
      if (!enclosed) continue;
      for (const int cell : reached) {
        if (how.area) mark(place_of(cell));
      }
      const auto size = static_cast<int64_t>(reached.size());
      if (size >= fewest) continue;
      fewest = size;
      across = 3 - u - v;
      middle = centre;
      middle[u] = static_cast<int>(std::lround(centre[u] + sum_u / static_cast<double>(size)));
      middle[v] = static_cast<int>(std::lround(centre[v] + sum_v / static_cast<double>(size)));
    }
    if (fewest == INT64_MAX) continue;
    ++count;
    if (how.seed) mark(centre);
    if (how.centre) mark(middle);
    if (how.line == 0) continue;
    double sums[2][3] = {}, voxels[2] = {};
    for (size_t i = 0; i < before.grey.size(); ++i) {
      const place at = before.position(i);
      const int way[] = {at[0] - middle[0], at[1] - middle[1], at[2] - middle[2]};
      if (std::abs(way[0]) > reach || std::abs(way[1]) > reach || std::abs(way[2]) > reach || !bright(i)) {
        continue;
      }
      for (int half = 0; half < 2; ++half) {
        if (half == 0 ? way[across] > 0 : way[across] < 0) continue;
        ++voxels[half];
        for (int k = 0; k < 3; ++k) sums[half][k] += way[k];
      }
    }
    if (voxels[0] == 0 || voxels[1] == 0) continue;
    double way[3], start[3];
    for (int k = 0; k < 3; ++k) {
      way[k] = sums[1][k] / voxels[1] - sums[0][k] / voxels[0];
      start[k] = middle[k] + 0.5 + sums[0][k] / voxels[0] + way[k] * (1 - how.line) / 2;
    }
    const int steps =
        static_cast<int>(how.line * std::sqrt(way[0] * way[0] + way[1] * way[1] + way[2] * way[2]) + 1.5);
    for (int i = 0; i <= steps; ++i) {
      place at;
      for (int k = 0; k < 3; ++k) at[k] = static_cast<int>(start[k] + i * way[k] * how.line / steps);
      mark(at);
    }
  }
  return count;
}

}  // namespace

TEST_CASE("tubes are found, whatever the number of workers") {
  const world all;
  const std::pair<std::string, tube_options> cases[] = {
      {"-s 1-2 6-7 -30 1.5", {true, false, false, 0, -30, 1.5}},
      {"-c 1-2 6-7 20 2", {false, true, false, 0, 20, 2}},
      {"-a 1-2 6-7 -10 4", {false, false, true, 0, -10, 4}},
      {"-s -t 1.7 1-2 6-7 -20 3", {true, false, false, 1.7, -20, 3}},
      {"-s 1-2 6-7 -60 0.9", {true, false, false, 0, -60, 0.9}},
  };
  for (const auto& [arguments, how] : cases) {
    compare("MARKCG_LINE " + arguments, works_on::first_block,
            [&, options = how](plain_block& block) { return plain_tubes(block, options); });
  }
}

TEST_CASE("wide tubes are found in long rows") {
  const world all;
  random_volume volume(150, 90, 4, 1, 1, 1);
  plain_block& block = volume.blocks[0];
  for (size_t i = 0; i < block.grey.size(); ++i) {
    const place at = block.position(i);
    block.classes[i] = 1;
    block.grey[i] = std::hypot(at[0] - 70, at[1] - 45) < 35 ? 1000 : static_cast<uint16_t>(at[0] % 7);
  }
  plain_block expected = block;
  const int64_t count = plain_tubes(expected, {false, true, false, 0, -100, 36});
  REQUIRE(count > 0);
  with_workers([&] {
    volume.fill();
    CHECK(answer("MARKCG_LINE -c 1-2 6-7 -100 36") ==
          "305 O.K. " + std::to_string(count) + " voxels changed");
    CHECK(volume.now(0) == expected);
  });
}
