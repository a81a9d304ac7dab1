// The links between widgets; for the files of the toolkit's core.
#pragma once

#include "gui/widgets/widget.h"

class widget_tree {
 public:
  static void attach(ggi_widget* parent, int position, ggi_widget* child);
  static void detach(ggi_widget* child);
  static void restack(ggi_widget* child, int depth);
  static void end(ggi_widget* widget);  // which has no parent
  static void release();                // those that ended while they were held
  static void show(ggi_widget* widget, varentry* variable);
  static void withdraw(ggi_widget* widget);  // its variable
  static void drag(ggi_widget* widget);
  static void drop(const widget_event& what, const ggi_widget* taker);
};
