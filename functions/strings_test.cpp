#include "functions/function_testing.h"

TEST_CASE("cutting and searching texts") {
  function_fixture script;
  script.check({
      {"$strings.length(hello)", "5"},
      {"$strings.left(hello,2)", "he"},
      {"$strings.left(hello,-2)", ""},
      {"$strings.right(hello,2)", "lo"},
      {"$strings.right(hello,99)", "hello"},
      {"$strings.mid(hello,1,100)", "ello"},
      {"$strings.mid(hello,9,1)", ""},
      {"$strings.strip(hello,2)", "llo"},
      {"$strings.strip(hello,-2)", "hel"},
      {"$strings.strip(hello,-2147483647-1)", ""},
      {"$strings.leftof(\"a.b.c\",\".\")", "a"},
      {"$strings.rightof(\"a.b.c\",\".\")", "b.c"},
      {"$strings.leftoflast(\"a.b.c\",\".\")", "a.b"},
      {"$strings.rightoflast(\"a.b.c\",\".\")", "c"},
      {"typeof($strings.leftof(abc,\".\"))", "string"},
      {"typeof($strings.leftoflast(abc,\".\"))", "void"},
      {"typeof($strings.rightoflast(abc,\".\"))", "void"},
      {"$strings.contains(report,port)", "1"},
      {"$strings.strstr(report,port)", "2"},
      {"$strings.strstr(report,x)", "-1"},
      {"$strings.left(1,2)", "error: func.strings.left: First argument must be a string."},
      {"$strings.left(hello)", "error: numchars-argument must be convertible to an integer."},
      {"$strings.leftof(hello,1)", "error: func.strings.leftof: Second argument must be a string."},
  });
}

TEST_CASE("wildcards") {
  function_fixture script;
  const struct {
    std::string text, wildcard;
    bool matches;
  } cases[] = {
      {"report.txt", "*.txt", true},
      {"report.txt", "*.doc", false},
      {"a_a", "*a*a", true},
      {"a", "*a*a", false},
      {"abc", "**d", false},
      {"abc", "a**", true},
      {"", "*", true},
      {"", "", true},
      {"abc", "ab", false},
      {"aXbXc", "a*b*c", true},
      {"aab", "*ab", true},
      {"abcd", "a*c", false},
  };
  for (const auto& test : cases) {
    CAPTURE(test.text);
    CAPTURE(test.wildcard);
    CHECK(script.evaluate("$strings.wcmatch(\"" + test.text + "\",\"" + test.wildcard + "\")") ==
          (test.matches ? "1" : "0"));
  }
  CHECK(script.evaluate("$strings.wcmatch(a,1)") ==
        "error: func.strings.wcmatch: Wildcard argument must be a string.");
}

TEST_CASE("changing texts") {
  function_fixture script;
  script.check({
      {R"($strings.uppercase("aZ\xe4 1"))", "AZ\xe4 1"},
      {R"($strings.lowercase("aZ\xc4 1"))", "az\xc4 1"},
      {"$strings.ellipsis(abcdefghij,7,r)", "abcd..."},
      {"$strings.ellipsis(abcdefghij,7,l)", "...ghij"},
      {"$strings.ellipsis(abcdefghij,7)", "ab...ij"},
      {"$strings.ellipsis(abcdefghij,12,p)+\"|\"", "abcdefghij  |"},
      {"$strings.ellipsis(abcdefghij,3,r,\"~\")", "ab~"},
      {"typeof($strings.ellipsis(abcdefghij,2))", "void"},
      {"typeof($strings.ellipsis(a,8192))", "void"},
      {"$strings.ellipsis(a,5,1)", "error: alignstr-argument must be be a string, if given."},
      {"$strings.quote(\"a b\")", "\"a b\""},
      {"$strings.quote(ab)", "ab"},
      {"$strings.fquote(ab)", "\"ab\""},
      {"$strings.sanitize(\"a/b-1\")", "a_b_1"},
      {"$strings.quotehtml(\"<a&b>\")", "&lt;a&amp;b&gt;"},
  });
}

TEST_CASE("splitting texts") {
  function_fixture script;
  script.check({
      {"$strings.split(\"a,,b\",\",\").length()", "3"},
      {"typeof($strings.split(\"a,,b\",\",\")[1])", "string"},
      {"$strings.split(\"a,,b\",\",\")[2]", "b"},
      {"$strings.split(\"a,\",\",\").length()", "1"},
      {"$strings.split(\"\",\",\").length()", "0"},
      {"typeof($strings.split(abc,\"\"))", "void"},
  });
}

TEST_CASE("Latin-1 and UTF-8") {
  function_fixture script;
  script.check({
      {R"($strings.iso2utf8("\xe9\xff"))", "\xc3\xa9\xc3\xbf"},
      {R"($strings.utf82iso("a\xc3\xa9\xc3\xbf"))", "a\xe9\xff"},
      {R"($strings.utf82iso("\xe2\x82\xac|\xf0\x9f\x98\x80|"))", "?|?|"},
      {R"($strings.utf82iso("\xe2\xc3\xa9z"))", "\xe9z"},  // a new character drops an unfinished one
      {R"($strings.utf82iso("a\x80z"))", "a"},
      {R"($strings.utf82iso("a\xc3z"))", "a"},
      {R"($strings.utf82iso("a\xffz"))", "a"},
  });
}

TEST_CASE("digests") {
  function_fixture script;
  script.check({
      {"$strings.sha1(\"abc\")", "a9993e364706816aba3e25717850c26c9cd0d89d"},
      // The published examples for this key derivation.
      {"$strings.pbkdf2_sha1(password,salt,1,40)", "0c60c80f961f0e71f3a9b524af6012062fe037a6"},
      {"$strings.pbkdf2_sha1(password,salt,4096,39)", "4b007901b765489abead49d926f721d065a429c"},
      {"sizeof($strings.pbkdf2_sha1(password,salt))", "256"},
      {"$strings.pbkdf2_sha1(password,salt,$strings)",
       "error: iterations-argument must be an integer, if given."},
      {"sizeof($strings.randhex(5))", "5"},
      {"sizeof($strings.randhex(5000))", "2048"},
      {"typeof($strings.randhex(0))", "void"},
      {"$strings.randhex(32)==$strings.randhex(32)", "0"},
  });
}
