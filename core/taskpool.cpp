#include "core/taskpool.h"

#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <mutex>
#include <new>
#include <system_error>
#include <thread>
#include <vector>

#include "core/log.h"
#include "core/paths.h"

struct mission_controller {
  std::mutex lock;  // guards all below and every attached mission with its tasks
  std::condition_variable changed;
  mission* first = nullptr;
  mission* last = nullptr;
  int wanted_runners = 1;
  std::vector<std::thread> runners;  // start with the first task
  bool closing = false;
};

namespace {

mission_controller* global_pool = nullptr;

template <typename Node>
void link_last(Node*& first, Node*& last, Node* node) {
  node->previous = last;
  node->next = nullptr;
  (last ? last->next : first) = node;
  last = node;
}

template <typename Node>
void link_first(Node*& first, Node*& last, Node* node) {
  node->previous = nullptr;
  node->next = first;
  (first ? first->previous : last) = node;
  first = node;
}

template <typename Node>
void unlink_node(Node*& first, Node*& last, Node* node) {
  (node->previous ? node->previous->next : first) = node->next;
  (node->next ? node->next->previous : last) = node->previous;
  node->next = node->previous = nullptr;
}

template <typename Record>
void free_record(Record* record) {
  if (record->flags & TASKPOOL_OWNS_DATA) free(record->data);
  delete record;
}

task* next_ready_task(const mission_controller& pool) {
  for (const mission* mission = pool.first; mission; mission = mission->next)
    for (task* task = mission->first_task; task; task = task->next)
      if (task->state == TASK_READY) return task;
  return nullptr;
}

void run_unlocked(mission* mission, task* task, std::unique_lock<std::mutex>& guard) {
  guard.unlock();
  try {
    if (mission->run) mission->run(mission, task);
  } catch (const std::exception& error) {
    debug_printf(LOG_SYS_MISC, LOG_SEV_ERROR, "Task of mission %s failed: %s.\n", mission->name,
                 error.what());
  }
  guard.lock();
}

void run_task(task* task, std::unique_lock<std::mutex>& guard) {
  mission* mission = task->mission;
  task->state = TASK_BEFORE;
  if (mission->before) mission->before(mission, task);
  task->state = TASK_RUNNING;
  ++mission->running;
  run_unlocked(mission, task, guard);
  --mission->running;
  task->state = TASK_AFTER;
  if (mission->after) mission->after(mission, task);
  task->state = TASK_DONE;
  unlink_node(mission->first_task, mission->last_task, task);
  free_record(task);
  ++mission->done;
}

void run_tasks(mission_controller* pool) {
  std::unique_lock guard(pool->lock);
  while (!pool->closing) {
    if (task* task = next_ready_task(*pool)) {
      run_task(task, guard);
      pool->changed.notify_all();
    } else {
      pool->changed.wait(guard);
    }
  }
}

// With the pool's lock held. False when no runner can be started.
bool have_runners(mission_controller* pool) {
  if (!pool->runners.empty()) return true;
  try {
    for (int i = 0; i < pool->wanted_runners; ++i) pool->runners.emplace_back(run_tasks, pool);
  } catch (const std::system_error&) {
    return !pool->runners.empty();  // fewer runners do the same work
  }
  return true;
}

// With the pool's lock held.
void detach(mission* mission) {
  if (mission->first_task) fprintf(stderr, "AIEE: Tasks missing in action.\n");
  unlink_node(mission->pool->first, mission->pool->last, mission);
  mission->pool = nullptr;
}

}  // namespace

mission_controller* mission_controller_create(int runners) {
  auto* pool = new (std::nothrow) mission_controller;
  if (pool && runners >= 1 && runners <= 1024) pool->wanted_runners = runners;
  return pool;
}

int mission_controller_destroy(mission_controller* pool) {
  {
    const std::lock_guard guard(pool->lock);
    if (pool->first) {
      fprintf(stderr, "AIEEE: Destroying mission controller with astronauts out there!\n");
      return 1;
    }
    pool->closing = true;
  }
  pool->changed.notify_all();
  for (std::thread& runner : pool->runners) runner.join();
  delete pool;
  return 0;
}

int taskpool_init(int workers) {
  global_pool = mission_controller_create(workers);
  return 0;
}

int taskpool_exit() {
  if (!global_pool) {
    fprintf(stderr, "Houston not found.\n");
    return 1;
  }
  const int pending = mission_controller_wait_all(global_pool, 1);
  if (pending > 0) fprintf(stderr, "Houston was still busy?!\n");
  mission_controller_destroy(global_pool);
  global_pool = nullptr;
  return pending > 0 ? 1 : 0;
}

mission* mission_create(const char* name) {
  auto* result = new (std::nothrow) mission{};
  if (result) zt_strncpy(result->name, name, sizeof result->name);
  return result;
}

task* task_create() {
  auto* result = new (std::nothrow) task{};
  if (result) result->state = TASK_READY;
  return result;
}

int mission_attach(mission* mission, mission_controller* pool) {
  if (!pool) pool = global_pool;
  if (!pool) return 1;
  const std::lock_guard guard(pool->lock);
  if (mission->first_task && !have_runners(pool)) return 1;
  mission->pool = pool;
  link_last(pool->first, pool->last, mission);
  pool->changed.notify_all();
  return 0;
}

int task_attach(task* task, mission* mission) {
  mission_controller* pool = mission->pool;
  const auto guard = pool ? std::unique_lock(pool->lock) : std::unique_lock<std::mutex>();
  if (pool && !have_runners(pool)) return 1;
  task->mission = mission;
  link_last(mission->first_task, mission->last_task, task);
  ++mission->total;
  if (pool) pool->changed.notify_all();
  return 0;
}

int mission_totop(mission* mission, mission_controller* pool) {
  if (!pool) pool = global_pool;
  const std::lock_guard guard(pool->lock);
  unlink_node(pool->first, pool->last, mission);
  link_first(pool->first, pool->last, mission);
  pool->changed.notify_all();
  return 0;
}

int task_totop(task* task, mission* mission) {
  mission_controller* pool = mission->pool;
  const auto guard = pool ? std::unique_lock(pool->lock) : std::unique_lock<std::mutex>();
  unlink_node(mission->first_task, mission->last_task, task);
  link_first(mission->first_task, mission->last_task, task);
  if (pool) pool->changed.notify_all();
  return 0;
}

int mission_wait(mission* mission) {
  mission_controller* pool = mission->pool;
  if (!pool) return -1;
  std::unique_lock guard(pool->lock);
  pool->changed.wait(guard, [&] { return mission->done == mission->total; });
  detach(mission);
  return 0;
}

int mission_detach(mission* mission) {
  mission_controller* pool = mission->pool;
  if (!pool) return -1;
  const std::lock_guard guard(pool->lock);
  detach(mission);
  return 0;
}

mission* mission_controller_wait_any(mission_controller* pool) {
  mission* first = nullptr;
  {
    const std::lock_guard guard(pool->lock);
    first = pool->first;
  }
  if (first) mission_wait(first);
  return first;
}

int mission_controller_wait_all(mission_controller* pool, int free_missions) {
  int count = 0;
  while (mission* mission = mission_controller_wait_any(pool)) {
    if (free_missions) mission_destroy(mission);
    ++count;
  }
  return count;
}

void mission_destroy(mission* mission) {
  if (mission->pool) {
    fprintf(stderr, "AIEEE: Mission still linked in mission_destroy()\n");
    return;
  }
  free_record(mission);
}

void task_destroy(task* task) {
  if (task->mission) {
    fprintf(stderr, "AIEEE: Task still linked in task_destroy()\n");
    return;
  }
  free_record(task);
}
