#include "core/parallel.h"

#include <hwy/cache_control.h>

#include <algorithm>
#include <atomic>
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
    if (static_cast<int>(threads_.size()) < parts - 1 && !refused_) add_threads(parts - 1);
    part_ = &part;
    client_ = asker::current();
    left_ = parts;
    const uint32_t job = job_ + 1;
    open_parts_ = {job, static_cast<uint32_t>(parts)};
    job_ = job;
    job_.notify_all();
    inside_ = true;
    work(job);
    inside_ = false;
    for (int left; (left = await_change(left_, [](int now) { return now == 0; })) != 0;) left_.wait(left);
    if (error_) std::rethrow_exception(std::exchange(error_, nullptr));
  }

 private:
  // Parts from 0 to `count` - 1 wait to be taken, the last one first. Nobody takes one of a later job.
  struct parts_of_job {
    uint32_t job, count;
  };

  // When the system gives no more, fewer do the same work. Some are left to clients, who need one each.
  void add_threads(size_t wanted) {
    constexpr size_t for_clients = 8;
    std::atomic<bool> done = false;
    std::vector<std::jthread> places;
    try {
      while (places.size() < for_clients) places.emplace_back([&] { done.wait(false); });
      while (threads_.size() < wanted) {
        threads_.emplace_back([this, seen = job_.load()] { serve(seen); });
      }
    } catch (const std::exception&) {
      refused_ = true;
    }
    done = true;
    done.notify_all();
  }

  void serve(uint32_t seen) {
    inside_ = true;
    for (;;) {
      while (await_change(job_, [=](uint32_t now) { return now != seen; }) == seen) job_.wait(seen);
      seen = job_;
      work(seen);
    }
  }

  // Commands are often several jobs in a row, and to wake a thread takes longer than some of them.
  template <class Value, class Done>
  static Value await_change(const std::atomic<Value>& value, const Done& done) {
    constexpr int patience = 400;  // some 20 microseconds
    Value now = value;
    for (int i = 0; i < patience && !done(now); ++i) {
      hwy::Pause();
      now = value;
    }
    return now;
  }

  void work(uint32_t job) {
    for (parts_of_job open = open_parts_; open.job == job && open.count > 0;) {
      if (!open_parts_.compare_exchange_weak(open, {job, open.count - 1})) continue;
      // Until this part is done the job is, too.
      try {
        const acting_for client(client_);
        (*part_)(static_cast<int>(open.count - 1));
      } catch (...) {
        const std::lock_guard guard(error_lock_);
        if (!error_) error_ = std::current_exception();
      }
      if (--left_ == 0) left_.notify_one();
      open = open_parts_;
    }
  }

  std::mutex turn_;  // held by the thread whose job runs
  std::vector<std::thread> threads_;
  bool refused_ = false;  // are there all that the system gives?
  std::atomic<uint32_t> job_{0};
  std::atomic<parts_of_job> open_parts_{};
  std::atomic<int> left_{0};                        // parts that are not done
  const std::function<void(int)>* part_ = nullptr;  // this and the next change only while no part is open
  asker* client_ = nullptr;                         // for whom the job runs
  std::mutex error_lock_;
  std::exception_ptr error_;
  static thread_local bool inside_;
};
thread_local bool worker_pool::inside_ = false;

// Never destroyed: its threads still wait when the program ends.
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
  constexpr int64_t most_threads = 8;
  std::atomic<int64_t> next{0};
  pool_aside().run(static_cast<int>(std::min(count, most_threads)), [&](int) {
    for (int64_t i; (i = next.fetch_add(1, std::memory_order_relaxed)) < count;) step(i);
  });
}
