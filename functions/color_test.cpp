#include "functions/function_testing.h"

TEST_CASE("color functions") {
  function_fixture script;
  var_scope* red = var_add_struct(script.context.scope, "red")->as_scope();
  for (const char* channel : {"r", "g", "b"}) var_add_int(red, channel, *channel == 'r' ? 65535 : 0);
  var_add_struct(script.context.scope, "bad");
  script.check({
      {"$color.tostring($color.named(Grey),1)", "8000 8000 8000 ffff"},
      {"typeof($color.named(purple))", "void"},
      {"$color.named(1)", "error: func.color.named: First argument must be a string."},
      {"$color.tostring($red)", "ffff 0000 0000"},
      {"$color.tostring(65536,-1,0,0,1)", "0000 ffff 0000 0000"},
      {"$color.tostring($color.maxV(16384,8192,0,65535),1)", "ffff 7fff 0000 ffff"},
      {"$color.tostring($color.maxV(0,0,0,1),1)", "0000 0000 0000 0001"},
      {"$color.tostring($color.maxSV(32768,16384,16384,65535))", "ffff 0000 0000"},
      {"$color.tostring($color.maxSV($color.named(grey)))", "ffff ffff ffff"},
      {"$color.tostring($color.outline($color.named(black)))", "bfff bfff bfff"},
      {"$color.tostring($color.outline($color.named(white)))", "3fff 3fff 3fff"},
      {"$color.tostring($color.scale($color.named(white),0.5))", "7fff 7fff 7fff"},
      {"$color.tostring($color.scale($color.named(white),2))", "ffff ffff ffff"},
      {"$color.tostring($color.scale($color.named(white),-1),1)", "0000 0000 0000 ffff"},
      {"$color.scale($red)", "error: factor-argument must be convertible to double."},
      {"$color.equal($red,65535,0,0,65535)", "1"},
      {"$color.equal($red,65535,0,0,0)", "0"},
      {"$color.toYUV($color.named(white)).y", "1.000000"},
      {"$color.toYUV($red).v", "0.614777"},
      {"$color.equal($red,$bad)", "error: col2-argument struct is not vector."},
      {"$color.maxV(1,2)", "error: hb-argument must be convertible to an integer."},
  });
}
