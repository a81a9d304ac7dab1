// Login sessions and the checks that admit users.
#pragma once

#include <cstdint>
#include <memory>

#include "core/export.h"

enum session_rights : uint32_t {
  SESSION_VIEW = 0x1,
  SESSION_INPUT = 0x2,
  SESSION_TAKELEAD = 0x4,
  SESSION_ONCE = 0x10000,  // a template that its first use removes
};

struct auth_session {
  char user[32];  // empty for a template
  char group[32];
  uint32_t flags;
  uint8_t id[16];
  char hexid[33];
};

// Whoever works in the name of a session owns a share of it: connections, commands, events. So it stays what
// it was until the last of them is done, even when it has left the list meanwhile.
using session_ptr = std::shared_ptr<auth_session>;

ZT_API int authInit();
ZT_API const char* authSessionNext();
ZT_API_CLASS session_ptr authSessionAdd(const char* user, const char* group, uint32_t flags);
ZT_API_CLASS session_ptr authSessionFind(const char* hexid);
ZT_API_CLASS session_ptr authSessionFindBin(const uint8_t* id);
ZT_API int authSessionValidate(const auth_session* session);  // is it in the list?
ZT_API int authSessionDel(const auth_session* session);       // takes it out
ZT_API_CLASS session_ptr authSessionFindExtend(const char* user);
ZT_API_CLASS session_ptr authSessionExtend(const char* user);
// Stands for visitors who have none: it has no rights, and SESSION_SHOW does not find it.
session_ptr authStranger();
ZT_API int authUserPass(const char* user, const char* password);
ZT_API int authUserInGroup(const char* user, const char* group);
ZT_API int authUserTrust(const char* user, const char* token);
ZT_API int getcookie(char* buffer, int size);

// The name of the user whose command runs; null or "" means the global user. It belongs to the thread that
// set it: when a command gives up the lock for a while, it finds its own user again.
ZT_API const char* const* activeuser;
ZT_API int activeuser_set(const char* name);
// The same for a session, or for nobody's.
void activeuser_set(const session_ptr& session);
