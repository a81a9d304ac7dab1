#include <algorithm>
#include <cmath>
#include <span>

#include "core/paths.h"
#include "gui/font.h"
#include "modules/renderer_common/plain_rays_testing.h"
#include "objects/mesh.h"
#include "view/render.h"

namespace {

struct chart_world : view_world {
  const staged_module module{"renderer", "plot"};
  voxelfield* const volume = make_volume("any", sizes(4, 4, 4));
  view* const where = add_current("Main");
  renderer* const instance = currenderer;
  font* const letters = make_letters();

  chart_world() {
    REQUIRE(renderer_select(nullptr, "plot", instance) == 0);
    where->width = 400;
    where->height = 300;
  }
  ~chart_world() {
    mesh_exit();
    font_unregister(letters);
    font_free(letters);
  }
  // Every character fills its cell of 4 x 8 pixels, but for the first column.
  static font* make_letters() {
    font* const made = font_alloc();
    font_glyphs& glyphs = made->glyphs;
    glyphs = {
        .width = 4, .height = 8, .xspacing = 4, .yspacing = 8, .glyph_bytes = 8, .row_bytes = 1, .bits = {}};
    glyphs.bits.assign(size_t{256} * 8, 0x70);
    std::fill_n(&glyphs.bits[size_t{' '} * 8], 8, 0);
    REQUIRE(font_register(made) == 0);
    return made;
  }
  static MirelMesh* add_curve(const char* view_name, const std::vector<vector3>& points) {
    auto* const mesh = new MirelMesh;
    for (const vector3& point : points) mesh->addVertexLine(point);
    zt_strncpy(mesh->lockview, view_name, sizeof mesh->lockview);
    mesh->color = {0, 0xffff, 0, 0xffff};
    return mesh;
  }
  picture<rpix> draw() const {
    instance->type->renderframe(where, instance, RENDER_NORMAL);
    return {instance->fields, right_eye.pixels};
  }
  static char color(const rpix& pixel) {
    const bool r = pixel.r > 0x8000, g = pixel.g > 0x8000, b = pixel.b > 0x8000;
    return r && g && b ? 'w' : g ? 'g' : r ? 'r' : b ? 'b' : '.';
  }
  static int count(const picture<rpix>& pixels, char wanted) {
    int found = 0;
    for (size_t i = 0; i < pixels.size(); ++i) found += color(pixels.data[i]) == wanted;
    return found;
  }
};

// Ticks below the frame and to its left: rows and columns of the frame follow from the font.
constexpr int top = 16, bottom = 300 - 32, right = 400 - 8;

int ticks_below(const picture<rpix>& pixels) {
  int found = 0;
  for (int x = 12; x < pixels.width; ++x) found += chart_world::color(pixels(x, bottom + 3)) == 'w';
  return found;
}

}  // namespace

TEST_CASE_FIXTURE(chart_world, "a chart shows the curves of its view between round numbers") {
  add_curve("Main", {{0, 0, 0}, {0.5, 95, 0}, {1, 0, 0}});
  add_curve("Other", {{-1000, 1000, 0}, {1000, 0, 0}});
  const picture<rpix> pixels = draw();
  CHECK(ticks_below(pixels) == 11);  // 0.0 to 1.0
  const int left = 4 * (1 + 2);      // labels up to 95
  CHECK(color(pixels(left, 150)) == 'w');
  CHECK(color(pixels(left + 5, top)) == 'w');
  // Half way up at a quarter of the width, and at the top in the middle.
  CHECK(color(pixels(left + (right - left) / 4, (top + bottom) / 2)) == 'g');
  CHECK(color(pixels(left + (right - left) / 2, top + 1)) == 'g');
  CHECK(color(pixels(left + (right - left) / 2, (top + bottom) / 2)) == '.');
  CHECK(color(pixels(200 - 8 + 1, 5)) == 'w');  // the title
  // A rotation of the data away from the third axis leaves room for its labels.
  add_curve("Main", {{0, 0, 0}, {0, 0, 100}});
  CHECK(color(draw()(right, 150)) != 'w');
}

TEST_CASE_FIXTURE(chart_world, "charts without curves, of constants and of what is no number") {
  CHECK(ticks_below(draw()) == 0);
  CHECK(count(draw(), 'w') > 400);  // the frame
  const double nothing = std::nan(""), endless = HUGE_VAL;
  add_curve("Main", {{0, 7, 0}, {10, 7, 0}, {20, nothing, 0}, {endless, 7, 0}});
  const picture<rpix> pixels = draw();
  CHECK(count(pixels, 'g') > 300);
  CHECK(color(pixels(200, (top + bottom) / 2)) == 'g');
  add_curve("Main", {{1e18, 1e300, 0}, {1e18 + 1024, -1e300, 0}});
  CHECK(count(draw(), 'w') > 400);
  where->width = where->height = 3;
  draw();
}

TEST_CASE_FIXTURE(chart_world, "labels that would run into each other are left out") {
  add_curve("Main", {{0, 0, 0}, {1e6, 1, 0}});
  const picture<rpix> pixels = draw();
  int longest = 0, first = 0, blanks = 0;
  for (int x = 12; x < pixels.width; ++x) {
    blanks = color(pixels(x, bottom + 10)) == 'w' ? 0 : blanks + 1;
    if (blanks > 1) first = x + 1;
    longest = std::max(longest, x + 1 - first);
  }
  CHECK(longest > 4 * 5);
  CHECK(longest <= 4 * 7);  // letters of "1000000"
}

TEST_CASE_FIXTURE(chart_world, "PLOT_COLOR") {
  const auto run = [this](const char* args) { return run_command(instance->type, "PLOT_COLOR", args); };
  CHECK(run("") == "501 Usage: PLOT_COLOR ([opts])\n");
  CHECK(run("-x 0 0 0 0") == "501 Usage: PLOT_COLOR ([opts])\n");
  CHECK(run("-b 0 0 ffff") == "501 Usage: PLOT_COLOR ([opts])\n");
  CHECK(run("-b 0 0 ffff ffff -t ffff 0 0 ffff") == "301 O.K.\n");
  const picture<rpix> pixels = draw();
  CHECK(color(pixels(0, 0)) == 'b');
  CHECK(color(pixels(200 - 8 + 1, 5)) == 'r');
}

TEST_CASE_FIXTURE(chart_world, "the median, which takes noise out of bodies, leaves charts alone") {
  add_curve("Main", {{0, 0, 0}, {0.5, 95, 0}, {1, 0, 0}});
  const picture<rpix> pixels = draw();
  const std::vector<rpix> before(pixels.data, pixels.data + pixels.size());
  postprocess_median(where, instance, extrafield_get_byname(&instance->fields, right_eye.pixels),
                     extrafield_get_byname(&instance->fields, right_eye.hits));
  CHECK(std::ranges::equal(before, std::span(pixels.data, pixels.size())));
}
