// WAITBAR: what a script does in several steps shows as one bar, with a range for each step.
#include "core/waitbar.h"
#include "commands/command_call.h"
#include "commands/handlers.h"
#include "core/paths.h"
#include "core/tokenise.h"

namespace {

bool read_pair(command_call& call, double* first, double* second) {
  return parse_getdouble(call.cursor(), first) == 0 && parse_getdouble(call.cursor(), second) == 0;
}

int change_level(command_call& call, char option, waitbar_level& level) {
  double first, second;
  switch (option) {
    case 'n': {
      const double width = level.end - level.start;
      level.start += width;
      level.end += width;
      return 0;
    }
    case 'o':
      if (!read_pair(call, &first, &second) || !(1 <= first && first <= second && second <= 1e9))
        return call.invalid("x of y in [1..1e9]");
      level.start = (first - 1) / second;
      level.end = first / second;
      return 0;
    case 'p':
      if (!read_pair(call, &first, &second) || !(0 <= first && first <= second && second <= 100))
        return call.invalid("min/max in [0..100]");
      level.start = first / 100;
      level.end = second / 100;
      return 0;
    default: {
      const auto title = call.next_text(sizeof level.title - 1);
      if (!title) return call.invalid("parse error in text");
      zt_strncpy(level.title, title->c_str(), sizeof level.title);
      return 0;
    }
  }
}

}  // namespace

int tcp_cmd_waitbar(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([opts])");
  while (const char option = call.option("ienopt")) {
    int& open = waitbarstatic_nesting;
    if (option == 'i') {
      if (open == waitbar_levels) return call.fail("Nesting too deep");
      waitbarstatic[open++] = {"Processing", 0, 1};
    } else if (open == 0) {
      return call.fail(option == 'e' ? "Exiting from nonexisting waitbar." : "No waitbar range open.");
    } else if (option == 'e') {
      --open;
    } else {
      change_level(call, option, waitbarstatic[open - 1]);
    }
  }
  return call.ok();
}
