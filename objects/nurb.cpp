#include "objects/nurb.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <memory>
#include <new>
#include <span>

#include "core/big_memory.h"
#include "core/global_state.h"
#include "core/parallel.h"
#include "objects/spline.h"
#include "volume/linked_list.h"

nurb* nurbroot;

namespace {

// The basis functions that are not 0 at a parameter, with their derivatives.
struct basis {
  int first = 0;  // the control point of the first one
  std::vector<double> values, slopes;
};

// A term of the recursion; the knots may lie at one place, where it is 0.
double share(double part, double whole) { return whole != 0 ? part / whole : 0; }

basis basis_at(const nurb& object, int dimension, double t) {
  const std::vector<double>& knots = object.knots[dimension];
  const int order = object.order(dimension), count = object.cpnum[dimension];
  basis result;
  // The last span with a length holds its end, too.
  int span = static_cast<int>(std::ranges::upper_bound(knots, t) - knots.begin()) - 1;
  if (t == knots.back()) span = static_cast<int>(std::ranges::lower_bound(knots, t) - knots.begin()) - 1;
  if (span < 0 || span + 1 >= std::ssize(knots)) return result;

  std::vector<double> level = {1}, below;
  for (int degree = 1; degree < order; ++degree) {
    below = level;
    level.assign(degree + 1, 0);
    // Function i of the level begins at knot span - degree + i.
    for (int i = 0; i <= degree; ++i) {
      const int from = span - degree + i;
      const auto knot = [&](int at) {
        return knots[std::clamp<int>(at, 0, static_cast<int>(knots.size()) - 1)];
      };
      if (i > 0) level[i] += share(t - knot(from), knot(from + degree) - knot(from)) * below[i - 1];
      if (i < degree) {
        level[i] += share(knot(from + degree + 1) - t, knot(from + degree + 1) - knot(from + 1)) * below[i];
      }
    }
  }
  const int degree = order - 1;
  result.first = span - degree;
  result.values = level;
  result.slopes.assign(order, 0);
  for (int i = 0; degree > 0 && i <= degree; ++i) {
    const int from = result.first + i;
    const auto knot = [&](int at) {
      return knots[std::clamp<int>(at, 0, static_cast<int>(knots.size()) - 1)];
    };
    if (i > 0) result.slopes[i] += share(degree * below[i - 1], knot(from + degree) - knot(from));
    if (i < degree) result.slopes[i] -= share(degree * below[i], knot(from + degree + 1) - knot(from + 1));
  }
  // Functions without a control point, outside the knots that count.
  for (int i = 0; i < order; ++i) {
    if (result.first + i < 0 || result.first + i >= count) result.values[i] = result.slopes[i] = 0;
  }
  return result;
}

control_point operator+(const control_point& a, const control_point& b) {
  return {a.weighted + b.weighted, a.weight + b.weight};
}
control_point operator*(double factor, const control_point& p) {
  return {factor * p.weighted, factor * p.weight};
}

// An object at fixed second and third parameters: a curve along the first one, with its own control points.
struct curve {
  int first;
  std::vector<control_point> points;
  std::vector<control_point> slopes[2];  // their derivatives by the fixed parameters

  // `count` control points from the first one on. Slopes cost as much again each.
  curve(const nurb& object, int from, int count, const basis& v, const basis& w, bool with_slopes)
      : first(from) {
    const auto mix = [&](const std::vector<double>& by_v, const std::vector<double>& by_w) {
      std::vector<control_point> mixed(count, control_point{{0, 0, 0}, 0});
      for (size_t k = 0; k < by_w.size(); ++k) {
        for (size_t j = 0; j < by_v.size(); ++j) {
          const double part = by_v[j] * by_w[k];
          if (part == 0) continue;
          const int row = object.index(from, v.first + static_cast<int>(j), w.first + static_cast<int>(k));
          for (int i = 0; i < count; ++i) mixed[i] = mixed[i] + part * object.cp[object.cpref[row + i]];
        }
      }
      return mixed;
    };
    points = mix(v.values, w.values);
    if (!with_slopes) return;
    slopes[0] = mix(v.slopes, w.values);
    slopes[1] = mix(v.values, w.slopes);
  }

  control_point sum(const std::vector<control_point>& of, int begin, const std::vector<double>& parts) const {
    control_point result = {{0, 0, 0}, 0};
    for (size_t i = 0; i < parts.size(); ++i) {
      if (parts[i] != 0) result = result + parts[i] * of[begin + static_cast<int>(i) - first];
    }
    return result;
  }
};

struct point_at {
  using value = control_point;
  static constexpr bool with_slopes = false;
  static control_point evaluate(const curve& line, const basis& u) {
    return line.sum(line.points, u.first, u.values);
  }
};

struct place_at : point_at {
  using value = vector3;
  static vector3 evaluate(const curve& line, const basis& u) { return point_at::evaluate(line, u).place(); }
};

struct frame_at {
  using value = nurb_frame;
  static constexpr bool with_slopes = true;
  static nurb_frame evaluate(const curve& line, const basis& u) {
    const control_point point = line.sum(line.points, u.first, u.values);
    const control_point slopes[] = {line.sum(line.points, u.first, u.slopes),
                                    line.sum(line.slopes[0], u.first, u.values),
                                    line.sum(line.slopes[1], u.first, u.values)};
    nurb_frame result = {point.place(), {}};
    for (int d = 0; d < 3; ++d) {
      // The rule for quotients.
      result.along[d] = point.weight != 0
                            ? 1 / point.weight * (slopes[d].weighted - slopes[d].weight * result.point)
                            : slopes[d].weighted;
    }
    return result;
  }
};

// The one at v and w, as far as some bases along it reach.
curve curve_for(const nurb& object, std::span<const basis> along, const basis& v, const basis& w,
                bool with_slopes) {
  int first = object.cpnum[0], end = 0;
  for (const basis& u : along) {
    first = std::min(first, std::max(u.first, 0));
    end = std::max(end, std::min(u.first + static_cast<int>(u.values.size()), object.cpnum[0]));
  }
  return {object, first, std::max(end - first, 0), v, w, with_slopes};
}

template <class What>
typename What::value evaluate_at(const nurb& object, const parameters& at) {
  const basis u = basis_at(object, 0, at[0]);
  return What::evaluate(
      curve_for(object, {&u, 1}, basis_at(object, 1, at[1]), basis_at(object, 2, at[2]), What::with_slopes),
      u);
}

// On a grid each basis is needed once for its dimension, and each curve once for its row.
template <class What>
std::vector<typename What::value> evaluate_grid(const nurb& object, const parameter_grid& at) {
  std::vector<basis> along[3];
  for (int d = 0; d < 3; ++d) {
    for (const double t : at[d]) along[d].push_back(basis_at(object, d, t));
  }
  const size_t length = at[0].size(), rows = at[1].size(), count = length * rows * at[2].size();
  if (!big_fits(count * sizeof(typename What::value))) throw std::bad_alloc();
  std::vector<typename What::value> values(count);
  if (count == 0) return values;
  const auto band = static_cast<int64_t>(256 / length + 1);
  parallel_bands(static_cast<int64_t>(count / length), band, [&](int64_t first, int64_t last, int) {
    for (size_t n = first; n < static_cast<size_t>(last); ++n) {
      const curve line =
          curve_for(object, along[0], along[1][n % rows], along[2][n / rows], What::with_slopes);
      for (size_t i = 0; i < length; ++i) values[n * length + i] = What::evaluate(line, along[0][i]);
    }
  });
  return values;
}

// Evenly spaced, so that knot order - 1 is 0 and the last that counts is 1.
double even_knot(const nurb& object, int dimension, int i) {
  return static_cast<double>(i + 1 - object.order(dimension)) /
         (object.cpnum[dimension] - object.order(dimension) + 1);
}

void make_even_knots(nurb* object, int dimension) {
  std::vector<double>& knots = object->knots[dimension];
  for (int i = 0; i < std::ssize(knots); ++i) knots[i] = even_knot(*object, dimension, i);
}

template <class Matches>
nurb* find_nurb(Matches&& matches) {
  return list_find(nurbroot, matches);
}

}  // namespace

nurb* nurb_alloc(int dims, const int* knotlen, const int* cpnum) {
  if (dims < 1 || dims > 3) return nullptr;
  constexpr int64_t most_points = 1 << 24;
  auto made = std::make_unique<nurb>();
  made->dims = dims;
  int64_t count = 1;
  for (int d = 0; d < 3; ++d) {
    const int points = d < dims ? cpnum[d] : 1, length = d < dims ? knotlen[d] : 2;
    if (points < 1 || length <= points || length > 2 * points) return nullptr;
    count *= points;
    if (count > most_points) return nullptr;
    made->cpnum[d] = points;
    made->knots[d].resize(length);
    if (d < dims) made->grid[d] = 5 * points - 5;
    nurb_setknotvec_normal(made.get(), d);
  }
  const auto place = [&](int d, int i) { return i == 0 ? 0.0 : 100.0 * i / (made->cpnum[d] - 1); };
  for (int k = 0; k < made->cpnum[2]; ++k) {
    for (int j = 0; j < made->cpnum[1]; ++j) {
      for (int i = 0; i < made->cpnum[0]; ++i) {
        made->cpref.push_back(static_cast<int>(made->cp.size()));
        made->cp.push_back({{place(0, i), place(1, j), place(2, k)}, 1});
      }
    }
  }
  return made.release();
}

nurb* nurb_clone(const nurb& source) {
  auto* const copy = new nurb(source);
  copy->next = nullptr;
  *copy->id = '\0';
  for (size_t i = 0; i < copy->cpref.size(); ++i) copy->cpref[i] = static_cast<int>(i);
  return copy;
}

nurb nurb_of(const spline& patch) {
  constexpr int lengths[] = {8, 8}, counts[] = {4, 4};
  const std::unique_ptr<nurb> made(nurb_alloc(2, lengths, counts));
  for (int i = 0; i < 16; ++i) made->cp[i] = {patch.points[i % 4][i / 4], 1};
  made->grid[0] = made->grid[1] = patch.grid;
  return *made;
}

int nurb_check_exists(const nurb* object) {
  return find_nurb([=](const nurb& each) { return &each == object; }) != nullptr;
}
nurb* nurb_get_bynumber(int n) { return list_at(nurbroot, n); }
nurb* nurb_get_byid(const char* id) {
  return find_nurb([=](const nurb& each) { return strcmp(each.id, id) == 0; });
}
nurb* nurb_get_bylabel(const char* label) {
  return find_nurb([=](const nurb& each) { return strcmp(each.label, label) == 0; });
}

int nurb_add(nurb* object) {
  if (nurb_get_byid(object->id) || nurb_check_exists(object)) return 1;
  list_push(&nurbroot, object);
  ++global_state.scene_changes;
  return 0;
}

int nurb_del(nurb* object) {
  if (!list_unlink(&nurbroot, object)) return 1;
  ++global_state.scene_changes;
  return 0;
}

void nurb_setknotvec_normal(nurb* object, int dimension) {
  std::vector<double>& knots = object->knots[dimension];
  make_even_knots(object, dimension);
  for (double& knot : knots) knot = std::clamp(knot, 0.0, 1.0);
}

void nurb_setknotvec_periodic(nurb* object, int dimension) { make_even_knots(object, dimension); }

control_point nurb_get_point_w(const nurb& object, const parameters& at) {
  return evaluate_at<point_at>(object, at);
}

vector3 nurb_get_point(const nurb& object, const parameters& at) {
  return nurb_get_point_w(object, at).place();
}

nurb_frame nurb_get_point_derivatives(const nurb& object, const parameters& at) {
  return evaluate_at<frame_at>(object, at);
}

std::vector<vector3> nurb_get_points(const nurb& object, const parameter_grid& at) {
  return evaluate_grid<place_at>(object, at);
}

std::vector<nurb_frame> nurb_get_frames(const nurb& object, const parameter_grid& at) {
  return evaluate_grid<frame_at>(object, at);
}

int nurb_get_handle_point(const nurb& object, int index, vector3* result) {
  if (index < 0 || index >= std::ssize(object.cp)) return 1;
  const int place[] = {index % object.cpnum[0], index / object.cpnum[0] % object.cpnum[1],
                       index / object.cpnum[0] / object.cpnum[1]};
  parameters at = {};
  for (int d = 0; d < 3; ++d) {
    const int degree = object.order(d) - 1;
    for (int i = 1; i <= degree; ++i) at[d] += object.knots[d][place[d] + i] / degree;
    constexpr double close = 0.000001;
    if (at[d] > 1 + close || at[d] < -close) at[d] -= std::floor(at[d]);
  }
  *result = nurb_get_point(object, at);
  return 0;
}

vector3 nurb_estimate_center(const nurb& object) {
  if (object.dims > 1) return nurb_get_point(object, {0.5, 0.5, 0.5});
  constexpr int count = 12;
  vector3 sum = {};
  for (int i = 0; i < count; ++i) sum = sum + nurb_get_point(object, {(2 * i + 1) / (2.0 * count), 0, 0});
  return 1.0 / count * sum;
}

std::vector<double> nurb_samples(const nurb& object, int dimension) {
  std::vector<double> samples;
  const int count = object.grid[dimension];
  samples.reserve(std::max(count, 0));
  for (int i = 0; i < count; ++i) samples.push_back(i / (count - 0.9999999));
  return samples;
}

bool nurb_can_be_drawn(const nurb& object) {
  constexpr int64_t most = 1 << 20;  // about a second
  return int64_t{object.grid[0]} * object.grid[1] * object.grid[2] <= most && std::ssize(object.cp) <= most;
}
