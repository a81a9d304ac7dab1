#include "net/remote_tiles.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <numeric>
#include <utility>

#include "core/parallel.h"
#include "images/encode_picture.h"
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

namespace {

std::string header_of(const tile_place& place) {
  std::string content;
  for (const int edge : {place.top, place.left, place.bottom, place.right}) remote::put16(&content, edge);
  return content;
}

// Empty for a tile of many colours.
std::string encode_few_colors(const ggi_pixel* first, int stride, const tile_place& place) {
  palette few;
  for (int y = place.top; y < place.bottom; ++y, first += stride) {
    if (!few.add_row(first, place.right - place.left)) return {};
  }
  std::string content = header_of(place);
  const size_t count = few.colors.size();
  if (count > 1) content += static_cast<char>(count);
  for (const ggi_pixel color : few.colors) put_color(&content, color);
  if (count > 1) put_digits(&content, few);
  return remote::subpacket(count > 1 ? remote::tile_palette : remote::tile_fill, content);
}

std::string encode_plain(const ggi_pixel* first, int stride, const tile_place& place) {
  std::string content = header_of(place);
  for (int y = place.top; y < place.bottom; ++y, first += stride) {
    std::for_each_n(first, place.right - place.left, [&](ggi_pixel pixel) { put_color(&content, pixel); });
  }
  return remote::subpacket(remote::tile_rgb, content);
}

}  // namespace

std::vector<std::string> encode_tiles(const ggi_pixel* pixels, int stride, std::span<const tile_place> places,
                                      const tile_quality& how) {
  const auto first = [&](const tile_place& place) {
    return pixels + size_t(place.top) * stride + place.left;
  };
  std::vector<std::string> tiles;
  std::map<std::pair<int, int>, std::vector<size_t>> for_jpeg;  // by width and height
  for (const tile_place& place : places) {
    tiles.push_back(encode_few_colors(first(place), stride, place));
    const int width = place.right - place.left, height = place.bottom - place.top;
    const bool small = size_t(width) * height < fewest_for_jpeg;
    if (tiles.back().empty() && !small && how.quality < 100)
      for_jpeg[{width, height}].push_back(tiles.size() - 1);
  }
  for (const auto& [size, numbers] : for_jpeg) {
    pixel_blocks blocks = {{}, stride, size.first, size.second};
    for (const size_t i : numbers) blocks.first.push_back(first(places[i]));
    const std::vector<std::string> files = encode_jpegs(blocks, how.quality, how.smoothing, how.smallest);
    for (size_t i = 0; i < files.size(); ++i) {
      if (files[i].empty() || files[i].size() >= size_t{3} * size.first * size.second) continue;
      std::string content = header_of(places[numbers[i]]);
      remote::put16(&content, files[i].size());
      tiles[numbers[i]] = remote::subpacket(remote::tile_jpeg, content + files[i]);
    }
  }
  for (size_t i = 0; i < tiles.size(); ++i) {
    if (tiles[i].empty()) tiles[i] = encode_plain(first(places[i]), stride, places[i]);
  }
  return tiles;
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

tile_place tiled_picture::place_of(int tile) const {
  const int left = tile % columns() * remote::tile_side, top = tile / columns() * remote::tile_side;
  return {top, left, std::min(top + remote::tile_side, height_), std::min(left + remote::tile_side, width_)};
}

const std::string& tiled_picture::encoded(std::span<const int> ahead, const tile_quality& how) {
  constexpr size_t together = 8;  // by one thread
  std::vector<std::string>& tiles = encoded_[how];
  tiles.resize(sums_.size());
  if (!tiles[ahead[0]].empty()) return tiles[ahead[0]];
  std::vector<int> missing;
  std::ranges::copy_if(ahead, std::back_inserter(missing), [&](int tile) { return tiles[tile].empty(); });
  parallel_aside(static_cast<int64_t>((missing.size() + together - 1) / together), [&](int64_t part) {
    const size_t first = part * together;
    const std::span<const int> some =
        std::span<const int>(missing).subspan(first, std::min(together, missing.size() - first));
    std::vector<tile_place> places;
    for (const int tile : some) places.push_back(place_of(tile));
    std::vector<std::string> texts = encode_tiles(pixels_.data(), width_, places, how);
    for (size_t i = 0; i < some.size(); ++i) tiles[some[i]] = std::move(texts[i]);
  });
  return tiles[ahead[0]];
}
