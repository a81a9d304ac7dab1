// What the tests of volumes share: a variable tree, short ways to make volumes, and all that is left behind
// taken away again.
#pragma once

#include <doctest/doctest.h>

#include <string>

#include "language/vars.h"
#include "program/root_vars.h"
#include "volume/voxelfield.h"

struct volume_world {
  volume_world() {
    clear();
    if (!rootscope) view_vars_init();
  }
  ~volume_world() {
    clear();
    view_vars_exit();
  }
  static void clear() {
    while (voxelfieldroot) voxelfield_destroy(voxelfieldroot);
  }
};

inline ef_vector sizes(int x, int y, int z, int t = 1) { return {{x, y, z, t, 1, 1, 1, 1}}; }

inline voxelfield* make_volume(const std::string& name, const ef_vector& size = ef_vector_all(1)) {
  voxelfield* const volume = voxelfield_create(name.c_str(), &size, size[3] > 1 ? 4 : 3, 0);
  REQUIRE(volume);
  return volume;
}

inline extrafield* field_of(voxelfield* volume, const char* name) {
  return extrafield_get_byname(&volume->fields, name);
}

// The names of all volumes in the order of the list.
inline std::string listed() {
  std::string names;
  for (const voxelfield* volume = voxelfieldroot; volume; volume = volume->next) {
    names += (names.empty() ? "" : " ") + std::string(volume->name);
  }
  return names;
}

// A variable below the root, such as "view.Main.zoom"; null when there is none.
inline varentry* root_var(const std::string& path) {
  const var_scope* scope = rootscope;
  for (size_t from = 0;;) {
    const size_t dot = path.find('.', from);
    varentry* const entry = var_var_find_inscope(scope, path.substr(from, dot - from).c_str());
    if (dot == std::string::npos || !entry || !entry->has_scope()) return entry;
    scope = entry->as_scope();
    from = dot + 1;
  }
}

// A member of $vol, such as "Main.clip.min.x"; null when there is none.
inline varentry* volume_var(const std::string& path) { return root_var("vol." + path); }
