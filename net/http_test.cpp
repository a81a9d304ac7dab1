#include "net/http.h"

#include <doctest/doctest.h>

TEST_CASE("http_unescape") {
  const struct {
    std::string text;
    bool plus_is_blank, good;
    std::string result;
  } cases[] = {
      {"a+b%20c%2fd%2F", true, true, "a b c/d/"},
      {"a+b", false, true, "a+b"},
      {"%41%4", true, false, "A%4"},
      {"%4g", true, false, "%4g"},
      {"%", true, false, "%"},
      {"%2541", true, true, "%41"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    std::string text = c.text;
    CHECK(http_unescape(text, c.plus_is_blank) == c.good);
    CHECK(text == c.result);
  }
}

TEST_CASE("http_header_value looks at whole names only") {
  const std::string_view header =
      "GET /Accept: HTTP/1.1\r\nX-Accept: wrong\r\nACCEPT: \t text/html\r\nAccept: second\r\nEmpty:";
  CHECK(http_header_value(header, "Accept") == "text/html");
  CHECK(http_header_value(header, "Empty") == "");
  CHECK(http_header_value(header, "GET /Accept") == "");
}
