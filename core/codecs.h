// Base64, and numbers in either byte order.
#pragma once

#include <cstdint>

#include "core/export.h"

// The number of characters or bytes written; no terminator.
ZT_API int base64_encode(const void* data, int length, char* output);
ZT_API int base64_decode(const char* text, int length, void* output);

// order 0 is little-endian, 1 big-endian.
ZT_API void bindata_write_uint(int order, uint32_t value, void* output, int width);
ZT_API void bindata_write_uint64(int order, uint64_t value, void* output, int width);
ZT_API void bindata_write_ieee754(int order, double value, void* output, int width);
