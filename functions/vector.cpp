// $root.func.vector: arithmetic on positions, directions and normals.

#include <cmath>
#include <cstdio>

#include "functions/adapter.h"
#include "volume/placement.h"

using vector = func_vector;

static vector zero() { return {}; }

static vector add(vector a, vector b, std::optional<double> factor) { return a + factor.value_or(1) * b; }

static vector subtract(vector a, vector b, std::optional<double> factor) {
  return add(a, b, -factor.value_or(1));
}

static vector multiply(vector a, vector b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }
static vector scale(vector v, double factor) { return factor * v; }

// Not-a-number counts as equal to anything.
static bool same(double a, double b) { return !(a < b) && !(a > b); }
static int32_t equal(vector a, vector b) { return same(a.x, b.x) && same(a.y, b.y) && same(a.z, b.z); }

static double distance(vector a, vector b) { return length(subtract(a, b, 1)); }

static vector normalize(vector v) {
  const double size = length(v);
  return size != 0 ? 1 / size * v : vector{1, v.y, v.z};
}

static const char* dominant_axis(vector v, std::optional<std::string_view> mode) {
  const double components[3] = {v.x, v.y, v.z};
  return vec_getmaxaxis_str(components, mode && !mode->empty() ? mode->front() : 0);
}

static double largest_component(vector v) {
  return std::max({std::fabs(v.x), std::fabs(v.y), std::fabs(v.z)});
}

static std::string text_of(vector v, std::optional<int32_t> precision) {
  const int decimals = std::clamp(precision.value_or(2), 0, 20);
  char text[256];
  snprintf(text, sizeof text, "%.*f %.*f %.*f", decimals, v.x, decimals, v.y, decimals, v.z);
  return text;
}

static const function_row rows[] = {
    {"zero", script_function<zero>},
    {"add", script_function<add, "vec1", "vec2", "factor">},
    {"subtract", script_function<subtract, "vec1", "vec2", "factor">},
    {"compmult", script_function<multiply, "vec1", "vec2">},
    {"scale", script_function<scale, "vec", "factor">},
    {"equal", script_function<equal, "vec1", "vec2">},
    {"normalize", script_function<normalize, "vec">},
    {"size", script_function<length, "vec">},
    {"distance", script_function<distance, "vec1", "vec2">},
    {"scalarproduct", script_function<dot, "vec1", "vec2">},
    {"vectorproduct", script_function<cross, "vec1", "vec2">},
    {"getmaxaxis", script_function<dominant_axis, "vec1", "mode">},
    {"getmaxcomp", script_function<largest_component, "vec1">},
    {"tostring", script_function<text_of, "vector", "precision-argument must be convertible to an integer.">},
};

varentry* functions_vector_init(var_scope* func) {
  return add_functions(var_add_struct(func, "vector")->as_scope(), rows);
}
