#include "gui/widgets/widget.h"

#include "core/lock.h"
#include "functions/function_testing.h"
#include "gui/widgets/stock.h"
#include "gui/widgets/widget_testing.h"

TEST_CASE("func.widget") {
  function_fixture functions;
  const command_guard lock(command_lock());
  const test_window shown(300, 200);
  functions.check({
      {"$widget.info(\"\",-1,-1,300)", "error: h-argument must be convertible to an integer."},
      {"$widget.info(\"\",,,300,100)", "error: question argument must be a string."},
      {"$widget.confirm(\"\",$widget,,300,100,\"?\")", "error: x-argument must be an integer, if given."},
      {"$widget.confirm(\"nowhere\",,,300,100,\"?\")", ""},
      {"$widget.dropdown(\"\",,,100,100,,\"a\")", "-1"},
      {"$widget.dropdown(\"test\",,,100,100)", "-1"},
      {"$widget.dropdown_s(\"test\",,,100,100,,3)", "error: labels-argument must be be a string, if given."},
      {"$widget.dropdown_s(\"\",,,100,100,,\"a\")", ""},
  });
  press_later({GII_ENTER});
  CHECK(functions.evaluate("$widget.confirm(\"test\",,,200,100,\"Delete it?\")") == "1");
  press_later({GII_ENTER});
  CHECK(functions.evaluate("$widget.getstring(\"\",,,200,100,\"Name\",,,\"head\")") == "head");
  press_later({GII_ENTER});
  CHECK(functions.evaluate("$widget.dropdown_s(\"test\",,,0,0,,\"one\\ntwo\")") == "one");
}

TEST_CASE("methods of widget variables") {
  function_fixture functions;
  const test_window shown;
  ggi_widget* const button = shown.add(ggiWidgetMakeTextbutton("x"));
  ggiWidgetPublish(button, "mine");
  functions.evaluate("$root.widget.mine.setinactive()");
  CHECK(!button->enabled());
  functions.evaluate("$root.widget.mine.setinactive(0)");
  functions.evaluate("$root.widget.mine.focus()");
  CHECK(button->focused());
  functions.check({
      {"$root.widget.mine.setmodal($widget)", "error: argument-argument must be an integer, if given."},
      {"$root.widget.mine.unfocus()", ""},
  });
  CHECK(!button->focused());
}
