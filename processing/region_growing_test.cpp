#include "processing/region_growing.h"

#include <deque>
#include <random>
#include <string>
#include <vector>

#include "core/queue.h"
#include "language/vars.h"
#include "volume/field_testing.h"
#include "volume/sets.h"

namespace {

// The growing as plainly as it can be told: queues with separators, every pocket tried anew.
class plain_region {
 public:
  plain_region(test_volume& volume, const region_tunables& t) : volume_(volume), t_(t) {}

  int grow(voxel_position seed, int steps) {
    class_ = class_at(seed);
    if (class_ == t_.fillcolor || sets[class_] & SET_PROTECTED || depth_at(seed) == 0) return 0;
    for (bool moved = true; moved;) {
      voxel_position best = seed;
      for (const voxel_position& p : around(seed, -1)) {
        if (class_at(p) == class_ && depth_at(p) > depth_at(best)) best = p;
      }
      moved = depth_at(best) > depth_at(seed);
      seed = best;
    }
    int count = 0;
    std::deque<voxel_position> core, border;
    take(seed, &core);
    for (; !core.empty(); ++count) {
      for (const voxel_position& p : around(pop(&core), -1)) {
        if (class_at(p) == class_) take(p, depth_at(p) < t_.distance ? &border : &core);
      }
    }
    if (steps == 0) return count;
    border.push_back(separator);
    for (int left = (t_.addlayers < 0 ? t_.distance : t_.addlayers) - 1; !border.empty();) {
      const voxel_position v = pop(&border);
      if (v.x < 0) {
        if (border.empty()) break;
        if (left-- < 1) break;
        border.push_back(separator);
        continue;
      }
      for (const voxel_position& p : around(v, -1)) {
        if (is_free(p)) take(p, &border);
      }
    }
    if (steps == 1) return t_.distance - 1;
    for (int pass = 0; pass < 3 * t_.pocketloops; ++pass) {
      core.swap(border);
      while (!core.empty()) {
        const voxel_position surface = pop(&core);
        border.push_back(surface);
        std::vector<voxel_position> pocket;
        const bool closed = fill(surface, pass % 3, &pocket);
        for (; !pocket.empty(); pocket.pop_back()) {
          if (closed) {
            border.push_back(pocket.back());
          } else {
            class_at(pocket.back()) = class_;
          }
        }
      }
    }
    return 0;
  }

 private:
  static constexpr voxel_position separator = {-1, -1, -1};

  uint8_t& class_at(const voxel_position& p) { return volume_.classes()(p.x, p.y, p.z); }
  int depth_at(const voxel_position& p) { return volume_.depth()(p.x, p.y, p.z); }
  bool is_free(const voxel_position& p) { return class_at(p) == class_ && depth_at(p) != 0; }
  void take(const voxel_position& p, std::deque<voxel_position>* list) {
    class_at(p) = static_cast<uint8_t>(t_.fillcolor);
    list->push_back(p);
  }
  static voxel_position pop(std::deque<voxel_position>* list) {
    const voxel_position first = list->front();
    list->pop_front();
    return first;
  }

  // All 26, those across faces first, or the eight in the plane across an axis.
  std::vector<voxel_position> around(const voxel_position& p, int axis) {
    std::vector<voxel_position> found;
    for (const bool faces : {true, false}) {
      for (int x = -1; x <= 1; ++x) {
        for (int y = -1; y <= 1; ++y) {
          for (int z = -1; z <= 1; ++z) {
            const int steps = x * x + y * y + z * z;
            const int across = axis == 0 ? x : axis == 1 ? y : axis == 2 ? z : 0;
            if (steps == 0 || across != 0 || (axis < 0 ? (steps == 1) != faces : faces)) continue;
            const voxel_position n = {p.x + x, p.y + y, p.z + z};
            if (n.x >= 0 && n.y >= 0 && n.z >= 0 && n.x < volume_.size[0] && n.y < volume_.size[1] &&
                n.z < volume_.size[2]) {
              found.push_back(n);
            }
          }
        }
      }
    }
    return found;
  }

  bool fill(const voxel_position& surface, int axis, std::vector<voxel_position>* pocket) {
    const size_t size = std::min(t_.pocketsize, 2000);
    std::deque<voxel_position> next = {surface, separator};
    for (int layer = 0;;) {
      const voxel_position v = pop(&next);
      if (v.x < 0) {
        if (next.empty()) return true;
        next.push_back(separator);
        ++layer;
        continue;
      }
      for (const voxel_position& p : around(v, axis)) {
        if (!is_free(p)) continue;
        take(p, &next);
        pocket->push_back(p);
        if (pocket->size() >= size) return false;
      }
      if (pocket->size() >= size || layer > t_.pocketdepth) return false;
    }
  }

  test_volume& volume_;
  const region_tunables t_;
  int class_ = 0;
};

struct kept_tunables {
  region_tunables before = bfs_tunables;
  ~kept_tunables() { bfs_tunables = before; }
};

}  // namespace

TEST_CASE("regions grow as a plain search would") {
  const kept_tunables kept;
  sets_init();
  const region_tunables cases[] = {
      {},
      {.distance = 3, .addlayers = 0, .pocketsize = 8},
      {.distance = 4, .addlayers = 1, .pocketsize = 20, .pocketdepth = 2},
      {.distance = 2, .addlayers = 0, .pocketsize = 5000, .pocketloops = 2},
      {.distance = 3, .addlayers = 0, .pocketsize = 0},
      {.distance = 6, .addlayers = 2, .pocketsize = 40, .pocketloops = 1, .fillcolor = 9},
  };
  std::minstd_rand random(5);
  int grown = 0, closed = 0;
  for (int round = 0; round < 60; ++round) {
    bfs_tunables = cases[static_cast<size_t>(round) % std::size(cases)];
    CAPTURE(round);
    test_volume volume(2 + random() % 25, 1 + random() % 20, 1 + random() % 15);
    // Mostly one class, with holes that cut the planes up; the depth rises towards the middle.
    const auto classes = volume.classes();
    for (int z = 0; z < classes.depth; ++z) {
      for (int y = 0; y < classes.height; ++y) {
        for (int x = 0; x < classes.width; ++x) {
          classes(x, y, z) = random() % 8 < 5 ? 1 : 0;
          const int rim =
              std::min({x, y, z, classes.width - 1 - x, classes.height - 1 - y, classes.depth - 1 - z});
          volume.depth()(x, y, z) = static_cast<uint8_t>(rim + random() % 4);
        }
      }
    }
    const std::vector<uint8_t> before(classes.data, classes.data + classes.size());
    const voxel_position seed = {classes.width / 2, classes.height / 2, classes.depth / 2};
    std::vector<uint8_t> layers;
    for (const int steps : {0, 1, -1}) {
      std::copy(before.begin(), before.end(), classes.data);
      const int expected = plain_region(volume, bfs_tunables).grow(seed, steps);
      const std::vector<uint8_t> wanted(classes.data, classes.data + classes.size());
      std::copy(before.begin(), before.end(), classes.data);
      CHECK(grow_region(seed.x, seed.y, seed.z, steps) == expected);
      CHECK(std::equal(wanted.begin(), wanted.end(), classes.data));
      grown += wanted != before;
      if (steps == 1) layers = wanted;
      closed += steps == -1 && wanted != layers;
    }
  }
  CHECK(grown > 100);
  CHECK(closed > 10);
}

TEST_CASE("nothing grows from where nothing may") {
  test_volume volume(5, 5, 5);
  std::fill_n(volume.depth().data, 125, uint8_t{9});
  sets_init();
  const uint32_t version = extrafield_get_byname(&volume.fields, "Class")->version;
  CHECK(grow_region(0, 0, 5, -1) == 0);
  CHECK(grow_region(0, -1, 0, -1) == 0);
  volume.classes()(2, 2, 2) = 6;  // the region's own class
  CHECK(grow_region(2, 2, 2, -1) == 0);
  volume.depth()(1, 1, 1) = 0;
  CHECK(grow_region(1, 1, 1, -1) == 0);
  sets[0] = SET_PROTECTED;
  CHECK(grow_region(3, 3, 3, -1) == 0);
  CHECK(volume.changed == 0);
  CHECK(extrafield_get_byname(&volume.fields, "Class")->version == version);
  sets_init();
  CHECK(grow_region(3, 3, 3, 0) == 123);  // all others that are not at the border
  CHECK(volume.changed == VOLUME_CHANGED);
}

TEST_CASE("positions that touch form groups") {
  const struct {
    std::vector<voxel_position> given;
    std::string left;
    int count;
  } cases[] = {
      {{}, "", 0},
      {{{0, 0, 0}, {1, 1, 1}}, "000 111 | ", 1},
      {{{0, 0, 0}, {2, 0, 0}}, "000 | 200 | ", 2},
      {{{5, 0, 0}, {-1, 0, 0}, {0, 0, 0}, {3, 1, 0}, {4, 0, 1}, {5, 0, 0}}, "500 401 500 310 | 000 | ", 2},
  };
  for (const auto& c : cases) {
    queue positions;
    REQUIRE(queue_create(&positions, sizeof(voxel_position), 20, "test") == 0);
    for (const voxel_position& p : c.given) queue_enqueue(&positions, &p);
    CHECK(bfs_get_num_components(&positions) == c.count);
    std::string left;
    for (voxel_position p; queue_dequeue(&positions, &p) == 0;) {
      left += p.x < 0 ? "| " : std::to_string(p.x * 100 + p.y * 10 + p.z + 1000).substr(1) + " ";
    }
    CHECK(left == c.left);
    queue_destroy(&positions);
  }
}

TEST_CASE("scripts steer the growing") {
  const kept_tunables kept;
  var_scope* const scope = var_scope_create();
  bfs_init(scope);
  var_scope* const tunables = var_var_find_inscope(scope, "bfs")->as_scope();
  for (const char* name :
       {"distance", "addlayers", "pocketsize", "pocketloops", "pocketdepth", "fillcolor"}) {
    CHECK(var_var_find_inscope(tunables, name));
  }
  CHECK(var_var_find_inscope(tunables, "pocketsize")->as_int() == 100);
  bfs_tunables.pocketsize = 7;
  CHECK(var_var_find_inscope(tunables, "pocketsize")->as_int() == 7);
  var_scope_destroy(scope);
}
