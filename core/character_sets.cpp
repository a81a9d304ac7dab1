#include "core/character_sets.h"

#include <unistd.h>

#include <algorithm>

std::string latin1_to_utf8(std::string_view text) {
  std::string encoded;
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (byte < 0x80) {
      encoded += c;
    } else {
      encoded += static_cast<char>(0xc0 + (byte >> 6));
      encoded += static_cast<char>(0x80 + (byte & 0x3f));
    }
  }
  return encoded;
}

static bool is_utf8(std::string_view text) {
  int missing = 0;  // continuation bytes of the present character
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    const bool continues = (byte & 0xc0) == 0x80;
    if (continues != (missing > 0)) return false;
    if (continues)
      --missing;
    else
      missing = byte < 0xc0 ? 0 : byte < 0xe0 ? 1 : byte < 0xf0 ? 2 : 3;
  }
  return missing == 0;
}

std::string name_on_disk(const std::string& name) {
  std::string path;
  for (size_t begin = 0, end; begin < name.size(); begin = end) {
    end = std::min(name.find('/', begin), name.size() - 1) + 1;
    const std::string part = name.substr(begin, end - begin);
    // Old disks may have names in ISO 8859-1, too.
    const bool is_there = is_utf8(part) || access((path + part).c_str(), F_OK) == 0;
    path += is_there ? part : latin1_to_utf8(part);
  }
  return path;
}
