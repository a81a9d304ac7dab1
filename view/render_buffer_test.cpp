#include "view/render_buffer.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <string>

#include "images/colorframe.h"
#include "tests/support/temporary_file.h"
#include "volume/field_testing.h"

namespace {

using std::string_literals::operator""s;

rpix colored(int value) { return {static_cast<uint16_t>(value), 0, 0, 0, value}; }

}  // namespace

TEST_CASE("buffers start as zeros, new sizes as nothing drawn") {
  const field_ptr pixels(rasterbuf_alloc(right_eye.pixels, 3, 2)),
      hits(rendervoxfield_alloc(right_eye.hits, 3, 2));
  CHECK(picture<rpix>(pixels.get())(2, 1) == rpix{});
  CHECK(rasterbuf_resize_if_needed(pixels.get(), 3, 2) == 0);
  CHECK(picture<rpix>(pixels.get())(2, 1) == rpix{});
  CHECK(rasterbuf_resize_if_needed(pixels.get(), 600, 500) == 0);
  CHECK(rendervoxfield_makesamesize(hits.get(), pixels.get()) == 0);
  const picture<rpix> all(pixels.get());
  REQUIRE(all.has_size(600, 500));
  CHECK(std::count(all.data, all.data + all.size(), rpix_nopix) == 300000);
  CHECK(picture<rvox>(hits.get())(599, 499) == rvox_novox);

  all(1, 1) = colored(5);
  for (const int size : {0, -1, INT_MAX}) {  // the old size stays, and nothing of the old picture
    CHECK(rasterbuf_resize_if_needed(pixels.get(), size, INT_MAX) == -1);
    CHECK(picture<rpix>(pixels.get()).has_size(600, 500));
    CHECK(picture<rpix>(pixels.get())(1, 1) == rpix_nopix);
  }
  CHECK(rasterbuf_fill_none(nullptr) == 1);
}

TEST_CASE("reduced pictures are enlarged in place") {
  const struct {
    int width, height, xfactor, yfactor;
  } cases[] = {{7, 5, 2, 2}, {7, 5, 1, 3}, {7, 5, 3, 1},     {7, 5, 7, 5}, {7, 5, 8, 2},
               {7, 5, 2, 9}, {7, 5, 0, 0}, {800, 600, 3, 2}, {9, 9, 2, 2}};
  for (const auto& c : cases) {
    CAPTURE(c.width);
    CAPTURE(c.xfactor);
    CAPTURE(c.yfactor);
    with_workers([&] {
      const field_ptr buffer(rasterbuf_alloc(right_eye.pixels, std::min(c.width, 800), c.height));
      const picture<rpix> pixels(buffer.get());
      const int xfactor = std::max(c.xfactor, 1), yfactor = std::max(c.yfactor, 1);
      const int columns = c.width / xfactor, rows = c.height / yfactor;
      for (int y = 0; y < rows; ++y) {
        for (int x = 0; x < columns; ++x) pixels(x, y) = colored(1 + x + 1000 * y);
      }
      CHECK(rasterbuf_blowup(buffer.get(), c.width, c.height, c.xfactor, c.yfactor) == 0);
      if (columns == 0 || rows == 0) return;
      int wrong = 0;
      for (int y = 0; y < pixels.height; ++y) {
        for (int x = 0; x < pixels.width; ++x) {
          const int column = std::min(x / xfactor, columns - 1), row = std::min(y / yfactor, rows - 1);
          wrong += pixels(x, y) != colored(1 + column + 1000 * row);
        }
      }
      CHECK(wrong == 0);
    });
  }
}

TEST_CASE("a buffer becomes a colour frame") {
  const field_ptr buffer(rasterbuf_alloc(right_eye.pixels, 2, 1));
  picture<rpix>(buffer.get())(1, 0) = {1, 2, 3, 4, 5};
  ggi_colorframe* const frame = colorframe_from_rasterbuf(buffer.get());
  REQUIRE(frame);
  CHECK(frame->width == 2);
  const ggi_color pixel = frame->pixels[1];
  CHECK((pixel.r == 1 && pixel.g == 2 && pixel.b == 3 && pixel.a == 4));
  ggi_colorframe_free(frame);
}

TEST_CASE("dumps are read whole or not at all") {
  const std::string record = "\x12\x80\0\1\xff\xff\xff\xff\xff\0\xff\xfe\0\3\x80\0rest"s;
  const std::string head = "MIREL_RBD\n# made by hand\n\n2 1\n";
  const temporary_file complete(head + std::string(20, '\0') + record);
  const field_ptr pixels(rasterbuf_load("one", complete.path)), hits(rendervox_load("two", complete.path));
  REQUIRE(pixels);
  REQUIRE(hits);
  CHECK(pixels->name == std::string("one"));
  CHECK(picture<rpix>(pixels.get())(1, 0) == rpix{0x1280, 1, 0xffff, 0, -256});
  CHECK(picture<rvox>(hits.get())(1, 0) == rvox{-2 * 65536, 3 * 65536, -32768 * 65536});

  const std::string broken[] = {head + record,
                                "MIREL_RBD\n0 10\n" + record,
                                "MIREL_RBD\n99999999999 1\n" + record,
                                "MIREL_RBD\n2147483647 2147483647\n",
                                "MIREL_RBD\n",
                                "P6\n1 1\n" + record};
  for (const std::string& content : broken) {
    CAPTURE(content);
    CHECK(rasterbuf_load("x", temporary_file(content).path) == nullptr);
  }
  CHECK(rasterbuf_load("x", "/nowhere") == nullptr);
}
