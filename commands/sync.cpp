// SYNC: keeps settings of views, renderers and variables equal.
#include <strings.h>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "commands/object_references.h"
#include "commands/sync_items.h"
#include "core/tokenise.h"
#include "language/reply.h"
#include "language/results.h"
#include "view/view.h"

namespace {

bool is_font(const sync_item& item) {
  return item.base_size == sizeof(view) && item.field == &static_cast<view*>(item.base)->font;
}

// Links the first item with each that follows.
int add_links(command_call& call) {
  sync_item first, other;
  const char* problem;
  int result = parse_getsync(call.cursor(), &first, &problem, call.context()), links = 0;
  while (result == 0 && (result = parse_getsync(call.cursor(), &other, &problem, call.context())) == 0) {
    // Bytes of a number are no font.
    if (is_font(first) != is_font(other) || !sync_add_pair(&first, &other))
      return call.fail("cannot add pair. Incompatible?");
    ++links;
  }
  if (result > 0 && links > 0) {
    rc_set_int(call.context(), 0);
    return call.ok();
  }
  return call.fail(result < 0 ? problem : "Not enough parameters");
}

// A counter or a variable. False when the command was answered.
bool remove_item(command_call& call, char option) {
  const auto word = call.next_word(1023);
  if (!word) {
    tcp_sayerror(call.context(), REPLY_PARAMETER, 2, option == 'g' ? "name" : "varname");
    return false;
  }
  sync_item item;
  varentry* const variable = option == 'w' ? sync_variable(word->c_str(), call.context()) : nullptr;
  const bool known = option == 'g' ? sync_global_item(&item, word->c_str())
                                   : variable && cmd_sync_mk_var_entry(&item, variable) == 0;
  const bool removed = known && sync_remove(&item) > 0;
  tcp_sayerror(call.context(), removed ? REPLY_OK_TEXT : REPLY_ERROR,
               removed ? "Sync deleted." : "Deletion failed.");
  return true;
}

// All links of a view or a renderer, or those of one aspect.
int remove_links_of(command_call& call, char option) {
  const bool of_view = option == 'v' || option == 'V';
  const bool current = option == 'V' || option == 'R';
  view* where = curview;
  renderer* instance = currenderer;
  if (option == 'v' && (parse_getview(call.cursor(), &where) != 0 || !where))
    return call.fail("del -v view1 [aspect]");
  if (option == 'r' && (parse_getrenderer(call.cursor(), &instance, nullptr) != 0 || !instance))
    return call.fail("del -r renderer1 renderer2 aspect");

  rc_set_int(call.context(), 0);
  const std::string aspect = call.next_word(1023).value_or("");
  if (!aspect.empty()) {
    sync_item item;
    const bool known = of_view ? sync_view_item(&item, aspect.c_str(), where, current)
                               : sync_renderer_item(&item, aspect.c_str(), instance, current);
    if (!known) return call.fail("Deletion failed.");
    sync_remove(&item);
    return call.ok("Sync deleted.");
  }
  if (current) {
    sync_remove_indirect(of_view ? reinterpret_cast<void**>(&curview)
                                 : reinterpret_cast<void**>(&currenderer));
    return call.ok(of_view ? "Sync deleted (whole curview)." : "Sync deleted (whole current-renderer).");
  }
  of_view ? sync_remove_base(where, sizeof *where) : sync_remove_base(instance, sizeof *instance);
  return call.ok(of_view ? "Sync deleted (whole view)." : "Sync deleted (whole renderer).");
}

int remove_links(command_call& call) {
  int option = parse_getopt(call.cursor(), "gvVrRw");
  if (option < 0) return call.fail("del -[rvwg] ...");
  for (; option >= 0; option = parse_getopt(call.cursor(), "gvVrRw")) {
    if (option == '?') return call.fail("del -[rvwg] ...");
    if (option != 'g' && option != 'w') return remove_links_of(call, static_cast<char>(option));
    if (!remove_item(call, static_cast<char>(option))) return 0;
  }
  return 0;
}

}  // namespace

int tcp_cmd_sync(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "(add/del/show [opts])");
  const std::string mode = call.word(127, "mode");
  if (call.answered()) return 0;
  if (strcasecmp(mode.c_str(), "ADD") == 0) return add_links(call);
  if (strcasecmp(mode.c_str(), "DEL") == 0) return remove_links(call);
  if (strcasecmp(mode.c_str(), "SHOW") == 0) return call.fail("show not implemented");
  return call.invalid("mode unknown");
}
