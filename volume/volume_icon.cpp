// The icon of a volume: its middle slice, with a mark for what a picture cannot show.
#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "core/paths.h"
#include "images/colorframe.h"
#include "volume/field_access.h"
#include "volume/volume_object.h"

namespace {

struct frame_delete {
  void operator()(ggi_colorframe* frame) const { ggi_colorframe_free(frame); }
};
using frame_ptr = std::unique_ptr<ggi_colorframe, frame_delete>;

frame_ptr read_object_picture(const std::string& name) {
  const std::string path = find_shared_file("images/objects/" + name + ".png");
  return frame_ptr(path.empty() ? nullptr : ggi_colorframe_read_png(path.c_str()));
}

// The values that the pixels show. They lie in the middle slice of the first block.
template <class T>
std::vector<T> sample(const voxelfield& volume, const extrafield& field, int width, int height) {
  std::vector<T> values;
  values.reserve(static_cast<size_t>(width) * height);
  for (int64_t y = 0; y < height; ++y) {
    for (int64_t x = 0; x < width; ++x) {
      const size_t place = volume.index(static_cast<int>(x * volume.size[0] / width),
                                        static_cast<int>(y * volume.size[1] / height), volume.size[2] / 2);
      values.push_back(field.plane<T>()[place]);
    }
  }
  return values;
}

// The darkest and the brightest value may be the air and some metal: the others get the contrast.
std::pair<int, int> grey_range(const std::vector<uint16_t>& values) {
  const auto [least, greatest] = std::ranges::minmax(values);
  int low = 65535, high = 0;
  for (const uint16_t value : values) {
    if (value == least || value == greatest) continue;
    low = std::min<int>(low, value);
    high = std::max<int>(high, value);
  }
  return {low, low < high ? high : low + 1};
}

void draw_greys(const std::vector<uint16_t>& values, bool inverted, ggi_color* pixels) {
  const auto [low, high] = grey_range(values);
  for (const uint16_t value : values) {
    const int level = (std::clamp<int>(value, low, high) - low) * 255 / (high - low) << 8;
    const auto grey = static_cast<uint16_t>(inverted ? 65535 - level : level);
    *pixels++ = {grey, grey, grey, 65535};
  }
}

// Green and blue share the grey value, red is the class.
void draw_colors(const std::vector<uint16_t>& values, const std::vector<uint8_t>& reds, ggi_color* pixels) {
  const auto channel = [](int byte) { return static_cast<uint16_t>(byte * 257); };
  for (size_t i = 0; i < values.size(); ++i) {
    const int red = reds.empty() ? 0 : reds[i];
    pixels[i] = {channel(red), channel(values[i] % 256), channel(values[i] / 256), 65535};
  }
}

frame_ptr draw_slice(voxelfield& volume, int width, int height) {
  frame_ptr icon(ggi_colorframe_alloc(width, height));
  if (!icon) return icon;
  std::fill_n(icon->pixels, static_cast<size_t>(width) * height, ggi_color());
  const extrafield* const norm = volume_getfield_checksize_volume("Norm", &volume, EF_U16);
  if (!norm) return icon;
  const std::vector<uint16_t> values = sample<uint16_t>(volume, *norm, width, height);
  if (volume.type & VOL_RGB) {
    const extrafield* const classes = volume_getfield_checksize_volume("Class", &volume, EF_U8);
    const auto reds = classes ? sample<uint8_t>(volume, *classes, width, height) : std::vector<uint8_t>();
    draw_colors(values, reds, icon->pixels);
  } else {
    draw_greys(values, volume.flags & VOL_INVERTED, icon->pixels);
  }
  return icon;
}

frame_ptr add_mark(frame_ptr icon, const std::string& name) {
  const frame_ptr mark = read_object_picture(name);
  if (!mark) return icon;
  const ggi_color nothing = {};
  frame_ptr marked(ggi_colorframe_compose(icon.get(), mark.get(), 1.0, 1.0, 1.0, 1.0, -1, -1, 1, &nothing));
  return marked ? std::move(marked) : std::move(icon);
}

}  // namespace

ggi_colorframe* MirelVolume::getIconCf(int width, int height, int) {
  if (width == 0) width = height ? height : 32;
  if (height == 0) height = width;
  if (width < 0 || height < 0) return nullptr;
  if (volume_->flags & VOL_NOTLOADED) {
    frame_ptr missing = read_object_picture("missing");
    if (!missing || (missing->width == width && missing->height == height)) return missing.release();
    return ggi_colorframe_resize(missing.get(), width, height, 0, 0, 0, 0);
  }
  frame_ptr icon = draw_slice(*volume_, width, height);
  const bool is_stack = volume_->size[2] > 1, is_series = volume_->size[3] > 1;
  if (!icon || (!is_stack && !is_series)) return icon.release();
  return add_mark(std::move(icon), !is_stack ? "VT_2D_T" : is_series ? "VT_3D_T" : "VT_3D").release();
}
