#include "modules/renderer_common/plain_rays_testing.h"
#include "volume/sets.h"

namespace {

// Tags as letters, a row of voxels; all greys are 77.
struct tagged_row : view_world {
  const staged_module module{"renderer", "class"};
  voxelfield* volume;
  voxels<uint16_t> norm;
  view* where;
  renderer_type* type;

  explicit tagged_row(const std::string& tags)
      : volume(make_volume("row", sizes(static_cast<int>(tags.size()), 1, 1))) {
    sets_init();
    norm = volume_block<uint16_t>(volume, "Norm");
    for (size_t i = 0; i < tags.size(); ++i) norm.data[i] = static_cast<uint16_t>((tags[i] - 'a') << 12 | 77);
    curvoxelfield = volume;
    where = add_current("Main");
    renderer_select(&renderer_registry, "Class", where->current_renderer);
    type = where->current_renderer->type;
  }
  std::string tags() const {
    std::string text;
    for (int i = 0; i < norm.width; ++i) {
      CHECK((norm.data[i] & 0xfff) == 77);
      text += static_cast<char>('a' + (norm.data[i] >> 12));
    }
    return text;
  }
  std::string run(const char* name, const std::string& args) const {
    std::string answer = run_command(type, name, args);
    if (!answer.empty()) answer.pop_back();
    return answer;
  }
};

}  // namespace

TEST_CASE("tags are painted, grey values stay") {
  const struct {
    const char* command;
    std::string arguments, answer, tags;
  } cases[] = {
      {"CLASS_MARKCC", "1 2", "305 O.K. 4 voxels changed", "aaccadcaac"},
      {"CLASS_MARKCC", "1 300", "403 Error: No valid input classes.", "aabbadbaab"},
      {"CLASS_FILLCONNECTED", "2 0 0 5", "301 O.K.", "aaffadbaab"},
      {"CLASS_FILLCONNECTED", "2 0 0 5 0,1,3 1", "301 O.K.", "afffadbaab"},
      {"CLASS_FILLCONNECTED", "2 0 0 5 0,1,3 0", "301 O.K.", "aafbadbaab"},
      {"CLASS_FILLCONNECTED", "2 0 0 1 1", "403 Error: Input and output sets are not disjoint.",
       "aabbadbaab"},
      {"CLASS_FILLCONNECTED", "10 0 0 1", "506 Parameter 1 (Coords out of range.) invalid", "aabbadbaab"},
      {"CLASS_DILATE", "1 3 4", "305 O.K. 2 voxels changed", "aabbedeaab"},
      {"CLASS_HALFDILATE", "2 3 4 0", "305 O.K. 1 voxels changed", "aabbadbeab"},
      {"CLASS_DILATE", "0 3 4", "506 Parameter 1 (size=1..1000) invalid", "aabbadbaab"},
      {"CLASS_MARKCD", "1 255 1 2", "305 O.K. 4 voxels changed", "aaccadcaac"},
      {"CLASS_MARKCD", "0 0 1 2", "305 O.K. 0 voxels changed", "aabbadbaab"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.command);
    CAPTURE(c.arguments);
    const tagged_row row("aabbadbaab");
    CHECK(row.run(c.command, c.arguments) == c.answer);
    CHECK(row.tags() == c.tags);
  }
}

TEST_CASE("the view goes from area to area") {
  const tagged_row row("abbabbbab");
  row.where->camera.pos = {0.5, 0.5, 0.5};
  for (const char* const expected : {"1,0,0", "4,0,0", "8,0,0"}) {
    CHECK(row.run("CLASS_FINDCOLOR", "1 1 1") == std::string("303 O.K. ") + expected);
  }
  CHECK(row.run("CLASS_FINDCOLOR", "1 -1 1") == "303 O.K. 4,0,0");
  CHECK(row.run("CLASS_FINDCOLOR", "1 -1") == "303 O.K. 2,0,0");
  CHECK(row.run("CLASS_FINDCOLOR", "9") == "303 O.K. -1,-1,-1");
  CHECK(row.run("CLASS_FINDCOLOR", "1 2") == "506 Parameter 2 (dir=+1/-1) invalid");
}
