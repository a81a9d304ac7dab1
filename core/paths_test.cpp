#include "core/paths.h"

#include <doctest/doctest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>

#include "tests/support/temporary_file.h"

namespace {

// A folder that goes with the test, and an environment variable that leads to it.
struct known_folder : temporary_folder {
  known_folder() { setenv("PATHS_TEST", path().c_str(), 1); }
  ~known_folder() { unsetenv("PATHS_TEST"); }

  std::string add(const std::string& name) const {
    std::filesystem::create_directories(std::filesystem::path(path(name)).parent_path());
    return write(name, "x");
  }
};

}  // namespace

TEST_CASE("the first item of a search list that has the file wins") {
  const known_folder folder;
  const std::string second = folder.add("b/file");
  folder.add("c/file");
  char found[256];
  const char* list = "$(PATHS_TEST)/a|$(NO_SUCH_VARIABLE)|$(PATHS_TEST)/b|$(PATHS_TEST)/c";
  REQUIRE(getfilepath(list, "file", F_OK, found, sizeof found));
  CHECK(found == second);
  CHECK(getfilepath(list, "", F_OK, found, sizeof found));
  CHECK(found == folder.path() + "/b");
  CHECK(getfilepath(list, "file", X_OK, found, sizeof found) == nullptr);
  CHECK(getfilepath(list, "other", F_OK, found, sizeof found) == nullptr);
  // "…/b/file" cut to "…/b" exists, but is not what was asked for.
  CHECK(getfilepath(list, "file", F_OK, found, folder.path().size() + 3) == nullptr);

  CHECK(getpathcomponent(list, 1, found, sizeof found) == found);
  CHECK(found == folder.path() + "/b");  // what does not expand does not count
  CHECK(getpathcomponent(list, 3, found, sizeof found) == nullptr);
}

TEST_CASE("environment references") {
  setenv("PATHS_TEST", "$(HOME)", 1);
  char text[32] = "a$b/$(PATHS_TEST)$(PATHS_TEST)";
  CHECK(MRPathExpandEnvironment(text, sizeof text) == 0);
  CHECK(std::string(text) == "a$b/$(HOME)$(HOME)");  // values are not expanded again
  char full[32] = "12345$(PATHS_TEST)";
  CHECK(MRPathExpandEnvironment(full, 12) == 1);
  char open[16] = "x$(HOME";
  CHECK(MRPathExpandEnvironment(open, sizeof open) == 1);
  unsetenv("PATHS_TEST");
}

TEST_CASE("the installation directory follows from the program's path") {
  const known_folder folder;
  const std::string program = folder.add("usr/bin/viewer");
  chmod(program.c_str(), 0755);
  const std::string old_path = getenv("PATH");
  setenv("PATH", ("/no/such:" + folder.path() + "/usr/bin").c_str(), 1);
  const struct {
    std::string program, name, path;
  } cases[] = {
      {"/opt/x/bin/viewer", "viewer", "/opt/x"},
      {"/bin/viewer", "viewer", "/bin"},
      {"./tool//viewer", "viewer", "./tool"},
      {"viewer", "viewer", folder.path() + "/usr"},
      {"missing", "missing", ""},
  };
  for (const auto& c : cases) {
    CAPTURE(c.program);
    detect_installpath(c.program.c_str());
    CHECK(std::string(prog_name) == c.name);
    CHECK(std::string(prog_path) == c.path);
  }
  CHECK(ENV_PATH_PATH == "/no/such|" + folder.path() + "/usr/bin");
  setenv("PATH", old_path.c_str(), 1);
}

TEST_CASE("bounded copies") {
  char text[12] = "old";
  CHECK(zt_strncpy(text, "0123456789", 5) == nullptr);
  CHECK(std::string(text) == "0123");
  CHECK(zt_strncpy(text, "0123456789", 11) == text);
  CHECK(std::string(text) == "0123456789");
  CHECK(zt_strncpy(text, "x", 0) == nullptr);
  zt_strncpy(text, "abc", sizeof text);
  CHECK(zt_strncat(text, "def", 5) == nullptr);
  CHECK(std::string(text) == "abcd");
  CHECK(zt_strncat(text, "ef", 7) == text);
  CHECK(std::string(text) == "abcdef");
  CHECK(zt_strncat(text, "g", 7) == nullptr);
  CHECK(zt_strncat(text, "g", 4) == nullptr);
  CHECK(std::string(text) == "abcdef");
}

TEST_CASE("hexadecimal and checksums") {
  char text[] = "4A2bxg";
  CHECK(hex2bin(text, 3) == -1);
  CHECK(memcmp(text, "\x4a\x2b", 2) == 0);
  char digits[5] = "";
  bin2hex("\xf0\x2b", 2, digits);
  CHECK(std::string(digits) == "f02b");
  CHECK(xorsum("\x80\x01", 2) == 0xffffff81);
}

TEST_CASE("folders and temporary files") {
  const known_folder folder;
  CHECK(try_mkdir((folder.path() + "/new").c_str()) == 0);
  CHECK(try_mkdir((folder.path() + "/new").c_str()) == 0);
  CHECK(try_mkdir(folder.add("file").c_str()) == -2);
  CHECK(try_mkdir((folder.path() + "/a/b").c_str()) == -1);
  char name[64];
  const int descriptor = MRCompat_mkstemp(name, sizeof name, "paths_test");
  REQUIRE(descriptor >= 0);
  CHECK(std::string(name).starts_with("/tmp/paths_test"));
  close(descriptor);
  unlink(name);
  CHECK(MRCompat_mkstemp(name, 10, "paths_test") == -1);
}
