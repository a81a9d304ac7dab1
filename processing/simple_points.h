// Which voxels can leave an object without a change to its parts, holes and cavities.
#pragma once

#include <cstdint>
#include <vector>

#include "core/export.h"

// The answer depends on which of the 26 neighbours belong to the object: bit i of a configuration stands for
// all_neighbours[i] of processing/neighbours.h. There are 2^26 of them. The table with an answer for each is
// read from the file "syndromes.dat" in the working directory, or made and stored there.
class ZT_API_CLASS simple_points {
 public:
  simple_points();
  bool complete() const { return !table_.empty(); }  // not when the abort key ended the work
  bool may_leave(uint32_t configuration) const { return table_[configuration / 8] >> configuration % 8 & 1; }

 private:
  bool load();
  void compute();
  void save() const;

  std::vector<uint8_t> table_;
};
