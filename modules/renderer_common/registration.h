// What a renderer module registers when it is loaded, and takes back when it goes:
//
//   const module_table tables[] = {
//       {"Grey", &grey_type},  // a renderer
//       {"Grey commands", grey_commands, &grey_type.bindings.command},
//   };
//
//   ZT_RENDERER_MODULE(flatscan, tables)
#pragma once

#include <span>

#include "language/bindings.h"
#include "language/module.h"
#include "view/renderer.h"

class module_table {
 public:
  module_table(const char* name, renderer_type* type) : name_(name), type_(type) {}
  // Commands, or handlers of events, of one of the renderers or of the program.
  module_table(const char* name, cmdentry* rows, resourcelist* list)
      : name_(name), commands_(rows), list_(list) {}
  module_table(const char* name, keyentry* rows, resourcelist* list)
      : name_(name), keys_(rows), list_(list) {}

  void add() const;
  void remove() const;

 private:
  const char* name_;
  renderer_type* type_ = nullptr;  // one of these three
  cmdentry* commands_ = nullptr;
  keyentry* keys_ = nullptr;
  resourcelist* list_ = nullptr;
};

int add_tables(std::span<const module_table> tables);  // 1 when the module was built for another program
void remove_tables(std::span<const module_table> tables);

// Both functions of a module that has nothing else to do.
#define ZT_RENDERER_MODULE(name, tables)                               \
  int mod_renderer_##name##_init(void*) { return add_tables(tables); } \
  int mod_renderer_##name##_exit(void*) {                              \
    remove_tables(tables);                                             \
    return 0;                                                          \
  }
