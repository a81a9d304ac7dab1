#include "volume/sets.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "core/tokenise.h"

uint32_t sets[256];
uint8_t setmap[256];

// Puts into the sets of `target` the classes for which `belongs` holds, and takes the others out of them. The
// decision sees a class's word as it was, so the target may be among the operands.
template <class Belongs>
static void assign(uint32_t target, Belongs&& belongs) {
  for (uint32_t& word : sets) word = belongs(word) ? word | target : word & ~target;
}

void sets_init() { sets_zero(~uint32_t{0}); }
void sets_exit() {}

void sets_zero(uint32_t a) {
  assign(a, [](uint32_t) { return false; });
}

void sets_all(uint32_t a) {
  assign(a, [](uint32_t) { return true; });
}

void sets_invert(uint32_t a) {
  for (uint32_t& word : sets) word ^= a;
}

int sets_number(uint32_t a) {
  int count = 0;
  for (const uint32_t word : sets) count += (word & a) != 0;
  return count;
}

int sets_are_disjoint(uint32_t a, uint32_t b) {
  for (const uint32_t word : sets) {
    if (word & a && word & b) return 0;
  }
  return 1;
}

void sets_copy(uint32_t a, uint32_t b) {
  assign(b, [a](uint32_t word) { return (word & a) != 0; });
}

void sets_and(uint32_t a, uint32_t b, uint32_t c) {
  assign(c, [a, b](uint32_t word) { return word & a && word & b; });
}

void sets_or(uint32_t a, uint32_t b, uint32_t c) {
  assign(c, [a, b](uint32_t word) { return word & a || word & b; });
}

void sets_andnot(uint32_t a, uint32_t b, uint32_t c) {
  assign(c, [a, b](uint32_t word) { return word & a && !(word & b); });
}

void sets_ornot(uint32_t a, uint32_t b, uint32_t c) {
  assign(c, [a, b](uint32_t word) { return word & a || !(word & b); });
}

void sets_xor(uint32_t a, uint32_t b, uint32_t c) {
  assign(c, [a, b](uint32_t word) { return !(word & a) != !(word & b); });
}

void sets_makemap(uint32_t a, uint32_t b) { sets_makemaptrans(a, b, setmap); }

void sets_makemaptrans(uint32_t a, uint32_t b, uint8_t* map) {
  size_t next = 0;  // where the search for the next target goes on
  uint8_t target = 0;
  for (size_t value = 0; value < std::size(sets); ++value) {
    map[value] = 0;
    if (!(sets[value] & a)) continue;
    while (next < std::size(sets) && !(sets[next] & b)) ++next;
    if (next < std::size(sets)) target = static_cast<uint8_t>(next++);
    map[value] = target;
  }
}

int parse_getset(char** cursor, uint32_t set) {
  if (parse_skipwhitespace(cursor) != 0 || !**cursor) return 1;
  sets_zero(set);
  const bool others = strchr("!^~", **cursor);
  if (others) ++*cursor;
  bool listed[256] = {};
  bool any = false;
  int from = 0, to = 0;
  do {
    while (**cursor == ',') ++*cursor;
    if (parse_getintrange_nws(cursor, &from, &to) != 0) break;
    from = std::max(from, 0);
    to = std::min(to, 255);
    if (to < from) return -1;
    std::fill(listed + from, listed + to + 1, any = true);
  } while (**cursor == ',');
  if (!any) return -1;
  for (size_t c = 0; c < std::size(sets); ++c) sets[c] |= listed[c] != others ? set : 0;
  return 0;
}
