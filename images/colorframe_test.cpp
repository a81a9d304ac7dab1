#include "images/colorframe.h"

#include <doctest/doctest.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include "platform/gii.h"
#include "tests/support/temporary_file.h"

namespace {

struct frame_deleter {
  void operator()(ggi_colorframe* frame) const { ggi_colorframe_free(frame); }
};
using owned_frame = std::unique_ptr<ggi_colorframe, frame_deleter>;

constexpr ggi_color white = {0xffff, 0xffff, 0xffff, 0xffff};

// A letter a pixel, '/' between the rows; the letter is the red channel. Upper case is opaque, '.' is
// nothing.
owned_frame picture(const std::string& text) {
  const auto width = static_cast<int>(std::min(text.find('/'), text.size()));
  owned_frame frame(ggi_colorframe_alloc(width, static_cast<int>((text.size() + 1) / (width + 1))));
  ggi_color* pixel = frame->pixels;
  for (const char c : text) {
    if (c == '/') continue;
    const auto red = static_cast<uint16_t>(toupper(c) * 257);
    *pixel++ = c == '.' ? ggi_color{} : ggi_color{red, 0, 0, static_cast<uint16_t>(isupper(c) ? 0xffff : 0)};
  }
  return frame;
}

std::string text_of(const ggi_colorframe* frame) {
  if (!frame) return "none";
  std::string text;
  for (int i = 0; i < frame->width * frame->height; ++i) {
    if (i && i % frame->width == 0) text += '/';
    const ggi_color& color = frame->pixels[i];
    const int letter = (color.r + 128) / 257;  // blending may round down
    text += color.r ? static_cast<char>(color.a ? letter : tolower(letter)) : '.';
  }
  return text;
}

}  // namespace

TEST_CASE("frames refuse sizes that no picture has") {
  CHECK(ggi_colorframe_alloc(-1, 4) == nullptr);
  CHECK(ggi_colorframe_alloc(1 << 20, 1 << 20) == nullptr);
  CHECK(ggi_colorframe_clone(nullptr) == nullptr);
}

TEST_CASE("ggi_colorframe_resize keeps the bands") {
  const struct {
    std::string from;
    int width, height, left, top, right, bottom;
    std::string expected;
  } cases[] = {
      {"ABCD", 4, 1, 1, 0, 1, 0, "ABCD"},
      {"ABCD", 8, 1, 0, 0, 0, 0, "AABBCCDD"},
      {"ABCD", 8, 1, 1, 0, 1, 0, "ABBBCCCD"},
      {"ABCD", 2, 1, 3, 0, 2, 0, "AB"},   // 3 and 2 become 1 and 0
      {"ABCD", 3, 1, 0, 0, 9, 0, "ACD"},  // 0 stays 0
      {"AB/CD/EF", 2, 5, 0, 1, 0, 1, "AB/CD/CD/CD/EF"},
      {"ABCD", 0, 1, 1, 0, 1, 0, ""},
  };
  for (const auto& c : cases) {
    CAPTURE(c.from);
    CAPTURE(c.width);
    const owned_frame from = picture(c.from);
    const owned_frame result(
        ggi_colorframe_resize(from.get(), c.width, c.height, c.left, c.top, c.right, c.bottom));
    CHECK(text_of(result.get()) == c.expected);
  }
}

TEST_CASE("ggi_colorframe_compose") {
  const struct {
    std::string first, second;
    double anchor;  // of both frames on both axes
    int dx, dy, mode;
    std::string expected;
  } cases[] = {
      {"ABCD", "XY", 0.5, 0, 0, 1, "AXYD"},
      {"ABCD", "XY", 0.5, 0, 0, 2, "XY"},
      {"ABCD", "xy", 0.5, 0, 0, 2, "BC"},  // transparent
      {"ABCD", "XY", 0.5, 0, 0, 4, "AXYD"},
      {"AB", "X", 0, -3, 0, 4, "AB_X"},  // the second's anchor moves, so the frame moves the other way
      {"AB", "X", 0, 3, 0, 4, "X__AB"},
      {"AB", "X", 0, 0, 1, 4, "X_/AB"},
      {"AB", "XYZ", 0.5, 0, 0, 3, "XYZ"},  // not there: a copy of the second
      {"AB", "X", 0.5, 0, 0, 5, "none"},
      {"AB", "X", 0.5, 2000000000, 0, 4, "none"},
  };
  constexpr ggi_color background = {'_' * 257, 0, 0, 0xffff};
  for (const auto& c : cases) {
    CAPTURE(c.first);
    CAPTURE(c.mode);
    CAPTURE(c.dx);
    const owned_frame first = picture(c.first), second = picture(c.second);
    const owned_frame result(ggi_colorframe_compose(first.get(), second.get(), c.anchor, c.anchor, c.anchor,
                                                    c.anchor, c.dx, c.dy, c.mode, &background));
    CHECK(text_of(result.get()) == c.expected);
  }
}

TEST_CASE("blending follows its two rules exactly") {
  srandom(7);
  const auto any = [] { return static_cast<uint16_t>(random() % 3 ? random() : random() % 2 * 0xffff); };
  const owned_frame below(ggi_colorframe_alloc(997, 100)), above(ggi_colorframe_alloc(997, 100));
  const int count = 99700;
  for (int i = 0; i < count; ++i) {
    below->pixels[i] = {any(), any(), any(), any()};
    above->pixels[i] = {any(), any(), any(), any()};
  }
  const owned_frame flat(ggi_colorframe_clone(above.get())), drawn(ggi_colorframe_clone(below.get()));
  const ggi_color background = {0xffff, 0x1234, 0, 0};
  CHECK(ggi_colorframe_blend_under(flat.get(), &background) == count);
  ggi_colorframe_emboss(drawn.get(), above.get(), 0, 0);
  for (int i = 0; i < count; ++i) {
    const ggi_color &under = below->pixels[i], &over = above->pixels[i];
    const uint32_t a = over.a, rest = 65535 - a;
    const auto on_background = [&](uint16_t color, uint16_t channel) {
      return static_cast<uint16_t>((color * rest + channel * a) >> 16);
    };
    REQUIRE(flat->pixels[i] == ggi_color{on_background(background.r, over.r),
                                         on_background(background.g, over.g),
                                         on_background(background.b, over.b), over.a});
    const auto on_frame = [&](uint16_t color, uint16_t channel) {
      return static_cast<uint16_t>((color * rest + channel * a) / 65535);
    };
    REQUIRE(drawn->pixels[i] == ggi_color{on_frame(under.r, over.r), on_frame(under.g, over.g),
                                          on_frame(under.b, over.b), a == 65535 ? over.a : under.a});
  }
}

TEST_CASE("ggi_colorframe_emboss draws what overlaps") {
  const struct {
    int x, y;
    std::string expected;
  } cases[] = {
      {0, 0, "AB.../CD.../...../....."},
      {-1, -1, "D..../...../...../....."},
      {4, 3, "...../...../...../....A"},
      {5, 0, "...../...../...../....."},
      {INT32_MAX, INT32_MIN, "...../...../...../....."},
  };
  for (const auto& c : cases) {
    const owned_frame target = picture("...../...../...../....."), source = picture("AB/CD");
    ggi_colorframe_emboss(target.get(), source.get(), c.x, c.y);
    CHECK(text_of(target.get()) == c.expected);
  }
  const owned_frame target = picture("../..");
  ggi_colorframe_emboss_mouse_cursor(target.get(), 0, 0);
  CHECK(target->pixels[0] == white);  // the tip
}

TEST_CASE("ggi_colorframe_tint") {
  ggi_color pixel = {0xffff, 0x8000, 0, 0xffff};
  ggi_colorframe frame = {1, 1, &pixel};
  constexpr ggi_color blue = {0, 0, 0xffff, 0xffff}, half = {0x8000, 0xffff, 0xffff, 0xffff};
  ggi_colorframe_tint(&frame, &blue, &half);
  CHECK(pixel == ggi_color{0x8000, 0x8000, 0, 0xffff});  // nothing shines through
  pixel.a = 0;
  ggi_colorframe_tint(&frame, &blue, &half);
  CHECK(pixel == blue);
}

TEST_CASE("frames on a visual") {
  gg_stem* const input = ggNewStem();
  ggi_visual* const visual = ggiOpen(input, "memory");
  ggiSetMode(visual, 5, 3);
  const owned_frame frame = picture("AbC/D.E");
  CHECK(ggi_colorframe_put_shaped(visual, 1, 1, frame.get()) == 0);
  owned_frame shown(ggi_colorframe_get(visual, 0, 0, 5, 3));
  CHECK(text_of(shown.get()) == "...../.A.C./.D.E.");
  CHECK(ggi_colorframe_put(visual, 3, 0, frame.get()) == 0);
  shown.reset(ggi_colorframe_get(visual, 2, 0, 4, 2));
  CHECK(text_of(shown.get()) == ".AB./.D..");
  CHECK(ggi_colorframe_put(nullptr, 0, 0, frame.get()) == 1);
  CHECK(ggi_colorframe_put_shaped(visual, 0, 0, nullptr) == 1);
  ggiClose(visual);
  ggDelStem(input);
}

TEST_CASE("PPM pictures") {
  const struct {
    std::string file, expected;
  } cases[] = {
      {"P6\n2 1\n255\nA..B..", "AB"},
      {"P6\n# one\n#two\n1 2\n# three\n65535\nA..B..", "A/B"},  // one byte a sample, whatever it says
      {"P6 1 1 255\nA..", "none"},
      {"P5\n1 1\n255\nA..", "none"},
      {"P6\n1 1\n255\nA.", "none"},
      {"P6\n1\n255\nA..", "none"},
      {"P6\n-1 -1\n255\nA..", "none"},
      {"P6\n65535 65535\n255\nA..", "none"},
      {"P6\n1 1\n", "none"},
      {"", "none"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.file);
    const temporary_file file(c.file);
    CHECK(text_of(owned_frame(ggi_colorframe_read_ppm(file.path)).get()) == c.expected);
  }
  CHECK(ggi_colorframe_read_ppm("/nowhere") == nullptr);

  SUBCASE("several in one stream") {
    const temporary_file file("P6\n1 1\n255\nA..P6\n1 1\n255\nB..");
    FILE* const stream = fopen(file.path, "rb");
    CHECK(text_of(owned_frame(ggi_colorframe_read_ppm_fromfile(stream)).get()) == "A");
    CHECK(text_of(owned_frame(ggi_colorframe_read_ppm_fromfile(stream)).get()) == "B");
    fclose(stream);
  }
}

TEST_CASE("ggi_save_colorframe") {
  const comment_source comments = [](int index, const char** key, const char** value) {
    *key = index == 0 ? "View/Name" : nullptr;
    *value = index == 0 ? "Main" : "a remark";
    return index == 2 ? 1 : 0;
  };
  const owned_frame frame = picture("AB");
  const temporary_file file, copy;
  CHECK(ggi_save_colorframe(frame.get(), file.path, comments) == 0);
  CHECK(text_of(owned_frame(ggi_colorframe_read_ppm(file.path)).get()) == "AB");
  CHECK(shell_output(std::string("tr '\\0' . <") + file.path) ==
        "P6\n# View/Name:\tMain\n# a remark\n2 1\n255\nA..B..");

  CHECK(ggi_save_colorframe(frame.get(), (std::string("|cat >") + copy.path).c_str(), comments) == 0);
  CHECK(shell_output(std::string("cmp ") + file.path + " " + copy.path) == "");
  CHECK(ggi_save_colorframe(frame.get(), "|cat >/dev/null; exit 3", nullptr) == -1);
  CHECK(ggi_save_colorframe(frame.get(), "/nowhere/picture.ppm", nullptr) == -1);
}

TEST_CASE("PNG and JPEG pictures") {
  const std::string ppm = "printf 'P6\\n2 2\\n255\\nAAABBBCCCDDD' | ";
  const temporary_file file;
  const auto make = [&](const std::string& command) { shell_output(command + " >" + file.path); };
  const auto read_png = [&] { return text_of(owned_frame(ggi_colorframe_read_png(file.path)).get()); };

  for (const std::string options : {"", "-interlace"}) {
    CAPTURE(options);
    make(ppm + "pnmtopng -quiet " + options);
    CHECK(read_png() == "AB/CD");
  }
  make("printf 'P2\\n2 1\\n3\\n0 2\\n' | pnmtopng -quiet");  // two bits a pixel
  const owned_frame grey(ggi_colorframe_read_png(file.path));
  REQUIRE(grey);
  CHECK(grey->pixels[1] == ggi_color{0xaaaa, 0xaaaa, 0xaaaa, 0xffff});
  make("printf 'P3\\n2 1\\n255\\n65 0 0 66 0 0\\n' | pnmtopng -quiet -transparent '#410000'");
  CHECK(read_png() == "aB");
  make("printf 'P2\\n1 1\\n65535\\n258\\n' | pnmtopng -quiet");
  CHECK(read_png() == "none");  // 16 bits

  const temporary_file texts("Title 20 30\nAuthor nobody\n");
  char *key = nullptr, *text = nullptr;
  make(ppm + "pnmtopng -quiet -text=" + texts.path);
  CHECK(text_of(owned_frame(ggi_colorframe_read_png_txt(file.path, &key, &text)).get()) == "AB/CD");
  CHECK(std::string(key ? key : "") == "Title");
  CHECK(std::string(text ? text : "") == "20 30");
  free(key);
  free(text);

  make(ppm + "pnmtopng -quiet | head -c 80");
  CHECK(read_png() == "none");

  make(ppm + "cjpeg -quality 100");
  const owned_frame jpeg(ggi_colorframe_read_jpg(file.path));
  REQUIRE(jpeg);
  CHECK(jpeg->pixels[3].g / 257 == 'D');
  make(ppm + "cjpeg -quality 100 | head -c 630");
  CHECK(ggi_colorframe_read_jpg(file.path) == nullptr);
  make("echo nonsense");
  CHECK(ggi_colorframe_read_jpg(file.path) == nullptr);
  CHECK(read_png() == "none");
}
