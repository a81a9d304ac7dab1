// The built-in command set.
#pragma once

#include "core/export.h"

// Registers the built-in commands, 1 when the data tree lacks the macros.
ZT_API int intcommand_init();
