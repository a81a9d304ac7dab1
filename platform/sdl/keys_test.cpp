#include "platform/sdl/keys.h"

#include <doctest/doctest.h>

TEST_CASE("symbols and labels of keys") {
  const struct {
    SDL_Keycode key;
    int mod;
    uint32_t typed, symbol, label;
  } cases[] = {
      {SDLK_a, 0, 'a', 'a', 'A'},
      {SDLK_a, KMOD_LSHIFT, 'A', 'A', 'A'},
      {SDLK_1, KMOD_LSHIFT, '!', '!', '!'},
      {SDLK_c, KMOD_LCTRL, 0, 3, 'C'},
      {SDLK_c, KMOD_LCTRL, 'c', 3, 'C'},  // some layouts type it all the same
      {SDLK_LEFTBRACKET, KMOD_RCTRL, 0, 27, 27},
      {SDLK_q, KMOD_LCTRL | KMOD_RALT, '@', '@', 'Q'},  // as AltGr arrives
      {0xe4, 0, 0xe4, 0xe4, 0xc4},
      {SDLK_LEFT, 0, 0, 0xe034, 0xe034},
      {SDLK_KP_4, 0, 0, 0xe034, 0xe034},
      {SDLK_KP_4, KMOD_NUM, '4', '4', '4'},
      {SDLK_F2, 0, 0, 0xe102, 0xe102},
      {SDLK_F13, 0, 0, 0xe10d, 0xe10d},
      {SDLK_RETURN, 0, 0, 13, 13},
      {SDLK_RSHIFT, KMOD_RSHIFT, 0, 0xe000, 0xe340},
      {SDLK_CAPSLOCK, KMOD_CAPS, 0, 0xe000, 0xe000},
  };
  for (const auto& c : cases) {
    CAPTURE(c.key);
    CAPTURE(c.mod);
    const SDL_Keysym key = {SDL_SCANCODE_UNKNOWN, c.key, static_cast<uint16_t>(c.mod), 0};
    CHECK(name_key(key, c.typed).symbol == c.symbol);
    CHECK(name_key(key, c.typed).label == c.label);
  }
  CHECK(held_modifiers(KMOD_RSHIFT | KMOD_LCTRL | KMOD_CAPS) == 3);
}
