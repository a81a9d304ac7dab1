#include <csignal>

#include "commands/deformation.h"
#include "core/global_state.h"
#include "core/lock.h"
#include "core/taskpool.h"
#include "gui/event_loop.h"
#include "language/script.h"
#include "net/position_bus.h"
#include "net/server.h"
#include "net/status_channel.h"
#include "program/startup.h"
#include "view/autopilot.h"
#include "volume/sets.h"

int main(int argc, char** argv) {
  const command_guard lock(command_lock());
  quit_on_signals();
  start_services(argv[0]);
  start_options options;
  if (!read_options(argc, argv, &options)) return 1;
  load_commands();

  if (accept_input_init(global_state.session) != 0) {
    debug_printf(LOG_SYS_INITEXIT, LOG_SEV_PANIC, "zemtal: accept_input_init() failed.\n");
    return 1;
  }
  autopilot_init();
  create_first_view();
  open_start_window();
  load_fonts();
  signal(SIGPIPE, SIG_IGN);
  signal(SIGXFSZ, SIG_IGN);  // a file that may not grow any more is an error like a full disk
  signal(SIGALRM, SIG_IGN);
  const char* const host = options.bind_host.empty() ? nullptr : options.bind_host.c_str();
  if (tcp_init(&command_server, host, options.first_port, options.port_count) != 0) {
    debug_printf(LOG_SYS_INITEXIT, LOG_SEV_ERROR, "zemtal: ERROR: Problems spawing off command socket.\n");
    return 1;
  }
  rc_init();
  bus_init();
  status_channel_init();
  sets_init();
  deformstack_init();
  taskpool_init(global_config.threads);

  greet(options);
  run_start_scripts(options);
  run_main_loop();
  debug_printf(LOG_SYS_INITEXIT, LOG_SEV_DEBUG, "DEBUG: main loop terminated.\n");

  shut_down();
  return global_state.quit;
}
