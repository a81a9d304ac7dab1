// Every mode against a walk along the rays that takes no shortcut.
#include "modules/renderer_common/plain_rays_testing.h"

namespace {

// Values between voxel centres, from the eight voxels around.
uint32_t between_voxels(const voxels<uint8_t>& field, const rvox& p) {
  const int32_t places[] = {p.x, p.y, p.z};
  const int sizes[] = {field.width, field.height, field.depth};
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

struct class_walk {
  const plain_scene& s;
  const int32_t distance;
  const double groove;
  const renderer& r = *s.instance;
  const uint16_t* const columns = clut2d_get(s.instance);
  const int inverted = r.flags & RENDERER_INVPAL ? 256 : 0;
  int row = s.volume->classmap[0] + inverted;
  rvox p = {}, step = {};
  vector3 light = {};

  uint32_t v(int dx = 0, int dy = 0, int dz = 0) const {
    return between_voxels(s.classes, {p.x + dx, p.y + dy, p.z + dz});
  }
  void look_up(int x, int y, int z) {
    if (!(r.flags & RENDERER_SYMPAL)) row = s.volume->classmap[s.norm(x, y, z) >> 12] + inverted;
  }
  const clut_color& entry(uint32_t value) const { return s.color(row, columns[value]); }
  uint32_t opacity() const { return r.classes[row].opacity; }
  int64_t depth() const {
    const auto along = [](int32_t place, double eye, double length) {
      return (place - static_cast<int64_t>(std::nearbyint(eye * 65536))) * static_cast<int64_t>(length);
    };
    return (along(p.x, s.eye.x, s.depth_step[0]) + along(p.y, s.eye.y, s.depth_step[1]) +
            along(p.z, s.eye.z, s.depth_step[2])) >>
           24;
  }
  void refine(int count, int alpha) {
    for (int k = 1; k < count; ++k) {
      const int sign = alpha > 0x8000 ? -1 : 1;
      p = {p.x + sign * (step.x >> k), p.y + sign * (step.y >> k), p.z + sign * (step.z >> k)};
      alpha = entry(v()).a;
    }
  }
  vector3 forward_difference(const rvox& from, uint32_t middle) const {
    const auto value = [&](int x, int y, int z) {
      return double(between_voxels(s.classes, {from.x + x, from.y + y, from.z + z})) - middle;
    };
    return {value(distance, 0, 0) * (1 / s.volume->scale[0]),
            value(0, distance, 0) * (1 / s.volume->scale[1]),
            value(0, 0, distance) * (1 / s.volume->scale[2])};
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
          const voxels<uint8_t>& c = s.classes;
          if (x < 0 || y < 0 || z < 0 || x >= c.width || y >= c.height || z >= c.depth) continue;
          const vector3 out = vector3{double(x), double(y), double(z)} - place;
          const double far = length(out), w = std::exp(-far * far / 2) * (c(x, y, z) - 32768.0);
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
  void darken(int* color, uint32_t middle) const {
    if (r.opacity <= 0) return;
    const double facing = std::trunc(512 * dot(unit_or_x(forward_difference(p, middle)), light));
    const int64_t away = std::max<int64_t>(512 - static_cast<int64_t>(std::abs(facing)), 0);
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
        if (const int j = s.depth(x, y, z)) {
          p = {p.x + (j - 1) * step.x, p.y + (j - 1) * step.y, p.z + (j - 1) * step.z};
          continue;
        }
      }
      bool finished = false;
      if (!ended) {
        const int norm = s.norm(x, y, z), grey = norm & 0xfff;
        const clut_class& record = r.classes[norm >> 12];
        if (record.opacity == 0 || s.cut(record.options, x, y, z)) continue;
        if (mode == 0 || mode == 9) {
          look_up(x, y, z);
          if (opacity() == 0) continue;
          const int a = entry(v()).a;
          if (state == 1) {
            if (a <= 0x7fff) state = 0;
            continue;
          }
          if (a <= 0x8000) continue;
          refine(refinements, a);
          if (too_deep()) {
            ended = true;
          } else {
            const uint32_t middle = v();
            const rvox from = mode == 0 ? p : rvox{p.x & ~0x3fff, p.y & ~0x3fff, p.z & ~0x3fff};
            const vector3 g = forward_difference(from, middle);
            *hit = p;
            const int sample_row = row;
            look_up(std::clamp(p.x >> 16, 0, s.norm.width - 1), std::clamp(p.y >> 16, 0, s.norm.height - 1),
                    std::clamp(p.z >> 16, 0, s.norm.depth - 1));
            if (opacity() == 0) row = sample_row;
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
          const int a = entry(v()).a;
          if (a <= 0x8000) continue;
          refine(refinements, a);
          if (too_deep()) {
            ended = true;
          } else {
            look_up(x, y, z);
            if (opacity() == 0) continue;
            const int t_column =
                shade(grooved(mode == 2 ? gaussian_regression() : gaussian_derivative()), 511);
            const clut_color& c = s.color(row, t_column);
            *pixel = {c.r, c.g, c.b, 0xffff, pixel->depth};
            *hit = p;
            return;
          }
        } else if (mode == 6) {
          if (too_deep()) {
            ended = true;
          } else {
            const uint32_t value = r.finestep ? v() : grey;
            look_up(x, y, z);
            const clut_color& c = entry(value);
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
            const clut_color& c = entry(grey);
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
          const uint32_t value = r.finestep ? v() : grey;
          look_up(x, y, z);
          if (mode == 10) {
            const clut_color& c = entry(value);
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
              darken(rgb, value);
              t = static_cast<int>(((0x10000 - a) * t) >> 16);
              add(rgb, w);
            }
          } else {
            const int ci = columns[value];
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
            darken(local, value);
            add(local, 0x8000);
          }
          finished = !ended && t <= 0xff;
        } else if (mode == 12) {
          if (too_deep()) {
            ended = true;
          } else {
            color[0] = s.volume->classmap[norm >> 12] * 0x101;
            color[1] = (norm & 0xff) * 0x101;
            color[2] = (grey >> 8) * 0x101;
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

// A view of a small tagged volume with soft blobs in it.
struct tagged_world : view_world {
  const staged_module module{"renderer", "class"};
  std::mt19937 random{1};
  view* where = nullptr;
  renderer* instance = nullptr;
  voxelfield* volume = nullptr;

  int number(int from, int to) { return std::uniform_int_distribution(from, to)(random); }

  tagged_world() {
    vec_init();
    volume = make_volume("tagged", sizes(23, 17, 13));
    const auto norm = volume_block<uint16_t>(volume, "Norm");
    const auto density = volume_block<uint8_t>(volume, "Class"),
               leaps = volume_block<uint8_t>(volume, "Depth");
    vector3 centres[6];
    for (vector3& c : centres) c = {double(number(0, 22)), double(number(0, 16)), double(number(0, 12))};
    for (int z = 0; z < 13; ++z) {
      for (int y = 0; y < 17; ++y) {
        for (int x = 0; x < 23; ++x) {
          double most = 0;
          for (int i = 0; i < 6; ++i) {
            const double near = 260 - 45 * length(vector3{double(x), double(y), double(z)} - centres[i]);
            if (near <= most) continue;
            most = near;
            norm(x, y, z) = static_cast<uint16_t>((i + 1) << 12 | static_cast<int>(near) * 15);
          }
          leaps(x, y, z) = static_cast<uint8_t>(std::max(number(-9, 2), 0));
          density(x, y, z) = static_cast<uint8_t>(std::min(most, 255.0));
        }
      }
    }
    for (int i = 0; i < 256; ++i) volume->classmap[i] = static_cast<uint8_t>(i * 3 + 7);
    volume->scale[1] = 1.5;
    volume->offset[0] = -7;
    matrix_make_turnmatrix(0.3, -0.2, 0.1, volume->turn);
    voxel_make_matrix(volume);

    where = add_current("Main");
    instance = currenderer;
    REQUIRE(renderer_select(nullptr, "Class", instance) == 0);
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

  // At the volume's middle, from a few voxels outside of it.
  void look_from(const vector3& side, double distance = 30) {
    const vector3 forward = unit_or_x(-side), right = unit_or_x(cross(forward, {0, 0, 1}));
    where->camera = {view_centre_of(volume, nullptr) - distance * forward, forward, right,
                     cross(forward, right)};
  }

  int compare(int32_t gradient_distance = 65536, double groove = -1) const {
    return compare_with_plain(
        where, [=](const plain_scene& s, const plain_ray& ray, int x, int y, rpix* pixel, rvox* hit) {
          class_walk{s, gradient_distance, groove}.trace(ray, x, y, pixel, hit);
        });
  }
};

}  // namespace

TEST_CASE_FIXTURE(tagged_world, "all modes of the class renderer draw what a plain walk sees") {
  constexpr uint32_t flag_sets[] = {0, RENDERER_SYMPAL | RENDERER_DITHERDEPTH,
                                    RENDERER_INVPAL | RENDERER_NOACCEL};
  for (int mode = 0; mode < 13; ++mode) {
    const bool draws = mode != 1 && mode != 4 && mode != 5 && mode != 8;
    for (const int finestep : {0, 1, 104}) {
      for (const uint32_t flags : flag_sets) {
        CAPTURE(mode);
        CAPTURE(finestep);
        CAPTURE(flags);
        instance->rendermodenum = mode;
        instance->finestep = finestep;
        instance->flags = flags;
        CHECK((compare() > 0) == draws);
      }
    }
  }
}

TEST_CASE_FIXTURE(tagged_world, "rays of every kind of camera, from all sides and from inside") {
  instance->rendermodenum = 0;
  instance->finestep = 1;
  constexpr vector3 sides[] = {{1, 0, 0}, {-0.1, -1, 0.2}, {0.3, 0.2, 3}, {-2, 1, -1}};
  for (int geometry = 0; geometry < 5; ++geometry) {
    int shown = 0;
    where->zoom = geometry == 4 ? 2 : 45;  // the last one takes degrees for lengths
    for (const vector3& side : sides) {
      for (const double distance : {40, 3}) {
        CAPTURE(geometry);
        CAPTURE(side.x);
        CAPTURE(distance);
        look_from(side, distance);
        where->camgeometry = geometry;
        where->stereo_mode = side.x > 0 ? 1 : 0;
        where->stereo_base = 2;
        where->stereo_deg = 3;
        where->stereo_comp = 0.05;
        instance->lightmode = (geometry * 2 + (distance > 9 ? 1 : 0)) % 10;
        instance->frontcut = geometry == 3 ? 4 : 0;
        shown += compare();
      }
    }
    CHECK(shown > 0);
  }
}

TEST_CASE_FIXTURE(tagged_world, "normals with grooves and other distances") {
  const auto set = [&](const char* name, const char* value) { run_command(instance->type, name, value); };
  set("CLASS_GRADPLACE", "30000");
  set("CLASS_GROOVE", "0.4");
  for (const int mode : {0, 2, 3, 10}) {
    instance->rendermodenum = mode;
    CHECK(compare(30000, 0.4) > 0);
  }
  set("CLASS_GRADPLACE", "65536");
  set("CLASS_GROOVE", "-1");
}

TEST_CASE_FIXTURE(tagged_world, "cut planes, clip boxes and depth limits") {
  lamina* const plane = lamina_add(lamina_create("wall"));
  plane->normal = unit_or_x({1, 0.3, 0.2});
  plane->distance = dot(plane->normal, view_centre_of(volume, nullptr));
  strcpy(instance->laminas[3], "wall");
  int before = 0;
  for (const int limit : {0, 1, 2, 3}) {
    CAPTURE(limit);
    if (limit == 1) {
      for (clut_class& record : instance->classes) record.options = 0x80000;
    }
    if (limit == 2) volume->clip = {{{4, 0, 3}}, sizes(99, 12, 9)};
    if (limit == 3) instance->maxdepth = 31;
    int shown = 0;
    for (const int mode : {0, 6, 7, 10}) {
      instance->rendermodenum = mode;
      shown += compare();
    }
    CHECK(shown > 0);
    if (limit > 0) CHECK(shown < before);
    before = shown;
  }
  lamina_del(plane);
  lamina_destroy(plane);
}

TEST_CASE_FIXTURE(tagged_world, "previews repeat the pixels that they leave out") {
  const auto draw = [&](int quality) {
    instance->type->renderframe(where, instance, quality);
    const picture<rpix> pixels(instance->fields, "RB right");
    return std::vector<rpix>(pixels.data, pixels.data + pixels.size());
  };
  instance->rendermodenum = 6;
  const std::vector<rpix> full = draw(RENDER_NORMAL);
  where->fastrender_x = 3;
  where->fastrender_y = 2;
  const std::vector<rpix> preview = draw(RENDER_PREVIEW);
  bool same = true;
  for (int y = 0; y < where->height; ++y) {
    for (int x = 0; x < where->width; ++x) {
      same &= preview[y * where->width + x] == full[(y - y % 2) * where->width + x - x % 3];
    }
  }
  CHECK(same);
  CHECK(draw(RENDER_NORMAL) == full);
}

TEST_CASE_FIXTURE(tagged_world, "rays leap to where surfaces can be") {
  const auto run = [&](const char* args) { return run_command(instance->type, "CLASS_MAKEDIST", args); };
  CHECK(run("") == "501 Usage: CLASS_MAKEDIST accel\n");
  CHECK(run("2") == "506 Parameter 1 (accel=0/1) invalid\n");
  CHECK(run("1") == "301 O.K.\n");
  const auto norm = volume_block<uint16_t>(volume, "Norm");
  const auto density = volume_block<uint8_t>(volume, "Class"), depth = volume_block<uint8_t>(volume, "Depth");
  const auto opaque = [&](int x, int y, int z) {
    if (x < 0 || y < 0 || z < 0 || x >= depth.width || y >= depth.height || z >= depth.depth) return false;
    const int tag = norm(x, y, z) >> 12, row = volume->classmap[tag];
    return instance->classes[tag].opacity != 0 &&
           instance->clut[512 * row + clut2d_get(instance)[density(x, y, z)]].a > 0x8000;
  };
  std::vector<uint8_t> expected(depth.size(), 1);
  const auto each_near = [&](int x, int y, int z, auto&& body) {
    for (int k = z - 1; k <= z + 1; ++k) {
      for (int j = y - 1; j <= y + 1; ++j) {
        for (int i = x - 1; i <= x + 1; ++i) body(i, j, k);
      }
    }
  };
  each_position(volume->size, [&](const ef_vector& p) {
    each_near(p[0], p[1], p[2], [&](int x, int y, int z) {
      if (opaque(x, y, z) != opaque(p[0], p[1], p[2])) expected[volume->index(p[0], p[1], p[2])] = 0;
    });
  });
  make_distance_map(expected.data(), depth.width, depth.height, depth.depth);
  size_t wrong = 0, near = 0;
  for (size_t i = 0; i < depth.size(); ++i) {
    wrong += depth.data[i] != std::max(expected[i] - 1, 0);
    near += depth.data[i] == 0;
  }
  CHECK(wrong == 0);
  CHECK((near > 100 && near < depth.size()));

  // Where all is opaque, only the volume's faces can be seen.
  for (int i = 0; i < 512 * 512; ++i) instance->clut[i].a = 0xffff;
  for (clut_class& record : instance->classes) record.opacity = 0xffff;
  run("1");
  each_position(volume->size, [&](const ef_vector& p) {
    int inside = 99;
    for (int i = 0; i < 3; ++i) inside = std::min({inside, p[i], volume->size[i] - 1 - p[i]});
    wrong += depth(p[0], p[1], p[2]) != std::max(inside - 1, 0);
  });
  CHECK(wrong == 0);
  CHECK(run("0") == "301 O.K.\n");
  CHECK(std::all_of(depth.data, depth.data + depth.size(), [](uint8_t d) { return d == 0; }));
}
