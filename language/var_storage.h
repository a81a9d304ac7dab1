// Memory for the variable tree. Only its own files include this.
#pragma once

#include <cstdint>
#include <cstdlib>

struct var_scope;
struct varentry;

// Records that come and go by the thousand a second: a list of free ones, filled by the chunk. Under the
// address sanitizer every record is an allocation of its own, so that a use after its end is found.
template <typename Record>
class recycler {
 public:
  Record* take() {
#ifndef __SANITIZE_ADDRESS__
    if (!free_ && !refill()) return nullptr;
    node* taken = free_;
    free_ = taken->next;
    return reinterpret_cast<Record*>(taken);
#else
    return static_cast<Record*>(aligned_alloc(alignment, size));
#endif
  }

  void give(Record* record) {
#ifndef __SANITIZE_ADDRESS__
    node* given = reinterpret_cast<node*>(record);
    given->next = free_;
    free_ = given;
#else
    free(record);
#endif
  }

 private:
  struct node {
    node* next;
  };
  static constexpr size_t alignment = alignof(Record) < 16 ? 16 : alignof(Record);
  static constexpr size_t size = (sizeof(Record) + alignment - 1) / alignment * alignment;
  static constexpr size_t per_chunk = 128;

  // Chunks stay for the life of the program.
  bool refill() {
    char* chunk = static_cast<char*>(aligned_alloc(alignment, size * per_chunk));
    if (!chunk) return false;
    for (size_t i = per_chunk; i-- > 0;) give(reinterpret_cast<Record*>(chunk + i * size));
    return true;
  }

  node* free_ = nullptr;
};

varentry* allocate_entry();  // void and without a name yet, or null
void free_entry(varentry* entry);
void set_entry_name(varentry* entry, const char* name);  // cut to what fits, with its hash

void hold_scope(var_scope* scope);  // null is fine, here and below
void release_scope(var_scope* scope);
void point_at_scope(varentry* scopeptr, var_scope* scope);

constexpr uint32_t VAR_BORROWS_SCOPE = 0x8;  // a struct or array whose scope is another's

// Lives in each step down a tree: scripts can nest structs deeper than the stack bears.
class nesting {
 public:
  nesting() { ++depth_; }
  ~nesting() { --depth_; }
  nesting(const nesting&) = delete;
  nesting& operator=(const nesting&) = delete;
  bool too_deep() const { return depth_ > 1000; }

 private:
  static inline thread_local int depth_ = 0;
};
