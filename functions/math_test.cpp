#include "functions/function_testing.h"

TEST_CASE("math functions") {
  function_fixture script;
  script.check({
      {"$math.sign(-0.5)", "-1"},
      {"$math.sign(0)", "0"},
      {"$math.sign(text+1)", "0"},
      {"$math.floor(-0.5)", "-1.000000"},
      {"$math.ceil(-0.5)", "-0.000000"},
      {"$math.round(2.5)", "3.000000"},
      {"$math.round(-2.5)", "-3.000000"},
      {"$math.pow(2,10)", "1024.000000"},
      {"$math.atan2(1,0)*2-$math.const.pi", "0.000000"},
      {"$math.asin(2)", "-nan"},
      {"$math.acos(0.5)*3-$math.const.pi", "0.000000"},
      {"$math.log(0)", "-inf"},
      {"$math.log10(1000)", "3.000000"},
      {"$math.tostring(3.14159)", "3.141590"},
      {"$math.tostring(3.14159,8)", "       3"},
      {"$math.tostring(3.14159,,2)", "3.14"},
      {"$math.tostring(3.14159,6,9)", "3.141590"},
      {"sizeof($math.tostring(1,1000000))", "100"},
      {"typeof($math.tostring($missing))", "void"},
      {"$math.tohex(255)", "ff"},
      {"$math.tohex(255,4)", "00ff"},
      {"$math.to0dez(255,5)", "00255"},
      {"$math.to0dez(255)", "ff"},
      {"$math.fabs()", "error: arg-argument must be convertible to double."},
      {"$math.pow(2)", "error: arg2-argument must be convertible to double."},
      {"$math.tostring()", "error: func.math.tostring: Argument 1 must be present."},
      {"$math.tostring($math)", "error: func.math.tostring: Argument 1 must be convertible to double."},
      {"$math.tohex($math)", "error: func.math.tostring: Argument 1 must be convertible to int."},
      {"$math.random.seed()", "error: random_seed-argument must be convertible to an integer."},
  });
}

TEST_CASE("random numbers repeat after the same seed and stay within their limits") {
  function_fixture script;
  const auto draws = [&] {
    std::string all = script.evaluate("$math.random.seed(42)");
    for (int i = 0; i < 20; ++i) all += script.evaluate("$math.random.getint(1000)") + " ";
    return all;
  };
  CHECK(draws() == draws());

  int seen = 0;
  for (int i = 0; i < 200; ++i) seen |= 1 << std::stoi(script.evaluate("$math.random.getint(2)"));
  CHECK(seen == 7);
  for (int i = 0; i < 50; ++i) {
    const double value = std::stod(script.evaluate("$math.random.getdouble(-2)"));
    CHECK(value <= 0);
    CHECK(value >= -2);
  }
  CHECK(script.evaluate("$math.random.getint(0)") == "0");
  CHECK(script.evaluate("$math.random.getint(-1)") == "0");
  CHECK(script.evaluate("$math.random.getint($math.random.MAX)>=0") == "1");
}
