#include <strings.h>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "core/global_state.h"
#include "core/timer.h"
#include "language/bindings.h"
#include "language/connection.h"
#include "language/results.h"
#include "language/save_plugins.h"
#include "language/script.h"
#include "view/view.h"

namespace {

// A list that the current renderer's type brings, when it has one.
resourcelist* renderer_list(resourcelist binding_lists::*kind) {
  const renderer* shown = curview ? curview->current_renderer : nullptr;
  if (!kind || !shown || !shown->type || !(shown->type->bindings.*kind).first) return nullptr;
  return &(shown->type->bindings.*kind);
}

// What HELP lists. Each kind of registry writes its own rows.
struct help_topic {
  const char* keyword;
  resourcelist binding_lists::*of_renderer;  // null: renderer types have none
  resourcelist state::*global;
  int (*list)(resourcelist*, tcp_connection*, const char* pattern);
  const char* title = nullptr;  // topics with a title show module names only
};

const help_topic topics[] = {
    {"MODULE", &binding_lists::command, &state::command, command_list,
     "300- Modules that register commands:\n"},
    {"COMMAND", &binding_lists::command, &state::command, command_list},
    {"KEY", &binding_lists::key, &state::key, keys_list},
    {"MOUSE", &binding_lists::mouse, &state::mouse, mouse_list},
    {"SAVE", nullptr, &state::save, saveplugin_list},
};

const help_topic* find_topic(const std::string& keyword) {
  for (const help_topic& topic : topics) {
    if (strcasecmp(topic.keyword, keyword.c_str()) == 0) return &topic;
  }
  return nullptr;
}

// Words of people who know no command yet, and what the short help texts say instead.
const struct {
  const char *word, *text;
} everyday_words[] = {
    {"contour", "inside of a mesh"},
    {"measure", "statistics"},
    {"outline", "inside of a mesh"},
    {"polygon", "inside of a mesh"},
    {"segment", "connected area"},
    {"segment", "greyscale values"},
    {"smooth", "median"},
    {"smooth", "gaussian filter"},
    {"threshold", "greyscale values"},
};

// Words of DEBUG: a subsystem is recognised by its first letters.
const bitname subsystem_words[] = {
    {"INIT", LOG_SYS_INITEXIT}, {"LOAD", LOG_SYS_LOADSAVE}, {"NET", LOG_SYS_NETWORK},
    {"DLL", LOG_SYS_DLL},       {"MARK", LOG_SYS_MARKERS},  {"BUS", LOG_SYS_BUS},
    {"MISC", LOG_SYS_MISC},     {"EXT", LOG_SYS_EXTAPP},    {"MAC", LOG_SYS_MACROS},
    {"VAR", LOG_SYS_VARS},      {"FUN", LOG_SYS_FUNCTION},  {"EXP", LOG_SYS_EXPR},
    {"VOL", LOG_SYS_VOLUME},    {"WIN", LOG_SYS_WINDOW},    {"VIEW", LOG_SYS_VIEW},
    {"REN", LOG_SYS_RENDERER},  {"MOU", LOG_SYS_MOUSE},     {"KEY", LOG_SYS_KEY},
    {"COM", LOG_SYS_COMMAND},   {"COR", LOG_SYS_COROUT},    {"SOUND", LOG_SYS_SOUND},
    {"G_IN", LOG_SYS_GGI_IN},   {"G_OUT", LOG_SYS_GGI_OUT}, {"G_WMH", LOG_SYS_GGI_WMH},
    {"G_WID", LOG_SYS_WIDGET},
};
const bitname severity_words[] = {
    {"P", LOG_SEV_PANIC},   {"A", LOG_SEV_ALERT},  {"C", LOG_SEV_CRITICAL}, {"E", LOG_SEV_ERROR},
    {"W", LOG_SEV_WARNING}, {"N", LOG_SEV_NOTICE}, {"I", LOG_SEV_INFO},     {"D", LOG_SEV_DEBUG},
    {"J", LOG_SEV_JUNK},    {"T", LOG_SEV_TRACE},
};

template <size_t Count>
bool find_by_first_letters(const bitname (&words)[Count], const std::string& word, int* value) {
  for (const bitname& row : words) {
    if (strncasecmp(word.c_str(), row.name, strlen(row.name)) != 0) continue;
    *value = row.value;
    return true;
  }
  return false;
}

// Replies of the macro reach whoever asked, not the output of scripts.
class reply_to_caller {
 public:
  explicit reply_to_caller(tcp_connection* reply) : reply_(reply) {
    if (reply_) had_ = reply_->flags.fetch_or(CONN_KEEP) & CONN_KEEP;
  }
  ~reply_to_caller() {
    if (reply_ && !had_) reply_->flags.fetch_and(~uint32_t{CONN_KEEP});
  }
  reply_to_caller(const reply_to_caller&) = delete;
  reply_to_caller& operator=(const reply_to_caller&) = delete;

 private:
  tcp_connection* reply_;
  uint32_t had_ = 0;
};

}  // namespace

int tcp_cmd_help(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "[MODULE|COMMAND|KEY|MOUSE|RENDERER|COROUTINE]");
  const help_topic* const topic = find_topic(call.next_word(255).value_or(""));
  if (!topic) return call.usage();
  rc_set_int(context, 0);
  const char* pattern = call.rest();
  if (!pattern || topic->title) pattern = "";
  if (topic->title) tcp_printf(context->reply, "%s", topic->title);
  if (auto* list = renderer_list(topic->of_renderer)) topic->list(list, context->reply, pattern);
  topic->list(&(global_state.*topic->global), context->reply, pattern);
  tcp_printf(context->reply, "300 End of List.\n");
  return 0;
}

int tcp_cmd_man(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(cmd)");
  const char* format = "html";
  while (const char option = call.option("ht")) format = option == 't' ? "txt" : "html";
  const std::string name = call.word(255, "command");
  if (call.answered()) return 0;
  std::string macro = std::string("generic/info/show_man ") + format + " " + name;
  const reply_to_caller keep(context->reply);
  return tcp_execcommandparm(context, "!", macro.data());
}

int tcp_cmd_apropos(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(keyword)");
  const std::string keyword = call.word(255, "command");
  if (call.answered()) return 0;
  const auto list_rows = [&](const char* text) {
    if (auto* list = renderer_list(&binding_lists::command)) command_apropos(list, context->reply, text);
    command_apropos(&global_state.command, context->reply, text);
  };
  list_rows(keyword.c_str());
  for (const auto& [word, text] : everyday_words) {
    if (strcasecmp(word, keyword.c_str()) == 0) list_rows(text);
  }
  tcp_printf(context->reply, "300 End of List.\n");
  return 0;
}

int tcp_cmd_debug(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([opts] text)");
  int subsystem = LOG_SYS_MACROS;
  int severity = LOG_SEV_ERROR;
  while (const char option = call.option("sl")) {
    const std::string word = call.next_word(63).value_or("");
    const bool known = option == 's' ? find_by_first_letters(subsystem_words, word, &subsystem)
                                     : find_by_first_letters(severity_words, word, &severity);
    if (!known) return call.usage();
  }
  if (call.answered()) return 0;
  const char* const text = call.rest();
  const char* const script = context->script ? context->script->entry->name : "";
  debug_printf(subsystem, severity, "%s%s%s\n", script, *script ? ":" : "", text ? text : "");
  return call.ok();
}

int tcp_cmd_time(cmdentry* row, cmd_context* context, char* args) {
  rc_set_double(context, -1);
  command_call call(row, context, args, "(command)");
  if (call.answered()) return 0;
  char* command = args;
  char* parameters = nullptr;
  tcp_findknobs(&command, &parameters);
  tcp_printf(context->reply, "303-TIME starts\n");
  const double start = timerSecsSinceStart();
  tcp_execcommandparm(context, command, parameters);
  const double seconds = timerSecsSinceStart() - start;
  tcp_printf(context->reply, "303 O.K. runtime is %.3f.\n", seconds);
  rc_set_double(context, seconds);
  return 0;
}
