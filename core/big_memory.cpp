#include "core/big_memory.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <mutex>
#include <new>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/parallel.h"

namespace {

size_t rounded(size_t bytes, size_t unit) { return (bytes + unit - 1) / unit * unit; }

// The number behind the name that begins a line of the file.
std::optional<size_t> number_in(const std::string& path, std::string_view name = "") {
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    size_t number = 0;
    if (line.starts_with(name) && std::sscanf(line.c_str() + name.size(), "%zu", &number) == 1) return number;
  }
  return {};
}

}  // namespace

size_t big_left_by_groups(const std::string& groups, const std::string& mounted) {
  struct version {
    std::string_view name;  // in the list of groups
    const char *folder, *limit, *used, *cached[2];
  };
  static constexpr version versions[] = {
      {"", "", "memory.max", "memory.current", {"inactive_file ", "active_file "}},
      {"memory",
       "/memory",
       "memory.limit_in_bytes",
       "memory.usage_in_bytes",
       {"total_inactive_file ", "total_active_file "}}};
  size_t left = SIZE_MAX;
  std::ifstream list(groups);
  for (std::string number, name, group;
       std::getline(std::getline(std::getline(list, number, ':'), name, ':'), group);) {
    for (const version& each : versions) {
      if (name != each.name) continue;
      // Each group around it has a limit, too. In a container the outer ones are out of sight.
      for (std::string inner = group;; inner.erase(inner.rfind('/'))) {
        const std::string folder = mounted + each.folder + inner + "/";
        const auto limit = number_in(folder + each.limit), used = number_in(folder + each.used);
        if (limit && used) {
          size_t free = *limit - std::min(*limit, *used);
          for (const char* cached : each.cached)
            free += number_in(folder + "memory.stat", cached).value_or(0);
          left = std::min(left, free);
        }
        if (inner.find('/') == std::string::npos) break;
      }
    }
  }
  return left;
}

bool big_fits(size_t bytes) {
  if (bytes < (size_t{64} << 20)) return true;
  const size_t machine = number_in("/proc/meminfo", "MemAvailable:").value_or(SIZE_MAX / 1024) * 1024;
  const size_t available = std::min(machine, big_left_by_groups("/proc/self/cgroup", "/sys/fs/cgroup"));
  return bytes < available - available / 32;
}

namespace {

// Address space aligned to a huge page, its pages still untouched.
void* reserve_pages(size_t length) {
  const size_t reserved = length + big_page;
  void* raw =
      mmap(nullptr, reserved, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (raw == MAP_FAILED) return nullptr;
  char* const begin = static_cast<char*>(raw);
  const auto address = reinterpret_cast<size_t>(begin);
  char* const aligned = begin + (rounded(address, big_page) - address);
  if (aligned > begin) munmap(begin, aligned - begin);
  if (aligned + length < begin + reserved) munmap(aligned + length, begin + reserved - (aligned + length));
  madvise(aligned, length, MADV_HUGEPAGE);
  return aligned;
}

class scratch_cache {
 public:
  void* take(size_t length) {
    const std::lock_guard guard(mutex_);
    for (auto block = blocks_.begin(); block != blocks_.end(); ++block) {
      if (block->second != length) continue;
      void* found = block->first;
      blocks_.erase(block);
      return found;
    }
    return nullptr;
  }
  // False when there was nothing to give back to the system.
  bool clear() {
    const std::lock_guard guard(mutex_);
    const bool any = !blocks_.empty();
    for (const auto& [address, length] : blocks_) munmap(address, length);
    blocks_.clear();
    return any;
  }
  // Keeps the latest few blocks, within a bound; the rest goes back to the system.
  void give(void* address, size_t length) {
    const std::lock_guard guard(mutex_);
    blocks_.emplace_back(address, length);
    size_t kept = 0;
    for (const auto& block : blocks_) kept += block.second;
    while (kept > limit) {
      kept -= blocks_.front().second;
      munmap(blocks_.front().first, blocks_.front().second);
      blocks_.erase(blocks_.begin());
    }
  }

 private:
  static constexpr size_t limit = size_t{96} << 20;
  std::mutex mutex_;
  std::vector<std::pair<void*, size_t>> blocks_;  // oldest first
};

scratch_cache& cache() {
  static scratch_cache instance;
  return instance;
}

void* map_pages(size_t bytes) {
  const auto map = [=] { return big_fits(bytes) ? reserve_pages(rounded(bytes, big_page)) : nullptr; };
  void* const pages = map();
  return !pages && cache().clear() ? map() : pages;
}

// Faults all pages in with every worker at once: the kernel clears them, which is most of the price.
void touch_pages(char* block, size_t bytes) {
  const auto pages = static_cast<int64_t>(rounded(bytes, big_page) / big_page);
  parallel_slabs(pages, [&](int64_t first, int64_t last, int) {
    for (int64_t page = first; page < last; ++page) {
      *reinterpret_cast<volatile char*>(block + page * big_page) = 0;
    }
  });
}

// Blocks of less than a huge page, many of which share one: a series has a plane for each of its pictures,
// and on small pages their first touch takes longer than anything that is done with them.
class shared_pages {
 public:
  static constexpr size_t least = size_t{128} << 10;

  // Cleared; null when memory is short.
  void* take(size_t bytes, bool touch) {
    const size_t slot = slot_for(bytes);
    char* block = nullptr;
    bool is_new = false;
    {
      const std::lock_guard guard(mutex_);
      auto found = with_room_.find(slot);
      if (found == with_room_.end()) {
        char* const begin =
            big_fits(region_bytes) ? static_cast<char*>(reserve_pages(region_bytes)) : nullptr;
        if (!begin) return nullptr;
        found = with_room_.emplace(slot, begin);
        regions_[begin].slot = slot;
      }
      region& from = regions_[found->second];
      is_new = from.returned.empty();
      block = is_new ? found->second + from.begun++ * slot : from.returned.back();
      if (!is_new) from.returned.pop_back();
      if (from.is_full()) with_room_.erase(found);
    }
    if (!is_new) std::memset(block, 0, bytes);
    if (is_new && touch) {
      for (char* const end : {block, block + bytes - 1}) *static_cast<volatile char*>(end) = 0;
    }
    return block;
  }

  void give(void* block) {
    const std::lock_guard guard(mutex_);
    const auto found = std::prev(regions_.upper_bound(static_cast<char*>(block)));
    auto& [begin, home] = *found;
    if (home.is_full()) with_room_.emplace(home.slot, begin);
    home.returned.push_back(static_cast<char*>(block));
    if (home.returned.size() < home.begun) return;
    const auto [first, last] = with_room_.equal_range(home.slot);
    with_room_.erase(std::find_if(first, last, [&](const auto& entry) { return entry.second == begin; }));
    munmap(begin, region_bytes);
    regions_.erase(found);
  }

 private:
  static constexpr size_t region_bytes = 32 * big_page;  // pages that nobody touches cost nothing

  struct region {
    size_t slot = 0, begun = 0;  // the bytes of each block, and how many were ever in use
    std::vector<char*> returned;
    bool is_full() const { return returned.empty() && (begun + 1) * slot > region_bytes; }
  };

  // Few sizes, at most an eighth too large.
  static size_t slot_for(size_t bytes) { return rounded(bytes, std::bit_floor(bytes) / 8); }

  std::mutex mutex_;
  std::map<char*, region> regions_;         // by where they begin
  std::multimap<size_t, char*> with_room_;  // by the size of their blocks
};

// Never destroyed: fields may be.
shared_pages& small_blocks() {
  static shared_pages& instance = *new shared_pages;
  return instance;
}

}  // namespace

static thread_local bool on_arrival = false;
memory_on_arrival::memory_on_arrival(bool wanted) : before_(std::exchange(on_arrival, wanted)) {}
memory_on_arrival::~memory_on_arrival() { on_arrival = before_; }
bool memory_on_arrival::wanted() { return on_arrival; }

void* big_alloc(size_t bytes, bool touch) {
  if (bytes < big_page) {
    if (bytes >= shared_pages::least) return small_blocks().take(bytes, touch);
    void* block = std::aligned_alloc(64, rounded(std::max<size_t>(bytes, 1), 64));
    if (block) std::memset(block, 0, bytes);
    return block;
  }
  void* block = map_pages(bytes);
  if (block && touch) touch_pages(static_cast<char*>(block), bytes);
  return block;
}

void big_free(void* block, size_t bytes) {
  if (!block) return;
  if (bytes >= big_page) {
    munmap(block, rounded(bytes, big_page));
  } else if (bytes >= shared_pages::least) {
    small_blocks().give(block);
  } else {
    std::free(block);
  }
}

// The pages move to a larger place as they are.
static void* grow_mapping(void* block, size_t old_length, size_t new_length) {
  void* const room = big_fits(new_length - old_length) ? reserve_pages(new_length) : nullptr;
  if (!room) return nullptr;
  void* const grown = mremap(block, old_length, new_length, MREMAP_MAYMOVE | MREMAP_FIXED, room);
  if (grown == MAP_FAILED) {
    munmap(room, new_length);
    return nullptr;
  }
  touch_pages(static_cast<char*>(grown) + old_length, new_length - old_length);
  return grown;
}

void* big_realloc(void* block, size_t old_bytes, size_t new_bytes) {
  if (!block) return big_alloc(new_bytes);
  if (old_bytes >= big_page && new_bytes >= big_page) {
    const size_t old_length = rounded(old_bytes, big_page), new_length = rounded(new_bytes, big_page);
    if (new_length > old_length) return grow_mapping(block, old_length, new_length);
    if (new_length < old_length) munmap(static_cast<char*>(block) + new_length, old_length - new_length);
    return block;
  }
  void* const moved = big_alloc(new_bytes);
  if (!moved) return nullptr;
  std::memcpy(moved, block, std::min(old_bytes, new_bytes));
  big_free(block, old_bytes);
  return moved;
}

void* scratch_take(size_t bytes) {
  const size_t length = rounded(std::max<size_t>(bytes, 1), big_page);
  void* block = cache().take(length);
  if (!block) {
    block = map_pages(length);
    if (!block) throw std::bad_alloc();
    touch_pages(static_cast<char*>(block), length);
  }
  return block;
}

void scratch_give(void* block, size_t bytes) {
  cache().give(block, rounded(std::max<size_t>(bytes, 1), big_page));
}
