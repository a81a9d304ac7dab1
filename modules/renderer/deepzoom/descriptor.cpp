#include "modules/renderer/deepzoom/descriptor.h"

#include <expat.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <type_traits>

#include "core/log.h"

namespace {

struct dz_reader {
  dz_descriptor& result;
  XML_Parser parser;
  int32_t lowest_level = 0, highest_level = 0;  // of the rectangles that follow

  void refuse() const { XML_StopParser(parser, XML_FALSE); }
  // Sizes and places; those that the program cannot count with are refused.
  void read(const char* text, int32_t lowest, int32_t* value) const {
    const long long number = strtoll(text, nullptr, 10);
    if (number < lowest || number > INT32_MAX) return refuse();
    *value = static_cast<int32_t>(number);
  }
};

void add_rectangle(dz_descriptor* to, const dz_rectangle& part, int lowest_level, int highest_level) {
  for (int level = lowest_level; level <= std::min(highest_level, dz_descriptor::levels - 1); ++level) {
    debug_printf(LOG_SYS_RENDERER, LOG_SEV_JUNK, "DZ_rect_insert: %d %d %d %d at depth %d.\n", part.x0,
                 part.y0, part.x1, part.y1, level);
    to->shown[level].push_back(part);
  }
  if (highest_level >= dz_descriptor::levels) {
    debug_printf(LOG_SYS_RENDERER, LOG_SEV_ERROR, "DeepZoom: Ignoring rect with too high depth %d.\n",
                 highest_level);
  }
}

void DZIStartElement(void* data, const char* name, const char** attributes) {
  dz_reader& reader = *static_cast<dz_reader*>(data);
  dz_descriptor& result = reader.result;
  const auto is = [](const char* a, const char* b) { return strcmp(a, b) == 0; };
  const auto each = [attributes](auto&& body) {
    for (const char** pair = attributes; *pair; pair += 2) body(pair[0], pair[1]);
  };
  if (is(name, "Image")) {
    each([&](const char* key, const char* value) {
      if (is(key, "TileSize")) reader.read(value, 1, &result.tile_size);
      if (is(key, "Overlap")) reader.read(value, 0, &result.overlap);
      if (is(key, "Format") && !is(value, "jpg"))
        debug_printf(LOG_SYS_RENDERER, LOG_SEV_ERROR, "DeepZoom: Aiee, not JPG!\n");
    });
  } else if (is(name, "Size")) {
    each([&](const char* key, const char* value) {
      if (is(key, "Width")) reader.read(value, 1, &result.width);
      if (is(key, "Height")) reader.read(value, 1, &result.height);
    });
  } else if (is(name, "DisplayRect")) {
    each([&](const char* key, const char* value) {
      if (is(key, "MinLevel")) reader.read(value, 0, &reader.lowest_level);
      if (is(key, "MaxLevel")) reader.read(value, 0, &reader.highest_level);
    });
  } else if (is(name, "Rect")) {
    int32_t x = 0, y = 0, width = 0, height = 0;
    each([&](const char* key, const char* value) {
      if (is(key, "X")) reader.read(value, 0, &x);
      if (is(key, "Y")) reader.read(value, 0, &y);
      if (is(key, "Width")) reader.read(value, 0, &width);
      if (is(key, "Height")) reader.read(value, 0, &height);
    });
    if (width > INT32_MAX - x || height > INT32_MAX - y) return reader.refuse();
    add_rectangle(&result, {x, y, x + width, y + height}, reader.lowest_level, reader.highest_level);
  }
}

}  // namespace

bool read_descriptor(FILE* stream, dz_descriptor* result) {
  const std::unique_ptr<std::remove_pointer_t<XML_Parser>, decltype(&XML_ParserFree)> parser(
      XML_ParserCreate(nullptr), XML_ParserFree);
  if (!parser) return false;
  dz_reader reader = {*result, parser.get()};
  XML_SetUserData(parser.get(), &reader);
  XML_SetStartElementHandler(parser.get(), DZIStartElement);
  char block[1024];
  for (size_t size = sizeof block; size == sizeof block;) {
    size = fread(block, 1, sizeof block, stream);
    const int last = size < sizeof block;
    if (XML_Parse(parser.get(), block, static_cast<int>(size), last) != XML_STATUS_OK) return false;
  }
  const int larger = std::max(result->width, result->height);
  result->top_level = static_cast<int32_t>(std::bit_width(static_cast<uint32_t>(larger - 1)));
  if (result->shown[0].empty()) {
    add_rectangle(result, {0, 0, result->width, result->height}, 0, result->top_level);
  }
  return true;
}
