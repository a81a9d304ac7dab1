#include "commands/deformation.h"

#include <strings.h>

#include "commands/command_call.h"
#include "core/global_state.h"
#include "core/tokenise.h"
#include "language/reply.h"
#include "processing/deformation.h"

namespace {

// Commands without parameters say so, and go on.
class stack_call : public command_call {
 public:
  stack_call(const cmdentry* row, cmd_context* context, char* args) : command_call(row, context, args) {
    synopsis("no parameters", optional);
    if (rest()) tcp_sayerror(context, REPLY_NO_PARAMETERS, row->name);
    changes(nullptr, curvoxelfield);
  }
};

int deform_clear(cmdentry* row, cmd_context* context, char* args) {
  stack_call call(row, context, args);
  if (call.answered()) return 0;
  deformstack_clear();
  return call.ok();
}

int deform_pop(cmdentry* row, cmd_context* context, char* args) {
  stack_call call(row, context, args);
  if (call.answered()) return 0;
  return deformstack_pop() == 0 ? call.ok() : call.fail("Stack empty");
}

int deform_push(cmdentry* row, cmd_context* context, char* args) {
  stack_call call(row, context, args);
  if (call.answered()) return 0;
  const deform_entry entry = {deform_map_none, {}, {}, {}, {}};
  return deformstack_push(&entry) == 0 ? call.ok() : call.fail("Stack full");
}

struct vector_parameter {
  const char* name = nullptr;
  vector3 deform_entry::*member = nullptr;
};

const struct {
  const char* word;
  vector3 (*map)(const deform_entry&, const vector3&);
  vector_parameter parameters[4];
} modes[] = {
    {"SCALE", deform_map_scale, {{"basevec", &deform_entry::base}, {"scalevec", &deform_entry::vec}}},
    {"MOVE", deform_map_move, {{"movevec", &deform_entry::vec}}},
    {"QUAD",
     deform_map_quad,
     {{"basevec", &deform_entry::base},
      {"dirvec", &deform_entry::vec},
      {"sidevec1", &deform_entry::side1},
      {"sidevec2", &deform_entry::side2}}},
    {"QUADLIN",
     deform_map_quadlin,
     {{"basevec", &deform_entry::base},
      {"dirvec", &deform_entry::vec},
      {"sidevec1", &deform_entry::side1},
      {"sidevec2", &deform_entry::side2}}},
};

int deform_settop(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(mode [options])");
  call.changes(nullptr, curvoxelfield);
  const std::string word = call.word(64, "mode");
  if (call.answered()) return 0;
  for (const auto& mode : modes) {
    if (strcasecmp(word.c_str(), mode.word) != 0) continue;
    deform_entry entry = {mode.map, {}, {}, {}, {}};
    for (const vector_parameter& parameter : mode.parameters) {
      if (!parameter.name) break;
      double numbers[3] = {};
      call.read(parameter.name, parse_getvector, numbers);
      entry.*parameter.member = vector_of(numbers);
    }
    if (call.answered()) return 0;
    return deformstack_settop(&entry) == 0 ? call.ok() : call.fail("Stack empty");
  }
  return call.invalid("unknown mode");
}

cmdentry commands[] = {
    cmd_section("# Deformation stack commands"),
    {"DEFORM_CLEAR", "Clear the deformation stack", deform_clear},
    {"DEFORM_POP", "Remove the top entry from the deformation stack", deform_pop},
    {"DEFORM_PUSH", "Add a new (empty) entry to the deformation stack", deform_push},
    {"DEFORM_SETTOP", "Change the topmost entry in the deformation stack (mode [options])", deform_settop},
    {},
};

}  // namespace

int deformstack_init() {
  deformstack_clear();
  return command_register(&global_state.command, "deform", commands,
                          reinterpret_cast<resource_owner>(deformstack_init),
                          RESOURCE_ACTIVE | RESOURCE_VISIBLE, 500);
}

int deformstack_exit() {
  const int result = command_unregister(&global_state.command, "deform");
  deformstack_clear();
  return result;
}
