#include "processing/simple_points.h"

#include <array>
#include <bit>
#include <cstdio>
#include <memory>

#include "core/file_access.h"
#include "core/waitbar.h"
#include "processing/neighbours.h"

namespace {

constexpr const char* file_name = "syndromes.dat";
constexpr uint32_t configurations = 1U << 26, table_bytes = configurations / 8;
constexpr int64_t removable = 25985144;  // a check for files that were damaged

// What the cells of a set touch, itself included, among the 26 around a voxel.
class neighbourhood {
 public:
  explicit neighbourhood(bool over_corners) {
    for (int i = 0; i < 26; ++i) {
      uint32_t near = 0;
      for (int j = 0; j < 26; ++j) {
        const voxel_position &a = all_neighbours[i], &b = all_neighbours[j];
        const int x = a.x - b.x, y = a.y - b.y, z = a.z - b.z, distance = x * x + y * y + z * z;
        const bool touches = over_corners ? x * x <= 1 && y * y <= 1 && z * z <= 1 : distance <= 1;
        near |= static_cast<uint32_t>(touches) << j;
      }
      for (uint32_t set = 0; set < half; ++set) {
        if (i < 13 ? set >> i & 1 : 0) low_[set] |= near;
        if (i >= 13 ? set >> (i - 13) & 1 : 0) high_[set] |= near;
      }
    }
  }

  // The part of a set that is connected with one of its cells.
  uint32_t connected(uint32_t set, uint32_t cell) const {
    for (uint32_t reached = cell;; cell = reached) {
      reached = (low_[cell % half] | high_[cell / half]) & set;
      if (reached == cell) return cell;
    }
  }

 private:
  static constexpr uint32_t half = 1 << 13;
  std::array<uint32_t, half> low_{}, high_{};
};

constexpr uint32_t faces = 0b111111;
constexpr uint32_t no_corners = [] {
  uint32_t cells = 0;
  for (int i = 0; i < 26; ++i)
    cells |= static_cast<uint32_t>(!all_neighbours[i].x || !all_neighbours[i].y || !all_neighbours[i].z) << i;
  return cells;
}();

constexpr uint32_t lowest(uint32_t set) { return set & -set; }

}  // namespace

simple_points::simple_points() {
  if (load()) return;
  compute();
  if (complete()) save();
}

bool simple_points::load() {
  const int descriptor = open_to_read(file_name);
  if (descriptor < 0) return false;
  const std::unique_ptr<FILE, int (*)(FILE*)> file(fdopen(descriptor, "rb"), fclose);
  table_.resize(table_bytes + 1);
  int64_t set = 0;
  if (fread(table_.data(), 1, table_.size(), file.get()) == table_bytes) {
    for (const uint8_t byte : table_) set += std::popcount(byte);
  }
  table_.resize(table_bytes);
  if (set != removable) table_.clear();
  return complete();
}

// A voxel may leave when its neighbours in the object hang together without it, and so does the background
// at its faces, which is only connected over faces.
void simple_points::compute() {
  const neighbourhood object(true), background(false);
  table_.assign(table_bytes, 0);
  constexpr uint32_t block = 1024, bytes = block / 8;
  {
    const waitbar progress("CalcSyndrome", configurations / block);
    parallel_slabs(configurations / block, [&](int64_t first, int64_t last, int worker) {
      for (int64_t i = first * bytes; i < last * bytes && !operation_aborted(); ++i) {
        for (uint32_t bit = 0; bit < 8; ++bit) {
          const uint32_t inside = static_cast<uint32_t>(i) * 8 + bit, outside = ~inside & no_corners;
          if (inside == 0 || !(outside & faces)) continue;
          if (object.connected(inside, lowest(inside)) != inside) continue;
          if (outside & faces & ~background.connected(outside, lowest(outside & faces))) continue;
          table_[i] |= static_cast<uint8_t>(1 << bit);
        }
        if (i % bytes == 0) waitbarUpdate(worker, 1, 0);
      }
    });
  }
  if (operation_aborted()) return table_.clear();
  int64_t stay = configurations;
  for (const uint8_t byte : table_) stay -= std::popcount(byte);
  fprintf(stderr, "%d of %d syndromes not removable.\n", static_cast<int>(stay), configurations);
}

void simple_points::save() const {
  saved_file file(file_name);
  if (file && fwrite(table_.data(), 1, table_.size(), file.stream()) == table_.size()) file.commit();
}
