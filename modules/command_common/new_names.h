// Names of what ADD commands make: each is the wanted one, or "name_2", "name_3" ... when that is taken.
#pragma once

#include <string>

#include "commands/command_call.h"
#include "language/results.h"

// A word that names a new object, at most 31 characters long. Commands call the current one "." and all "*".
inline std::string read_new_name(command_call& call) {
  std::string name = call.word(31, "name");
  if (!call.answered() && (name.empty() || name == "." || name == "*")) call.invalid("name");
  return name;
}

template <class IsTaken>
std::string free_name(const std::string& wanted, size_t longest, IsTaken&& is_taken) {
  std::string name = wanted;
  for (int number = 2; is_taken(name.c_str()); ++number) {
    const std::string ending = "_" + std::to_string(number);
    name = wanted.substr(0, longest - ending.size()) + ending;
  }
  return name;
}

// Answers with the name, which is also the command's result.
inline int added(command_call& call, const char* name) {
  rc_set_string(call.context(), name);
  return call.ok(name);
}
