#include "net/pictures.h"

#include <doctest/doctest.h>

#include <string>

#include "gui/event_loop.h"
#include "gui/widgets/stock.h"
#include "gui/window.h"
#include "gui/window_placement.h"
#include "images/colorframe.h"
#include "net/http.h"
#include "net/server.h"
#include "view/view_testing.h"

namespace {

// A view and a window whose pixels tell where they are.
struct shown_pictures : view_world {
  static constexpr int width = 300, height = 200;

  shown_pictures() {
    view* const where = add("Main");
    where->width = width;
    where->height = height;
    view_resize_rasterbufs_if_needed(where);
    crcf_realloc(extrafield_get_byname(&where->fields, color_checksums), 2, 1);
    picture<uint32_t>(where->fields, color_checksums)(1, 0) = 0xabc;
    const picture<rpix> pixels(where->fields, right_eye.pixels);
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x) {
        pixels(x, y) = {uint16_t(x << 8), uint16_t(y << 8), uint16_t(x >> 8 << 8 | 0xff), 0xffff, 0};
      }
    where->changed = 0;  // nothing is to be drawn
    where->current_renderer->changed = 0;

    accept_input_init(nullptr);
    window* const screen = window_allocate("Screen");
    REQUIRE(window_create_visual(screen) == 0);
    window_resize(screen, 20, 10);
    window_attach_widget(screen, "button", ggiWidgetMakeTextbutton(""), -2, 5, 7, 4, 0);
    window_all_redraw_widgets();
    ggiPutPixel(screen->visual, 16, 8, 0x102030);
    ggiPutPixel(screen->visual, 0, 5, 0x102030);
  }
  ~shown_pictures() {
    window_destroy_all();
    accept_input_exit();
  }
};

struct reply {
  int code;
  std::string header, body;
  bool closes;
};

// The pieces of a chunked body as one.
std::string joined(std::string_view chunks) {
  std::string body;
  while (true) {
    const size_t length = std::stoul(std::string(chunks), nullptr, 16);
    chunks.remove_prefix(chunks.find("\r\n") + 2);
    body += chunks.substr(0, length);
    chunks.remove_prefix(length + 2);
    if (length == 0) return body;
  }
}

reply ask(http_handler handler, const std::string& text, http_method method = HTTP_GET) {
  tcp_connection connection;
  http_request request;
  request.method = method;
  request.rest = text;
  const int code = handler(&connection, request);
  const size_t end = connection.out.find("\r\n\r\n");
  if (code) return {code, connection.out, "", false};
  reply answer = {code, connection.out.substr(0, end), connection.out.substr(end + 4),
                  (connection.flags & CONN_CLOSE) != 0};
  if (method != HTTP_HEAD && answer.header.find("chunked") != std::string::npos) {
    answer.body = joined(answer.body);
  }
  return answer;
}

struct decoded {
  int width = 0, height = 0;
  ggi_color first;  // pixel
};

decoded decode_png(std::string data) {
  FILE* const stream = fmemopen(data.data(), data.size(), "rb");
  ggi_colorframe* const frame = ggi_colorframe_read_png_fromfile(stream);
  fclose(stream);
  REQUIRE(frame);
  const decoded result = {frame->width, frame->height, frame->pixels[0]};
  ggi_colorframe_free(frame);
  return result;
}

}  // namespace

TEST_CASE("pictures are parts of a view or a window") {
  const shown_pictures world;
  const struct {
    http_handler handler;
    std::string request;
    int width, height;
    ggi_color first;
  } cases[] = {
      {httpHandleView, "ByPos/Main/0/0/0", 300, 200, {0, 0, 0, 0xffff}},
      {httpHandleView, "PNG/1/ByPos/Main/3/2/1?x=1", 8, 8, {16 * 257, 8 * 257, 0, 0xffff}},
      {httpHandleView, "PNGM/ByPos/M%61in/8/1/0", 44, 200, {0, 0, 257, 0xffff}},
      {httpHandleView, "PNGC/100/ByPos/Main/-1/290/190", 10, 10, {34 * 257, 190 * 257, 257, 0xffff}},
      {httpHandleView, "PNG/1/ByCrc/Main/ABC", 44, 200, {0, 0, 257, 0xffff}},
      {httpHandleWindow, "ByPos/Screen/3/2/1", 4, 2, {0x1010, 0x2020, 0x3030, 0xffff}},
      {httpHandleWidget, "PNG/1/Screen/button/", 5, 4, {0x1010, 0x2020, 0x3030, 0xffff}},
  };
  for (const auto& c : cases) {
    CAPTURE(c.request);
    const reply answer = ask(c.handler, c.request);
    REQUIRE(answer.code == 0);
    CHECK(answer.header.find("Content-Type: image/png") != std::string::npos);
    CHECK(answer.closes == (c.request.starts_with("PNGC")));
    const decoded picture = decode_png(answer.body);
    CHECK(picture.width == c.width);
    CHECK(picture.height == c.height);
    CHECK(picture.first == c.first);
  }
  const reply head = ask(httpHandleView, "PNG/1/ByPos/Main/0/0/0", HTTP_HEAD);
  CHECK(head.header.find("200 OK") != std::string::npos);
  CHECK(head.body.empty());
}

TEST_CASE("what is no picture gets a status code") {
  const shown_pictures world;
  const struct {
    std::string request;
    int code;
  } cases[] = {
      {"", 404},
      {"ByPos/Main", 404},
      {"ByPos/Main/0/0", 404},
      {"ByPos/Other/0/0/0", 404},
      {"ByPos/Main/15/0/0", 404},
      {"ByPos/Main/0/-1/0", 404},
      {"ByPos/Main/0/300/0", 400},
      {"ByPos/Main/14/262144/0", 400},  // 2^32 pixels to the right
      {"ByPos/Main/14/2147483647/2147483647", 400},
      {"ByPos/%4/0/0/0", 400},
      {"ByCrc/Main/5", 404},
      {"ByCrc/Main/no", 404},
  };
  for (const auto& c : cases) {
    CAPTURE(c.request);
    CHECK(ask(httpHandleView, c.request).code == c.code);
  }
  CHECK(ask(httpHandleWindow, "ByPos/Main/0/0/0").code == 404);
  CHECK(ask(httpHandleWindow, "ByCrc/Screen/0").code == 404);
  CHECK(ask(httpHandleWidget, "Screen/button").code == 404);
  CHECK(ask(httpHandleWidget, "Screen/other/").code == 404);

  view* const where = viewroot;
  where->width = 10;  // the picture is drawn later
  CHECK(ask(httpHandleView, "ByPos/Main/0/0/0").code == 500);
}

TEST_CASE("quality and smoothing shape a JPEG picture") {
  const shown_pictures world;
  const auto size = [](const std::string& numbers) {
    const reply answer = ask(httpHandleView, "JPG/" + numbers + "ByPos/Main/0/0/0");
    REQUIRE(answer.code == 0);
    CHECK(answer.body.starts_with("\xff\xd8"));
    CHECK(answer.body.ends_with("\xff\xd9"));
    return answer.body.size();
  };
  CHECK(size("90/0/") > size("60/0/"));
  CHECK(size("5/0/") == size("60/0/"));
  CHECK(size("") == size("60/0/"));
  CHECK(size("60/200/") == size("60/20/"));
  CHECK(size("60/20/") != size("60/0/"));
}
