#include "gui/window.h"

#include <cstring>

window* windowroot = nullptr;
window* curwindow = nullptr;

window* window_find_by_name(const char* name) {
  window* found = windowroot;
  while (found && strcmp(found->name, name) != 0) found = found->next;
  return found;
}

window* window_get_current() { return curwindow; }
