// Names of what ADD commands make: each is the wanted one, or what free_name() makes of it.
#pragma once

#include <string>

#include "commands/command_call.h"
#include "core/identifiers.h"
#include "language/results.h"

// A word that names a new object, at most 31 characters long. Commands call the current one "." and all "*".
inline std::string read_new_name(command_call& call) {
  std::string name = call.word(31, "name");
  if (!call.answered() && (name.empty() || name == "." || name == "*")) call.invalid("name");
  return name;
}

// Answers with the name, which is also the command's result.
inline int added(command_call& call, const char* name) {
  rc_set_string(call.context(), name);
  return call.ok(name);
}
