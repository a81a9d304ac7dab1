// Long-lived runner threads that carry out tasks grouped into missions. Tasks run once, those of the first
// mission first, and are freed by their runner; missions belong to who made them.
#pragma once

#include <cstdint>

#include "core/export.h"

struct mission;
struct mission_controller;
struct task;

enum task_state { TASK_READY = 2, TASK_BEFORE = 3, TASK_RUNNING = 4, TASK_AFTER = 5, TASK_DONE = 6 };
constexpr uint32_t TASKPOOL_OWNS_DATA = 0x1;

using task_callback = void (*)(mission*, task*);

struct task {
  task* next;
  task* previous;
  struct mission* mission;
  uint32_t flags;
  void* data;
  int state;
  intptr_t words[3];  // free for the callbacks
};

struct mission {
  mission* next;
  mission* previous;
  task* first_task;
  task* last_task;
  mission_controller* pool;
  char name[32];
  int total, running, done;
  uint32_t flags;
  void* data;
  task_callback before;  // with the pool's lock held
  task_callback run;     // without
  task_callback after;   // with
};

// Outside 1 to 1024 runners: one.
ZT_API mission_controller* mission_controller_create(int runners);
ZT_API int mission_controller_destroy(mission_controller* pool);  // 1 while missions are attached
// The program's own pool.
ZT_API int taskpool_init(int workers);
ZT_API int taskpool_exit();

ZT_API mission* mission_create(const char* name);
ZT_API task* task_create();
ZT_API int mission_attach(mission* mission, mission_controller* pool);  // null: the program's own
ZT_API int task_attach(task* task, mission* mission);
ZT_API int mission_totop(mission* mission, mission_controller* pool);
ZT_API int task_totop(task* task, mission* mission);
// Until all tasks are done; the mission is then detached. -1 when it is not attached, as for detach.
ZT_API int mission_wait(mission* mission);
ZT_API int mission_detach(mission* mission);
ZT_API mission* mission_controller_wait_any(mission_controller* pool);
ZT_API int mission_controller_wait_all(mission_controller* pool, int free_missions);
// For what is not attached; anything else is left alone with a message.
ZT_API void mission_destroy(mission* mission);
ZT_API void task_destroy(task* task);
