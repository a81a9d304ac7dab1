// Checksums, and names that are unique within the program.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/export.h"

ZT_API uint32_t crc32_table[256];
ZT_API uint32_t crc32_init(uint32_t polynomial);  // start-up passes 0xedb88320
uint32_t crc32_text(std::string_view text);       // the hash of variable names

// "ID" and eight hexadecimal digits of a counter; only digits when the buffer has ten bytes or fewer.
ZT_API int id_get_unique(char* buffer, int size);

// The wanted name, or "name_2", "name_3" ... when that is taken.
template <class IsTaken>
std::string free_name(const std::string& wanted, size_t longest, IsTaken&& is_taken) {
  std::string name = wanted;
  for (int number = 2; is_taken(name.c_str()); ++number) {
    const std::string ending = "_" + std::to_string(number);
    name = wanted.substr(0, longest - ending.size()) + ending;
  }
  return name;
}
