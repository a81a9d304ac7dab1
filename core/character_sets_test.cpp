#include "core/character_sets.h"

#include <doctest/doctest.h>

TEST_CASE("texts with letters of both character sets") {
  const struct {
    std::string given, text, utf8;
  } cases[] = {
      {"plain", "plain", "plain"},          {"S\xfc\xdf", "S\xfc\xdf", "Süß"},
      {"Süß", "S\xfc\xdf", "Süß"},          {"Łó", "Ł\xf3", "Łó"},
      {"頭部 \xe4", "頭部 \xe4", "頭部 ä"}, {"cut \xe9\xa0", "cut \xe9\xa0", "cut é\u00a0"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.given);
    CHECK(utf8_as_text(c.given) == c.text);
    CHECK(text_as_utf8(c.given) == c.utf8);
    CHECK(text_as_utf8(c.text) == c.utf8);
  }
}
