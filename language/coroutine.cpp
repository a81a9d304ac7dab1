#include "language/coroutine.h"

#include <strings.h>

#include <algorithm>
#include <string>

#include "language/command.h"
#include "language/command_line.h"
#include "language/reply.h"

namespace {

// A registration has one row.
struct coroutine {
  const char* name = nullptr;  // the command line
  uint32_t phases = 0;
  int (*destructor)(coroutine* row) = nullptr;
  void* priv = nullptr;  // the same, as owner
};

resourcelist program_list;

const bitname phase_names[] = {{"PRERENDER", COROUTINE_PRERENDER}, {"POSTRENDER", COROUTINE_POSTRENDER}};

void end_table(coroutine* table) {
  table_free(table);
  free(table);
}

}  // namespace

int coroutine_register(resourcelist* list, const char* name, uint32_t phases, const char* command,
                       int priority) {
  char* const line = strdup(command);
  coroutine* const empty = table_alloc<coroutine>();
  coroutine* const table =
      line && empty ? table_insert(empty, -1, coroutine{line, phases, row_free_priv<coroutine>, line})
                    : nullptr;
  if (!table) {
    free(line);
    free(empty);
    return 1;
  }
  if (resource_register(list ? list : &program_list, name, table, nullptr, RESOURCE_ACTIVE | RESOURCE_VISIBLE,
                        priority) == 0) {
    return 0;
  }
  end_table(table);
  return 1;
}

int coroutine_unregister(resourcelist* list, const char* name) {
  if (!list) list = &program_list;
  const resource* const node = resource_find_by_name(list, name);
  if (!node) return 1;
  auto* const table = static_cast<coroutine*>(node->table);
  const int result = resource_unregister(list, name);
  end_table(table);
  return result;
}

int coroutine_runall(resourcelist* list, uint32_t phases) {
  scoped_context context;
  table_walk<coroutine> walk(list ? list : &program_list);
  while (const coroutine* const row = walk.next()) {
    if (!(row->phases & phases)) continue;
    std::string line = row->name;  // which may unregister itself
    line.resize(std::max(line.size() + 1, longest_command_line));
    parse_and_run_command_in_curview(&context, line.data(), static_cast<int>(line.size()));
  }
  return 0;
}

int coroutine_list(resourcelist* list, cmd_context* context, const char* pattern) {
  for (const resource* node = (list ? list : &program_list)->first; node; node = node->next) {
    if (*pattern && strcasecmp(pattern, node->name) != 0) continue;
    const auto* const row = static_cast<const coroutine*>(node->table);
    std::string line = std::string("300- ** COROUTINE: ") + node->name;
    for (const bitname& phase : phase_names) {
      if (row->phases & static_cast<uint32_t>(phase.value)) (line += " ") += phase.name;
    }
    tcp_write(context->reply, line + " -> " + row->name + "\n");
  }
  return 0;
}
