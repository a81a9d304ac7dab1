#include "net/ae_titles.h"

#include <doctest/doctest.h>

#include "tests/support/temporary_file.h"

TEST_CASE("titles come back from the file as they were") {
  const std::string long_name(3000, 'n');
  const struct {
    std::string line;  // as it is written, or as somebody else wrote it
    AETitleMapEntry entry;
  } cases[] = {
      {"\"ct\"\t\"CT_1\"\t\"10.0.0.1 104\"\tFGP\n", {"ct", "CT_1", "10.0.0.1 104", 0x209, ""}},
      {"\"none\"\t\"A\"\t\"\"\t\t\"with a comment\"\n", {"none", "A", "", 0, "with a comment"}},
      {"\"q\\\"\\t\"\t\"B\"\t\"x\"\tFMSGUEDP\n", {"q\"\t", "B", "x", 0x33f, ""}},
      {"\"" + long_name + "\"\t\"C\"\t\"x\"\t\n", {long_name, "C", "x", 0, ""}},
      {"hand made \"by hand\" fgp?\n", {"hand", "made", "by hand", 0x209, ""}},
      {"\"only\"\t\"three\"\t\"words\"\n", {}},
      {"\"ct\"\t\"second\"\t\"x\"\tF\n", {"ct", "second", "x", 0x1, ""}},
  };
  const auto same = [](const AETitleMapEntry& a, const AETitleMapEntry& b) {
    return a.name == b.name && a.title == b.title && a.text == b.text && a.flags == b.flags &&
           a.comment == b.comment;
  };
  AETitleMap all;
  std::string text;
  for (const auto& c : cases) {
    CAPTURE(c.line);
    const temporary_file file(c.line);
    AETitleMap map;
    CHECK(AETitleMap_Load(&map, file.path) == 0);
    REQUIRE(map.size() == (c.entry.name.empty() ? 0 : 1));
    if (!map.empty()) CHECK(same(map[0], c.entry));
    AETitleMap_Load(&all, file.path);  // keeps the first of a name
    text += c.line;
  }
  REQUIRE(all.size() == 5);
  CHECK(AETitleMap_FindByName(all, "ct")->title == "CT_1");
  CHECK(AETitleMap_FindByAET(all, "second") == nullptr);
  CHECK(AETitleMap_Add(&all, {"ct", "", "", 0, ""}) == -2);

  const temporary_file file(std::string(100000, 'x'));
  CHECK(AETitleMap_Save(all, file.path) == 0);
  AETitleMap again;
  CHECK(AETitleMap_Load(&again, file.path) == 0);
  REQUIRE(again.size() == all.size());
  for (size_t i = 0; i < all.size(); ++i) CHECK(same(again[i], all[i]));
  CHECK(AETitleMap_Del(&again, "ct") == 0);
  CHECK(AETitleMap_Del(&again, "ct") == -1);

  CHECK(AETitleMap_Save(all, "/dev/full") == -1);
  CHECK(AETitleMap_Load(&all, "/nowhere") == 1);
}
