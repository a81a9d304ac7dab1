#include "view/clut.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "tests/support/temporary_file.h"
#include "view/renderer.h"
#include "volume/field_testing.h"

namespace {

// A renderer instance with a colour table of its own, showing a small volume.
struct colored_renderer : renderer {
  test_volume volume{1, 1, 1};
  std::vector<clut_color> table = std::vector<clut_color>(512 * 512);

  colored_renderer() {
    clut = table.data();
    clut_gamma_reset(1);
    clut_reset(this);
  }
  ~colored_renderer() { extrafield_del_all(&fields); }
  const clut_color& color(int row, int column) const { return table[row * 512 + column]; }
};

std::string big_endian(std::initializer_list<int> samples) {
  std::string bytes;
  for (const int sample : samples) bytes += {static_cast<char>(sample >> 8), static_cast<char>(sample)};
  return bytes;
}

}  // namespace

TEST_CASE("gamma") {
  clut_gamma_reset(1);
  int wrong = 0;
  for (int i = 0; i < 65536; ++i) wrong += gammatable[i] != i;
  CHECK(wrong == 0);
  clut_gamma_reset(2);
  CHECK(gammatable[16384] == 32768);
  for (const double strange : {0.0, -1.0, 1e-300, std::nan("")}) {  // scripts write what they like
    clut_gamma_reset(strange);
    const auto [low, high] = std::minmax_element(gammatable, gammatable + 65536);
    CHECK(*low >= 0);
    CHECK(*high <= 65535);
  }
}

TEST_CASE("the default colour table runs from black over red towards white") {
  const colored_renderer instance;
  for (const int row : {0, 511}) {
    CHECK(instance.color(row, 0).r == 0);
    CHECK(instance.color(row, 447).r == 65388);
    CHECK(instance.color(row, 447).g == 0);
    CHECK(instance.color(row, 511).r == 65535);
    CHECK(instance.color(row, 511).b == 64511);
    CHECK(instance.color(row, 511).a == 65535);
  }
}

TEST_CASE("colour table files") {
  colored_renderer instance;
  std::string pixels(512 * 512 * 6, '\0');
  pixels.replace((3 * 512 + 7) * 6, 6, big_endian({0x1234, 0xfffe, 5}));
  const std::string size = "# a comment\n512 512\n";
  const struct {
    std::string content;
    int result;
  } refused[] = {
      {"P6 512 512 65535\n" + pixels, 2},     {"P5\n" + size + "65535\n" + pixels, 2},
      {"P6\n256 256\n65535\n" + pixels, 3},   {"P6\n" + size + "255\n" + pixels, 3},
      {"P6\n" + size + "65535\n" + "few", 3}, {"P6\n", 3},
  };
  for (const auto& c : refused) {
    CAPTURE(c.content.substr(0, 20));
    CHECK(clut_load(&instance, temporary_file(c.content).path, nullptr) == c.result);
    CHECK(instance.color(511, 511).r == 65535);  // the old table is whole
  }
  CHECK(clut_load(&instance, "/nowhere", nullptr) == 1);
  clut_color difference = {1, 1, 1, 1};
  CHECK(clut_load(nullptr, "/nowhere", &difference) == -1);
  CHECK(difference.a == 0);

  const temporary_file good("P6\n" + size + "# another\n65535\n" + pixels);
  CHECK(clut_load(&instance, good.path, &difference) == 0);
  CHECK(instance.color(3, 7).r == 0x1234);
  CHECK(instance.color(3, 7).g == 0xfffe);
  CHECK(instance.color(3, 7).a == 0xffff);
  CHECK(difference.r == 65535);
  CHECK(difference.g == 0xfffe);
  CHECK(difference.a == 0);
}

TEST_CASE("grey windows") {
  colored_renderer instance;
  volume_metadata data;
  instance.volume.metadata = &data;
  const auto columns_at = [&](std::initializer_list<int> greys) {
    clut2d_reset(&instance);
    std::vector<int> columns;
    for (const int grey : greys) columns.push_back(clut2d_get(&instance)[grey]);
    return columns;
  };
  const auto column_list = [](std::initializer_list<int> columns) { return std::vector<int>(columns); };

  CHECK(columns_at({0, 200, 65535}) == column_list({254, 511, 511}));
  instance.gwindow = {99.6, 100.4};
  CHECK(columns_at({100, 101}) == column_list({0, 511}));

  data.hu_factor = 0.5;
  data.hu_offset = -1000;
  instance.gwindow = {-1000, 24};  // raw 0 to 2048
  CHECK(columns_at({0, 1024, 2047, 2048}) == column_list({0, 255, 510, 511}));
  instance.volume.flags = VOL_INVERTED;
  CHECK(columns_at({0, 1024, 2048, 2049}) == column_list({511, 255, 0, 0}));

  clut2d_get(&instance)[5] = 77;  // computed anew only for a new window
  CHECK(columns_at({5}) == column_list({77}));
  instance.volume.flags = 0;
  instance.gwindow = {std::nan(""), HUGE_VAL};
  CHECK(columns_at({0}) == column_list({0}));
}

TEST_CASE("grey marks") {
  colored_renderer instance;
  for (value_range& mark : instance.gmark) mark = {-1e9, -1e9};
  // The class that marks everywhere, in runs: "0-99:4 ..."; unmarked greys are left out.
  const auto marked = [&] {
    ovlclut_recalc(&instance);
    const uint8_t* const classes = ovllut_get(&instance);
    std::string runs;
    for (int from = 0, to; from < 65536; from = to) {
      for (to = from; to < 65536 && classes[to] == classes[from];) ++to;
      if (classes[from] == 0xff) continue;
      runs += std::to_string(from) + "-" + std::to_string(to - 1) + ":" + std::to_string(classes[from]) + " ";
    }
    return runs;
  };
  CHECK(marked() == "");
  const struct {
    double low, high;
    std::string runs;
  } cases[] = {
      {150, 300, "150-300:4 "},
      {300, 100, "0-99:4 301-65535:4 "},
      {-9, -5, ""},
      {70000, 80000, ""},
      {0, -5, "1-65535:4 "},
      {-5, -9, "0-65535:4 "},
      {65535, 9, "0-8:4 "},
      {80000, 70000, "0-65535:4 "},
      {-1e300, 1e300, "0-65535:4 "},
  };
  for (const auto& c : cases) {
    CAPTURE(c.low);
    CAPTURE(c.high);
    instance.gmark[3] = {c.low, c.high};
    CHECK(marked() == c.runs);
  }
  instance.gmark[0] = {100, 200};
  instance.gmark[3] = {150, 300};
  instance.gmark[2] = {290, 310};
  CHECK(marked() == "100-149:0 150-300:4 ");  // mark 2 comes before mark 3
}
