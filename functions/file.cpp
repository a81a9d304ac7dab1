// $root.func.file: paths and directories; files, commands and connections, and what can be read from them and
// written to them.
//
// Opening gives a struct with the descriptor in `fd` and this family as its methods. The same functions take
// a descriptor as their first argument.

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "core/character_sets.h"
#include "core/descriptor.h"
#include "core/log.h"
#include "core/paths.h"
#include "core/process.h"
#include "functions/adapter.h"
#include "net/form_post.h"
#include "net/server.h"

static int32_t change_directory(const char* path) { return chdir(name_on_disk(path).c_str()); }
static int32_t remove_directory(const char* path) { return rmdir(name_on_disk(path).c_str()); }

static int32_t make_directory(const char* path, std::optional<int32_t> mode) {
  return mkdir(name_on_disk(path).c_str(), static_cast<mode_t>(mode.value_or(0777)));
}

static std::optional<std::string> working_directory() {
  char path[4096];
  if (!getcwd(path, sizeof path)) return {};
  return path;
}

static std::string_view directory_of(std::string_view path) { return path.substr(0, path.rfind('/')); }

static int32_t exists(const char* path) { return access(name_on_disk(path).c_str(), F_OK) == 0; }

// A question to the file's status; -1 when it cannot be examined.
template <auto Question>
static int64_t examine(const char* path) {
  struct stat status;
  return stat(name_on_disk(path).c_str(), &status) == 0 ? Question(status) : -1;
}

static int64_t is_directory(const struct stat& status) { return S_ISDIR(status.st_mode); }
static int64_t size_in_bytes(const struct stat& status) { return status.st_size; }
static int64_t modification_time(const struct stat& status) { return status.st_mtime; }
static int64_t age(const struct stat& status) { return time(nullptr) - status.st_mtime; }

static int32_t remove_file(const char* path) { return unlink(name_on_disk(path).c_str()); }

template <int (*Function)(const char*, const char*)>
static int32_t on_two_paths(const char* from, const char* to) {
  return Function(name_on_disk(from).c_str(), name_on_disk(to).c_str());
}

static int is_listed(const dirent* entry) { return entry->d_name[0] != '.'; }

static varentry* list_directory(func_call& call, const char* path) {
  dirent** found = nullptr;
  const int count = scandir(name_on_disk(path).c_str(), &found, is_listed, alphasort);
  if (count < 0) return nullptr;
  std::vector<std::string> names;
  for (int i = 0; i < count; ++i) {
    names.emplace_back(found[i]->d_name);
    free(found[i]);
  }
  free(found);
  varentry* array = add_result(call, names);
  if (array) var_add_int(array->as_scope(), "size", count);
  return array;
}

static const char* search_list(char selector) {
  switch (tolower(selector)) {
    case 'c':
      return system_config_path;
    case 'l':
      return module_path;
    case 'p':
      return ENV_PATH_PATH;
    default:
      return shared_data_path;
  }
}

static std::optional<std::string> find_file(std::optional<std::string_view> selector, const char* name,
                                            std::optional<std::string_view> access_wanted) {
  int mode = F_OK;
  for (const char letter : access_wanted.value_or("")) {
    if (letter == 'r' || letter == 'R') mode |= R_OK;
    if (letter == 'w' || letter == 'W') mode |= W_OK;
    if (letter == 'x' || letter == 'X') mode |= X_OK;
  }
  char path[4096];
  const char list = selector && !selector->empty() ? selector->front() : 's';
  if (!getfilepath(search_list(list), name, mode, path, sizeof path)) return {};
  return path;
}

static var_scope* file_methods = nullptr;

static varentry* file_object(func_call& call,
                             std::initializer_list<std::pair<const char*, int>> descriptors) {
  varentry* object = var_add_struct(call.scope, call.name);
  if (!object) return nullptr;
  var_set_methods(object, file_methods);
  for (const auto& [name, descriptor] : descriptors) var_add_int(object->as_scope(), name, descriptor);
  return object;
}

// Letters in any order and case. False with the error set when one is unknown or none says read or write.
static bool read_flags(func_call& call, std::string_view flags, std::string_view known) {
  for (const char letter : flags) {
    if (known.find(static_cast<char>(tolower(letter))) == known.npos) return call.fail("Unknown file flag.");
  }
  return flags.find_first_of("rRwW") != flags.npos || call.fail("Opening neither read nor write?");
}

static bool has(std::string_view flags, char letter) {
  return flags.find(letter) != flags.npos || flags.find(static_cast<char>(toupper(letter))) != flags.npos;
}

static varentry* open_file(func_call& call, const char* path, std::string_view flags,
                           std::optional<int32_t> mode) {
  if (!read_flags(call, flags, "rwceta")) return nullptr;
  int how = has(flags, 'r') ? has(flags, 'w') ? O_RDWR : O_RDONLY : O_WRONLY;
  if (has(flags, 'c')) how |= O_CREAT;
  if (has(flags, 'e')) how |= O_EXCL;
  if (has(flags, 't')) how |= O_TRUNC;
  if (has(flags, 'a')) how |= O_APPEND;
  const int descriptor = open_path(name_on_disk(path).c_str(), how, static_cast<mode_t>(mode.value_or(0666)));
  return descriptor < 0 ? nullptr : file_object(call, {{"fd", descriptor}});
}

static varentry* start_command(func_call& call, const char* command_line, std::string_view flags) {
  if (!read_flags(call, flags, "rw")) return nullptr;
  spawn_options options;
  options.pipe_in = options.pipe_out = true;
  child_process child;
  if (!spawn_process({"/bin/bash", "-c", command_line}, options, &child)) {
    return func_fail(call.error, "Can't run pipethrough()?");
  }
  forget_process(child);
  if (!has(flags, 'r')) {
    close(child.out);
    return file_object(call, {{"fd", child.in}});
  }
  if (!has(flags, 'w')) {
    close(child.in);
    return file_object(call, {{"fd", child.out}});
  }
  return file_object(call, {{"r", child.out}, {"w", child.in}});
}

static varentry* connect_to(func_call& call, const char* host, int32_t port, std::string_view flags) {
  if (flags.find_first_not_of("tTuU") != flags.npos) {
    return func_fail(call.error, "Unknown connection flag.");
  }
  const int descriptor = tcp_make_connection(host, port);
  return descriptor < 0 ? nullptr : file_object(call, {{"fd", descriptor}});
}

namespace {

// The object's own, or the first argument.
struct descriptor {
  int number = -1;
};

varentry* descriptor_member(const varentry* object) {
  return object && object->has_scope() ? var_var_find_inscope(object->as_scope(), "fd") : nullptr;
}

bool read_member(const varentry* object, descriptor& value) {
  const varentry* const member = descriptor_member(object);
  return member && var_toint(member, &value.number) == 0;
}

// Elsewhere a text that is no number counts as 0: a path would stand for the standard input.
bool read_number(const varentry* entry, descriptor& value) {
  if (entry->type == VAR_STRING &&
      (!entry->value || !isdigit(static_cast<unsigned char>(*entry->as_string())))) {
    return false;
  }
  return var_toint(entry, &value.number) == 0;
}

bool read_argument(func_call& call, const char* label, descriptor& value) {
  if (read_member(call.self, value)) return true;
  const varentry* const entry = call.next();
  return (entry && read_number(entry, value)) || call.fail(label);
}

}  // namespace

static void close_descriptor(func_call& call, descriptor which) {
  descriptor_input::forget(which.number);
  close(which.number);
  // The next file gets the number. What a script still writes to this one must not end up there.
  varentry* const member = descriptor_member(call.self);
  if (member && member->type == VAR_INT) var_set_int(member, -1);
}

// Texts go out whole; what has no text ends the list.
static int64_t write_values(func_call& call, descriptor to) {
  int64_t total = 0;
  while (const varentry* value = call.next()) {
    char number[512];
    std::string_view text;
    if (value->type == VAR_STRING) {
      text = value->as_string();
    } else if (var_tostring(value, number, sizeof number) == 0) {
      text = number;
    } else {
      break;
    }
    if (write_descriptor(to.number, text) < text.size()) return -1;
    total += static_cast<int64_t>(text.size());
  }
  return total;
}

constexpr size_t longest_line = 10239;  // as long as saved variables get
constexpr size_t longest_block = 8191;

// Scripts get an empty text at the end of the input. The program itself, which reads saved variables this way
// and has no function variable at hand, gets nothing.
static std::optional<std::string> read_line(func_call& call, descriptor from) {
  descriptor_input input(from.number);
  std::string line;
  for (bool complete = false; !complete && line.size() < longest_line;) {
    const std::string_view bytes = input.peek(1024);
    if (bytes.empty()) {
      if (line.empty() && !call.function) return {};
      break;
    }
    size_t used = 0;
    while (used < bytes.size() && !complete && line.size() < longest_line) {
      const char c = bytes[used++];
      complete = c == '\n';
      if (c != '\n' && c != '\r') line += c;
    }
    input.take(used);
  }
  return line;
}

static std::string read_block(descriptor from, int32_t length) {
  descriptor_input input(from.number);
  const size_t wanted = std::min(static_cast<size_t>(std::max(length, 0)), longest_block);
  std::string block;
  while (block.size() < wanted) {
    const std::string_view bytes = input.peek(wanted - block.size());
    if (bytes.empty()) break;
    block += bytes;
    input.take(bytes.size());
  }
  return block;
}

static int64_t seek(descriptor in, int64_t offset, std::optional<std::string_view> from) {
  const char start = from && !from->empty() ? from->front() : 's';
  const int whence = tolower(start) == 'c' ? SEEK_CUR : tolower(start) == 'e' ? SEEK_END : SEEK_SET;
  return lseek(in.number, offset, whence);
}

static int64_t copy_to(func_call& call, descriptor from, varentry* target) {
  descriptor to;
  if (!read_member(target, to) && !read_number(target, to)) {
    call.fail("targetfd argument must be a valid fd or integer.");
    return -1;
  }
  descriptor_input input(from.number);
  int64_t total = 0;
  for (;;) {
    const std::string_view bytes = input.peek(8192);
    if (bytes.empty()) return input.failed() ? -1 : total;
    const size_t written = write_descriptor(to.number, bytes);
    if (written < bytes.size()) {
      debug_printf(LOG_SYS_FUNCTION, LOG_SEV_ERROR, "file.copyto write size %d != read size %d.\n",
                   static_cast<int>(written), static_cast<int>(bytes.size()));
      return -1;
    }
    input.take(bytes.size());
    total += static_cast<int64_t>(written);
  }
}

// Letters, the later ones win: "r" and "w" lock, "u" unlocks, "n" does not wait, "g" only asks.
static std::optional<int32_t> lock(descriptor file, varentry* mode) {
  char letters[32];
  if (!mode || var_tostring(mode, letters, sizeof letters) != 0) return {};
  int command = F_SETLKW;
  struct flock whole = {};
  whole.l_type = F_UNLCK;
  whole.l_whence = SEEK_SET;
  for (const char* letter = letters; *letter; ++letter) {
    switch (tolower(*letter)) {
      case 'n':
        command = F_SETLK;
        break;
      case 'g':
        command = F_GETLK;
        break;
      case 'r':
        whole.l_type = F_RDLCK;
        break;
      case 'w':
        whole.l_type = F_WRLCK;
        break;
      case 'u':
        whole.l_type = F_UNLCK;
        break;
    }
  }
  return fcntl(file.number, command, &whole) == -1 ? -1 : 0;
}

static int32_t dump_log(descriptor to, std::optional<int32_t> count) {
  return debug_dump_inmem(to.number, count.value_or(0));
}

// Pairs of name and content; a "|" before the name makes the content a file's path.
static int32_t post_form(func_call& call, descriptor to) {
  constexpr size_t most_fields = 100;
  if (!call.rest || (!call.rest->next && !call.rest->entry))
    return call.fail("Must send at least one field.");
  std::vector<http_form_part> parts;
  while (call.rest && parts.size() < most_fields) {
    std::string_view name, content;
    if (!read_argument(call, "name argument must be given and a string.", name)) return 1;
    if (!read_argument(call, "content argument must be given and a string.", content)) return 1;
    const bool is_file = name.starts_with('|');
    parts.push_back({is_file, std::string(name.substr(is_file)), std::string(content)});
  }
  return MirelHttpSendPostBody(to.number, static_cast<int>(parts.size()), parts.data());
}

template <literal Name, auto Function, literal... More>
constexpr function_row path_row = {Name.text,
                                   script_function<Function, "ERROR: $func.file." + Name + ": ", More...>};
template <int (*Function)(const char*, const char*)>
constexpr func_callback two_paths = script_function<on_two_paths<Function>, "First ", "Second ">;
template <auto Function, literal... More>
constexpr func_callback on_descriptor =
    script_function<Function, "Filedescriptor argument must be an integer.", More...>;
constexpr literal mode_label = "Optional mode Argument must be an integer.";

static const function_row rows[] = {
    path_row<"chdir", change_directory>,
    path_row<"rmdir", remove_directory>,
    path_row<"mkdir", make_directory, mode_label>,
    {"getwd", script_function<working_directory>},
    path_row<"getdir", directory_of>,
    path_row<"exists", exists>,
    path_row<"isdir", examine<is_directory>>,
    path_row<"size", examine<size_in_bytes>>,
    path_row<"mtime", examine<modification_time>>,
    path_row<"mage", examine<age>>,
    {"open", script_function<open_file, "ERROR: $func.file.open: Filename ", "Flags ", mode_label>},
    {"popen", script_function<start_command, "commandline ", "Flags ">},
    {"connect", script_function<connect_to, "host", "port", "Flags ">},
    {"close", on_descriptor<close_descriptor>},
    {"unlink", script_function<remove_file, "Argument must be a string.">},
    {"rename", two_paths<rename>},
    {"link", two_paths<link>},
    {"symlink", two_paths<symlink>},
    {"puts", on_descriptor<write_values>},
    {"debugdump", on_descriptor<dump_log, "howmuch">},
    {"gets", on_descriptor<read_line>},
    {"copyto", on_descriptor<copy_to, "targetfd argument must be given.">},
    {"read", on_descriptor<read_block, "Length argument must be an integer.">},
    {"seek", on_descriptor<seek, "Length argument must be an integer.", "from">},
    {"lock", on_descriptor<lock, "">},
    {"getfilepath", script_function<find_file, "First argument must be a string, if given.", "Second ",
                                    "Optional mode Argument must be a string.">},
    {"scandir", script_function<list_directory, "Argument must be a string.">},
    {"http_post", on_descriptor<post_form>},
};

varentry* functions_file_init(var_scope* func) {
  file_methods = var_add_struct(func, "file")->as_scope();
  return add_functions(file_methods, rows);
}
