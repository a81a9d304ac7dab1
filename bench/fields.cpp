// Fields of a volume of 512 x 512 x 256 voxels: conversions, changes of shape, differences.
#include <cstdio>
#include <cstdlib>

#include "bench/timing.h"
#include "core/global_state.h"
#include "volume/extrafield.h"

template <typename Step>
static void measure(const char* what, Step step) {
  printf("%-40s %8.2f ms\n", what, best_of(7, step).wall);
}

int main(int argc, char** argv) {
  global_config.threads = argc > 1 ? atoi(argv[1]) : 8;
  const auto make = [](int type) { return extrafield_alloc_3d_s3("field", type, 512, 512, 256); };
  extrafield* const grey = make(EF_U16);
  for (size_t i = 0; i < grey->plane_elements; ++i)
    grey->plane<uint16_t>()[i] = static_cast<uint16_t>(i * 7 >> 3);

  measure("create and free", [&] { extrafield_free(make(EF_U16)); });
  measure("clone and free", [&] { extrafield_free(extrafield_clone("copy", grey)); });
  for (const int type : {EF_U16, EF_U8, EF_S32, EF_F32, EF_F64}) {
    extrafield* const other = make(type);
    char text[64];
    snprintf(text, sizeof text, "u16 to %s", extrafieldtypenames[type]);
    measure(text, [&] { extrafield_copy(grey, other); });
    snprintf(text, sizeof text, "%s to u16", extrafieldtypenames[type]);
    measure(text, [&] { extrafield_copy(other, grey); });
    extrafield_free(other);
  }
  measure("differences and back", [&] {
    extrafield_delta(grey, 0);
    extrafield_delta(grey, 1);
  });
  const ef_vector size = grey->size, larger = {{520, 520, 260, 1, 1, 1, 1, 1}};
  measure("grow by 8 voxels and cut again", [&] {
    extrafield_realloc(grey, &larger);
    extrafield_copyup(grey, &size);
    extrafield_cut_to_subspace(grey, &ef_vector_null, &size);
  });
  measure("exchange x and y", [&] { extrafield_swap_full(grey, 0, 1); });
  measure("exchange x and z, and back", [&] {
    extrafield_swap_full(grey, 0, 2);
    extrafield_swap_full(grey, 0, 2);
  });
  extrafield_free(grey);
}
