#include "program/startup.h"

#include <fcntl.h>
#include <getopt.h>
#include <libintl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <chrono>
#include <clocale>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <exception>
#include <thread>

#include "commands/deformation.h"
#include "commands/table.h"
#include "core/asker.h"
#include "core/daemon.h"
#include "core/dicom_uid.h"
#include "core/environment.h"
#include "core/global_state.h"
#include "core/identifiers.h"
#include "core/parallel.h"
#include "core/paths.h"
#include "core/taskpool.h"
#include "core/timer.h"
#include "gui/event_loop.h"
#include "gui/font.h"
#include "gui/start_picture.h"
#include "gui/window.h"
#include "language/bindings.h"
#include "language/command.h"
#include "language/command_line.h"
#include "language/module.h"
#include "language/script.h"
#include "language/session.h"
#include "language/vars.h"
#include "net/position_bus.h"
#include "net/remote_view.h"
#include "net/server.h"
#include "objects/mesh.h"
#include "program/root_vars.h"
#include "view/clut.h"
#include "view/turns.h"
#include "view/view.h"
#include "volume/object.h"
#include "volume/placement.h"
#include "volume/sets.h"
#include "volume/voxelfield.h"

namespace {

constexpr int log_system = LOG_SYS_INITEXIT;
constexpr const char* placeholder = "Main";  // the volume that the first view shows until files are loaded
std::atomic<bool> batch_is_due = true;       // false when there is no batch command, or it is done

bool read_number(const char* text, int* value) {
  const char* const end = text + strlen(text);
  const auto [rest, error] = std::from_chars(text, end, *value);
  return error == std::errc() && rest == end;
}

bool set_threads(const char* text, const char* source) {
  int count;
  if (!read_number(text, &count)) return false;
  global_config.threads = std::clamp(count, 0, max_workers);
  debug_printf(log_system, LOG_SEV_DEBUG, "zemtal: INFO: Running with %d threads (%s).\n",
               global_config.threads, source);
  return true;
}

void set_threads_for_machine() {
  const int processors = system_get_num_processors();
  global_config.threads = processors == 1 ? 0 : std::clamp(processors, 0, max_workers);
  if (const char* wanted = environment("MIREL_NUMTHREADS")) set_threads(wanted, "$MIREL_NUMTHREADS");
}

bool set_log_mask(const char* text) {
  int subsystem, mask;
  if (sscanf(text, "%i,%i", &subsystem, &mask) != 2) return false;
  debug_enable(subsystem, mask);
  fprintf(stderr, "debug enabling: %d %x\n", subsystem, mask);
  return true;
}

void set_personality(const char* name) {
  global_state.personality = name;
  debug_printf(log_system, LOG_SEV_DEBUG, "zemtal: INFO: Assuming %s personality.\n", name);
  textdomain(name);
  bindtextdomain(name, find_installed_file("locale").c_str());
  bind_textdomain_codeset(name, "ISO8859-1");
}

const option long_options[] = {
    {"help", no_argument, nullptr, 'h'},          {"batch", required_argument, nullptr, 'b'},
    {"debug", required_argument, nullptr, 'd'},   {"personality", required_argument, nullptr, 'p'},
    {"port", required_argument, nullptr, 'P'},    {"bind", required_argument, nullptr, 'H'},
    {"threads", required_argument, nullptr, 't'}, {"version", no_argument, nullptr, 'v'},
    {"quiet", no_argument, nullptr, 'q'},         {},
};

// False for "-h", "-v" and what cannot be understood.
bool apply(int letter, const char* argument, start_options* options) {
  switch (letter) {
    case 'q':
      set_environment("GGI_DISPLAY", "memory");
      return true;
    case 'b':
      options->batch = argument;
      return true;
    case 'd':
      return set_log_mask(argument);
    case 'p':
      set_personality(argument);
      return true;
    case 'P':
      options->port_count = 1;
      debug_printf(log_system, LOG_SEV_DEBUG, "zemtal: Trying to bind to port %s.\n", argument);
      return read_number(argument, &options->first_port) && options->first_port >= 0 &&
             options->first_port <= 65535;
    case 'H':
      options->bind_host = argument;
      debug_printf(log_system, LOG_SEV_DEBUG, "zemtal: Trying to bind to address %s.\n", argument);
      return true;
    case 't':
      return set_threads(argument, "-t");
    case 'l':
      debug_set_file(argument);
      debug_printf(log_system, LOG_SEV_DEBUG, "zemtal: Logging switched to file from commandline.\n");
      return true;
    default:
      return false;
  }
}

// Else a volume's file or a client could get the number to which messages are written.
void keep_standard_descriptors() {
  int descriptor;
  do descriptor = open("/dev/null", O_RDWR);
  while (descriptor >= 0 && descriptor <= STDERR_FILENO);
  if (descriptor >= 0) close(descriptor);
}

// Pictures are saved there, whoever starts the program.
void make_picture_directory() {
  const int result = try_mkdir("pictures");
  if (result == 0) return;
  debug_printf(log_system, LOG_SEV_ERROR,
               result == -2
                   ? "zemtal: ERROR: \"pictures\" is not a directory.Saving pictures will not work.\n"
                   : "zemtal: ERROR: Could not create picture directory. Saving pictures will not work.\n");
}

void seed_random_numbers() {
  const auto now = static_cast<unsigned>(time(nullptr));
  srandom(now);
  srand(now);
}

// Personalities may leave out scripts; for most of them there is one for everybody.
void run_script(const char* name, const char* fallback, cmd_context* context) {
  if (load_rc(global_state.personality, name, nullptr, context) == SCRIPT_NOT_FOUND && fallback) {
    load_rc(fallback, name, nullptr, context);
  }
}

void publish_files(const std::vector<std::string>& files, var_scope* scope) {
  var_scope* const argv = var_add_array(scope, "argv")->as_scope();
  for (size_t i = 0; i < files.size(); ++i) {
    var_add_string(argv, std::to_string(i + 1).c_str(), files[i].c_str());
  }
}

void run_batch(const std::string& command, cmd_context* outer) {
  if (command.empty()) return;
  std::string line = command;
  line.resize(std::max(line.size() + 1, longest_command_line));  // values make it longer
  scoped_context context(outer);
  parse_and_run_command_in_curview(&context, line.data(), static_cast<int>(line.size()));
  batch_is_due = false;
  if (nobody_waits()) {
    debug_printf(log_system, LOG_SEV_ERROR, "zemtal: ERROR: A signal has ended the batch command.\n");
  }
}

}  // namespace

void quit_on_signals() {
  sigset_t signals;
  sigemptyset(&signals);
  for (const int number : {SIGTERM, SIGINT, SIGHUP}) {
    struct sigaction action = {};
    sigaction(number, nullptr, &action);
    if (action.sa_handler != SIG_IGN) sigaddset(&signals, number);  // as nohup wants it
  }
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  std::thread([signals] {
    int number;
    if (sigwait(&signals, &number) != 0) return;
    const int code = batch_is_due ? 128 + number : 0;  // as shells name it
    accept_input_schedule_command("QUITPROGRAM", std::to_string(code).c_str(), 0, 0, nullptr, nullptr,
                                  nullptr, nullptr);
    stop_all_commands();
    // A terminal that closes, or a session, sends several at once. Only who insists later ends the program in
    // the midst of its work.
    std::this_thread::sleep_for(std::chrono::seconds(1));
    constexpr timespec no_time = {};
    while (sigtimedwait(&signals, nullptr, &no_time) > 0) {
    }
    pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);
    for (;;) pause();
  }).detach();
}

void start_services(const char* program) {
  keep_standard_descriptors();
  detect_installpath(program);
  debug_init();
  debug_set_file("");
  MRDebugReadEnvironment();

  authInit();
  setlocale(LC_MESSAGES, "");  // NOLINT(concurrency-mt-unsafe): there is one thread yet
  timer_init();
  crc32_init(0xedb88320);
  oid_init();
  user_init();
  global_state.session = authSessionAdd(global_state.user, "", 0xffff);

  objects_init();
  ztMotrRegister("Mesh", MirelMesh::staticTop);
  zt_strncpy(global_state.study_uid, oid_get_new_study_id(), sizeof global_state.study_uid);
  clut_gamma_reset(global_config.gamma);
  set_threads_for_machine();
}

bool read_options(int argc, char** argv, start_options* options) {
  int letter;
  // NOLINTNEXTLINE(concurrency-mt-unsafe): there is one thread yet
  while ((letter = getopt_long(argc, argv, "hvqb:d:p:P:H:t:l:", long_options, nullptr)) != -1) {
    if (apply(letter, optarg, options)) continue;
    if (letter == 'v') {
      fprintf(stderr, "Zemtal version %s build %s\n", global_state.version, global_state.build);
      return false;
    }
    if (letter != 'h') debug_printf(log_system, LOG_SEV_PANIC, "zemtal: Error parsing options.\n");
    fprintf(stderr, "Usage: %s [-b batchcommand] [-p personality] [-t #threads] filenames\n", argv[0]);
    return false;
  }
  options->files.assign(argv + optind, argv + argc);
  batch_is_due = !options->batch.empty();
  debug_printf(log_system, LOG_SEV_INFO, "DEBUG: Detected program path is %s.\n", prog_path);
  debug_printf(log_system, LOG_SEV_DEBUG, "DEBUG: Parsing commandline done.\n");
  return true;
}

void load_commands() {
  make_picture_directory();
  vec_init();
  seed_random_numbers();
  view_vars_init();
  module_save_init();
  module_command_init();
  module_renderer_init();
  intcommand_init();
}

void create_first_view() {
  const ef_vector unknown = ef_vector_all(-1);
  if (!voxelfield_create(placeholder, &unknown, 3, 0)) {
    debug_printf(log_system, LOG_SEV_DEBUG, "DEBUG: dummyfield creation failure.\n");
  }
  if (view_create_view("Main", 0) != 0) {
    debug_printf(log_system, LOG_SEV_ERROR, "zemtal: ERROR: cannot create the first view.\n");
    return;
  }
  view_set_current(viewroot);
  currenderer = curview->current_renderer;
  clut_load(currenderer, find_shared_file("clut/standard.ppm").c_str(), nullptr);
}

// The picture that people look at until the start scripts are done.
void open_start_window() {
  window* const splash = window_allocate("Splash");
  if (window_create_visual(splash) != 0) {
    debug_printf(log_system, LOG_SEV_ERROR, "ERROR: cannot attach a visual to the splash window.\n");
    window_free(splash);
    return;
  }
  window_set_current(splash);
  intro_load(splash->visual, global_state.personality, 1);
  ggiFlush(splash->visual);
}

void load_fonts() {
  if (font_init() != 0) {
    debug_printf(log_system, LOG_SEV_ERROR, "zemtal: ERROR: font_init() failed.\n");
  }
}

void greet(const start_options& options) {
  if (!isatty(STDERR_FILENO)) return;  // the link below lets anybody in: it belongs in no log
  std::string host = options.bind_host;
  if (host.empty() || host == "0.0.0.0" || host == "::") host = "127.0.0.1";
  if (host.find(':') != std::string::npos) host = "[" + host + "]";
  const int port = command_server.port;
  fprintf(stderr,
          "Zemtal %s is ready. In a browser you are logged in by this link, until the program ends:\n"
          "  http://%s:%d/wizards/?session%05d=%s\n",
          global_state.version, host.c_str(), port, port, global_state.session->hexid);
}

void run_start_scripts(const start_options& options) {
  const command_turn turn;
  scoped_context context;
  context.session = global_state.session;
  const auto running = [] { return global_state.quit == -1; };

  run_script("init/splash", "zemtal", &context);
  if (voxelfield* const volume = get_voxelfield_by_name(placeholder)) voxelfield_destroy(volume);
  publish_files(options.files, context.scope);
  if (running()) run_script("init/load", "zemtal", &context);
  if (running()) run_script("init/splash_end", "zemtal", &context);
  if (running()) run_batch(options.batch, &context);
  window_destroy(window_find_by_name("Splash"));
  if (running()) run_script("default/startup", nullptr, &context);
  if (running()) run_script("default/startup.priv", nullptr, &context);
}

// What fails costs a frame, not the user's volumes.
void run_main_loop() {
  view_resize_all();
  window_all_redraw_widgets();  // views get their sizes before anybody gives them others
  while (global_state.quit == -1) {
    try {
      acceptInputAndRedraw();
    } catch (const std::exception& problem) {
      static once_a_second due;
      if (due()) debug_printf(log_system, LOG_SEV_CRITICAL, "AIEE - main loop: %s\n", problem.what());
    }
  }
}

// The way up, backwards.
void shut_down() {
  mesh_exit();
  taskpool_exit();
  deformstack_exit();
  sets_exit();
  rc_exit();
  remote_view_exit();
  bus_exit();
  tcp_exit(&command_server);
  modules_finalize();
  view_destroy_all_views();  // while the renderer types are still in memory
  window_destroy_all();
  font_exit();
  accept_input_exit();
  while (voxelfieldroot) voxelfield_destroy(voxelfieldroot);
  view_vars_exit();
  command_unregister_all(&global_state.command);
  command_unregister_all(&global_state.event);
  keys_unregister_all(&global_state.key);
  mouse_unregister_all(&global_state.mouse);
  modules_exit();
  objects_exit();
  debug_exit();
}
