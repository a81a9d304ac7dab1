// How fast passwords can be guessed. The shared secret and what is signed with it are too long for that, and
// quickly checked: who has them gets in at once, whoever guesses beside him.
#pragma once

#include <sys/socket.h>

#include <functional>

// Calls is_right(), which may hold up commands: for one guess of a machine at a time, and for half a second
// after a wrong one for none. Others do not wait for it. False without a call when the client has gone or
// others of his machine were wrong too often before him. Not to be called with the command lock held.
bool try_login(const sockaddr_storage& peer, const std::function<bool()>& is_right);
