#include "platform/display.h"

#include <dlfcn.h>

#include "core/environment.h"
#include "core/log.h"
#include "core/paths.h"

static screen_display* screen = nullptr;  // for the rest of the run

static screen_display* start_screen(std::string* problem) {
  char path[4096];
  if (!getfilepath(module_path, "display/sdl.so", 4, path, sizeof path)) {
    *problem = "the library for windows is not installed";
    return nullptr;
  }
  void* const library = dlopen(path, RTLD_NOW | RTLD_LOCAL);
  void* const start = library ? dlsym(library, screen_start_name) : nullptr;
  if (start) return reinterpret_cast<screen_start*>(start)(problem);
  *problem = dlerror();  // NOLINT(concurrency-mt-unsafe): each thread has its own
  return nullptr;
}

static void log_problem(const char* what, const std::string& problem) {
  debug_printf(LOG_SYS_GGI_OUT, LOG_SEV_ERROR, "%s: %s.\n", what, problem.c_str());
}

bool choose_screen(const char* specification, screen_display** chosen) {
  *chosen = nullptr;
  if (!specification) specification = environment("GGI_DISPLAY");
  const std::string wanted = specification ? specification : "";
  if (wanted == "memory") return true;
  const bool needed = !wanted.empty();
  if (needed && wanted != "X" && !wanted.starts_with("X:")) {
    log_problem("Displays are X and memory; cannot open a window, try GGI_DISPLAY=memory", wanted);
    return false;
  }
  if (wanted.size() > 2 && !screen) set_environment("DISPLAY", wanted.c_str() + 2);

  static bool failed = false;
  const char* const name = environment("DISPLAY");
  if (!screen && (needed || (!failed && name && *name))) {
    std::string problem;
    screen = start_screen(&problem);
    failed = !screen;
    if (failed) {
      log_problem(needed ? "Cannot open a window, try GGI_DISPLAY=memory" : "No window, the browser shows it",
                  problem);
    }
  }
  *chosen = screen;
  return screen || !needed;
}

screen_display* started_screen() { return screen; }
