// Checksums, and names that are unique within the program.
#pragma once

#include <cstdint>
#include <string_view>

#include "core/export.h"

ZT_API uint32_t crc32_table[256];
ZT_API uint32_t crc32_init(uint32_t polynomial);  // start-up passes 0xedb88320
uint32_t crc32_text(std::string_view text);       // the hash of variable names

// "ID" and eight hexadecimal digits of a counter; only digits when the buffer has ten bytes or fewer.
ZT_API int id_get_unique(char* buffer, int size);
