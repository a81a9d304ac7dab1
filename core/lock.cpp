#include "core/lock.h"

#include <chrono>

void (*command_lock_reclaimed)();

fair_recursive_lock& command_lock() {
  static fair_recursive_lock lock;
  return lock;
}

bool fair_recursive_lock::held_by_this_thread() const {
  return owner_.load(std::memory_order_relaxed) == std::this_thread::get_id();
}

int fair_recursive_lock::waiting() const { return waiting_.load(std::memory_order_relaxed); }

void fair_recursive_lock::lock() {
  if (held_by_this_thread()) {
    ++depth_;
    return;
  }
  acquire(1);
}

void fair_recursive_lock::unlock() {
  if (--depth_ == 0) hand_over();
}

int fair_recursive_lock::release_all() {
  if (!held_by_this_thread()) return 0;
  const int depth = depth_;
  depth_ = 0;
  hand_over();
  return depth;
}

void fair_recursive_lock::reclaim(int depth) {
  if (depth > 0) acquire(depth);
}

// Being woken takes longer than most commands do: wait awake for as long as a few of them.
static void watch(const std::atomic<bool>& flag) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(200);
  while (!flag && std::chrono::steady_clock::now() < end) std::this_thread::yield();
}

void fair_recursive_lock::acquire(int depth) {
  const auto self = std::this_thread::get_id();
  std::unique_lock guard(mutex_);
  if (!taken_) {
    taken_ = true;
  } else {
    waiter me;
    (last_ ? last_->next : first_) = &me;
    last_ = &me;
    waiting_.fetch_add(1, std::memory_order_relaxed);
    guard.unlock();
    watch(me.owns);
    guard.lock();
    me.asleep = true;
    me.woken.wait(guard, [&] { return me.owns.load(); });
  }
  owner_.store(self, std::memory_order_relaxed);
  depth_ = depth;
}

// The longest waiter becomes the owner at once, so nobody who comes later can overtake it.
void fair_recursive_lock::hand_over() {
  const std::lock_guard guard(mutex_);
  owner_.store(std::thread::id(), std::memory_order_relaxed);
  waiter* next = first_;
  if (!next) {
    taken_ = false;
    return;
  }
  first_ = next->next;
  if (!first_) last_ = nullptr;
  waiting_.fetch_sub(1, std::memory_order_relaxed);
  next->owns = true;
  if (next->asleep) next->woken.notify_one();
}
