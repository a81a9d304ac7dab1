// Thumbnails of meshes: their points and lines seen along the z axis.
#include <algorithm>

#include "images/colorframe.h"
#include "objects/mesh.h"

ggi_colorframe* MirelMesh::getIconCf(int width, int height, int) {
  if (width == 0) width = height ? height : 32;
  if (height == 0) height = width;
  if (width < 0 || height < 0) return nullptr;
  ggi_colorframe* const icon = ggi_colorframe_alloc(width, height);
  if (!icon) return nullptr;
  std::fill_n(icon->pixels, static_cast<size_t>(width) * height, ggi_color());
  vector3 min, max;
  if (getbbox(&min, &max) != 0) return icon;

  const vector3 centre = 0.5 * (min + max), half = 0.5 * (max - min);
  const double extent = std::max(half.x, half.y), scale = extent > 0.1 ? 0.5 / extent : 0.5;
  struct pixel {
    int x, y;
  };
  const auto pixel_of = [&](const vector3& point) -> pixel {
    const auto along = [scale](double way, int size) {
      const int middle = size / 2;
      return static_cast<int>(std::clamp<double>(middle + scale * size * way, 0, size - 1));
    };
    return {along(point.x - centre.x, width), along(point.y - centre.y, height)};
  };
  const auto put = [icon](const pixel& at) {
    icon->pixels[static_cast<size_t>(at.y) * icon->width + at.x] = {0xffff, 0xffff, 0xffff, 0xffff};
  };
  for (const vector3& point : vertices) put(pixel_of(point));
  for (size_t i = 1; i < lines.size(); ++i) {
    const vector3 *const from = point_at(i - 1), *const to = point_at(i);
    if (!from || !to) continue;
    constexpr int parts = 16;
    const pixel a = pixel_of(*from), b = pixel_of(*to);
    for (int k = 1; k < parts; ++k) {
      put({(k * a.x + (parts - k) * b.x) / parts, (k * a.y + (parts - k) * b.y) / parts});
    }
  }
  return icon;
}
