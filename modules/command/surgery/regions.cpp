// Finds the centres of regions, their axes and the voxels next to a point.
#include <algorithm>
#include <array>
#include <cctype>
#include <cmath>
#include <functional>
#include <utility>

#include "commands/seed_class.h"
#include "core/matrix.h"
#include "core/tokenise.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/vars.h"
#include "modules/command/surgery/surgery.h"
#include "processing/mask_fill.h"
#include "processing/voxel_areas.h"
#include "processing/voxel_fill.h"
#include "volume/placement.h"

namespace {

// The area of some classes around a voxel, which gets others.
class seeded_region {
 public:
  // Reads the classes and marks the area.
  seeded_region(voxel_call* call, const voxel_position& seed)
      : seed_(seed), change_(read_classes(call, seed)), blocks_(call->blocks()) {
    if (blocks_.empty()) return;
    const voxels<uint8_t>& classes = blocks_.front().classes;
    area_.emplace(classes.width, classes.height, classes.depth);
    area_->clear();
    if (!change_.from().has(classes(seed.x, seed.y, seed.z))) return;
    {
      const voxel_mask members(classes, change_.from());
      voxel_areas areas(members);
      areas.choose_at(seed.x, seed.y, seed.z);
      areas.mark_chosen(&*area_);
    }
    change_.apply(classes, *area_);
  }

  bool empty() const { return !area_ || !area_->has(seed_.x, seed_.y, seed_.z); }
  const voxel_mask& area() const { return *area_; }

  // The first voxel that a fill from the seed would come to among those for which wanted() holds.
  template <class Wanted>
  voxel_position first_reached(const Wanted& wanted) const {
    // In which layer it lies is found 64 voxels at a time.
    mask_fill layers(*area_);
    layers.start(seed_);
    int steps = 0;
    std::vector<voxel_position> found;
    const auto look = [&] {
      layers.each_of_layer([&](const voxel_position& at) {
        if (wanted(at)) found.push_back(at);
      });
      return !found.empty();
    };
    while (!look() && !abort_wanted() && layers.spread() > 0) ++steps;
    return found.size() == 1 ? found.front() : found.empty() ? seed_ : first_of_layer(found, steps);
  }

 private:
  static class_change read_classes(voxel_call* call, const voxel_position& seed) {
    const uint32_t to = call->class_set("targetset", SET_OUTPUT);
    const uint32_t from = call->class_set("sourceset", empty_set);
    need_source(call, seed, from);
    return call->map_classes(from, to, "No valid in/output classes.", call->disjoint);
  }
  // The one among some voxels of a layer that the fill comes to first. Only what lies near enough to them to
  // be on the way matters.
  voxel_position first_of_layer(const std::vector<voxel_position>& some, int steps) const {
    voxel_position low = some.front(), high = low;
    for (const voxel_position& at : some) {
      low = {std::min(low.x, at.x), std::min(low.y, at.y), std::min(low.z, at.z)};
      high = {std::max(high.x, at.x), std::max(high.y, at.y), std::max(high.z, at.z)};
    }
    voxel_mask reached(area_->width, area_->height, area_->depth);
    reached.clear();
    reached.add(seed_);
    voxel_fill fill(area_->width, area_->height, area_->depth);
    fill.start(seed_);
    std::optional<voxel_position> first;
    while (steps-- > 0 && fill.spread([&](size_t, size_t to) {
      const size_t row = to / area_->width;
      const voxel_position at = {static_cast<int>(to % area_->width), static_cast<int>(row % area_->height),
                                 static_cast<int>(row / area_->height)};
      const int left =
          std::max({low.x - at.x, at.x - high.x, low.y - at.y, at.y - high.y, low.z - at.z, at.z - high.z});
      if (left > steps || !area_->has(at.x, at.y, at.z) || reached.has(at.x, at.y, at.z)) return false;
      reached.add(at);
      if (steps == 0 && !first && std::ranges::find(some, at) != some.end()) first = at;
      return true;
    })) {
    }
    return first.value_or(some.front());
  }

  const voxel_position seed_;
  const class_change change_;
  const std::vector<voxel_block> blocks_;
  std::optional<voxel_mask> area_;
};

// Sums over voxels that are exact, and so the same in whatever order: of the weights, of the weighted
// coordinates and of their products.
struct weighted_sums {
  using sum = __int128;
  sum weight = 0, first[3] = {}, second[3][3] = {};

  void operator+=(const weighted_sums& other) {
    weight += other.weight;
    for (int i = 0; i < 3; ++i) {
      first[i] += other.first[i];
      for (int k = 0; k < 3; ++k) second[i][k] += other.second[i][k];
    }
  }
  // What a row adds, of which the sums along x are known.
  void add_row(int y, int z, int64_t all, sum x, sum xx) {
    weight += all;
    first[0] += x;
    first[1] += sum{all} * y;
    first[2] += sum{all} * z;
    second[0][0] += xx;
    second[0][1] += x * y;
    second[0][2] += x * z;
    second[1][1] += sum{all} * y * y;
    second[1][2] += sum{all} * y * z;
    second[2][2] += sum{all} * z * z;
  }

  vector3 centre() const {
    const auto all = static_cast<double>(weight);
    return {static_cast<double>(first[0]) / all, static_cast<double>(first[1]) / all,
            static_cast<double>(first[2]) / all};
  }
  // How the coordinates vary together.
  std::array<double, 9> covariance() const {
    const double all = static_cast<double>(weight) * static_cast<double>(weight);
    std::array<double, 9> result;
    for (int i = 0; i < 3; ++i) {
      for (int k = 0; k < 3; ++k) {
        const sum product = second[std::min(i, k)][std::max(i, k)];
        result[3 * i + k] = static_cast<double>(weight * product - first[i] * first[k]) / all;
      }
    }
    return result;
  }
};

// The moments of inertia of a body whose coordinates vary like that, after they were mapped.
std::array<double, 9> inertia(const std::array<double, 9>& covariance, const affine_map& map) {
  std::array<double, 9> turned = {};
  for (int i = 0; i < 9; ++i) {
    for (int k = 0; k < 9; ++k) {
      turned[i] += map.matrix[i / 3 * 3 + k / 3] * covariance[k] * map.matrix[i % 3 * 3 + k % 3];
    }
  }
  const double trace = turned[0] + turned[4] + turned[8];
  for (int i = 0; i < 9; ++i) turned[i] = (i % 4 == 0 ? trace : 0) - turned[i];
  return turned;
}

// Which of the two directions of an axis the solver found is an accident. Here the longest part is positive.
void direct_axis(double* vector) {
  const double longest = *std::max_element(
      vector, vector + 3, [](double a, double b) { return std::abs(a) < std::abs(b) - 1e-6; });
  if (longest < 0) std::transform(vector, vector + 3, vector, std::negate());
}

// For two decimals: no "-0.00".
double shown(double part) { return std::abs(part) < 0.005 ? 0 : part; }

struct ellipsoid_sums {
  int64_t voxels = 0, grey = 0, way[3] = {}, grey_way[3] = {};  // ways in half voxels

  void operator+=(const ellipsoid_sums& other) {
    voxels += other.voxels;
    grey += other.grey;
    for (int i = 0; i < 3; ++i) {
      way[i] += other.way[i];
      grey_way[i] += other.grey_way[i];
    }
  }
};

// An axis whose radius is 0 does not matter for the distance.
double relative_way(int index, double centre, double radius) {
  return radius > 0 ? (index + 0.5 - centre) / radius : 0;
}

ellipsoid_sums sum_ellipsoid(const voxels<uint16_t>& grey, const vector3& centre, const vector3& radius,
                             int mask) {
  struct range {
    int first, last;
  };
  const auto reached = [](double at, double reach, int size) -> range {
    const double first = std::max(0.0, std::trunc(at - reach)), last = std::trunc(at + reach);
    if (!(first < size) || !(last >= 0)) return {0, -1};
    return {static_cast<int>(first), static_cast<int>(std::min<double>(last, size - 1))};
  };
  const range x = reached(centre.x, radius.x, grey.width), y = reached(centre.y, radius.y, grey.height),
              z = reached(centre.z, radius.z, grey.depth);
  std::vector<ellipsoid_sums> sums(max_workers);
  parallel_slabs(std::max(z.last - z.first + 1, 0), [&](int64_t first, int64_t last, int worker) {
    ellipsoid_sums mine;
    for (int k = z.first + static_cast<int>(first); k < z.first + last && !abort_wanted(); ++k) {
      const double in_z = relative_way(k, centre.z, radius.z);
      for (int j = y.first; j <= y.last; ++j) {
        const double in_y = relative_way(j, centre.y, radius.y);
        const std::span<uint16_t> row = grey.row(j, k);
        for (int i = x.first; i <= x.last; ++i) {
          const double in_x = relative_way(i, centre.x, radius.x);
          if (!(std::sqrt(in_x * in_x + in_y * in_y + in_z * in_z) <= 1)) continue;
          const int value = row[i] & mask;
          const int way[] = {2 * i + 1, 2 * j + 1, 2 * k + 1};
          ++mine.voxels;
          mine.grey += value;
          for (int axis = 0; axis < 3; ++axis) {
            mine.way[axis] += way[axis];
            mine.grey_way[axis] += int64_t{value} * way[axis];
          }
        }
      }
    }
    sums[worker] = mine;
  });
  for (size_t i = 1; i < sums.size(); ++i) sums[0] += sums[i];
  return sums[0];
}

struct row_moments : marked_row {
  using marked_row::marked_row;
  weighted_sums sums;

  void add(const voxel_row& at, const class_selection& selected, bool weighted) {
    selected.mark(at.classes, at.width(), marks.data());
    int64_t all = 0;
    weighted_sums::sum first = 0, second = 0;
    for (size_t i = 0; i < marks.size(); ++i) {
      for (uint64_t left = marks[i]; left; left &= left - 1) {
        const int64_t x = static_cast<int64_t>(i) * 64 + std::countr_zero(left);
        const int64_t weight = weighted ? at.grey[x] : 1;
        all += weight;
        first += weighted_sums::sum{weight} * x;
        second += weighted_sums::sum{weight} * x * x;
      }
    }
    if (all) sums.add_row(at.y, at.z, all, first, second);
  }
  void operator+=(const row_moments& other) { sums += other.sums; }
};

}  // namespace

int mod_command_surgery_find_cog(cmdentry* row, cmd_context* context, char* args) {
  rc_set_vector(context, -1, -1, -1);
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(x y z targetset [sourceset])");
  call.writes("Class");
  const voxel_position seed = call.position();
  const seeded_region region(&call, seed);
  if (call.answered()) return 0;
  vector3 centre = {-1, -1, -1};
  if (!region.empty()) {
    weighted_sums sums;
    region.area().each([&](const voxel_position& at) { sums.add_row(at.y, at.z, 1, at.x, 0); });
    centre = sums.centre();
    rc_set_vector(context, centre.x, centre.y, centre.z);
  }
  char text[400];
  snprintf(text, sizeof text, "COG is at %.2f %.2f %.2f", centre.x, centre.y, centre.z);
  return call.ok(text);
}

int mod_command_surgery_find_closest(cmdentry* row, cmd_context* context, char* args) {
  const auto set_result = [context](const voxel_position& at) {
    rc_set_struct(context, 3, VAR_INT, "x", at.x, VAR_INT, "y", at.y, VAR_INT, "z", at.z);
  };
  voxel_position closest = {-1, -1, -1};
  set_result(closest);
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(x y z dx dy dz targetset [sourceset])");
  call.writes("Class");
  voxel_position seed = {};
  call.read("Cant't get intvector.", parse_getintvector, &seed.x, &seed.y, &seed.z);
  call.number_from(1);
  const vector3 centre = call.vector("Cant't get center vector.");
  const std::vector<voxel_block> blocks = call.blocks();
  if (!blocks.empty() && !contains(blocks.front().classes, seed)) call.invalid("Coords out of range.");
  const seeded_region region(&call, seed);
  if (call.answered()) return 0;
  if (!region.empty()) {
    const auto distance = [&](const voxel_position& at) {
      return length(vector3{at.x + 0.0, at.y + 0.0, at.z + 0.0} - centre);
    };
    double least = distance(seed);
    int equals = 0;
    closest = seed;
    region.area().each([&](const voxel_position& at) {
      const double here = distance(at);
      if (here == least) ++equals;
      if (!(here < least)) return;
      equals = 1;
      least = here;
      closest = at;
    });
    if (equals > 1) {
      closest = region.first_reached([&](const voxel_position& at) { return distance(at) == least; });
    }
    if (operation_aborted()) return call.stopped();
    set_result(closest);
  }
  char text[100];
  snprintf(text, sizeof text, "Closest voxel is at %d %d %d", closest.x, closest.y, closest.z);
  return call.ok(text);
}

int mod_command_surgery_findg_cog(cmdentry* row, cmd_context* context, char* args) {
  rc_set_vector(context, -1, -1, -1);
  voxel_call call(row, context, args, voxel_call::no_result);
  call.reads("Norm");
  call.synopsis("([-c] startvec radiusvec [min] [max] [repeats])");
  int mask = 0xffff;
  while (call.option("c", call.end_options)) mask = 0xfff;
  if (const char* const next = call.rest(); next && *next == '-' && std::isalpha(next[1]))
    return call.usage();
  double lowest = 0, highest = 65535;
  uint32_t repeats = 1;
  vector3 centre = call.vector("Cant't get start vector.");
  call.number_from(1);
  const vector3 radii = call.vector("Cant't get radius vector.");
  call.optional_read(parse_getdouble, &lowest);
  call.optional_read(parse_getdouble, &highest);
  call.optional_read(parse_getuint, &repeats);
  const std::vector<voxel_block> blocks = call.blocks();
  if (blocks.empty()) return 0;

  if (highest == lowest) repeats = 0;
  for (uint32_t i = 0; i < repeats && !operation_aborted(); ++i) {
    const ellipsoid_sums sums = sum_ellipsoid(blocks.front().grey, centre, radii, mask);
    const auto weighted = [&](int64_t grey, int64_t all) {
      return (static_cast<double>(grey) - lowest * static_cast<double>(all)) / (highest - lowest);
    };
    const double weight = weighted(sums.grey, sums.voxels);
    if (!(weight > 0) || !std::isfinite(weight)) break;  // it stays where it is
    const auto mean = [&](int axis) { return weighted(sums.grey_way[axis], sums.way[axis]) / weight / 2; };
    const vector3 next = {mean(0), mean(1), mean(2)};
    if (next == centre) break;
    centre = next;
  }
  if (operation_aborted()) return call.stopped();
  rc_set_vector(context, centre.x, centre.y, centre.z);
  char text[1200];
  snprintf(text, sizeof text, "GCOG is at %.2f %.2f %.2f", centre.x, centre.y, centre.z);
  return call.ok(text);
}

int mod_command_surgery_find_moments(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.reads("Class");
  call.synopsis("([-g] [-c] inputset)");
  bool weighted = false, in_world = false;
  while (const char option = call.option("gc")) (option == 'g' ? weighted : in_world) = true;
  if (weighted) call.reads("Norm");
  const class_selection selected = call.class_set("set not given");
  if (call.answered()) return 0;

  const auto add_slice = [&selected, weighted](const slice_rows& slice, row_moments& mine) {
    for (const voxel_row& at : slice) mine.add(at, selected, weighted);
  };
  const weighted_sums sums = call.each_slice("Find Moments", row_moments(call.volume()), add_slice).sums;
  if (operation_aborted()) return call.stopped();
  if (sums.weight == 0) return call.fail("Error. Maybe empty set?");

  const affine_map map = in_world ? voxel_to_world(*call.volume()) : moved_by({0, 0, 0});
  const vector3 centre = map(sums.centre());
  double values[3], vectors[3][3];
  if (matrix_get_eigenvalues(3, inertia(sums.covariance(), map).data(), values, vectors[0]) != 0) {
    return call.fail("Error. Maybe empty set?");
  }
  for (int i = 0; i < 3; ++i) direct_axis(vectors[i]);
  const auto weight = static_cast<double>(sums.weight);
  tcp_printf(context->reply, "300- Total weight: %f Center of Gravity: %.2f %.2f %.2f\n", weight, centre.x,
             centre.y, centre.z);
  for (int i = 0; i < 3; ++i) {
    tcp_printf(context->reply, "300- Eigenvalue %d: %.3f Vector: %.2f %.2f %.2f\n", i + 1, values[i],
               shown(vectors[i][0]), shown(vectors[i][1]), shown(vectors[i][2]));
  }
  if (var_scope* const result = rc_setup_struct(context)) {
    const double cog[] = {centre.x, centre.y, centre.z};
    var_add_double(result, "weight", weight);
    var_var_add_vector_toscope_byvalue(result, "cog", cog);
    var_scope* const axes = var_add_array(result, "eigen")->as_scope();
    for (int i = 0; i < 3; ++i) {
      var_scope* const axis = var_add_struct(axes, std::to_string(i).c_str())->as_scope();
      var_add_double(axis, "value", values[i]);
      var_var_add_vector_toscope_byvalue(axis, "vector", vectors[i]);
    }
  }
  return call.ok();
}
