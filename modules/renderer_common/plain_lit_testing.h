// What the tests of the lit kernel share: all its modes, as they look at samples one by one.
#pragma once

#include <hwy/targets.h>

#include <array>
#include <vector>

#include "modules/renderer_common/plain_rays_testing.h"

// Values between voxel centres, from the eight voxels around.
template <class Field>
uint32_t between_voxels(const Field& field, const int32_t* sizes, const rvox& p) {
  const int32_t places[] = {p.x, p.y, p.z};
  int low[3], high[3];
  uint32_t f[3];
  for (int i = 0; i < 3; ++i) {
    const int32_t s = std::max(places[i] - 0x8000, 0);
    low[i] = std::min(s >> 16, sizes[i] - 1);
    high[i] = std::min(low[i] + 1, sizes[i] - 1);
    f[i] = s & 0xffff;
  }
  const auto mix = [](uint32_t a, uint32_t b, uint32_t share) {
    return (a * (65536 - share) + b * share) >> 16;
  };
  uint32_t plane[2];
  for (int k = 0; k < 2; ++k) {
    const int z = k ? high[2] : low[2];
    plane[k] = mix(mix(field(low[0], low[1], z), field(high[0], low[1], z), f[0]),
                   mix(field(low[0], high[1], z), field(high[0], high[1], z), f[0]), f[1]);
  }
  return mix(plane[0], plane[1], f[2]);
}

// What a renderer takes from the fields of a volume.
struct plain_fields {
  using at_voxel = std::function<int(int x, int y, int z)>;
  at_voxel record, row, grey;  // class record, row of the colour table, value
  at_voxel density;            // what surfaces are made of
  std::function<std::array<int, 3>(int x, int y, int z)> bytes;  // the colour of the mode "RGB"
  std::vector<int> columns, density_columns;                     // of the colour table
  int farthest_leap = 255;
};

// Columns for values that have no unit.
inline std::vector<int> plain_columns(const value_range& window) {
  std::vector<int> columns(256);
  for (int i = 0; i < 256; ++i) {
    columns[i] = static_cast<int>(std::clamp((i - window.min) / (window.max - window.min) * 511, 0.0, 511.0));
  }
  return columns;
}

struct lit_walk {
  const plain_scene& s;
  const plain_fields& f;
  const int32_t distance = 65536;
  const double groove = -1;
  const renderer& r = *s.instance;
  const int inverted = r.flags & RENDERER_INVPAL ? 256 : 0;
  int row = s.volume->classmap[0] + inverted;
  rvox p = {}, step = {};
  vector3 light = {};
  rvox lit = rvox_novox;  // the last place that the light fell on
  std::array<float, 3> kept = {};

  uint32_t v(int dx = 0, int dy = 0, int dz = 0) const {
    return between_voxels(f.density, s.volume->size.v, {p.x + dx, p.y + dy, p.z + dz});
  }
  void look_up(int x, int y, int z) {
    if (!(r.flags & RENDERER_SYMPAL)) row = f.row(x, y, z) + inverted;
  }
  int alpha_here() const { return s.color(row, f.density_columns[v()]).a; }
  uint32_t opacity() const { return r.classes[row].opacity; }
  int64_t depth() const {
    const auto along = [](int32_t place, double eye, double length) {
      return (place - static_cast<int64_t>(std::nearbyint(eye * 65536))) * static_cast<int64_t>(length);
    };
    return (along(p.x, s.eye.x, s.depth_step[0]) + along(p.y, s.eye.y, s.depth_step[1]) +
            along(p.z, s.eye.z, s.depth_step[2])) >>
           24;
  }
  // Halves the step around the place where a condition changes, which holds here.
  void refine(int count, const std::function<bool()>& holds) {
    bool now = true;
    for (int k = 1; k < count; ++k) {
      const int sign = now ? -1 : 1;
      p = {p.x + sign * (step.x >> k), p.y + sign * (step.y >> k), p.z + sign * (step.z >> k)};
      now = holds();
    }
  }
  vector3 difference_around(const rvox& from) const {
    const auto value = [&](int x, int y, int z) {
      return double(between_voxels(f.density, s.volume->size.v, {from.x + x, from.y + y, from.z + z}));
    };
    const int d = distance;
    return {(value(d, 0, 0) - value(-d, 0, 0)) * (1 / s.volume->scale[0]),
            (value(0, d, 0) - value(0, -d, 0)) * (1 / s.volume->scale[1]),
            (value(0, 0, d) - value(0, 0, -d)) * (1 / s.volume->scale[2])};
  }
  vector3 gaussian_derivative() const {
    vector3 g = {};
    for (int k = -2; k <= 2; ++k) {
      for (int j = -2; j <= 2; ++j) {
        for (int i = -2; i <= 2; ++i) {
          const int square = i * i + j * j + k * k;
          const double w = square ? std::exp(-square / 2.0) / std::sqrt(square) : 1;
          const double weighted = w * v(i * 65536, j * 65536, k * 65536);
          g = g + weighted * vector3{double(i), double(j), double(k)};
        }
      }
    }
    return g;
  }
  vector3 gaussian_regression() const {
    const vector3 place = {p.x / 65536.0 - 0.5, p.y / 65536.0 - 0.5, p.z / 65536.0 - 0.5};
    vector3 g = {};
    for (int z = (p.z >> 16) - 2; z <= (p.z >> 16) + 2; ++z) {
      for (int y = (p.y >> 16) - 2; y <= (p.y >> 16) + 2; ++y) {
        for (int x = (p.x >> 16) - 2; x <= (p.x >> 16) + 2; ++x) {
          const ef_vector& size = s.volume->size;
          if (x < 0 || y < 0 || z < 0 || x >= size[0] || y >= size[1] || z >= size[2]) continue;
          const vector3 out = vector3{double(x), double(y), double(z)} - place;
          const double far = length(out), w = std::exp(-far * far / 2) * (double(f.density(x, y, z)) - v());
          g = g + (far > 0 ? w / far * out : vector3{w, 0, 0});
        }
      }
    }
    return g;
  }
  vector3 grooved(const vector3& g) const {
    if (groove < 0) return g;
    const vector3 n = unit_or_x(g);
    const auto bump = [this](double component, int32_t place) {
      const double u = place / 65536.0 - std::floor(place / 65536.0) - 0.5;
      return (1 - groove) * component - 32 * groove * u * u * u * u * u;
    };
    return {bump(n.x, p.x), bump(n.y, p.y), bump(n.z, p.z)};
  }
  int shade(const vector3& g, double factor) const {
    return static_cast<int>(std::min(std::abs(std::trunc(factor * dot(unit_or_x(g), light))), 511.0));
  }
  // Over some voxels around, each of which counts by how near it lies to those that would be interpolated.
  std::array<float, 3> slope_here() const {
    if (distance != 65536) {
      const auto change = [this](int x, int y, int z) { return float(v(x, y, z)) - float(v(-x, -y, -z)); };
      return {change(distance, 0, 0), change(0, distance, 0), change(0, 0, distance)};
    }
    const std::vector<float> weights =
        r.finestep == 0 ? std::vector<float>{3, 6, 8, 6, 3} : std::vector<float>{1, 2, 1};
    const int reach = static_cast<int>(weights.size()) / 2,
              places[] = {p.x - 0x8000, p.y - 0x8000, p.z - 0x8000};
    // Of the voxel that lies so far from the one before the place.
    const auto share = [&](int axis, int voxel, bool steep) {
      const float part = static_cast<float>(places[axis] & 0xffff) / 65536;
      float sum = 0;
      for (int i = -reach; i <= reach; ++i) {
        const float weight = weights[i + reach] * (steep ? float(i) : 1);
        if (voxel == i) sum += weight * (1 - part);
        if (voxel == i + 1) sum += weight * part;
      }
      return sum;
    };
    const auto density = [&](int x, int y, int z) {
      const int voxel[] = {x, y, z};
      int at[3];
      for (int i = 0; i < 3; ++i) at[i] = std::clamp((places[i] >> 16) + voxel[i], 0, s.volume->size[i] - 1);
      return f.density(at[0], at[1], at[2]);
    };
    const int first = density(-reach, -reach, -reach);
    const auto more = [&](int x, int y, int z) { return static_cast<float>(density(x, y, z) - first); };
    std::array<float, 3> result = {};
    for (int x = -reach; x <= reach + 1; ++x) {
      float along[3] = {};
      for (int y = -reach; y <= reach + 1; ++y) {
        float sum = 0, change = 0;
        for (int z = -reach; z <= reach + 1; ++z) {
          sum += more(x, y, z) * share(2, z, false);
          change += more(x, y, z) * share(2, z, true);
        }
        along[0] += sum * share(1, y, false);
        along[1] += sum * share(1, y, true);
        along[2] += change * share(1, y, false);
      }
      for (int i = 0; i < 3; ++i) result[i] += along[i] * share(0, x, i == 0);
    }
    return result;
  }
  // What was found a step before counts half.
  void darken(int* color, int64_t share) {
    if (r.opacity <= 0 || share < 32) return;
    std::array<float, 3> here = slope_here();
    const bool goes_on = p == rvox{lit.x + step.x, lit.y + step.y, lit.z + step.z};
    for (int i = 0; i < 3; ++i) here[i] += goes_on ? kept[i] / 2 : 0;
    kept = here;
    lit = p;
    for (int i = 0; i < 3; ++i) here[i] *= static_cast<float>(1 / s.volume->scale[i]);
    const float size = std::sqrt(here[0] * here[0] + here[1] * here[1] + here[2] * here[2]);
    if (size == 0) return;
    const float along = here[0] * float(light.x) + here[1] * float(light.y) + here[2] * float(light.z);
    const int64_t away = 512 - static_cast<int64_t>(std::min(std::abs(along / size) * 512, 512.0F));
    const int64_t dark = std::min<int64_t>((away * r.opacity) >> 10, 512);
    for (int i = 0; i < 3; ++i) color[i] -= static_cast<int>((color[i] * dark) >> 9);
  }

  void trace(const plain_ray& ray, int column, int image_row, rpix* pixel, rvox* hit) {
    const double* const scale = s.volume->scale;
    light = plain_light(r.lightmode, ray.direction, s.right, s.down, s.turned_forward);
    if (r.lightmode == 8) light = s.turned_forward;
    if (r.lightmode != 7 && r.lightmode != 8) {
      light = unit_or_x({light.x * scale[0], light.y * scale[1], light.z * scale[2]});
    }
    p = ray.position;
    step = ray.step;
    if (r.flags & RENDERER_DITHERDEPTH) {
      const int j = (column & 1) + 2 * (image_row & 1);
      p = {p.x + step.x * j / 4, p.y + step.y * j / 4, p.z + step.z * j / 4};
    }
    const int mode = s.volume->type == VOL_RGB ? 12 : r.rendermodenum;
    const int refinements = r.finestep == 1 ? 6 : r.finestep >= 100 ? r.finestep - 100 : r.finestep;
    const double cue = r.light >= 1 ? 0.00390625 / r.light : 1;
    const double far = std::trunc(r.frontcut + r.maxdepth);
    const int64_t limit = far <= 0x7fffff ? static_cast<int64_t>(far) * 256 : INT_MAX;
    int color[3] = {}, alpha = 0, t = 0x8000, last = -1, state = 0;
    const auto add = [&](const int* more, int64_t w) {
      for (int i = 0; i < 3; ++i) color[i] = static_cast<uint16_t>(color[i] + ((more[i] * w) >> 15));
    };
    const auto put = [&](int a) {
      *pixel = {static_cast<uint16_t>(color[0]), static_cast<uint16_t>(color[1]),
                static_cast<uint16_t>(color[2]), static_cast<uint16_t>(a), pixel->depth};
    };
    const auto too_deep = [&] { return (pixel->depth = static_cast<int32_t>(depth())) > limit; };

    for (;; p = {p.x + step.x, p.y + step.y, p.z + step.z}) {
      bool ended = !s.inside(p);
      const int x = p.x >> 16, y = p.y >> 16, z = p.z >> 16;
      if (!ended && s.depth && !(r.flags & RENDERER_NOACCEL)) {
        if (hit->x == -9999) hit->x = -2;
        if (const int j = s.depth(x, y, z); j > 0 && j <= f.farthest_leap) {
          p = {p.x + (j - 1) * step.x, p.y + (j - 1) * step.y, p.z + (j - 1) * step.z};
          continue;
        }
      }
      bool finished = false;
      if (!ended) {
        const int grey = f.grey(x, y, z);
        const clut_class& record = r.classes[f.record(x, y, z)];
        const auto shown_color = [&]() -> const clut_color& {
          return s.color(row, r.finestep ? f.density_columns[v()] : f.columns[grey]);
        };
        const auto behind = [&] { return alpha_here() > 0x8000; };
        const auto dense = [&] { return v() > 0x8000; };
        if (record.opacity == 0 || s.cut(record.options, x, y, z)) continue;
        if (mode == 0 || mode == 9) {
          look_up(x, y, z);
          if (opacity() == 0) continue;
          if (state == 1) {
            if (alpha_here() <= 0x7fff) state = 0;
            continue;
          }
          if (!behind()) continue;
          refine(refinements, behind);
          if (too_deep()) {
            ended = true;
          } else {
            const rvox from = mode == 0 ? p : rvox{p.x & ~0x3fff, p.y & ~0x3fff, p.z & ~0x3fff};
            const vector3 g = difference_around(from);
            *hit = p;
            const int sample_row = row;
            look_up(std::clamp(p.x >> 16, 0, s.norm.width - 1), std::clamp(p.y >> 16, 0, s.norm.height - 1),
                    std::clamp(p.z >> 16, 0, s.norm.depth - 1));
            if (opacity() == 0 || !behind()) row = sample_row;
            state = 1;
            const int64_t op = opacity() & 0xffff, w = (t * op) >> 16;
            if (w == 0) continue;
            const clut_color& c = s.color(row, shade(g, 511 * std::max(0.0, 1 - pixel->depth * cue)));
            const int rgb[] = {c.r, c.g, c.b};
            add(rgb, w);
            t = static_cast<int>(((0xffff - op) * t) >> 16);
            finished = t <= 0xff;
          }
        } else if (mode == 2 || mode == 3) {
          look_up(x, y, z);
          if (opacity() == 0 || !behind()) continue;
          refine(refinements, behind);
          if (too_deep()) {
            ended = true;
          } else {
            const int t_column =
                shade(grooved(mode == 2 ? gaussian_regression() : gaussian_derivative()), 511);
            const clut_color& c = s.color(row, t_column);
            *pixel = {c.r, c.g, c.b, 0xffff, pixel->depth};
            *hit = p;
            return;
          }
        } else if (mode == 1 || mode == 8) {
          const auto found = [&] { return mode == 1 ? dense() : v() + v(step.x, step.y, step.z) > 0x8000; };
          look_up(x, y, z);
          if (!found() || opacity() == 0) continue;
          refine(refinements, found);
          if (too_deep()) {
            ended = true;
          } else {
            pixel->r = static_cast<uint16_t>(row);
            if (mode == 8) pixel->a = 0xffff;
            *hit = p;
            return;
          }
        } else if (mode == 4) {
          if (!dense()) continue;
          refine(refinements, dense);
          if (too_deep()) {
            ended = true;
          } else {
            const int t_column = 511 - shade(grooved(gaussian_derivative()), 511);
            color[0] = color[1] = color[2] = t_column << 7 | t_column >> 2;
            *hit = p;
            finished = true;
          }
        } else if (mode == 5) {
          if (state == 0 && dense()) {
            refine(refinements, dense);
            pixel->depth = static_cast<int32_t>(depth());
            *hit = p;
          } else if (state == 1 && v() < 0x8000) {
            refine(refinements, [&] { return v() < 0x8000; });
          } else {
            continue;
          }
          state = 1 - state;
          const int64_t away = 511 - shade(grooved(gaussian_derivative()), 511);
          color[0] = static_cast<int>(std::min<int64_t>(color[0] + (away * r.opacity >> 5), 0xffff));
          color[1] = color[2] = color[0];
          t = 0;
        } else if (mode == 6) {
          if (too_deep()) {
            ended = true;
          } else {
            look_up(x, y, z);
            const clut_color& c = shown_color();
            const int a = (c.a * opacity() >> 16) & 0xffff;
            if (a <= alpha) continue;
            t = 0x8000 - static_cast<int>(opacity()) / 2;
            *hit = p;
            color[0] = c.r, color[1] = c.g, color[2] = c.b;
            alpha = a;
            ended = a == 0xffff;
          }
        } else if (mode == 7) {
          if (pixel->depth == INT_MAX) pixel->depth = 0;
          if (depth() > limit) {
            ended = true;
          } else {
            look_up(x, y, z);
            const clut_color& c = s.color(row, f.columns[grey]);
            pixel->depth += grey;
            const int rgb[] = {c.r, c.g, c.b};
            for (int i = 0; i < 3; ++i) {
              color[i] = std::min<int>(color[i] + static_cast<int>((int64_t{rgb[i]} * opacity() >> 16) >> 8),
                                       0xffff);
            }
            if (hit->x < 0) {
              *hit = p;
              t = 0;
            }
          }
        } else if (mode == 10 || mode == 11) {
          look_up(x, y, z);
          if (mode == 10) {
            const clut_color& c = shown_color();
            const int64_t a = int64_t{c.a} * opacity() >> 16, w = (t * a) >> 16;
            if (w > state) {
              *hit = p;
              if (too_deep()) ended = true;
              state = static_cast<int>(w);
            } else if (w == 0) {
              continue;
            }
            if (!ended) {
              int rgb[] = {c.r, c.g, c.b};
              darken(rgb, w);
              t = static_cast<int>(((0x10000 - a) * t) >> 16);
              add(rgb, w);
            }
          } else {
            const int ci = r.finestep ? f.density_columns[v()] : f.columns[grey], before = t;
            if (last == -1) last = ci;
            const int direction = last <= ci ? 1 : -1;
            const double m = std::abs(ci - last) + 1;
            pixel->depth = static_cast<int32_t>(depth());
            int local[3] = {};
            for (int i = last;; i += direction) {
              const clut_color& c = s.color(row, i);
              const double own = (int64_t{c.a} * opacity() >> 16) / 65535.0;
              const int64_t a =
                  static_cast<uint16_t>(65535 * (own * (1 / m) + std::pow(own, 8) * (1 - 1 / m)));
              const int64_t w = (a * t) >> 16;
              if (w != 0) {
                local[0] += static_cast<int>((c.r * w) >> 15);
                local[1] += static_cast<int>((c.g * w) >> 15);
                local[2] += static_cast<int>((c.b * w) >> 15);
                t = static_cast<int>((t * (0x10000 - a)) >> 16);
                if (t <= 0xff) break;
              }
              if (i == ci) break;
            }
            last = ci;
            darken(local, before - t);
            add(local, 0x8000);
          }
          finished = !ended && t <= 0xff;
        } else if (mode == 12) {
          if (too_deep()) {
            ended = true;
          } else {
            const std::array<int, 3> bytes = f.bytes(x, y, z);
            for (int i = 0; i < 3; ++i) color[i] = bytes[i] * 0x101;
            *hit = p;
            finished = true;
          }
        }
      }
      if (finished) return put(0xffff);
      if (ended) return put(t <= 256 ? 0xffff : (65536 - 2 * t) & 0xffff);
    }
  }
};

// A view of a small volume with soft blobs in it, whose fields the tests fill.
struct blob_world : view_world {
  const staged_module module;
  std::mt19937 random{1};
  voxelfield* const volume = make_volume("blobs", sizes(23, 17, 13));
  view* const where = add_current("Main");
  renderer* const instance = currenderer;

  int number(int from, int to) { return std::uniform_int_distribution(from, to)(random); }

  blob_world(const char* module_name, const char* type) : module("renderer", module_name) {
    vec_init();
    const auto leaps = volume_block<uint8_t>(volume, "Depth");
    for (size_t i = 0; i < leaps.size(); ++i)
      leaps.data[i] = static_cast<uint8_t>(std::max(number(-9, 2), 0));
    for (int i = 0; i < 256; ++i) volume->classmap[i] = static_cast<uint8_t>(i * 3 + 7);
    volume->scale[1] = 1.5;
    volume->offset[0] = -7;
    matrix_make_turnmatrix(0.3, -0.2, 0.1, volume->turn);
    voxel_make_matrix(volume);

    REQUIRE(renderer_select(nullptr, type, instance) == 0);
    where->width = 37;
    where->height = 29;
    for (int i = 0; i < 512 * 512; ++i) {
      const auto channel = [this] { return static_cast<uint16_t>(number(0, 65535)); };
      instance->clut[i] = {channel(), channel(), channel(), static_cast<uint16_t>(i % 512 * 128)};
    }
    instance->gwindow = {0, 250};
    for (clut_class& record : instance->classes)
      record.opacity = static_cast<uint32_t>(number(0x3000, 0xffff));
    instance->classes[0].opacity = 0;
    look_from({1, 2, 0.5});
  }

  // Calls fill(x, y, z, blob, near) with the number of the nearest blob, from 1 on, and how near it is, up to
  // 260; 0 and 0 between them.
  template <class Fill>
  void each_blob_voxel(Fill&& fill) {
    vector3 centres[6];
    for (vector3& c : centres) c = {double(number(0, 22)), double(number(0, 16)), double(number(0, 12))};
    each_position(volume->size, [&](const ef_vector& p) {
      int blob = 0;
      double most = 0;
      for (int i = 0; i < 6; ++i) {
        const double near = 260 - 45 * length(vector3{double(p[0]), double(p[1]), double(p[2])} - centres[i]);
        if (near > most) {
          most = near;
          blob = i + 1;
        }
      }
      fill(p[0], p[1], p[2], blob, most);
    });
  }

  // At the volume's middle, from a few voxels outside of it.
  void look_from(const vector3& side, double distance = 30) const {
    const vector3 forward = unit_or_x(-side), right = unit_or_x(cross(forward, {0, 0, 1}));
    where->camera = {view_centre_of(volume, nullptr) - distance * forward, forward, right,
                     cross(forward, right)};
  }

  // Calls check(mode) with all modes and some settings each.
  template <class Check>
  void each_mode(Check&& check) const {
    constexpr uint32_t flag_sets[] = {0, RENDERER_SYMPAL | RENDERER_DITHERDEPTH,
                                      RENDERER_INVPAL | RENDERER_NOACCEL};
    for (int mode = 0; mode < 14; ++mode) {
      for (const int finestep : {0, 1, 104}) {
        for (const uint32_t flags : flag_sets) {
          CAPTURE(mode);
          CAPTURE(finestep);
          CAPTURE(flags);
          instance->rendermodenum = mode;
          instance->finestep = finestep;
          instance->flags = flags;
          CHECK(check(mode));
        }
      }
    }
  }

  // Calls check() with the modes that many rays walk through together.
  template <class Check>
  void each_cloud(Check&& check) const {
    for (const int mode : {10, 11}) {
      for (const int finestep : {0, 1}) {
        CAPTURE(mode);
        CAPTURE(finestep);
        instance->rendermodenum = mode;
        instance->finestep = finestep;
        check();
      }
    }
  }
  // And as each kind of processor does it.
  template <class Check>
  void each_processor(Check&& check) const {
    instance->flags = RENDERER_NOACCEL;
    for (int64_t targets = hwy::SupportedTargets(); targets != 0; targets &= targets - 1) {
      const std::string processor = hwy::TargetName(targets & -targets);
      CAPTURE(processor);
      hwy::SetSupportedTargetsForTest(targets & -targets);
      hwy::GetChosenTarget().Update(hwy::SupportedTargets());
      each_cloud([&] { CHECK(check() > 0); });
    }
    hwy::SetSupportedTargetsForTest(0);
    hwy::GetChosenTarget().Update(hwy::SupportedTargets());
  }

  // Returns how many pixels show something.
  int compare_fields(plain_fields* fields, int32_t gradient_distance, double groove) const {
    clut2d_reset(instance);
    if (fields->columns.empty()) fields->columns.assign(clut2d_get(instance), clut2d_get(instance) + 65536);
    if (fields->density_columns.empty()) fields->density_columns = fields->columns;
    return compare_with_plain(
        where, [&](const plain_scene& s, const plain_ray& ray, int x, int y, rpix* pixel, rvox* hit) {
          lit_walk{s, *fields, gradient_distance, groove}.trace(ray, x, y, pixel, hit);
        });
  }
};
