// $root.func.debug: looking into calls and the log.

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "core/log.h"
#include "core/tokenise.h"
#include "functions/adapter.h"

static void dump_arguments(func_call& call) {
  fputs("Dumping args:\n", stderr);
  int number = 0;
  for (const var_list* node = call.rest; node; node = node->next) {
    fprintf(stderr, "Arg #%d is %p.\n", ++number, static_cast<void*>(node->entry));
  }
}

static bool read_bits(std::string_view text, const bitname* names, int32_t& bits) {
  std::string copy(text);
  char* cursor = copy.data();
  return parse_getnamedbits(&cursor, &bits, names) == 0;
}

namespace {

// A time limit in seconds; zero and below set none.
struct time_limit {
  explicit time_limit(std::optional<double> seconds) : given(seconds && *seconds > 0) {
    if (!given) return;
    const double rounded = *seconds + 0.0000005;
    const double whole = std::floor(rounded);
    time.tv_sec = static_cast<time_t>(std::min(whole, 1e15));
    time.tv_usec = static_cast<suseconds_t>((rounded - whole) * 1000000);
  }
  const timeval* get() const { return given ? &time : nullptr; }

  bool given;
  timeval time = {};
};

}  // namespace

static varentry* read_log(func_call& call, std::optional<int32_t> count,
                          std::optional<std::string_view> subsystem,
                          std::optional<std::string_view> severities, std::optional<std::string_view> form,
                          std::optional<double> from, std::optional<double> to) {
  int32_t subsystem_number = 0;
  if (!read_bits(subsystem.value_or("All"), debug_subsys_bitnames, subsystem_number)) {
    return func_fail(call.error, "Cannot parse subsystem string.");
  }
  int32_t severity_mask = 0;
  if (!read_bits(severities.value_or("User"), debug_severity_bitnames, severity_mask)) {
    return func_fail(call.error, "Cannot parse severity-mask string.");
  }
  const char letter = form && !form->empty() ? form->front() : 'h';
  const int form_number = letter == 'c' || letter == 'C' ? 2 : letter == 'm' || letter == 'M' ? 0 : 1;

  const std::unique_ptr<char, decltype(&free)> text(
      MRDebugGetstrInmem(form_number, count.value_or(-1), subsystem_number, severity_mask,
                         time_limit(from).get(), time_limit(to).get()),
      free);
  if (!text) return nullptr;
  varentry* result = add_result(call, text.get());
  return result ? result : func_fail(call.error, "Cannot create retstr.");
}

static const function_row rows[] = {
    {"dumpargs", script_function<dump_arguments>},
    {"getlog",
     script_function<read_log, "lastnr", "subsysstr", "sevmaskstr", "formatstr", "Mintime", "Maxtime">},
};

varentry* functions_debug_init(var_scope* func) {
  return add_functions(var_add_struct(func, "debug")->as_scope(), rows);
}
