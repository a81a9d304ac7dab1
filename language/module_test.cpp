#include "language/module.h"

#include <doctest/doctest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "language/command.h"

namespace fs = std::filesystem;

namespace {

// The test's modules as those of the user: $(HOME)/.mirel/lib.
struct fixture {
  std::string home_before = getenv("HOME") ? getenv("HOME") : "";
  fs::path home = fs::temp_directory_path() / ("modules" + std::to_string(getpid()));
  fixture() {
    debug_init();
    fs::create_directories(home / ".mirel");
    fs::create_directory_symlink(fs::read_symlink("/proc/self/exe").parent_path() / "fixtures",
                                 home / ".mirel/lib");
    setenv("HOME", home.c_str(), 1);
  }
  ~fixture() {
    setenv("HOME", home_before.c_str(), 1);
    fs::remove_all(home);
    debug_exit();
  }

  // What was logged under "DLL".
  static std::string log() {
    char* text = MRDebugGetstrInmem(0, -1, LOG_SYS_DLL, 0x3ff, nullptr, nullptr);
    std::string copy = text ? text : "";
    free(text);
    return copy;
  }
  static bool logged(const std::string& text) { return log().find(text) != std::string::npos; }
};

}  // namespace

TEST_CASE_FIXTURE(fixture, "broken modules are logged and left out") {
  CHECK(module_command_init() == 0);
  CAPTURE(log());
  CHECK(logged("Broken module without exit: endless.\n"));
  CHECK(logged("Initialization failed for module: failing.\n"));
  CHECK(logged("function_that_nobody_wrote"));
  CHECK(log().find("Loading module endless") < log().find("Loading module fine"));

  scoped_context context;
  CHECK(command_do_action(&global_state.command, "FIXTURE", nullptr, &context) == 1);
  CHECK(modules_finalize() == 0);
  CHECK(command_do_action(&global_state.command, "FIXTURE", nullptr, &context) == 0);
  CHECK(modules_exit() == 0);
}

TEST_CASE_FIXTURE(fixture, "a module of another version stays out") {
  global_state.interface_tag = 1;
  module_command_init();
  global_state.interface_tag = module_interface_tag;
  CHECK(logged("Module version mismatch\n"));
  CHECK(logged("Initialization failed for module: fine.\n"));
  CHECK(command_find_resource_by_name(&global_state.command, "fine") == nullptr);
  CHECK(modules_exit() == 0);
}
