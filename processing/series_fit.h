// Sums over the samples of many series at once, for means and for models that are fitted to each of them.
#pragma once

#include <cstdint>
#include <span>

namespace series_fit {

// Adds the samples of `count` series, any number, to the sums. At most 65536 samples never pass 32 bits.
void add(std::span<const uint16_t* const> samples, int count, uint32_t* sums);

// For each series the first of its largest samples, or smallest ones, and which it is. At most 65536 samples.
void find_extreme(std::span<const uint16_t* const> samples, bool largest, int count, uint16_t* value,
                  uint16_t* which);

// How many series fit into the cache with all that belongs to them, for the functions below.
constexpr int strip = 256;

// The tensors whose attenuations come nearest to log(s0 / sample), where that is positive: six numbers each,
// row by row of `count`. `inverse` has six numbers for each sample. All are 0 where s0 or a sample is 0.
void tensors(std::span<const uint16_t* const> samples, const float* inverse, const float* s0, int count,
             float* result);

// For each series the sums of its samples times the weights, of which each sample has one for every column,
// and the sum of its squares. Column by column, rows of `count`.
void products(std::span<const uint16_t* const> samples, const double* weights, int columns, int count,
              double* sums, double* squares);

}  // namespace series_fit
