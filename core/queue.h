// Two bounded containers of fixed-size records: a ring queue and a max-heap.
#pragma once

#include <cstddef>

#include "core/export.h"

struct queue {
  int record_size;
  int capacity;  // at most capacity - 1 records are queued
  int count;
  char* begin;
  char* end;
  char* write;
  char* read;
  const char* name;
};
ZT_API int queue_create(queue* queue, int record_size, int capacity, const char* name);
ZT_API int queue_enqueue(queue* queue, const void* record);
ZT_API int queue_dequeue(queue* queue, void* record);
ZT_API int queue_peek(const queue* queue, void* record);
ZT_API int queue_search(const queue* queue, const void* record);
ZT_API int queue_get_maxsize(const queue* queue);
ZT_API int queue_get_cursize(const queue* queue);
ZT_API int queue_destroy(queue* queue);

struct pqueue {
  int record_size;
  int capacity;
  int count;
  char* records;
  char* swap;
  double* weights;
  const char* name;
};
ZT_API int pqueue_create(pqueue* queue, int record_size, int capacity, const char* name);
ZT_API int pqueue_enqueue(pqueue* queue, double weight, const void* record);
ZT_API int pqueue_dequeue(pqueue* queue, double* weight, void* record);
ZT_API int pqueue_peek(const pqueue* queue, double* weight, void* record);
ZT_API int pqueue_get_entry(const pqueue* queue, int index, double* weight, void* record);
ZT_API int pqueue_update_weight(pqueue* queue, int index, double weight);
ZT_API int pqueue_get_maxsize(const pqueue* queue);
ZT_API int pqueue_get_currsize(const pqueue* queue);
ZT_API int pqueue_destroy(pqueue* queue);
