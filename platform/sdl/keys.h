// What SDL's keys are called in events.
#pragma once

#include <SDL2/SDL_keyboard.h>

#include <algorithm>
#include <iterator>

#include "platform/gii.h"

struct key_names {
  uint32_t symbol, label;
};

inline uint32_t function_key(SDL_Keycode key) {
  // The number pad's keys have these meanings when they type nothing.
  constexpr struct {
    SDL_Keycode key;
    uint32_t symbol;
  } keys[] = {
      {SDLK_RETURN, GII_ENTER},
      {SDLK_KP_ENTER, GII_ENTER},
      {SDLK_BACKSPACE, GII_BACKSPACE},
      {SDLK_TAB, GII_TAB},
      {SDLK_ESCAPE, gii_escape},
      {SDLK_DELETE, GII_DELETE},
      {SDLK_INSERT, GII_INSERT},
      {SDLK_UP, GII_UP},
      {SDLK_DOWN, GII_DOWN},
      {SDLK_LEFT, GII_LEFT},
      {SDLK_RIGHT, GII_RIGHT},
      {SDLK_PAGEUP, GII_PAGE_UP},
      {SDLK_PAGEDOWN, GII_PAGE_DOWN},
      {SDLK_HOME, GII_HOME},
      {SDLK_END, GII_END},
      {SDLK_KP_PERIOD, GII_DELETE},
      {SDLK_KP_0, GII_INSERT},
      {SDLK_KP_1, GII_END},
      {SDLK_KP_2, GII_DOWN},
      {SDLK_KP_3, GII_PAGE_DOWN},
      {SDLK_KP_4, GII_LEFT},
      {SDLK_KP_6, GII_RIGHT},
      {SDLK_KP_7, GII_HOME},
      {SDLK_KP_8, GII_UP},
      {SDLK_KP_9, GII_PAGE_UP},
  };
  constexpr uint32_t f1 = 0xe101, f13 = f1 + 12;
  if (key >= SDLK_F1 && key <= SDLK_F12) return f1 + static_cast<uint32_t>(key - SDLK_F1);
  if (key >= SDLK_F13 && key <= SDLK_F24) return f13 + static_cast<uint32_t>(key - SDLK_F13);
  const auto* const found = std::ranges::find(keys, key, [](const auto& row) { return row.key; });
  return found == std::end(keys) ? gii_no_key : found->symbol;
}

// The labels of shift, control, alt and the like; 0 for other keys. Lock keys are none of them.
inline uint32_t modifier_label(SDL_Keycode key) {
  constexpr uint32_t left = 0xe300, right = 0xe340;
  switch (key) {
    case SDLK_LSHIFT:
      return left;
    case SDLK_RSHIFT:
      return right;
    case SDLK_LCTRL:
      return left + 1;
    case SDLK_RCTRL:
      return right + 1;
    case SDLK_LALT:
      return left + 2;
    case SDLK_RALT:
      return right + 2;
    case SDLK_LGUI:
      return left + 3;
    case SDLK_RGUI:
      return right + 3;
    case SDLK_MODE:
      return left + 4;
    default:
      return 0;
  }
}

// `typed` is the character that came with the key, 0 for none.
inline key_names name_key(const SDL_Keysym& key, uint32_t typed) {
  if (const uint32_t label = modifier_label(key.sym)) return {gii_no_key, label};
  constexpr uint32_t case_bit = 0x20;
  const auto code = static_cast<uint32_t>(key.sym);
  const bool letter = code >= 'a' && code <= 'z';
  const bool accented = code >= 0xe0 && code <= 0xfe && code != 0xf7;
  const bool has_control_code = letter || (code >= '@' && code <= '_' && code <= 0xff);
  key_names names = {typed, 0};
  if (key.mod & KMOD_CTRL && !(key.mod & (KMOD_MODE | KMOD_RALT)) && has_control_code) {
    names.symbol = code & 31;
  } else if (!typed) {
    names.symbol = function_key(key.sym);
  }
  names.label = letter || accented ? code - case_bit : names.symbol;
  return names;
}

// Of the event itself, without sides.
inline uint32_t held_modifiers(uint16_t mod) {
  return (mod & KMOD_SHIFT ? 1u : 0u) | (mod & KMOD_CTRL ? 2u : 0u) | (mod & KMOD_ALT ? 4u : 0u);
}
