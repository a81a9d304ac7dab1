// $root.func.system: environment variables, the clock and the calendar.

#include <sys/time.h>

#include <ctime>

#include "core/environment.h"
#include "core/log.h"
#include "functions/adapter.h"

// A wrong argument of these two is only logged: the expression goes on.
static const char* environment_text(const varentry* argument, const char* complaint) {
  if (argument && argument->type == VAR_STRING) return argument->as_string();
  debug_printf(LOG_SYS_FUNCTION, LOG_SEV_ERROR, "%s", complaint);
  return nullptr;
}

static void setenv_function(varentry* name_given, varentry* value_given) {
  const char* name =
      environment_text(name_given, "func.system.env.setenv: Argument 1 must be environment variable name.\n");
  if (!name) return;
  const char* value = environment_text(
      value_given, "func.system.env.setenv: Argument 2 must be environment variable value.\n");
  if (value) set_environment(name, value);
}

static void unsetenv_function(varentry* name_given) {
  const char* name = environment_text(
      name_given, "func.system.env.unsetenv: Argument 1 must be environment variable name.\n");
  if (name) set_environment(name, nullptr);
}

static double now() {
  timeval time;
  gettimeofday(&time, nullptr);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) * 0.000001;
}

namespace {

// The local time of an optional argument, the present one without it.
struct calendar : tm {};

bool read_argument(func_call& call, const char* label, calendar& value) {
  std::optional<int32_t> seconds;
  if (call.peek() && call.peek()->type == VAR_STRING) return call.fail(label);  // a date is no time
  if (!read_argument(call, label, seconds)) return false;
  const time_t moment = seconds ? *seconds : time(nullptr);
  tzset();  // a script may have changed TZ
  localtime_r(&moment, &value);
  return true;
}

}  // namespace

static int32_t year(const calendar& time) { return time.tm_year + 1900; }
static int32_t month(const calendar& time) { return time.tm_mon + 1; }
static int32_t day(const calendar& time) { return time.tm_mday; }
static int32_t hour(const calendar& time) { return time.tm_hour; }
static int32_t minute(const calendar& time) { return time.tm_min; }
static int32_t second(const calendar& time) { return time.tm_sec; }
static int32_t weekday(const calendar& time) { return time.tm_wday; }

template <literal Pattern>
static std::string formatted(const calendar& time) {
  char text[64];
  return {text, strftime(text, sizeof text, Pattern.text, &time)};
}

// Attributes hold "YYYYMMDD" and "HHMMSS.FFFFFF"; what follows the seconds is dropped.
static std::string iso_date(std::string_view text) {
  if (text.size() < 8) return R"(????-??-??)";
  return std::string(text.substr(0, 4)).append("-").append(text, 4, 2).append("-").append(text, 6, 2);
}

static std::string iso_time(std::string_view text) {
  if (text.size() < 6) return "??:??:??";
  return std::string(text.substr(0, 2)).append(":").append(text, 2, 2).append(":").append(text, 4, 2);
}

static const function_row environment_rows[] = {
    {"getenv", script_function<environment, "First argument must be environment variable name.">},
    {"setenv", script_function<setenv_function, "", "">},
    {"unsetenv", script_function<unsetenv_function, "">},
};

template <auto Function>
constexpr func_callback of_time = script_function<Function, "Optional time argument must be an integer.">;

static const function_row time_rows[] = {
    {"gettime", script_function<now>},
    {"isodate", of_time<formatted<"%Y-%m-%d">>},
    {"dicomdate", of_time<formatted<"%Y%m%d">>},
    {"dicomtime", of_time<formatted<"%H%M%S">>},
    {"dicomdatetime", of_time<formatted<"%Y%m%d%H%M%S">>},
    {"year", of_time<year>},
    {"month", of_time<month>},
    {"day", of_time<day>},
    {"hour", of_time<hour>},
    {"minute", of_time<minute>},
    {"second", of_time<second>},
    {"weekday", of_time<weekday>},
    {"dicom2isodate", script_function<iso_date, "dicomdate">},
    {"dicom2isotime", script_function<iso_time, "dicomtime">},
};

varentry* functions_system_env_init(var_scope* scope) {
  return add_functions(var_add_struct(scope, "env")->as_scope(), environment_rows);
}

varentry* functions_system_init(var_scope* func) {
  var_scope* system = var_add_struct(func, "system")->as_scope();
  functions_system_env_init(system);
  return add_functions(var_add_struct(system, "time")->as_scope(), time_rows);
}
