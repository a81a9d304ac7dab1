#include "core/identifiers.h"

#include <atomic>

uint32_t crc32_table[256];
static uint32_t crc32_behind[8][256];  // the same, with up to 7 zero bytes behind

uint32_t crc32_init(uint32_t polynomial) {
  for (uint32_t i = 0; i < 256; ++i) {
    uint32_t c = i;
    for (int bit = 0; bit < 8; ++bit) c = c & 1 ? (c >> 1) ^ polynomial : c >> 1;
    crc32_table[i] = c;
  }
  for (uint32_t i = 0; i < 256; ++i) {
    uint32_t c = crc32_table[i];
    for (auto& table : crc32_behind) {
      table[i] = c;
      c = (c >> 8) ^ crc32_table[c & 0xff];
    }
  }
  return polynomial;
}

// Up to eight bytes a step, each looked up on its own: they don't wait for one another. Most names take one.
uint32_t crc32_text(std::string_view text) {
  uint64_t crc = 0xffffffff;
  while (!text.empty()) {
    const size_t count = text.size() < 8 ? text.size() : 8;
    uint64_t next = count < 4 ? crc >> (8 * count) : 0;
    for (size_t i = 0; i < count; ++i, crc >>= 8) {
      next ^= crc32_behind[count - 1 - i][(crc ^ static_cast<uint8_t>(text[i])) & 0xff];
    }
    crc = next;
    text.remove_prefix(count);
  }
  return ~static_cast<uint32_t>(crc);
}

int id_get_unique(char* buffer, int size) {
  static std::atomic<uint32_t> counter{0};
  const uint32_t number = counter.fetch_add(1, std::memory_order_relaxed);
  if (size < 1) return 0;
  if (size > 10) return snprintf(buffer, size, "ID%08x", number);
  return snprintf(buffer, size, "%0*x", size > 8 ? 8 : size - 1, number);
}
