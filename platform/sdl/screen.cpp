// Windows on the screen, by SDL.
//
// One thread makes all calls of SDL. Others leave it wishes and hardly ever wait, so a window stays whole and
// can be dragged while a command runs for minutes. The thread takes no lock of the program's own; it lives as
// long as the program, whose end must not depend on a screen that hangs.
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "core/character_sets.h"
#include "core/log.h"
#include "platform/display.h"
#include "platform/sdl/keys.h"
#include "platform/shown_picture.h"

// What Xlib defines collides with much.
#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>

namespace {

// ---- Wishes ----

struct wish_list {
  std::mutex mutex;  // guards all below
  std::condition_variable answered;
  std::deque<std::function<void()>> waiting;
  bool lost = false;    // the screen has gone
  bool silent = false;  // or perhaps has, as it did not answer
};
wish_list& wishes = *new wish_list;  // outlives the program's end, as the thread does

// Wakes the thread. SDL would do so by a message to a window, which is lost when another program has
// destroyed that; and who sends it would hang when the screen goes.
const int wish_waits = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);

void post(std::function<void()> wish) {
  const std::lock_guard guard(wishes.mutex);
  if (wishes.lost) return;
  wishes.waiting.push_back(std::move(wish));
  if (wishes.waiting.size() == 1) eventfd_write(wish_waits, 1);  // else the thread knows already
}

// Nothing when the screen has gone. That may show only after many minutes, as when its network fails, so
// nobody waits for long, and nobody else until it answers again.
template <typename T>
std::optional<T> ask(std::function<T()> question) {
  constexpr auto patience = std::chrono::seconds(2);
  const auto answer = std::make_shared<std::optional<T>>();
  post([=] {
    T found = question();
    const std::lock_guard guard(wishes.mutex);
    *answer = std::move(found);
    wishes.silent = false;
    wishes.answered.notify_all();
  });
  std::unique_lock guard(wishes.mutex);
  if (wishes.silent) return std::nullopt;
  wishes.silent = !wishes.answered.wait_for(guard, patience, [&] { return *answer || wishes.lost; });
  return *answer;
}

void grant_wishes() {
  for (;;) {
    std::function<void()> next;
    {
      const std::lock_guard guard(wishes.mutex);
      if (wishes.waiting.empty()) return;
      next = std::move(wishes.waiting.front());
      wishes.waiting.pop_front();
    }
    next();
  }
}

// Xlib ends the program when this returns, and with it volumes that nobody saved.
int keep_program_without_screen(Display*) {
  {
    const std::lock_guard guard(wishes.mutex);
    wishes.lost = true;
    wishes.answered.notify_all();
  }
  debug_printf(LOG_SYS_GGI_OUT, LOG_SEV_ERROR, "The screen has gone; the program goes on without windows.\n");
  for (;;) pause();
}

// Xlib ends the program for any request that comes too late, such as a text for a program that has gone.
int go_on_after_error(Display* display, XErrorEvent* error) {
  char text[100];
  XGetErrorText(display, error->error_code, text, sizeof text);
  debug_printf(LOG_SYS_GGI_OUT, LOG_SEV_NOTICE, "The screen refuses request %d: %s.\n", error->request_code,
               text);
  return 0;
}

// ---- Texts ----

// Letters that windows cannot show become "?".
std::string to_latin1(const std::string& text) {
  char* const result = SDL_iconv_string("ISO-8859-1", "UTF-8", text.c_str(), text.size() + 1);
  std::string copy = result ? result : "";
  SDL_free(result);
  return copy;
}

// ---- Windows ----

struct size {
  int width, height;
  bool operator==(const size&) const = default;
};

class sdl_window final : public screen_window {
 public:
  sdl_window(gii_source* input, std::shared_ptr<shown_picture> picture)
      : input_(input), picture_(std::move(picture)) {}
  void open();
  void close() override;

  void resize(int width, int height) override {
    post([=, this] { follow({width, height}); });
  }
  void show(int x, int y, int width, int height) override;
  void set_title(const std::string& title) override {
    post([this, text = text_as_utf8(title)] { SDL_SetWindowTitle(handle_, text.c_str()); });
  }
  void move(int x, int y) override {
    post([=, this] {
      SDL_SetWindowPosition(handle_, x, y);
      placed_ = true;
    });
  }
  void get_position(int* x, int* y) override {
    const auto position = ask<SDL_Point>([this] {
      place();
      SDL_Point found = {0, 0};
      SDL_GetWindowPosition(handle_, &found.x, &found.y);
      return found;
    });
    if (!position) return;
    *x = position->x;
    *y = position->y;
  }
  void stack(ggi_zorder order) override;
  void iconify(bool iconified) override {
    post([=, this] { iconified ? SDL_MinimizeWindow(handle_) : SDL_RestoreWindow(handle_); });
  }
  void maximize() override {
    post([this] { SDL_MaximizeWindow(handle_); });
  }

  // For the thread of SDL only.
  SDL_Window* handle() const { return handle_; }
  void send(gii_event event);
  void send_key(const SDL_KeyboardEvent& key, uint32_t typed);
  void draw(const SDL_Rect& part);
  void draw_all() { draw({0, 0, ggi_largest_size, ggi_largest_size}); }
  void report_size();
  bool is(Window number) const;
  void replace();

 private:
  void place();
  void follow(size wanted);
  void draw_changes();
  std::shared_ptr<shown_picture> picture();

  SDL_Window* handle_ = nullptr;
  size size_ = {0, 0};         // as the program wants it
  std::vector<size> offered_;  // by the user, until the program follows
  bool placed_ = false, visible_ = false;
  key_names pressed_[SDL_NUM_SCANCODES] = {};  // a release has the names of its press

  std::mutex mutex_;   // guards what follows
  gii_source* input_;  // null once the program has closed the window, and so is the next
  std::shared_ptr<shown_picture> picture_;
  SDL_Rect changed_ = {};  // not drawn yet
  bool drawing_due_ = false;
};

auto& windows = *new std::vector<sdl_window*>;  // the newest last; outlives the program's end, too

sdl_window* find_window(Uint32 id) {
  SDL_Window* const handle = SDL_GetWindowFromID(id);
  const auto found = std::ranges::find(windows, handle, &sdl_window::handle);
  return found == windows.end() ? nullptr : *found;
}

// SDL waits until the screen says that the window is hidden, and for ever when another program has destroyed
// it. So it hears that at once.
void close_window(SDL_Window* handle) {
  SDL_SysWMinfo info;
  SDL_VERSION(&info.version);
  if (SDL_GetWindowWMInfo(handle, &info)) {
    XEvent hidden = {};
    hidden.xunmap = {UnmapNotify, 0, 0, info.info.x11.display, info.info.x11.window, info.info.x11.window, 0};
    XPutBackEvent(info.info.x11.display, &hidden);
  }
  SDL_DestroyWindow(handle);
}

void sdl_window::open() {
  post([this] {
    if (!picture()) return;  // closed before the screen got round to it
    handle_ = SDL_CreateWindow("", SDL_WINDOWPOS_UNDEFINED, SDL_WINDOWPOS_UNDEFINED, 16, 16,
                               SDL_WINDOW_RESIZABLE | SDL_WINDOW_HIDDEN);
    if (handle_) windows.push_back(this);
  });
}

void sdl_window::close() {
  {
    const std::lock_guard guard(mutex_);
    input_ = nullptr;
    picture_ = nullptr;
  }
  post([this] {
    std::erase(windows, this);
    if (handle_) close_window(handle_);
    delete this;
  });
}

std::shared_ptr<shown_picture> sdl_window::picture() {
  const std::lock_guard guard(mutex_);
  return picture_;
}

void sdl_window::send(gii_event event) {
  const std::lock_guard guard(mutex_);
  if (input_) giiSend(input_, &event);
}

// SDL waits until the screen says that it shows the window, and for ever when a window manager that starts
// just then misses the request. So it is asked for again until it has come.
void show_window(SDL_Window* handle) {
  SDL_SysWMinfo info;
  SDL_VERSION(&info.version);
  if (SDL_GetWindowWMInfo(handle, &info)) {
    Display* const display = info.info.x11.display;
    XWindowAttributes now;
    for (int tries = 0;
         XGetWindowAttributes(display, info.info.x11.window, &now) && now.map_state == IsUnmapped; ++tries) {
      if (tries % 100 == 0) XMapRaised(display, info.info.x11.window);
      SDL_Delay(tries < 20 ? 1 : 10);
    }
  }
  SDL_ShowWindow(handle);
}

// In the middle of the screen, unless the program knows a better place. That depends on the size.
void sdl_window::place() {
  if (placed_) return;
  placed_ = true;
  SDL_SetWindowPosition(handle_, SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED);
}

// The program takes over sizes that the user gave the window some time ago. While newer ones are on their way
// the window stays as it is, else it would fight the user's hand.
void sdl_window::follow(size wanted) {
  size_ = wanted;
  const auto taken = std::ranges::find(offered_, wanted);
  offered_.erase(offered_.begin(), taken == offered_.end() ? taken : taken + 1);
  size now = size_;
  SDL_GetWindowSize(handle_, &now.width, &now.height);
  if (offered_.empty() && now != wanted) SDL_SetWindowSize(handle_, wanted.width, wanted.height);
}

bool sdl_window::is(Window number) const {
  SDL_SysWMinfo info;
  SDL_VERSION(&info.version);
  return SDL_GetWindowWMInfo(handle_, &info) && info.info.x11.window == number;
}

// Another program has destroyed it. Only this one can close a window for good, so a new one takes its place.
void sdl_window::replace() {
  const std::string title = SDL_GetWindowTitle(handle_);
  int x, y;
  SDL_GetWindowPosition(handle_, &x, &y);
  close_window(handle_);
  handle_ = SDL_CreateWindow(title.c_str(), x, y, std::max(size_.width, 1), std::max(size_.height, 1),
                             SDL_WINDOW_RESIZABLE | (visible_ ? SDL_WINDOW_SHOWN : SDL_WINDOW_HIDDEN));
  offered_.clear();
  if (visible_) draw_all();
}

void sdl_window::report_size() {
  size now = size_;
  SDL_GetWindowSize(handle_, &now.width, &now.height);
  if (!visible_ || now == size_ || (!offered_.empty() && now == offered_.back())) return;
  offered_.push_back(now);
  gii_event event = gii_new_event(evCommand, 0);
  event.command.code = GII_MODE_REQUEST;
  event.command.mode = {now.width, now.height};
  send(event);
}

void sdl_window::show(int x, int y, int width, int height) {
  {
    const std::lock_guard guard(mutex_);
    const SDL_Rect part = {x, y, width, height}, before = changed_;
    SDL_UnionRect(&before, &part, &changed_);
    if (std::exchange(drawing_due_, true)) return;
  }
  post([this] { draw_changes(); });
}

void sdl_window::draw_changes() {
  SDL_Rect part;
  {
    const std::lock_guard guard(mutex_);
    part = std::exchange(changed_, {});
    drawing_due_ = false;
    if (!input_) return;  // closed meanwhile: the screen takes a while to show a window, and others wait
  }
  if (!std::exchange(visible_, true)) {
    place();
    show_window(handle_);
    draw_all();
  } else {
    draw(part);
  }
}

void sdl_window::draw(const SDL_Rect& part) {
  const auto shown = picture();
  SDL_Surface* const surface = shown ? SDL_GetWindowSurface(handle_) : nullptr;
  if (!surface) return;
  const SDL_Rect screen = {0, 0, surface->w, surface->h};
  SDL_Rect seen;
  if (!SDL_IntersectRect(&part, &screen, &seen)) return;
  {
    const std::lock_guard guard(shown->mutex);
    const SDL_Rect picture = {0, 0, shown->width, shown->height};
    SDL_Rect known;
    const bool some = SDL_IntersectRect(&seen, &picture, &known);
    if (!some || !SDL_RectEquals(&seen, &known)) SDL_FillRect(surface, &seen, 0);
    if (some) {
      const ggi_pixel* const from = &shown->pixels[known.x + size_t(known.y) * picture.w];
      auto* const to = static_cast<char*>(surface->pixels) + size_t(known.y) * surface->pitch +
                       size_t(known.x) * surface->format->BytesPerPixel;
      SDL_ConvertPixels(known.w, known.h, SDL_PIXELFORMAT_RGB888, from, picture.w * 4,
                        surface->format->format, to, surface->pitch);
    }
  }
  SDL_UpdateWindowSurfaceRects(handle_, &seen, 1);
}

void sdl_window::stack(ggi_zorder order) {
  post([=, this] {
    if (order == GGI_WMH_TOP) return SDL_RaiseWindow(handle_);
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (SDL_GetWindowWMInfo(handle_, &info)) XLowerWindow(info.info.x11.display, info.info.x11.window);
  });
}

void sdl_window::send_key(const SDL_KeyboardEvent& key, uint32_t typed) {
  const bool released = key.type == SDL_KEYUP;
  key_names& names = pressed_[key.keysym.scancode];
  if (!released) names = name_key(key.keysym, typed);
  gii_event event = gii_new_event(released ? evKeyRelease : key.repeat ? evKeyRepeat : evKeyPress, 0);
  event.key.modifiers = held_modifiers(key.keysym.mod);
  event.key.symbol = names.symbol;
  event.key.label = names.label;
  event.key.button = key.keysym.scancode;
  send(event);
}

// ---- What the user does ----

bool next_event(SDL_Event* next, SDL_eventaction action = SDL_GETEVENT) {
  return SDL_PeepEvents(next, 1, action, SDL_FIRSTEVENT, SDL_LASTEVENT) > 0;
}

// The text that a key typed comes right behind it.
uint32_t take_typed_character() {
  SDL_Event text;
  if (!next_event(&text, SDL_PEEKEVENT) || text.type != SDL_TEXTINPUT) return 0;
  next_event(&text);
  const std::string typed = to_latin1(text.text.text);
  return typed.empty() ? 0 : static_cast<unsigned char>(typed[0]);
}

// From an input method, without keys.
void type(sdl_window* into, const std::string& text) {
  for (const char each : text) {
    for (const gii_event_type kind : {evKeyPress, evKeyRelease}) {
      gii_event event = gii_new_event(kind, 0);
      event.key.symbol = event.key.label = static_cast<unsigned char>(each);
      into->send(event);
    }
  }
}

void request_close(sdl_window* window) {
  gii_event event = gii_new_event(evLibrary, 0);
  event.library.code = GII_CLOSE_REQUEST;
  window->send(event);
}

void handle_window_event(sdl_window* window, const SDL_WindowEvent& what) {
  switch (what.event) {
    case SDL_WINDOWEVENT_EXPOSED:
    case SDL_WINDOWEVENT_SIZE_CHANGED:
      return window->draw_all();
    case SDL_WINDOWEVENT_CLOSE:
      return request_close(window);
    default:
      return;
  }
}

// The texts that programs exchange, and whose they are.
class clipboards {
 public:
  void watch(Display* display) {
    display_ = display;
    kinds_[GGI_WMH_CLIPBOARD].atom = XInternAtom(display_, "CLIPBOARD", 0);
    kinds_[GGI_WMH_SELECTION].atom = XInternAtom(display_, "PRIMARY", 0);
  }

  void set(ggi_clipboard which, const std::string& text) {
    // An empty selection would take it from another program.
    if (which == GGI_WMH_SELECTION && text.empty()) return;
    which == GGI_WMH_CLIPBOARD ? SDL_SetClipboardText(text.c_str())
                               : SDL_SetPrimarySelectionText(text.c_str());
    kinds_[which].owner = owner(which);
    kinds_[which].ours = true;
  }

  // One event of SDL stands for both kinds.
  void report_changes() {
    for (const ggi_clipboard which : {GGI_WMH_CLIPBOARD, GGI_WMH_SELECTION}) {
      const Window now = owner(which);
      if (now == std::exchange(kinds_[which].owner, now)) continue;
      const bool lost = std::exchange(kinds_[which].ours, false);
      gii_event event = gii_new_event(evLibrary, 0);
      event.library.code = which == GGI_WMH_CLIPBOARD ? (lost ? GII_CLIPBOARD_LOST : GII_CLIPBOARD_CHANGED)
                                                      : (lost ? GII_SELECTION_LOST : GII_SELECTION_CHANGED);
      // Who showed that it was chosen may be in any.
      for (sdl_window* each : windows) each->send(event);
    }
  }

 private:
  Window owner(ggi_clipboard which) const { return XGetSelectionOwner(display_, kinds_[which].atom); }
  Display* display_ = nullptr;
  struct {
    Atom atom = 0;
    Window owner = 0;
    bool ours = false;
  } kinds_[2];
} exchanged;

// SDL tells of windows that others destroyed only by what the X server says. Of that nothing else is wanted.
int want_event(void*, SDL_Event* event) {
  return event->type != SDL_SYSWMEVENT || event->syswm.msg->msg.x11.event.type == DestroyNotify;
}

void handle_destroyed(Window number) {
  const auto found = std::ranges::find_if(windows, [=](const sdl_window* each) { return each->is(number); });
  if (found == windows.end()) return;  // closed by this program
  (*found)->replace();
  request_close(*found);
}

void handle(const SDL_Event& what) {
  if (what.type == SDL_CLIPBOARDUPDATE) return exchanged.report_changes();
  if (what.type == SDL_SYSWMEVENT) {
    return handle_destroyed(what.syswm.msg->msg.x11.event.xdestroywindow.window);
  }
  sdl_window* const window = find_window(what.window.windowID);  // where all types below have it
  if (!window) return;
  switch (what.type) {
    case SDL_WINDOWEVENT:
      return handle_window_event(window, what.window);
    case SDL_KEYDOWN:
      return window->send_key(what.key, take_typed_character());
    case SDL_KEYUP:
      return window->send_key(what.key, 0);
    case SDL_TEXTINPUT:
      return type(window, to_latin1(what.text.text));
    case SDL_MOUSEMOTION: {
      gii_event event = gii_new_event(evPtrAbsolute, 0);
      event.pointer.x = what.motion.x;
      event.pointer.y = what.motion.y;
      return window->send(event);
    }
    case SDL_MOUSEWHEEL: {
      gii_event event = gii_new_event(evPtrRelative, 0);
      event.pointer.wheel = what.wheel.y;
      return event.pointer.wheel ? window->send(event) : void();
    }
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP: {
      constexpr uint32_t numbers[] = {0, 1, 3, 2};  // left, middle and right
      if (what.button.button >= std::size(numbers)) return;
      gii_event event =
          gii_new_event(what.type == SDL_MOUSEBUTTONDOWN ? evPtrButtonPress : evPtrButtonRelease, 0);
      event.button.button = numbers[what.button.button];
      return window->send(event);
    }
    default:
      return;
  }
}

// Grabs report in pairs that the pointer leaves and enters, so this is asked between the events.
void report_pointer_leaving() {
  static Uint32 within = 0;
  SDL_Window* const handle = SDL_GetMouseFocus();
  const Uint32 now = handle ? SDL_GetWindowID(handle) : 0;
  const Uint32 before = std::exchange(within, now);
  if (sdl_window* const left = before != now ? find_window(before) : nullptr) {
    gii_event event = gii_new_event(evCommand, 0);
    event.command.code = GII_POINTER_LEFT;
    left->send(event);
  }
}

// ---- The thread ----

Display* connection = nullptr;

std::string start_sdl() {
  SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11");
  SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
  SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");  // else the click that activates a window is lost
  SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
  SDL_SetHint(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0");
  SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
  SDL_SetMainReady();
  if (SDL_Init(SDL_INIT_VIDEO) != 0) return SDL_GetError();
  SDL_SetEventFilter(want_event, nullptr);
  SDL_EventState(SDL_SYSWMEVENT, SDL_ENABLE);
  SDL_EnableScreenSaver();
  SDL_StartTextInput();
  XSetIOErrorHandler(keep_program_without_screen);
  XSetErrorHandler(go_on_after_error);
  // SDL tells its connection only to who has a window.
  SDL_Window* const hidden = SDL_CreateWindow("", 0, 0, 1, 1, SDL_WINDOW_HIDDEN);
  SDL_SysWMinfo info;
  SDL_VERSION(&info.version);
  if (!hidden || !SDL_GetWindowWMInfo(hidden, &info)) return SDL_GetError();
  connection = info.info.x11.display;
  exchanged.watch(connection);
  return "";
}

void wait_for_work() {
  if (XPending(connection)) return;  // read already, while SDL waited for an answer
  pollfd sources[] = {{ConnectionNumber(connection), POLLIN, 0}, {wish_waits, POLLIN, 0}};
  poll(sources, std::size(sources), -1);
  eventfd_t count;
  eventfd_read(wish_waits, &count);
}

void serve() {
  for (;;) {
    wait_for_work();
    grant_wishes();
    SDL_PumpEvents();
    for (SDL_Event next; next_event(&next); grant_wishes()) handle(next);
    for (sdl_window* each : windows) each->report_size();
    report_pointer_leaving();
  }
}

class sdl_display final : public screen_display {
 public:
  screen_window_ptr open(gii_source* input, std::shared_ptr<shown_picture> picture) override {
    {
      const std::lock_guard guard(wishes.mutex);
      if (wishes.lost) return nullptr;
    }
    auto* const window = new sdl_window(input, std::move(picture));
    window->open();
    return screen_window_ptr(window);
  }
  void set_text(ggi_clipboard which, const std::string& text) override {
    post([which, text = text_as_utf8(text)] { exchanged.set(which, text); });
  }
  std::optional<std::string> get_text(ggi_clipboard which) override {
    const auto text = ask<std::string>([=] {
      char* const copy = which == GGI_WMH_CLIPBOARD ? SDL_GetClipboardText() : SDL_GetPrimarySelectionText();
      std::string converted = to_latin1(copy ? copy : "");
      SDL_free(copy);
      return converted;
    });
    return text && text->empty() ? std::nullopt : text;
  }
};

}  // namespace

extern "C" __attribute__((visibility("default"))) screen_start zemtal_start_screen;

screen_display* zemtal_start_screen(std::string* problem) {
  bool started = false;
  std::thread([&] {
    const std::string result = start_sdl();
    {
      const std::lock_guard guard(wishes.mutex);
      *problem = result;
      started = true;
      wishes.answered.notify_all();
    }
    if (result.empty()) serve();
  }).detach();
  std::unique_lock guard(wishes.mutex);
  wishes.answered.wait(guard, [&] { return started || wishes.lost; });
  return problem->empty() && !wishes.lost ? new sdl_display : nullptr;
}
