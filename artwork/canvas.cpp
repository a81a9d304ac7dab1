#include "artwork/canvas.h"

#include <png.h>
#include <zlib.h>

#include <atomic>
#include <cstdint>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <thread>
#include <vector>

static uint8_t byte(double value) {
  return static_cast<uint8_t>(std::lround(std::clamp(value, 0.0, 1.0) * 255));
}

void write_picture(const std::filesystem::path& file, int width, int height, int samples,
                   const std::function<paint(double x, double y)>& at) {
  std::vector<uint8_t> bytes(size_t(width) * height * 4);
  const auto draw_pixel = [&](int x, int y) {
    display_color sum = {0, 0, 0};
    double alpha = 0;
    for (int i = 0; i < samples * samples; ++i) {
      const int column = i % samples, row = i / samples;
      const paint point = at(x + (column + 0.5) / samples, y + (row + 0.5) / samples);
      sum = {sum.r + point.alpha * point.color.r, sum.g + point.alpha * point.color.g,
             sum.b + point.alpha * point.color.b};
      alpha += point.alpha;
    }
    uint8_t* const pixel = &bytes[(size_t(y) * width + x) * 4];
    const double share = alpha > 0 ? 1 / alpha : 0;
    pixel[0] = byte(sum.r * share);
    pixel[1] = byte(sum.g * share);
    pixel[2] = byte(sum.b * share);
    pixel[3] = byte(alpha / (samples * samples));
  };
  std::atomic<int> next_row{0};
  const auto draw_rows = [&] {
    for (int y; (y = next_row++) < height;)
      for (int x = 0; x < width; ++x) draw_pixel(x, y);
  };
  std::vector<std::jthread> workers;
  for (unsigned i = 1; i < std::thread::hardware_concurrency(); ++i) workers.emplace_back(draw_rows);
  draw_rows();
  workers.clear();

  if (file.extension() == ".ppm") {  // without alpha: white stands for nothing
    std::ofstream out(file, std::ios::binary);
    out << "P6\n" << width << ' ' << height << "\n255\n";
    for (size_t i = 0; i < bytes.size(); i += 4) {
      const bool seen = bytes[i + 3] >= 128;
      for (size_t channel = 0; channel < 3; ++channel) {
        out.put(static_cast<char>(seen ? std::min<int>(bytes[i + channel], 254) : 255));
      }
    }
    return;
  }

  png_image image = {};
  image.version = PNG_IMAGE_VERSION;
  image.width = width;
  image.height = height;
  image.format = PNG_FORMAT_RGBA;
  if (!png_image_write_to_file(&image, file.c_str(), 0, bytes.data(), 0, nullptr)) {
    throw std::runtime_error(file.string() + ": " + image.message);
  }
}

void add_text(const std::filesystem::path& file, const std::string& text) {
  const auto number = [](uint32_t value) {
    return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
  };
  const std::string chunk = std::string("tEXtComment") + '\0' + text;
  const auto sum =
      static_cast<uint32_t>(crc32(0, reinterpret_cast<const Bytef*>(chunk.data()), uInt(chunk.size())));
  constexpr int header = 33;  // the signature and the chunk that comes first
  std::fstream picture(file, std::ios::in | std::ios::out | std::ios::binary);
  std::string all((std::istreambuf_iterator<char>(picture)), {});
  all.insert(header, number(uint32_t(chunk.size() - 4)) + chunk + number(sum));
  picture.clear();
  picture.seekp(0);
  picture << all;
}
