#include "language/module.h"

#include <dlfcn.h>

#include <algorithm>
#include <exception>
#include <filesystem>
#include <string>
#include <vector>

#include "core/paths.h"

namespace {

using module_entry_point = int (*)(void* handle);

struct loaded_module {
  void* handle;
  module_entry_point exit;  // null once it was called with success
};
std::vector<loaded_module> modules;  // oldest first

__attribute__((format(printf, 1, 2))) void log_error(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  debug_vprintf(nullptr, 0, LOG_SYS_DLL, LOG_SEV_ERROR, format, arguments);
  va_end(arguments);
}

int call(module_entry_point entry, void* handle) {
  try {
    return entry(handle);
  } catch (const std::exception& error) {
    log_error("module: %s\n", error.what());
    return -1;
  }
}

// The files of modules in a directory, by name: the order decides which of two equal registrations wins.
std::vector<std::filesystem::path> module_files(const std::filesystem::path& directory) {
  std::vector<std::filesystem::path> files;
  std::error_code error;
  for (std::filesystem::directory_iterator it(directory, error), end; !error && it != end;
       it.increment(error)) {
    const std::string name = it->path().filename();
    if (name.front() != '.' && name.ends_with(".so")) files.push_back(it->path());
  }
  std::sort(files.begin(), files.end());
  return files;
}

// Takes the handle over when it succeeds.
bool start_module(void* handle, const std::string& kind, const std::string& name) {
  const std::string prefix = "mod_" + kind + "_" + name;
  const auto find = [&](const char* suffix) {
    return reinterpret_cast<module_entry_point>(dlsym(handle, (prefix + suffix).c_str()));
  };
  const module_entry_point init = find("_init"), exit = find("_exit");
  if (!exit) {
    log_error("module_init: Broken module without exit: %s.\n", name.c_str());
  } else if (!init) {
    log_error("module_init: Broken module without init: %s.\n", name.c_str());
  } else if (call(init, handle) != 0) {
    log_error("module_init: Initialization failed for module: %s.\n", name.c_str());
  } else {
    modules.push_back({handle, exit});
    return true;
  }
  return false;
}

void load_module(const std::filesystem::path& path, const std::string& kind) {
  // Binding everything now finds a missing function here; bound lazily, it would end the program at its call.
  void* handle = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!handle) {
    const char* error = dlerror();  // NOLINT(concurrency-mt-unsafe): each thread has its own
    debug_printf(LOG_SYS_DLL, LOG_SEV_ALERT,
                 "module_init: Unable to open potential module at %s.\nError: %s\n", path.c_str(), error);
    return;
  }
  const std::string name = path.stem();
  debug_printf(LOG_SYS_DLL, LOG_SEV_INFO, "module_init: Loading module %s.\n", name.c_str());
  if (!start_module(handle, kind, name)) dlclose(handle);
}

}  // namespace

int module_init(const char* kind) {
  char item[4096];
  for (int i = 0; getpathcomponent(module_path, i, item, sizeof item); ++i) {
    for (const auto& file : module_files(std::filesystem::path(item) / "modules" / kind))
      load_module(file, kind);
  }
  return 0;
}

int module_save_init() { return module_init("save"); }
int module_command_init() { return module_init("command"); }
int module_renderer_init() { return module_init("renderer"); }

int modules_finalize() {
  int result = 0;
  for (auto module = modules.rbegin(); module != modules.rend(); ++module) {
    if (!module->exit) {
      log_error("module_finalize: Module does not have an exit method?!\n");
      result = 1;
    } else if (call(module->exit, module->handle) == 0) {
      module->exit = nullptr;
    } else {
      log_error("module_finalize: Error finalizing command module.\n");
      result = 1;
    }
  }
  return result;
}

int modules_exit() {
  int result = 0;
  while (!modules.empty()) {
    const loaded_module module = modules.back();
    modules.pop_back();
    if (module.exit) {
      log_error("modules_exit: module exit was not finalized.\n");
      if (call(module.exit, module.handle) != 0) {
        log_error("modules_exit: Error returned closing down command modules.\n");
      }
      result = 1;
    }
    dlclose(module.handle);
  }
  return result;
}
