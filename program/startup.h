// What happens before the main loop and after it, in the order of main().
#pragma once

#include <string>
#include <vector>

struct start_options {
  std::string batch;  // command line to run after the init scripts
  std::string bind_host;
  int first_port = 8034;
  int port_count = 100;
  std::vector<std::string> files;  // words behind the options
};

// To be called before there are other threads: SIGTERM, SIGINT and SIGHUP then end the program like
// QUITPROGRAM. Scripts and filters stop, what is being saved gets done. A second signal ends it at once. When
// the batch command was not done yet, the exit code is no success.
void quit_on_signals();
// Log, identifiers, the default session and the worker count of this machine.
void start_services(const char* program);
// Applies the options. False when the program is to end: it has told why.
bool read_options(int argc, char** argv, start_options* options);
// The variable tree, the modules and the built-in commands.
void load_commands();
// The view "Main", and the volume that it shows until the scripts have loaded others.
void create_first_view();
void open_start_window();
void load_fonts();
// Tells the person at the terminal where to go.
void greet(const start_options& options);
// The scripts of the personality and the batch command; stops where one of them ends the program.
void run_start_scripts(const start_options& options);
void run_main_loop();

void shut_down();
