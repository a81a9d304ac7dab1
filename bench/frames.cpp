// What happens to a picture after the renderers: enlarged previews, merged layers, filters.
#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "bench/timing.h"
#include "core/global_state.h"
#include "view/render.h"

template <typename Step>
static void measure(const char* what, Step step) {
  printf("  %-40s %8.2f ms\n", what, best_of(20, step).wall);
}

// A ball in the middle of the picture, near enough for the filters.
static void draw(renderer* instance, int width, int height) {
  const picture<rpix> pixels(instance->fields, right_eye.pixels);
  const picture<rvox> hits(instance->fields, right_eye.hits);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const int64_t dx = x - width / 2, dy = y - height / 2;
      const bool inside = dx * dx + dy * dy < int64_t{height} * height / 5;
      const auto shade = static_cast<uint16_t>(x * y);
      pixels(x, y) = inside ? rpix{shade, shade, shade, 0xffff, 30000} : rpix_nopix;
      hits(x, y) = inside ? rvox{x << 14, y << 14, 0} : rvox_novox;
    }
  }
}

static void measure_size(int width, int height) {
  printf("%d x %d\n", width, height);
  view where;
  where.width = width;
  where.height = height;
  eye_buffers_fit(&where.fields, width, height);
  renderer layers[3];
  renderer_node nodes[3];
  for (int i = 0; i < 3; ++i) {
    eye_buffers_fit(&layers[i].fields, width, height);
    draw(&layers[i], width, height);
    nodes[i] = {i < 2 ? &nodes[i + 1] : nullptr, &layers[i]};
  }
  extrafield* const pixels = extrafield_get_byname(&layers[0].fields, right_eye.pixels);
  extrafield* const hits = extrafield_get_byname(&layers[0].fields, right_eye.hits);

  measure("clear a layer", [&] {
    rasterbuf_fill_none(pixels);
    rendervoxfield_fill_none(hits);
  });
  measure("enlarge a preview 2 x 2", [&] {
    rasterbuf_blowup(pixels, width, height, 2, 2);
    rendervoxfield_blowup(hits, width, height, 2, 2);
  });
  draw(&layers[0], width, height);
  where.renderers = &nodes[2];
  measure("merge one layer", [&] { view_merge_renderers(&where); });
  where.renderers = &nodes[0];
  measure("merge three layers", [&] { view_merge_renderers(&where); });
  measure("median", [&] { postprocess_lr_view(&where, postprocess_median); });
  measure("anti-aliasing", [&] { postprocess_lr_view(&where, postprocess_alias); });
  for (renderer& layer : layers) extrafield_del_all(&layer.fields);
  extrafield_del_all(&where.fields);
}

int main(int argc, char** argv) {
  global_config.threads = argc > 1 ? atoi(argv[1]) : 8;
  measure_size(512, 512);
  measure_size(1920, 1080);
}
