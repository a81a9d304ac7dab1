// Texts that many records share.
#pragma once

#include <cstdint>

#include "core/export.h"

// One reference-counted copy of each text. With `take` the caller's text, from malloc, becomes the pool's.
ZT_API const char* ztSpUseString(char* text, int take);
// 1 for anything but a pointer that ztSpUseString returned.
ZT_API int ztSpReleaseString(const char* text);
ZT_API int zt_sp_helper(uint32_t slots);  // makes room for that many texts
// Many references to one of the pool's texts at once: a value that holds for thousands of slices.
void string_pool_take(const char* text, uint32_t references);
void string_pool_drop(const char* text, uint32_t references);
