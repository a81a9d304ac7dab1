// The volume that people see first: a head made of formulas, with skin, skull, brain and arteries.
//
// Each part is a distance function in millimetres: x to the left ear, y to the back, z up, the origin between
// the ears. Voxels at the surface of a part hold the direction of the surface, all others a grey value like
// that of a magnetic resonance image, and how far the next surface is.
#include <zlib.h>

#include <cstdint>
#include <functional>
#include <sstream>
#include <stdexcept>
#include <thread>
#include <vector>

#include "artwork/artwork.h"

namespace {

struct point {
  double x, y, z;
};
point operator+(const point& a, const point& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
point operator-(const point& a, const point& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
point operator*(double s, const point& a) { return {s * a.x, s * a.y, s * a.z}; }
double dot(const point& a, const point& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
double length(const point& a) { return std::sqrt(dot(a, a)); }

// ---- Shapes: negative inside ----

double ball(const point& p, const point& centre, double radius) { return length(p - centre) - radius; }

double ellipsoid(const point& p, const point& centre, const point& radii) {
  const point q = p - centre;
  const point a = {q.x / radii.x, q.y / radii.y, q.z / radii.z};
  const point b = {a.x / radii.x, a.y / radii.y, a.z / radii.z};
  const double k = length(a);
  return k < 1e-6 ? -std::min({radii.x, radii.y, radii.z}) : k * (k - 1) / length(b);
}

// A rod whose radius goes from r to s.
double rod(const point& p, const point& a, const point& b, double r, double s) {
  const point along = b - a;
  const double share = std::clamp(dot(p - a, along) / dot(along, along), 0.0, 1.0);
  return length(p - a - share * along) - mix(r, s, share);
}

// What belongs to either, with a seam that is rounded over that distance; and what is left without the cut.
double join(double a, double b, double seam) {
  const double h = std::max(seam - std::abs(a - b), 0.0) / seam;
  return std::min(a, b) - h * h * seam / 4;
}
double without(double a, double cut, double seam) { return -join(-a, cut, seam); }

// One half for both sides, round where they meet.
point mirrored(const point& p) { return {std::hypot(p.x, 4), p.y, p.z}; }

// ---- The parts ----

double ear(const point& p) {
  const point q = {p.x - 0.30 * (p.y - 6), p.y, p.z};  // stands off the head at its back
  const double shell = ellipsoid(q, {75, 15, 2}, {5.5, 16, 29});
  const double rim = ellipsoid(q, {80, 14, 4}, {6.5, 11.5, 23});
  const double fold = ellipsoid(q, {76, 18, 6}, {4, 5, 15});
  const double hollow = ellipsoid(q, {78, 9, -3}, {8, 7, 9});
  const double lobe = ball(q, {75, 7, -23}, 5.5);
  return join(without(join(without(shell, rim, 4), fold, 4), hollow, 4), lobe, 9);
}

double eyelids(const point& p) {
  const double lids = ellipsoid(p, {30.5, -71, 10}, {17, 14.5, 12.5});
  const double slit =
      rod({p.x, p.y, p.z - 0.010 * (p.x - 30) * (p.x - 30)}, {17, -84, 5}, {45, -80, 5.5}, 1.5, 1.3);
  return without(lids, slit, 2.5);
}

double nose(const point& p) {
  const double bridge = rod(p, {0, -82, 20}, {0, -102, -14}, 7, 8);
  const double tip = ball(p, {0, -103, -18}, 9.5);
  const double wing = ellipsoid(p, {11, -94, -21}, {7.5, 10, 7});
  const double nostril = ellipsoid(p, {6, -99, -27.5}, {3.2, 6, 4});
  return without(join(join(bridge, tip, 8), wing, 9), nostril, 3);
}

double lips(const point& p) {
  const double curve = p.x * p.x / 50;
  const point q = {p.x, p.y - curve, p.z - curve / 8};
  const double upper =
      join(ellipsoid(q, {6, -87, -46}, {14, 9, 4.5}), ellipsoid(q, {0, -86, -46.5}, {24, 8, 4}), 4);
  const double lower = ellipsoid(q, {0, -86, -55}, {20, 9.5, 5.5});
  const double gap = rod(q, {-24, -96, -50.4}, {24, -96, -50.4}, 1.1, 1.1);
  return without(join(upper, lower, 2.5), gap, 3);
}

double skin(const point& whole) {
  const point p = mirrored(whole);
  double d = ellipsoid(p, {0, 10, 38}, {75, 95, 82});
  d = join(d, ellipsoid(p, {0, -32, -18}, {56, 58, 76}), 30);
  d = join(d, rod(p, {50, -8, -44}, {12, -68, -82}, 14, 13), 28);
  d = join(d, ball(p, {0, -75, -80}, 14), 18);
  d = join(d, rod(p, {0, 30, -30}, {0, 42, -170}, 52, 58), 26);
  d = join(d, ball(p, {42, -62, -14}, 18), 26);
  d = without(d, ellipsoid(p, {30, -98, 10}, {18, 20, 10}), 18);
  d = join(d, rod(p, {10, -82, 28}, {40, -72, 29}, 6, 3), 18);
  d = join(d, eyelids(p), 5);
  d = join(d, nose(p), 11);
  d = join(d, lips(p), 7);
  return join(d, ear(p), 6);
}

constexpr point cranium_centre = {0, 10, 38};

double cavity(const point& p) {
  const double dome = ellipsoid(p, cranium_centre, {61, 80, 68});
  const double base = -14 - 0.16 * (p.y + 20) - p.z;  // lower at the back
  return -join(-dome, -base, 12);
}

double tooth(const point& p) {
  double d = 1e3;
  for (int i = 0; i < 8; ++i) {
    const double angle = 0.11 + 0.2 * i;
    const point at = {27 * std::sin(angle), -84 + 42 * (1 - std::cos(angle)), 0};
    const double r = i < 3 ? 3.4 : 4.2;
    d = std::min(d, rod(p, {at.x, at.y, -42}, {at.x, at.y, -48.5}, r, r - 0.8));
    d = std::min(d, rod(p, {at.x, at.y + 1, -62}, {at.x, at.y + 1, -55}, r - 0.2, r - 0.9));
  }
  return d;
}

double mandible(const point& p) {
  double d = rod(p, {52, -2, -10}, {47, -2, -54}, 5, 8);
  d = join(d, rod(p, {47, -2, -54}, {20, -64, -72}, 8, 9), 6);
  d = join(d, rod(p, {20, -64, -72}, {0, -74, -74}, 9, 10), 6);
  return join(d, rod(p, {50, -24, -12}, {47, -14, -50}, 3, 7), 6);
}

double skull(const point& whole) {
  const point p = mirrored(whole);
  double d = ellipsoid(p, cranium_centre, {67.5, 87, 74.5});
  d = join(d, ellipsoid(p, {0, -52, -16}, {38, 30, 32}), 12);
  d = join(d, rod(p, {12, -78, 25}, {40, -66, 24}, 6, 3), 14);
  d = without(d, cavity(p), 2);
  d = without(d, rod(p, {31, -92, 9}, {14, -34, 8}, 18, 6), 5);
  d = without(d, ellipsoid(p, {0, -84, -10}, {11, 26, 16}), 4);
  d = join(d, rod(p, {44, -60, -8}, {66, -28, -8}, 8, 4), 6);
  d = join(d, rod(p, {66, -28, -8}, {64, -2, -4}, 4, 4), 4);
  d = join(d, mandible(p), 1);
  d = join(d, tooth(p), 1.5);
  for (int i = 0; i < 5; ++i) {
    const double z = -38.0 - 18 * i;
    d = std::min(d, ellipsoid(p, {0, 28.0 + i, z}, {17, 13, 7.5}));
    d = std::min(d, rod(p, {0, 44, z}, {0, 62, z - 6}, 4, 3));
  }
  return d;
}

double gyroid(const point& p) {
  return std::sin(p.x) * std::cos(p.y) + std::sin(p.y) * std::cos(p.z) + std::sin(p.z) * std::cos(p.x);
}

// The surface without its folds.
double smooth_brain(const point& p) {
  const point half = {std::abs(p.x), p.y, p.z};
  const double hemisphere = std::max(cavity(p) + 3.5, 1.2 - half.x);
  const double temporal = ellipsoid(half, {42, -18, -6}, {22, 34, 18});
  return join(hemisphere, std::max(temporal, cavity(p) + 3), 4);
}

double cerebrum(const point& p) {
  const point bent = p + 5 * point{std::sin(p.y / 17), std::sin(p.z / 15 + 1), std::sin(p.x / 16 + 2)};
  const double fold = gyroid((1 / 4.4) * bent);
  const double groove = 7 * std::exp(-fold * fold * 14);
  const double fissure = rod({std::abs(p.x), p.y, p.z}, {62, -34, 2}, {60, 34, 32}, 2.5, 1);
  return without(smooth_brain(p) + groove, fissure, 3);
}

double cerebellum(const point& p) {
  const double d = ellipsoid(p, {0, 58, -22}, {46, 28, 22});
  return d + 1.2 * std::abs(std::sin((p.z + 0.2 * p.y) * 1.1));
}

double brain(const point& p) {
  const double stem = rod(p, {0, 24, 0}, {0, 32, -150}, 12, 6);
  return join(std::min(cerebrum(p), cerebellum(p)), stem, 3);
}

double ventricles(const point& whole) {
  const point p = mirrored(whole);
  return join(rod(p, {7, -22, 38}, {14, 34, 40}, 6, 5), rod(p, {14, 34, 40}, {32, 12, 14}, 5, 3), 6);
}

// ---- Arteries: rods that grow over the brain and branch ----

struct vessel {
  point from, to;
  double radius;
};

point direction_of(const std::function<double(const point&)>& shape, const point& p) {
  constexpr double step = 0.6;
  const point slope = {shape({p.x + step, p.y, p.z}) - shape({p.x - step, p.y, p.z}),
                       shape({p.x, p.y + step, p.z}) - shape({p.x, p.y - step, p.z}),
                       shape({p.x, p.y, p.z + step}) - shape({p.x, p.y, p.z - step})};
  const double size = length(slope);
  return size > 0 ? (1 / size) * slope : point{0, 0, 1};
}

class artery_tree {
 public:
  artery_tree() {
    for (const double side : {-1.0, 1.0}) {
      // The carotid artery, then the middle one, which fans out over the side of the brain.
      add({side * 26, 14, -150}, {side * 30, 6, -60}, 3.2);
      add({side * 30, 6, -60}, {side * 20, 4, -16}, 2.8);
      add({side * 20, 4, -16}, {side * 14, -12, -8}, 2.6);
      add({side * 14, -12, -8}, {side * 40, -26, 0}, 2.2);
      add({side * 40, -26, 0}, {side * 58, -30, 6}, 2.0);
      for (const double angle : {-0.5, 0.1, 0.7, 1.3, 1.9, 2.5}) {
        grow({side * 58, -30 + 8 * angle, 8 + 4 * angle}, {0, -std::cos(angle), std::sin(angle)}, 1.9, 0);
      }
      // The front one, up between the halves and over the edge.
      for (const double y : {-46.0, -20.0, 8.0, 36.0}) {
        grow({side * 4, y, 105 - 0.006 * y * y}, {side, 0.3 * (y - 10) / 40, -0.2}, 1.5, 1);
      }
    }
    add({0, 14, -60}, {0, 0, -12}, 2.2);
  }
  const std::vector<vessel>& all() const { return all_; }

 private:
  double random() {  // -1 to 1, the same for everybody
    seed_ = seed_ * 1664525 + 1013904223;
    return (seed_ >> 8) / double(1 << 23) - 1;
  }

  void add(const point& from, const point& to, double radius) { all_.push_back({from, to, radius}); }

  void grow(point at, point heading, double radius, int depth) {
    constexpr double step = 2.2;
    double bend = 0;
    while (radius > 0.55) {
      const point out = direction_of(smooth_brain, at);
      at = at - (smooth_brain(at) - 0.3 * radius) * out;
      heading = heading - dot(heading, out) * out;
      const point aside = {out.y * heading.z - out.z * heading.y, out.z * heading.x - out.x * heading.z,
                           out.x * heading.y - out.y * heading.x};
      bend = 0.75 * bend + 0.22 * random();
      heading = heading + bend * aside;
      heading = (1 / length(heading)) * heading;
      const point next = at + step * heading;
      if (next.z < -20 || std::abs(next.x) < 3) return;
      add(at, next, radius);
      if (depth < 5 && random() > 0.80) {
        const double turn = random() > 0 ? 0.9 : -0.9;
        grow(next, heading + turn * aside, 0.78 * radius, depth + 1);
        heading = heading - 0.3 * turn * aside;
        radius *= 0.9;
      }
      at = next;
      radius *= 0.985;
    }
  }

  std::vector<vessel> all_;
  uint32_t seed_ = 7;
};

// ---- Voxels ----

enum part : uint8_t { AIR, SOFT, BONE, FLUID, BRAIN, ARTERY };

// Classes from 32 on are surfaces in the colour table, and what rays pass through. Views hide what is
// outside: its class is none that people mark with.
constexpr uint8_t inside = 0, outside = 63, cut = 37;
constexpr uint8_t surface_class[] = {outside, 34, 33, inside, 36, 35};

constexpr int width = 220, depth = 282, height = 312;
constexpr double edge = 0.8;  // of a voxel, in millimetres
constexpr point corner = {-88, -118, -128};

point centre_of(int x, int y, int z) { return corner + edge * point{x + 0.5, y + 0.5, z + 0.5}; }

struct voxel_grid {
  template <class T>
  using field = std::vector<T>;
  static size_t index(int x, int y, int z) { return x + size_t{width} * (y + size_t{depth} * z); }

  field<part> whole = field<part>(size_t{width} * depth * height);  // before the window was opened
  field<part> seen = whole;
  field<uint8_t> grey = field<uint8_t>(whole.size());
  field<uint8_t> artery = field<uint8_t>(whole.size());
  field<uint16_t> norm = field<uint16_t>(whole.size());
  field<uint8_t> classes = field<uint8_t>(whole.size(), inside);
  field<uint8_t> distance = field<uint8_t>(whole.size());
};

template <class Body>
void for_slices(Body&& body) {
  std::vector<std::thread> workers;
  const int count = std::max(1u, std::thread::hardware_concurrency());
  workers.reserve(count);
  for (int worker = 0; worker < count; ++worker) {
    workers.emplace_back([=, &body] {
      for (int z = worker; z < height; z += count) body(z);
    });
  }
  for (std::thread& worker : workers) worker.join();
}

// A shape that is asked for once in each block of voxels, and again only where its surface is near.
class quick_shape {
 public:
  quick_shape(double (*shape)(const point&), double near)
      : shape_(shape), near_(near), blocks_(size(width) * size(depth) * size(height)) {
    for_slices([&](int z) {
      if (z % block != block / 2) return;
      for (int y = block / 2; y < depth; y += block)
        for (int x = block / 2; x < width; x += block)
          at(x, y, z) = static_cast<float>(shape(centre_of(x, y, z)));
    });
  }
  double operator()(int x, int y, int z) const {
    const double guess = const_cast<quick_shape*>(this)->at(x, y, z);
    return std::abs(guess) > near_ ? guess : shape_(centre_of(x, y, z));
  }

 private:
  static constexpr int block = 4;
  static constexpr size_t size(int voxels) { return (voxels + block - 1) / block; }
  float& at(int x, int y, int z) {
    return blocks_[x / block + size(width) * (y / block + size(depth) * (z / block))];
  }

  double (*shape_)(const point&);
  double near_;  // in millimetres
  std::vector<float> blocks_;
};

// Scalp and skull are opened on the left side, the skull less far.
bool removed(part what, const point& p) {
  constexpr point window = {66, -34, 84};
  if (what == SOFT) return ball(p, window, 74) < 0;
  return (what == BONE || what == FLUID) && ball(p, window, 64) < 0;
}

void mark_arteries(voxel_grid* grid) {
  const artery_tree tree;
  for (const vessel& v : tree.all()) {
    const auto low = [&](double a, double b, double from) {
      return std::max(0, static_cast<int>((std::min(a, b) - v.radius - from) / edge));
    };
    const auto high = [&](double a, double b, double from, int size) {
      return std::min(size - 1, static_cast<int>((std::max(a, b) + v.radius - from) / edge));
    };
    for (int z = low(v.from.z, v.to.z, corner.z); z <= high(v.from.z, v.to.z, corner.z, height); ++z)
      for (int y = low(v.from.y, v.to.y, corner.y); y <= high(v.from.y, v.to.y, corner.y, depth); ++y)
        for (int x = low(v.from.x, v.to.x, corner.x); x <= high(v.from.x, v.to.x, corner.x, width); ++x)
          if (rod(centre_of(x, y, z), v.from, v.to, v.radius, v.radius) < 0.1)
            grid->artery[grid->index(x, y, z)] = 1;
  }
}

struct quick_head {
  quick_shape skin{::skin, 8}, skull{::skull, 8}, cavity{::cavity, 8}, brain{::brain, 15},
      ventricles{::ventricles, 8};
};

void fill(voxel_grid* grid, const quick_head& head, int z) {
  for (int y = 0; y < depth; ++y) {
    for (int x = 0; x < width; ++x) {
      const size_t i = grid->index(x, y, z);
      const point p = centre_of(x, y, z);
      part what = AIR;
      double grey = 0;
      const double below_skin = -head.skin(x, y, z);
      if (below_skin > 0) {
        what = SOFT;
        grey = below_skin < 1.5 ? 0.45 : below_skin < 5 ? 0.85 : 0.38;
        const double in_bone = std::min(-head.skull(x, y, z), below_skin - 2.5);
        if (in_bone > 0) {
          what = BONE;
          grey = in_bone > 1.8 ? 0.5 : 0.16;
        } else if (head.cavity(x, y, z) < 0) {
          what = FLUID;
          grey = 0.14;
          const double in_brain = -head.brain(x, y, z);
          if (in_brain > 0) {
            what = BRAIN;
            grey = in_brain > 3.5 ? 0.72 : 0.5;
            if (head.ventricles(x, y, z) < 0) grey = 0.12;
          }
        }
      }
      if (grid->artery[i] && what != AIR) {
        what = ARTERY;
        grey = 1;
      }
      grid->whole[i] = what;
      grid->seen[i] = removed(what, p) ? AIR : what;
      grid->grey[i] = static_cast<uint8_t>(250 * grey);
    }
  }
}

double shape_of(part what, const point& p) {
  switch (what) {
    case BONE:
      return skull(p);
    case BRAIN:
      return brain(p);
    default:
      return skin(p);
  }
}

uint16_t direction_code(const point& inwards) {
  constexpr double degree = M_PI / 180;
  const double azimuth = std::min((std::atan2(-inwards.y, -inwards.x) + M_PI) / degree, 359.0);
  const double elevation = std::asin(std::clamp(inwards.z, -1.0, 1.0)) / degree;
  return static_cast<uint16_t>(static_cast<int>(azimuth) + 360 * static_cast<int>(elevation + 90));
}

// Arteries are round: from the voxels around.
point out_of_artery(const voxel_grid& grid, int x, int y, int z) {
  point sum = {0, 0, 0};
  for (int k = -2; k <= 2; ++k)
    for (int j = -2; j <= 2; ++j)
      for (int i = -2; i <= 2; ++i) {
        const int a = x + i, b = y + j, c = z + k;
        if (a < 0 || b < 0 || c < 0 || a >= width || b >= depth || c >= height) continue;
        if (grid.whole[grid.index(a, b, c)] != ARTERY) sum = sum + point{double(i), double(j), double(k)};
      }
  const double size = length(sum);
  return size > 0 ? (1 / size) * sum : point{0, 0, 1};
}

void find_surfaces(voxel_grid* grid, int z) {
  constexpr uint16_t plain_colors = 65160;  // codes behind the directions
  for (int y = 0; y < depth; ++y) {
    for (int x = 0; x < width; ++x) {
      const size_t i = grid->index(x, y, z);
      const part what = grid->seen[i];
      grid->norm[i] = static_cast<uint16_t>(4 * grid->grey[i]);
      grid->distance[i] = 255;
      if (what == AIR) {
        grid->classes[i] = outside;
        grid->norm[i] = 0;
        continue;
      }
      if (what == FLUID) continue;
      bool natural = false, opened = false;
      for (int c = std::max(z - 1, 0); c <= std::min(z + 1, height - 1); ++c)
        for (int b = std::max(y - 1, 0); b <= std::min(y + 1, depth - 1); ++b)
          for (int a = std::max(x - 1, 0); a <= std::min(x + 1, width - 1); ++a) {
            const size_t n = grid->index(a, b, c);
            if (grid->seen[n] == what || (what == SOFT && grid->seen[n] != AIR)) continue;
            (grid->whole[n] == what ? opened : natural) = true;
          }
      if (!natural && !opened) continue;
      grid->distance[i] = 0;
      if (natural) {
        const point p = centre_of(x, y, z);
        const point out = what == ARTERY
                              ? out_of_artery(*grid, x, y, z)
                              : direction_of([what](const point& q) { return shape_of(what, q); }, p);
        grid->classes[i] = surface_class[what];
        grid->norm[i] = direction_code(-1 * out);
      } else {
        grid->classes[i] = cut;
        grid->norm[i] = plain_colors + std::max<int>(grid->grey[i], 1);
      }
    }
  }
}

// Steps to the next surface, in all directions alike: once forwards, once backwards.
void measure_distances(voxel_grid* grid) {
  std::vector<uint8_t>& d = grid->distance;
  const auto visit = [&](int x, int y, int z, int step) {
    int least = d[grid->index(x, y, z)];
    for (int c = -1; c <= 1; ++c)
      for (int b = -1; b <= 1; ++b)
        for (int a = -1; a <= 1; ++a) {
          if (a + 3 * b + 9 * c >= 0) continue;
          const int i = x + step * a, j = y + step * b, k = z + step * c;
          if (i < 0 || j < 0 || k < 0 || i >= width || j >= depth || k >= height) continue;
          least = std::min(least, d[grid->index(i, j, k)] + 1);
        }
    d[grid->index(x, y, z)] = static_cast<uint8_t>(least);
  };
  for (int z = 0; z < height; ++z)
    for (int y = 0; y < depth; ++y)
      for (int x = 0; x < width; ++x) visit(x, y, z, 1);
  for (int z = height - 1; z >= 0; --z)
    for (int y = depth - 1; y >= 0; --y)
      for (int x = width - 1; x >= 0; --x) visit(x, y, z, -1);
}

}  // namespace

// As seen from the front left, so that people look into the window.
static std::string header() {
  const double turn = -35 * M_PI / 180, rise = 12 * M_PI / 180;
  const point forward = {std::sin(turn) * std::cos(rise), std::cos(turn) * std::cos(rise), -std::sin(rise)};
  const point right = {std::cos(turn), -std::sin(turn), 0};
  const point down = {forward.y * right.z - forward.z * right.y, forward.z * right.x - forward.x * right.z,
                      forward.x * right.y - forward.y * right.x};
  const point centre = 0.5 * edge * point{width, depth, height};
  std::ostringstream text;
  text << "3D32\n" << width << ' ' << depth << ' ' << height << '\n';
  text << "Voxel/Physicalsize:\t" << edge << ' ' << edge << ' ' << edge << '\n';
  text << "Image/PhysicalsizeUnit:\tmm\n";
  const auto add_vector = [&](const char* name, const point& p) {
    text << "View/" << name << ":\t" << p.x << ' ' << p.y << ' ' << p.z << '\n';
  };
  add_vector("Position", centre - depth * edge * forward);
  add_vector("Direction", forward);
  add_vector("Rightvector", right);
  add_vector("Downvector", down);
  text << "Dicom/(0028,1050)WindowCenter:\t500\nDicom/(0028,1051)WindowWidth:\t1000\n\n";
  return text.str();
}

static void write_volume(const std::filesystem::path& file, const std::vector<uint32_t>& records) {
  const gzFile out = gzopen(file.c_str(), "wb4");
  const std::string start = header();
  bool good = out && gzwrite(out, start.data(), start.size()) > 0 &&
              gzfwrite(records.data(), sizeof records[0], records.size(), out) == records.size();
  good &= out && gzclose(out) == Z_OK;
  if (!good) throw std::runtime_error("Cannot write " + file.string());
}

void make_head(const std::filesystem::path& file) {
  voxel_grid grid;
  mark_arteries(&grid);
  const quick_head head;
  for_slices([&](int z) { fill(&grid, head, z); });
  for_slices([&](int z) { find_surfaces(&grid, z); });
  measure_distances(&grid);
  std::vector<uint32_t> records(grid.norm.size());
  for (size_t i = 0; i < records.size(); ++i) {
    records[i] = grid.norm[i] << 16 | grid.classes[i] << 8 | grid.distance[i];
  }
  write_volume(file, records);
}
