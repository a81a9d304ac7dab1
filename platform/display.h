// Windows on a screen, and the texts that programs exchange there; for the files of this folder.
//
// platform/sdl/ implements them as a library of its own, which is loaded when the first window opens: it
// brings dozens of others along, which a server does without. Any thread may call; nobody waits for the
// screen but who wants an answer, and he not for long. When the screen's server ends, windows live on in
// memory.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "platform/ggiwmh.h"

struct shown_picture;

// Appears when something is shown in it for the first time.
class screen_window {
 public:
  virtual void close() = 0;  // ends the object, once the screen gets round to it
  virtual void resize(int width, int height) = 0;
  virtual void show(int x, int y, int width, int height) = 0;  // a part of the picture that is a new one
  virtual void set_title(const std::string& title) = 0;
  virtual void move(int x, int y) = 0;
  virtual void get_position(int* x, int* y) = 0;  // left alone when there is no answer
  virtual void stack(ggi_zorder order) = 0;
  virtual void iconify(bool iconified) = 0;
  virtual void maximize() = 0;

 protected:
  ~screen_window() = default;
};
struct screen_window_closer {
  void operator()(screen_window* window) const { window->close(); }
};
using screen_window_ptr = std::unique_ptr<screen_window, screen_window_closer>;

class screen_display {
 public:
  virtual ~screen_display() = default;
  // What the user does in it comes from that source. Null once the screen has gone.
  virtual screen_window_ptr open(gii_source* input, std::shared_ptr<shown_picture> picture) = 0;
  virtual void set_text(ggi_clipboard which, const std::string& text) = 0;
  virtual std::optional<std::string> get_text(ggi_clipboard which) = 0;
};

// The library's only function. Null with the problem when there is no screen.
extern "C" using screen_start = screen_display * (std::string * problem);
constexpr const char* screen_start_name = "zemtal_start_screen";

// "memory" is no screen, "X" or "X:" and a display's name a screen. Without a specification GGI_DISPLAY holds
// it; without that, too, it is the screen if there is one. False when the screen that is asked for cannot be
// had.
bool choose_screen(const char* specification, screen_display** chosen);
// The one with windows, null until then.
screen_display* started_screen();
