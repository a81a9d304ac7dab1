#include "commands/command_call.h"

#include <doctest/doctest.h>

#include <string>

#include "commands/object_references.h"
#include "core/global_state.h"
#include "tests/support/captured.h"
#include "view/view.h"
#include "volume/field_testing.h"
#include "volume/sets.h"

namespace {

// ([-ab] word 1..9 0..1 [color]): answers with what it read.
int read_all(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([-ab] ...)");
  std::string seen;
  while (const char option = call.option("ab")) seen += option;
  seen += "," + call.word(5, "word") + ",";
  seen += std::to_string(call.int_in(-9, 9, "-9..9"));
  seen += "," + std::to_string(call.double_in(0, 1, "0..1", 0.5)).substr(0, 4);
  if (call.rest()) {
    ggi_color color;
    call.read("color", parse_getcolor, &color);
    seen += "," + std::to_string(color.b);
  }
  return call.ok(seen.c_str());
}

int need_view(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "()", command_call::optional);
  const view* target = call.current_view();
  call.current_renderer();
  call.word(9, "never asked for");
  return call.ok(target ? "view" : "no view");
}

// (from [to]): moves the voxels of some classes to one other.
int paint(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(from [to])");
  const auto classes = call.field<uint8_t>("Class");
  const uint32_t from = call.class_set("from=0-255");
  const uint32_t to = call.class_set("to=0-255", SET_OUTPUT);
  call.drop_protected(from);
  if (call.answered()) return 0;
  sets_makemap(from, to);
  int64_t changed = 0;
  for (int z = 0; z < classes.depth; ++z) {
    for (uint8_t& value : classes.slice(z)) {
      if (!(sets[value] & from)) continue;
      value = setmap[value];
      ++changed;
    }
  }
  return call.voxels_changed(changed);
}

std::string reply(cmd_handler handler, const std::string& text) {
  captured output;
  scoped_context context;
  context.reply = &output;
  cmdentry row;
  row.name = "TRY";
  std::string args = text;
  handler(&row, &context, text.empty() ? nullptr : args.data());
  return output.take();
}

}  // namespace

TEST_CASE("the first argument that does not fit is answered") {
  const struct {
    std::string args, reply;
  } cases[] = {
      {"", "501 Usage: TRY ([-ab] ...)\n"},
      {"?", "501 Usage: TRY ([-ab] ...)\n"},
      {"-a -b -a word -3 1e-1 1 2 a", "303 O.K. aba,word,-3,0.10,10\n"},
      {"word 3", "303 O.K. ,word,3,0.50\n"},
      {"-- -x 3", "303 O.K. ,-x,3,0.50\n"},
      {"-c word 3", "501 Usage: TRY ([-ab] ...)\n"},
      {"-a", "506 Parameter 1 (word) invalid\n"},
      {"longer 10 7", "506 Parameter 1 (word) invalid\n"},
      {"word", "506 Parameter 2 (-9..9) invalid\n"},
      {"word 10", "506 Parameter 2 (-9..9) invalid\n"},
      {"word 1 1.1", "506 Parameter 3 (0..1) invalid\n"},
      {"word 1 nan", "506 Parameter 3 (0..1) invalid\n"},
      {"word 1 x", "506 Parameter 3 (0..1) invalid\n"},
      {"word 1 1 x", "506 Parameter 4 (color) invalid\n"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.args);
    CHECK(reply(read_all, c.args) == c.reply);
  }
}

TEST_CASE("a command that needs a view says so once") {
  CHECK(reply(need_view, "") == "555 Need active view for operation\n");
  view picture;
  curview = &picture;
  CHECK(reply(need_view, "") == "560 Need active renderer for operation\n");
  renderer shown;
  picture.current_renderer = &shown;
  CHECK(reply(need_view, "x") == "303 O.K. view\n");
  curview = nullptr;
}

TEST_CASE("a command that marks voxels") {
  CHECK(reply(paint, "1 2") == "550 Need classfield for operation\n");
  test_volume volume(4, 3, 2);
  const extrafield* const classes = extrafield_get_byname(&volume.fields, "Class");
  const uint32_t version = classes->version;
  sets_init();
  sets[7] = SET_OUTPUT;
  sets[3] = SET_PROTECTED;
  volume.classes().data[5] = 1;
  const struct {
    std::string args, reply;
  } cases[] = {
      {"x", "506 Parameter 1 (from=0-255) invalid\n"},
      {"3", "403 Error: No classes in input set.\n"},
      {"2 5", "305 O.K. 0 voxels changed\n"},
  };
  for (const auto& c : cases) CHECK(reply(paint, c.args) == c.reply);
  CHECK(classes->version == version);
  CHECK(volume.changed == 0);
  CHECK(reply(paint, "1-3") == "305 O.K. 1 voxels changed\n");
  CHECK(volume.classes()(1, 1, 0) == 7);
  CHECK(classes->version != version);
  CHECK(volume.changed == VOLUME_CHANGED);
  sets_init();
}
