// The smallest and the largest value of each column, row after row.
#pragma once

#include <cstddef>
#include <cstdint>

void widen_range(const uint16_t* row, size_t width, uint16_t* lowest, uint16_t* highest);
void widen_range(const uint8_t* row, size_t width, uint8_t* lowest, uint8_t* highest);
