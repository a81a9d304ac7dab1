#include "images/encode_picture.h"

#include <csetjmp>
// The header of libjpeg needs stdio.h before it.
#include <jpeglib.h>
#include <png.h>
#include <zlib.h>

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <memory>
#include <span>

#include "core/parallel.h"

namespace {

// Errors jump back into the functions below, which hold plain data only.

void png_gives_up(png_structp png, png_const_charp) { png_longjmp(png, 1); }
void png_warns(png_structp, png_const_charp) {}

void png_appends(png_structp png, png_bytep data, size_t length) {
  bool good = true;
  try {
    static_cast<std::string*>(png_get_io_ptr(png))->append(reinterpret_cast<const char*>(data), length);
  } catch (const std::exception&) {
    good = false;  // exceptions must not cross the library
  }
  if (!good) png_error(png, "out of memory");
}

int zlib_level(int compression) {
  switch (compression) {
    case 0:
    case 1:
      return compression;
    case 100:
      return Z_BEST_COMPRESSION;
    default:
      return Z_DEFAULT_COMPRESSION;
  }
}

bool write_png(png_structp png, png_infop info, const rgb_picture& picture, int compression,
               std::string* out) {
  if (setjmp(png_jmpbuf(png))) return false;
  png_set_write_fn(png, out, png_appends, nullptr);
  png_set_compression_level(png, zlib_level(compression));
  // One filter that suits rendered pictures, rather than a search in every row.
  png_set_filter(png, PNG_FILTER_TYPE_BASE, compression == 0 ? PNG_FILTER_NONE : PNG_FILTER_SUB);
  png_set_IHDR(png, info, picture.width, picture.height, 8, PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE,
               PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  png_write_info(png, info);
  for (int y = 0; y < picture.height; ++y) png_write_row(png, picture.row(y));
  png_write_end(png, info);
  return true;
}

constexpr int rows_of_blocks = 16;  // that the library encodes at once

// Pictures of one size, one below the other. Rows of samples in one of the library's layouts.
struct jpeg_source {
  std::span<const uint8_t* const> first_rows;
  size_t row_bytes;
  int width, height;  // of each
  int channels;
  J_COLOR_SPACE layout;
  int fresh_start = 0;  // after so many rows of blocks the data do not depend on those before

  const uint8_t* row(int y) const { return first_rows[y / height] + y % height * row_bytes; }
};

struct jpeg_encoder {
  jpeg_compress_struct jpeg = {};
  jpeg_error_mgr errors = {};
  jmp_buf failed;
  unsigned char* data = nullptr;
  unsigned long length = 0;
};

void jpeg_gives_up(j_common_ptr jpeg) { longjmp(static_cast<jpeg_encoder*>(jpeg->client_data)->failed, 1); }
void jpeg_message(j_common_ptr, int) {}

bool write_jpeg(jpeg_encoder* encoder, const jpeg_source& picture, int quality, int smoothing,
                bool smallest) {
  jpeg_compress_struct* const jpeg = &encoder->jpeg;
  if (setjmp(encoder->failed)) return false;
  jpeg_create_compress(jpeg);
  jpeg_mem_dest(jpeg, &encoder->data, &encoder->length);
  jpeg->image_width = picture.width;
  jpeg->image_height = picture.height * picture.first_rows.size();
  jpeg->input_components = picture.channels;
  jpeg->in_color_space = picture.layout;
  jpeg_set_defaults(jpeg);
  jpeg_set_quality(jpeg, quality, TRUE);
  jpeg->smoothing_factor = smoothing;
  jpeg->optimize_coding = smallest;
  jpeg->restart_in_rows = picture.fresh_start;
  jpeg_start_compress(jpeg, TRUE);
  while (jpeg->next_scanline < jpeg->image_height) {
    auto* row = const_cast<JSAMPROW>(picture.row(static_cast<int>(jpeg->next_scanline)));
    jpeg_write_scanlines(jpeg, &row, 1);
  }
  jpeg_finish_compress(jpeg);
  return true;
}

}  // namespace

bool encode_png(const rgb_picture& picture, int compression, std::string* out) {
  png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, png_gives_up, png_warns);
  png_infop info = png ? png_create_info_struct(png) : nullptr;
  const bool good = info && write_png(png, info, picture, compression, out);
  png_destroy_write_struct(&png, &info);
  return good;
}

static bool encode(const jpeg_source& picture, int quality, int smoothing, bool smallest, std::string* out) {
  jpeg_encoder encoder;
  encoder.jpeg.err = jpeg_std_error(&encoder.errors);
  encoder.jpeg.client_data = &encoder;
  encoder.errors.error_exit = jpeg_gives_up;
  encoder.errors.emit_message = jpeg_message;
  const bool good = write_jpeg(&encoder, picture, quality, smoothing, smallest);
  jpeg_destroy_compress(&encoder.jpeg);
  const std::unique_ptr<unsigned char, decltype(&free)> data(encoder.data, free);
  if (good) out->append(reinterpret_cast<const char*>(data.get()), encoder.length);
  return good;
}

// At fresh starts files can be joined and cut apart: there their data follow each other with marks between.
enum jpeg_marker : uint8_t {
  frame_header = 0xc0,
  first_restart = 0xd0,
  end_of_file = 0xd9,
  scan_header = 0xda
};

static std::string mark(int marker) { return {'\xff', static_cast<char>(marker)}; }

// All before the data, for a picture of that height.
static std::string header_of(std::string_view file, int height) {
  const auto byte = [&](size_t at) { return static_cast<uint8_t>(file[at]); };
  size_t height_at = 0, at = 2;
  const auto skip = [&] { at += 2 + (byte(at + 2) << 8 | byte(at + 3)); };
  for (; byte(at + 1) != scan_header; skip()) {
    if (byte(at + 1) == frame_header) height_at = at + 5;
  }
  skip();
  std::string header(file.substr(0, at));
  header[height_at] = static_cast<char>(height >> 8);
  header[height_at + 1] = static_cast<char>(height);
  return header;
}

static std::vector<std::string> cut(std::string_view file, int height) {
  const std::string header = header_of(file, height);
  std::vector<std::string> files;
  size_t first = header.size();
  for (size_t at = first; (at = file.find('\xff', at)) != std::string_view::npos; at += 2) {
    const auto marker = static_cast<uint8_t>(file[at + 1]);
    if (marker < first_restart || marker > end_of_file) continue;
    files.push_back(header);
    files.back().append(file.substr(first, at - first)).append(mark(end_of_file));
    first = at + 2;
  }
  return files;
}

// Large pictures in bands side by side. Smoothing would show where these meet.
bool encode_jpeg(const rgb_picture& picture, int quality, int smoothing, std::string* out) {
  constexpr int worth_a_thread = 1 << 18;  // pixels
  const int rows = (worth_a_thread / picture.width / rows_of_blocks + 1) * rows_of_blocks;
  const int band = smoothing > 0 || picture.height <= rows ? picture.height : rows;
  std::vector<std::string> files((picture.height + band - 1) / band);
  parallel_aside(static_cast<int64_t>(files.size()), [&](int64_t i) {
    const int top = static_cast<int>(i) * band;
    const uint8_t* const first = picture.row(top);
    encode({{&first, 1},
            size_t{3} * picture.width,
            picture.width,
            std::min(band, picture.height - top),
            3,
            JCS_RGB,
            files.size() > 1 ? band / rows_of_blocks : 0},
           quality, smoothing, false, &files[i]);
  });
  if (std::ranges::any_of(files, &std::string::empty)) return false;
  if (files.size() == 1) {
    out->append(files[0]);
    return true;
  }
  const size_t header = header_of(files[0], picture.height).size();
  out->append(header_of(files[0], picture.height));
  for (size_t i = 0; i < files.size(); ++i) {
    const bool last = i + 1 == files.size();
    out->append(files[i], header, files[i].size() - header - 2);
    out->append(mark(last ? end_of_file : first_restart + static_cast<int>(i % 8)));
  }
  return true;
}

std::vector<std::string> encode_jpegs(const pixel_blocks& pixels, int quality, int smoothing, bool smallest) {
  const size_t row_bytes = sizeof(uint32_t) * pixels.stride;
  std::vector<const uint8_t*> first_rows;
  for (const uint32_t* const first : pixels.first)
    first_rows.push_back(reinterpret_cast<const uint8_t*>(first));
  // Smoothing would mix neighbours, and the smallest files have tables of their own.
  const bool joined = smoothing == 0 && !smallest && pixels.height % rows_of_blocks == 0;
  const size_t together = joined ? first_rows.size() : 1;
  std::vector<std::string> files;
  for (size_t i = 0; i < first_rows.size(); i += together) {
    std::string text;
    const bool good = encode({{&first_rows[i], together},
                              row_bytes,
                              pixels.width,
                              pixels.height,
                              4,
                              JCS_EXT_BGRX,
                              joined ? pixels.height / rows_of_blocks : 0},
                             quality, smoothing, smallest, &text);
    if (good && joined) {
      files = cut(text, pixels.height);
    } else {
      files.resize(files.size() + together);
      if (good) files.back() = std::move(text);
    }
  }
  return files;
}
