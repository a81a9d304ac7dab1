#include "commands/setters.h"

#include <doctest/doctest.h>

#include <cstddef>
#include <string>

#include "language/sync.h"
#include "platform/ggi.h"
#include "tests/support/captured.h"

namespace {

// What the row's handler answers to the argument text; "-" stands for none.
std::string answer(cmdentry row, std::string args) {
  captured reply;
  scoped_context context;
  context.reply = &reply;
  row.name = "X";
  row.handler(&row, &context, args == "-" ? nullptr : args.data());
  return reply.take();
}

struct step {
  std::string args, reply;
};

}  // namespace

TEST_CASE("numbers are shown, changed within their range and left alone otherwise") {
  int32_t value = 4;
  const cmdentry row = {.handler = tcp_cmd_integer, .value = &value, .minimum = 1, .maximum = 20};
  const step steps[] = {
      {"-", "300 X=4\n"},
      {"?", "300 X: 1-20\n"},
      {"0x10", "307 O.K. New value is 16\n"},
      {"010", "307 O.K. New value is 8\n"},
      {"20abc", "307 O.K. New value is 20\n"},
      {"*next*", "307 O.K. New value is 1\n"},
      {"*PREV*", "307 O.K. New value is 20\n"},
      {"*other*", "506 Parameter 1 (Illegal meta integer) invalid\n"},
      {"21", "502 Cannot parse integer or out of range (       1       20).\n"},
      {"4294967298", "502 Cannot parse integer or out of range (       1       20).\n"},
      {"x", "502 Cannot parse integer or out of range (       1       20).\n"},
      {"-", "300 X=20\n"},
  };
  for (const auto& s : steps) {
    CAPTURE(s.args);
    CHECK(answer(row, s.args) == s.reply);
  }
}

TEST_CASE("each kind of value has its form") {
  int32_t flag = 1, mask = 5;
  double real = 0.5;
  ggi_color color{1, 2, 3, 4}, rgba{1, 2, 3, 4};
  double vector[3] = {1, 2, 3};
  const struct {
    cmdentry row;
    step steps[5];
  } cases[] = {
      {{.handler = tcp_cmd_bool, .value = &flag},
       {{"?", "300 X: 0|1\n"},
        {"2", "504 Error: bool must be 0 or 1\n"},
        {"-", "300 X=1\n"},
        {"0", "307 O.K. New value is 0\n"},
        {"-", "300 X=0\n"}}},
      {{.handler = tcp_cmd_bits, .value = &mask, .minimum = 0, .maximum = 15},
       {{"^4", "307 O.K. New value is 1\n"},
        {"|4", "307 O.K. New value is 5\n"},
        {"&~1", "307 O.K. New value is 4\n"},
        {"|16", "502 Cannot parse bitmask or out of range (       0       15).\n"},
        {"-", "300 X=4\n"}}},
      {{.handler = tcp_cmd_double, .value = &real, .minimum = 0, .maximum = 1},
       {{"?", "300 X: 0.000000-1.000000\n"},
        {"0.25", "308 O.K. New value is 0.250000\n"},
        {"nan", "502 Cannot parse double or out of range (       0        1).\n"},
        {"1.5", "502 Cannot parse double or out of range (       0        1).\n"},
        {"-", "300 X=0.250000\n"}}},
      {{.handler = tcp_cmd_color, .value = &color},
       {{"-", "300 X=0001 0002 0003\n"},
        {"12345 ff", "504 Error: Cannot parse GGI color\n"},
        {"12345 ff 0", "303 O.K. New value X=2345 00ff 0000\n"},
        {"-", "300 X=2345 00ff 0000\n"},
        {"?", "300 X: any color i.e. any triplet of 4 digit hex in red green blue order\n"}}},
      {{.handler = tcp_cmd_color_a, .value = &rgba},
       {{"-", "300 X=0001 0002 0003 0004\n"},
        {"1 2 3", "504 Error: Cannot parse rgba color.\n"},
        {"a b c d", "303 O.K. New value X=000a 000b 000c 000d\n"},
        {"-", "300 X=000a 000b 000c 000d\n"},
        {"?", "300 X: any color i.e. any quad of 4 digit hex in red green blue alpha order\n"}}},
      {{.handler = tcp_cmd_vector, .value = vector},
       {{"4 5", "506 Parameter 1 (vector) invalid\n"},
        {"-", "309 O.K. New value is 1.00 2.00 3.00\n"},
        {"4 5 6", "309 O.K. New value is 4.00 5.00 6.00\n"},
        {"-", "309 O.K. New value is 4.00 5.00 6.00\n"},
        {"?", "300 X: any vector i.e. 'double double double'\n"}}},
  };
  for (const auto& c : cases) {
    for (const auto& s : c.steps) {
      CAPTURE(s.args);
      CHECK(answer(c.row, s.args) == s.reply);
    }
  }
  CHECK(color.a == 4);
}

TEST_CASE("a value may lie in an object that comes and goes") {
  struct {
    int32_t other = 1, value = 2;
  } object;
  void* current = &object;
  const cmdentry row = {
      .handler = tcp_cmd_integer, .value = &current, .offset = sizeof object.other, .maximum = 9};
  CHECK(answer(row, "7") == "307 O.K. New value is 7\n");
  CHECK(object.value == 7);

  int32_t partner = 0;
  sync_item items[] = {{&object, sizeof object, &object.value, sizeof(int32_t), SYNC_BOTH},
                       {&partner, sizeof partner, &partner, sizeof partner, SYNC_BOTH}};
  sync_add_pair(&items[0], &items[1]);
  CHECK(answer(row, "5") == "307 O.K. New value is 5\n");
  CHECK(partner == 5);
  sync_remove_base(&object, sizeof object);
  current = nullptr;
  CHECK(answer(row, "8") == "504 Error: Base object is NULL.\n");
}
