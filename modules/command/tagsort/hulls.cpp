// Closes gaps between structures: marks what straight lines between their voxels cross.
//
// All lines are drawn between the classes as they were, so neither the order of the slices nor the workers
// matter.
#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <memory>
#include <numbers>
#include <numeric>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "commands/object_references.h"
#include "commands/voxel_call.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/leaping_lines.h"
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

// Draws lines between two slices, which mark members.
class slice_lines {
 public:
  slice_lines(int axis, const line_marks& marks) : axis_(axis), marks_(marks) {}
  void add(int slice, int u, int v) const { marks_.add(voxel_in_slice(axis_, slice, u, v)); }
  void draw(int slice, int u, int v, int other, int other_u, int other_v) const {
    marks_.add_line(voxel_in_slice(axis_, slice, u, v), voxel_in_slice(axis_, other, other_u, other_v));
  }

 private:
  const int axis_;
  const line_marks& marks_;
};

// Joins each slice that has border voxels with the next one that has, there and back: make_join(block,
// borders, slices, members) returns a join(pair, part, lines), and a pair is slices[pair] with the next.
template <class Join>
void join_slices(voxel_call* call, const char* title, const slice_sets& classes, const Join& make_join) {
  sets_andnot(classes.to, classes.from, classes.to);
  sets_andnot(classes.to, SET_PROTECTED, classes.to);
  const class_change change = call->map_classes(classes.from, classes.to, no_classes);
  if (call->answered()) return;
  call->change_found(change, [&](const voxel_block& block, const voxel_mask& members, voxel_mask* found) {
    const voxel_mask borders(voxel_mask(block.classes, classes.borders), classes.axis);
    std::vector<int> slices;
    for (int i = 0; i < borders.depth; ++i) {
      if (count_marked(borders.row(0, i), borders.words * borders.height) > 0) slices.push_back(i);
    }
    const auto join = make_join(block, borders, slices, members);
    const line_marks marks(members, found);
    const int64_t pairs = std::max<int64_t>(static_cast<int64_t>(slices.size()) - 1, 0);
    constexpr int enough = 100;
    const int parts = pairs < enough ? static_cast<int>(enough / (pairs + 1)) + 1 : 1;
    const waitbar progress(title, pairs * parts);
    parallel_bands(pairs * parts, 1, [&](int64_t first, int64_t, int worker) {
      if (operation_aborted()) return;
      join(first / parts, {static_cast<int>(first % parts), parts}, slice_lines(classes.axis, marks));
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

// Draws a line from each border voxel of a slice to the nearest one of another.
void join_nearest(const voxel_mask& borders, int slice, int other, const part_of_slice& part,
                  const slice_lines& lines) {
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
    lines.draw(slice, u, v, other, best_u, best_v);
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
  join_slices(
      &call, "Forming hull2d.", classes,
      [](const voxel_block&, const voxel_mask& borders, const std::vector<int>& slices, const voxel_mask&) {
        return [&](int64_t pair, const part_of_slice& part, const slice_lines& lines) {
          join_nearest(borders, slices[pair], slices[pair + 1], part, lines);
          join_nearest(borders, slices[pair + 1], slices[pair], part, lines);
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
  // `marks` are the centre and the three references.
  slice_profile(int number, const voxel_mask& borders, const std::array<voxel_mask, 4>& marks)
      : slice(number) {
    std::array<centroid, 4> groups;
    for (size_t i = 0; i < marks.size(); ++i) groups[i] = centre_of(marks[i]);
    const centroid centre = groups[0].count ? groups[0] : centre_of(borders);
    const auto angle = [&](int i, double absent) {
      return groups[i].count ? centre.angle_of(groups[i].u, groups[i].v)
             : absent >= pi  ? absent - 2 * pi
                             : absent;
    };
    angles_[0] = angle(1, -pi / 2);
    angles_[1] = angle(2, angles_[0] + pi);
    angles_[2] = angle(3, (angles_[0] + angles_[1]) / 2 + (angles_[1] < angles_[0] ? pi : 0));
    std::stable_sort(order_.begin(), order_.end(), [&](int a, int b) { return angles_[a] < angles_[b]; });

    struct point {
      int u, v;
      double angle;
    };
    std::vector<point> sorted;
    for (int row = 0; row < borders.height; ++row) {
      borders.each_in_row(row, slice, [&](int x) { sorted.push_back({x, row, centre.angle_of(x, row)}); });
    }
    std::ranges::sort(sorted, {}, &point::angle);
    points_.resize(sorted.size());
    u.resize(sorted.size() + leaping_lines::room_behind);
    v.resize(u.size());
    for (size_t i = 0; i < sorted.size(); ++i) {
      u[i] = sorted[i].u;
      v[i] = sorted[i].v;
      points_[i] = sorted[i].angle;
    }
  }

  size_t size() const { return points_.size(); }

  // Calls body(i, first, count) for points and those of another slice that lie at the same angle, give or
  // take.
  template <class Body>
  void each_partners(const slice_profile& other, double tolerance, const part_of_slice& part,
                     const Body& body) const {
    const std::vector<double>& angles = other.points_;
    for (size_t i = part.number; i < size(); i += part.parts) {
      if (abort_wanted()) return;
      const double angle = other.matching(*this, points_[i]);
      const double from = angle - tolerance, to = angle + tolerance;
      const auto look_between = [&](double low, double high) {
        const auto first = std::ranges::upper_bound(angles, low),
                   end = std::ranges::lower_bound(angles, high);
        if (first < end) body(i, first - angles.begin(), static_cast<int>(end - first));
      };
      look_between(from, to);
      if (from < -pi) {
        look_between(from + 2 * pi, to + 2 * pi);
      } else if (to > pi) {
        look_between(from - 2 * pi, to - 2 * pi);
      }
    }
  }

  const int slice;
  std::vector<int32_t> u, v;  // with room behind them

 private:
  centroid centre_of(const voxel_mask& marked) const {
    centroid found;
    for (int row = 0; row < marked.height; ++row) {
      marked.each_in_row(row, slice, [&](int x) { found.add(x, row); });
    }
    found.finish();
    return found;
  }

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

  std::vector<double> points_;  // their angles, in order
  std::array<double, 3> angles_;
  std::array<int, 3> order_ = {0, 1, 2};  // of the references, by angle
};

// Joins the points of two slices, there and back. `members` has the slices across the axis.
void join_by_angle(const slice_profile& near, const slice_profile& far, double tolerance,
                   const voxel_mask& members, const part_of_slice& part, const slice_lines& lines) {
  const int gap = far.slice - near.slice;
  const double expected = tolerance / pi * static_cast<double>(near.size() * far.size()) / part.parts;
  const double voxels = static_cast<double>(members.width) * members.height * gap;
  constexpr double worth_a_map = 1. / 32;  // lines for each voxel
  if (expected < worth_a_map * voxels || !leaping_lines::suit(members, gap)) {
    for (const auto& [a, b] : {std::pair(&near, &far), std::pair(&far, &near)}) {
      a->each_partners(*b, tolerance, part, [&, a = a, b = b](size_t i, size_t first, int count) {
        for (size_t to = first; to < first + count; ++to) {
          lines.draw(a->slice, a->u[i], a->v[i], b->slice, b->u[to], b->v[to]);
        }
      });
    }
    return;
  }
  leaping_lines leaps(members, near.slice, gap);
  std::vector<int> reached(far.size() + 1);  // how many more lines end at a point than at the one before
  for (const int step : {64, 8, 1}) {        // a few lines meet most voxels
    const part_of_slice some = {part.number, part.parts * step};
    leaps.look_ahead();
    near.each_partners(far, tolerance, some, [&](size_t i, size_t first, int count) {
      leaps.add(near.u[i], near.v[i], leaping_lines::from_near, &far.u[first], &far.v[first], count);
      ++reached[first];
      --reached[first + count];
    });
    far.each_partners(near, tolerance, some, [&](size_t i, size_t first, int count) {
      leaps.add(far.u[i], far.v[i], leaping_lines::from_far, &near.u[first], &near.v[first], count);
      lines.add(far.slice, far.u[i], far.v[i]);
    });
  }
  int ends = 0;
  for (size_t i = 0; i < far.size(); ++i) {
    ends += reached[i];
    if (ends > 0) lines.add(far.slice, far.u[i], far.v[i]);
  }
  leaps.each_found([&](int u, int v, int slice) { lines.add(slice, u, v); });
}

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
              [&](const voxel_block& block, const voxel_mask& borders, const std::vector<int>& slices,
                  const voxel_mask& members) {
                const auto across = [&](uint32_t set) {
                  return voxel_mask(voxel_mask(block.classes, set), classes.axis);
                };
                const std::array<voxel_mask, 4> groups = {across(marks[0]), across(marks[1]),
                                                          across(marks[2]), across(marks[3])};
                std::vector<std::optional<slice_profile>> profiles(slices.size());
                parallel_bands(static_cast<int64_t>(slices.size()), 1, [&](int64_t i, int64_t, int) {
                  if (abort_wanted()) return;  // nothing will be joined
                  profiles[i].emplace(slices[i], borders, groups);
                });
                return [=, profiles = std::move(profiles),
                        open = std::make_shared<voxel_mask>(members, classes.axis)](
                           int64_t pair, const part_of_slice& part, const slice_lines& lines) {
                  join_by_angle(*profiles[pair], *profiles[pair + 1], tolerance, *open, part, lines);
                };
              });
  return call.done("Hull2d computed.");
}
