#include "net/encode_picture.h"

#include <csetjmp>
#include <cstdio>
// The header of libjpeg needs stdio.h before it.
#include <jpeglib.h>
#include <png.h>
#include <zlib.h>

#include <cstdlib>
#include <exception>
#include <memory>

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

// Rows of samples in one of the library's layouts.
struct jpeg_source {
  const uint8_t* first;
  size_t row_bytes;
  int width, height;
  int channels;
  J_COLOR_SPACE layout;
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
  jpeg->image_height = picture.height;
  jpeg->input_components = picture.channels;
  jpeg->in_color_space = picture.layout;
  jpeg_set_defaults(jpeg);
  jpeg_set_quality(jpeg, quality, TRUE);
  jpeg->smoothing_factor = smoothing;
  jpeg->optimize_coding = smallest;
  jpeg_start_compress(jpeg, TRUE);
  while (jpeg->next_scanline < jpeg->image_height) {
    auto* row = const_cast<JSAMPROW>(picture.first + jpeg->next_scanline * picture.row_bytes);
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

bool encode_jpeg(const rgb_picture& picture, int quality, int smoothing, std::string* out) {
  const size_t row_bytes = size_t{3} * picture.width;
  return encode({picture.row(0), row_bytes, picture.width, picture.height, 3, JCS_RGB}, quality, smoothing,
                false, out);
}

bool encode_jpeg(const pixel_block& pixels, int quality, int smoothing, bool smallest, std::string* out) {
  const auto* const first = reinterpret_cast<const uint8_t*>(pixels.first);
  const size_t row_bytes = sizeof(uint32_t) * pixels.stride;
  return encode({first, row_bytes, pixels.width, pixels.height, 4, JCS_EXT_BGRX}, quality, smoothing,
                smallest, out);
}
