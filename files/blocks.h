// The voxel data behind a file's header, in blocks that fit into the cache.
#pragma once

#include <cstddef>
#include <cstdio>
#include <functional>

constexpr size_t block_bytes = 256 << 10;

// Gets `count` elements, the first of which is number `first`, in a buffer of its own.
using block_body = std::function<void(void* elements, size_t first, size_t count)>;

bool is_plain_file(FILE* stream);

// False when the rest of a plain file is shorter, or nothing can be that long: to ask before making room.
bool stream_may_hold(FILE* stream, size_t bytes);

// Hands all elements to the body, in any order and from several workers at once when the stream is a plain
// file. False when the data ends early; of a plain file nothing was read then.
[[nodiscard]] bool read_blocks(FILE* stream, size_t element_size, size_t elements, const char* title,
                               const block_body& body);
// Has the body fill the blocks, in order. False as soon as writing fails.
[[nodiscard]] bool write_blocks(FILE* stream, size_t element_size, size_t elements, const char* title,
                                const block_body& body);

// Calls body(plane, offset, count, done) for the pieces of a run of elements that lie in one plane each;
// `done` elements of the run lie before the piece.
template <class Body>
void split_into_planes(size_t plane_elements, size_t first, size_t count, Body&& body) {
  for (size_t done = 0; done < count;) {
    const size_t offset = (first + done) % plane_elements;
    const size_t piece = std::min(count - done, plane_elements - offset);
    body((first + done) / plane_elements, offset, piece, done);
    done += piece;
  }
}
