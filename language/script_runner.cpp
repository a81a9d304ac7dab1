// Runs scripts line by line, and owns the connection that takes their output.
#include <fcntl.h>
#include <unistd.h>

#include <ctime>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "core/asker.h"
#include "core/descriptor.h"
#include "core/global_state.h"
#include "core/log.h"
#include "core/main_thread.h"
#include "language/command.h"
#include "language/connection.h"
#include "language/script.h"
#include "language/script_text.h"

static tcp_connection* script_output = nullptr;

// A run for as long as it lasts: what the caller's context had comes back at its end, however that comes.
class active_run {
 public:
  explicit active_run(cmd_context* context)
      : context_(context), reply_(context->reply), script_(context->script) {
    // A run inside another one must not undo the abort that is about to end both.
    if (nested_++ == 0) global_state.script_break = 0;
  }
  ~active_run() {
    --nested_;
    context_->reply = reply_;
    context_->script = script_;
  }
  active_run(const active_run&) = delete;
  active_run& operator=(const active_run&) = delete;

 private:
  static inline thread_local int nested_ = 0;
  cmd_context* context_;
  tcp_connection* reply_;
  script_handle* script_;
};

// While a line of an encrypted script runs, it shows neither in the log nor in the script output.
class hidden_line {
 public:
  hidden_line() : discarded_(script_output->flags & CONN_DISCARD) {
    for (int i = 0; i < 2; ++i) {
      file_masks_[i] = std::exchange(MRDebugConfig.file_masks[subsystems_[i]], 0);
      memory_masks_[i] = std::exchange(MRDebugConfig.memory_masks[subsystems_[i]], 0);
    }
    script_output->flags |= CONN_DISCARD;
  }
  ~hidden_line() {
    for (int i = 0; i < 2; ++i) {
      MRDebugConfig.file_masks[subsystems_[i]] = file_masks_[i];
      MRDebugConfig.memory_masks[subsystems_[i]] = memory_masks_[i];
    }
    if (!discarded_) script_output->flags &= ~CONN_DISCARD;
  }
  hidden_line(const hidden_line&) = delete;
  hidden_line& operator=(const hidden_line&) = delete;

 private:
  static constexpr int subsystems_[] = {LOG_SYS_MACROS, LOG_SYS_COMMAND};
  bool discarded_;
  int file_masks_[2];
  int memory_masks_[2];
};

// The line at the read position, which moves behind it; null at the end. A position inside a line gives its
// rest, in the caller's record.
static script_line* next_line(script_handle* script, script_line& rest) {
  auto& text = *script->entry->prepared;
  const size_t number = text.line_from(script->offset, script->line_hint);
  script_line* line = &rest;
  if (number < text.lines.size() && text.lines[number].offset == script->offset) {
    line = &text.lines[number];
    script->line_hint = number + 1;
  } else if (script->offset < script->entry->size) {
    rest = {script->offset, text.offset_of(number) - 1 - script->offset, nullptr};
  } else {
    return nullptr;
  }
  script->offset += line->length + 1;
  return line;
}

static void run_line(script_handle* script, script_line& line, cmd_context* context) {
  const char* text = script->entry->text + line.offset;
  if (debug_wanted(LOG_SYS_MACROS, LOG_SEV_JUNK))
    debug_printf(LOG_SYS_MACROS, LOG_SEV_JUNK, "running script command: %s.\n", text);
  context->status = 0;
  if (line.length > script_line_limit) {
    tcp_sayerror(context, REPLY_ERROR, "Oversized command. Ignoring.");
    return;
  }
  if (!line.prepared) line.prepared = prepare_line({text, static_cast<size_t>(line.length)});
  if (run_prepared_line(context, *line.prepared)) return;
  debug_printf(LOG_SYS_MACROS, LOG_SEV_ERROR, "ERROR: Command (%s) not found in script %s.\n", text,
               script->entry->name);
  tcp_sayerror(context, REPLY_UNKNOWN, text);
}

// Looks for the abort keys once in a tick of the system's coarse clock, some milliseconds, which costs next
// to nothing to read.
static void check_escapes() {
  static timespec last = {};
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  if (now.tv_nsec == last.tv_nsec && now.tv_sec == last.tv_sec) return;
  last = now;
  inputCheckEscapesTS();
}

// Did the line end the script? The request is then used up; a peer that closes its connection stays closed.
static bool stop_requested(tcp_connection* reply) {
  if (!reply) return false;
  const uint32_t stop = reply->flags.load(std::memory_order_relaxed) & (CONN_CLOSE | CONN_STOP_SCRIPT);
  if (!stop) return false;
  reply->flags &= reply == script_output ? ~(CONN_CLOSE | CONN_STOP_SCRIPT) : ~uint32_t{CONN_STOP_SCRIPT};
  return true;
}

static void run_lines(script_handle* script, cmd_context* context) {
  const bool encrypted = script->entry->flags & SCRIPT_ENCRYPTED;
  script_line rest;
  while (!global_state.script_break && !nobody_waits()) {
    auto* line = next_line(script, rest);
    if (!line) return;
    context->script = script;
    if (!context->reply || !(context->reply->flags.load(std::memory_order_relaxed) & CONN_KEEP))
      context->reply = script_output;
    {
      std::optional<hidden_line> hidden;
      if (encrypted) hidden.emplace();
      run_line(script, *line, context);
      check_escapes();
    }
    if (stop_requested(context->reply)) return;
  }
}

// Takes the handle over.
static int run_script(script_handle* script, const char* label, cmd_context* context) {
  const std::unique_ptr<script_handle, decltype(&script_close)> open(script, script_close);
  if (label && script_seek_label_str(script, "function", label, 1) != 0) return SCRIPT_NO_LABEL;
  {
    const active_run run(context);
    run_lines(script, context);
  }
  return global_state.script_break & SCRIPT_BREAK_OVERFLOW ? SCRIPT_TOO_DEEP : context->status;
}

[[gnu::constructor]] static void name_scripts_in_log() {
  log_script_name = [](const cmd_context* context) -> const char* {
    return context->script && context->script->entry ? context->script->entry->name : nullptr;
  };
}

void script_stop(cmd_context* context) {
  if (context->reply) context->reply->flags |= context->script ? CONN_STOP_SCRIPT : CONN_CLOSE;
}

void script_log(const cmd_context* context, int severity, std::string_view text) {
  if (!debug_wanted(LOG_SYS_MACROS, severity)) return;
  const char* const name = context->script ? context->script->entry->name : "";
  debug_printf(LOG_SYS_MACROS, severity, "%s%s%.*s", name, *name ? ":" : "", static_cast<int>(text.size()),
               text.data());
}

int load_batch(const char* path, const char* label, cmd_context* context) {
  if (!path) return SCRIPT_ABSENT;
  auto* script = script_open(path);
  if (!script) return SCRIPT_NOT_FOUND;
  debug_printf(LOG_SYS_MACROS, LOG_SEV_DEBUG, "Executing script %s.\n", path);
  return run_script(script, label, context);
}

int load_rc(const char* personality, const char* name, const char* label, cmd_context* context) {
  debug_printf(LOG_SYS_MACROS, LOG_SEV_DEBUG, "Trying to load %s/%s.\n", personality, name);
  return load_batch((std::string(personality) + "/" + name).c_str(), label, context);
}

int load_batch_sd(script_handle* script, const char* label, cmd_context* context) {
  if (!script) return SCRIPT_ABSENT;
  return run_script(script_dopen(script), label, context);
}

int rc_set_outconn(const char* path, int discard, int open_flags, int mode) {
  const int descriptor = path ? open_path(path, open_flags, mode) : fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0);
  if (descriptor < 0) return -1;
  close(std::exchange(script_output->socket, descriptor));
  if (discard)
    script_output->flags |= CONN_DISCARD;
  else
    script_output->flags &= ~CONN_DISCARD;
  return 0;
}

int rc_init() {
  const int descriptor = fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0);
  if (descriptor >= 0) {
    script_output = new tcp_connection;
    script_output->type = CONN_SINK;
    script_output->socket = descriptor;
  }
  constexpr int chatty = LOG_SEV_NOTICE | LOG_SEV_INFO | LOG_SEV_DEBUG | LOG_SEV_JUNK;
  const bool shown = MRDebugConfig.file_masks[LOG_SYS_MACROS] & chatty;
  if (script_output && !shown && rc_set_outconn("/dev/null", 1, O_WRONLY, 0) == 0) return 0;
  if (script_output && rc_set_outconn(nullptr, 0, 0, 0) == 0) return 0;
  debug_printf(LOG_SYS_MACROS, LOG_SEV_ERROR, "Can't rc_init() properly, rc_set_outconn failed.\n");
  return -1;
}

void rc_exit() {
  if (script_output) close(script_output->socket);
  delete std::exchange(script_output, nullptr);
  script_cache_flush();
}
