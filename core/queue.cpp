#include "core/queue.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

char* next_slot(const queue* queue, char* slot) {
  slot += queue->record_size;
  return slot == queue->end ? queue->begin : slot;
}

char* record_at(const pqueue* queue, int index) {
  return queue->records + static_cast<size_t>(index) * queue->record_size;
}

// Copies a heap entry to another place.
void move_entry(pqueue* queue, int to, int from) {
  memcpy(record_at(queue, to), record_at(queue, from), queue->record_size);
  queue->weights[to] = queue->weights[from];
}

// The record in the swap buffer goes to the free place at the index, or up or down from there to where the
// heap order wants it.
void settle(pqueue* queue, int index, double weight) {
  while (index > 0 && queue->weights[(index - 1) / 2] < weight) {
    move_entry(queue, index, (index - 1) / 2);
    index = (index - 1) / 2;
  }
  for (int child; (child = 2 * index + 1) < queue->count; index = child) {
    if (child + 1 < queue->count && queue->weights[child + 1] >= queue->weights[child]) ++child;
    if (!(weight < queue->weights[child])) break;
    move_entry(queue, index, child);
  }
  memcpy(record_at(queue, index), queue->swap, queue->record_size);
  queue->weights[index] = weight;
}

}  // namespace

int queue_create(queue* queue, int record_size, int capacity, const char* name) {
  *queue = {.record_size = record_size, .capacity = capacity, .name = name};
  if (record_size <= 0 || capacity <= 0) return 1;
  const size_t bytes = static_cast<size_t>(record_size) * capacity;
  queue->begin = queue->write = queue->read = static_cast<char*>(malloc(bytes));
  if (!queue->begin) return 1;
  queue->end = queue->begin + bytes;
  return 0;
}

int queue_enqueue(queue* queue, const void* record) {
  char* next = next_slot(queue, queue->write);
  if (next == queue->read) {
    fprintf(stderr, "Queue %s overflowed ! Dropping data !\n", queue->name);
    return 1;
  }
  memcpy(queue->write, record, queue->record_size);
  queue->write = next;
  ++queue->count;
  return 0;
}

int queue_dequeue(queue* queue, void* record) {
  if (queue_peek(queue, record) != 0) return 1;
  queue->read = next_slot(queue, queue->read);
  --queue->count;
  return 0;
}

int queue_peek(const queue* queue, void* record) {
  if (queue->count == 0) return 1;
  memcpy(record, queue->read, queue->record_size);
  return 0;
}

int queue_search(const queue* queue, const void* record) {
  for (char* slot = queue->read; slot != queue->write; slot = next_slot(queue, slot))
    if (memcmp(slot, record, queue->record_size) == 0) return 1;
  return 0;
}

int queue_get_maxsize(const queue* queue) { return queue->capacity; }

int queue_get_cursize(const queue* queue) { return queue->count; }

int queue_destroy(queue* queue) {
  free(queue->begin);
  *queue = {.name = queue->name};
  return 0;
}

int pqueue_create(pqueue* queue, int record_size, int capacity, const char* name) {
  *queue = {.record_size = record_size, .capacity = capacity, .name = name};
  if (record_size <= 0 || capacity <= 0) return 1;
  queue->records = static_cast<char*>(malloc(static_cast<size_t>(record_size) * capacity));
  queue->swap = static_cast<char*>(malloc(record_size));
  queue->weights = static_cast<double*>(malloc(sizeof(double) * capacity));
  if (queue->records && queue->swap && queue->weights) return 0;
  pqueue_destroy(queue);
  return 1;
}

int pqueue_enqueue(pqueue* queue, double weight, const void* record) {
  if (queue->count >= queue->capacity) return 1;
  memcpy(queue->swap, record, queue->record_size);
  settle(queue, queue->count++, weight);
  return 0;
}

int pqueue_dequeue(pqueue* queue, double* weight, void* record) {
  if (pqueue_peek(queue, weight, record) != 0) return 1;
  const int last = --queue->count;
  if (last == 0) return 0;
  memcpy(queue->swap, record_at(queue, last), queue->record_size);
  settle(queue, 0, queue->weights[last]);
  return 0;
}

int pqueue_peek(const pqueue* queue, double* weight, void* record) {
  return pqueue_get_entry(queue, 0, weight, record);
}

int pqueue_get_entry(const pqueue* queue, int index, double* weight, void* record) {
  if (index < 0 || index >= queue->count) return 1;
  if (weight) *weight = queue->weights[index];
  if (record) memcpy(record, record_at(queue, index), queue->record_size);
  return 0;
}

int pqueue_update_weight(pqueue* queue, int index, double weight) {
  if (index < 0 || index >= queue->count) return 1;
  memcpy(queue->swap, record_at(queue, index), queue->record_size);
  settle(queue, index, weight);
  return 0;
}

int pqueue_get_maxsize(const pqueue* queue) { return queue->capacity; }

int pqueue_get_currsize(const pqueue* queue) { return queue->count; }

int pqueue_destroy(pqueue* queue) {
  free(queue->records);
  free(queue->swap);
  free(queue->weights);
  *queue = {.name = queue->name};
  return 0;
}
