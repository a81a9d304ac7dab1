// Class sets: up to 32 subsets of the 256 class values, and the map from the classes of one to those of
// another.
//
// A mask names one or more sets; reading, it stands for their union, writing, for each of them.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/export.h"

ZT_API uint32_t sets[256];   // bit k of word c: class c is in set k
ZT_API uint8_t setmap[256];  // filled by sets_makemap

enum class_sets : uint32_t {
  SET_INPUT = 0x1,  // what marking commands take when they name no classes, and
  SET_OUTPUT = 0x2,
  SET_PROTECTED = 0x4,      // no command that marks or merges changes voxels of these classes
  SET_SCRATCH = 0x1000000,  // from here on: the running command's
};

// May no command change this voxel? Without classes nothing is protected.
inline bool is_protected(const uint8_t* classes, size_t voxel) {
  return classes && sets[classes[voxel]] & SET_PROTECTED;
}

ZT_API void sets_init();
ZT_API void sets_exit();
ZT_API void sets_zero(uint32_t a);
ZT_API void sets_all(uint32_t a);
ZT_API void sets_invert(uint32_t a);
ZT_API int sets_number(uint32_t a);
ZT_API int sets_are_disjoint(uint32_t a, uint32_t b);
// The last mask is written; it may be among the operands.
ZT_API void sets_copy(uint32_t a, uint32_t b);
ZT_API void sets_and(uint32_t a, uint32_t b, uint32_t c);
ZT_API void sets_or(uint32_t a, uint32_t b, uint32_t c);
ZT_API void sets_andnot(uint32_t a, uint32_t b, uint32_t c);
ZT_API void sets_ornot(uint32_t a, uint32_t b, uint32_t c);
ZT_API void sets_xor(uint32_t a, uint32_t b, uint32_t c);
// The classes of a, in order, go to those of b, in order; when b runs out, to its last. All others go to 0.
ZT_API void sets_makemap(uint32_t a, uint32_t b);
ZT_API void sets_makemaptrans(uint32_t a, uint32_t b, uint8_t* map);

// Classes such as "1-3,7", "200-" or "!0" (all others) into the class sets of a mask, which are emptied
// first. 0, 1 when nothing is left to read, -1 when it is no such list.
ZT_API int parse_getset(char** cursor, uint32_t set);
