// A head made of soft shapes, for pictures and benchmarks of renderers: skin, skull, brain, eyes and vessels.
//
// World coordinates are millimetres from the middle: x to the left ear, y to the back, z up.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "core/parallel.h"
#include "core/vectors.h"

namespace phantom {

enum tissue : uint8_t { AIR, BONE, SOFT, VESSEL, BRAIN, EYE, FLUID };

// All shapes are distances in millimetres, negative inside.
inline double ellipsoid(const vector3& p, const vector3& centre, const vector3& radius) {
  const vector3 d = p - centre;
  const vector3 unit = {d.x / radius.x, d.y / radius.y, d.z / radius.z};
  const vector3 slope = {unit.x / radius.x, unit.y / radius.y, unit.z / radius.z};
  const double size = length(unit), steepness = length(slope);
  return steepness > 0 ? size * (size - 1) / steepness : -std::min({radius.x, radius.y, radius.z});
}

// A rod between two points, thicker at one end.
inline double rod(const vector3& p, const vector3& a, const vector3& b, double radius_a, double radius_b) {
  const vector3 along = b - a;
  const double share = std::clamp(dot(p - a, along) / dot(along, along), 0.0, 1.0);
  return length(p - a - share * along) - (radius_a + share * (radius_b - radius_a));
}

// The union with a rounded seam, and what is left when a shape is carved out.
inline double join(double a, double b, double seam) {
  const double share = std::max(seam - std::abs(a - b), 0.0) / seam;
  return std::min(a, b) - share * share * seam / 4;
}
inline double carve(double from, double shape, double seam) { return -join(-from, shape, seam); }

struct head_parts {
  double skin, bone, brain, fluid, eye, vessel;
};

inline head_parts parts_at(vector3 p) {
  const vector3 half = {std::abs(p.x), p.y, p.z};  // both sides alike
  double skin = ellipsoid(p, {0, 14, 32}, {74, 94, 78});
  skin = join(skin, ellipsoid(p, {0, -26, -28}, {57, 66, 66}), 30);
  skin = join(skin, ellipsoid(p, {0, -48, -80}, {36, 38, 24}), 26);      // chin
  skin = join(skin, ellipsoid(half, {33, -62, -26}, {22, 22, 20}), 18);  // cheeks
  skin = join(skin, ellipsoid(half, {24, -76, 20}, {28, 14, 10}), 14);   // brows
  skin = carve(skin, ellipsoid(half, {31, -92, 2}, {16, 14, 10}), 12);   // sockets
  skin = join(skin, ellipsoid(half, {31, -74, 2}, {14, 13, 12}), 3);     // lids
  skin = join(skin, rod(p, {0, -84, 10}, {0, -106, -24}, 6, 8.5), 12);   // nose
  skin = join(skin, ellipsoid(half, {9, -97, -27}, {7, 9, 6}), 6);
  skin = carve(skin, ellipsoid(half, {6, -100, -34}, {3.2, 5, 5}), 2);
  skin = join(skin, ellipsoid(p, {0, -86, -49}, {23, 11, 5.5}), 5);  // lips
  skin = join(skin, ellipsoid(p, {0, -85, -59}, {20, 11, 5.5}), 5);
  skin = carve(skin, ellipsoid(p, {0, -99, -54}, {24, 9, 1.4}), 2);
  double ear = ellipsoid(half, {77, 16, -4}, {7, 17, 29});
  ear = carve(ear, ellipsoid(half, {85, 12, -2}, {7, 11, 21}), 5);
  skin = join(skin, ear, 7);
  skin = join(skin, rod(p, {0, 26, -50}, {0, 40, -170}, 50, 58), 30);

  const double cranium = ellipsoid(p, {0, 14, 32}, {66, 86, 70});
  const double inside = ellipsoid(p, {0, 14, 33}, {59, 79, 63});
  double bone = carve(cranium, inside, 2);
  double face = ellipsoid(p, {0, -38, -26}, {42, 40, 32});
  face = carve(face, ellipsoid(p, {0, -26, -34}, {30, 38, 20}), 8);
  face = join(face, rod(half, {46, -46, -14}, {64, 0, -12}, 5, 4), 10);  // arch of the cheek
  face = join(face, ellipsoid(half, {40, -54, -14}, {12, 12, 9}), 8);
  face = join(face, ellipsoid(half, {22, -66, 17}, {24, 10, 7}), 8);
  face = carve(face, ellipsoid(half, {29, -76, 1}, {17, 30, 14}), 4);
  face = carve(face, ellipsoid(p, {0, -80, -18}, {11, 22, 16}), 4);
  bone = join(bone, carve(face, inside, 2), 6);
  bone = carve(bone, ellipsoid(half, {29, -78, 1}, {16, 26, 13}), 3);
  double jaw = rod(half, {0, -74, -80}, {44, -18, -62}, 9, 7);
  jaw = join(jaw, rod(half, {44, -18, -62}, {54, -2, -18}, 9, 6), 8);
  bone = std::min(bone, jaw);
  const double turn = std::atan2(half.x, -(half.y + 38));
  const double arch = std::hypot(half.x * 1.2, half.y + 38) - 37;
  const double gap = std::abs(std::remainder(turn, 0.2)) * 37 - 3.3;
  const double upper = std::max({std::abs(arch) - 3.5, std::abs(p.z + 47) - 7, gap, p.y + 38});
  const double lower = std::max({std::abs(arch + 1) - 3.5, std::abs(p.z + 63) - 7, gap, p.y + 38});
  bone = std::min({bone, upper, lower});  // teeth
  const double disc = std::remainder(p.z, 22);
  const vector3 in_spine = {p.x, p.y - 34 + 0.06 * (p.z + 50), disc};
  double spine = std::max(ellipsoid(in_spine, {}, {15, 14, 12}), std::abs(disc) - 8.5);
  spine = std::min(spine, rod(in_spine, {0, 12, 0}, {0, 34, -5}, 5, 4));
  bone = std::min(bone, std::max(spine, p.z + 42));

  const double folds = std::sin(0.24 * p.x + 2 * std::sin(0.11 * p.y)) *
                       std::sin(0.22 * p.y + 2 * std::sin(0.13 * p.z)) *
                       std::sin(0.25 * p.z + 2 * std::sin(0.12 * p.x));
  double brain = ellipsoid(p, {0, 14, 34}, {56, 76, 60}) + 3.5 + 5 * folds;
  brain = carve(brain, std::abs(p.x) - 1.2, 3);
  const double fluid =
      std::min(rod(half, {7, -18, 40}, {12, 40, 42}, 6, 8), ellipsoid(p, {0, 8, 25}, {3, 14, 10}));
  const double eye = ellipsoid(half, {30, -72, 2}, {12, 12, 12});
  double vessel = rod(half, {22, 0, -160}, {28, 4, -60}, 3.4, 3);
  vessel = join(vessel, rod(half, {28, 4, -60}, {12, 2, -4}, 3, 2.6), 3);
  vessel = join(vessel, rod(half, {12, 2, -4}, {44, 0, 14}, 2.4, 2), 2);
  vessel = join(vessel, rod(half, {44, 0, 14}, {52, 30, 50}, 2, 1.4), 2);
  vessel = join(vessel, rod(half, {12, 2, -4}, {4, -44, 30}, 2.2, 1.6), 2);
  vessel = join(vessel, rod(half, {4, -44, 30}, {4, -30, 78}, 1.6, 1.3), 2);
  return {skin, bone, brain, fluid, eye, vessel};
}

struct sample {
  double hounsfield;
  tissue kind;
};

// Edges are as soft as a scanner makes them.
inline sample at(const vector3& p) {
  if (ellipsoid(p, {0, 20, -50}, {110, 160, 200}) > 0) return {-1000, AIR};
  constexpr double softness = 3;
  const head_parts d = parts_at(p);
  sample result = {-1000, AIR};
  const auto put = [&result](double distance, double value, tissue kind) {
    const double linear = std::clamp(0.5 - distance / softness, 0.0, 1.0);
    const double share = linear * linear * (3 - 2 * linear);
    result.hounsfield += share * (value - result.hounsfield);
    if (share > 0.5) result.kind = kind;
  };
  put(d.skin, 40, SOFT);
  put(d.skin + 3.5, -60, SOFT);  // fat
  put(d.skin + 6, 55, SOFT);
  put(d.brain, 38, BRAIN);
  put(d.fluid, 8, FLUID);
  put(d.eye, 15, EYE);
  put(d.vessel, 320, VESSEL);
  put(std::max(d.bone, d.skin + 3), 900, BONE);
  return result;
}

// Calls body(x, y, z, sample) for every voxel of a box of that size around the head.
template <class Body>
void for_each_voxel(int width, int height, int depth, Body&& body) {
  constexpr double edge = 250;
  parallel_slabs(depth, [&](int64_t first, int64_t last, int) {
    for (int z = static_cast<int>(first); z < last; ++z) {
      for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
          const vector3 p = {((x + 0.5) / width - 0.5) * edge, ((y + 0.5) / height - 0.5) * edge,
                             ((z + 0.5) / depth - 0.5) * edge};
          body(x, y, z, at(p));
        }
      }
    }
  });
}

}  // namespace phantom
