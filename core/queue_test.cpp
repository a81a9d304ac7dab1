#include "core/queue.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

TEST_CASE("the ring queue keeps order and refuses what does not fit") {
  queue ring;
  REQUIRE(queue_create(&ring, sizeof(int), 4, "test") == 0);
  int out = -1;
  int next_in = 0;
  int next_out = 0;
  for (int round = 0; round < 10; ++round) {  // wraps several times
    while (queue_get_cursize(&ring) < 3) queue_enqueue(&ring, &next_in), ++next_in;
    CHECK(queue_enqueue(&ring, &next_in) == 1);
    const int absent = next_in;
    const int present = next_in - 1;
    CHECK(queue_search(&ring, &present) == 1);
    CHECK(queue_search(&ring, &absent) == 0);
    for (int i = 0; i < 2; ++i) {
      CHECK(queue_dequeue(&ring, &out) == 0);
      CHECK(out == next_out++);
    }
  }
  CHECK(queue_dequeue(&ring, &out) == 0);
  CHECK(queue_dequeue(&ring, &out) == 1);
  CHECK(queue_peek(&ring, &out) == 1);
  queue_destroy(&ring);
  CHECK(queue_create(&ring, 1 << 30, -1, "test") == 1);
}

TEST_CASE("the heap hands out the largest weight first") {
  pqueue heap;
  REQUIRE(pqueue_create(&heap, sizeof(int), 100, "test") == 0);
  double weight = -1;
  int record = -1;
  CHECK(pqueue_dequeue(&heap, &weight, &record) == 1);
  CHECK(weight == -1);

  std::mt19937 random(1);
  std::vector<int> expected;
  for (int i = 0; i < 100; ++i) {
    record = static_cast<int>(random() % 50);
    REQUIRE(pqueue_enqueue(&heap, record, &record) == 0);
    expected.push_back(record);
  }
  CHECK(pqueue_enqueue(&heap, 1000, &record) == 1);
  for (int i = 0; i < 40; ++i) {  // new weights up and down
    const int index = static_cast<int>(random() % 100);
    pqueue_get_entry(&heap, index, nullptr, &record);
    REQUIRE(pqueue_update_weight(&heap, index, record + 100) == 0);
    if (i % 2) continue;
    pqueue_get_entry(&heap, 0, nullptr, &record);
    pqueue_update_weight(&heap, 0, record);
  }
  expected.clear();
  for (int i = 0; i < 100; ++i) {
    pqueue_get_entry(&heap, i, &weight, nullptr);
    expected.push_back(static_cast<int>(weight));
  }
  std::sort(expected.rbegin(), expected.rend());
  std::vector<int> found;
  while (pqueue_dequeue(&heap, &weight, &record) == 0) {
    found.push_back(static_cast<int>(weight));
    CHECK(static_cast<int>(weight) % 100 == record);
  }
  CHECK(found == expected);
  CHECK(pqueue_update_weight(&heap, 0, 1) == 1);
  pqueue_destroy(&heap);
}
