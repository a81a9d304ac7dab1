#include "modules/renderer_common/plain_rays_testing.h"

TEST_CASE_FIXTURE(view_world, "a layer for overlays begins empty") {
  const staged_module module("renderer", "overlay");
  view* const where = add_current("Main");
  renderer* const instance = currenderer;
  REQUIRE(renderer_select(nullptr, "Overlay", instance) == 0);
  CHECK(std::string(rm2string(instance, 1)) == "Opaque");
  where->width = 10;
  where->height = 5;
  const auto draw = [&] { instance->type->renderframe(where, instance, RENDER_NORMAL); };
  draw();
  const picture<rpix> pixels(instance->fields, right_eye.pixels);
  const picture<rvox> hits(instance->fields, right_eye.hits);
  REQUIRE(pixels.has_size(10, 5));
  // As another renderer left them.
  pixels(3, 4) = {1, 2, 3, 4, 5};
  hits(3, 4) = {1, 2, 3};
  instance->tiles[0] = 0;
  draw();
  CHECK(pixels(3, 4) == rpix_nopix);
  CHECK(hits(3, 4) == rvox_novox);
  CHECK(instance->tiles[0] != 0);
}
