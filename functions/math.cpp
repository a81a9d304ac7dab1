// $root.func.math: real functions, constants, numbers as text and a seedable random generator.

#include <cmath>
#include <cstdlib>
#include <ctime>
#include <numbers>

#include "core/log.h"
#include "functions/adapter.h"

static int32_t sign(double x) { return (x > 0) - (x < 0); }
static double arc_sine(double x) { return std::atan2(x, std::sqrt(1 - x * x)); }
static double arc_cosine(double x) { return std::atan2(std::sqrt(1 - x * x), x); }

static int32_t optional_int(const varentry* entry) {
  int32_t value = -1;
  if (entry) var_toint(entry, &value);
  return value;
}

// printf with a width chosen by the script, cut to 255 characters.
template <typename... Values>
static std::string format(const char* pattern, Values... values) {
  char text[256];
  snprintf(text, sizeof text, pattern, values...);
  return text;
}

// -1 stands for "not given". A negative width fills up on the right; beyond the buffer it makes no
// difference.
static int limit_width(int32_t width) { return std::clamp(width, -255, 100); }

static std::optional<std::string> number_text(func_call& call, varentry* value, varentry* width_given,
                                              varentry* precision_given) {
  if (value->type == VAR_VOID) {
    debug_printf(LOG_SYS_FUNCTION, LOG_SEV_DEBUG, "func.math.tostring: Argument 1 is (void).\n");
    return {};
  }
  double number = 0;
  if (var_todouble(value, &number) != 0) {
    call.fail("func.math.tostring: Argument 1 must be convertible to double.");
    return {};
  }
  const int width = limit_width(optional_int(width_given));
  const int precision = std::min(optional_int(precision_given), 100);
  if (width == -1 && precision == -1) return format("%f", number);
  if (width == -1) return format("%.*f", precision, number);
  if (precision == -1) return format("%*.f", width, number);
  return format("%*.*f", width, std::min(precision, width), number);
}

static std::string hexadecimal(int32_t value, varentry* width_given) {
  const int width = limit_width(optional_int(width_given));
  return width == -1 ? format("%x", value) : format("%0*x", width, value);
}

// Without a width it writes hexadecimal digits, which scripts have come to know.
static std::string zero_padded(int32_t value, varentry* width_given) {
  const int width = limit_width(optional_int(width_given));
  return width == -1 ? format("%x", value) : format("%0*d", width, value);
}

constexpr int32_t random_max = 0x7fffffff;
static unsigned random_state = 0;

static void seed(int32_t value) {
  random_state = value ? static_cast<unsigned>(value) : static_cast<unsigned>(time(nullptr));
}

// Draws above the largest multiple of the count are rejected, so that every result is equally likely.
static int32_t random_int(int32_t maximum) {
  if (maximum <= 0) return 0;
  if (maximum == random_max) return rand_r(&random_state);
  const uint32_t count = static_cast<uint32_t>(maximum) + 1;
  const uint32_t limit = 0x80000000u / count * count;
  uint32_t draw = 0;
  do {
    draw = static_cast<uint32_t>(rand_r(&random_state));
  } while (draw >= limit);
  return static_cast<int32_t>(draw % count);
}

static double random_double(double limit) { return limit * rand_r(&random_state) / 2147483648.0; }

template <double (*Function)(double)>
constexpr func_callback real = script_function<Function, "arg">;
template <double (*Function)(double, double)>
constexpr func_callback real_pair = script_function<Function, "arg1", "arg2">;

constexpr literal whole_number = "func.math.tostring: Argument 1 must be convertible to int.";

static const function_row math_rows[] = {
    {"sign", script_function<sign, "arg">},
    {"fabs", real<std::fabs>},
    {"floor", real<std::floor>},
    {"ceil", real<std::ceil>},
    {"round", real<std::round>},
    {"sqrt", real<std::sqrt>},
    {"pow", real_pair<std::pow>},
    {"exp", real<std::exp>},
    {"log", real<std::log>},
    {"log10", real<std::log10>},
    {"sin", real<std::sin>},
    {"cos", real<std::cos>},
    {"tan", real<std::tan>},
    {"asin", real<arc_sine>},
    {"acos", real<arc_cosine>},
    {"atan", real<std::atan>},
    {"atan2", real_pair<std::atan2>},
    {"tostring", script_function<number_text, "func.math.tostring: Argument 1 must be present.", "", "">},
    {"tohex", script_function<hexadecimal, whole_number, "">},
    {"to0dez", script_function<zero_padded, whole_number, "">},
};

static const function_row random_rows[] = {
    {"seed", script_function<seed, "random_seed">},
    {"getint", script_function<random_int, "maxvalue">},
    {"getdouble", script_function<random_double, "arg">},
};

varentry* functions_math_init(var_scope* func) {
  var_scope* math = var_add_struct(func, "math")->as_scope();
  var_scope* constants = var_add_struct(math, "const")->as_scope();
  var_add_double(constants, "pi", std::numbers::pi);
  var_add_double(constants, "e", std::numbers::e);
  var_add_double(constants, "sqrt2", std::numbers::sqrt2);
  add_functions(math, math_rows);

  var_scope* random = var_add_struct(math, "random")->as_scope();
  var_add_int(random, "MAX", random_max);
  return add_functions(random, random_rows);
}
