// One printer for all diagnostics of the program and its modules.
//
// A message belongs to a subsystem and has one severity bit. Two masks per subsystem decide whether it goes
// to the log file (standard error by default) and into a ring of the last 1024 messages that scripts can read
// back.
#pragma once

#include <sys/time.h>

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <ctime>

#include "core/export.h"

struct cmd_context;

enum log_subsystem {
  LOG_SYS_UNKNOWN = 0,
  LOG_SYS_INITEXIT = 2,
  LOG_SYS_LOADSAVE = 3,
  LOG_SYS_NETWORK = 4,
  LOG_SYS_DLL = 5,
  LOG_SYS_MARKERS = 6,
  LOG_SYS_BUS = 7,
  LOG_SYS_MISC = 8,
  LOG_SYS_EXTAPP = 9,
  LOG_SYS_MARIGOLD = 10,
  LOG_SYS_DICOM = 11,
  LOG_SYS_MACROS = 20,
  LOG_SYS_VARS = 21,
  LOG_SYS_FUNCTION = 22,
  LOG_SYS_EXPR = 23,
  LOG_SYS_VOLUME = 30,
  LOG_SYS_WINDOW = 31,
  LOG_SYS_VIEW = 32,
  LOG_SYS_RENDERER = 33,
  LOG_SYS_MOUSE = 40,
  LOG_SYS_KEY = 41,
  LOG_SYS_COMMAND = 42,
  LOG_SYS_COROUT = 43,
  LOG_SYS_SOUND = 44,
  LOG_SYS_GGI_IN = 50,
  LOG_SYS_GGI_OUT = 51,
  LOG_SYS_GGI_WMH = 52,
  LOG_SYS_WIDGET = 53,
};

enum log_severity {
  LOG_SEV_PANIC = 1,
  LOG_SEV_ALERT = 2,
  LOG_SEV_CRITICAL = 4,
  LOG_SEV_ERROR = 8,
  LOG_SEV_WARNING = 16,
  LOG_SEV_NOTICE = 32,
  LOG_SEV_INFO = 64,
  LOG_SEV_DEBUG = 128,
  LOG_SEV_JUNK = 256,
  LOG_SEV_TRACE = 512,
};

// A name and its value: log subsystems and severities, event masks, registry flags. A null name ends a table.
struct bitname {
  const char* name;
  int32_t value;
};
ZT_API const bitname debug_subsys_bitnames[];
ZT_API const bitname debug_severity_bitnames[];

constexpr int log_subsystem_count = 64;

struct log_config {
  FILE* file = nullptr;
  int file_masks[log_subsystem_count] = {};
  int memory_masks[log_subsystem_count] = {};
  uint32_t file_lines = 0;    // the change channel "CH_DEBUG"
  uint32_t memory_lines = 0;  // the change channel "CH_DEBUGINT"
};
ZT_API log_config MRDebugConfig;

// The name of the script that runs in a context, or null; set by the script runner.
extern const char* (*log_script_name)(const cmd_context* context);
// The printer behind the two others. With a context, the log file names the running script; a continuation
// goes on with the message that this thread logged last. Messages carry their own line ends.
ZT_API void debug_vprintf(const cmd_context* context, int continuation, int subsystem, int severity,
                          const char* format, va_list arguments);
ZT_API void debug_printf(int subsystem, int severity, const char* format, ...) ZT_PRINTF(3, 4);
ZT_API void debug_printf_cont(int subsystem, int severity, const char* format, ...) ZT_PRINTF(3, 4);

// Would a message of this kind reach anything? For callers whose arguments are costly to make.
inline bool debug_wanted(int subsystem, int severity) {
  return ((__atomic_load_n(&MRDebugConfig.file_masks[subsystem], __ATOMIC_RELAXED) |
           __atomic_load_n(&MRDebugConfig.memory_masks[subsystem], __ATOMIC_RELAXED)) &
          severity) != 0;
}

ZT_API int debug_init();  // default masks and an empty ring; the file stays as it is
ZT_API int debug_exit();
ZT_API void debug_set_file(const char* path);  // null: none, "": standard error
// A number that is no subsystem sets the mask of all.
ZT_API void debug_enable(int subsystem, int mask);
ZT_API void debug_enable_inmem(int subsystem, int mask);
ZT_API void MRDebugReadEnvironment();  // MIREL_DEBUG_FILE and MIREL_DEBUG_FLAGS
// Writes the newest `count` ring entries (negative: all) to a descriptor, oldest first.
ZT_API int debug_dump_inmem(int descriptor, int count);
// The newest `count` matching ring entries, oldest first, as a text to free(), or null. Form 0 raw, 1 dated,
// 2 decorated.
ZT_API char* MRDebugGetstrInmem(int form, int count, int subsystem, int severity_mask, const timeval* from,
                                const timeval* to);

// For messages that strangers cause as often as they like, which would fill the disk. In a function:
//
//   static once_a_second due;
//   if (due()) debug_printf(...);
class once_a_second {
 public:
  bool operator()() {
    const time_t now = time(nullptr);
    return last_.exchange(now) != now;
  }

 private:
  std::atomic<time_t> last_ = 0;
};

// While it lives, this thread logs nothing: the leading "-" of a command line.
class log_silence {
 public:
  explicit log_silence(bool active) : active_(active) {
    if (active_) add(1);
  }
  ~log_silence() {
    if (active_) add(-1);
  }
  log_silence(const log_silence&) = delete;
  log_silence& operator=(const log_silence&) = delete;

 private:
  static void add(int levels);
  bool active_;
};
