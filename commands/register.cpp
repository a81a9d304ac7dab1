// REGISTER, UNREGISTER and RESFLAGS: macros bound to commands and events.
//
// Each kind of binding is a row of `binding_types`; a new kind needs the reader of its fields and a handler
// that runs the macro.
#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "core/global_state.h"
#include "core/paths.h"
#include "core/tokenise.h"
#include "gui/input_bindings.h"
#include "gui/input_sources.h"
#include "gui/window.h"
#include "language/command_line.h"
#include "language/reply.h"
#include "language/session.h"
#include "language/sync.h"
#include "view/view.h"

namespace {

// The rows of these tables own their texts.
template <class Row>
int free_texts(Row* row) {
  free(const_cast<char*>(row->name));
  free(const_cast<char*>(row->help));
  free(row->priv);
  return 0;
}

// Runs the macro with the arguments behind it. They are values by now: expressions in them are only text. A
// variable in front of a command that is a macro receives what the macro's own command gives.
int run_text(const void* macro, cmd_context* context, const char* args) {
  // A copy, since the macro may remove its own row.
  std::string line = static_cast<const char*>(macro), values = args ? args : "";
  if (line.size() + values.size() + 1 >= longest_command_line) {
    tcp_sayerror(context, REPLY_ERROR, "Oversized command. Ignoring.");
    return 0;
  }
  line.resize(longest_command_line - values.size());
  const std::string result_name = context->result_name;
  char *command, *rest;
  uint32_t flags;
  if (parse_command(line.data(), static_cast<int>(line.size()), &command, &rest, &flags, context) != 0) {
    return tcp_sayerror(context, REPLY_ERROR, "Cannot parse the result variable.");
  }
  if (!*command) return 0;
  if (!*context->result_name)
    zt_strncpy(context->result_name, result_name.c_str(), sizeof context->result_name);
  if (rest) values.insert(0, std::string(rest) + (values.empty() ? "" : " "));
  const bool last_if = context->last_if;  // an ELSE behind this command belongs to an IF before it
  const log_silence quiet(flags & LINE_QUIET);
  command_do_actions(curview, command, values.empty() ? nullptr : values.data(), context);
  context->last_if = last_if;
  zt_strncpy(context->result_name, result_name.c_str(), sizeof context->result_name);
  return 0;
}

int run_macro(cmdentry* row, cmd_context* context, char* args) { return run_text(row->priv, context, args); }

// An event is taken unless its macro ends with a status.
bool takes_event(const void* macro, const session_ptr& session) {
  scoped_context context;
  context.session = session;
  run_text(macro, &context, nullptr);
  return context.status == 0;
}

int run_key_macro(keyentry* row, const gii_key_event*, input_point pointer, const session_ptr& session) {
  mouse_save_to_globvars(pointer.x, pointer.y);
  return takes_event(row->priv, session);
}

int run_mouse_macro(mouseentry* row, const mouse_event* event, cmd_context* context) {
  mouse_save_mouse_to_globvars(event);
  context->status = 0;
  run_text(row->priv, context, nullptr);
  return context->status == 0;
}

// Of a device that reports several values at once, the macro runs for each.
int run_input_macro(inputentry* row, const gii_event* event, const session_ptr& session) {
  const gii_event_type type = event->any.type;
  if (type < evKeyPress || type > evValAbsolute) return 0;
  const bool valuators = type == evValRelative || type == evValAbsolute;
  const std::string macro = static_cast<const char*>(row->priv);
  int taken = 0;
  for (int i = 0; global_eventdesc_set(event, i) == 0; ++i) {
    taken |= takes_event(macro.c_str(), session);
    if (!valuators) break;
  }
  return taken;
}

// ---- The fields behind name and help, up to the macro ----

void read_command(command_call& call, cmdentry& row) {
  row.handler = run_macro;
  row.flags = call.uint_in(0, UINT32_MAX, "flags");
}

void read_event(command_call& call, cmdentry& row) {
  row.handler = run_macro;
  std::string mask = call.word(127, "eventmask");
  char* cursor = mask.data();
  row.offset = 0;
  if (!call.answered() && parse_getnamedbits(&cursor, &row.offset, command_eventflags_bitnames) != 0)
    call.invalid("eventmask");
  for (int option; !call.answered() && (option = parse_getopt(call.cursor(), "mMdv")) >= 0;) {
    if (option == 'm' && parse_getdouble(call.cursor(), &row.minimum) != 0) call.invalid("min option");
    if (option == 'M' && parse_getdouble(call.cursor(), &row.maximum) != 0) call.invalid("max option");
    if (option == 'd' && parse_getuint(call.cursor(), &row.view_flags) != 0) call.invalid("disp option");
    if (option == 'v' && parse_getuint(call.cursor(), &row.volume_flags) != 0) call.invalid("vol option");
    if (option == '?') call.invalid("unknown option");
  }
  row.flags = call.uint_in(0, UINT32_MAX, "flags");
}

void read_key(command_call& call, keyentry& row) {
  row.handler = run_key_macro;
  row.key = call.uint_in(0, UINT32_MAX, "keynumber");
  call.number_from(6);
  row.flags = call.uint_in(0, UINT32_MAX, "flags");
}

// Letters for bits. One that is unknown is answered and left out.
uint32_t read_letters(command_call& call, const std::string& word, int parameter, const char* what,
                      std::initializer_list<std::pair<char, uint32_t>> letters) {
  uint32_t bits = 0;
  for (const char c : word) {
    const auto* const found = std::find_if(letters.begin(), letters.end(), [&](const auto& each) {
      return each.first == tolower(static_cast<unsigned char>(c));
    });
    if (found != letters.end()) {
      bits |= found->second;
    } else {
      tcp_sayerror(call.context(), REPLY_PARAMETER, parameter, what);
    }
  }
  return bits;
}

void read_mouse(command_call& call, mouseentry& row) {
  constexpr uint32_t common = MOUSE_MOVE | MOUSE_PRESS | MOUSE_RELEASE | MOUSE_HOVER;
  row.handler = run_mouse_macro;
  row.modvalue = call.uint_in(0, UINT32_MAX, "modstate");
  row.modmask = call.uint_in(0, UINT32_MAX, "modmask");
  const std::string kinds = call.word(127, "evmask");
  if (call.answered()) return;
  row.kinds = read_letters(call, kinds, 7, "evmask=m/p/r/h",
                           {{'m', MOUSE_MOVE},
                            {'p', MOUSE_PRESS},
                            {'r', MOUSE_RELEASE},
                            {'h', MOUSE_HOVER},
                            {'l', MOUSE_LONG},
                            {'a', common},
                            {'*', common}});
  call.number_from(8);
  const std::string buttons = call.word(127, "buttonmask");
  if (call.answered()) return;
  row.buttons = read_letters(call, buttons, 9, "buttonmask=l/r/m/4/5/a/n/*",
                             {{'l', MOUSE_LEFT},
                              {'r', MOUSE_RIGHT},
                              {'m', MOUSE_MIDDLE},
                              {'4', 0x8},
                              {'5', 0x10},
                              {'a', MOUSE_ANY},
                              {'n', MOUSE_NONE},
                              {'*', MOUSE_ANY | MOUSE_NONE},
                              {'-', 0}});
  call.number_from(10);
  row.flags = call.uint_in(0, UINT32_MAX, "flags");
}

void read_input(command_call& call, inputentry& row) {
  row.handler = run_input_macro;
  const std::string device = call.word(127, "device");
  if (call.answered()) return;
  if (device != "*") {
    const inputsource* const source = inputsource_find_by_name(device.c_str());
    if (!source) {
      call.invalid("device (not found)");
      return;
    }
    row.origin = giiGetOrigin(source->device);
  }
  row.flags = call.uint_in(0, UINT32_MAX, "flags");
}

// ---- Tables of any kind of row ----

// Behind the last row when there is none of that name.
template <class Row>
int index_of(const Row* rows, const std::string& name) {
  int index = 0;
  while (rows[index].name && rows[index].name != name) ++index;
  return index;
}

template <class Row>
void* make_table() {
  return table_alloc<Row>();
}

// Reads a row and appends it: the new table. Null when the command was answered.
template <class Row, void (*ReadFields)(command_call&, Row&)>
void* add_row(command_call& call, void* table) {
  const std::string name = call.word(127, "name");
  if (std::is_same_v<Row, mouseentry> && !call.answered()) {  // ALLOW switches them by name
    const auto* const rows = static_cast<const Row*>(table);
    if (rows[index_of(rows, name)].name) {
      debug_printf(LOG_SYS_MOUSE, LOG_SEV_ERROR, "Mouse resource %s exists.\n", name.c_str());
      return call.invalid("name exists"), nullptr;
    }
  }
  const std::string help = call.word(511, "help");
  Row row{};
  ReadFields(call, row);
  if (call.answered()) return nullptr;
  const char* macro = call.rest();
  row.name = strdup(name.c_str());
  row.help = strdup(help.c_str());
  row.priv = strdup(macro ? macro : "");
  row.destructor = free_texts<Row>;
  Row* grown = table_insert(static_cast<Row*>(table), -1, row);
  if (grown) return grown;
  free_texts(&row);
  call.fail("Cannot insert into list.");
  return nullptr;
}

template <class Row>
void* remove_row(command_call& call, void* table, const std::string& name) {
  auto* rows = static_cast<Row*>(table);
  const int index = index_of(rows, name);
  if (!rows[index].name) return call.fail("Entry not found."), nullptr;
  Row* shrunk = table_delete(rows, index);
  if (!shrunk) call.fail("Cannot delete from list.");
  return shrunk;
}

struct binding_type {
  char letter;
  const char* name;
  resourcelist binding_lists::*list;
  resourcelist state::*global_list;
  void* (*make_table)();
  void* (*add_row)(command_call& call, void* table);
  void* (*remove_row)(command_call& call, void* table, const std::string& name);
};

constexpr binding_type binding_types[] = {
    {'c', "command", &binding_lists::command, &state::command, make_table<cmdentry>,
     add_row<cmdentry, read_command>, remove_row<cmdentry>},
    {'e', "event", &binding_lists::event, &state::event, make_table<cmdentry>, add_row<cmdentry, read_event>,
     remove_row<cmdentry>},
    {'k', "key", &binding_lists::key, &state::key, make_table<keyentry>, add_row<keyentry, read_key>,
     remove_row<keyentry>},
    {'m', "mouse", &binding_lists::mouse, &state::mouse, make_table<mouseentry>,
     add_row<mouseentry, read_mouse>, remove_row<mouseentry>},
    {'i', "input", &binding_lists::input, &state::input, make_table<inputentry>,
     add_row<inputentry, read_input>, remove_row<inputentry>},
};

// ---- Which table ----

struct binding_target {
  std::string table;
  const binding_type* type = nullptr;
  resourcelist* list = nullptr;  // null when there is no such view, window or renderer
};

binding_lists* lists_of_scope(char scope) {
  renderer* const current = curview ? curview->current_renderer : nullptr;
  window* const shown = scope == 'w' ? window_get_current() : nullptr;
  switch (scope) {
    case 'e':
      return current && current->type ? &current->type->bindings : nullptr;
    case 'v':
      return curview ? &curview->bindings : nullptr;
    case 'r':
      return current ? &current->bindings : nullptr;
    default:
      return shown ? &shown->bindings : nullptr;
  }
}

char first_letter(const std::string& word) {
  return static_cast<char>(tolower(static_cast<unsigned char>(word[0])));
}

// The first three parameters. Only REGISTER takes options, behind the first.
binding_target read_target(command_call& call, const char* scopes, int* priority) {
  binding_target target;
  target.table = call.word(63, "ressource_name");
  while (priority && call.option("p"))
    if (parse_getsint(call.cursor(), priority) != 0) call.usage();
  const char scope = first_letter(call.word(127, scopes));
  if (!scope || !strchr("gevrw", scope)) call.invalid(scopes);
  const char letter = first_letter(call.word(127, "type=m/k/i/c/e"));
  for (const auto& type : binding_types)
    if (type.letter == letter) target.type = &type;
  if (!target.type) call.invalid("type=m/k/i/c/e");
  if (call.answered() || !target.type) return target;

  if (scope == 'g') {
    target.list = &(global_state.*target.type->global_list);
  } else if (binding_lists* lists = lists_of_scope(scope)) {
    target.list = &(lists->*target.type->list);
  }
  return target;
}

// Marks the tables that are ours to change.
void owner() {}

resource* find_or_make(const binding_target& target, int priority) {
  if (!target.list) return nullptr;
  if (resource* node = resource_find_by_name(target.list, target.table.c_str())) return node;
  debug_printf(LOG_SYS_COMMAND, LOG_SEV_DEBUG, "Creating %s resource.\n", target.table.c_str());
  void* table = target.type->make_table();
  if (table && resource_register(target.list, target.table.c_str(), table, owner,
                                 RESOURCE_ACTIVE | RESOURCE_VISIBLE | RESOURCE_ALLOCATED, priority) == 0)
    return resource_find_by_name(target.list, target.table.c_str());
  free(table);
  return nullptr;
}

}  // namespace

int tcp_cmd_register(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(resname [opts] scope type ...)");
  int priority = 500;
  const binding_target target = read_target(call, "scope=r/e/v/w/g", &priority);
  if (call.answered()) return 0;
  resource* node = find_or_make(target, priority);
  if (!node) return call.fail("Cannot locate/create resource");
  if (node->owner != owner) return call.fail("Not a registered ressource. Not touching it.");
  void* table = target.type->add_row(call, node->table);
  if (!table) return 0;
  node->table = table;
  if (target.type->letter == 'c') count_list_change(&list_counters::commands);
  return call.ok(("Registered " + std::string(target.type->name) + " handler.").c_str());
}

int tcp_cmd_unregister(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "resname scope type ...");
  const binding_target target = read_target(call, "scope=g/r/v", nullptr);
  const std::string name = call.word(127, "name");
  if (call.answered()) return 0;
  resource* node = resource_find_by_name(target.list, target.table.c_str());
  if (!node) return call.fail("Cannot locate resource");
  if (node->owner != owner) return call.fail("Not a registered ressource. Not touching it.");
  void* table = target.type->remove_row(call, node->table, name);
  if (!table) return 0;
  node->table = table;
  if (target.type->letter == 'c') count_list_change(&list_counters::commands);
  return call.ok(("Unregistered " + std::string(target.type->name) + " handler.").c_str());
}

static bool holds_row(const resource& node, const cmdentry* row) {
  const auto* each = static_cast<const cmdentry*>(node.table);
  while (each->name && each != row) ++each;
  return each->name;
}

int tcp_cmd_resflags(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "resname scope type flags");
  const binding_target target = read_target(call, "scope=g/r/v", nullptr);
  std::string words = call.word(127, "flags");
  if (call.answered()) return 0;
  resource* node = resource_find_by_name(target.list, target.table.c_str());
  // The bits without a name say who owns the table's memory.
  constexpr uint32_t changeable = RESOURCE_ACTIVE | RESOURCE_VISIBLE | RESOURCE_VISGUI;
  auto flags = static_cast<int32_t>(node ? node->flags & changeable : 0);
  char* cursor = words.data();
  if (parse_getnamedbits(&cursor, &flags, resourcelist_bitnames) != 0) return call.invalid("flags");
  if (!target.list) return call.fail("Cannot locate resource root");
  if (!node) return call.fail("Cannot locate resource");
  // Else nobody could switch it on again.
  if (!(static_cast<uint32_t>(flags) & RESOURCE_ACTIVE) && target.type->letter == 'c' &&
      holds_row(*node, row)) {
    return call.fail("This table has to stay active.");
  }
  node->flags = (node->flags & ~changeable) | (static_cast<uint32_t>(flags) & changeable);
  registry_offers_changed();
  if (target.type->letter == 'c') count_list_change(&list_counters::commands);
  view_mark_all_for_disp_with(VIEW_REDISPLAY);
  return call.ok("Flags changed");
}
