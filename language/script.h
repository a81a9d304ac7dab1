// Scripts: the cache of their texts, read positions in them, and the runner.
//
// A script is a list of command lines; control flow moves the read position. Each cached script also keeps
// its lines in prepared form and the places of its labels, so that loops and jumps cost no search.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>
#include <string_view>

#include "core/export.h"

struct cmd_context;
struct prepared_line;
struct script_text;  // prepared lines and marker index, owned by the cache entry

struct script_cache_entry {
  script_cache_entry* next;
  char name[1024];  // the key as the caller gave it
  int uses;
  time_t last_use;
  int size;
  char* text;  // NUL-terminated lines, one after the other
  uint32_t flags;
  script_text* prepared;
};
constexpr uint32_t SCRIPT_ENCRYPTED = 0x1;

// A read position: the next line run from it is the one that stands there.
struct script_handle {
  script_cache_entry* entry;
  int offset;
  size_t line_hint;  // number of the line that probably stands at the offset
};

ZT_API script_cache_entry* cacheroot;

ZT_API script_handle* script_open(const char* name);
ZT_API script_handle* script_dopen(script_handle* script);
ZT_API void script_close(script_handle* script);
ZT_API char* script_fgets(char* buffer, int length, script_handle* script);
ZT_API int script_ftell(const script_handle* script);
ZT_API int script_fseek(script_handle* script, int offset, int whence);
ZT_API int script_seek_label_str(script_handle* script, const char* keyword, const char* label, int rewind);
ZT_API int script_find_marker_line(script_handle* script, const char* marker, const char* word, int rewind);

ZT_API script_cache_entry* script_cache(const char* name);
ZT_API int script_cache_flush();
ZT_API void script_cache_clean();
ZT_API int script_cache_getsize();
ZT_API int script_cache_getnum();
ZT_API script_cache_entry* script_cache_search(const char* name);
ZT_API int script_cache_del(script_cache_entry* entry);
ZT_API script_cache_entry* script_cache_get_lru_unused();
ZT_API void script_cache_update_lru(script_cache_entry* entry);
ZT_API void script_cache_free(script_cache_entry* entry);

// Why global_state.script_break ends all runs that are nested in one another: the abort keys count up from 0,
// and this bit says that commands were nested too deeply.
constexpr int SCRIPT_BREAK_OVERFLOW = 0x10000;

// The run functions return the status of the last command, or one of these.
enum script_failure {
  SCRIPT_ABSENT = -1000,
  SCRIPT_NOT_FOUND = -1102,
  SCRIPT_NO_LABEL = -1502,
  SCRIPT_TOO_DEEP = -1504
};
ZT_API int load_batch(const char* path, const char* label, cmd_context* context);
ZT_API int load_rc(const char* personality, const char* name, const char* label, cmd_context* context);
ZT_API int load_batch_sd(script_handle* script, const char* label, cmd_context* context);

// Ends the script that runs in the context; outside any script it closes the context's connection.
void script_stop(cmd_context* context);
// A log line of a command that belongs to scripts, with the running script's name in front.
void script_log(const cmd_context* context, int severity, std::string_view text);

// The connection that takes the output of scripts without one of their own.
ZT_API int rc_init();
ZT_API int rc_set_outconn(const char* path, int discard, int open_flags, int mode);
ZT_API void rc_exit();
