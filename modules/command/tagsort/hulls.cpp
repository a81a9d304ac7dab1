// Closes gaps between structures: marks what straight lines between their voxels cross.
//
// All lines are drawn between the classes as they were, so neither the order of the slices nor the workers
// matter.
#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <numbers>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "commands/object_references.h"
#include "commands/voxel_call.h"
#include "core/tokenise.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/mask_growth.h"
#include "processing/slices.h"
#include "processing/voxel_walk.h"

namespace {

constexpr const char* no_classes = "No valid input/output classes.";

// Marks the voxels of lines that are members. Several workers may.
class line_marks {
 public:
  line_marks(const voxel_mask& members, voxel_mask* found) : members_(members), found_(*found) {}

  void add(const voxel_position& at) const {
    const uint64_t bit = uint64_t{1} << at.x % 64;
    if (!(members_.row(at.y, at.z)[at.x / 64] & bit)) return;
    const std::atomic_ref word(found_.row(at.y, at.z)[at.x / 64]);
    if (!(word.load(std::memory_order_relaxed) & bit)) word.fetch_or(bit, std::memory_order_relaxed);
  }
  uint64_t word(int y, int z, int i) const {  // what is marked by now
    return std::atomic_ref(found_.row(y, z)[i]).load(std::memory_order_relaxed);
  }
  void add_line(const voxel_position& from, const voxel_position& to) const {
    for_each_voxel_between(from, to, [this](const voxel_position& at) { add(at); });
  }

 private:
  const voxel_mask& members_;
  voxel_mask& found_;
};

// ---- In a box around each voxel ----

constexpr int longest_line = 999;  // steps; beyond 512 voxels a line ends before its partner

// The lines from a voxel to partners in a box around it. All voxels have the same, so they are listed once:
// for each place in the box, the partners whose lines cross it.
class box_lines {
 public:
  explicit box_lines(const voxel_position& reach) : reach_(reach) {
    const int64_t places =
        (2 * int64_t{reach.x} + 1) * (2 * int64_t{reach.y} + 1) * (2 * int64_t{reach.z} + 1);
    constexpr int64_t most_steps = 1 << 21;
    if (places * std::max({reach.x, reach.y, reach.z, 1}) > most_steps) return;
    begins_.resize(places + 1);
    each_step([this](size_t place, const voxel_position&) { ++begins_[place + 1]; });
    std::partial_sum(begins_.begin(), begins_.end(), begins_.begin());
    partners_.resize(begins_.back());
    std::vector<size_t> next = begins_;
    each_step([&](size_t place, const voxel_position& partner) { partners_[next[place]++] = partner; });
  }

  explicit operator bool() const { return !begins_.empty(); }  // not for large boxes
  std::span<const voxel_position> across(const voxel_position& place) const {
    const size_t i = number(place);
    return {partners_.data() + begins_[i], partners_.data() + begins_[i + 1]};
  }

 private:
  size_t number(const voxel_position& at) const {
    return (static_cast<size_t>(at.z + reach_.z) * (2 * reach_.y + 1) + at.y + reach_.y) *
               (2 * reach_.x + 1) +
           at.x + reach_.x;
  }
  template <class Body>
  void each_step(const Body& body) const {
    for (int z = -reach_.z; z <= reach_.z; ++z) {
      for (int y = -reach_.y; y <= reach_.y; ++y) {
        for (int x = -reach_.x; x <= reach_.x; ++x) {
          const voxel_position partner = {x, y, z};
          const auto step = [&](const voxel_position& at) { body(number(at), partner); };
          for_each_voxel_between({}, partner, step, longest_line);
        }
      }
    }
  }

  const voxel_position reach_;
  std::vector<size_t> begins_;
  std::vector<voxel_position> partners_;
};

struct hull_search {
  const voxels<const uint8_t> classes;
  const voxel_mask& partners;
  const voxel_position reach;
  const bool same_class;  // do voxels of one class have lines between them?
  const box_lines& lines;
  const voxel_mask& open;  // what lines may mark
  const line_marks& marks;

  // Marks what the lines of a voxel cross.
  void search_around(const voxel_position& seed) const {
    const uint8_t own = classes(seed.x, seed.y, seed.z);
    const auto is_partner = [&](const voxel_position& at) {
      return partners.has(at.x, at.y, at.z) && (same_class || classes(at.x, at.y, at.z) != own);
    };
    if (!lines) {
      each_in_box(
          seed, [&](int y, int z, int i) { return partners.row(y, z)[i]; },
          [&](const voxel_position& at) {
            if (!is_partner(at)) return;
            for_each_voxel_between(
                seed, at, [&](const voxel_position& step) { marks.add(step); }, longest_line);
          });
      return;
    }
    const auto left = [&](int y, int z, int i) { return open.row(y, z)[i] & ~marks.word(y, z, i); };
    each_in_box(seed, left, [&](const voxel_position& at) {
      for (const voxel_position& by : lines.across({at.x - seed.x, at.y - seed.y, at.z - seed.z})) {
        const voxel_position partner = {seed.x + by.x, seed.y + by.y, seed.z + by.z};
        if (contains(classes, partner) && is_partner(partner)) return marks.add(at);
      }
    });
  }

  // Calls body(position) for the voxels in the box whose bits are set in word(y, z, i).
  template <class Word, class Body>
  void each_in_box(const voxel_position& seed, const Word& word, const Body& body) const {
    const int first = std::max(seed.x - reach.x, 0), last = std::min(seed.x + reach.x, classes.width - 1);
    for (int z = std::max(seed.z - reach.z, 0); z <= std::min(seed.z + reach.z, classes.depth - 1); ++z) {
      if (abort_wanted()) return;
      for (int y = std::max(seed.y - reach.y, 0); y <= std::min(seed.y + reach.y, classes.height - 1); ++y) {
        for (int i = first / 64; i <= last / 64; ++i) {
          uint64_t left = word(y, z, i);
          if (i == first / 64) left &= ~uint64_t{0} << first % 64;
          if (i == last / 64) left &= ~uint64_t{0} >> (63 - last % 64);
          for (; left; left &= left - 1) body(voxel_position{i * 64 + std::countr_zero(left), y, z});
        }
      }
    }
  }
};

}  // namespace

int mod_command_tagsort_markcc_hull(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(wx wy wz from to onlyto)");
  call.writes("Class");
  const voxel_position reach = {static_cast<int>(call.uint_in(0, 5000, "widthx=0..5000")),
                                static_cast<int>(call.uint_in(0, 5000, "widthy=0..5000")),
                                static_cast<int>(call.uint_in(0, 5000, "widthz=0..5000"))};
  const uint32_t from = call.class_set("fromset", SET_INPUT);
  const auto target = static_cast<uint8_t>(call.uint_in(0, 255, "target=0..255"));
  const uint32_t all = call.scratch_set();
  sets_all(all);
  const uint32_t to = call.class_set("onlyto", all);
  sets_andnot(to, from, to);
  call.drop_protected(to, no_classes);
  if (!call.answered() && sets_number(from) == 0) call.forbid(no_classes);
  if (call.answered()) return 0;
  const uint32_t others = call.scratch_set();
  sets_copy(from, others);
  sets_invert(others);
  uint8_t map[256];
  std::fill(std::begin(map), std::end(map), target);

  const box_lines lines(reach);
  const bool only_surface = reach.x > 1 && reach.y > 1 && reach.z > 1;
  call.change_found({to, map}, [&](const voxel_block& block, const voxel_mask& open, voxel_mask* found) {
    const voxel_mask partners(block.classes, from);
    voxel_mask surface(block.classes, others);
    for (int axis = 0; only_surface && axis < 3; ++axis) {
      grow_mask("Forming hull.", &surface, nullptr, axis, 1, GROW_UP | GROW_DOWN);
    }
    surface.keep(partners);
    const voxel_mask& seeds = only_surface ? surface : partners;
    const line_marks marks(open, found);
    const hull_search search = {block.classes, partners, reach, sets_number(from) == 1, lines, open, marks};
    const int64_t rows = int64_t{block.height} * block.slices;
    const waitbar progress("Forming hull.", rows);
    parallel_bands(rows, 1, [&](int64_t first, int64_t, int worker) {
      const int y = static_cast<int>(first % block.height), z = static_cast<int>(first / block.height);
      for (int x = 0; x < block.width; ++x) {
        if (seeds.has(x, y, z) && !abort_wanted()) search.search_around({x, y, z});
      }
      waitbarUpdate(worker, 1, 0);
    });
  });
  return call.done("Hull computed.");
}

// ---- From slice to slice ----

namespace {

struct slice_sets {
  int axis = 0;
  uint32_t borders = 0, from = 0, to = 0;
};

slice_sets read_slice_sets(voxel_call* call) {
  slice_sets read;
  call->read("axis=x/y/z", parse_getaxis, &read.axis);
  read.borders = call->class_set("borderset");
  read.from = call->class_set("fromset");
  read.to = call->class_set("toset");
  return read;
}

// Few slices are joined in several parts each, so that all workers help: part i has every n-th row or point.
struct part_of_slice {
  int number, parts;
};

// Joins each slice that has border voxels with the next one that has, there and back. join(a, b, part, draw)
// draws lines by draw(u, v, other_u, other_v).
template <class Join>
void join_slices(voxel_call* call, const char* title, const slice_sets& classes, const Join& make_join) {
  sets_andnot(classes.to, classes.from, classes.to);
  sets_andnot(classes.to, SET_PROTECTED, classes.to);
  const class_change change = call->map_classes(classes.from, classes.to, no_classes);
  if (call->answered()) return;
  call->change_found(change, [&](const voxel_block& block, const voxel_mask& members, voxel_mask* found) {
    const int axis = classes.axis;
    const voxel_mask borders(voxel_mask(block.classes, classes.borders), axis);
    std::vector<int> slices;
    for (int i = 0; i < borders.depth; ++i) {
      if (count_marked(borders.row(0, i), borders.words * borders.height) > 0) slices.push_back(i);
    }
    const auto join = make_join(block, borders, slices);
    const line_marks marks(members, found);
    const int64_t pairs = std::max<int64_t>(static_cast<int64_t>(slices.size()) - 1, 0);
    const int parts = pairs < 100 ? 32 : 1;
    const waitbar progress(title, pairs * parts);
    parallel_bands(pairs * parts, 1, [&](int64_t first, int64_t, int worker) {
      const int64_t pair = first / parts;
      const part_of_slice part = {static_cast<int>(first % parts), parts};
      for (const auto& [a, b] : {std::pair(pair, pair + 1), std::pair(pair + 1, pair)}) {
        if (operation_aborted()) return;
        join(a, b, part, [&, near = slices[a], far = slices[b]](int u, int v, int other_u, int other_v) {
          marks.add_line(voxel_in_slice(axis, near, u, v), voxel_in_slice(axis, far, other_u, other_v));
        });
      }
      waitbarUpdate(worker, 1, 0);
    });
  });
}

// The marked voxel of a row that is nearest to x, of two the lower one; -1 when there is none.
int nearest_in_row(const uint64_t* row, int words, int x) {
  int below = -1, above = -1;
  for (int i = x / 64; i >= 0 && below < 0; --i) {
    const uint64_t left = i == x / 64 ? row[i] & ~uint64_t{0} >> (63 - x % 64) : row[i];
    if (left) below = i * 64 + 63 - std::countl_zero(left);
  }
  for (int i = x / 64; i < words && above < 0; ++i) {
    const uint64_t left = i == x / 64 ? row[i] & ~uint64_t{0} << x % 64 : row[i];
    if (left) above = i * 64 + std::countr_zero(left);
  }
  if (below < 0 || above < 0) return std::max(below, above);
  return x - below <= above - x ? below : above;
}

// Calls draw for each border voxel of a slice and the nearest one of another.
template <class Draw>
void join_nearest(const voxel_mask& borders, int slice, int other, const part_of_slice& part,
                  const Draw& draw) {
  const int height = borders.height, words = static_cast<int>(borders.words);
  const auto join = [&](int u, int v) {
    if (abort_wanted()) return;
    int64_t least = INT64_MAX;
    int best_u = 0, best_v = 0;
    const auto look = [&](int row) {
      if (row < 0 || row >= height) return;
      const int found = nearest_in_row(borders.row(row, other), words, u);
      const int64_t across = found - u, away = row - v, distance = across * across + away * away;
      if (found < 0 || distance >= least) return;
      least = distance;
      best_u = found;
      best_v = row;
    };
    look(v);
    for (int64_t away = 1; away < height && away * away < least; ++away) {
      look(v - static_cast<int>(away));
      look(v + static_cast<int>(away));
    }
    draw(u, v, best_u, best_v);
  };
  for (int v = part.number; v < height; v += part.parts) {
    for (int i = 0; i < words; ++i) {
      for (uint64_t left = borders.row(v, slice)[i]; left; left &= left - 1) {
        join(i * 64 + std::countr_zero(left), v);
      }
    }
  }
}

}  // namespace

int mod_command_tagsort_markcc_hull2d(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.writes("Class");
  call.synopsis("(axis borders from to)");
  const slice_sets classes = read_slice_sets(&call);
  join_slices(&call, "Forming hull2d.", classes,
              [](const voxel_block&, const voxel_mask& borders, const std::vector<int>& slices) {
                return [&](int64_t a, int64_t b, const part_of_slice& part, const auto& draw) {
                  join_nearest(borders, slices[a], slices[b], part, draw);
                };
              });
  return call.done("Hull2d computed.");
}

// ---- From slice to slice, by the angle around a centre ----

namespace {

constexpr double pi = std::numbers::pi;

struct centroid {
  double u = 0, v = 0;
  int64_t count = 0;

  void add(int at_u, int at_v) {
    u += at_u;
    v += at_v;
    ++count;
  }
  void finish() {
    if (count == 0) return;
    u /= static_cast<double>(count);
    v /= static_cast<double>(count);
  }
  double angle_of(double at_u, double at_v) const { return std::atan2(at_v - v, at_u - u); }
};

// The border voxels of a slice by their angle, and three reference angles that belong together in all slices.
class slice_profile {
 public:
  // `marks` are the classes of the centre and of the three references.
  slice_profile(const voxel_mask& borders, int slice, const std::array<uint32_t, 4>& marks,
                const auto& classes) {
    std::array<centroid, 4> groups;
    const uint32_t any = marks[0] | marks[1] | marks[2] | marks[3];
    centroid all;
    for (int v = 0; v < classes.height; ++v) {
      for (int u = 0; u < classes.width; ++u) {
        if (borders.has(u, v, slice)) {
          points_.push_back({u, v, 0});
          all.add(u, v);
        }
        const uint32_t member = sets[classes(u, v)] & any;
        if (!member) continue;
        for (size_t i = 0; i < marks.size(); ++i) {
          if (member & marks[i]) groups[i].add(u, v);
        }
      }
    }
    all.finish();
    for (centroid& group : groups) group.finish();
    const centroid& centre = groups[0].count ? groups[0] : all;
    const auto angle = [&](int i, double absent) {
      return groups[i].count ? centre.angle_of(groups[i].u, groups[i].v)
             : absent >= pi  ? absent - 2 * pi
                             : absent;
    };
    angles_[0] = angle(1, -pi / 2);
    angles_[1] = angle(2, angles_[0] + pi);
    angles_[2] = angle(3, (angles_[0] + angles_[1]) / 2 + (angles_[1] < angles_[0] ? pi : 0));
    std::stable_sort(order_.begin(), order_.end(), [&](int a, int b) { return angles_[a] < angles_[b]; });
    for (point& each : points_) each.angle = centre.angle_of(each.u, each.v);
    std::sort(points_.begin(), points_.end(),
              [](const point& a, const point& b) { return a.angle < b.angle; });
  }

  // Calls draw for each point and those of another slice that lie at the same angle, give or take.
  template <class Draw>
  void join(const slice_profile& other, double tolerance, const part_of_slice& part, const Draw& draw) const {
    for (size_t i = part.number; i < points_.size(); i += part.parts) {
      const point& each = points_[i];
      if (abort_wanted()) return;
      const double angle = other.matching(*this, each.angle);
      const double from = angle - tolerance, to = angle + tolerance;
      const auto draw_between = [&](double low, double high) {
        auto at = std::upper_bound(other.points_.begin(), other.points_.end(), low,
                                   [](double value, const point& p) { return value < p.angle; });
        for (; at != other.points_.end() && at->angle < high; ++at) draw(each.u, each.v, at->u, at->v);
      };
      draw_between(from, to);
      if (from < -pi) {
        draw_between(from + 2 * pi, to + 2 * pi);
      } else if (to > pi) {
        draw_between(from - 2 * pi, to - 2 * pi);
      }
    }
  }

 private:
  struct point {
    int u, v;
    double angle;
  };

  // The angle here that has the same place between two references as one of another slice has there.
  double matching(const slice_profile& there, double angle) const {
    const auto reference = [&](int i) { return there.angles_[there.order_[i]]; };
    int low = 2;  // the sector from there to the next reference
    for (int i = 0; i < 3 && angle >= reference(i); ++i) low = i;
    if (angle < reference(0)) angle += 2 * pi;
    const int high = (low + 1) % 3;
    const double begin = reference(low), width = reference(high) + (low == 2 ? 2 * pi : 0) - begin;
    const double place = width > 0 ? (angle - begin) / width : 0;

    const int from = there.order_[low], to = there.order_[high];
    const int first = order_[0], last = order_[2];
    const bool wraps = (from == first && to == last) || (from == last && to == first);
    const auto own = [&](int i) { return angles_[i] + (wraps && i == first ? 2 * pi : 0); };
    const double found = (1 - place) * own(from) + place * own(to);
    return found >= pi ? found - 2 * pi : found;
  }

  std::vector<point> points_;
  std::array<double, 3> angles_;
  std::array<int, 3> order_ = {0, 1, 2};  // of the references, by angle
};

}  // namespace

int mod_command_tagsort_markcc_hull2d_ang(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.writes("Class");
  call.synopsis("(axis borders from to tol sp p1 p2 p3)");
  const slice_sets classes = read_slice_sets(&call);
  const double tolerance = call.double_in(0, 180, "tol=0..180", 5) * pi / 180;
  std::array<uint32_t, 4> marks;
  for (uint32_t& mark : marks) {
    mark = call.scratch_set();
    call.optional_read(parse_getset, mark);
  }
  sets_or(classes.borders, marks[1] | marks[2] | marks[3], classes.borders);
  join_slices(&call, "Forming hull2d_ang.", classes,
              [&](const voxel_block& block, const voxel_mask& borders, const std::vector<int>& slices) {
                std::vector<slice_profile> profiles;
                profiles.reserve(slices.size());
                for (const int slice : slices) {
                  if (abort_wanted()) break;  // nothing will be joined
                  profiles.emplace_back(borders, slice, marks,
                                        slice_across(block.classes, classes.axis, slice));
                }
                return [profiles = std::move(profiles), tolerance](
                           int64_t a, int64_t b, const part_of_slice& part, const auto& draw) {
                  profiles[a].join(profiles[b], tolerance, part, draw);
                };
              });
  return call.done("Hull2d computed.");
}
