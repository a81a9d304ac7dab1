#include "core/parallel.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "core/asker.h"
#include "core/global_state.h"

namespace {

// Runs one job at a time on threads that stay. The caller works too.
class worker_pool {
 public:
  // Calls part(0) ... part(parts - 1), each once, side by side as far as there are threads.
  void run(int parts, const std::function<void(int)>& part) {
    std::unique_lock<std::mutex> turn;
    if (parts > 1 && !inside_) turn = std::unique_lock(turn_, std::try_to_lock);
    if (!turn) {  // one piece, a job within a job, or beside another: no threads to spare
      for (int i = 0; i < parts; ++i) part(i);
      return;
    }
    {
      const std::lock_guard guard(mutex_);
      while (static_cast<int>(threads_.size()) < parts - 1) threads_.emplace_back([this] { serve(); });
      part_ = &part;
      client_ = asker::current();
      parts_ = parts;
      next_ = 0;
      left_ = parts;
      error_ = nullptr;
      ++job_;
    }
    wake_.notify_all();
    inside_ = true;
    work();
    inside_ = false;
    std::unique_lock guard(mutex_);
    done_.wait(guard, [&] { return left_ == 0; });
    part_ = nullptr;
    if (error_) std::rethrow_exception(std::exchange(error_, nullptr));
  }

  void stop() {
    const std::lock_guard turn(turn_);
    {
      const std::lock_guard guard(mutex_);
      stopping_ = true;
    }
    wake_.notify_all();
    for (std::thread& thread : threads_) thread.join();
    threads_.clear();
    stopping_ = false;
  }

 private:
  void serve() {
    inside_ = true;
    uint64_t seen = 0;
    std::unique_lock guard(mutex_);
    for (;;) {
      wake_.wait(guard, [&] { return stopping_ || (part_ && job_ != seen); });
      if (stopping_) return;
      seen = job_;
      const acting_for client(client_);
      guard.unlock();
      work();
      guard.lock();
    }
  }

  void work() {
    std::unique_lock guard(mutex_);
    while (part_ && next_ < parts_) {
      const int mine = next_++;
      const auto& part = *part_;
      guard.unlock();
      std::exception_ptr error;
      try {
        part(mine);
      } catch (...) {
        error = std::current_exception();
      }
      guard.lock();
      if (error && !error_) error_ = error;
      if (--left_ == 0) done_.notify_one();
    }
  }

  std::mutex turn_;   // held by the thread whose job runs
  std::mutex mutex_;  // guards all below
  std::condition_variable wake_, done_;
  std::vector<std::thread> threads_;
  const std::function<void(int)>* part_ = nullptr;
  asker* client_ = nullptr;  // for whom the job runs
  int parts_ = 0, next_ = 0, left_ = 0;
  uint64_t job_ = 0;
  std::exception_ptr error_;
  bool stopping_ = false;
  static thread_local bool inside_;
};
thread_local bool worker_pool::inside_ = false;

// Never destroyed: its threads may still wait when the program ends without parallel_exit.
worker_pool& pool() {
  static worker_pool& instance = *new worker_pool;
  return instance;
}

worker_pool& pool_aside() {
  static worker_pool& instance = *new worker_pool;
  return instance;
}

}  // namespace

int worker_count() { return std::clamp(global_config.threads, 0, max_workers); }

void parallel_slabs(int64_t count, const slab_body& body) { parallel_slabs(worker_count(), count, body); }

void parallel_slabs(int workers, int64_t count, const slab_body& body) {
  if (count <= 0) return;
  const int parts = static_cast<int>(std::min<int64_t>(std::clamp(workers, 1, max_workers), count));
  const int64_t slab = count / parts;
  pool().run(parts, [&](int i) { body(i * slab, i == parts - 1 ? count : (i + 1) * slab, i); });
}

void parallel_bands(int64_t count, int64_t band, const slab_body& body) {
  if (count <= 0) return;
  const int64_t bands = (count + band - 1) / band;
  const int parts = static_cast<int>(std::min<int64_t>(std::max(worker_count(), 1), bands));
  std::atomic<int64_t> next{0};
  pool().run(parts, [&](int worker) {
    for (int64_t first; (first = next.fetch_add(band, std::memory_order_relaxed)) < count;) {
      body(first, std::min(first + band, count), worker);
    }
  });
}

void parallel_aside(int64_t count, const std::function<void(int64_t)>& step) {
  constexpr int64_t most_threads = 4, worth_a_thread = 8;
  std::atomic<int64_t> next{0};
  const int64_t parts = std::clamp<int64_t>(count / worth_a_thread, 1, most_threads);
  pool_aside().run(static_cast<int>(parts), [&](int) {
    for (int64_t i; (i = next.fetch_add(1, std::memory_order_relaxed)) < count;) step(i);
  });
}

void parallel_exit() {
  pool().stop();
  pool_aside().stop();
}
