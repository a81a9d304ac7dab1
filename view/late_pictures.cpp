#include "view/late_pictures.h"

#include "core/lock.h"
#include "core/main_thread.h"
#include "view/turns.h"
#include "view/view.h"

void draw_instances_again(const std::function<bool(const renderer&)>& shows) {
  {
    const command_guard lock(command_lock());
    for (const view* where = viewroot; where; where = where->next) {
      for (const renderer_node* node = where->renderers; node; node = node->next) {
        if (shows(*node->instance)) node->instance->changed |= RENDERER_CHANGED;
      }
    }
  }
  wake_event_loop();
}

void without_command_lock(const std::function<void()>& body) {
  const kept_choice ours;
  const command_lock_break others_work;
  body();
}
