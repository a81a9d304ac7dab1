// The colours that windows and widgets are drawn with. Pixels are the same on every visual, so they are known
// before there is one.
#pragma once

#include "platform/ggi.h"

constexpr ggi_pixel GP_white = 0xffffff;
constexpr ggi_pixel GP_darkgrey = 0x404040;
constexpr ggi_pixel GP_grey = 0x808080;
constexpr ggi_pixel GP_lightgrey = 0xc0c0c0;
constexpr ggi_pixel GP_black = 0x000000;
constexpr ggi_pixel GP_red = 0xff0000;
constexpr ggi_pixel GP_green = 0x00ff00;
constexpr ggi_pixel GP_blue = 0x0000ff;
constexpr ggi_pixel GP_darkcyan = 0x000811;
