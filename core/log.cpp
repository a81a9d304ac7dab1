#include "core/log.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>
#include <string>
#include <string_view>
#include <vector>

#include "core/character_sets.h"
#include "core/environment.h"

log_config MRDebugConfig;
const char* (*log_script_name)(const cmd_context*);

const bitname debug_subsys_bitnames[] = {
    {"Unknown", LOG_SYS_UNKNOWN},
    {"InitExit", LOG_SYS_INITEXIT},
    {"LoadSave", LOG_SYS_LOADSAVE},
    {"Network", LOG_SYS_NETWORK},
    {"DLL", LOG_SYS_DLL},
    {"Markers", LOG_SYS_MARKERS},
    {"Bus", LOG_SYS_BUS},
    {"Misc", LOG_SYS_MISC},
    {"ExtApp", LOG_SYS_EXTAPP},
    {"Marigold", LOG_SYS_MARIGOLD},
    {"DICOM", LOG_SYS_DICOM},
    {"Macros", LOG_SYS_MACROS},
    {"Vars", LOG_SYS_VARS},
    {"Function", LOG_SYS_FUNCTION},
    {"Expr.", LOG_SYS_EXPR},
    {"Volume", LOG_SYS_VOLUME},
    {"Window", LOG_SYS_WINDOW},
    {"View", LOG_SYS_VIEW},
    {"Renderer", LOG_SYS_RENDERER},
    {"Mouse", LOG_SYS_MOUSE},
    {"Key", LOG_SYS_KEY},
    {"Command", LOG_SYS_COMMAND},
    {"CoRout", LOG_SYS_COROUT},
    {"Sound", LOG_SYS_SOUND},
    {"GGI_In", LOG_SYS_GGI_IN},
    {"GGI_Out", LOG_SYS_GGI_OUT},
    {"GGI_WMH", LOG_SYS_GGI_WMH},
    {"Widget", LOG_SYS_WIDGET},
    {"All", -1},
    {nullptr, 0},
};

const bitname debug_severity_bitnames[] = {
    {"Panic", LOG_SEV_PANIC},
    {"Alert", LOG_SEV_ALERT},
    {"Critical", LOG_SEV_CRITICAL},
    {"Error", LOG_SEV_ERROR},
    {"Errors", 15},
    {"Warning", LOG_SEV_WARNING},
    {"Notice", LOG_SEV_NOTICE},
    {"User", 63},
    {"Info", LOG_SEV_INFO},
    {"Debug", LOG_SEV_DEBUG},
    {"Junk", LOG_SEV_JUNK},
    {"Trace", LOG_SEV_TRACE},
    {"All", 1023},
    {nullptr, 0},
};

namespace {

constexpr int default_file_mask = 0x1f;
constexpr int default_memory_mask = 0x7f;
constexpr uint64_t ring_size = 1024;

struct log_entry {
  timeval time;
  int subsystem;
  int severity;
  char text[512];
};

// Messages are numbered for the whole run; number n lies in slot n % ring_size.
std::mutex ring_mutex;  // a leaf: held while one message is copied
std::unique_ptr<log_entry[]> ring;
uint64_t ring_first = 0;  // the first message since the ring was made
uint64_t ring_next = 0;

std::mutex file_mutex;  // a leaf: guards MRDebugConfig.file

thread_local uint64_t last_of_thread = 0;
thread_local int silence_levels = 0;

uint64_t oldest_in_ring() { return ring_next - ring_first > ring_size ? ring_next - ring_size : ring_first; }

void write_to_ring(bool continuation, const timeval& now, int subsystem, int severity,
                   std::string_view text) {
  const std::lock_guard guard(ring_mutex);
  if (!ring) return;
  size_t used = 0;
  uint64_t number = ring_next;
  if (continuation) {
    if (ring_next == ring_first) return;
    // Another thread may have logged in between.
    number =
        last_of_thread >= oldest_in_ring() && last_of_thread < ring_next ? last_of_thread : ring_next - 1;
  }
  log_entry& entry = ring[number % ring_size];
  if (continuation) {
    used = strlen(entry.text);
  } else {
    entry.time = now;
    entry.subsystem = subsystem;
    entry.severity = severity;
    ++ring_next;
    last_of_thread = number;
  }
  const size_t length = std::min(text.size(), sizeof entry.text - 1 - used);
  memcpy(entry.text + used, text.data(), length);
  entry.text[used + length] = 0;
  __atomic_fetch_add(&MRDebugConfig.memory_lines, 1, __ATOMIC_RELAXED);
}

// One write for prefix and message, so that lines of different threads do not mix.
void write_to_file(const cmd_context* context, bool continuation, const timeval& now, int subsystem,
                   int severity, std::string_view text) {
  std::string line;
  if (!continuation) {
    char prefix[64];
    snprintf(prefix, sizeof prefix, "%lld.%06d:% 2d %08x:", static_cast<long long>(now.tv_sec),
             static_cast<int>(now.tv_usec), subsystem, severity);
    line = prefix;
    const char* const script = context && log_script_name ? log_script_name(context) : nullptr;
    if (script && *script) line += std::string(script) + ':';
  }
  line += text_as_utf8(text);
  const std::lock_guard guard(file_mutex);
  if (!MRDebugConfig.file) return;
  fwrite(line.data(), 1, line.size(), MRDebugConfig.file);
  __atomic_fetch_add(&MRDebugConfig.file_lines, 1, __ATOMIC_RELAXED);
}

void use_file(FILE* file) {
  const std::lock_guard guard(file_mutex);
  if (MRDebugConfig.file && MRDebugConfig.file != stderr) fclose(MRDebugConfig.file);
  MRDebugConfig.file = file;
}

void set_masks(int* masks, int subsystem, int mask) {
  const bool one = subsystem >= 0 && subsystem < log_subsystem_count;
  const int first = one ? subsystem : 0;
  const int end = one ? subsystem + 1 : log_subsystem_count;
  for (int i = first; i < end; ++i) __atomic_store_n(&masks[i], mask, __ATOMIC_RELAXED);
}

const char* subsystem_name(int subsystem) {
  for (const bitname* row = debug_subsys_bitnames; row->name; ++row)
    if (row->value == subsystem) return row->name;
  return "???";
}

const char* severity_name(int severity) {
  for (const bitname* row = debug_severity_bitnames; row->name; ++row)
    if (row->value & severity) return row->name;
  return "???";
}

std::string raw_text(const log_entry& entry) {
  char prefix[64];
  snprintf(prefix, sizeof prefix, "%lld.%06d:% 2d %08x: ", static_cast<long long>(entry.time.tv_sec),
           static_cast<int>(entry.time.tv_usec), entry.subsystem, entry.severity);
  return prefix + utf8_as_text(entry.text);
}

std::string dated_text(const log_entry& entry) {
  tm local = {};
  localtime_r(&entry.time.tv_sec, &local);
  char date[32];
  strftime(date, sizeof date, "%Y-%m-%d %H:%M:%S", &local);
  char prefix[96];
  snprintf(prefix, sizeof prefix, "%s.%06d:%-8s %-8s: ", date, static_cast<int>(entry.time.tv_usec),
           subsystem_name(entry.subsystem), severity_name(entry.severity));
  return prefix + utf8_as_text(entry.text);
}

// Text widgets read 0x03 and three bytes as a colour, 0x10 0x26 as its end.
std::string decorated_text(const log_entry& entry) {
  const char* color = "\x03\x33\x33\x7f";
  if (entry.severity & 15) {
    color = "\x03\xff\x30\x30";
  } else if (entry.severity & LOG_SEV_WARNING) {
    color = "\x03\xff\xff\x01";
  } else if (entry.severity & LOG_SEV_NOTICE) {
    color = "\x03\xaf\xff\xaf";
  } else if (entry.severity & LOG_SEV_INFO) {
    color = "\x03\x3f\x3f\xaf";
  }
  return color + dated_text(entry) + "\x10\x26";
}

bool later(const timeval& a, const timeval& b) {
  return a.tv_sec != b.tv_sec ? a.tv_sec > b.tv_sec : a.tv_usec > b.tv_usec;
}

// Copies the newest `count` entries that `wanted` accepts, oldest first.
template <typename Wanted>
std::vector<log_entry> newest_entries(uint64_t count, Wanted wanted) {
  std::vector<log_entry> found;
  const std::lock_guard guard(ring_mutex);
  if (!ring) return found;
  for (uint64_t n = ring_next; n > oldest_in_ring() && found.size() < count;) {
    const log_entry& entry = ring[--n % ring_size];
    if (wanted(entry)) found.push_back(entry);
  }
  std::reverse(found.begin(), found.end());
  return found;
}

}  // namespace

void debug_vprintf(const cmd_context* context, int continuation, int subsystem, int severity,
                   const char* format, va_list arguments) {
  if (subsystem < 0 || subsystem >= log_subsystem_count) return;
  if (silence_levels > 0) return;
  const bool to_file = __atomic_load_n(&MRDebugConfig.file_masks[subsystem], __ATOMIC_RELAXED) & severity;
  const bool to_ring = __atomic_load_n(&MRDebugConfig.memory_masks[subsystem], __ATOMIC_RELAXED) & severity;
  if (!to_file && !to_ring) return;

  char buffer[1024];
  std::string long_text;
  va_list again;
  va_copy(again, arguments);
  const int length = vsnprintf(buffer, sizeof buffer, format, arguments);
  std::string_view text(buffer, std::clamp<int>(length, 0, sizeof buffer - 1));
  if (length >= static_cast<int>(sizeof buffer) && to_file) try {
      long_text.resize(length);
      vsnprintf(long_text.data(), long_text.size() + 1, format, again);
      text = long_text;
    } catch (const std::bad_alloc&) {  // its beginning will do
    }
  va_end(again);

  timeval now;
  gettimeofday(&now, nullptr);
  if (to_ring) write_to_ring(continuation != 0, now, subsystem, severity, text);
  if (to_file) try {
      write_to_file(context, continuation != 0, now, subsystem, severity, text);
    } catch (const std::bad_alloc&) {  // whoever reports a lack of memory must get through
    }
}

void debug_printf(int subsystem, int severity, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  debug_vprintf(nullptr, 0, subsystem, severity, format, arguments);
  va_end(arguments);
}

void debug_printf_cont(int subsystem, int severity, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  debug_vprintf(nullptr, 1, subsystem, severity, format, arguments);
  va_end(arguments);
}

int debug_init() {
  {
    const std::lock_guard guard(ring_mutex);
    ring.reset(new (std::nothrow) log_entry[ring_size]);
    ring_first = ring_next;
  }
  debug_enable(-1, default_file_mask);
  debug_enable_inmem(-1, default_memory_mask);
  __atomic_store_n(&MRDebugConfig.file_lines, 0, __ATOMIC_RELAXED);
  __atomic_store_n(&MRDebugConfig.memory_lines, 0, __ATOMIC_RELAXED);
  return 0;
}

int debug_exit() {
  {
    const std::lock_guard guard(ring_mutex);
    ring.reset();
  }
  use_file(nullptr);
  return 0;
}

void debug_set_file(const char* path) {
  FILE* file = nullptr;
  if (path && !*path) {
    file = stderr;
  } else if (path) {
    file = fopen(path, "ae");
    if (file) {
      setvbuf(file, nullptr, _IONBF, 0);  // what led to a crash must be in the file
    } else {
      fprintf(stderr, "No log is written: %s: %s.\n", path, strerror(errno));
    }
  }
  use_file(file);
}

void debug_enable(int subsystem, int mask) { set_masks(MRDebugConfig.file_masks, subsystem, mask); }

void debug_enable_inmem(int subsystem, int mask) { set_masks(MRDebugConfig.memory_masks, subsystem, mask); }

void MRDebugReadEnvironment() {
  if (const char* path = environment("MIREL_DEBUG_FILE")) debug_set_file(path);
  const char* flags = environment("MIREL_DEBUG_FLAGS");
  while (flags) {
    int subsystem = 0;
    int mask = 0;
    if (sscanf(flags, "%i,%i", &subsystem, &mask) != 2) return;
    debug_enable(subsystem, mask);
    flags = strchr(flags, ';');
    if (flags) ++flags;
  }
}

int debug_dump_inmem(int descriptor, int count) {
  const uint64_t wanted = count < 0 ? ring_size : count;
  for (const log_entry& entry : newest_entries(wanted, [](const log_entry&) { return true; })) {
    const std::string line = raw_text(entry);
    for (size_t done = 0; done < line.size();) {
      const ssize_t written = write(descriptor, line.data() + done, line.size() - done);
      if (written < 0 && errno == EINTR) continue;
      if (written <= 0) return 0;
      done += written;
    }
  }
  return 0;
}

char* MRDebugGetstrInmem(int form, int count, int subsystem, int severity_mask, const timeval* from,
                         const timeval* to) {
  if (form < 0 || form > 2) return nullptr;
  const auto matches = [&](const log_entry& entry) {
    return (entry.severity & severity_mask) && (subsystem == -1 || subsystem == entry.subsystem) &&
           (!from || later(entry.time, *from)) && (!to || later(*to, entry.time));
  };
  std::string (*const forms[])(const log_entry&) = {raw_text, dated_text, decorated_text};
  std::string text;
  for (const log_entry& entry : newest_entries(count < 0 ? ring_size : count, matches))
    text += forms[form](entry);
  return text.empty() ? nullptr : strdup(text.c_str());
}

void log_silence::add(int levels) { silence_levels += levels; }
