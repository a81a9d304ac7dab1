// Turns an ordinary C++ function into a script function.
//
//   static int32_t position(std::string_view text, std::string_view pattern);
//   static std::string left(std::string_view text, int32_t count);
//
//   const function_row rows[] = {
//       {"strstr", script_function<position, "First ", "Second ">},
//       {"left", script_function<left, "First ", "numchars">},
//   };
//
// The parameters' types say how the arguments are read; the labels, one each, make the message for a bad one:
// "numchars" gives "numchars-argument must be convertible to an integer.", "First " gives "First argument
// must be a string.", and a label that ends in a full stop is the whole message. An argument is missing when
// the list ends before it or when it is empty, as between two commas.
//
//   int32_t, double                  whatever converts to it
//   int64_t                          the same; beyond 32 bits it is a double for scripts
//   std::string_view, const char*    a string, never null
//   std::optional of these           may be missing
//   varentry*                        any value; with the label "" it may be missing (null)
//   func_vector                      a struct with x, y and z, or three numbers
//
// A family adds types of its own by overloading read_argument and add_result. A first parameter `func_call&`
// gives the function its surroundings and takes no label.
//
// What the function returns becomes the result; nothing, an empty std::optional and null become void.
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <vector>

#include "core/vectors.h"
#include "language/functions.h"

// One call of a script function.
struct func_call {
  varentry* function;  // its own entry; null when a method is called from C++
  varentry* self;      // the object whose method it is, or null
  var_list* rest;      // the arguments that are not read yet
  cmd_context* context;
  var_scope* scope;  // where the result goes
  const char* name;  // and under which name
  func_error* error;

  varentry* next();  // takes the next argument; null when it is missing
  varentry* peek() const { return rest ? rest->entry : nullptr; }
  // Both return false, for `return call.fail(...)` in a reader.
  bool fail(const char* message);
  bool fail_argument(const char* label, const char* requirement);
};

using func_vector = vector3;

bool read_argument(func_call& call, const char* label, int32_t& value);
bool read_argument(func_call& call, const char* label, int64_t& value);
bool read_argument(func_call& call, const char* label, double& value);
bool read_argument(func_call& call, const char* label, const char*& value);
bool read_argument(func_call& call, const char* label, std::string_view& value);
bool read_argument(func_call& call, const char* label, std::optional<int32_t>& value);
bool read_argument(func_call& call, const char* label, std::optional<double>& value);
bool read_argument(func_call& call, const char* label, std::optional<std::string_view>& value);
bool read_argument(func_call& call, const char* label, varentry*& value);
bool read_argument(func_call& call, const char* label, func_vector& value);

varentry* add_result(func_call& call, int32_t value);
varentry* add_result(func_call& call, int64_t value);
varentry* add_result(func_call& call, double value);
varentry* add_result(func_call& call, const char* value);  // null gives void
varentry* add_result(func_call& call, const std::string& value);
varentry* add_result(func_call& call, std::string_view value);
varentry* add_result(func_call& call, const std::vector<std::string>& value);  // an array
varentry* add_result(func_call& call, const func_vector& value);
inline varentry* add_result(func_call&, varentry* existing) { return existing; }

template <typename Value>
varentry* add_result(func_call& call, const std::optional<Value>& value) {
  return value ? add_result(call, *value) : nullptr;
}

// A text that can be a template argument.
struct literal {
  char text[96] = {};

  consteval literal(const char* source) { append(source); }
  friend constexpr literal operator+(const literal& first, const literal& second) {
    literal both = first;
    both.append(second.text);
    return both;
  }

 private:
  constexpr void append(const char* source) {
    size_t end = 0;
    while (text[end]) ++end;
    while (*source) text[end++] = *source++;  // does not compile when it gets too long
  }
};

namespace function_adapter {

template <typename Function>
struct signature;
template <typename Result, typename... Parameters>
struct signature<Result (*)(Parameters...)> {
  using arguments = std::tuple<std::remove_cvref_t<Parameters>...>;
  static constexpr bool takes_call = false;
};
template <typename Result, typename... Parameters>
struct signature<Result (*)(func_call&, Parameters...)> {
  using arguments = std::tuple<std::remove_cvref_t<Parameters>...>;
  static constexpr bool takes_call = true;
};

}  // namespace function_adapter

template <auto Function, literal... Labels>
varentry* script_function(varentry* function, varentry* self, var_list* arguments, cmd_context* context,
                          var_scope* result_scope, const char* result_name, func_error* error) {
  using signature = function_adapter::signature<decltype(Function)>;
  static_assert(std::tuple_size_v<typename signature::arguments> == sizeof...(Labels), "a label each");

  func_call call{function, self, arguments, context, result_scope, result_name, error};
  typename signature::arguments values{};
  const auto read = [&](auto&... value) { return (read_argument(call, Labels.text, value) && ...); };
  if (!std::apply(read, values)) return nullptr;

  const auto run = [&](const auto&... value) {
    if constexpr (signature::takes_call) {
      return Function(call, value...);
    } else {
      return Function(value...);
    }
  };
  if constexpr (std::is_void_v<decltype(std::apply(run, values))>) {
    std::apply(run, values);
    return nullptr;
  } else {
    const auto result = std::apply(run, values);
    return error->code == 2 ? nullptr : add_result(call, result);
  }
}
