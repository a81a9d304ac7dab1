// The main thread's loop: scheduled commands, timers and input, then a frame when something happened.
//
// Only the main thread runs passes. It holds the command lock all the time and gives it up only while it
// waits, so whoever calls a pass from within a command finds what it held before by name again. There is a
// single wait, which everybody ends who has work for the loop.
#pragma once

#include <cstddef>
#include <memory>

#include "core/export.h"

class bell;
struct auth_session;
struct var_scope;
struct view;

// Receives what the command wrote; not called when it wrote nothing.
using schedule_callback = void (*)(void* cookie, const char* output, int length);

// Input from windows comes in the name of the session.
ZT_API int accept_input_init(const std::shared_ptr<auth_session>& session);
ZT_API int accept_input_exit();

// One pass. With `wait` it sleeps until there is something to do; nonzero when something was done.
ZT_API int accept_input(int wait);
// A pass on behalf of a command: on the main thread at once, for any other the main thread does it while the
// command lock is free. With `wait` until something was done, the client has gone or the program ends.
ZT_API int run_input_pass(bool wait);
// Passes until something was done, then a frame. 1 when the program is to end.
ZT_API int acceptInputAndRedraw();

// Hands a command to the main thread, from any thread. Bit 0 of `quiet` keeps the command out of the log
// file. It finds `scope` as $widget; bit 0 of `destroy_scope` ends the scope with the command.
ZT_API int accept_input_schedule_command(const char* command, const char* args, unsigned quiet,
                                         unsigned destroy_scope, schedule_callback done, void* cookie,
                                         var_scope* scope, const std::shared_ptr<auth_session>& session);

size_t accept_input_scheduled();  // how many commands wait

// Draws the current view anew while a command still runs. On the main thread here; for any other the main
// thread does it, and the command lock is free meanwhile: look up again what was held before.
ZT_API void draw_work_in_progress();
// The current view with an exact picture of what the command works on, which is drawn again when others went
// to another volume meanwhile. Null when the view or the volume has ended, or others leave no time.
ZT_API view* draw_current_view();

bool on_main_thread();

ZT_API int input_check_escapes();  // counts the abort keys that wait among the input

// For who has run commands on another thread, with the command lock held: has he to wake the loop? They may
// have left a frame to draw, a flight to begin, or the program to end.
bool commands_left_work();

// Rings after every frame.
extern bell frame_drawn;
// For other threads: lets the frame begin that shows what earlier commands changed. Takes the command lock.
void wait_for_due_frame();
