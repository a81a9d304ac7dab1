#include "functions/function_testing.h"

TEST_CASE("reading the log back") {
  function_fixture script;
  debug_printf(LOG_SYS_BUS, LOG_SEV_ERROR, "one\n");
  debug_printf(LOG_SYS_BUS, LOG_SEV_WARNING, "two\n");
  debug_printf(LOG_SYS_SOUND, LOG_SEV_WARNING, "three\n");
  const auto has = [&](const std::string& call, const char* text) {
    return script.evaluate("$debug.getlog(" + call + ")").find(text) != std::string::npos;
  };
  CHECK(has("", "one"));
  CHECK(has("", "three"));
  CHECK_FALSE(has("1", "two"));
  CHECK_FALSE(has(",Bus", "three"));
  CHECK_FALSE(has(",,Warning", "one"));
  CHECK(has(",,,h,1", "Sound"));
  CHECK_FALSE(has(",,,m", "Sound"));
  script.check({
      {"typeof($debug.getlog(0))", "void"},
      {"typeof($debug.getlog(,,,,,1))", "void"},
      {"$debug.getlog($debug)", "error: lastnr-argument must be an integer, if given."},
      {"$debug.getlog(,nothing)", "error: Cannot parse subsystem string."},
      {"$debug.getlog(,,nothing)", "error: Cannot parse severity-mask string."},
      {"$debug.getlog(,,,,$debug)", "error: Mintime-argument must be convertible to double."},
  });
}
