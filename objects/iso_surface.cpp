#include "objects/iso_surface.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <new>
#include <span>
#include <utility>
#include <vector>

#include "core/big_memory.h"
#include "core/paths.h"
#include "core/waitbar.h"
#include "volume/field_access.h"
#include "volume/placement.h"
#include "volume/voxels.h"

namespace {

// Each cube between eight voxels is cut into six tetrahedra around one of its diagonals. Corners are numbers
// with a bit for each axis: x, y, z.
constexpr int tetrahedra[6][4] = {{1, 6, 0, 2}, {1, 6, 0, 4}, {1, 6, 5, 4},
                                  {1, 6, 5, 7}, {1, 6, 3, 7}, {1, 6, 3, 2}};

// The surface in some layers of cubes. A corner of a triangle lies on an edge between two voxels, or on a
// voxel that has the threshold itself. There are 7 kinds of edges, told apart by the axes along which their
// ends differ, so a number for each kind at their lowest voxel finds a corner again.
class layers {
 public:
  layers(const voxels<uint16_t>& grey, const affine_map& to_world, int threshold)
      : grey_(grey), to_world_(to_world), threshold_(threshold) {}

  void run(int first, int last) {
    const size_t slice_voxels = static_cast<size_t>(grey_.width) * grey_.height;
    slices_[first & 1].assign(slice_voxels, {});
    for (int z = first; z < last && !operation_aborted(); ++z) {
      slices_[(z + 1) & 1].assign(slice_voxels, {});
      march(z);
      // The surface around noise is larger than the volume.
      if (!big_fits(corners.size() * sizeof corners[0] + triangles.size() * sizeof triangles[0]))
        throw std::bad_alloc();
      if (z == first) lower_seam = corners_in(slices_[z & 1]);
    }
    upper_seam = corners_in(slices_[last & 1]);
    for (std::vector<corner_numbers>& slice : slices_)
      slice = std::vector<corner_numbers>();  // {} keeps room
  }

  // A corner in a slice that two parts share, by the number of its edge there.
  struct seam_corner {
    size_t edge;
    int32_t corner;
  };
  std::vector<seam_corner> lower_seam, upper_seam;  // by their edges
  std::vector<vector3> corners;
  std::vector<std::array<int32_t, 3>> triangles;

 private:
  // One more than the corner's place in the list; 0 is none.
  using corner_numbers = std::array<int32_t, 8>;

  static std::vector<seam_corner> corners_in(const std::vector<corner_numbers>& slice) {
    std::vector<seam_corner> found;
    for (size_t i = 0; i < slice.size(); ++i) {
      for (size_t kind = 0; kind < 8; ++kind) {
        if (slice[i][kind] != 0) found.push_back({8 * i + kind, slice[i][kind] - 1});
      }
    }
    return found;
  }

  // A corner of a cube: the voxel there.
  struct place {
    int x, y, z, value;

    vector3 middle() const { return {x + 0.5, y + 0.5, z + 0.5}; }
  };

  void march(int z) {
    const int width = grey_.width;
    std::vector<uint8_t> above(width);  // bits of the four voxels at each x
    for (int y = 0; y + 1 < grey_.height; ++y) {
      const uint16_t* const rows[] = {&grey_(0, y, z), &grey_(0, y + 1, z), &grey_(0, y, z + 1),
                                      &grey_(0, y + 1, z + 1)};
      for (int x = 0; x < width; ++x) {
        above[x] = static_cast<uint8_t>((rows[0][x] > threshold_) | (rows[1][x] > threshold_) << 1 |
                                        (rows[2][x] > threshold_) << 2 | (rows[3][x] > threshold_) << 3);
      }
      for (int x = 0; x + 1 < width; ++x) {
        const int both = above[x] | above[x + 1] << 4;
        if (both != 0 && both != 255) cut_cube(x, y, z);
      }
    }
  }

  void cut_cube(int x, int y, int z) {
    place cube[8];
    for (int i = 0; i < 8; ++i) {
      const int px = x + (i & 1), py = y + (i >> 1 & 1), pz = z + (i >> 2);
      cube[i] = {px, py, pz, grey_(px, py, pz)};
    }
    for (const auto& tetrahedron : tetrahedra) {
      const place* inside[4];
      const place* outside[4];
      int in = 0, out = 0;
      for (const int corner : tetrahedron) {
        const place& at = cube[corner];
        (at.value > threshold_ ? inside[in++] : outside[out++]) = &at;
      }
      if (in == 1) cut_off(*inside[0], outside, true);
      if (out == 1 && outside[0]->value != threshold_) cut_off(*outside[0], inside, false);
      if (in == 2) cut_through(inside, outside);
    }
  }

  void cut_off(const place& alone, const place* const* others, bool inside) {
    add(corner(alone, *others[0]), corner(alone, *others[1]), corner(alone, *others[2]), alone, inside);
  }

  void cut_through(const place* const* in, const place* const* out) {
    const int corners_of[] = {corner(*in[0], *out[0]), corner(*in[0], *out[1]), corner(*in[1], *out[0]),
                              corner(*in[1], *out[1])};
    if (out[0]->value != threshold_) add(corners_of[0], corners_of[1], corners_of[2], *in[0], true);
    if (out[1]->value != threshold_) add(corners_of[3], corners_of[1], corners_of[2], *in[1], true);
  }

  int corner(const place& a, const place& b) {
    const place& end = b.value == threshold_ ? b : a.value == threshold_ ? a : b;
    const bool on_voxel = end.value == threshold_;
    const int x = on_voxel ? end.x : std::min(a.x, b.x), y = on_voxel ? end.y : std::min(a.y, b.y),
              z = on_voxel ? end.z : std::min(a.z, b.z);
    const int kind = on_voxel ? 0 : (a.x != b.x) | (a.y != b.y) << 1 | (a.z != b.z) << 2;
    int32_t& number = slices_[z & 1][static_cast<size_t>(y) * grey_.width + x][kind];
    if (number == 0) {
      const double to_a = std::abs(a.value - threshold_), to_b = std::abs(b.value - threshold_);
      corners.push_back(to_world_(1 / (to_a + to_b) * (to_a * b.middle() + to_b * a.middle())));
      number = static_cast<int32_t>(corners.size());
    }
    return number - 1;
  }

  // Triangles turn towards the voxels above the threshold.
  void add(int a, int b, int c, const place& voxel, bool inside) {
    if (a == b || b == c || c == a) return;
    const vector3 normal = cross(corners[b] - corners[a], corners[c] - corners[a]);
    const bool towards = dot(normal, to_world_(voxel.middle()) - corners[a]) > 0;
    if (towards != inside) std::swap(b, c);
    triangles.push_back({a, b, c});
  }

  const voxels<uint16_t> grey_;
  const affine_map to_world_;
  const int threshold_;
  std::vector<corner_numbers> slices_[2];  // of the even and the odd slice at work
};

// Puts the parts together. Corners in a slice between two of them are in both.
std::unique_ptr<tristrip> joined(std::span<layers> parts) {
  auto strip = std::make_unique<tristrip>();
  size_t triangle_count = 0;
  for (const layers& part : parts) triangle_count += part.triangles.size();
  if (!big_fits(4 * triangle_count * sizeof strip->strip[0])) throw std::bad_alloc();
  strip->strip.reserve(4 * triangle_count);
  std::vector<layers::seam_corner> seam;  // with the numbers of the whole
  for (layers& next : parts) {
    layers part = std::move(next);  // which ends with this round
    std::vector<int32_t> number(part.corners.size(), -1);
    auto before = seam.begin();
    for (const auto& [edge, corner] : part.lower_seam) {
      while (before != seam.end() && before->edge < edge) ++before;
      if (before != seam.end() && before->edge == edge) number[corner] = before->corner;
    }
    for (size_t i = 0; i < number.size(); ++i) {
      if (number[i] >= 0) continue;
      number[i] = static_cast<int32_t>(strip->vertices.size());
      strip->vertices.push_back(part.corners[i]);
    }
    for (const auto& [a, b, c] : part.triangles) {
      strip->strip.insert(strip->strip.end(), {number[a], number[b], number[c], -1});
    }
    seam = std::move(part.upper_seam);
    for (layers::seam_corner& each : seam) each.corner = number[each.corner];
  }
  return strip;
}

}  // namespace

std::unique_ptr<tristrip> tristrip_create_mt(const voxelfield& volume, uint32_t threshold) {
  const auto grey = volume_block<uint16_t>(const_cast<voxelfield*>(&volume), "Norm");
  if (!grey) return nullptr;
  const affine_map to_world = voxel_to_world(volume);
  // Parts of a fixed size, so that the result does not depend on the number of workers.
  constexpr int layers_together = 16;
  const int count = std::max(grey.depth - 1, 0), parts = (count + layers_together - 1) / layers_together;
  std::vector<layers> pieces;
  if (threshold <= UINT16_MAX) {
    for (int i = 0; i < parts; ++i) pieces.emplace_back(grey, to_world, static_cast<int>(threshold));
  }
  forget_abort();
  const waitbar progress("Marching", std::ssize(pieces));
  parallel_bands(std::ssize(pieces), 1, [&](int64_t first, int64_t last, int worker) {
    for (int64_t i = first; i < last; ++i) {
      const int begin = static_cast<int>(i) * layers_together;
      pieces[i].run(begin, std::min(begin + layers_together, count));
      waitbarUpdate(worker, 1, 0);
    }
  });
  if (operation_aborted()) return nullptr;
  std::unique_ptr<tristrip> strip = joined(pieces);
  if (*volume.FrameOfReference) zt_strncpy(strip->FoR, volume.FrameOfReference, sizeof strip->FoR);
  return strip;
}

// ---- Fewer corners ----

namespace {

// Finds points again that lie close to a place: they are kept in cubes as wide as they may be apart.
class nearby_points {
 public:
  nearby_points(std::span<const vector3> points, double distance) : points_(points), distance_(distance) {
    double farthest = 1;
    for (const vector3& p : points) {
      farthest = std::max({farthest, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
    }
    width_ = std::max(2 * distance, farthest / (1 << 20));  // numbers of cubes fit 21 bits and a sign
    heads_.assign(std::bit_ceil(points.size() + 1), -1);
    next_.assign(points.size(), -1);
  }

  template <class Matches>
  int find(const vector3& place, Matches&& matches) const {
    int found = -1;
    const auto range = [&](double at) { return std::pair(cube(at - distance_), cube(at + distance_)); };
    const auto [x0, x1] = range(place.x);
    const auto [y0, y1] = range(place.y);
    const auto [z0, z1] = range(place.z);
    for (int64_t z = z0; z <= z1; ++z) {
      for (int64_t y = y0; y <= y1; ++y) {
        for (int64_t x = x0; x <= x1; ++x) {
          for (int i = heads_[slot(x, y, z)]; i >= 0; i = next_[i]) {
            if (length(points_[i] - place) < distance_ && matches(i) && (found < 0 || i < found)) found = i;
          }
        }
      }
    }
    return found;
  }

  void add(int number) {
    const vector3& p = points_[number];
    int& head = heads_[slot(cube(p.x), cube(p.y), cube(p.z))];
    next_[number] = std::exchange(head, number);
  }

 private:
  int64_t cube(double at) const { return static_cast<int64_t>(std::floor(at / width_)); }
  size_t slot(int64_t x, int64_t y, int64_t z) const {
    const auto mixed = static_cast<uint64_t>(x) * 0x9e3779b97f4a7c15 ^
                       static_cast<uint64_t>(y) * 0xc2b2ae3d27d4eb4f ^
                       static_cast<uint64_t>(z) * 0x165667b19e3779f9;
    return (mixed ^ mixed >> 32) & (heads_.size() - 1);
  }

  std::span<const vector3> points_;
  double distance_, width_;
  std::vector<int> heads_, next_;
};

// The triangles of a surface by their corners, while these move onto others.
class corner_fans {
 public:
  // The triangles around a corner.
  struct fan {
    struct edge {
      int32_t a, b;  // opposite the corner
      size_t triangle;
    };
    struct neighbour {
      int32_t corner;
      int triangles;    // that have both
      bool from_start;  // or because others moved
    };
    std::vector<edge> edges;
    std::vector<neighbour> ring;

    // Whether the surface goes on all around the corner.
    bool closed() const {
      return std::ranges::all_of(ring, [](const neighbour& next) { return next.triangles == 2; });
    }
    bool has(int32_t corner) const {
      return std::ranges::find(ring, corner, &neighbour::corner) != ring.end();
    }
  };

  static constexpr size_t largest = 99;  // of the triangles around a corner: larger fans come incomplete

  explicit corner_fans(const tristrip& strip) : heads_(strip.vertices.size(), none) {
    each_triangle(strip, [&](size_t at, bool) {
      corners_.insert(corners_.end(), &strip.strip[at], &strip.strip[at] + 3);
    });
    first_corners_ = corners_;
    next_.resize(corners_.size());
    for (size_t i = corners_.size(); i-- > 0;) next_[i] = std::exchange(heads_[corners_[i]], i);
  }

  void around(int32_t corner, fan* found) const {
    found->edges.clear();
    found->ring.clear();
    for (size_t i = heads_[corner]; i != none && found->edges.size() <= largest; i = next_[i]) {
      const size_t ends[] = {i - i % 3 + (i + 1) % 3, i - i % 3 + (i + 2) % 3};
      const int32_t a = corners_[ends[0]], b = corners_[ends[1]];
      if (a == b || a == corner || b == corner) continue;
      found->edges.push_back({a, b, i / 3});
      for (const size_t end : ends) {
        auto known = std::ranges::find(found->ring, corners_[end], &fan::neighbour::corner);
        if (known == found->ring.end()) known = found->ring.insert(known, {corners_[end], 0, false});
        ++known->triangles;
        known->from_start |= first_corners_[end] == corners_[end];
      }
    }
  }

  // The triangles of a corner become those of another one.
  void move(int32_t corner, int32_t onto) {
    size_t last = none;
    for (size_t i = heads_[corner]; i != none; i = next_[i]) {
      corners_[i] = onto;
      last = i;
    }
    if (last == none) return;
    next_[last] = heads_[onto];
    heads_[onto] = std::exchange(heads_[corner], none);
  }

 private:
  static constexpr size_t none = -1;
  std::vector<int32_t> corners_, first_corners_;  // three for each triangle: now, and before all moves
  std::vector<size_t> heads_;                     // of each corner: its first place in that list
  std::vector<size_t> next_;                      // of each place: the next one with the same corner
};

// Whether the surface stays one when a corner moves onto a neighbour: an edge with more than two triangles
// has no inside and outside. So the two may have no neighbours in common but those of their own triangles.
bool stays_surface(const corner_fans::fan& around, const corner_fans::fan& instead) {
  const auto common = std::ranges::count_if(
      instead.ring, [&](const corner_fans::fan::neighbour& next) { return around.has(next.corner); });
  const bool tetrahedron = around.edges.size() == 3 && instead.edges.size() == 3;
  return common == 2 && !tetrahedron;
}

}  // namespace

int tristrip_dedupe_vertices(tristrip* strip, double distance) {
  std::vector<vector3>& vertices = strip->vertices;
  const auto count = static_cast<int>(vertices.size());
  if (!(distance > 0)) return 0;
  const auto same_color = [&](int a, int b) {
    return strip->vertexcolors.empty() || strip->vertexcolors[a] == strip->vertexcolors[b];
  };
  nearby_points kept(vertices, distance);
  std::vector<int32_t> number(count), kept_ones;
  for (int i = 0; i < count; ++i) {
    const int twin = kept.find(vertices[i], [&](int other) { return same_color(i, other); });
    if (twin >= 0) {
      number[i] = number[twin];
      continue;
    }
    kept.add(i);
    number[i] = static_cast<int32_t>(kept_ones.size());
    kept_ones.push_back(i);
  }
  const auto keep = [&](auto* all) {
    if (all->empty()) return;
    for (size_t i = 0; i < kept_ones.size(); ++i) (*all)[i] = (*all)[kept_ones[i]];
    all->resize(kept_ones.size());
  };
  keep(&strip->vertexcolors);
  keep(&strip->vertexnormals);
  keep(&vertices);
  for (int32_t& entry : strip->strip) {
    if (entry >= 0 && entry < count) entry = number[entry];
  }
  return count - static_cast<int>(kept_ones.size());
}

int tristrip_simplify(tristrip* strip, double degrees) {
  const double smallest_cosine = std::cos(degrees * 0.017453292519943295);
  std::vector<vector3>& vertices = strip->vertices;
  tristrip_fixup(strip);
  const auto normal = [&](int32_t a, int32_t b, int32_t c) {
    return unit_vector(cross(vertices[b] - vertices[a], vertices[c] - vertices[a]));
  };
  // Those of the triangles as they came: many small turns would add up.
  std::vector<std::array<float, 3>> normals;
  each_triangle(*strip, [&](size_t at, bool) {
    const vector3 n = normal(strip->strip[at], strip->strip[at + 1], strip->strip[at + 2]);
    normals.push_back({static_cast<float>(n.x), static_cast<float>(n.y), static_cast<float>(n.z)});
  });
  corner_fans fans(*strip);
  corner_fans::fan here, there;
  const auto fits = [&](const corner_fans::fan::neighbour& next) {
    const int32_t candidate = next.corner;
    if (!next.from_start) return false;
    for (const auto& [a, b, triangle] : here.edges) {
      if (a == candidate || b == candidate) continue;
      const auto& [x, y, z] = normals[triangle];
      if (!(dot(normal(candidate, a, b), {x, y, z}) >= smallest_cosine)) return false;
    }
    fans.around(candidate, &there);
    return there.edges.size() <= corner_fans::largest && stays_surface(here, there);
  };

  forget_abort();
  const waitbar progress("TSA simplify", std::ssize(vertices) / 1024 + 1);
  constexpr size_t smallest_fan = 3;
  int removed = 0;
  // Corners move once, by one edge: triangles that grow and grow would leave the surface at small angles.
  std::vector<bool> stays(vertices.size());
  for (int32_t v = 0; v < std::ssize(vertices) && !operation_aborted(); ++v) {
    if (v % 1024 == 0) waitbarUpdate(0, 1, 0);
    if (stays[v]) continue;
    fans.around(v, &here);
    if (here.edges.size() < smallest_fan || here.edges.size() > corner_fans::largest || !here.closed())
      continue;
    const auto instead = std::ranges::find_if(here.ring, fits);
    if (instead == here.ring.end()) continue;
    vertices[v] = vertices[instead->corner];
    fans.move(v, instead->corner);
    stays[instead->corner] = true;
    ++removed;
  }
  tristrip_dedupe_vertices(strip, 1e-9);
  tristrip_strip2triangles(strip);
  return removed;
}
