#include <string>

#include "gui/widgets/stock.h"
#include "gui/widgets/widget_testing.h"

TEST_CASE("a text area grows with its lines, and wraps them") {
  if (!rootscope) rootscope = var_scope_create();
  const test_window shown(400, 300);
  font letters;
  letters.glyphs = {6, 10, 6, 10, 10, 1, std::vector<uint8_t>(2560)};
  ggi_widget* const area =
      shown.add(ggiWidgetCreateMRTextAreaExt("one two", 10, 1, 3, 20, TEXT_AREA_EDITABLE, &letters, nullptr));
  const varentry* const variable = ggiWidgetPublish(area, "area");
  varentry* const value = var_var_find_inscope(variable->as_scope(), "value");
  const int line = area->area().height;
  CHECK(area->area().width == 68);
  ggiWidgetFocus(area);
  shown.key(GII_END);
  shown.type(" three");
  shown.redraw();
  CHECK(area->area().height == line + 10);
  CHECK(std::string(value->as_string()) == "one two three");

  shown.click(4 + 6 * 2, 4 + 15);  // behind the second letter of the second line
  shown.key(GII_ENTER);
  CHECK(std::string(value->as_string()) == "one two th\nree");
  shown.type("123456789");
  CHECK(std::string(value->as_string()) == "one two th\n12345ree");  // 19 bytes and the end
  var_set_string(value, "a");
  shown.key(GII_BACKSPACE);
  shown.key(GII_BACKSPACE);
  CHECK(std::string(value->as_string()).empty());
  shown.redraw();
  CHECK(area->area().height == line);
}
