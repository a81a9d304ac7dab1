#include "view/view.h"

#include <cstring>

const char* const turnmodes[] = {"Camera", "VolCenter", "Lamina", "PicCenter", "Keep", nullptr};

view* viewroot = nullptr;
view* curview = nullptr;
renderer* currenderer = nullptr;

view* view_find_view_by_name(const char* name) {
  view* found = viewroot;
  while (found && strcmp(found->name, name) != 0) found = found->next;
  return found;
}

int view_mark_all_for_disp_with(uint32_t bits) {
  int count = 0;
  for (view* each = viewroot; each; each = each->next, ++count) each->changed |= bits;
  return count;
}
