#include "gui/font.h"

#include <doctest/doctest.h>

#include <memory>
#include <string>

#include "core/paths.h"
#include "images/colorframe.h"
#include "platform/gii.h"
#include "tests/support/temporary_file.h"
#include "view/view.h"

namespace {

// A PBM picture of 16 x 16 cells, all empty but a dot in the middle of "A".
std::string font_file(int width, int height, const std::string& comments = "") {
  std::string pixels(size_t(height) * ((width + 7) / 8), 0);
  const int x = width / 16 + width / 32, y = height / 4 + height / 32;  // "A" is cell 1 of row 4
  pixels[size_t(y) * ((width + 7) / 8) + x / 8] = static_cast<char>(0x80 >> x % 8);
  return "P4\n" + comments + std::to_string(width) + " " + std::to_string(height) + "\n" + pixels;
}

class font_from {
 public:
  explicit font_from(const std::string& content) : font_(font_load(temporary_file(content).path)) {}
  explicit operator bool() const { return font_ != nullptr; }
  font* operator->() const { return font_.get(); }
  font* get() const { return font_.get(); }

 private:
  std::unique_ptr<font> font_;
};

std::string text_of(const ggi_colorframe* frame) {
  std::string text;
  for (int i = 0; i < frame->width * frame->height; ++i) {
    if (i && i % frame->width == 0) text += '/';
    text += static_cast<char>(frame->pixels[i].r);
  }
  return text;
}

constexpr ggi_color ink = {'#', 0, 0, 0xffff}, ring = {'o', 0, 0, 0xffff}, paper = {'.', 0, 0, 0xffff};

}  // namespace

TEST_CASE("font_load") {
  const struct {
    std::string content;
    int width, xspacing, outline_xspacing, outline_yspacing;  // width 0: refused
    std::string name;
  } cases[] = {
      {font_file(64, 64), 4, 4, 6, 6, ""},
      {font_file(96, 160, "# Font/Name: small\n# Font/Spacing: 7 11\n#any\n"), 6, 7, 8, 12, "small"},
      {font_file(96, 160, "# Font/OSpacing: 6 10\n# Font/Other: 1\n"), 6, 6, 6, 10, ""},
      {font_file(96, 160, "# Font/Spacing: -1 99999999\n# Font/Name:\n"), 6, 6, 8, 12, ""},
      {font_file(48, 64), 0, 0, 0, 0, ""},
      {font_file(72, 72), 0, 0, 0, 0, ""},
      {font_file(64, 64).substr(0, 300), 0, 0, 0, 0, ""},
      {"P4\n1000000000 1000000000\n", 0, 0, 0, 0, ""},
      {"P4\n# only this\n", 0, 0, 0, 0, ""},
      {"no picture", 0, 0, 0, 0, ""},
  };
  for (const auto& c : cases) {
    CAPTURE(c.content.substr(0, 60));
    const font_from loaded(c.content);
    REQUIRE(static_cast<bool>(loaded) == (c.width > 0));
    if (!loaded) continue;
    CHECK(loaded->glyphs.width == c.width);
    CHECK(loaded->glyphs.xspacing == c.xspacing);
    CHECK(loaded->outline.xspacing == c.outline_xspacing);
    CHECK(loaded->outline.yspacing == c.outline_yspacing);
    CHECK(loaded->name == c.name);
  }
  const temporary_file packed;
  const temporary_file plain(font_file(64, 64));
  CHECK(shell_output(std::string("gzip -c ") + plain.path + " >" + packed.path) == "");
  CHECK(std::unique_ptr<font>(font_load(packed.path)));
  CHECK(font_load(nullptr) == nullptr);
  CHECK(font_load("/nowhere") == nullptr);
}

TEST_CASE("the first font of the list is the default") {
  font a, b;
  zt_strncpy(a.name, "same", sizeof a.name);
  zt_strncpy(b.name, "same", sizeof b.name);
  CHECK(font_getdefault() == nullptr);
  CHECK(font_register(nullptr) == 1);
  CHECK(font_register(&a) == 0);
  CHECK(font_register(&b) == 0);
  CHECK(font_find_byname("same") == &b);
  CHECK(font_find_bynumber(1) == &a);
  CHECK(font_find_bynumber(2) == nullptr);
  CHECK(font_find_bynumber(-1) == nullptr);
  CHECK(font_make_default(&a) == 0);
  CHECK(font_getdefault() == &a);
  CHECK(font_unregister(&a) == 0);
  CHECK(font_unregister(&a) == 1);
  CHECK(font_unregister(&b) == 0);
}

TEST_CASE("text in frames and on visuals") {
  const font_from font(font_file(64, 64, "# Font/OSpacing: 5 5\n"));
  const text_colors colors = {ink, ring, paper};
  const struct {
    std::string text, expected;
  } cases[] = {
      {"A", "...../...../...o./..o#o/...o."},
      {" A", "........../........../........o./.......o#o/........o."},
      {"A\n", "...../...../...o./..o#o/...o./...../...../...../...../....."},
      {"", "."},
      {"\n", ""},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    ggi_colorframe* const frame = font_draw_o_new_colorframe(font.get(), c.text.c_str(), &colors);
    CHECK(text_of(frame) == c.expected);
    ggi_colorframe_free(frame);
  }

  gg_stem* const input = ggNewStem();
  ggi_visual* const visual = ggiOpen(input, "memory");
  font_draw_o_pixcol(font.get(), visual, 10, 10, "AA", 1, 2);
  CHECK(ggiGetPixel(visual, 13, 13) == 1);
  CHECK(ggiGetPixel(visual, 18, 13) == 1);
  CHECK(ggiGetPixel(visual, 12, 13) == 2);
  CHECK(ggiGetPixel(visual, 11, 13) == 0);
  font_draw_o_pixcol(font.get(), visual, INT32_MAX, INT32_MIN, "AA", 1, 2);
  ggiClose(visual);
  ggDelStem(input);
}

TEST_CASE("text in a render buffer keeps the depth") {
  const font_from font(font_file(64, 64));
  rasterbuf* const buffer = extrafield_alloc_2d_private(right_eye.pixels, sizeof(rpix), 4, 4);
  rpix& pixel = buffer->plane<rpix>()[2 + 2 * 4];
  constexpr ggi_color red = {0xffff, 0, 0, 0xffff}, faint = {0x8000, 0, 0, 0x8000};
  const struct {
    int depth;
    const ggi_color *color, *hidden;
    rpix expected;
  } cases[] = {
      {99, &red, &faint, {0xffff, 0, 0, 0xffff, 100}},
      {100, &red, &faint, {0x4000, 0x7ffe, 0, 0x1234, 100}},
      {100, &red, nullptr, {0x7ffe, 0x7fff, 0, 0x1234, 100}},
      {99, &faint, nullptr, {0x4000, 0x7ffe, 0, 0x1234, 100}},
  };
  for (const auto& c : cases) {
    pixel = {0, 0xffff, 0, 0x1234, 100};
    font_draw_rasterbuf(&font->glyphs, &font->glyphs, buffer, 0, 0, c.depth, "A", c.color, c.hidden);
    CHECK(pixel.r == c.expected.r);
    CHECK(pixel.g == c.expected.g);
    CHECK(pixel.a == c.expected.a);
    CHECK(pixel.depth == 100);
  }
  font_draw_rasterbuf(&font->glyphs, &font->glyphs, buffer, -3, 3, 0, "AAAA", &red, nullptr);
  extrafield_free(buffer);
}

TEST_CASE("a caption is centred in the lower part") {
  const font_from font(font_file(96, 160));  // outline spacing 8 x 12, the dot at 4, 6 of the outline cell
  view where;
  rasterbuf* const buffer = extrafield_alloc_2d_private(right_eye.pixels, sizeof(rpix), 256, 256);
  extrafield_add(&where.fields, buffer);
  CHECK(show_caption(&where, "A") == -1);  // no font
  where.font = font.get();
  CHECK(show_caption(&where, "A\n A\2AAAA") == 0);
  const auto drawn = [&](int x, int y) { return buffer->plane<rpix>()[x + y * 256].r != 0; };
  CHECK(drawn(128 - 4 + 4, 180 + 6));
  CHECK(drawn(128 - 8 + 8 + 4, 192 + 6));
  CHECK(drawn(112 + 4, 204 + 6));
  CHECK_FALSE(drawn(112 + 4, 192 + 6));
  extrafield_del_all(&where.fields);
}

TEST_CASE("font_load_ttf") {
  // A font of one character: "-", three pixels wide.
  const temporary_file file(R"(STARTFONT 2.1
FONT -misc-test-medium-r-normal--4-40-72-72-c-50-iso8859-1
SIZE 4 72 72
FONTBOUNDINGBOX 5 4 0 -1
STARTPROPERTIES 4
FONT_ASCENT 3
FONT_DESCENT 1
CHARSET_REGISTRY "ISO8859"
CHARSET_ENCODING "1"
ENDPROPERTIES
CHARS 1
STARTCHAR hyphen
ENCODING 45
SWIDTH 1000 0
DWIDTH 5 0
BBX 3 1 1 1
BITMAP
E0
ENDCHAR
ENDFONT
)");
  CHECK(font_load_ttf("bad", "/nowhere", 5, 4) == nullptr);
  CHECK(font_load_ttf("bad", file.path, -1, 4) == nullptr);
  CHECK(font_load_ttf("bad", file.path, 100000, 100000) == nullptr);
  const std::unique_ptr<font> loaded(font_load_ttf("test", file.path, 0, 4));
  REQUIRE(loaded);
  const text_colors colors = {ink, ring, paper};
  ggi_colorframe* const frame = font_draw_o_new_colorframe(loaded.get(), "-", &colors);
  CHECK(text_of(frame) == "...../.ooo./o###o/.ooo./...../.....");
  ggi_colorframe_free(frame);
}
