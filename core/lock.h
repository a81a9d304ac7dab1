// The command lock: whoever touches a table, a volume, a view or a variable holds it.
//
// The main thread holds it whenever it does anything and gives it up only while it waits for input;
// connection threads take it around their commands. It is recursive, and fair: waiters get their turn in the
// order in which they came, so a stream of frames or of commands cannot keep anybody out.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

class fair_recursive_lock {
 public:
  void lock();
  void unlock();
  bool held_by_this_thread() const;
  // How many threads wait? The holder of a long batch may let them in between two commands.
  int waiting() const;

  // Gives the lock up completely, however often this thread holds it, and returns that count for `reclaim`.
  int release_all();
  void reclaim(int depth);

 private:
  struct waiter {
    std::condition_variable woken;
    std::atomic<bool> owns = false;
    bool asleep = false;
    waiter* next = nullptr;
  };
  void acquire(int depth);
  void hand_over();

  mutable std::mutex mutex_;  // guards the waiters; held for a moment only
  waiter* first_ = nullptr;
  waiter* last_ = nullptr;
  bool taken_ = false;
  std::atomic<std::thread::id> owner_{};
  std::atomic<int> waiting_{0};
  int depth_ = 0;  // touched by the owner only
};

fair_recursive_lock& command_lock();

using command_guard = std::lock_guard<fair_recursive_lock>;

// Called when a thread has got the lock back after a break: others may have changed whose command runs.
extern void (*command_lock_reclaimed)();

// Lets other threads run commands for the life of this object (waiting for input, dialogs). Whatever the
// caller held before may be gone afterwards: look it up again by name.
class command_lock_break {
 public:
  command_lock_break() : depth_(command_lock().release_all()) {}
  ~command_lock_break() {
    command_lock().reclaim(depth_);
    if (depth_ > 0 && command_lock_reclaimed) command_lock_reclaimed();
  }
  command_lock_break(const command_lock_break&) = delete;
  command_lock_break& operator=(const command_lock_break&) = delete;

 private:
  int depth_;
};
