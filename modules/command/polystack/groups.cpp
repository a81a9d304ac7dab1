// Several volumes: joined, sorted and put into groups by what their metadata say.
#include <strings.h>

#include "commands/command_call.h"
#include "commands/object_references.h"
#include "language/results.h"
#include "modules/command/polystack/polystack.h"
#include "view/view.h"
#include "volume/grouping.h"
#include "volume/reshape.h"

int vol_join(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(axis)");
  int axis = 0;
  call.read("axis", parse_getaxis2, &axis);
  if (call.answered()) return 0;
  if (voxel_join_selected_fields(axis) != 0) return call.fail("The selected volumes do not fit together.");
  view_mark_all_for_rerender();
  return call.ok();
}

namespace {

struct group_range {
  int lowest, highest;
  explicit group_range(command_call& call)
      : lowest(call.int_in(INT32_MIN, INT32_MAX, "lowest")),
        highest(call.int_in(INT32_MIN, INT32_MAX, "highest")) {}
};

std::string key_name(command_call& call) { return call.word(1023, "metadata name"); }

int read_mode(command_call& call, key_mode last) {
  static const char* const modes[] = {"text", "marker", "number", "numbers", "vector"};
  const std::string word = call.word(15, "text, marker, number, numbers or vector");
  for (int mode = KEY_TEXT; mode <= last; ++mode) {
    if (strcasecmp(word.c_str(), modes[mode]) == 0) return mode;
  }
  call.invalid("mode unknown");
  return KEY_TEXT;
}

// Each reads the rest of its arguments. A number below 0 is a failure.

int split(command_call& call) {
  const group_range range(call);
  const std::string name = key_name(call);
  const int mode = read_mode(call, KEY_VECTOR);
  const std::string parameter = call.next_word(1023).value_or("");
  if (call.answered()) return 0;
  return voxelfield_split_meta(name.c_str(), range.lowest, range.highest, mode, parameter.c_str());
}

int sort(command_call& call) {
  const group_range range(call);
  const std::string name = key_name(call);
  const int mode = read_mode(call, KEY_NUMBERS);
  const std::string marker = call.next_word(1023).value_or("");
  if (call.answered()) return 0;
  return -voxelfield_sort_meta(name.c_str(), range.lowest, range.highest, mode, marker.c_str());
}

int cluster(command_call& call) {
  const group_range range(call);
  const std::string name = key_name(call);
  int axis = 0;
  call.read("axis", parse_getaxis2, &axis);
  const std::string variable = call.word(1023, "variable");
  const int mode = read_mode(call, KEY_NUMBERS);
  const std::string parameter = call.next_word(1023).value_or("");
  if (call.answered()) return 0;
  return voxelfield_cluster_meta(name.c_str(), axis, variable.c_str(), range.lowest, range.highest, mode,
                                 parameter.c_str());
}

// The axes named behind the range may lose their gaps. How many members share their position with another
// one.
int matrix(command_call& call) {
  const group_range range(call);
  ef_vector compact;
  while (!call.answered() && call.rest()) {
    int axis = 0;
    call.read("axis", parse_getaxis2, &axis);
    if (axis < 8) compact[axis] = 1;
  }
  if (call.answered()) return 0;
  int members = 0, duplicates = 0;
  ef_vector largest;
  const int result = voxelfield_matrix_analyze(nullptr, range.lowest, range.highest, &compact, &members,
                                               &duplicates, &largest);
  return result == 0 ? duplicates : result;
}

int renumber(command_call& call) {
  const group_range range(call), wanted(call);
  if (call.answered()) return 0;
  return voxelfield_group_renumber(range.lowest, range.highest, wanted.lowest, wanted.highest);
}

int select(command_call& call) {
  const int group = call.int_in(INT32_MIN, INT32_MAX, "group");
  const int member = call.int_in(0, INT32_MAX, "member", 0);
  return call.answered() ? 0 : voxelfield_group_select(group, member);
}

int join(command_call& call) {
  const group_range range(call);
  const std::string name = call.word(sizeof voxelfield::name - 1, "name");
  return call.answered() ? 0 : voxelfield_joingroup(name.c_str(), range.lowest, range.highest);
}

int join_times(command_call&) { return voxel_autojoin_on_time(); }

const struct {
  const char* word;
  int (*run)(command_call& call);
} operations[] = {
    {"split", split},       {"sort", sort},     {"cluster", cluster}, {"matrix", matrix},
    {"renumber", renumber}, {"select", select}, {"join", join},       {"time", join_times},
};

}  // namespace

int vol_group(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1);
  command_call call(row, context, args,
                    "(split|sort|cluster|matrix|renumber|select|join|time [lowest highest ...])");
  const std::string word = call.word(15, "operation");
  if (call.answered()) return 0;
  for (const auto& operation : operations) {
    if (strcasecmp(word.c_str(), operation.word) != 0) continue;
    const int result = operation.run(call);
    if (call.answered()) return 0;
    if (result < 0) return call.fail("There are no such volumes, or they do not fit together.");
    rc_set_int(context, result);
    view_mark_all_for_rerender();
    return call.elements(result);
  }
  return call.invalid("operation unknown");
}
