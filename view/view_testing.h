// What the tests of views share: variables, views and volumes, all taken away again.
#pragma once

#include "view/view.h"
#include "volume/volume_testing.h"

struct view_world : volume_world {
  view_world() { view_destroy_all_views(); }
  ~view_world() { view_destroy_all_views(); }
  view* add(const char* name) {
    REQUIRE(view_create_view(name, 0) == 0);
    return viewroot;
  }
  // And makes it the current one.
  view* add_current(const char* name) {
    view* const made = add(name);
    view_set_current(made);
    currenderer = made->current_renderer;
    return made;
  }
};

inline std::string text_of(const vector3& v) {
  char text[128];
  const auto rounded = [](double value) { return std::abs(value) < 5e-7 ? 0.0 : value; };
  snprintf(text, sizeof text, "%g %g %g", rounded(v.x), rounded(v.y), rounded(v.z));
  return text;
}
