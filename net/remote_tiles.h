// The picture of a window as it goes on the air: in tiles, each with a checksum, and each encoded once for
// all viewers who want it in the same quality.
#pragma once

#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/shown_picture.h"

struct tile_quality {
  int quality = 80, smoothing = 10;
  bool smallest = false;  // takes three times as long and saves half

  auto operator<=>(const tile_quality&) const = default;
};

struct tile_place {
  int top, left, bottom, right;  // the last two lie outside
};

// Tiles as subpackets, each in whichever form suits it: one colour, few colours, JPEG, or plain. A quality of
// 100 keeps them plain.
std::vector<std::string> encode_tiles(const ggi_pixel* pixels, int stride, std::span<const tile_place> places,
                                      const tile_quality& how);

// Used by one thread.
class tiled_picture {
 public:
  explicit tiled_picture(std::shared_ptr<shown_picture> source) : source_(std::move(source)) {}

  // Takes over what was flushed since the last time.
  void update();

  int width() const { return width_; }
  int height() const { return height_; }
  const std::vector<uint64_t>& sums() const { return sums_; }
  // The numbers of all tiles, those next to a place first.
  std::vector<int> nearest_first(int x, int y) const;
  // `ahead` are tiles that will be wanted next, this one the first of them.
  const std::string& encoded(std::span<const int> ahead, const tile_quality& how);

 private:
  int columns() const;
  void sum_row(int row);
  tile_place place_of(int tile) const;

  std::shared_ptr<shown_picture> source_;
  uint32_t seen_ = 0;  // flushes
  int width_ = 0, height_ = 0;
  std::vector<ggi_pixel> pixels_;
  std::vector<uint64_t> sums_;
  std::map<tile_quality, std::vector<std::string>> encoded_;
};
