#include "files/picture_reader.h"

#include <doctest/doctest.h>

#include <string>
#include <vector>

#include "files/volume_files.h"

namespace {

using std::string_literals::operator""s;

struct seen_picture {
  int width, height, type;
  std::string planes;
};

int read(std::string file, std::vector<seen_picture>& seen) {
  FILE* const stream = fmemopen(file.data(), file.size(), "rb");
  REQUIRE(stream);
  const int result = read_pictures(stream, "test", [&](const slice_picture& picture) {
    const auto* const planes = reinterpret_cast<const char*>(picture.planes);
    seen.push_back({picture.width, picture.height, picture.type, {planes, 4 * picture.pixels()}});
  });
  fclose(stream);
  return result;
}

// A field of 2 x 1 pixels.
std::string field(const std::string& name, const std::string& data, const std::string& size = "2 1") {
  const std::string type = name == "Norm" ? "U16 2" : "U8 1";
  return "FIELD\n" + name + "\n" + type + "\n2\n" + size + "\n" + std::to_string(data.size()) + "\n" + data +
         "\nENDFIELD\n";
}

}  // namespace

TEST_CASE("pictures of every format fill the planes") {
  const std::string all =
      field("Norm", "\1\2\3\4") + field("Class", "\5\6 padding") + field("Depth", "\7\x08");
  const struct {
    std::string file;
    int type;
    std::string planes;  // grey values, classes, depths
  } cases[] = {
      {"16HL\n# note\n2 1\nignored\n\1\2\3\4", VOL_NORMAL, "\1\2\3\4\0\0\0\0"s},
      {"P5\n2 1\n255\n\x0a\x80", VOL_NORMAL, "\x0a\x0a\x80\x80\0\0\0\0"s},
      {"P5\n# key:\tvalue\n2 # width\n1 4095\n\1\2\3\4", VOL_NORMAL, "\1\2\3\4\0\0\0\0"s},
      {"P4\n2 1\n\x40", VOL_NORMAL, "\xff\xff\0\0\0\0\0\0"s},
      {"P6\n2 1\n255\n\1\2\3\4\5\6", VOL_RGB, "\3\2\6\5\1\4\0\0"s},
      {"P6\n2 1\n65535\n\1\0\2\0\3\0\4\0\5\0\6\0"s, VOL_RGB, "\3\2\6\5\1\4\0\0"s},
      {"3D32\n2 1 1\nkey:\tvalue\n\n\7\5\2\1\x08\6\4\3", VOL_NORMAL, "\1\2\3\4\5\6\7\x08"s},
      {"MIREL_FST\n# key:\tvalue\n" + all, VOL_NORMAL, "\1\2\3\4\5\6\7\x08"s},
  };
  for (const auto& c : cases) {
    CAPTURE(c.file);
    std::vector<seen_picture> seen;
    CHECK(read(c.file, seen) == 0);
    REQUIRE(seen.size() == 1);
    CHECK(seen[0].width == 2);
    CHECK(seen[0].height == 1);
    CHECK(seen[0].type == c.type);
    CHECK(seen[0].planes == c.planes);
  }
}

TEST_CASE("a volume file yields its slices; an encapsulated file a symbol") {
  std::vector<seen_picture> seen;
  CHECK(read("nD32\n4\n1 1 2 2\n\n" + std::string(16, 'x'), seen) == 0);
  CHECK(seen.size() == 4);
  seen.clear();
  CHECK(read("MIREL_FST\nFIELD\nFileCapsule\nU8 1\n1\n5\n5\n%PDF-\nENDFIELD\n", seen) == 0);
  REQUIRE(seen.size() == 1);
  CHECK(seen[0].width == capsule_size);
  CHECK(seen[0].type == VOL_CAPSULE);
}

TEST_CASE("damaged pictures are refused") {
  const std::string norm = field("Norm", "\1\2\3\4");
  const struct {
    std::string file;
    int result;
  } cases[] = {
      {"", FILE_BAD_FORMAT},
      {"P3\n1 1\n255\n9", FILE_BAD_FORMAT},
      {"P5\n2 1\n255\n\1", FILE_BAD_FORMAT},  // one byte short
      {"P5\n0 1\n255\n", FILE_BAD_FORMAT},
      {"P5\n-2 -1\n255\n\1\2", FILE_BAD_FORMAT},
      {"P5\n16777216 16777216\n65535\n\1\2", FILE_NO_MEMORY},
      {"3D32\n2 1 1\n\n\1\2\3\4\5", FILE_BAD_FORMAT},
      {"nD32\n2\n1 1\n\n\1\2\3\4", FILE_BAD_FORMAT},
      {"MIREL_FST\n", FILE_BAD_FORMAT},
      {"MIREL_FST\n" + field("Norm", "\1\2\3"), FILE_BAD_FORMAT},  // fewer bytes than pixels
      {"MIREL_FST\n" + field("Grey", "\1\2"), FILE_BAD_FORMAT},
      {"MIREL_FST\n" + norm + field("Class", "\1\2", "1 2"), FILE_BAD_FORMAT},  // another shape
      {"MIREL_FST\n" + norm + field("Class", "\1\2\3", "3 1"), FILE_BAD_FORMAT},
      {"MIREL_FST\n" + norm.substr(0, norm.size() - 3), FILE_BAD_FORMAT},
      {"MIREL_FST\n" + norm + "rubbish\n", FILE_BAD_FORMAT},
  };
  for (const auto& c : cases) {
    CAPTURE(c.file);
    std::vector<seen_picture> seen;
    CHECK(read(c.file, seen) == c.result);
    CHECK(seen.empty());
  }
}
