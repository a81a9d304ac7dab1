#include "core/big_memory.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "tests/support/temporary_file.h"

TEST_CASE("big blocks start as zeros and keep their leading bytes when they change size") {
  const size_t sizes[] = {1, 4096, 130 << 10, 700001, (2 << 20) - 1, 2 << 20, (5 << 20) + 3, 9 << 20};
  for (const size_t before : sizes) {
    for (const size_t after : sizes) {
      CAPTURE(before);
      CAPTURE(after);
      auto* block = static_cast<unsigned char*>(big_alloc(before));
      REQUIRE(block);
      CHECK(std::all_of(block, block + before, [](unsigned char c) { return c == 0; }));
      for (size_t i = 0; i < before; ++i) block[i] = static_cast<unsigned char>(i * 7);
      block = static_cast<unsigned char*>(big_realloc(block, before, after));
      REQUIRE(block);
      size_t wrong = 0;
      for (size_t i = 0; i < std::min(before, after); ++i)
        wrong += block[i] != static_cast<unsigned char>(i * 7);
      CHECK(wrong == 0);
      std::memset(block, 1, after);
      big_free(block, after);
    }
  }
}

TEST_CASE("blocks that share pages keep to themselves, and are zeros when they come back") {
  constexpr size_t size = 1500000;
  std::vector<unsigned char*> blocks(100);
  for (int round = 0; round < 3; ++round) {
    for (size_t i = 0; i < blocks.size(); i += round + 1) {
      if (round > 0) big_free(blocks[i], size);
      blocks[i] = static_cast<unsigned char*>(big_alloc(size));
      REQUIRE(blocks[i]);
      CHECK(std::count(blocks[i], blocks[i] + size, 0) == size);
      std::memset(blocks[i], static_cast<int>(i) + 1, size);
    }
    for (size_t i = 0; i < blocks.size(); ++i) CHECK(std::count(blocks[i], blocks[i] + size, i + 1) == size);
  }
  for (unsigned char* const block : blocks) big_free(block, size);
}

TEST_CASE("scratch of the same size is handed out again") {
  void* first = nullptr;
  {
    scratch<int> buffer(1 << 20);
    buffer[(1 << 20) - 1] = 5;
    first = buffer.data();
  }
  scratch<int> again(1 << 20);
  CHECK(again.data() == first);
}

TEST_CASE("more memory than the machine has is refused") { CHECK(big_alloc(size_t{1} << 45) == nullptr); }

TEST_CASE("a container or a service has no more memory than its groups leave") {
  const temporary_folder folder;
  const auto write = [&](const std::string& path, const std::string& text) {
    std::filesystem::create_directories(std::filesystem::path(folder.path(path)).parent_path());
    folder.write(path, text + "\n");
  };
  write("a/memory.max", "1000");
  write("a/memory.current", "900");
  write("a/memory.stat", "anon 400\ninactive_file 200\nactive_file 50");
  write("a/b/memory.max", "max");
  write("a/b/memory.current", "500");
  write("full/memory.max", "1000");
  write("full/memory.current", "1001");
  write("memory/memory.limit_in_bytes", "2000");
  write("memory/memory.usage_in_bytes", "700");
  write("memory/memory.stat", "inactive_file 1\ntotal_inactive_file 100\ntotal_active_file 10");
  const struct {
    const char* groups;
    size_t left;
  } cases[] = {{"0::/a", 350},     {"0::/a/b", 350}, {"0::/full", 0},
               {"0::/", SIZE_MAX}, {"", SIZE_MAX},   {"5:cpu:/a\n4:memory:/out/of/sight\n0::/", 1410}};
  for (const auto& each : cases) {
    CAPTURE(each.groups);
    write("groups", each.groups);
    CHECK(big_left_by_groups(folder.path("groups"), folder.path()) == each.left);
  }
}
