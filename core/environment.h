// Environment variables. Scripts change them while other threads read them, in library functions too; so a
// change never frees what a reader may look at.
#pragma once

const char* environment(const char* name);                  // null when there is none
void set_environment(const char* name, const char* value);  // null removes it
