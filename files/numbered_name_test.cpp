#include "files/numbered_name.h"

#include <doctest/doctest.h>

TEST_CASE("the next name of a series") {
  const struct {
    std::string name, next, lettered;
  } cases[] = {
      {"s/slice009.pgm", "s/slice010.pgm", ""},
      {"s1/slice099.pgm.bz2", "s1/slice100.pgm.bz2", ""},
      {"s/x999", "s/x1000", "s/y000"},
      {"7/9.pgm", "7/10.pgm", ""},  // the folder's number is not the file's
      {"s1/slice.pgm", "s1/slice1.pgm", ""},
      {"s1/slice", "s1/slice1", ""},
  };
  for (const auto& c : cases) {
    CAPTURE(c.name);
    CHECK(next_numbered_name(c.name) == c.next);
    CHECK(next_lettered_name(c.name) == c.lettered);
  }
}

TEST_CASE("the names before it") {
  const struct {
    std::string name;
    std::vector<std::string> previous;
  } cases[] = {
      {"s/slice010.pgm", {"s/slice009.pgm", "s/slice9.pgm"}},
      {"s1/100", {"s1/099", "s1/99"}},
      {"7/9.pgm", {"7/8.pgm"}},
      {"7/1.pgm", {"7/0.pgm"}},
      {"7/00.pgm", {}},
      {"s1/slice", {}},
  };
  for (const auto& c : cases) {
    CAPTURE(c.name);
    CHECK(previous_numbered_names(c.name) == c.previous);
  }
}
