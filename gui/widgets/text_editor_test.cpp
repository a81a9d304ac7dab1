#include "gui/widgets/text_editor.h"

#include <doctest/doctest.h>

#include <string>

#include "gui/widgets/styled_text.h"

namespace {

widget_event pressed(uint32_t symbol, uint32_t modifiers) {
  widget_event what;
  what.event = gii_new_event(evKeyPress, 0);
  what.event.key.symbol = symbol;
  what.pointer.modifiers = modifiers;
  return what;
}

// The text with the cursor as "|" and a selection in brackets.
std::string shown(const text_editor& editor) {
  std::string text(editor.text());
  const int from = editor.selection_start(), to = editor.selection_end(), cursor = editor.cursor();
  const auto put = [&](int place, const char* mark) { text.insert(place, mark); };
  if (from == to) {
    put(cursor, "|");
    return text;
  }
  put(to, cursor == to ? "]|" : "]");
  put(from, cursor == from ? "|[" : "[");
  return text;
}

}  // namespace

TEST_CASE("typing") {
  // < > left and right, { } with Shift, ^ v up and down, B backspace, D delete, H home, E end, @ Ctrl+A, &
  // Ctrl+E
  const struct {
    std::string start, keys, result;
  } cases[] = {
      {"abc", "<<x", "ax|bc"},
      {"abc", "B", "ab|"},
      {"abc", "HBD", "|bc"},
      {"abc", "{{D", "a|"},
      {"abc", "{{x", "ax|"},
      {"abc", "{{", "a|[bc]"},
      {"abc", "{{<", "|abc"},
      {"ab\ncde\nf", "^", "ab\nc|de\nf"},
      {"ab\ncde\nf", "^E^", "ab|\ncde\nf"},
      {"ab\ncde\nf", "^^^", "a|b\ncde\nf"},
      {"ab\ncde\nf", "@", "|ab\ncde\nf"},
      {"ab\ncde\nf", "^^&", "ab\ncde\nf|"},
      {"12345678", "9", "12345678|"},  // full
      {"12345678", "{9", "12345679|"},
      {std::string("a\3\1\2\3"), "B", "a|"},  // a colour goes as a whole
  };
  for (const auto& c : cases) {
    CAPTURE(c.start);
    CAPTURE(c.keys);
    text_editor editor(9);
    editor.assign(c.start);
    for (const char key : c.keys) {
      editor.lines = wrapped_lines(editor.text(), 100, true);
      static const std::string letters = "<>{}^vBDHE@&";
      constexpr uint32_t symbols[] = {GII_LEFT,      GII_RIGHT,  GII_LEFT, GII_RIGHT, GII_UP, GII_DOWN,
                                      GII_BACKSPACE, GII_DELETE, GII_HOME, GII_END,   1,      5};
      const size_t special = letters.find(key);
      const uint32_t modifiers = key == '{' || key == '}' ? 1 : key == '@' || key == '&' ? 2 : 0;
      editor.key(pressed(special == letters.npos ? key : symbols[special], modifiers), nullptr);
    }
    CHECK(shown(editor) == c.result);
  }
}

TEST_CASE("a script may shorten or fill the text at any time") {
  text_editor editor(9);
  editor.assign("12345678");
  editor.select_all();
  editor.buffer()[2] = 0;
  editor.key(pressed(GII_DELETE, 0), nullptr);
  CHECK(shown(editor) == "|");
  std::fill_n(editor.buffer(), 9, 'x');
  editor.clamp();
  CHECK(editor.text().size() == 8);
}

TEST_CASE("wrapped_lines") {
  const struct {
    std::string text;
    int columns;
    bool for_cursor;
    std::vector<int> starts;
  } cases[] = {
      {"", 5, false, {0}},
      {"one two", 5, false, {0, 4}},
      {"one two", 3, false, {0, 4}},
      {"one\ntwo", 5, false, {0, 4}},
      {"onetwo", 3, false, {0, 3}},
      {"one two", 4, true, {0, 4}},
      {"onetwo", 3, true, {0, 3, 6}},
      {"a\3xyzbc", 3, false, {0}},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    CAPTURE(c.columns);
    CHECK(wrapped_lines(c.text, c.columns, c.for_cursor) == c.starts);
  }
}
