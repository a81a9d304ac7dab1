#include "core/lock.h"

#include <doctest/doctest.h>

#include <string>
#include <vector>

TEST_CASE("the command lock is recursive and gives back what it released") {
  fair_recursive_lock lock;
  lock.lock();
  lock.lock();
  const int depth = lock.release_all();
  CHECK(depth == 2);
  CHECK_FALSE(lock.held_by_this_thread());
  std::thread([&] {
    lock.lock();
    lock.unlock();
  }).join();
  lock.reclaim(depth);
  lock.unlock();
  CHECK(lock.held_by_this_thread());
  lock.unlock();
  CHECK_FALSE(lock.held_by_this_thread());
}

TEST_CASE("waiters get the command lock in the order in which they came") {
  fair_recursive_lock lock;
  std::string order;
  std::vector<std::thread> threads;
  lock.lock();
  for (char name : {'a', 'b', 'c'}) {
    threads.emplace_back([&, name] {
      lock.lock();
      order += name;
      lock.unlock();
    });
    while (lock.waiting() < static_cast<int>(threads.size())) std::this_thread::yield();
  }
  lock.unlock();
  lock.lock();  // behind the three
  order += 'd';
  lock.unlock();
  for (auto& thread : threads) thread.join();
  CHECK(order == "abcd");
}

TEST_CASE("the command lock keeps threads apart") {
  fair_recursive_lock lock;
  int count = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < 2000; ++i) {
        lock.lock();
        ++count;
        lock.unlock();
      }
    });
  }
  for (auto& thread : threads) thread.join();
  CHECK(count == 8000);
}
