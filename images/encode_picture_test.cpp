#include "images/encode_picture.h"

#include <doctest/doctest.h>

#include <cstdio>
// The header of libjpeg needs stdio.h before it.
#include <jpeglib.h>

static std::vector<uint8_t> decode_jpeg(const std::string& file, int width, int height) {
  jpeg_decompress_struct jpeg;
  jpeg_error_mgr errors;
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_decompress(&jpeg);
  jpeg_mem_src(&jpeg, reinterpret_cast<const unsigned char*>(file.data()), file.size());
  jpeg_read_header(&jpeg, TRUE);
  REQUIRE(static_cast<int>(jpeg.image_width) == width);
  REQUIRE(static_cast<int>(jpeg.image_height) == height);
  jpeg_start_decompress(&jpeg);
  std::vector<uint8_t> samples(size_t{3} * width * height);
  while (jpeg.output_scanline < jpeg.output_height) {
    JSAMPROW row = &samples[size_t{3} * width * jpeg.output_scanline];
    jpeg_read_scanlines(&jpeg, &row, 1);
  }
  jpeg_finish_decompress(&jpeg);
  CHECK(errors.num_warnings == 0);
  jpeg_destroy_decompress(&jpeg);
  return samples;
}

TEST_CASE("large pictures look as if they were encoded in one piece") {
  rgb_picture large;
  large.resize(1000, 2503);  // in more bands than there are different marks
  for (size_t i = 0; i < large.samples.size(); ++i) large.samples[i] = static_cast<uint8_t>(i * i >> 12);
  std::vector<uint32_t> pixels;
  for (size_t i = 0; i < large.samples.size(); i += 3) {
    pixels.push_back(large.samples[i] << 16 | large.samples[i + 1] << 8 | large.samples[i + 2]);
  }
  std::string file = "before";
  REQUIRE(encode_jpeg(large, 90, 0, &file));
  const std::string whole = encode_jpegs({{pixels.data()}, 1000, 1000, 2503}, 90, 0, false)[0];
  CHECK(decode_jpeg(file.substr(6), 1000, 2503) == decode_jpeg(whole, 1000, 2503));
}

TEST_CASE("pictures that are encoded together look as if each was alone") {
  constexpr int stride = 300, rows = 70;
  std::vector<uint32_t> pixels(stride * rows);
  for (size_t i = 0; i < pixels.size(); ++i) {
    pixels[i] = static_cast<uint32_t>(i * 7 % 251 << 16 | i / stride * 3 << 8 | i * i % 97);
  }
  const struct {
    int width, height, smoothing;
    bool smallest;
  } cases[] = {
      {64, 64, 0, false}, {64, 56, 0, false}, {40, 33, 0, false}, {64, 64, 10, false}, {64, 64, 0, true}};
  for (const auto& c : cases) {
    CAPTURE(c.width);
    CAPTURE(c.height);
    // More than there are different restart markers.
    pixel_blocks blocks = {{}, stride, c.width, c.height};
    for (int i = 0; i < 11; ++i) blocks.first.push_back(&pixels[i * 20 + i % 3 * stride]);
    const std::vector<std::string> files = encode_jpegs(blocks, 80, c.smoothing, c.smallest);
    REQUIRE(files.size() == blocks.first.size());
    for (size_t i = 0; i < files.size(); ++i) {
      const std::vector<std::string> alone =
          encode_jpegs({{blocks.first[i]}, stride, c.width, c.height}, 80, c.smoothing, c.smallest);
      CHECK(decode_jpeg(files[i], c.width, c.height) == decode_jpeg(alone[0], c.width, c.height));
    }
  }
}
