// How long a new picture of 1920 x 1080 takes on its way to remote viewers: processor time of all threads,
// with and without smoothing.
#include <cstdio>
#include <ctime>

#include "net/remote_tiles.h"
#include "platform/gii.h"

static double processor_ms() {
  timespec now;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) * 1e-6;
}

int main() {
  constexpr int width = 1920, height = 1080;
  gg_stem* const stem = ggNewStem();
  ggi_visual* const visual = ggiOpen(stem, "memory");
  ggiSetMode(visual, width, height);
  const auto shown = ggi_shown_picture(visual);
  tiled_picture picture(shown);
  std::vector<ggi_pixel> pixels(size_t{width} * height);
  for (int round = 0; round < 10; ++round) {
    const tile_quality how = {80, round % 2 * 10, false};
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        const int a = x + round, b = y + round;
        pixels[x + size_t(y) * width] = (a * 255 / 2000) << 16 | (b * 255 / 1100) << 8 | (a * b >> 8 & 0xff);
      }
    }
    ggiPutBox(visual, 0, 0, width, height, pixels.data());
    const double start = processor_ms();
    ggiFlush(visual);
    const double flushed = processor_ms();
    picture.update();
    const double summed = processor_ms();
    const std::vector<int> order = picture.nearest_first(0, 0);
    size_t bytes = 0;
    for (size_t i = 0; i < order.size(); ++i)
      bytes += picture.encoded(std::span(order).subspan(i), how).size();
    const double encoded = processor_ms();
    printf("flush %.1f ms, checksums %.1f ms, JPEG %.1f ms, %zu bytes\n", flushed - start, summed - flushed,
           encoded - summed, bytes);
  }
}
