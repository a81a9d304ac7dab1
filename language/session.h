// Login sessions and the checks that admit users.
#pragma once

#include <cstdint>

#include "core/export.h"

enum session_rights : uint32_t {
  SESSION_VIEW = 0x1,
  SESSION_INPUT = 0x2,
  SESSION_TAKELEAD = 0x4,
  SESSION_ONCE = 0x10000,  // a template that its first use removes
};

struct auth_session {
  auth_session* next;
  char user[32];  // empty for a template
  char group[32];
  uint32_t flags;
  uint8_t id[16];
  char hexid[33];
};

ZT_API int authInit();
ZT_API const char* authSessionNext();
ZT_API auth_session* authSessionAdd(const char* user, const char* group, uint32_t flags);
ZT_API auth_session* authSessionFind(const char* hexid);
ZT_API auth_session* authSessionFindBin(const uint8_t* id);
ZT_API int authSessionValidate(const auth_session* session);
ZT_API int authSessionDel(auth_session* session);
ZT_API auth_session* authSessionFindExtend(const char* user);
ZT_API auth_session* authSessionExtend(const char* user);
ZT_API int authUserPass(const char* user, const char* password);
ZT_API int authUserInGroup(const char* user, const char* group);
ZT_API int authUserTrust(const char* user, const char* token);
ZT_API int getcookie(char* buffer, int size);

// The name of the user whose command runs. The caller keeps the text alive; null or "" means the global user.
ZT_API const char* const* activeuser;
ZT_API int activeuser_set(const char* name);
