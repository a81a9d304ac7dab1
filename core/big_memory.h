// Large blocks: zeros on huge pages, touched first by the workers that will use them.
//
// The first touch of a large block on small pages costs more than most filters, so volumes and scratch
// buffers come from here. Scratch goes back to a small cache and is handed out again without new pages.
#pragma once

#include <cstddef>
#include <memory>
#include <string>

#include "core/export.h"

// Is that much memory left to the program? Touching pages that it does not get would end it, so ask before
// taking many blocks; big_alloc itself asks for its one.
bool big_fits(size_t bytes);
// What the control groups of a container or a service leave it, by the list of its groups and the folder
// where they are mounted. SIZE_MAX without a limit.
size_t big_left_by_groups(const std::string& groups, const std::string& mounted);
// Zeroed, aligned to 64 bytes at least; null when memory is short. Untouched pages cost no memory until
// somebody writes to them.
void* big_alloc(size_t bytes, bool touch = true);
void big_free(void* block, size_t bytes);
// Keeps the leading bytes; what is new is not cleared. Null (the block stays) when memory is short. Between
// two sizes from `big_page` on nothing is copied, and making a block smaller does not fail.
constexpr size_t big_page = size_t{2} << 20;
void* big_realloc(void* block, size_t old_bytes, size_t new_bytes);

// While one lives, the fields of this thread's new volumes take memory only as their voxels arrive: for data
// of which there may be less than its header promises. All voxels must then be written, since new fields are
// zero whatever their kind begins with.
class memory_on_arrival {
 public:
  explicit memory_on_arrival(bool wanted);
  ~memory_on_arrival();
  memory_on_arrival(const memory_on_arrival&) = delete;
  memory_on_arrival& operator=(const memory_on_arrival&) = delete;
  static bool wanted();

 private:
  bool before_;
};

ZT_API_CLASS void* scratch_take(size_t bytes);  // throws std::bad_alloc
ZT_API_CLASS void scratch_give(void* block, size_t bytes);

// Not cleared, and kept for the next command when it ends.
template <class T>
class scratch {
 public:
  explicit scratch(size_t count) : bytes_(count * sizeof(T)), data_(static_cast<T*>(scratch_take(bytes_))) {}
  ~scratch() { scratch_give(data_, bytes_); }
  scratch(const scratch&) = delete;
  scratch& operator=(const scratch&) = delete;
  T* data() const { return data_; }
  T& operator[](size_t i) const { return data_[i]; }

 private:
  size_t bytes_;
  T* data_;
};
