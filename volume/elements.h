// The program's only switch over element types.
//
//   visit_elements(*field, [&](auto tag) {
//     using T = typename decltype(tag)::type;
//     for (T& value : plane_elements<T>(*field, 0)) ...
//   });
#pragma once

#include <cstring>
#include <span>
#include <type_traits>

#include "volume/extrafield.h"

// An extended-precision real in its 12-byte slot.
struct f96 {
  unsigned char bytes[12];

  f96() = default;
  f96(long double value) {  // NOLINT: converts like the number it is
    std::memcpy(bytes, &value, 10);
    bytes[10] = bytes[11] = 0;
  }
  operator long double() const {
    long double value = 0;
    std::memcpy(&value, bytes, 10);
    return value;
  }
};
static_assert(sizeof(f96) == 12);

template <class T>
constexpr element_type element_type_of = EF_VOID;
template <>
inline constexpr element_type element_type_of<uint8_t> = EF_U8;
template <>
inline constexpr element_type element_type_of<uint16_t> = EF_U16;
template <>
inline constexpr element_type element_type_of<uint32_t> = EF_U32;
template <>
inline constexpr element_type element_type_of<uint64_t> = EF_U64;
template <>
inline constexpr element_type element_type_of<int8_t> = EF_S8;
template <>
inline constexpr element_type element_type_of<int16_t> = EF_S16;
template <>
inline constexpr element_type element_type_of<int32_t> = EF_S32;
template <>
inline constexpr element_type element_type_of<int64_t> = EF_S64;
template <>
inline constexpr element_type element_type_of<float> = EF_F32;
template <>
inline constexpr element_type element_type_of<double> = EF_F64;
template <>
inline constexpr element_type element_type_of<f96> = EF_F96;
// Types of which fields are read only.
template <class T>
inline constexpr element_type element_type_of<const T> = element_type_of<T>;

template <class Visitor>
bool visit_element_type(int type, Visitor&& visit) {
  switch (type) {
    case EF_U8:
      visit(std::type_identity<uint8_t>());
      return true;
    case EF_U16:
      visit(std::type_identity<uint16_t>());
      return true;
    case EF_U32:
      visit(std::type_identity<uint32_t>());
      return true;
    case EF_U64:
      visit(std::type_identity<uint64_t>());
      return true;
    case EF_S8:
      visit(std::type_identity<int8_t>());
      return true;
    case EF_S16:
      visit(std::type_identity<int16_t>());
      return true;
    case EF_S32:
      visit(std::type_identity<int32_t>());
      return true;
    case EF_S64:
      visit(std::type_identity<int64_t>());
      return true;
    case EF_F32:
      visit(std::type_identity<float>());
      return true;
    case EF_F64:
      visit(std::type_identity<double>());
      return true;
    case EF_F96:
      visit(std::type_identity<f96>());
      return true;
    default:
      return false;  // void, private: nothing to compute with
  }
}

// False when the field's type holds no numbers; the visitor is not called then.
template <class Visitor>
bool visit_elements(const extrafield& field, Visitor&& visit) {
  return visit_element_type(static_cast<int>(field.type), visit);
}

template <class T>
std::span<T> plane_elements(const extrafield& field, size_t plane) {
  return {field.plane<T>(plane), field.plane_elements};
}
