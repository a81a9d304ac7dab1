// For renderers that show what their own threads fetch, such as videos and parts of large pictures.
#pragma once

#include <functional>

#include "core/export.h"

struct renderer;

// Draws those instances again for which `shows` is true. Takes the command lock and wakes the main thread.
ZT_API_CLASS void draw_instances_again(const std::function<bool(const renderer&)>& shows);

// Lets others run commands until the body has ended. Whatever the caller held before may be gone afterwards:
// look it up again by name.
ZT_API_CLASS void without_command_lock(const std::function<void()>& body);
