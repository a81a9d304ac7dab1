#include <ctime>

#include "functions/function_testing.h"

TEST_CASE("environment variables") {
  function_fixture script;
  script.check({
      {"$system.env.setenv(FUNCTION_TEST,value)", ""},
      {"$system.env.getenv(FUNCTION_TEST)", "value"},
      {"$system.env.setenv(FUNCTION_TEST,1)", ""},  // no text: nothing changes
      {"$system.env.getenv(FUNCTION_TEST)", "value"},
      {"$system.env.unsetenv(FUNCTION_TEST)", ""},
      {"typeof($system.env.getenv(FUNCTION_TEST))", "void"},
      {"$system.env.getenv()", "error: First argument must be environment variable name."},
  });
}

TEST_CASE("dates and times") {
  setenv("TZ", "UTC", 1);
  tzset();
  function_fixture script;
  script.check({
      {"$system.time.isodate(0)", "1970-01-01"},
      {"$system.time.dicomdate(0)", "19700101"},
      {"$system.time.dicomtime(3661)", "010101"},
      {"$system.time.dicomdatetime(0)", "19700101000000"},
      {"$system.time.year(0)+$system.time.month(0)+$system.time.day(86400)", "1973"},
      {"$system.time.hour(3600)+$system.time.minute(120)+$system.time.second(3)", "6"},
      {"$system.time.weekday(0)", "4"},
      {"$system.time.year()>2000", "1"},
      {"$system.time.gettime()>1000000000", "1"},
      {"$system.time.year(text)", "error: Optional time argument must be an integer."},
      {"$system.env.setenv(TZ,\"ABC-2\")", ""},
      {"$system.time.hour(0)", "2"},
      {"$system.time.dicom2isodate(\"20130214x\")", "2013-02-14"},
      {"$system.time.dicom2isodate(\"2013021\")", R"(????-??-??)"},
      {"$system.time.dicom2isotime(\"235959.123\")", "23:59:59"},
      {"$system.time.dicom2isotime(\"23595\")", "??:??:??"},
      {"$system.time.dicom2isotime(1)", "error: dicomtime-argument must be a string."},
  });
}
