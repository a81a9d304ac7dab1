#include "core/environment.h"

#include <doctest/doctest.h>

#include <atomic>
#include <string>
#include <thread>

#include "core/process.h"

TEST_CASE("the environment changes under its readers") {
  std::atomic<bool> done = false;
  std::atomic<int> wrong = 0;
  set_environment("ENVIRONMENT_TEST", "kept");
  std::thread reader([&] {
    while (!done) wrong += std::string(environment("ENVIRONMENT_TEST")) != "kept";
  });
  for (int i = 0; i < 200; ++i) set_environment(("ENVIRONMENT_TEST_" + std::to_string(i)).c_str(), "x");
  for (int i = 0; i < 200; ++i) set_environment(("ENVIRONMENT_TEST_" + std::to_string(i)).c_str(), nullptr);
  done = true;
  reader.join();
  CHECK(wrong == 0);
  CHECK(environment("ENVIRONMENT_TEST_7") == nullptr);
  CHECK(run_shell("test \"$ENVIRONMENT_TEST\" = kept") == 0);
  set_environment("ENVIRONMENT_TEST", "new");
  CHECK(std::string(environment("ENVIRONMENT_TEST")) == "new");
  set_environment("ENVIRONMENT_TEST", nullptr);
  CHECK(environment("ENVIRONMENT_TEST") == nullptr);
}
