#include "language/bindings.h"

#include <doctest/doctest.h>

#include <string>

#include "language/connection.h"

namespace {

std::string calls;

template <int Result>
int note(mouseentry* row, const mouse_event*, cmd_context*) {
  calls += row->name;
  return Result;
}

int offer(const resourcelist& list, offer_rule rule) {
  calls.clear();
  return offer_to_rows<mouseentry>(
      &list, rule, [](const mouseentry&) { return true; },
      [](mouseentry* row) { return row->handler(row, nullptr, nullptr); });
}

}  // namespace

TEST_CASE("who takes an event ends its table, or the whole offer") {
  mouseentry first[] = {{.name = "a", .handler = note<0>},
                        {.name = "b", .handler = note<1>},
                        {.name = "c", .handler = note<1>},
                        {}};
  mouseentry second[] = {
      {.name = "d", .handler = note<0>, .flags = 0}, {.name = "e", .handler = note<0>}, {}};
  mouseentry off[] = {{.name = "f", .handler = note<1>}, {}};
  resourcelist list;
  mouse_register(&list, "first", first, nullptr, RESOURCE_ACTIVE, 3);
  mouse_register(&list, "second", second, nullptr, RESOURCE_ACTIVE, 2);
  mouse_register(&list, "off", off, nullptr, 0, 4);
  CHECK(offer(list, offer_rule::first_taken) == 1);
  CHECK(calls == "ab");
  CHECK(offer(list, offer_rule::each_table) == 0);  // the last answer counts
  CHECK(calls == "fabe");
  CHECK(mouse_allow(&list, "b", 0) == 1);
  CHECK(mouse_allow(&list, "*", 1) == 6);
  CHECK(mouse_allow(nullptr, "*", 1) == 0);
  for (const char* name : {"first", "second", "off"}) mouse_unregister(&list, name);
}

TEST_CASE("a handler may end its own table") {
  static resourcelist list;
  mouseentry first[] = {{.name = "a",
                         .handler =
                             [](mouseentry*, const mouse_event*, cmd_context*) {
                               mouse_unregister(&list, "first");
                               return 1;
                             }},
                        {}};
  mouseentry second[] = {{.name = "b", .handler = note<0>}, {}};
  mouse_register(&list, "first", first, nullptr, RESOURCE_ACTIVE, 3);
  mouse_register(&list, "second", second, nullptr, RESOURCE_ACTIVE, 2);
  CHECK(offer(list, offer_rule::each_table) == 0);
  CHECK(calls == "b");
  mouse_unregister(&list, "second");
}

TEST_CASE("which mouse events a row wants") {
  const struct {
    mouseentry row;
    mouse_event event;
    bool matches;
  } cases[] = {
      {{.kinds = MOUSE_MOVE, .buttons = MOUSE_NONE}, {.kind = MOUSE_MOVE}, true},
      {{.kinds = MOUSE_MOVE, .buttons = MOUSE_NONE}, {.kind = MOUSE_MOVE, .buttons = MOUSE_LEFT}, false},
      {{.kinds = MOUSE_MOVE, .buttons = MOUSE_ANY}, {.kind = MOUSE_MOVE, .buttons = MOUSE_RIGHT}, true},
      {{.kinds = MOUSE_MOVE, .buttons = MOUSE_ANY}, {.kind = MOUSE_MOVE}, false},
      {{.kinds = MOUSE_PRESS, .buttons = MOUSE_LEFT}, {.kind = MOUSE_PRESS, .button = MOUSE_LEFT}, true},
      {{.kinds = MOUSE_PRESS, .buttons = MOUSE_LEFT}, {.kind = MOUSE_PRESS, .button = MOUSE_RIGHT}, false},
      {{.kinds = MOUSE_PRESS, .buttons = MOUSE_ANY}, {.kind = MOUSE_PRESS, .button = 0x10}, true},
      {{.kinds = MOUSE_PRESS, .buttons = MOUSE_ANY}, {.kind = MOUSE_RELEASE, .button = MOUSE_LEFT}, false},
      {{.kinds = MOUSE_DOUBLE}, {.kind = MOUSE_PRESS | MOUSE_DOUBLE, .button = MOUSE_LEFT}, false},
      {{.kinds = MOUSE_DOUBLE}, {.kind = MOUSE_DOUBLE, .button = MOUSE_LEFT}, true},
      {{.kinds = MOUSE_PRESS, .buttons = MOUSE_ANY | uint32_t{MOUSE_LONG}},
       {.kind = MOUSE_PRESS, .button = 1},
       false},
      {{.kinds = MOUSE_PRESS, .buttons = MOUSE_ANY | uint32_t{MOUSE_LONG}},
       {.kind = MOUSE_PRESS | MOUSE_LONG, .button = 1},
       true},
      {{.modvalue = 1, .modmask = 1, .kinds = MOUSE_LONG}, {.kind = MOUSE_LONG, .modifiers = 3}, true},
      {{.modvalue = 0, .modmask = 1, .kinds = MOUSE_LONG}, {.kind = MOUSE_LONG, .modifiers = 3}, false},
  };
  for (const auto& c : cases) {
    CAPTURE(&c - cases);
    CHECK(mouse_matches(c.row, c.event) == c.matches);
  }
}

TEST_CASE("what keys are called") {
  const struct {
    uint32_t key;
    std::string line;
  } cases[] = {{'a', "0061 'a'     "},    {0x1a, "001a Ctrl-Z  "},   {31, "001f Special "},
               {0x7f, "007f <Del>   "},   {0xe022, "e022 <Ins>   "}, {0xe039, "e039 <End>   "},
               {0xe10c, "e10c <F12>   "}, {0xe10d, "e10d Special "}};
  for (const auto& c : cases) {
    CAPTURE(c.line);
    keyentry keys[] = {{.name = "x",
                        .key = c.key,
                        .handler = [](keyentry*, const gii_key_event*, input_point,
                                      const std::shared_ptr<auth_session>&) { return 0; }},
                       {}};
    resourcelist list;
    keys_register(&list, "test", keys, nullptr, RESOURCE_ACTIVE, 0);
    captured_replies listing;
    keys_list(&list, &listing, "TEST");
    CHECK(listing.text() == "300- ** MODULE: test\n300- " + c.line + "\n");
    CHECK(keys_allow(&list, any_key, 0) == 1);
    CHECK(keys_allow(&list, c.key + 1, 1) == 0);
    keys_unregister(&list, "test");
  }
}
