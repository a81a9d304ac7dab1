#include "language/command_line.h"
#include "commands/object_references.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>

#include "core/global_state.h"
#include "gui/window.h"
#include "language/command.h"
#include "language/vars.h"
#include "tests/support/captured.h"
#include "view/view.h"
#include "volume/field_testing.h"
#include "volume/placement.h"
#include "volume/sets.h"
#include "volume/volume_testing.h"

namespace {

// Answers with what it got: the result name, its arguments and whether logging is silenced.
int show(cmdentry*, cmd_context* context, char* args) {
  const uint32_t logged = MRDebugConfig.memory_lines;
  debug_printf(LOG_SYS_MISC, LOG_SEV_ERROR, "Shown.\n");
  const bool quiet = MRDebugConfig.memory_lines == logged;
  const std::string seen = std::string(context->result_name) + "[" + (args ? args : "none") + "]";
  tcp_write(context->reply, (quiet ? "quiet " : "") + seen);
  if (args) args[0] = '!';  // handlers may write into them
  return 0;
}

cmdentry table[] = {{}, {}};

struct fixture {
  captured output;
  scoped_context context;
  fixture() {
    debug_init();
    table[0].name = "SHOW";
    table[0].handler = show;
    command_register(&global_state.command, "line test", table, nullptr, 3, 500);
    context.reply = &output;
  }
  ~fixture() {
    command_unregister(&global_state.command, "line test");
    debug_exit();
  }
};

}  // namespace

TEST_CASE_FIXTURE(fixture, "a line does the same however it is run") {
  const std::string dots(10000, '.');
  const struct {
    std::string line, reply;
    int result;
  } cases[] = {
      {"", "", 1},
      {"  \t ", "", 1},
      {" # SHOW", "", 1},
      {":SHOW", "", 1},
      {"  show", "[none]", 1},
      {"SHOW  a  b ", "[a  b ]", 1},
      {"SHOW ", "[none]", 1},
      {"-SHOW a", "quiet [a]", 1},
      {"$r = SHOW a", "r[a]", 1},
      {"-$r=SHOW a", "quiet r[a]", 1},
      {"$ = SHOW", "504 Error: Cannot parse the result variable.\n", 1},
      {"$r SHOW", "504 Error: Cannot parse the result variable.\n", 1},
      {"$r =", "", 1},
      {"SHOW ${1+2}x${\"a b\"}", "[3xa b]", 1},
      {"SH${\"OW a\"}${1}", "[a1]", 1},
      {"${\"SHOW\"} a", "[a]", 1},
      {"SHOW ${\" a\"}", "[a]", 1},
      {"SHOW $ {a} $ ${1}", "[${a} $1]", 1},
      {"SHOW ${\"${1}\"} $x $", "[${1} $x $]", 1},
      {"SHOW ${1} ${1+} ${2}", "[1 ${1+} ${2}]", 1},
      {"SHOW ${1", "[${1]", 1},
      {"SHOW " + dots, "[" + dots + "]", 1},
      {"SHEW ${1} x", "400 Command not found: SHEW\n", 0},
  };
  for (const auto& c : cases) {
    CAPTURE(c.line);
    std::string buffer = c.line;
    buffer.resize(longest_command_line);
    CHECK(parse_and_run_command_in_curview(&context, buffer.data(), longest_command_line) == c.result);
    CHECK(output.take() == c.reply);
    const prepared_line_ptr prepared = prepare_line(c.line);
    for (int run = 0; run < 2; ++run) {
      CHECK(run_prepared_line(&context, *prepared) == c.result);
      CHECK(output.take() == c.reply);
    }
  }
}

TEST_CASE_FIXTURE(fixture, "a value that does not fit leaves its expression") {
  var_add_string(context.scope, "long", std::string(6000, 'x').c_str());
  const std::string line = "SHOW ${$long}${$long}${1}", reply = "[" + std::string(6000, 'x') + "${$long}1]";
  std::string buffer = line;
  buffer.resize(longest_command_line);
  parse_and_run_command_in_curview(&context, buffer.data(), longest_command_line);
  CHECK(output.take() == reply);
  run_prepared_line(&context, *prepare_line(line));
  CHECK(output.take() == reply);
}

TEST_CASE_FIXTURE(fixture, "the arguments of a macro become argv") {
  std::string args = "a \"b c\"";
  parse_command_push_macroargs(&context, "macro", args.data());
  const var_scope* argv = var_var_find_inscope(context.scope, "argv")->as_scope();
  CHECK(var_var_find_inscope(context.scope, "argc")->as_int() == 3);
  CHECK(argv->count == 3);
  CHECK(std::string(var_var_find_inscope(argv, "0")->as_string()) == "macro");
  CHECK(std::string(var_var_find_inscope(argv, "2")->as_string()) == "b c");
}

TEST_CASE("names of views and renderers") {
  renderer fine, coarse;
  strcpy(fine.name, "fine");
  strcpy(coarse.name, "coarse");
  renderer_node nodes[] = {{&nodes[1], &fine}, {nullptr, &coarse}};
  view main_view, empty_view;
  strcpy(main_view.name, "Main");
  strcpy(empty_view.name, "Empty");
  main_view.renderers = nodes;
  main_view.current_renderer = &coarse;
  main_view.next = &empty_view;
  viewroot = &main_view;
  const struct {
    std::string text;
    view* current;
    int result;
    view* where;
    renderer* found;
  } cases[] = {
      {"Main/fine", nullptr, 0, &main_view, &fine}, {"Main/.", nullptr, 0, &main_view, &coarse},
      {"fine", &main_view, 0, &main_view, &fine},   {"./fine", &main_view, 0, &main_view, &fine},
      {"fine", &empty_view, 1, nullptr, nullptr},   {"*", nullptr, 0, nullptr, nullptr},
      {"*/*", nullptr, 0, nullptr, nullptr},        {"*/fine", nullptr, 1, nullptr, nullptr},
      {"Other/fine", nullptr, 1, nullptr, nullptr}, {"", &main_view, 1, nullptr, nullptr},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    curview = c.current;
    std::string text = c.text;
    char* cursor = text.data();
    view* where = nullptr;
    renderer* found = nullptr;
    CHECK(parse_getrenderer(&cursor, &found, &where) == c.result);
    CHECK(where == c.where);
    CHECK(found == c.found);
  }
  std::string all = "*/*", dot = ".", name = "Empty", missing = "empty";
  char* cursor = all.data();
  renderer* found = nullptr;
  CHECK(parse_getrenderer(&cursor, &found, nullptr) == 1);
  view* picture = nullptr;
  cursor = name.data();
  CHECK(parse_getview(&cursor, &picture) == 0);
  CHECK(picture == &empty_view);
  cursor = missing.data();
  CHECK(parse_getview(&cursor, &picture) == 1);
  viewroot = curview = nullptr;
  cursor = dot.data();
  CHECK(parse_getview(&cursor, &picture) == 0);
  CHECK(picture == nullptr);
  cursor = dot.data();
  window* frame = nullptr;
  CHECK(parse_getwindow(&cursor, &frame) == 1);
}

TEST_CASE("half-axes") {
  const struct {
    std::string text;
    uint32_t constraints;
    int result;
    uint32_t bits;
  } cases[] = {{"x", 0, 0, 0x3},      {"x+", 0, 0, 0x1},  {"+x", 0, 0, 0x3}, {"x-y+", 0, 0, 0x6},
               {"2Z- 1", 0, 0, 0x20}, {"x+-", 0, 0, 0x3}, {"x", 1, 1, 99},   {"x+", 1, 0, 0x1},
               {"xy", 2, 1, 99},      {"x", 2, 0, 0x3},   {"+", 0, 1, 99},   {"", 0, 1, 99},
               {"gx", 0, 1, 99}};
  for (const auto& c : cases) {
    CAPTURE(c.text);
    std::string text = c.text;
    char* cursor = text.data();
    uint32_t bits = 99;
    CHECK(parse_getaxisset(&cursor, &bits, c.constraints) == c.result);
    CHECK(bits == c.bits);
  }
}

TEST_CASE("axes of the world become those of the current volume") {
  test_volume volume(2, 2, 2);
  // Voxel x runs along world y, voxel y against world x.
  const double turned[] = {0, -1, 0, 1, 0, 0, 0, 0, 1};
  std::copy_n(turned, 9, volume.v2w);
  const struct {
    std::string text;
    uint32_t bits;
  } cases[] = {{"gx+", 0x8}, {"gy+", 0x1}, {"z-g", 0x20}, {"gxy", 0xf}};
  for (const auto& c : cases) {
    CAPTURE(c.text);
    std::string text = c.text;
    char* cursor = text.data();
    uint32_t bits = 0;
    CHECK(parse_getaxisset(&cursor, &bits, 0) == 0);
    CHECK(bits == c.bits);
  }
  std::string text = "gx gt";
  char* cursor = text.data();
  int axis = 9;
  CHECK(parse_getaxis(&cursor, &axis) == 0);
  CHECK(axis == 1);
  CHECK(parse_getaxis2(&cursor, &axis) == 1);
}

TEST_CASE("lists of classes") {
  const struct {
    std::string text;
    int result;
    std::string classes, rest;
  } cases[] = {
      {"1-3,7 x", 0, "1 2 3 7 ", " x"},
      {"-2", 0, "0 1 2 ", ""},
      {"250-300", 0, "250 251 252 253 254 255 ", ""},
      {"253-", 0, "253 254 255 ", ""},
      {",,0x10,,2", 0, "2 16 ", ""},
      {"!2-", 0, "0 1 ", ""},
      {"5-2", -1, "", ""},
      {"300", -1, "", ""},
      {"x", -1, "", "x"},
      {"~", -1, "", ""},
      {"  ", 1, "9 ", ""},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    sets_init();
    sets[9] = 0x10;
    std::string text = c.text, found;
    char* cursor = text.data();
    CHECK(parse_getset(&cursor, 0x10) == c.result);
    for (int i = 0; i < 256; ++i) {
      if (sets[i] & 0x10) found += std::to_string(i) + " ";
    }
    CHECK(found == c.classes);
    CHECK(std::string(cursor) == c.rest);
  }
  sets_init();
}

TEST_CASE("world axes stand for those of the current volume") {
  const volume_world world;
  voxelfield* const volume = make_volume("turned", sizes(2, 3, 4));
  const double turn[9] = {0, -1, 0, 1, 0, 0, 0, 0, 1};  // x leads to -y, y to x
  std::copy_n(turn, 9, volume->turn);
  volume->scale[1] = 5;
  voxel_make_matrix(volume);
  const struct {
    std::string text;
    uint32_t constraints, bits;
  } cases[] = {{"gx", 0, 0xc},   {"x+g", 0, 0x4}, {"gy+", 0, 0x2}, {"gy-", 1, 0x1},
               {"gz-", 0, 0x20}, {"xyg", 0, 0xf}, {"xyg", 2, 99}};
  for (const auto& c : cases) {
    CAPTURE(c.text);
    std::string text = c.text;
    char* cursor = text.data();
    uint32_t bits = 99;
    CHECK((parse_getaxisset(&cursor, &bits, c.constraints) == 0) == (c.bits != 99));
    CHECK(bits == c.bits);
  }
  int axis = 9;
  std::string text = "gYgt";
  char* cursor = text.data();
  CHECK(parse_getaxis2(&cursor, &axis) == 0);
  CHECK(axis == 0);
  CHECK(parse_getaxis2(&cursor, &axis) == 1);

  // Slices that lean by 20 degrees lie along z, thick or not.
  euler_to_tmatrix(20, 0, 0, volume->turn);
  volume->scale[2] = 30;
  voxel_make_matrix(volume);
  text = "gz";
  cursor = text.data();
  CHECK(parse_getaxis(&cursor, &axis) == 0);
  CHECK(axis == 2);
}

TEST_CASE("single axes, types and colours") {
  const auto read = [](auto reader, std::string text, auto value) {
    char* cursor = text.data();
    return reader(&cursor, &value) == 0 ? static_cast<int>(value) : -1;
  };
  CHECK(read(parse_getaxis, " Y", 9) == 1);
  CHECK(read(parse_getaxis, "t", 9) == -1);
  CHECK(read(parse_getaxis2, "t", 9) == 3);
  CHECK(read(parse_getaxis2, "U", 9) == 5);
  CHECK(read(parse_getaxis2, "8", 0) == 8);
  CHECK(read(parse_getaxis2, "w", 9) == -1);
  CHECK(read(parse_getvartype, "double", 9u) == VAR_DOUBLE);
  CHECK(read(parse_getvartype, "Double", 9u) == -1);

  std::string text = "1ffff 0 a0 7", some = "1 2 x";
  char* cursor = text.data();
  ggi_color color;
  CHECK(parse_getcolor_a(&cursor, &color) == 0);
  CHECK((color.r == 0xffff && color.g == 0 && color.b == 0xa0 && color.a == 7));
  cursor = some.data();
  CHECK(parse_getcolor(&cursor, &color) == -1);
}
