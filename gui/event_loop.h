// The main thread's loop: scheduled commands, timers and input, then a frame when something happened.
//
// Anything that has work for the loop wakes its wait.
#pragma once

#include "core/export.h"

struct auth_session;
struct cmd_context;
struct var_scope;

// Receives what the command wrote.
using schedule_callback = void (*)(void* cookie, const char* output, int length);

ZT_API int accept_input_init(auth_session* session);
ZT_API int accept_input_exit();
ZT_API int accept_input(int wait, int lock_flag);
ZT_API int acceptInputAndRedraw(int lock_flag);
ZT_API int accept_input_schedule_command(const char* command, const char* args, unsigned flags,
                                         unsigned flags2, schedule_callback done, void* cookie,
                                         var_scope* scope, auth_session* session);
ZT_API int input_check_escapes();
ZT_API int inputCheckEscapesTS();

// Ends the wait for input. Any thread, any time. Threads that run commands call it when the quit code is set.
void wake_event_loop();
