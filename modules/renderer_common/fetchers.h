// Threads and programs that fetch pictures for a renderer while frames and commands go on.
#pragma once

#include <cstdio>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "core/process.h"

// The threads of a module. They end before the module goes: call finish() in its exit function, when nothing
// gives them work any more.
class fetchers {
 public:
  bool start(std::function<void()> work);  // false when there is no thread to be had
  void finish();

 private:
  struct worker {
    std::thread thread;
    std::shared_ptr<bool> ended;
  };
  void collect_ended();

  std::mutex mutex_;
  std::list<worker> workers_;
};

// What threads work on for a renderer instance. It learns when nobody wants it any more.
template <class T>
class wanted {
 public:
  explicit wanted(std::shared_ptr<T> work) : work_(std::move(work)) {}
  wanted(wanted&&) noexcept = default;
  wanted& operator=(wanted&&) = delete;
  ~wanted() {
    if (work_) work_->stop();
  }
  T* operator->() const { return work_.get(); }
  T* get() const { return work_.get(); }

 private:
  std::shared_ptr<T> work_;
};

// Programs in a row, each of which reads what the one before it writes. Their messages are dropped, and the
// first one has nothing to read.
class program_chain {
 public:
  enum life { ENDS_WITH_COMMAND, OUTLIVES_COMMAND };

  program_chain() = default;
  ~program_chain() { finish(); }
  program_chain(const program_chain&) = delete;
  program_chain& operator=(const program_chain&) = delete;

  // False when one of them cannot be started, or after stop().
  bool start(const std::vector<std::vector<std::string>>& commands, life how_long = OUTLIVES_COMMAND);
  FILE* output() const { return output_; }
  // Ends the programs, whatever they do. Another chain may be started then.
  void finish();
  // For other threads: ends the programs, and so their output. None is started any more.
  void stop();

 private:
  void kill_all() const;

  std::mutex mutex_;  // guards the programs, which have their numbers as long as they are listed
  std::vector<child_process> programs_;
  bool stopped_ = false;
  FILE* output_ = nullptr;
};
