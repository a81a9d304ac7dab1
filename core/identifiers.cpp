#include "core/identifiers.h"

#include <atomic>

uint32_t crc32_table[256];

uint32_t crc32_init(uint32_t polynomial) {
  for (uint32_t i = 0; i < 256; ++i) {
    uint32_t c = i;
    for (int bit = 0; bit < 8; ++bit) c = c & 1 ? (c >> 1) ^ polynomial : c >> 1;
    crc32_table[i] = c;
  }
  return polynomial;
}

uint32_t crc32_text(std::string_view text) {
  uint32_t crc = 0xffffffff;
  for (const char c : text) crc = (crc >> 8) ^ crc32_table[(crc ^ static_cast<uint8_t>(c)) & 0xff];
  return ~crc;
}

int id_get_unique(char* buffer, int size) {
  static std::atomic<uint32_t> counter{0};
  const uint32_t number = counter.fetch_add(1, std::memory_order_relaxed);
  if (size < 1) return 0;
  if (size > 10) return snprintf(buffer, size, "ID%08x", number);
  return snprintf(buffer, size, "%0*x", size > 8 ? 8 : size - 1, number);
}
