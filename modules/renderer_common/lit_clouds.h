// The modes "VR" and "IPIVR" of the lit kernel for rays that take each step together, where nothing needs a
// look at each of them alone.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "modules/renderer_common/leaps.h"
#include "modules/renderer_common/lit_scene.h"
#include "modules/renderer_common/number_field.h"

// Where a policy's numbers come from.
struct cloud_fields {
  number_field records, values, between;
};

class lit_clouds {
 public:
  static bool serves(const lit_scene& shared);

  // `rows` of the colour table by class record, `columns` by value.
  lit_clouds(const lit_scene& shared, const cloud_fields& fields, const std::array<int, 256>& rows,
             const uint16_t* columns, const leap_table& empty);
  void trace(std::span<const ray> rays, rpix* pixels, rvox* hits) const;

  // A ray will look at that place soon.
  void expect(const rvox& at) const {
    const ptrdiff_t voxel = shared_.what.element(at);
    const auto fetch = [&](const number_field& field, ptrdiff_t element) {
      __builtin_prefetch(static_cast<const char*>(field.data) + element * field.element_bytes);
    };
    fetch(fields_.records, voxel);
    for (const ptrdiff_t row : {ptrdiff_t{0}, shared_.what.row})
      for (const ptrdiff_t slice : {ptrdiff_t{0}, shared_.what.slice})
        fetch(fields_.between, voxel + row + slice);
  }

  struct look {
    uint32_t first_color;  // of its row in the colour table
    uint32_t opacity;      // or hidden_record
  };

 private:
  void find_next_visible();

  const lit_scene& shared_;
  const cloud_fields fields_;
  const uint16_t* const columns_;
  const leap_table& empty_;
  std::array<look, 256> looks_;
  // In "IPIVR", by class record and column of its row: the first column from there on that shows something.
  std::vector<uint16_t> next_visible_;
};
