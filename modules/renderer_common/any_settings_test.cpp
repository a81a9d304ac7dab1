// Whatever scripts write into settings, a frame ends, and nothing is read or written outside its place.
#include "modules/renderer_common/plain_rays_testing.h"

namespace {

struct wild_world : view_world {
  const staged_module modules[4] = {
      {"renderer", "class"}, {"renderer", "flatscan"}, {"renderer", "gradlite"}, {"renderer", "zemtal"}};
  std::mt19937 random{7};

  int number(int from, int to) { return std::uniform_int_distribution(from, to)(random); }
  // Mostly ordinary, but anything is possible.
  double real(double usual) {
    constexpr double odd[] = {0, -1, 1e-300, 1e-9, 0.5, 179, 181, 32767.5, 1e6, 8388608, 1e12, 1e300, -1e300};
    return number(0, 3) ? usual * number(50, 150) / 100 : odd[number(0, 12)];
  }
  vector3 vector(const vector3& usual) { return {real(usual.x), real(usual.y), real(usual.z)}; }
  int32_t integer(int usual) {
    constexpr int32_t odd[] = {0, 1, -1, 2, 16384, 65535, 65536, 1 << 20, -(1 << 20), INT32_MAX, INT32_MIN};
    return number(0, 3) ? usual : odd[number(0, 10)];
  }

  void shake(voxelfield* volume) {
    for (int i = 0; i < 8; ++i) {
      volume->clip.min[i] = integer(0);
      volume->clip.max[i] = integer(volume->size[i]);
    }
    for (int i = 0; i < 3; ++i) {
      volume->scale[i] = number(0, 9) ? 1 : std::max(real(1), 1e-6);
      volume->offset[i] = real(1);
    }
    voxel_make_matrix(volume);
    for (uint8_t& mapped : volume->classmap) mapped = static_cast<uint8_t>(number(0, 255));
    volume->type = number(0, 9) ? VOL_NORMAL : VOL_RGB;
    for (extrafield* field = volume->fields; field; field = field->next) {
      auto* const bytes = field->plane<uint8_t>();
      const int most = number(0, 1) ? 255 : number(0, 3);
      for (size_t i = 0; i < field->plane_bytes; ++i) bytes[i] = static_cast<uint8_t>(number(0, most));
      extrafield_changed(field);
    }
  }

  void shake(view* where) {
    where->width = number(1, 40);
    where->height = number(1, 30);
    where->camera = {vector({5, -20, 5}), vector({0, 1, 0}), vector({1, 0, 0}), vector({0, 0, -1})};
    where->viewturn = vector({1, 1, 1});
    where->zoom = real(45);
    where->aspect = vector({1, 1, 1});
    where->camgeometry = number(0, 5);
    where->scalemeup = integer(1);
    where->fastrender_x = integer(2);
    where->fastrender_y = integer(2);
    where->stereo_mode = number(0, 1);
    where->stereo_base = real(2);
    where->stereo_deg = real(2);
    where->stereo_comp = real(0.1);
    where->viewflags = number(0, 1) * VIEW_DYNFASTRENDER;
    where->vwinorigin = vector({0.5, 0.5, 0});
    where->mosaic_x = integer(number(1, 5));
    where->mosaic_y = integer(1);
    where->mosaic_dx = integer(0);
    where->mosaic_dy = integer(1);
    for (int32_t& step : where->mosaic_delta.v) step = integer(number(0, 1));
  }

  void shake(renderer* instance) {
    instance->rendermodenum = number(0, 20);
    instance->finestep = integer(number(0, 120));
    instance->flags = static_cast<uint32_t>(number(0, 63));
    instance->lightmode = integer(number(0, 9));
    instance->light = integer(1500);
    instance->opacity = integer(1500);
    instance->frontcut = real(0);
    instance->maxdepth = real(1e6);
    instance->postflags = static_cast<uint32_t>(number(0, 7));
    instance->gwindow = {real(100), real(200)};
    instance->gmark[number(0, 6)] = {real(100), real(200)};
    for (int i = 0; i < 8; ++i) {
      instance->clip.min[i] = integer(0);
      instance->clip.max[i] = integer(INT32_MAX);
      instance->selectedpoint[i] = integer(0);
    }
    for (clut_class& record : instance->classes) {
      record.opacity = static_cast<uint32_t>(integer(number(0, 65535)));
      record.options = static_cast<uint32_t>(integer(0));
    }
    strcpy(instance->laminas[0], "wall");
    ovlclut_recalc(instance);
  }
};

}  // namespace

TEST_CASE_FIXTURE(wild_world, "any settings make a frame that ends") {
  vec_init();
  view* const where = add_current("Main");
  lamina* const plane = lamina_add(lamina_create("wall"));
  for (int round = 0; round < 3000; ++round) {
    if (round % 100 == 0) {
      volume_world::clear();
      make_volume("small", sizes(number(1, 20), number(1, 20), number(1, 20), number(1, 3)));
    }
    plane->normal = vector({1, 1, 1});
    plane->distance = real(5);
    shake(curvoxelfield);
    shake(where);
    shake(currenderer);
    constexpr const char* types[] = {"Class", "Greyplane12", "Grey", "Greyplane", "gradlite", "Zemtal"};
    renderer_select(nullptr, types[round % 6], currenderer);
    currenderer->changed = RENDERER_CHANGED;
    global_config.threads = number(0, 8);
    view_render_view(where);
  }
  CHECK(picture<rpix>(currenderer->fields, right_eye.pixels).has_size(where->width, where->height));
  lamina_del(plane);
  lamina_destroy(plane);
}
