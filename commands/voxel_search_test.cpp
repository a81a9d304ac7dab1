// FINDVOXEL, FINDVOXELCUBE and BFS on small volumes, and the searches against a plain loop.
#include <doctest/doctest.h>

#include <atomic>
#include <chrono>
#include <random>
#include <string>
#include <thread>

#include "commands/handlers.h"
#include "core/main_thread.h"
#include "core/waitbar.h"
#include "tests/support/captured.h"
#include "volume/field_testing.h"
#include "volume/find_voxels.h"
#include "volume/sets.h"

static std::string run(command_function* command, std::string args) {
  captured output;
  scoped_context context;
  context.reply = &output;
  cmdentry row;
  row.name = "TRY";
  command(&row, &context, args.empty() ? nullptr : args.data());
  return output.take();
}

TEST_CASE("FINDVOXEL goes from voxel to voxel") {
  sets_init();
  CHECK(run(tcp_cmd_findvoxel, "i") == "570 Need active volume for operation\n");
  test_volume volume(5, 4, 3);
  for (const int at : {7, 9, 10, 33}) {
    volume.grey().data[at] = static_cast<uint16_t>(at * 100);
    volume.classes().data[at] = static_cast<uint8_t>(at);
  }
  const struct {
    std::string args, reply;
  } cases[] = {
      {"", "501 Usage: TRY what[idgc] from to\n"},
      {"i g 100 65535", "303 O.K. Found at 2 1 0.\n"},
      {"grey 100 0xffff", "303 O.K. Found at 4 1 0.\n"},
      {"c 10-40", "303 O.K. Found at 0 2 0.\n"},
      {"c 10-40 d 1 255", "504 Error: Not found.\n"},
      {"c 10-40", "504 Error: Not found.\n"},
      {"c 10-40 G 3000 4000 I d 0 0", "303 O.K. Found at 3 2 1.\n"},
      {"c 5-2", "506 Parameter 2 (class set) invalid\n"},
      {"g 1 65536", "506 Parameter 3 (grey to) invalid\n"},
      {"d 256 1", "506 Parameter 2 (depth from) invalid\n"},
      {"g 1 2 x", "506 Parameter 1 (unknown condition.) invalid\n"},
      {std::string(300, 'i'), "506 Parameter 1 (unknown condition.) invalid\n"},
      {"i g 5 4", "504 Error: Not found.\n"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.args);
    CHECK(run(tcp_cmd_findvoxel, c.args) == c.reply);
  }
  // What a search in a larger volume left goes on in the next slice.
  run(tcp_cmd_findvoxel, "i c 33");
  const test_volume smaller(2, 1, 3);
  CHECK(run(tcp_cmd_findvoxel, "d 0 0") == "303 O.K. Found at 0 0 2.\n");
}

TEST_CASE("FINDVOXELCUBE surrounds what it finds") {
  test_volume volume(5, 4, 3);
  for (const int at : {7, 9, 33}) volume.classes().data[at] = 1;
  CHECK(run(tcp_cmd_findvoxelcube, "c 1") == "303 O.K. Cube (2 1 0)-(4 2 1).\n");
  CHECK(run(tcp_cmd_findvoxelcube, "c 2") == "303 O.K. Cube (-1 -1 -1)-(-1 -1 -1).\n");
  CHECK(run(tcp_cmd_findvoxelcube, "i") == "506 Parameter 1 (unknown condition.) invalid\n");
  extrafield* const depth = extrafield_get_byname(&volume.fields, "Depth");
  extrafield_del(&volume.fields, depth);
  extrafield_free(depth);
  CHECK(run(tcp_cmd_findvoxelcube, "d 0 5 c 1") == "303 O.K. Cube (2 1 0)-(4 2 1).\n");
  CHECK(run(tcp_cmd_findvoxelcube, "d 1 5 c 1") == "303 O.K. Cube (-1 -1 -1)-(-1 -1 -1).\n");
}

TEST_CASE("BFS marks a region") {
  test_volume volume(5, 5, 5);
  std::fill_n(volume.depth().data, 125, uint8_t{9});
  CHECK(run(tcp_cmd_bfs, "1 2") == "303 O.K. Marking 1 2 -1 (0 border pixels).\n");
  CHECK(volume.classes()(1, 2, 0) == 0);
  CHECK(run(tcp_cmd_bfs, "1 2 3 0") == "303 O.K. Marking 1 2 3 (125 border pixels).\n");
  CHECK(volume.classes()(4, 4, 4) == 6);

  std::fill_n(volume.classes().data, 125, uint8_t{0});
  std::this_thread::sleep_for(std::chrono::milliseconds(25));  // the key is looked at now and then
  main_thread.read_abort_keys = [] { std::atomic_ref(global_state.escape) = 1; };
  CHECK(run(tcp_cmd_bfs, "1 2 3") == "504 Error: Stopped.\n");
  CHECK(volume.classes()(4, 4, 4) == 0);
  main_thread.read_abort_keys = nullptr;
  forget_abort();
}

TEST_CASE("searches find what a plain loop finds") {
  test_volume volume(211, 97, 53);  // more than one band of voxels
  std::minstd_rand random(3);
  const auto grey = volume.grey();
  const auto classes = volume.classes(), depth = volume.depth();
  for (size_t i = 0; i < grey.size(); ++i) {
    grey.data[i] = static_cast<uint16_t>(random());
    classes.data[i] = static_cast<uint8_t>(random() >> 8);
    depth.data[i] = static_cast<uint8_t>(random() >> 8);
  }
  const voxel_constraints cases[] = {
      {},           {1000, 1002, 0, 255}, {0, 65535, 255, 255}, {40000, 65535, 3, 8},
      {7, 7, 7, 7}, {65535, 65535, 0, 0},
  };
  for (const std::string list : {"0-", "3,9-11", "200", "!200"}) {
    std::string text = list;
    char* cursor = text.data();
    REQUIRE(parse_getset(&cursor, SET_SCRATCH) == 0);
    for (const voxel_constraints& c : cases) {
      size_t first = grey.size(), count = 0;
      clip_box box = {ef_vector_all(INT32_MAX), ef_vector_all(-1)};
      for (size_t i = grey.size(); i-- > 0;) {
        const bool hit = sets[classes.data[i]] & SET_SCRATCH && grey.data[i] >= c.grey_from &&
                         grey.data[i] <= c.grey_to && depth.data[i] >= c.depth_from &&
                         depth.data[i] <= c.depth_to;
        if (!hit) continue;
        first = i;
        ++count;
        const ef_vector at = {
            {static_cast<int>(i % 211), static_cast<int>(i / 211 % 97), static_cast<int>(i / 211 / 97)}};
        ef_vector_min(&box.min, &at);
        ef_vector_max(&box.max, &at);
      }
      CAPTURE(list);
      CAPTURE(c.grey_from);
      CAPTURE(count);
      with_workers([&] {
        CHECK(find_voxel(c, SET_SCRATCH, 0).value_or(grey.size()) == first);
        const auto found = find_voxel_box(c, SET_SCRATCH);
        REQUIRE(found.has_value() == (count > 0));
        if (found) CHECK((found->min == box.min && found->max == box.max));
      });
    }
  }
  sets_init();
}
