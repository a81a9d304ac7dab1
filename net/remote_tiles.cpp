#include "net/remote_tiles.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <numeric>

#include "core/parallel.h"
#include "net/encode_picture.h"
#include "net/remote_packets.h"

namespace {

constexpr size_t most_colors = 4;         // of a palette
constexpr size_t fewest_for_jpeg = 1025;  // pixels

uint64_t mixed(uint64_t chain, uint64_t word) {
  const uint64_t product = (chain ^ word) * 0x9e3779b97f4a7c15;
  return product ^ product >> 32;
}

// A checksum at the speed of memory: four chains side by side, two pixels a step.
struct tile_sum {
  uint64_t a = 1, b = 2, c = 3, d = 4;

  void add_row(const ggi_pixel* pixel, int width) {
    tile_sum next = *this;
    const auto next_pair = [&] {
      uint64_t pair;
      memcpy(&pair, pixel, sizeof pair);
      pixel += 2;
      return pair;
    };
    for (; width >= 8; width -= 8) {
      next.a = mixed(next.a, next_pair());
      next.b = mixed(next.b, next_pair());
      next.c = mixed(next.c, next_pair());
      next.d = mixed(next.d, next_pair());
    }
    for (; width > 0; --width) next.a = mixed(next.a, *pixel++);
    *this = next;
  }
  uint64_t value() const { return mixed(mixed(mixed(a, b), c), d); }
};

// The colours of a tile in the order in which they appear, and which of them each pixel has. Gives up behind
// the fourth.
struct palette {
  std::vector<ggi_pixel> colors;
  std::vector<uint8_t> pixels;

  bool add_row(const ggi_pixel* row, int width) {
    for (int x = 0; x < width; ++x) {
      if (x > 0 && row[x] == row[x - 1]) {
        pixels.push_back(pixels.back());
        continue;
      }
      const auto known = std::ranges::find(colors, row[x]);
      pixels.push_back(static_cast<uint8_t>(known - colors.begin()));
      if (known != colors.end()) continue;
      if (colors.size() == most_colors) return false;
      colors.push_back(row[x]);
    }
    return true;
  }
};

void put_color(std::string* to, ggi_pixel color) {
  *to += {static_cast<char>(color >> 16), static_cast<char>(color >> 8), static_cast<char>(color)};
}

void put_digits(std::string* to, const palette& tile) {
  const size_t base = tile.colors.size();
  const size_t together = remote::pixels_per_byte(static_cast<int>(base));
  for (size_t first = 0; first < tile.pixels.size(); first += together) {
    size_t byte = 0;
    for (size_t i = first; i < first + together; ++i) {
      byte = byte * base + (i < tile.pixels.size() ? tile.pixels[i] : 0);
    }
    *to += static_cast<char>(byte);
  }
}

}  // namespace

std::string encode_tile(const ggi_pixel* pixels, int stride, int left, int top, int right, int bottom,
                        const tile_quality& how) {
  std::string content;
  for (const int edge : {top, left, bottom, right}) remote::put16(&content, edge);
  const int width = right - left;
  const auto row = [&](int y) { return pixels + size_t(y) * stride + left; };

  palette few;
  int y = top;
  while (y < bottom && few.add_row(row(y), width)) ++y;
  if (y == bottom) {
    const size_t count = few.colors.size();
    if (count > 1) content += static_cast<char>(count);
    for (const ggi_pixel color : few.colors) put_color(&content, color);
    if (count > 1) put_digits(&content, few);
    return remote::subpacket(count > 1 ? remote::tile_palette : remote::tile_fill, content);
  }

  const size_t count = size_t(width) * (bottom - top);
  std::string jpeg;
  if (count >= fewest_for_jpeg && how.quality < 100 &&
      encode_jpeg({row(top), stride, width, bottom - top}, how.quality, how.smoothing, how.smallest, &jpeg) &&
      jpeg.size() < 3 * count) {
    remote::put16(&content, jpeg.size());
    return remote::subpacket(remote::tile_jpeg, content + jpeg);
  }
  for (y = top; y < bottom; ++y)
    std::for_each_n(row(y), width, [&](ggi_pixel pixel) { put_color(&content, pixel); });
  return remote::subpacket(remote::tile_rgb, content);
}

int tiled_picture::columns() const { return (width_ + remote::tile_side - 1) / remote::tile_side; }

void tiled_picture::update() {
  static_assert(shown_picture::band_rows == remote::tile_side);
  std::vector<int> rows;  // of tiles
  {
    const std::lock_guard guard(source_->mutex);
    if (source_->flushes == seen_) return;
    if (width_ != source_->width || height_ != source_->height) {
      width_ = source_->width;
      height_ = source_->height;
      pixels_.resize(source_->pixels.size());
      sums_.assign(size_t(columns()) * source_->changed.size(), 0);
      encoded_.clear();
      seen_ = 0;
    }
    for (size_t row = 0; row < source_->changed.size(); ++row) {
      if (source_->changed[row] <= seen_) continue;
      const size_t first = row * remote::tile_side * width_;
      const size_t end = std::min(first + size_t{remote::tile_side} * width_, pixels_.size());
      std::copy(&source_->pixels[first], source_->pixels.data() + end, &pixels_[first]);
      rows.push_back(static_cast<int>(row));
    }
    seen_ = source_->flushes;
  }
  parallel_aside(static_cast<int64_t>(rows.size()), [&](int64_t i) { sum_row(rows[i]); });
}

void tiled_picture::sum_row(int row) {
  const int top = row * remote::tile_side, bottom = std::min(top + remote::tile_side, height_);
  std::vector<tile_sum> all(columns());
  for (int y = top; y < bottom; ++y) {  // in the order of the memory
    for (int column = 0; column < columns(); ++column) {
      const int left = column * remote::tile_side;
      all[column].add_row(&pixels_[left + size_t(y) * width_], std::min(remote::tile_side, width_ - left));
    }
  }
  for (int column = 0; column < columns(); ++column) {
    const size_t tile = size_t(row) * columns() + column;
    const uint64_t sum = all[column].value();
    if (sums_[tile] == sum) continue;
    sums_[tile] = sum;
    for (auto& [quality, tiles] : encoded_) {
      if (tile < tiles.size()) tiles[tile].clear();
    }
  }
}

std::vector<int> tiled_picture::nearest_first(int x, int y) const {
  std::vector<int> order(sums_.size());
  std::iota(order.begin(), order.end(), 0);
  const auto distance = [&](int tile) {
    const int middle_x = tile % columns() * remote::tile_side + remote::tile_side / 2;
    const int middle_y = tile / columns() * remote::tile_side + remote::tile_side / 2;
    return std::max(std::abs(int64_t{middle_x} - x), std::abs(int64_t{middle_y} - y));
  };
  std::ranges::stable_sort(order, {}, distance);
  return order;
}

std::string tiled_picture::encode(int tile, const tile_quality& how) const {
  const int left = tile % columns() * remote::tile_side, top = tile / columns() * remote::tile_side;
  return encode_tile(pixels_.data(), width_, left, top, std::min(left + remote::tile_side, width_),
                     std::min(top + remote::tile_side, height_), how);
}

const std::string& tiled_picture::encoded(std::span<const int> ahead, const tile_quality& how) {
  std::vector<std::string>& tiles = encoded_[how];
  tiles.resize(sums_.size());
  if (tiles[ahead[0]].empty()) {
    parallel_aside(static_cast<int64_t>(ahead.size()), [&](int64_t i) {
      std::string& text = tiles[ahead[i]];
      if (text.empty()) text = encode(ahead[i], how);
    });
  }
  return tiles[ahead[0]];
}
