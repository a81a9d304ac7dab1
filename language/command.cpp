#include "language/command.h"

#include <pthread.h>
#include <strings.h>

#include <cstdio>
#include <exception>
#include <vector>

#include "core/global_state.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/script.h"
#include "language/sync.h"

int command_was_ran = 0;
view* curview = nullptr;
view_commands commands_of_views;

const bitname command_eventflags_bitnames[] = {{"PreRender", EVENT_PRERENDER},
                                               {"PostRender", EVENT_POSTRENDER},
                                               {"Close", EVENT_CLOSE},
                                               {"Resize", EVENT_RESIZE},
                                               {"Timer", EVENT_TIMER},
                                               {"Login", EVENT_LOGIN},
                                               {nullptr, 0}};

int command_register(resourcelist* list, const char* name, cmdentry* table, resource_owner owner,
                     uint32_t flags, int priority) {
  if (!list) return 1;
  debug_printf(LOG_SYS_COMMAND, LOG_SEV_DEBUG, "NOTICE: command_register %s.\n", name);
  const int result = resource_register(list, name, table, owner, flags, priority);
  if (result == 0) count_list_change(&list_counters::commands);
  return result;
}

int command_unregister(resourcelist* list, const char* name) {
  if (!list) return 1;
  debug_printf(LOG_SYS_COMMAND, LOG_SEV_DEBUG, "NOTICE: command_unregister %s.\n", name);
  const int result = resource_unregister(list, name);
  if (result == 0) count_list_change(&list_counters::commands);
  return result;
}

resource* command_find_resource_by_name(resourcelist* list, const char* name) {
  return resource_find_by_name(list, name);
}

void command_unregister_all(resourcelist* list) { table_unregister_all<cmdentry>(list); }

cmdentry* command_list_alloc() { return table_alloc<cmdentry>(); }
cmdentry* command_list_insert(cmdentry* table, int position, const cmdentry* row) {
  return table_insert(table, position, *row);
}
cmdentry* command_list_delete(cmdentry* table, int index) { return table_delete(table, index); }
void command_list_free(cmdentry* table) { table_free(table); }
int command_destructor_freepriv(cmdentry* row) { return row_free_priv(row); }

namespace {

// The rows of a command list by their names. Flags are looked at when a command is searched, since they
// change without notice.
struct command_index : registry_index {
  struct candidate {
    uint32_t hash;
    int next;  // of the same bucket, in the order of precedence; -1 ends it
    const resource* node;
    cmdentry* row;
  };
  std::vector<candidate> candidates;
  std::vector<int> buckets;  // a power of two

  explicit command_index(const resourcelist& list) {
    generation = registry_generation();
    for (const resource* node = list.first; node; node = node->next) {
      for (auto* row = static_cast<cmdentry*>(node->table); row->name; ++row) {
        if (*row->name) candidates.push_back({command_hash(row->name), -1, node, row});
      }
    }
    size_t size = 8;
    while (size < candidates.size()) size *= 2;
    buckets.assign(size, -1);
    for (auto i = static_cast<int>(candidates.size()); i-- > 0;) {
      int& bucket = buckets[candidates[i].hash & (size - 1)];
      candidates[i].next = bucket;
      bucket = i;
    }
  }

  cmdentry* find(const char* name, uint32_t hash) const {
    for (int i = buckets[hash & (buckets.size() - 1)]; i >= 0; i = candidates[i].next) {
      const candidate& it = candidates[i];
      if (it.hash == hash && (it.node->flags & RESOURCE_ACTIVE) && (it.row->flags & CMD_ENABLED) &&
          (strcmp(it.row->name, name) == 0 || strcasecmp(it.row->name, name) == 0)) {
        return it.row;
      }
    }
    return nullptr;
  }
};

}  // namespace

cmdentry* find_command(resourcelist* list, const char* name, uint32_t hash) {
  if (!list || !list->first) return nullptr;
  if (!list->index || list->index->generation != registry_generation()) {
    auto* fresh = new command_index(*list);
    delete list->index;
    list->index = fresh;
  }
  return static_cast<const command_index*>(list->index)->find(name, hash);
}

namespace {

// The lowest address that a command's frame may have on this thread. What lies below is for the command that
// runs last, and for the way out.
const char* stack_limit() {
  pthread_attr_t attributes;
  void* lowest = nullptr;
  size_t size = 0;
  if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
    pthread_attr_getstack(&attributes, &lowest, &size);
    pthread_attr_destroy(&attributes);
  }
  return static_cast<const char*>(lowest) + size / 4;
}

// Commands run scripts, which run commands: every recursion of the program's language passes here.
void run_row(cmdentry* row, cmd_context* context, char* args) {
  thread_local constinit const char* limit = nullptr;
  if (!limit) limit = stack_limit();
  if (static_cast<const char*>(__builtin_frame_address(0)) < limit) {
    global_state.script_break |= SCRIPT_BREAK_OVERFLOW;  // each script on the way here might start over
    tcp_sayerror(context, REPLY_ERROR, "Commands are nested too deeply.");
    return;
  }
  try {
    row->handler(row, context, args);
  } catch (const std::bad_alloc&) {
    tcp_sayerror(context, REPLY_ERROR, "Not enough memory.");
  } catch (const std::exception& error) {
    tcp_sayerror(context, REPLY_ERROR, error.what());
  } catch (...) {
    tcp_sayerror(context, REPLY_ERROR, "Unknown failure.");
  }
  if (commands_of_views.ran) commands_of_views.ran();
}

void run_command(cmdentry* row, cmd_context* context, char* args) {
  if (row->flags & CMD_DEPRECATED) {
    fprintf(stderr, "Running deprecated command %s. Please fix the script.\n", row->name);
  }
  run_row(row, context, args);
}

}  // namespace

// Folds the case of ASCII letters, and some other characters into one another.
uint32_t command_hash(std::string_view name) {
  constexpr uint64_t factor = 0x9e3779b97f4a7c15, lower_case = 0x2020202020202020;
  uint64_t hash = name.size();
  for (; !name.empty(); name.remove_prefix(name.size() < 8 ? name.size() : 8)) {
    uint64_t word = 0;
    memcpy(&word, name.data(), name.size() < 8 ? name.size() : 8);
    hash = (hash ^ (word | lower_case)) * factor;
    hash ^= hash >> 32;
  }
  return static_cast<uint32_t>(hash);
}

int command_do_action(resourcelist* list, const char* name, char* args, cmd_context* context) {
  cmdentry* row = find_command(list, name, command_hash(name));
  if (!row) return 0;
  run_command(row, context, args);
  return 1;
}

int command_do_actions(view* where, const char* name, char* args, cmd_context* context) {
  return command_do_hashed(where, name, command_hash(name), args, context);
}

// The row of that name. Those that a view offers are searched each time, since they also choose a renderer.
static cmdentry* find_row(view* where, const char* name, uint32_t hash, found_command* found) {
  const uint64_t offers = registry_offers();
  if (found && found->row && found->where == where && found->offers == offers) return found->row;
  cmdentry* row = where && commands_of_views.find ? commands_of_views.find(where, name, hash) : nullptr;
  if (row) return row;
  row = find_command(&global_state.command, name, hash);
  if (found) *found = {row, where, offers};
  return row;
}

int command_do_hashed(view* where, const char* name, uint32_t hash, char* args, cmd_context* context,
                      found_command* found) {
  if (debug_wanted(LOG_SYS_COMMAND, LOG_SEV_JUNK)) {
    debug_printf(LOG_SYS_COMMAND, LOG_SEV_JUNK, "Checking command %s\n", name);
  }
  cmdentry* const row = find_row(where, name, hash, found);
  if (!row) {
    tcp_printf(context->reply, "400 Command not found: %s\n", name);
    debug_printf(LOG_SYS_COMMAND, LOG_SEV_ERROR, "ERROR: Command not found: %s.\n", name);
    rc_set_int(context, -1500);  // else the variable keeps what another command has left there
    return 0;
  }
  run_command(row, context, args);
  command_was_ran = 1;
  return 1;
}

int command_do_action_on_event(resourcelist* list, uint32_t mask, void* data, cmd_context* context) {
  debug_printf(LOG_SYS_COMMAND, LOG_SEV_JUNK, "doaction_on_event: %p,%d\n", static_cast<void*>(list), mask);
  if (!list || !list->first || !mask) return 0;
  if (!context) {
    scoped_context fresh;
    return command_do_action_on_event(list, mask, data, &fresh);
  }
  int ran = 0;
  table_walk<cmdentry> walk(list);
  while (cmdentry* row = walk.next()) {
    if (!(row->flags & CMD_ENABLED) || !(row->offset & mask)) continue;
    run_row(row, context, static_cast<char*>(data));
    ran = 1;
  }
  return ran;
}
