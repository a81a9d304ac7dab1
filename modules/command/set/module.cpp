// The class sets that marking commands go by.
#include <strings.h>

#include "commands/command_call.h"
#include "language/module.h"
#include "language/results.h"
#include "volume/sets.h"

ZT_MODULE(command, set);

namespace {

const struct {
  const char* name;
  uint32_t set;
} set_names[] = {{"input", SET_INPUT}, {"output", SET_OUTPUT}, {"protected", SET_PROTECTED}};

// In the form in which commands take them, such as "1-3,7".
std::string list_of(uint32_t set) {
  std::string text;
  for (int first = 0; first < 256; ++first) {
    if (!(sets[first] & set)) continue;
    int last = first;
    while (last < 255 && sets[last + 1] & set) ++last;
    text += (text.empty() ? "" : ",") + std::to_string(first);
    if (last > first) text += "-" + std::to_string(last);
    first = last;
  }
  return text;
}

int set_command(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(input|output|protected [classes])");
  const std::string name = call.word(15, "set");
  if (call.answered()) return 0;
  for (const auto& each : set_names) {
    if (strcasecmp(name.c_str(), each.name) != 0) continue;
    if (call.rest()) {
      const uint32_t classes = call.class_set("classes");
      if (call.answered()) return 0;
      sets_copy(classes, each.set);
    }
    const std::string list = list_of(each.set);
    rc_set_string(context, list.c_str());
    return call.ok(list.empty() ? "No classes." : list.c_str());
  }
  return call.invalid("input, output or protected");
}

cmdentry commands[] = {
    {"SET", "Show or choose the classes that commands read, write or spare (set [classes])", set_command},
    {},
};

}  // namespace

ZT_COMMAND_MODULE(set, commands)
