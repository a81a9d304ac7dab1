// Renderers that cast rays say all about their modes in one table: a tuple of rows, in which a mode's place
// is its number.
#pragma once

#include <array>
#include <iterator>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

template <class About, class Sample>
struct mode_row {
  About about;    // its name, and what is to know without a look at samples
  Sample sample;  // [](auto& ray) { ... }: what a ray makes of the sample where it is
};
template <class About, class Sample>
mode_row(About, Sample) -> mode_row<About, Sample>;

// What a renderer_type wants.
template <const auto& Rows>
constexpr std::array mode_names = std::apply(
    [](const auto&... row) {
      return std::array{row.about.name..., static_cast<const char*>(nullptr)};
    },
    Rows);

template <const auto& Rows>
constexpr std::array about_modes = std::apply([](const auto&... row) { return std::array{row.about...}; },
                                              Rows);

// Instances may have numbers that stand for no mode.
template <const auto& Rows>
auto about_mode(int number) {
  const auto& all = about_modes<Rows>;
  return number >= 0 && number < std::ssize(all) ? all[number] : std::remove_cvref_t<decltype(all[0])>{};
}

template <const auto& Rows>
constexpr auto mode_numbers = std::make_index_sequence<about_modes<Rows>.size()>();

template <const auto& Rows>
consteval int mode_named(std::string_view name) {
  int number = 0;
  while (name != about_modes<Rows>[number].name) ++number;  // what is missing does not compile
  return number;
}
