// Picture files and colour frames. Readers take nothing on trust: a frame comes back only when the whole
// picture was there.
#include <csetjmp>
#include <cstdio>
// The header of libjpeg needs stdio.h before it.
#include <jerror.h>
#include <jpeglib.h>
#include <png.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <vector>

#include "core/descriptor.h"
#include "core/file_access.h"
#include "core/process.h"
#include "images/colorframe.h"

namespace {

struct frame_deleter {
  void operator()(ggi_colorframe* frame) const { ggi_colorframe_free(frame); }
};
using owned_frame = std::unique_ptr<ggi_colorframe, frame_deleter>;

struct stream_closer {
  void operator()(FILE* stream) const { fclose(stream); }
};
using owned_stream = std::unique_ptr<FILE, stream_closer>;

owned_stream open_picture(const char* path) { return owned_stream(path ? open_path_stream(path) : nullptr); }

constexpr uint16_t opaque = 0xffff;

uint16_t wide(uint8_t sample) { return static_cast<uint16_t>(sample * 257); }

// One row of pictures with 1 (grey), 2 (grey, alpha), 3 (RGB) or 4 (RGB, alpha) samples a pixel.
void convert_row(const uint8_t* samples, int channels, int width, ggi_color* pixels) {
  for (int x = 0; x < width; ++x, samples += channels) {
    const uint16_t first = wide(samples[0]);
    if (channels < 3)
      pixels[x] = {first, first, first, channels == 2 ? wide(samples[1]) : opaque};
    else
      pixels[x] = {first, wide(samples[1]), wide(samples[2]), channels == 4 ? wide(samples[3]) : opaque};
  }
}

// --- PNG. Errors jump from libpng back into decode_png, whose frame holds plain data only.

struct png_decoder {
  png_structp png = nullptr;
  png_infop info = nullptr;
  ggi_colorframe* frame = nullptr;
  uint8_t* samples = nullptr;
  int channels = 0;
};

void png_gives_up(png_structp png, png_const_charp) { png_longjmp(png, 1); }

void png_warns(png_structp, png_const_charp) {}

// The number of samples a pixel, 0 for what cannot be shown.
int png_sample_count(png_structp png, png_infop info) {
  const int depth = png_get_bit_depth(png, info);
  if (depth != 8) {
    fputs(depth == 16 ? "unsupported 16 bit PNG format.\n" : "unsupported PNG bit depth\n", stderr);
    return 0;
  }
  return png_get_channels(png, info);
}

bool decode_png(png_decoder* decoder, FILE* stream) {
  const png_structp png = decoder->png;
  const png_infop info = decoder->info;
  if (setjmp(png_jmpbuf(png))) return false;
  png_init_io(png, stream);
  png_set_sig_bytes(png, 8);
  png_read_info(png, info);
  png_set_expand(png);
  png_set_packing(png);
  const int passes = png_set_interlace_handling(png);
  png_read_update_info(png, info);
  decoder->channels = png_sample_count(png, info);
  if (!decoder->channels) return false;

  const png_uint_32 width = png_get_image_width(png, info), height = png_get_image_height(png, info);
  if (width > INT32_MAX || height > INT32_MAX) return false;
  decoder->frame = ggi_colorframe_alloc(static_cast<int>(width), static_cast<int>(height));
  const size_t row_bytes = png_get_rowbytes(png, info);
  // Interlaced pictures come in several passes over all rows.
  decoder->samples = static_cast<uint8_t*>(malloc(passes > 1 ? row_bytes * height : row_bytes));
  if (!decoder->frame || !decoder->samples) return false;
  for (int pass = 0; pass < passes; ++pass) {
    for (png_uint_32 y = 0; y < height; ++y) {
      uint8_t* const row = decoder->samples + (passes > 1 ? y * row_bytes : 0);
      png_read_row(png, row, nullptr);
      if (pass == passes - 1) {
        convert_row(row, decoder->channels, static_cast<int>(width),
                    decoder->frame->pixels + size_t{y} * width);
      }
    }
  }
  png_read_end(png, info);  // texts may follow the picture
  return true;
}

// --- JPEG, in the same way.

struct jpeg_decoder {
  jpeg_decompress_struct jpeg = {};
  jpeg_error_mgr errors = {};
  jmp_buf failed;
  ggi_colorframe* frame = nullptr;
};

void jpeg_gives_up(j_common_ptr jpeg) { longjmp(static_cast<jpeg_decoder*>(jpeg->client_data)->failed, 1); }

// Warnings tell of damage that libjpeg paints over; a file that is cut short is no picture.
void jpeg_message(j_common_ptr jpeg, int level) {
  if (level < 0 && jpeg->err->msg_code == JWRN_JPEG_EOF) jpeg_gives_up(jpeg);
}

bool decode_jpeg(jpeg_decoder* decoder, FILE* stream) {
  jpeg_decompress_struct* const jpeg = &decoder->jpeg;
  if (setjmp(decoder->failed)) return false;
  jpeg_create_decompress(jpeg);
  jpeg_stdio_src(jpeg, stream);
  jpeg_read_header(jpeg, TRUE);
  jpeg->out_color_space = JCS_RGB;
  jpeg_start_decompress(jpeg);
  const auto width = static_cast<int>(jpeg->output_width);
  decoder->frame = ggi_colorframe_alloc(width, static_cast<int>(jpeg->output_height));
  if (!decoder->frame) return false;
  const JSAMPARRAY row = (*jpeg->mem->alloc_sarray)(reinterpret_cast<j_common_ptr>(jpeg), JPOOL_IMAGE,
                                                    jpeg->output_width * 3, 1);
  while (jpeg->output_scanline < jpeg->output_height) {
    ggi_color* const pixels = decoder->frame->pixels + size_t{jpeg->output_scanline} * width;
    jpeg_read_scanlines(jpeg, row, 1);
    convert_row(row[0], 3, width, pixels);
  }
  jpeg_finish_decompress(jpeg);
  return true;
}

// --- PPM.

bool write_ppm(FILE* stream, const ggi_colorframe* frame, comment_source comments) {
  fputs("P6\n", stream);
  const char *key, *value;
  for (int i = 0; comments && comments(i, &key, &value) == 0; ++i) {
    write_comment_maxlen(stream, 256, "# ", key, value);
  }
  fprintf(stream, "%d %d\n255\n", frame->width, frame->height);
  std::vector<uint8_t> samples(size_t(frame->width) * 3);
  const ggi_color* pixel = frame->pixels;
  for (int y = 0; y < frame->height; ++y) {
    for (int x = 0; x < frame->width; ++x, ++pixel) {
      samples[size_t(x) * 3] = static_cast<uint8_t>(pixel->r >> 8);
      samples[size_t(x) * 3 + 1] = static_cast<uint8_t>(pixel->g >> 8);
      samples[size_t(x) * 3 + 2] = static_cast<uint8_t>(pixel->b >> 8);
    }
    if (fwrite(samples.data(), 1, samples.size(), stream) != samples.size()) return false;
  }
  return true;
}

int save_to_command(const ggi_colorframe* frame, const char* command_line, comment_source comments) {
  child_process command;
  if (!spawn_process({"/bin/sh", "-c", command_line}, {.pipe_in = true}, &command)) return -1;
  FILE* const stream = fdopen(command.in, "wb");
  bool good = stream != nullptr;
  if (stream) {
    command.in = -1;
    good = write_ppm(stream, frame, comments);
    good &= fclose(stream) == 0;
  }
  return wait_process(command) == 0 && good ? 0 : -1;
}

}  // namespace

ggi_colorframe* ggi_colorframe_read_ppm_fromfile(FILE* stream) {
  char line[1024];
  if (!fgets(line, sizeof line, stream) || strcmp(line, "P6\n") != 0) return nullptr;
  int width, height;
  if (!fgets_nocomment_killcrnl(line, sizeof line, stream)) return nullptr;
  if (sscanf(line, "%d %d", &width, &height) != 2 || width < 1 || height < 1) return nullptr;
  if (!fgets_nocomment_killcrnl(line, sizeof line, stream)) return nullptr;  // the largest value: one byte
  owned_frame frame(ggi_colorframe_alloc(width, height));
  if (!frame) return nullptr;
  std::vector<uint8_t> samples(size_t(width) * 3);
  for (int y = 0; y < height; ++y) {
    if (fread(samples.data(), 1, samples.size(), stream) != samples.size()) return nullptr;
    convert_row(samples.data(), 3, width, frame->pixels + size_t(y) * width);
  }
  return frame.release();
}

ggi_colorframe* ggi_colorframe_read_ppm(const char* path) {
  const owned_stream stream = open_picture(path);
  return stream ? ggi_colorframe_read_ppm_fromfile(stream.get()) : nullptr;
}

ggi_colorframe* ggi_colorframe_read_jpg(const char* path) {
  const owned_stream stream = open_picture(path);
  if (!stream) return nullptr;
  jpeg_decoder decoder;
  decoder.jpeg.err = jpeg_std_error(&decoder.errors);
  decoder.jpeg.client_data = &decoder;
  decoder.errors.error_exit = jpeg_gives_up;
  decoder.errors.emit_message = jpeg_message;
  const bool good = decode_jpeg(&decoder, stream.get());
  jpeg_destroy_decompress(&decoder.jpeg);
  if (good) return decoder.frame;
  ggi_colorframe_free(decoder.frame);
  return nullptr;
}

ggi_colorframe* ggi_colorframe_read_png_fromfile_txt(FILE* stream, char** key, char** text) {
  if (key && text) *key = *text = nullptr;
  png_byte signature[8];
  if (fread(signature, 1, sizeof signature, stream) != sizeof signature) return nullptr;
  if (png_sig_cmp(signature, 0, sizeof signature) != 0) return nullptr;
  png_decoder decoder;
  decoder.png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, png_gives_up, png_warns);
  decoder.info = decoder.png ? png_create_info_struct(decoder.png) : nullptr;
  const bool good = decoder.info && decode_png(&decoder, stream);
  png_textp texts;
  if (good && key && text && png_get_text(decoder.png, decoder.info, &texts, nullptr) > 0) {
    *key = strdup(texts[0].key);
    *text = texts[0].text ? strdup(texts[0].text) : nullptr;
  }
  png_destroy_read_struct(&decoder.png, &decoder.info, nullptr);
  free(decoder.samples);
  if (good) return decoder.frame;
  ggi_colorframe_free(decoder.frame);
  return nullptr;
}

ggi_colorframe* ggi_colorframe_read_png_txt(const char* path, char** key, char** text) {
  if (key && text) *key = *text = nullptr;
  const owned_stream stream = open_picture(path);
  return stream ? ggi_colorframe_read_png_fromfile_txt(stream.get(), key, text) : nullptr;
}

ggi_colorframe* ggi_colorframe_read_png_fromfile(FILE* stream) {
  return ggi_colorframe_read_png_fromfile_txt(stream, nullptr, nullptr);
}

ggi_colorframe* ggi_colorframe_read_png(const char* path) {
  return ggi_colorframe_read_png_txt(path, nullptr, nullptr);
}

int ggi_save_colorframe(const ggi_colorframe* frame, const char* path, comment_source comments) {
  if (*path == '|') return save_to_command(frame, path + 1, comments);
  saved_file file(path);
  return file && write_ppm(file.stream(), frame, comments) && file.commit() ? 0 : -1;
}

int ggi_save_box(ggi_visual* visual, int x, int y, int width, int height, const char* path,
                 comment_source comments) {
  const owned_frame frame(ggi_colorframe_get(visual, x, y, width, height));
  return frame ? ggi_save_colorframe(frame.get(), path, comments) : -1;
}

int ggi_save_visual(ggi_visual* visual, const char* path, comment_source comments) {
  if (!visual) return 1;
  int width, height;
  ggiGetMode(visual, &width, &height);
  return ggi_save_box(visual, 0, 0, width, height, path, comments);
}
