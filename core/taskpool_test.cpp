#include "core/taskpool.h"

#include <doctest/doctest.h>

#include <atomic>
#include <cstdlib>
#include <stdexcept>
#include <string>

namespace {

// The payload is a letter; what ran is collected in the mission's data.
void add_task(mission* where, char letter) {
  task* added = task_create();
  added->words[0] = letter;
  task_attach(added, where);
}

mission* lettered_mission(std::string* order, const char* letters) {
  mission* result = mission_create("letters");
  result->data = order;
  result->after = [](mission* done, task* letter) {
    *static_cast<std::string*>(done->data) += static_cast<char>(letter->words[0]);
  };
  for (const char* letter = letters; *letter; ++letter) add_task(result, *letter);
  return result;
}

}  // namespace

TEST_CASE("missions run in order, and the one on top first") {
  mission_controller* pool = mission_controller_create(1);
  std::string order;
  // Keeps the only runner busy while the others arrive.
  static std::atomic<bool> go;
  go = false;
  mission* gate = lettered_mission(&order, "-");
  gate->run = [](mission*, task*) { go.wait(false); };
  mission* first = lettered_mission(&order, "abc");
  mission* second = lettered_mission(&order, "xyz");
  for (mission* each : {gate, first, second}) mission_attach(each, pool);
  mission_totop(second, pool);
  task_totop(second->last_task, second);
  CHECK(mission_controller_destroy(pool) == 1);  // not with missions attached
  go = true;
  go.notify_all();
  CHECK(mission_wait(first) == 0);
  CHECK(mission_wait(first) == -1);
  mission_destroy(first);
  CHECK(mission_controller_wait_all(pool, 1) == 2);
  const bool gate_first = order == "-zxyabc";
  const bool second_first = order == "zxy-abc";  // the runner had not started yet
  CHECK((gate_first || second_first));
  CHECK(mission_controller_destroy(pool) == 0);
}

TEST_CASE("many runners do every task once, also those that fail or add others") {
  REQUIRE(taskpool_init(4) == 0);
  mission* work = mission_create("a name that is longer than its thirty-one characters");
  CHECK(std::string(work->name).size() == 31);
  static std::atomic<int> sum;
  sum = 0;
  work->run = [](mission* mission, task* task) {
    sum += *static_cast<int*>(task->data);
    if (*static_cast<int*>(task->data) == 100) add_task(mission, 0);
    if (sum % 3 == 0) throw std::runtime_error("test");
  };
  work->before = [](mission*, task* task) {
    if (task->data) return;
    task->data = calloc(1, sizeof(int));
    task->flags = TASKPOOL_OWNS_DATA;
  };
  mission_attach(work, nullptr);
  for (int i = 1; i <= 100; ++i) {
    task* added = task_create();
    added->data = new (malloc(sizeof(int))) int(i);
    added->flags = TASKPOOL_OWNS_DATA;
    task_attach(added, work);
  }
  CHECK(mission_wait(work) == 0);
  CHECK(sum == 5050);
  CHECK(work->done == 101);
  mission_destroy(work);
  CHECK(taskpool_exit() == 0);
  CHECK(taskpool_exit() == 1);
}
