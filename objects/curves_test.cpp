#include <doctest/doctest.h>

#include <memory>
#include <random>

#include "objects/nurb.h"
#include "objects/spline.h"

namespace {

std::unique_ptr<nurb> make(std::vector<int> counts, int degree) {
  std::vector<int> lengths;
  for (const int count : counts) lengths.push_back(count + degree + 1);
  return std::unique_ptr<nurb>(nurb_alloc(static_cast<int>(counts.size()), lengths.data(), counts.data()));
}

void shake(nurb* object, int seed) {
  std::mt19937 random(seed);
  const auto number = [&](double from, double to) {
    return std::uniform_real_distribution(from, to)(random);
  };
  for (control_point& point : object->cp) {
    point.weight = number(0.5, 2);
    point.weighted = point.weight * vector3{number(0, 99), number(0, 99), number(0, 99)};
  }
}

double apart(const vector3& a, const vector3& b) { return length(a - b); }

}  // namespace

TEST_CASE("knots, ends and handles of new curves") {
  const auto cubic = make({4}, 3);
  CHECK(cubic->knots[0] == std::vector<double>{0, 0, 0, 0, 1, 1, 1, 1});
  CHECK(apart(nurb_get_point(*cubic, {1, 0, 0}), {100, 0, 0}) < 1e-9);
  CHECK(apart(nurb_get_point(*cubic, {0, 0, 0}), {0, 0, 0}) < 1e-9);
  CHECK(nurb_get_point(*cubic, {1.1, 0, 0}) == vector3{0, 0, 0});
  vector3 handle;
  CHECK(nurb_get_handle_point(*cubic, 1, &handle) == 0);
  CHECK(apart(handle, {100.0 / 3, 0, 0}) < 1e-9);
  CHECK(nurb_get_handle_point(*cubic, 4, &handle) == 1);
  const auto square = make({5}, 2);
  CHECK(square->knots[0][3] == doctest::Approx(1 / 3.0));
  nurb_setknotvec_periodic(square.get(), 0);
  CHECK(square->knots[0][0] == doctest::Approx(-2 / 3.0));
  CHECK(square->knots[0][7] == doctest::Approx(5 / 3.0));
  CHECK(make({3}, 3) == nullptr);  // fewer points than the order
}

TEST_CASE("derivatives are the limits of differences, also at knots") {
  for (const std::vector<int>& counts : {std::vector{6}, std::vector{5, 7}, std::vector{4, 5, 4}}) {
    const auto object = make(counts, 3);
    shake(object.get(), 5);
    for (const double t : {0.0, 0.2, 1 / 3.0, 0.5, 0.77}) {
      const parameters at = {t, counts.size() > 1 ? t / 2 : 0, counts.size() > 2 ? t : 0};
      const nurb_frame here = nurb_get_point_derivatives(*object, at);
      for (size_t d = 0; d < counts.size(); ++d) {
        parameters ahead = at;
        constexpr double step = 1e-7;
        ahead[d] += step;
        const vector3 slope = 1 / step * (nurb_get_point(*object, ahead) - here.point);
        CHECK(apart(slope, here.along[d]) < 1e-3 * (1 + length(slope)));
      }
    }
  }
}

TEST_CASE("a new knot leaves the shape as it is") {
  const auto object = make({5, 4}, 2), before = std::unique_ptr<nurb>(nurb_clone(*object));
  shake(object.get(), 6);
  shake(before.get(), 6);
  for (const double value : {0.3, 0.3, 0.9}) REQUIRE(nurb_insert_knot(object.get(), 0, value) == 0);
  REQUIRE(nurb_insert_knot(object.get(), 1, 0.5) == 0);
  CHECK(nurb_insert_knot(object.get(), 0, 0) == -1);
  CHECK(nurb_insert_knot(object.get(), 0, 1.5) == -1);
  CHECK(nurb_insert_knot(object.get(), 2, 0.5) == -1);
  CHECK(object->cpnum[0] == 8);
  for (const double u : {0.0, 0.11, 0.3, 0.42, 0.5, 0.77, 0.9, 0.99}) {
    CHECK(apart(nurb_get_point(*object, {u, 1 - u, 0}), nurb_get_point(*before, {u, 1 - u, 0})) < 1e-9);
  }
}

TEST_CASE("joined points move together until they are parted") {
  const auto object = make({4}, 3);
  object->cpref[2] = 1;
  nurb_move(object.get(), 2, {0, 9, 0});
  CHECK(object->cp[1].place().y == 9);
  nurb_unjoin_all(object.get());
  CHECK(object->cp[2].place().y == 9);
  nurb_move(object.get(), 2, {0, 1, 0});
  CHECK(object->cp[1].place().y == 9);
  nurb_trapez(object.get(), 1);
  CHECK(apart(object->cp[2].place(), {200.0 / 3, 0, 0}) < 1e-9);
}

TEST_CASE("patches") {
  spline patch;
  CHECK(apart(spline_estimate_center(patch), {60, 60, 0}) < 1e-9);
  CHECK(apart(spline_get_cubic_3d_norm(patch, 0.3, 0.7), {0, 0, 1}) < 1e-9);
  const spline before = patch;
  spline_trapez(&patch);
  spline_autoinner(&patch);
  for (int i = 0; i < 16; ++i) CHECK(apart(patch.points[i / 4][i % 4], before.points[i / 4][i % 4]) < 1e-9);
  spline_move(&patch, 0, 0, {0, 0, 9});
  spline_autoinner(&patch);
  CHECK(patch.points[1][1].z == doctest::Approx(2));
  CHECK(patch.points[2][2].z == doctest::Approx(1));
  CHECK(patch.points[1][2].z == doctest::Approx(0));
}
