// Every mode against a walk along the rays that takes no shortcut.
#include <set>

#include "modules/renderer_common/plain_rays_testing.h"
#include "view/volumes_in_view.h"

namespace {

constexpr const char* modes[] = {"XYZ", "XYT",  "XYZT2", "SMN", "ZSH", "KES",  "KE",  "GRY",
                                 "MIP", "MiIP", "VFG",   "RGB", "QRG", "REFR", "ZSH2"};

int64_t whole_part(double value) { return static_cast<int64_t>(value); }

struct cast_walk {
  const plain_scene& s;
  const renderer& r = *s.instance;
  const uint16_t* const columns = clut2d_get(s.instance);
  const uint8_t* const overlay = ovllut_get(s.instance);
  rvox p = {}, step = {};
  int64_t light[3] = {};
  rpix* pixel = nullptr;
  rvox* hit = nullptr;
  int64_t t = 0x8000, depth = -1, fade = 0, run_start = 0, run_length = 0;
  int alpha = 0xffff;
  int64_t thickness[3] = {0xffff, 0xffff, 0xffff};
  int c = 0, m = 0, v = 0;

  bool flag(uint32_t f) const { return r.flags & f; }
  int64_t measure() const {
    const int voxel[] = {p.x >> 16, p.y >> 16, p.z >> 16};
    const double eye[] = {s.eye.x, s.eye.y, s.eye.z};
    int64_t sum = 0;
    for (int i = 0; i < 3; ++i) {
      sum += (voxel[i] - static_cast<int64_t>(eye[i])) * static_cast<int64_t>(s.depth_step[i]);
    }
    return std::abs(sum >> 8);
  }
  bool cut() const { return s.cut(r.classes[c].options, p.x >> 16, p.y >> 16, p.z >> 16); }
  bool opaque() const { return r.classes[c].opacity > 0x7fff; }
  int64_t lit() const {
    return light[0] * polartab[v][0] + light[1] * polartab[v][1] + light[2] * polartab[v][2];
  }
  const clut_color& shaded(int base, int* weight) const {
    const int w = polartab[v][3];
    *weight = w >= 256 ? 356 - w : 100;
    if (w >= 256) return s.color(base + 256, 384);
    if (w >= 1) return s.color(base + 256, 2 * w);
    int row = base + 256;
    if (lit() < 0 && !flag(RENDERER_SYMPAL)) row = base;
    if (flag(RENDERER_INVPAL)) row ^= 256;
    return s.color(row, static_cast<int>(std::min<int64_t>(std::abs(lit()) >> 19, 511)));
  }
  void edge(int64_t q, int64_t* color) {
    int64_t e = std::max<int64_t>((1 << 28) - std::abs(lit()), 0) >> 12;
    const int64_t b0 = 5 * q - 25000;
    if (b0 > e) e = (e + b0) / 2;
    e = std::min<int64_t>(e, 65535);
    if (flag(RENDERER_SYMPAL)) {
      color[0] = color[1] = color[2] = e;
      return;
    }
    const clut_color& found = s.color(m + (flag(RENDERER_INVPAL) ? 256 : 0), static_cast<int>(e >> 7));
    color[0] = found.r, color[1] = found.g, color[2] = found.b;
    alpha = found.a;
  }
  static uint16_t limited(int64_t value) { return static_cast<uint16_t>(std::min<int64_t>(value, 65535)); }
  void brighten(const int64_t* color) {
    pixel->r = limited(pixel->r + color[0]);
    pixel->g = limited(pixel->g + color[1]);
    pixel->b = limited(pixel->b + color[2]);
  }
  void mark() {
    pixel->a = static_cast<uint16_t>(alpha);
    pixel->depth = static_cast<int32_t>(depth);
    *hit = p;
  }
  bool finish(int64_t red, int64_t green, int64_t blue) {
    pixel->r = static_cast<uint16_t>(red);
    pixel->g = static_cast<uint16_t>(green);
    pixel->b = static_cast<uint16_t>(blue);
    mark();
    return true;
  }
  bool composite(const clut_color& color, int w, int rounding) {
    alpha = color.a;
    const int64_t channels[] = {color.r, color.g, color.b};
    int64_t more[3];
    for (int i = 0; i < 3; ++i) more[i] = ((channels[i] * fade) >> 16) * ((t >> 7) * w) / 25600;
    brighten(more);
    t -= (t * w + rounding) / 100;
    mark();
    return t <= 255;
  }
  void add_thickness(bool change) {
    if (run_start == 0) return;
    if (run_length == 0) run_length = depth - run_start;
    const int64_t f = (r.opacity * run_length) >> 12;
    if (f < 0) {
      thickness[0] = thickness[1] = thickness[2] = 0;
    } else if (f <= 65535) {
      for (int64_t& channel : thickness) channel = (channel * f) >> 16;
      if (change) t = std::max<int64_t>(t - (f >> 3), 0);
    } else if (change) {
      t = std::max<int64_t>(t - 0x2000, 0);
    }
    brighten(thickness);
  }

  void end() {
    if (hit->x < 0) {
      add_thickness(false);
    } else if (t > 256) {
      add_thickness(true);
      pixel->a = static_cast<uint16_t>(65536 - 2 * t);
    }
  }

  void trace(const plain_ray& ray, rpix* the_pixel, rvox* the_hit) {
    pixel = the_pixel;
    hit = the_hit;
    p = ray.position;
    step = ray.step;
    vector3 direction = ray.direction;
    const vector3 view_direction = unit_or_x(s.forward);
    vector3 l = plain_light(r.lightmode, direction, s.right, s.down, view_direction);
    if (r.lightmode != 7) l = unit_or_x(l);
    if (r.lightmode == 8) l = view_direction;
    const double parts[] = {l.x, l.y, l.z};
    for (int i = 0; i < 3; ++i) {
      light[i] = r.lightmode == 8 ? static_cast<int64_t>(parts[i] * 65536) : fixed16(parts[i]);
    }
    const double far = std::trunc((r.frontcut + r.maxdepth) * 256);
    const int64_t limit = far < INT_MAX ? static_cast<int64_t>(far) : INT_MAX;
    const int64_t fade_step = r.light ? 65536 / r.light : 65536;
    int64_t gmin = whole_part(r.gwindow.min + 0.5), gw = whole_part(r.gwindow.max + 0.5) - gmin;
    if (const volume_metadata* const data = s.volume->metadata; data && data->hu_factor != 0) {
      gmin = std::llrint((r.gwindow.min - data->hu_offset) / data->hu_factor);
      gw = std::llrint((r.gwindow.max - data->hu_offset) / data->hu_factor) - gmin;
    }
    if (gw == 0) gw = 1;
    const std::string mode = r.rendermodenum < 15 ? modes[r.rendermodenum] : "RGB";
    bool moved = false;
    double index = 1;
    int bends = 0;
    std::set<int> seen;

    for (;;) {
      if (!s.inside(p)) return end();
      const int x = p.x >> 16, y = p.y >> 16, z = p.z >> 16;
      const int d = s.depth ? s.depth(x, y, z) : 0;
      c = s.classes ? s.classes(x, y, z) : 0;
      m = s.volume->classmap[c];
      v = s.norm(x, y, z);
      const auto grey_color = [&](int row) -> const clut_color& {
        return s.color(overlay[v] != 0xff ? overlay[v] : row, columns[v]);
      };
      if (d > 0) {
        if (!moved && r.classes[m].opacity != 0 && opaque() && !cut() && c <= 31) {
          const clut_color& color = grey_color(c);
          alpha = color.a;
          depth = measure();
          finish(color.r, color.g, color.b);
          return;
        }
        moved = true;
        int64_t parts256 = int64_t{256} * d;
        if (r.finestep != 0 && d > 1) parts256 = int64_t{256} * (d - 1);
        if (r.finestep != 0 && d == 1) {
          int64_t k = 255;
          const int32_t places[] = {p.x, p.y, p.z}, steps[] = {step.x, step.y, step.z};
          for (int i = 0; i < 3; ++i) {
            if (steps[i] > 0) k = std::min<int64_t>(k, int64_t{~places[i] & 0xffff} * 256 / steps[i]);
            if (steps[i] < 0) k = std::min<int64_t>(k, int64_t{places[i] & 0xffff} * 256 / -steps[i]);
          }
          parts256 = k + 1;
        }
        const auto part = [&](int32_t length) { return static_cast<int32_t>(length * parts256 / 256); };
        p = {p.x + part(step.x), p.y + part(step.y), p.z + part(step.z)};
        continue;
      }
      bool done = false;
      if (r.classes[c].opacity != 0) {
        if (!moved && flag(RENDERER_CUTBORDERS)) {
          alpha = r.cutcolor.a;
          finish(r.cutcolor.r, r.cutcolor.g, r.cutcolor.b);
          return;
        }
        depth = measure();
        if (depth > limit) return end();
        fade = std::min<int64_t>(65536 - (depth >> 8) * fade_step, 65536);
        if (fade < 0) return end();
        const auto faded = [&](int64_t channel) { return (channel * fade) >> 16; };
        const int64_t strength = r.opacity;
        int weight;
        int64_t e[3];
        if (mode == "XYZ" && !cut()) {
          const clut_color& color = shaded(m, &weight);
          const int64_t a = (int64_t{color.a} * r.classes[m].opacity >> 16) & 0xffff;
          if (a != 0) {
            const int64_t k = (((t * a) >> 16) * fade) >> 16;
            t = ((65535 - a) * t) >> 16;
            finish(pixel->r + ((color.r * k) >> 15), pixel->g + ((color.g * k) >> 15),
                   pixel->b + ((color.b * k) >> 15));
            done = t <= 255;
          }
        } else if (mode == "XYT" || mode == "XYZT2") {
          if (opaque() && !cut()) {
            add_thickness(true);
            run_length = 0;
            const clut_color& color = shaded(m, &weight);
            done = composite(color, weight, 0);
            run_start = 0;
          } else if (seen.count(m)) {
            run_length = depth - run_start;
            if (run_length <= 767) {
              run_length = 0;
              run_start = depth;
            }
          } else {
            if (r.classes[m].options & 0x100) {
              const clut_color& color = s.color(m, 384);
              thickness[0] = color.r, thickness[1] = color.g, thickness[2] = color.b;
              run_start = depth;
            }
            const int64_t q = std::max<int64_t>(strength, 0);
            if (mode == "XYT") {
              edge(q, e);
            } else {
              const clut_color& color = shaded(m, &weight);
              e[0] = color.r, e[1] = color.g, e[2] = color.b;
              alpha = color.a;
            }
            for (int64_t& channel : e) channel = (channel * std::min<int64_t>(q, 4095)) >> 12;
            brighten(e);
            pixel->depth = static_cast<int32_t>(depth);
            *hit = p;
            seen.insert(m);
          }
        } else if (mode == "SMN") {
          const vector3 w = vector3{x + 0.5, y + 0.5, z + 0.5} - ray.origin;
          const double distance = length(w - dot(w, direction) * direction);
          const double radius = std::min((v - gmin) * (0.5 / gw), 0.5);
          if (radius > distance) {
            const clut_color& color = s.color(m, static_cast<int>(511 * (1 - distance / radius)));
            alpha = color.a;
            done = finish(faded(color.r), faded(color.g), faded(color.b));
          }
        } else if (mode == "ZSH" || mode == "ZSH2") {
          if (!cut() && opaque()) done = finish(m, 0, 0);
        } else if (mode == "KES") {
          if (!cut() && opaque()) {
            edge(strength, e);
            done = finish(faded(e[0]), faded(e[1]), faded(e[2]));
          }
        } else if (mode == "KE") {
          if (!cut()) {
            const int64_t q = std::clamp<int64_t>((int64_t{r.classes[m].opacity} * strength) >> 14, 0, 65535);
            edge(q, e);
            for (int64_t& channel : e) channel = faded((channel * q) >> 16);
            brighten(e);
            pixel->a = limited(pixel->a + alpha);
            if (pixel->depth == INT_MAX) {
              pixel->depth = static_cast<int32_t>(depth);
              *hit = p;
            }
            t = 0;
          }
        } else if (mode == "GRY" || mode == "MIP" || mode == "MiIP") {
          if (!cut() && opaque()) {
            const clut_color& color = c <= 31 ? grey_color(mode == "GRY" ? m : c) : s.color(m, 448);
            alpha = color.a;
            if (mode == "MiIP" && hit->x < 0) pixel->r = pixel->g = pixel->b = 65535;
            const bool more = color.r > pixel->r || color.g > pixel->g || color.b > pixel->b;
            const bool less = color.r < pixel->r || color.g < pixel->g || color.b < pixel->b;
            if (mode == "GRY" || (mode == "MIP" ? more : less)) finish(color.r, color.g, color.b);
            done = mode == "GRY";
            t = 0;
          }
        } else if (mode == "VFG") {
          if (!cut()) {
            const int64_t percent = std::clamp<int64_t>((v - gmin) * 100 / gw, 0, 100);
            weight = static_cast<int>((percent * r.classes[m].opacity) >> 16);
            if (weight != 0) done = composite(s.color(m, 448), weight, 99);
          }
        } else if (mode == "RGB") {
          if (!cut()) done = finish((c * fade) >> 8, ((v & 0xff) * fade) >> 8, ((v >> 8) * fade) >> 8);
        } else if (mode == "QRG") {
          if (!cut()) {
            const auto column = [&](int i) {
              return static_cast<int>(((((polartab[v][i] + int64_t{4096}) * 8 * fade) >> 16) * 511) >> 16);
            };
            done = finish(s.color(c, column(0)).r, s.color(c, column(1)).g, s.color(c, column(2)).b);
          }
        } else if (mode == "REFR") {
          const double next = c * 0.01;
          if (opaque() && !cut()) {
            const clut_color& color = shaded(c, &weight);
            done = composite(color, weight, 0);
          } else if (next != index) {
            if (++bends > 256) return end();
            const double ratio = next > 0 ? index / next : 0;
            const vector3 into = unit_or_x(matrix_times(s.to_view, direction));
            vector3 n = matrix_times(
                s.to_view, {double(polartab[v][0]), double(polartab[v][1]), double(polartab[v][2])});
            if (length(n) > 0) n = 1 / length(n) * n;
            const vector3 through = dot(into, n) * n, along = ratio * (into - through);
            const double sine = length(along), size = length(through);
            vector3 out = into - 2 * through;
            if (sine <= 1 && ratio != 0) {
              out = along + std::sqrt(1 - sine * sine) * (size > 0 ? 1 / size * through : through);
              index = next;
            }
            direction = unit_or_x(matrix_times(s.to_voxel, out));
            step = {fixed16(direction.x), fixed16(direction.y), fixed16(direction.z)};
            t = (std::min<int64_t>(strength, 4095) * t) >> 12;
            if (t <= 255) return end();
          }
        }
      }
      if (done) return;
      p = {p.x + step.x, p.y + step.y, p.z + step.z};
    }
  }
};

// A view of a small volume with patches of classes, and normals for grey values.
struct marked_world : view_world {
  const staged_module module{"renderer", "zemtal"};
  std::mt19937 random{1};
  view* where = nullptr;
  renderer* instance = nullptr;
  voxelfield* volume = nullptr;

  int number(int from, int to) { return std::uniform_int_distribution(from, to)(random); }

  marked_world() {
    vec_init();
    volume = make_volume("marked", sizes(23, 17, 13));
    const auto norm = volume_block<uint16_t>(volume, "Norm");
    const auto classes = volume_block<uint8_t>(volume, "Class");
    const int kinds[] = {0, 0, 1, 2, 20, 100, 133, 200};
    for (int z = 0; z < 13; ++z) {
      for (int y = 0; y < 17; ++y) {
        for (int x = 0; x < 23; ++x) {
          norm(x, y, z) = static_cast<uint16_t>(number(0, 9) ? number(0, 65159) : number(65160, 65535));
          classes(x, y, z) = static_cast<uint8_t>(kinds[(x / 5 + 3 * (y / 4) + 5 * (z / 4)) % 8]);
        }
      }
    }
    for (int i = 0; i < 256; ++i) volume->classmap[i] = static_cast<uint8_t>(i ^ 1);
    volume->scale[2] = 1.5;
    volume->offset[0] = -7;
    matrix_make_turnmatrix(0.3, -0.2, 0.1, volume->turn);
    voxel_make_matrix(volume);

    where = add_current("Main");
    instance = currenderer;
    REQUIRE(renderer_select(nullptr, "Zemtal", instance) == 0);
    where->width = 37;
    where->height = 29;
    for (int i = 0; i < 512 * 512; ++i) {
      const auto channel = [this] { return static_cast<uint16_t>(number(0, 65535)); };
      instance->clut[i] = {channel(), channel(), channel(), channel()};
    }
    instance->gwindow = {1000, 60000};
    instance->gmark[1] = {20000, 30000};
    ovlclut_recalc(instance);
    for (clut_class& record : instance->classes) {
      record.opacity = static_cast<uint32_t>(number(0, 2) ? number(0x8000, 0xffff) : number(1, 0x7fff));
      if (number(0, 1)) record.options = 0x100;
    }
    instance->classes[0].opacity = 0;
    instance->classes[100].opacity = instance->classes[133].opacity = 0x1000;
    look_from({1, 2, 0.5});
  }

  void look_from(const vector3& side, double distance = 30) {
    const vector3 forward = unit_or_x(-side), right = unit_or_x(cross(forward, {0, 0, 1}));
    where->camera = {view_centre_of(volume, nullptr) - distance * forward, forward, right,
                     cross(forward, right)};
  }

  // The "Depth" field: nothing to leap, the map that rays leap by, or small random leaps.
  void set_leaps(const std::string& kind) {
    const auto depth = volume_block<uint8_t>(volume, "Depth");
    for (size_t i = 0; i < depth.size(); ++i) {
      depth.data[i] = static_cast<uint8_t>(kind == "random" ? std::max(number(-9, 2), 0) : 0);
    }
    if (kind != "map") return;
    voxel_recalc_hide(volume, instance, 0);
    voxel_distances_make(volume, nullptr, nullptr);
  }

  int compare() const {
    return compare_with_plain(where, [](const plain_scene& s, const plain_ray& ray, int, int, rpix* pixel,
                                        rvox* hit) { cast_walk{s}.trace(ray, pixel, hit); });
  }
};

}  // namespace

TEST_CASE_FIXTURE(marked_world, "all modes of the ray caster draw what a plain walk sees") {
  constexpr uint32_t flag_sets[] = {0, RENDERER_SYMPAL, RENDERER_INVPAL, RENDERER_CUTBORDERS};
  instance->cutcolor.a = 0x8000;
  for (const std::string leaps : {"none", "map", "random"}) {
    set_leaps(leaps);
    for (int mode = 0; mode < 16; ++mode) {
      for (const int finestep : {0, 1}) {
        for (const uint32_t flags : flag_sets) {
          CAPTURE(leaps);
          CAPTURE(mode);
          CAPTURE(finestep);
          CAPTURE(flags);
          instance->rendermodenum = mode;
          instance->finestep = finestep;
          instance->flags = flags;
          instance->opacity = mode % 2 ? 1500 : 9000;
          CHECK(compare() > 0);
        }
      }
    }
  }
}

TEST_CASE_FIXTURE(marked_world, "maxima and clouds are drawn without looking at all voxels") {
  std::fill_n(ovllut_get(instance), 65536, 0xff);
  set_leaps("none");
  constexpr vector3 sides[] = {{1, 0, 0}, {-0.1, -1, 0.2}, {0.3, 0.2, 3}, {-2, 1, -1}};
  for (const bool ramps : {false, true}) {
    for (int i = 0; ramps && i < 512 * 512; ++i) {
      const auto grey = static_cast<uint16_t>(i % 512 * 128);
      instance->clut[i] = {grey, grey, static_cast<uint16_t>(i / 512 * 128), 0xffff};
    }
    for (const vector3& side : sides) {
      for (const int mode : {8, 10}) {
        CAPTURE(ramps);
        CAPTURE(side.x);
        CAPTURE(mode);
        instance->rendermodenum = mode;
        look_from(side, side.x > 0 ? 30 : 4);
        CHECK(compare() > 0);
      }
    }
  }
}

TEST_CASE_FIXTURE(marked_world, "pictures follow each field that changes") {
  std::fill_n(ovllut_get(instance), 65536, 0xff);
  for (int i = 0; i < 512 * 512; ++i) {
    const auto grey = static_cast<uint16_t>(i % 512 * 128);
    instance->clut[i] = {grey, grey, grey, 0xffff};
  }
  set_leaps("none");
  extrafield *const classes = volume_getfield_checksize_defpath("Class", EF_U8),
                    *const norm = volume_getfield_checksize_defpath("Norm", EF_U16);
  for (extrafield* const field : {classes, norm}) {
    auto* const bytes = field->plane<uint8_t>();
    std::fill_n(bytes, field->plane_bytes / 2, 0);  // one half is dark, and cannot be seen
    extrafield_changed(field);
  }
  const auto draw = [&] {
    instance->type->renderframe(where, instance, RENDER_NORMAL);
    const picture<rpix> pixels(instance->fields, right_eye.pixels);
    return std::vector<rpix>(pixels.data, pixels.data + pixels.size());
  };
  for (const int mode : {0, 8}) {
    instance->rendermodenum = mode;
    draw();
    for (extrafield* const changed : {classes, norm, classes, norm}) {
      CAPTURE(mode);
      CAPTURE(changed->name);
      auto* const bytes = changed->plane<uint8_t>();
      std::reverse(bytes, bytes + changed->plane_bytes);
      extrafield_changed(changed);
      const std::vector<rpix> one_is_new = draw();
      extrafield_changed(classes);
      extrafield_changed(norm);
      const bool same = draw() == one_is_new;
      CHECK(same);
    }
  }
}

TEST_CASE_FIXTURE(marked_world, "a maximum that loses in two channels gives way to what is weak") {
  volume = make_volume("row", sizes(96, 9, 9));
  voxelfield_set_by_vf(volume);
  set_leaps("none");
  std::fill_n(ovllut_get(instance), 65536, 0xff);
  const auto classes = volume_block<uint8_t>(volume, "Class");
  constexpr clut_color colors[] = {
      {50000, 50000, 50000, 1}, {51000, 0, 0, 2}, {0, 0, 0, 3}, {100, 20000, 100, 4}};
  for (int c = 0; c < 4; ++c) {
    instance->classes[c].opacity = 0xffff;
    std::fill_n(&instance->clut[512 * c], 512, colors[c]);
  }
  for (size_t i = 0; i < classes.size(); ++i) classes.data[i] = static_cast<uint8_t>(i % 96 / 24);
  instance->rendermodenum = 8;
  for (const double side : {-1, 1}) {
    look_from({side, 0.1, 0.05}, 80);
    CHECK(compare() > 0);
  }
}

TEST_CASE_FIXTURE(marked_world,
                  "longer volumes than positions reach look at their beginning as short ones do") {
  std::fill_n(ovllut_get(instance), 65536, 0xff);
  for (int i = 0; i < 512 * 512; ++i) {
    const auto grey = static_cast<uint16_t>(i % 512 * 128);
    instance->clut[i] = {grey, grey, grey, 0xffff};
  }
  instance->classes[0].opacity = 0xffff;
  instance->rendermodenum = 8;
  where->camera = {{20, -15, 10}, {0, 1, 0}, {1, 0, 0}, {0, 0, 1}};
  std::vector<rpix> pictures[2];
  for (const int length : {100, 40000}) {
    volume = make_volume("row", sizes(length, 20, 20));
    voxelfield_set_by_vf(volume);
    set_leaps("none");
    const auto norm = volume_block<uint16_t>(volume, "Norm");
    for (int i = 0; i < 1000; ++i) norm(i % 5 + 16, i / 5 % 10 + 9, i / 50) = 50000;
    instance->type->renderframe(where, instance, RENDER_NORMAL);
    const picture<rpix> pixels(instance->fields, right_eye.pixels);
    pictures[length > 100].assign(pixels.data, pixels.data + pixels.size());
    CHECK(std::ranges::count_if(pictures[length > 100], [](const rpix& pixel) { return pixel.r > 30000; }) >
          20);
  }
  const bool same = pictures[0] == pictures[1];
  CHECK(same);
}

TEST_CASE_FIXTURE(marked_world, "rays leap to visible voxels") {
  const auto run = [&](const char* args) { return run_command(instance->type, "RENDERER_MAKEDIST", args); };
  const auto depth = volume_block<uint8_t>(volume, "Depth"), classes = volume_block<uint8_t>(volume, "Class");
  CHECK(run("?") == "501 Usage: RENDERER_MAKEDIST ([opts])\n");
  CHECK(run("-x") == "501 Usage: RENDERER_MAKEDIST ([opts])\n");
  CHECK(run("") == "301 O.K.\n");
  size_t wrong = 0;
  for (size_t i = 0; i < depth.size(); ++i) wrong += depth.data[i] != (classes.data[i] == 0);
  CHECK(wrong == 0);
  // What was visible before stays marked.
  instance->classes[1].opacity = 0;
  std::vector<uint8_t> before(depth.data, depth.data + depth.size());
  CHECK(run("-o -d") == "301 O.K.\n");
  make_distance_map(before.data(), depth.width, depth.height, depth.depth);
  CHECK(std::equal(before.begin(), before.end(), depth.data));
}
