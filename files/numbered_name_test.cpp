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
