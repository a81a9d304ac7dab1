#include "files/picture_reader.h"

#include <algorithm>
#include <cctype>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <string>

#include "core/file_access.h"
#include "core/log.h"
#include "files/fst.h"
#include "files/records.h"
#include "files/volume_files.h"

namespace {

void complain(const char* format, ...) __attribute__((format(printf, 1, 2)));
void complain(const char* format, ...) {
  char text[512];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_ERROR, "%s", text);
}

int damaged(const char* path) {
  complain("File %s is cut short or damaged.\n", path);
  return FILE_BAD_FORMAT;
}

// One picture: the planes that are handed out, and room for the raw pixels behind them. Memory is taken as
// the pixels arrive, as headers may promise more than there is.
class picture_buffer {
 public:
  picture_buffer(int width, int height)
      : pixels_(static_cast<size_t>(width) * height), memory_(allocate(8 * pixels_), free) {
    picture_ = {0, width, height, VOL_NORMAL, memory_.get()};
  }

  slice_picture& picture() { return picture_; }
  size_t pixels() const { return pixels_; }
  uint8_t* norm() { return memory_.get(); }
  uint8_t* classes() { return norm() + 2 * pixels_; }
  uint8_t* depth() { return norm() + 3 * pixels_; }
  uint8_t* raw() { return norm() + 4 * pixels_; }

 private:
  static uint8_t* allocate(size_t bytes) {
    constexpr size_t most = size_t{1} << 40;
    void* const memory = bytes <= most ? calloc(bytes, 1) : nullptr;
    if (!memory) throw std::bad_alloc();
    return static_cast<uint8_t*>(memory);
  }

  size_t pixels_;
  std::unique_ptr<uint8_t, void (*)(void*)> memory_;
  slice_picture picture_;
};

bool read_whole(FILE* stream, void* data, size_t bytes) { return fread(data, 1, bytes, stream) == bytes; }

// The numbers in a picture's header stand on lines of their own or side by side, with comments between them.
// -1 when there is none.
int header_number(FILE* stream) {
  int next = getc(stream);
  while (next == '#' || isspace(next)) {
    if (next == '#')
      while (next != '\n' && next != EOF) next = getc(stream);
    next = getc(stream);
  }
  if (!isdigit(next)) return -1;
  int64_t number = 0;
  for (; isdigit(next); next = getc(stream)) number = std::min<int64_t>(10 * number + next - '0', 1 << 24);
  ungetc(next, stream);
  return static_cast<int>(number);
}

// Behind the last number stands one blank or line end, then the pixels.
bool at_pixels(FILE* stream) {
  const int end = getc(stream);
  if (end != '\r') return isspace(end);
  const int next = getc(stream);
  if (next != '\n') ungetc(next, stream);
  return true;
}

using pixel_reader = bool (*)(FILE* stream, picture_buffer& buffer, int maximum);

bool read_16hl(FILE* stream, picture_buffer& buffer, int) {
  char line[1024];
  return fgets_killcrnl(line, sizeof line, stream) && fgets_nocomment_killcrnl(line, sizeof line, stream) &&
         read_whole(stream, buffer.norm(), 2 * buffer.pixels());
}

bool read_bits(FILE* stream, picture_buffer& buffer, int) {
  const size_t width = buffer.picture().width, row_bytes = (width + 7) / 8;
  if (!at_pixels(stream) || !read_whole(stream, buffer.raw(), row_bytes * buffer.picture().height))
    return false;
  for (size_t i = 0; i < buffer.pixels(); ++i) {
    const size_t x = i % width;
    const bool black = buffer.raw()[i / width * row_bytes + x / 8] >> (7 - x % 8) & 1;
    buffer.norm()[2 * i] = buffer.norm()[2 * i + 1] = black ? 0 : 0xff;
  }
  return true;
}

bool read_grey(FILE* stream, picture_buffer& buffer, int maximum) {
  if (!at_pixels(stream)) return false;
  if (maximum > 255) return read_whole(stream, buffer.norm(), 2 * buffer.pixels());
  if (!read_whole(stream, buffer.raw(), buffer.pixels())) return false;
  // The same byte twice: 255 becomes 65535.
  for (size_t i = 0; i < buffer.pixels(); ++i)
    buffer.norm()[2 * i] = buffer.norm()[2 * i + 1] = buffer.raw()[i];
  return true;
}

bool read_colours(FILE* stream, picture_buffer& buffer, int maximum) {
  buffer.picture().type = VOL_RGB;
  if (!at_pixels(stream)) return false;
  const size_t bytes = maximum > 255 ? 2 : 1;  // the first of two is the high one
  uint8_t line[3 * 2 * 1024];
  for (size_t done = 0; done < buffer.pixels();) {
    const size_t count = std::min<size_t>(buffer.pixels() - done, 1024);
    if (!read_whole(stream, line, 3 * bytes * count)) return false;
    for (size_t i = 0; i < count; ++i, ++done) {
      const uint8_t* const pixel = line + 3 * bytes * i;
      buffer.classes()[done] = pixel[0];
      buffer.norm()[2 * done + 1] = pixel[bytes];
      buffer.norm()[2 * done] = pixel[2 * bytes];
    }
  }
  return true;
}

struct picture_format {
  const char* first_line;
  bool has_maximum;
  pixel_reader read;
};
const picture_format formats[] = {{"16HL", false, read_16hl},
                                  {"P4", false, read_bits},
                                  {"P5", true, read_grey},
                                  {"P6", true, read_colours}};

int read_picture(FILE* stream, const picture_format& format, const char* path, const picture_body& body) {
  const int width = header_number(stream), height = header_number(stream);
  const int maximum = format.has_maximum ? header_number(stream) : 1;
  if (width < 1 || height < 1 || maximum < 1) return damaged(path);
  picture_buffer buffer(width, height);
  if (!format.read(stream, buffer, maximum)) return damaged(path);
  body(buffer.picture());
  return 0;
}

// --- 3D32 and nD32: a picture per slice.

int read_slices(FILE* stream, bool any_dimensions, const char* path, const picture_body& body) {
  const int dimensions = any_dimensions ? header_number(stream) : 3;
  int64_t sizes[3] = {1, 1, 1};  // width, height, number of slices
  for (int i = 0; i < dimensions; ++i) {
    const int size = header_number(stream);
    if (size < 1 || dimensions > 8) return damaged(path);
    sizes[std::min(i, 2)] = std::min<int64_t>(sizes[std::min(i, 2)] * size, INT32_MAX);
  }
  if (dimensions < 3) return damaged(path);
  char line[1024];
  fgets_killcrnl(line, sizeof line, stream);  // the rest of the sizes
  while (fgets_killcrnl(line, sizeof line, stream) && *line) continue;

  picture_buffer buffer(static_cast<int>(sizes[0]), static_cast<int>(sizes[1]));
  buffer.picture().records = true;
  const size_t pixels = buffer.pixels();
  for (int z = 0; z < sizes[2]; ++z) {
    const size_t got = fread(buffer.raw(), 1, 4 * pixels, stream);
    if (got == 0) break;
    if (got < 4 * pixels) return damaged(path);
    auto* const norm = reinterpret_cast<uint16_t*>(buffer.norm());
    split_records(reinterpret_cast<const uint32_t*>(buffer.raw()), pixels,
                  {buffer.depth(), buffer.classes(), norm});
    for (size_t i = 0; i < pixels; ++i) norm[i] = static_cast<uint16_t>(norm[i] << 8 | norm[i] >> 8);
    buffer.picture().number = z;
    body(buffer.picture());
  }
  return 0;
}

// --- Slices with several fields.

// What stands for an encapsulated file: a piece of film.
uint8_t capsule_pixel(int x, int y) {
  const bool border = y < 6 || y >= 26;
  if (border) return x % 8 >= 2 && x % 8 < 6 && y % 26 >= 1 && y % 26 < 5 ? 230 : 40;
  return x % 16 == 0 ? 40 : 140;
}

void fill_with_capsule(picture_buffer& buffer) {
  buffer.picture().type = VOL_CAPSULE;
  for (int i = 0; i < capsule_size * capsule_size; ++i)
    buffer.norm()[2 * i + 1] = capsule_pixel(i % capsule_size, i / capsule_size);
}

int read_fst(FILE* stream, const char* path, const picture_body& body) {
  fst_reader reader(stream);
  std::unique_ptr<picture_buffer> buffer;
  fst_field field;
  fst_result result;
  while ((result = reader.next(&field)) == fst_result::FIELD) {
    const int64_t used = field.pixels() * field.element_size;
    if (field.letter != 'F') {
      if (!buffer) buffer = std::make_unique<picture_buffer>(field.width, field.height);
      const slice_picture& picture = buffer->picture();
      if (picture.width != field.width || picture.height != field.height) {
        complain("The fields of FST file %s differ in size.\n", path);
        return FILE_BAD_FORMAT;
      }
      uint8_t* const plane = field.letter == 'N'   ? buffer->norm()
                             : field.letter == 'C' ? buffer->classes()
                                                   : buffer->depth();
      if (!read_whole(stream, plane, static_cast<size_t>(used))) return damaged(path);
      if (field.bytes > used) {
        debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_DEBUG, "FST is padded by %d bytes.\n",
                     static_cast<int>(field.bytes - used));
      }
    }
    if (!skip_stream(stream, field.bytes - used)) return damaged(path);
  }
  if (result == fst_result::BAD) {
    complain("%s", reader.problem());
    return FILE_BAD_FORMAT;
  }
  if (!buffer) {
    buffer = std::make_unique<picture_buffer>(capsule_size, capsule_size);
    fill_with_capsule(*buffer);
  }
  body(buffer->picture());
  return 0;
}

}  // namespace

int read_pictures(FILE* stream, const char* path, const picture_body& body) {
  char buffer[1024];
  const char* const line = fgets_nocomment_killcrnl(buffer, sizeof buffer, stream);
  const std::string first = line ? line : "";
  try {
    if (first == "MIREL_FST") return read_fst(stream, path, body);
    if (first == "3D32" || first == "nD32") return read_slices(stream, first == "nD32", path, body);
    for (const picture_format& format : formats)
      if (first == format.first_line) return read_picture(stream, format, path, body);
  } catch (const std::bad_alloc&) {
    complain("Unable to malloc HL helper field.\n");
    return FILE_NO_MEMORY;
  }
  complain("File %s file isn't 16HL/P5/P6/FST.\n", path);
  return FILE_BAD_FORMAT;
}
