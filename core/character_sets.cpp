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

// The bytes of the letter with which the text begins, when it is UTF-8 of several; else 1.
static size_t letter_length(std::string_view text) {
  const auto first = static_cast<unsigned char>(text[0]);
  const size_t length = first < 0xc2 || first > 0xf4 ? 1 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4;
  const auto continues = [](char c) { return (c & 0xc0) == 0x80; };
  return text.size() >= length && std::ranges::all_of(text.substr(1, length - 1), continues) ? length : 1;
}

template <class Change>
static std::string letter_by_letter(std::string_view text, Change&& change) {
  std::string changed;
  while (!text.empty()) {
    const std::string_view letter = text.substr(0, letter_length(text));
    changed += change(letter);
    text.remove_prefix(letter.size());
  }
  return changed;
}

std::string text_as_utf8(std::string_view text) {
  return letter_by_letter(text, [](std::string_view letter) {
    return letter.size() == 1 ? latin1_to_utf8(letter) : std::string(letter);
  });
}

std::string utf8_as_text(std::string_view name) {
  return letter_by_letter(name, [](std::string_view letter) {
    const bool is_latin1 = letter[0] == '\xc2' || letter[0] == '\xc3';
    return is_latin1 && letter.size() == 2
               ? std::string(1, static_cast<char>(letter[0] << 6 | (letter[1] & 0x3f)))
               : std::string(letter);
  });
}

std::string name_on_disk(const std::string& name) {
  std::string path;
  for (size_t begin = 0, end; begin < name.size(); begin = end) {
    end = std::min(name.find('/', begin), name.size() - 1) + 1;
    const std::string part = name.substr(begin, end - begin), encoded = text_as_utf8(part);
    // Old disks may have names in ISO 8859-1, too.
    path += part != encoded && access((path + part).c_str(), F_OK) == 0 ? part : encoded;
  }
  return path;
}
