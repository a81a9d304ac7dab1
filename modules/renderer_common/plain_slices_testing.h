// Slices as they are told: each pixel by itself, each sample asked whether it lies in the volume.
#pragma once

#include "modules/renderer_common/plain_rays_testing.h"
#include "processing/deformation.h"

struct plain_slice_fields {
  std::function<int(const voxels<uint16_t>& norm, int x, int y, int z)> grey;
  std::function<int(const voxels<uint16_t>& norm, const voxels<uint8_t>& classes, int x, int y, int z)>
      record;
  int tolerance = 20;
  bool raw_rows = false;
};

class plain_slices {
 public:
  plain_slices(view* where, const plain_slice_fields& fields)
      : s(where, 0), v(*where), r(*s.instance), f(fields) {}

  // The pixel and the voxel that it shows.
  void draw(int column, int row, rpix* pixel, rvox* hit) {
    *pixel = rpix_nopix;
    *hit = rvox_novox;
    const int width = v.width / v.mosaic_x, height = v.height / v.mosaic_y;
    if (width == 0 || height == 0 || column >= width * v.mosaic_x || row >= height * v.mosaic_y) return;
    const int number = (row / height - v.mosaic_dy) * v.mosaic_x + column / width - v.mosaic_dx;
    const voxelfield& volume = *s.volume;
    ef_vector place = r.selectedpoint;
    ef_vector_clip(&place, &volume.clip.min, &volume.clip.max);
    for (int i = 3; i < 8; ++i) {
      place[i] += number * v.mosaic_delta[i];
      if (place[i] < volume.clip.min[i] || place[i] >= std::min(volume.clip.max[i], volume.size[i])) return;
    }
    norm = volume_block<uint16_t>(s.volume, "Norm", place);
    classes = volume_block<uint8_t>(s.volume, "Class", place);

    const vector3 right = matrix_times(s.to_voxel, 1 / (v.zoom * v.aspect.x) * v.vright);
    const vector3 down = matrix_times(s.to_voxel, 1 / (v.zoom * v.aspect.y) * v.vdown);
    ahead = matrix_times(s.to_voxel, v.vdir);
    const vector3 corner = matrix_times(s.to_voxel, v.vpos) + s.offset - width * v.vwinorigin.x * right -
                           height * v.vwinorigin.y * down;
    const double k = number;
    middle = corner + k * v.mosaic_delta[0] * right + (k * v.mosaic_delta[1] + row % height) * down +
             k * v.mosaic_delta[2] * ahead;
    step = right;
    x = column % width;

    const rvox at = position(0);
    int voxel[] = {at.x >> 16, at.y >> 16, at.z >> 16};
    bool dimmed = false;
    for (int i = 0; i < 3; ++i) {
      if (voxel[i] < std::max(volume.clip.min[i], 0) ||
          voxel[i] >= std::min(volume.clip.max[i], volume.size[i]))
        return;
      dimmed |= voxel[i] < r.clip.min[i] || voxel[i] >= r.clip.max[i];
    }
    *hit = at;
    const int record = f.record(norm, classes, voxel[0], voxel[1], voxel[2]);
    dimmed |=
        r.classes[record].opacity == 0 || s.cut(r.classes[record].options, voxel[0], voxel[1], voxel[2]);
    int class_row = volume.classmap[record];
    if (f.raw_rows && r.flags & RENDERER_MOVECLASS) {
      deformstack_apply(voxel);
      const bool there = contains(classes, {voxel[0], voxel[1], voxel[2]});
      class_row = there ? f.record(norm, classes, voxel[0], voxel[1], voxel[2]) : 0;
    }
    if (r.flags & RENDERER_SYMPAL) class_row = volume.classmap[0];
    if (r.flags & RENDERER_INVPAL) class_row += 256;
    uint32_t opacity = r.classes[class_row].opacity;
    if (opacity == 0) {
      opacity = 0xffff;
      dimmed = true;
    }
    const int grey = value(at);
    const uint8_t marked = ovllut_get(s.instance)[grey];
    const int shown_row = class_row % 256 < 32 && marked != 0xff ? marked : class_row;
    const clut_color& color = s.color(shown_row, clut2d_get(s.instance)[grey]);
    *pixel = {color.r, color.g, color.b, static_cast<uint16_t>(color.a * opacity >> 16), 0};
    if (dimmed) pixel->a >>= 2;
  }

 private:
  rvox position(double units) const {
    const vector3 p = middle + units * ahead + x * step;
    return {fixed16(p.x), fixed16(p.y), fixed16(p.z)};
  }
  // Of the sample at a position; -1 outside the volume.
  int sample(const rvox& p) const {
    const int32_t places[] = {p.x, p.y, p.z};
    int low[3], high[3], share[3];
    for (int i = 0; i < 3; ++i) {
      const int size = s.volume->size[i];
      if (places[i] < 0 || places[i] >> 16 >= size) return -1;
      const int32_t centre = std::max(places[i] - 0x8000, 0);
      low[i] = centre >> 16;
      high[i] = std::min(low[i] + 1, size - 1);
      share[i] = centre & 0xffff;
    }
    if (r.finestep == 0) return f.grey(norm, p.x >> 16, p.y >> 16, p.z >> 16);
    const auto mix = [](uint32_t a, uint32_t b, uint32_t part) {
      return (a * (65536 - part) + b * part) >> 16;
    };
    const auto along_x = [&](int j, int k) {
      return mix(f.grey(norm, low[0], j, k), f.grey(norm, high[0], j, k), share[0]);
    };
    const auto plane = [&](int k) { return mix(along_x(low[1], k), along_x(high[1], k), share[1]); };
    return static_cast<int>(mix(plane(low[2]), plane(high[2]), share[2]));
  }
  int value(const rvox& at) const {
    const double thickness = r.maxdepth + 0.5;
    const int t = thickness < 1001 ? static_cast<int>(thickness) : 0;
    const int own = f.grey(norm, at.x >> 16, at.y >> 16, at.z >> 16);
    int most = 0, least = 65535;
    for (int k = 1; k <= t + 1; ++k) {
      const int grey = sample(position(k - t / 2.0));
      most = std::max(most, grey);
      if (grey >= 0) least = std::min(least, grey);
    }
    int climbed = own;
    for (const int direction : {-1, 1}) {
      int best = own;
      for (int k = 1; k <= t; ++k) {
        const int grey = sample(position(direction * k));
        if (grey >= 0 && best - grey > f.tolerance) break;
        best = std::max(best, grey);
      }
      climbed = std::max(climbed, best);
    }
    const int all[] = {sample(at), most, least, climbed};
    return r.rendermodenum < 4 ? all[r.rendermodenum] : 0;
  }

  const plain_scene s;
  const view& v;
  const renderer& r;
  const plain_slice_fields& f;
  voxels<uint16_t> norm;
  voxels<uint8_t> classes;
  vector3 middle, step, ahead;
  int x = 0;
};

// A series of small volumes with random voxels, and all that changes a slice.
struct slice_world : view_world {
  const staged_module module;
  std::mt19937 random{3};
  voxelfield* const volume = make_volume("series", sizes(19, 15, 11, 3));
  view* const where = add_current("Main");
  renderer* const instance = currenderer;

  int number(int from, int to) { return std::uniform_int_distribution(from, to)(random); }

  slice_world(const char* module_name, const char* type) : module("renderer", module_name) {
    vec_init();
    for (const char* const name : {"Norm", "Class"}) {
      extrafield* const field = extrafield_get_byname(&volume->fields, name);
      for (int t = 0; t < 3; ++t) {
        for (size_t i = 0; i < field->plane_bytes; ++i)
          field->plane<uint8_t>(t)[i] = static_cast<uint8_t>(number(0, 40));
      }
    }
    for (int i = 0; i < 256; ++i) volume->classmap[i] = static_cast<uint8_t>(i * 3 + 7);
    volume->scale[1] = 1.5;
    matrix_make_turnmatrix(0.3, -0.2, 0.1, volume->turn);
    voxel_make_matrix(volume);
    REQUIRE(renderer_select(nullptr, type, instance) == 0);
    where->width = 47;
    where->height = 38;
    where->zoom = 2;
    where->vwinorigin = {0.5, 0.5, 0};
    where->viewflags = VIEW_CENTERED;
    const vector3 forward = unit_or_x({0.2, 1, -0.3}), right = unit_or_x(cross(forward, {0, 0, 1}));
    where->camera = {view_centre_of(volume, nullptr), forward, right, cross(forward, right)};
    for (int i = 0; i < 512 * 512; ++i) {
      const auto channel = [this] { return static_cast<uint16_t>(number(0, 65535)); };
      instance->clut[i] = {channel(), channel(), channel(), channel()};
    }
    for (clut_class& record : instance->classes)
      record.opacity = static_cast<uint32_t>(number(0, 9) ? 0xffff : 0);
    instance->gwindow = {0, 10000};
    instance->gmark[2] = {3000, 4000};
    ovlclut_recalc(instance);
  }

  // How many pixels show something.
  int compare(const plain_slice_fields& fields) const {
    instance->type->renderframe(where, instance, RENDER_NORMAL);
    const picture<rpix> pixels(instance->fields, right_eye.pixels);
    const picture<rvox> hits(instance->fields, right_eye.hits);
    plain_slices plain(where, fields);
    int shown = 0, wrong = 0;
    for (int y = 0; y < where->height; ++y) {
      for (int x = 0; x < where->width; ++x) {
        rpix pixel;
        rvox hit;
        plain.draw(x, y, &pixel, &hit);
        shown += hit != rvox_novox;
        if (pixel == pixels(x, y) && hit == hits(x, y)) continue;
        if (wrong++ > 2) continue;
        CAPTURE(x);
        CAPTURE(y);
        CHECK(hits(x, y).x == hit.x);
        CHECK(int{pixels(x, y).r} == int{pixel.r});
        CHECK(int{pixels(x, y).a} == int{pixel.a});
      }
    }
    CHECK(wrong == 0);
    return shown;
  }

  // With all modes, flags and tiles.
  void compare_all(const plain_slice_fields& fields) {
    lamina* const plane = lamina_add(lamina_create("wall"));
    plane->normal = {1, 0, 0};
    plane->distance = view_centre_of(volume, nullptr).x;
    strcpy(instance->laminas[1], "wall");
    instance->classes[9].options = instance->classes[2].options = 0x20000;
    const struct {
      int columns, rows, dx;
      ef_vector delta;
    } mosaics[] = {{1, 1, 0, {}}, {3, 2, 1, {{1, -2, 3}}}, {4, 1, 1, {{0, 0, 0, 1}}}, {100, 1, 0, {}}};
    constexpr uint32_t flags[] = {0, RENDERER_SYMPAL, RENDERER_INVPAL | RENDERER_MOVECLASS};
    for (int mode = 0; mode < 4; ++mode) {
      for (const auto& mosaic : mosaics) {
        for (const int finestep : {0, 1}) {
          CAPTURE(mode);
          CAPTURE(mosaic.columns);
          CAPTURE(finestep);
          instance->rendermodenum = mode;
          instance->finestep = finestep;
          instance->flags = flags[(mode + mosaic.columns) % 3];
          instance->maxdepth = mosaic.rows == 2 ? 4.2 : 1e6;
          instance->selectedpoint[3] = mode % 2;
          instance->clip.min[0] = mosaic.dx * 4;
          volume->clip = {{{mode, 0, 0, mode / 2}}, sizes(18, 99, 99, 99)};
          where->mosaic_x = mosaic.columns;
          where->mosaic_y = mosaic.rows;
          where->mosaic_dx = mosaic.dx;
          where->mosaic_delta = mosaic.delta;
          CHECK((compare(fields) > 100) == (mosaic.columns < 100));
        }
      }
    }
    lamina_del(plane);
    lamina_destroy(plane);
  }
};
