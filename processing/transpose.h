// Squares of elements whose rows become columns, in registers. One by one each element would cost a load and
// a store.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>

// The side of a square; 1 when there is no fast way for the type.
template <class T>
constexpr int square_side = sizeof(T) <= 4 && (sizeof(T) & (sizeof(T) - 1)) == 0 ? 16 / sizeof(T) : 1;

// The steps lead from one row to the next.
template <class T>
void transpose_square(const T* from, size_t from_step, T* to, size_t to_step) {
  constexpr int side = square_side<T>;
  if constexpr (side == 1) {
    *to = *from;
  } else {
    using bits = std::conditional_t<side == 16, uint8_t, std::conditional_t<side == 8, uint16_t, uint32_t>>;
    typedef bits vector __attribute__((vector_size(16)));
    vector rows[side], next[side];
#pragma GCC unroll 16
    for (int i = 0; i < side; ++i) std::memcpy(&rows[i], from + i * from_step, sizeof(vector));
    const auto interleave = [&]<size_t... I>(std::index_sequence<I...>) {
#pragma GCC unroll 16
      for (int i = 0; i < side / 2; ++i) {
        const vector &a = rows[i], &b = rows[i + side / 2];
        next[2 * i] = __builtin_shufflevector(a, b, (I / 2 + I % 2 * side)...);
        next[2 * i + 1] = __builtin_shufflevector(a, b, (I / 2 + I % 2 * side + side / 2)...);
      }
    };
#pragma GCC unroll 4
    for (int round = 1; round < side; round *= 2) {  // each moves one bit of the row into the column
      interleave(std::make_index_sequence<side>());
      std::memcpy(rows, next, sizeof rows);
    }
#pragma GCC unroll 16
    for (int i = 0; i < side; ++i) std::memcpy(to + i * to_step, &rows[i], sizeof(vector));
  }
}
