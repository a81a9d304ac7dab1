#include "core/log.h"

#include <doctest/doctest.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <memory>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

namespace {

// A log of its own: default masks, an empty ring and a file.
class fresh_log {
 public:
  fresh_log() {
    char name[] = "/tmp/log_testXXXXXX";
    close(mkstemp(name));
    path_ = name;
    debug_init();
    debug_set_file(name);
  }
  ~fresh_log() {
    debug_exit();
    unlink(path_.c_str());
  }
  fresh_log(const fresh_log&) = delete;
  fresh_log& operator=(const fresh_log&) = delete;

  // The file's lines without their time.
  std::string file() const {
    std::ifstream input(path_);
    std::string result;
    for (std::string line; std::getline(input, line);) result += line.substr(line.find(':') + 1) + "\n";
    return result;
  }
  const std::string& path() const { return path_; }

 private:
  std::string path_;
};

std::string ring(int count = -1, int subsystem = -1, int mask = 0x3ff) {
  const std::unique_ptr<char, decltype(&free)> text(
      MRDebugGetstrInmem(0, count, subsystem, mask, nullptr, nullptr), free);
  if (!text) return "(none)";
  std::istringstream input(text.get());
  std::string result;
  for (std::string line; std::getline(input, line);)
    result += line.substr(line.find(": ", line.find(':') + 1) + 2) + "\n";
  return result;
}

}  // namespace

TEST_CASE("masks decide where a message goes") {
  const fresh_log log;
  debug_printf(LOG_SYS_MISC, LOG_SEV_DEBUG, "debug\n");
  debug_printf(LOG_SYS_MISC, LOG_SEV_NOTICE, "notice %d\n", 1);
  debug_printf(LOG_SYS_COMMAND, LOG_SEV_ERROR, "error\n");
  debug_printf(64, LOG_SEV_ERROR, "nowhere\n");
  debug_printf(-1, LOG_SEV_ERROR, "nowhere\n");
  CHECK(log.file() == " 42 00000008:error\n");
  CHECK(ring() == "notice 1\nerror\n");
  CHECK(ring(-1, LOG_SYS_COMMAND) == "error\n");
  CHECK(ring(-1, -1, LOG_SEV_JUNK) == "(none)");
  CHECK(ring(0) == "(none)");
  CHECK(MRDebugConfig.file_lines == 1);
  CHECK(MRDebugConfig.memory_lines == 2);
}

TEST_CASE("a continuation belongs to the last message of its thread") {
  const fresh_log log;
  debug_printf(LOG_SYS_MISC, LOG_SEV_ERROR, "abc");
  std::thread([] { debug_printf(LOG_SYS_MISC, LOG_SEV_INFO, "other\n"); }).join();
  debug_printf_cont(LOG_SYS_MISC, LOG_SEV_ERROR, "def\n");
  CHECK(log.file() == " 8 00000008:abcdef\n");
  CHECK(ring() == "abcdef\nother\n");
}

TEST_CASE("the ring keeps the newest messages, the file long ones whole") {
  const fresh_log log;
  for (int i = 0; i < 1025; ++i) debug_printf(LOG_SYS_MISC, LOG_SEV_INFO, "%d\n", i);
  CHECK(ring().starts_with("1\n2\n"));
  CHECK(ring(2) == "1023\n1024\n");
  const std::string text(3000, 'x');
  debug_printf(LOG_SYS_MISC, LOG_SEV_ERROR, "%s", text.c_str());
  CHECK(ring(1).size() == 511 + 1);
  CHECK(log.file().ends_with(":" + text + "\n"));

  FILE* dump = tmpfile();
  REQUIRE(dump);
  debug_dump_inmem(fileno(dump), 3);
  rewind(dump);
  int lines = 0;
  for (char line[1024]; fgets(line, sizeof line, dump);) ++lines;
  fclose(dump);
  CHECK(lines == 3);
}

TEST_CASE("dated entries name subsystem and severity") {
  const fresh_log log;
  const std::string decorated = "\x03\xff\x30\x30";
  debug_printf(LOG_SYS_COMMAND, LOG_SEV_ERROR, "x");
  debug_printf(12, LOG_SEV_ERROR, "y");
  const std::unique_ptr<char, decltype(&free)> dated(MRDebugGetstrInmem(1, -1, -1, 0x3ff, nullptr, nullptr),
                                                     free);
  CHECK(std::string(dated.get()).find(":Command  Error   : x") == 26);
  CHECK(std::string(dated.get()).find(":???      Error   : y") != std::string::npos);
  const std::unique_ptr<char, decltype(&free)> colored(MRDebugGetstrInmem(2, 1, -1, 0x3ff, nullptr, nullptr),
                                                       free);
  CHECK(std::string(colored.get()).starts_with(decorated));
  CHECK(std::string(colored.get()).ends_with("y\x10\x26"));
}

TEST_CASE("the environment sets file and masks") {
  const fresh_log log;
  const struct {
    std::string flags;
    int command, misc;
  } cases[] = {
      {"42,0x3ff;-1,1", 1, 1},  // the later pair wins
      {"42,255", 255, 0x1f},
      {"nonsense", 0x1f, 0x1f},
  };
  for (const auto& c : cases) {
    CAPTURE(c.flags);
    debug_enable(-1, 0x1f);
    setenv("MIREL_DEBUG_FLAGS", c.flags.c_str(), 1);
    setenv("MIREL_DEBUG_FILE", log.path().c_str(), 1);
    MRDebugReadEnvironment();
    CHECK(MRDebugConfig.file_masks[LOG_SYS_COMMAND] == c.command);
    CHECK(MRDebugConfig.file_masks[LOG_SYS_MISC] == c.misc);
    CHECK(MRDebugConfig.memory_masks[LOG_SYS_MISC] == 0x7f);
  }
  unsetenv("MIREL_DEBUG_FLAGS");
  unsetenv("MIREL_DEBUG_FILE");
}

TEST_CASE("silence holds for one thread") {
  const fresh_log log;
  {
    const log_silence outer(true);
    { const log_silence inner(true); }
    const log_silence inactive(false);
    debug_printf(LOG_SYS_MISC, LOG_SEV_ERROR, "silent\n");
    std::thread([] { debug_printf(LOG_SYS_MISC, LOG_SEV_ERROR, "other\n"); }).join();
  }
  debug_printf(LOG_SYS_MISC, LOG_SEV_ERROR, "loud\n");
  CHECK(ring() == "other\nloud\n");
}

TEST_CASE("threads log whole messages") {
  const fresh_log log;
  std::vector<std::thread> threads;
  for (char name : {'a', 'b', 'c', 'd'}) {
    threads.emplace_back([name] {
      const std::string half(20, name);
      for (int i = 0; i < 200; ++i) {
        debug_printf(LOG_SYS_MISC, LOG_SEV_ERROR, "%s", half.c_str());
        debug_printf_cont(LOG_SYS_MISC, LOG_SEV_ERROR, "%s\n", half.c_str());
      }
    });
  }
  for (auto& thread : threads) thread.join();
  std::istringstream lines(ring());
  int whole = 0;
  for (std::string line; std::getline(lines, line);) whole += line == std::string(40, line[0]);
  CHECK(whole == 800);
  CHECK(MRDebugConfig.memory_lines == 1600);
}
