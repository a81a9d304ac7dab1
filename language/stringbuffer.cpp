#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "language/reply.h"

constexpr int buffer_step = 4096;

static int grow(tcp_stringbuffer* buffer, int more) {
  if (more < 0 || buffer->capacity > INT32_MAX - more) return 1;
  auto* data = static_cast<char*>(realloc(buffer->data, static_cast<size_t>(buffer->capacity) + more));
  if (!data) return 1;
  buffer->data = data;
  buffer->capacity += more;
  return 0;
}

int tcp_stringbuffer_alloc(tcp_stringbuffer* buffer) {
  tcp_stringbuffer_alloc_null(buffer);
  return grow(buffer, buffer_step);
}

int tcp_stringbuffer_alloc_null(tcp_stringbuffer* buffer) {
  *buffer = {};
  return 0;
}

void tcp_stringbuffer_free(tcp_stringbuffer* buffer) {
  free(buffer->data);
  *buffer = {};
}

// Doubles a large buffer, so that output in many small pieces is not copied over and over.
int tcp_stringbuffer_enlarge_to_hold(tcp_stringbuffer* buffer, int more) {
  if (more < 0) return 1;
  if (more < buffer->capacity - buffer->length) return 0;
  return more < buffer->capacity && grow(buffer, buffer->capacity) == 0 ? 0 : grow(buffer, more);
}

int tcp_stringbuffer_enlarge_if_full(tcp_stringbuffer* buffer) {
  return buffer->length < buffer->capacity ? 0 : grow(buffer, buffer_step);
}

int tcp_stringbuffer_nextdataset(tcp_stringbuffer* buffer) {
  if (buffer->consumed < 0 || buffer->consumed > buffer->length) {
    fprintf(stderr, "Aiee: error in tcp_stringbuffer_nextdataset(); %d not in 0-%d\n", buffer->consumed,
            buffer->length);
    return 1;
  }
  buffer->length -= buffer->consumed;
  memmove(buffer->data, buffer->data + buffer->consumed, buffer->length);
  return 0;
}
