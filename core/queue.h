// Two bounded containers of fixed-size records: a ring queue and a max-heap. They copy records in and out,
// allocate nothing after their creation and take no lock. Functions return 0, or 1 when the container is full
// or empty, or has no such entry.
#pragma once

#include <cstddef>

#include "core/export.h"

struct queue {
  int record_size = 0;
  int capacity = 0;  // at most capacity - 1 records are queued
  int count = 0;
  char* begin = nullptr;
  char* end = nullptr;
  char* write = nullptr;
  char* read = nullptr;
  const char* name = nullptr;
};
ZT_API int queue_create(queue* queue, int record_size, int capacity, const char* name);
ZT_API int queue_enqueue(queue* queue, const void* record);
ZT_API int queue_dequeue(queue* queue, void* record);
ZT_API int queue_peek(const queue* queue, void* record);
// 1 when such a record is queued, compared byte for byte.
ZT_API int queue_search(const queue* queue, const void* record);
ZT_API int queue_get_maxsize(const queue* queue);
ZT_API int queue_get_cursize(const queue* queue);
ZT_API int queue_destroy(queue* queue);

struct pqueue {
  int record_size = 0;
  int capacity = 0;
  int count = 0;
  char* records = nullptr;
  char* swap = nullptr;
  double* weights = nullptr;
  const char* name = nullptr;
};
ZT_API int pqueue_create(pqueue* queue, int record_size, int capacity, const char* name);
ZT_API int pqueue_enqueue(pqueue* queue, double weight, const void* record);
// The entry of the largest weight; a null output is left out.
ZT_API int pqueue_dequeue(pqueue* queue, double* weight, void* record);
ZT_API int pqueue_peek(const pqueue* queue, double* weight, void* record);
// By heap index, from 0 to the current size - 1, in no particular order but the first.
ZT_API int pqueue_get_entry(const pqueue* queue, int index, double* weight, void* record);
ZT_API int pqueue_update_weight(pqueue* queue, int index, double weight);
ZT_API int pqueue_get_maxsize(const pqueue* queue);
ZT_API int pqueue_get_currsize(const pqueue* queue);
ZT_API int pqueue_destroy(pqueue* queue);
