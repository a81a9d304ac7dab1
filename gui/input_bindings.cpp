#include "gui/input_bindings.h"

#include <algorithm>
#include <vector>

#include "core/global_state.h"
#include "gui/window.h"
#include "language/command.h"
#include "view/view.h"

namespace {

// The lists of a view by level: its own, its window's, those of the types of its renderers. Null behind the
// last one, and for a view that has ended meanwhile.
binding_lists* lists_of(view* where, size_t level) {
  if (!where || !view_exists(where)) return nullptr;
  if (level == 0) return &where->bindings;
  std::vector<binding_lists*> others;
  if (where->window) others.push_back(&where->window->bindings);
  for (const renderer_node* node = where->renderers; node; node = node->next) {
    if (!node->instance->type) continue;
    binding_lists* const lists = &node->instance->type->bindings;
    if (std::find(others.begin(), others.end(), lists) == others.end()) others.push_back(lists);
  }
  return level <= others.size() ? others[level - 1] : nullptr;
}

template <class Offer>
int offer_by_level(view* where, resourcelist binding_lists::*kind, resourcelist* global, Offer offer) {
  for (size_t level = 0; binding_lists* const lists = lists_of(where, level); ++level) {
    if (const int result = offer(&(lists->*kind))) return result;
  }
  return offer(global);
}

int noted(int result) {
  if (result) command_was_ran = 1;
  return result;
}

}  // namespace

int keys_do_action(resourcelist* list, const gii_key_event* event, input_point pointer,
                   const std::shared_ptr<auth_session>& session) {
  return noted(offer_to_rows<keyentry>(
      list, offer_rule::each_table, [&](const keyentry& row) { return row.key == event->symbol; },
      [&](keyentry* row) { return row->handler(row, event, pointer, session); }));
}

int keys_do_actions(view* where, const gii_key_event* event, input_point pointer,
                    const std::shared_ptr<auth_session>& session) {
  return offer_by_level(where, &binding_lists::key, &global_state.key,
                        [&](resourcelist* list) { return keys_do_action(list, event, pointer, session); });
}

int mouse_do_action(resourcelist* list, const mouse_event* event, cmd_context* context) {
  return noted(offer_to_rows<mouseentry>(
      list, offer_rule::first_taken, [&](const mouseentry& row) { return mouse_matches(row, *event); },
      [&](mouseentry* row) {
        debug_printf(LOG_SYS_MOUSE, LOG_SEV_JUNK, "Invoking Mouse %s\n", row->name);
        return row->handler(row, event, context);
      }));
}

int mouse_do_actions(view* where, const mouse_event* event, cmd_context* context) {
  return offer_by_level(where, &binding_lists::mouse, &global_state.mouse,
                        [&](resourcelist* list) { return mouse_do_action(list, event, context); });
}

int inputs_do_action(resourcelist* list, const gii_event* event,
                     const std::shared_ptr<auth_session>& session) {
  return offer_to_rows<inputentry>(
      list, offer_rule::each_table,
      [&](const inputentry& row) { return row.origin == any_origin || row.origin == event->any.origin; },
      [&](inputentry* row) { return row->handler(row, event, session); });
}

int inputs_do_actions(view* where, const gii_event* event, const std::shared_ptr<auth_session>& session) {
  return offer_by_level(where, &binding_lists::input, &global_state.input,
                        [&](resourcelist* list) { return inputs_do_action(list, event, session); });
}
