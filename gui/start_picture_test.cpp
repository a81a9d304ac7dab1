#include "gui/start_picture.h"

#include <filesystem>
#include <fstream>
#include <string>

#include "gui/widgets/stock.h"
#include "gui/widgets/widget_testing.h"

TEST_CASE("what lies over the start picture leaves it whole") {
  namespace fs = std::filesystem;
  const fs::path before = fs::current_path();
  const fs::path folder = fs::temp_directory_path() / ("start-picture" + std::to_string(getpid()));
  fs::create_directories(folder / "images");
  fs::current_path(folder);  // where shared data may lie, too
  std::ofstream("images/garden.ppm") << "P6\n60 40\n255\n" << std::string(60 * 40 * 3, '\x20');
  {
    const test_window shown;
    CHECK(intro_load(window_get_current()->visual, "garden", 1) == 0);
    constexpr ggi_pixel grey = 0x202020;
    ggi_widget* const over = shown.add(ggiWidgetCreateFrame(nullptr, 5), {20, 10, 20, 20});
    CHECK(window_get_current()->width == 60);
    CHECK(shown.pixel(5, 5) == grey);
    CHECK(shown.pixel(30, 20) != grey);
    ggiWidgetDestroy(over);
    shown.redraw();
    CHECK(shown.pixel(30, 20) == grey);
  }
  fs::current_path(before);
  fs::remove_all(folder);
}
