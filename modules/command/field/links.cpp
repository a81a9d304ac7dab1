// Other names for fields.
#include <utility>

#include "modules/command/field/entries.h"
#include "modules/command/field/field.h"

int mod_command_field_addlink(cmdentry* row, cmd_context* context, char* args) {
  field_call call(row, context, args, "([-f] from to)");
  const bool force = call.forced();
  named_entry<aliaslist> place(&call, "from");
  place.must_be_free(force);
  const std::string target = call.word(127, "to");
  if (call.answered()) return 0;
  aliaslist* const link = aliaslist_alloc(place.name().c_str(), target.c_str());
  if (!link) return call.fail("Can't allocate new link.");
  if (aliaslist* const old = place.get()) {  // keeps its place
    std::swap(old->to, link->to);
    aliaslist_free(link);
    call.changed(old);
    return call.done("Replaced link.");
  }
  place.put(link);
  return call.done("Created new link.");
}

int mod_command_field_dellink(cmdentry* row, cmd_context* context, char* args) {
  return delete_entry<aliaslist>(row, context, args, "Link deleted.");
}

int mod_command_field_showlink(cmdentry* row, cmd_context* context, char* args) {
  return show_entries<aliaslist>(row, context, args, [&](const aliaslist& link) {
    tcp_printf(context->reply, "303-%s -> %s\n", link.from, link.to);
  });
}

int mod_command_field_movelink(cmdentry* row, cmd_context* context, char* args) {
  return move_entry<aliaslist>(row, context, args);
}
