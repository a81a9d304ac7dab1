#include "processing/region_growing.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "core/waitbar.h"
#include "language/var_fields.h"
#include "processing/neighbours.h"
#include "volume/sets.h"
#include "volume/voxels.h"

region_tunables bfs_tunables;

int bfs_init(var_scope* parent) {
  region_tunables& t = bfs_tunables;
  const var_field fields[] = {
      {"bfs.distance", t.distance},       {"bfs.addlayers", t.addlayers},
      {"bfs.pocketsize", t.pocketsize},   {"bfs.pocketloops", t.pocketloops},
      {"bfs.pocketdepth", t.pocketdepth}, {"bfs.fillcolor", t.fillcolor},
  };
  publish_fields(parent, fields);
  return 0;
}

namespace {

using positions = std::vector<voxel_position>;

struct progress_bar {
  progress_bar(const char* title, int total) { waitbarInit(title, total); }
  ~progress_bar() { waitbarExit(); }
  progress_bar(const progress_bar&) = delete;
  progress_bar& operator=(const progress_bar&) = delete;
  void step(int more = 0) const { waitbarUpdate(0, 1, more); }
};

// Do the marked ones of eight planar neighbours all touch each other, directly or through others of them?
constexpr std::array<bool, 256> one_group = [] {
  constexpr int u[] = {-1, -1, -1, 0, 0, 1, 1, 1}, v[] = {-1, 0, 1, -1, 1, -1, 0, 1};
  std::array<bool, 256> table{};
  for (int marked = 1; marked < 256; ++marked) {
    int reached = marked & -marked;
    for (int round = 0; round < 8; ++round) {
      for (int i = 0; i < 8; ++i) {
        for (int j = 0; j < 8; ++j) {
          const bool touching = (u[i] - u[j]) * (u[i] - u[j]) <= 1 && (v[i] - v[j]) * (v[i] - v[j]) <= 1;
          if (touching && reached >> i & 1 && marked >> j & 1) reached |= 1 << j;
        }
      }
    }
    table[static_cast<size_t>(marked)] = reached == marked;
  }
  return table;
}();

class region {
 public:
  region(voxels<uint8_t> classes, voxels<const uint8_t> depth, uint8_t fill)
      : classes_(classes), depth_(depth), fill_(fill) {}

  // Climbs to a place that no neighbour exceeds in depth. False when nothing may grow from the seed.
  bool climb(voxel_position seed) {
    class_ = classes_.data[index(seed)];
    if (class_ == fill_ || sets[class_] & SET_PROTECTED || depth_.data[index(seed)] == 0) return false;
    const progress_bar bar("BFS search max.", 10);
    for (bool higher = true; higher;) {
      bar.step(1);
      higher = false;
      uint8_t deepest = depth_.data[index(seed)];
      voxel_position next = seed;
      each_index_around(all_neighbours, seed, [&](const voxel_position& position, size_t at, size_t) {
        if (classes_.data[at] != class_ || depth_.data[at] <= deepest) return;
        deepest = depth_.data[at];
        next = position;
        higher = true;
      });
      seed = next;
    }
    take(seed, index(seed), &core_);
    return true;
  }

  // Floods the core and leaves its border. Nothing when it is larger than a region may be.
  std::optional<int> flood_core(int distance) {
    constexpr int per_pass = 1000001, passes = 11;
    const progress_bar bar("BFS skeleton", 100);
    int counter = 0, pass = 0;
    for (positions next; !core_.empty() && !operation_aborted(); next.clear()) {
      for (const voxel_position& position : core_) {
        if (++counter > per_pass) {
          if (++pass == passes) {
            fputs("Dam break.\n", stderr);
            return std::nullopt;
          }
          counter = 0;
          bar.step();
        } else if (counter % 10000 == 0) {
          bar.step(1);
        }
        each_index_around(all_neighbours, position, [&](const voxel_position& next_voxel, size_t at, size_t) {
          if (classes_.data[at] == class_)
            take(next_voxel, at, depth_.data[at] < distance ? &border_ : &next);
        });
      }
      core_.swap(next);
    }
    return counter;
  }

  // At least one layer. The outermost is the new border.
  void add_layers(int layers) {
    const progress_bar bar("BFS expand", layers - 1);
    for (int left = layers - 1; !border_.empty() && !operation_aborted(); --left) {
      positions next;
      for (const voxel_position& position : border_) {
        each_index_around(all_neighbours, position, [&](const voxel_position& next_voxel, size_t at, size_t) {
          if (is_free(at)) take(next_voxel, at, &next);
        });
      }
      border_.swap(next);
      if (left < 1) break;
      bar.step();
    }
  }

  void close_pockets(const region_tunables& tunables) {
    const int64_t passes = 3 * int64_t{std::max(tunables.pocketloops, 0)};
    const progress_bar bar("BFS pockets", static_cast<int>(std::min<int64_t>(passes, INT32_MAX)));
    const size_t size = std::clamp(tunables.pocketsize, 0, 2000);
    int idle = 0;  // passes in a row that closed nothing; after one across each axis no other will
    for (int64_t pass = 0; pass < passes && idle < 3; ++pass) {
      bar.step();
      const auto plane = neighbours_in_slice(static_cast<int>(pass % 3));
      too_large_.assign(classes_.size(), false);
      const positions surface = std::exchange(border_, {});
      border_.reserve(surface.size());
      for (const voxel_position& position : surface) {
        if (abort_wanted()) return;
        border_.push_back(position);
        if (fill_pocket(plane, position, size, tunables.pocketdepth)) {
          std::for_each(pocket_.rbegin(), pocket_.rend(),
                        [&](const auto& voxel) { border_.push_back(voxel); });
        }
      }
      idle = border_.size() == surface.size() ? idle + 1 : 0;
    }
  }

 private:
  size_t index(const voxel_position& p) const {
    return static_cast<size_t>(p.x) + (static_cast<size_t>(p.z) * classes_.height + p.y) * classes_.width;
  }
  bool is_free(size_t at) const { return classes_.data[at] == class_ && depth_.data[at] != 0; }
  void take(const voxel_position& position, size_t at, positions* list) {
    classes_.data[at] = fill_;
    list->push_back(position);
  }

  // Calls body(position, index, number in the table) for the neighbours inside the volume.
  template <size_t Size, class Body>
  void each_index_around(const std::array<voxel_position, Size>& table, const voxel_position& p,
                         Body&& body) const {
    each_neighbour(classes_, table, p,
                   [&](const voxel_position& next, size_t i) { body(next, index(next), i); });
  }

  // Takes the free voxels that connect to a surface voxel within a plane, if they are few and near enough:
  // true, and pocket_ lists them.
  bool fill_pocket(const std::array<voxel_position, 8>& plane, const voxel_position& surface, size_t size,
                   int depth) {
    unsigned first = 0;  // free neighbours of the surface voxel
    each_index_around(plane, surface, [&](const voxel_position&, size_t at, size_t i) {
      first |= static_cast<unsigned>(is_free(at)) << i;
    });
    if (first == 0) return false;

    pocket_.clear();
    bool large = false;
    const auto spread_from = [&](const voxel_position& position) {
      each_index_around(plane, position, [&](const voxel_position& next, size_t at, size_t) {
        if (large || !is_free(at)) return;
        if (too_large_[at]) {
          large = true;
          return;
        }
        take(next, at, &pocket_);
        large = pocket_.size() >= size;
      });
      large |= pocket_.size() >= size;
    };
    spread_from(surface);
    bool far = depth < 0;
    for (size_t i = 0, layer = 0, layer_end = 0; i < pocket_.size() && !large && !far; ++i) {
      if (i == layer_end) {
        layer_end = pocket_.size();
        far = static_cast<int64_t>(++layer) > depth;
      }
      spread_from(voxel_position(pocket_[i]));
    }
    if (!large && !far) return true;

    // Free voxels that touch belong to one area, which is too large from wherever it is entered.
    const bool remember = large && one_group[first];
    for (const voxel_position& position : pocket_) {
      classes_.data[index(position)] = class_;
      if (remember) too_large_[index(position)] = true;
    }
    return false;
  }

  const voxels<uint8_t> classes_;
  const voxels<const uint8_t> depth_;
  const uint8_t fill_;
  uint8_t class_ = 0;  // what the region grows in
  positions core_, border_, pocket_;
  std::vector<bool> too_large_;  // parts of free areas of a plane that are no pockets
};

}  // namespace

std::optional<int> grow_region(int x, int y, int z, int onlysteps, int painted) {
  forget_abort();
  voxelfield* const volume = curvoxelfield;
  const auto within = [](int value, int size) { return value >= 0 && value < size; };
  if (!volume || !within(x, volume->size[0]) || !within(y, volume->size[1]) || !within(z, volume->size[2])) {
    return 0;
  }
  extrafield* const classes = volume_getfield_checksize_defpath("Class", EF_U8);
  const extrafield* const depth = volume_getfield_checksize_defpath("Depth", EF_U8);
  if (!classes || !depth || !volume_getfield_checksize_defpath("Norm", EF_U16)) return 0;

  const region_tunables tunables = bfs_tunables;
  const auto is_class = [](int value) { return value >= 0 && value <= 255; };
  const int fill = is_class(tunables.fillcolor) ? tunables.fillcolor : is_class(painted) ? painted : 6;
  region grown(first_block<uint8_t>(*classes), first_block<const uint8_t>(*depth),
               static_cast<uint8_t>(fill));
  if (!grown.climb({x, y, z})) return 0;
  volume->changed |= VOLUME_CHANGED;
  const std::unique_ptr<extrafield, void (*)(extrafield*)> mark_at_the_end(classes, extrafield_changed);
  const std::optional<int> counter = grown.flood_core(tunables.distance);
  if (!counter || onlysteps == 0) return counter;
  grown.add_layers(tunables.addlayers < 0 ? tunables.distance : tunables.addlayers);
  if (onlysteps == 1) return tunables.distance - 1;
  grown.close_pockets(tunables);
  return 0;
}
