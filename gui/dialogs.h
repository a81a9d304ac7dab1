// Dialogs: the program asks, somebody answers.
//
// A dialog lies in a window of the program, or in one of its own that takes all input until it is answered.
// The call waits for the answer, on any thread, with the command lock free for others: look up again what was
// held before. It counts as cancelled when its window is closed, when the client who asked hangs up, and when
// the program ends.
//
// Options are letters in front of a text, in any order: T and a number of seconds, after which a message
// closes itself; D: nobody waits, the dialog stays until it is closed and has no answer; I: it is kept inside
// of its window.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "gui/widgets/palette.h"

struct window;

struct dialog_place {
  window* parent = nullptr;   // null: a window of its own
  int x = -1, y = -1;         // both -1: in the middle
  int width = 0, height = 0;  // below 1: as large as it likes; never too small to be read
};

struct dialog_options {
  bool detached = false;
  int seconds = 0;
  bool inside = false;
};
dialog_options parse_dialog_options(const char* text);

enum class severity { info, caution, warning, danger, error };
// Null texts stand for the default ones.
void widget_message(const dialog_place& where, severity kind, const char* text, const char* title,
                    const char* options);
bool widget_check_confirm(const dialog_place& where, const char* question, const char* title,
                          const char* options);
std::optional<std::string> widget_get_string(const dialog_place& where, const char* question,
                                             const char* title, const char* options, const char* preset);
// One line of `width` characters in a window.
std::optional<std::string> widget_get_string_quick(const dialog_place& where, const char* options,
                                                   const char* preset);
// The number of the entry that was chosen, or -1. In a window only.
int widget_dropdown(const dialog_place& where, const char* options, const std::vector<std::string>& entries);
// `filters`: names and endings with "/" between them, such as "All/*/Pictures/*.png". `buttons`: their labels
// in the same way; what a third, fourth or fifth closes begins with "//**3**//" and so on.
std::optional<std::string> widget_open_file(const dialog_place& where, const char* folder, const char* file,
                                            const char* filters, const char* buttons, const char* options,
                                            const char* title);

ZT_API const widget_palette pal_confirm, pal_options, pal_caution, pal_warning, pal_danger;
