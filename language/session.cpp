#include "language/session.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fstream>
#include <mutex>
#include <string>
#include <vector>

#include "core/global_state.h"
#include "core/lock.h"
#include "core/log.h"
#include "core/paths.h"
#include "language/command.h"
#include "language/expression.h"
#include "language/input_vars.h"
#include "language/vars.h"

static std::mutex list_mutex;
static std::vector<session_ptr> sessions;  // the newest last, found first
static char active_user[sizeof auth_session::user];
static const char* active_name = global_state.user;  // that, or the one above
const char* const* activeuser = &active_name;

int authInit() {
  if (RAND_status() == 1) return 0;
  fputs("No enough entropy to properly seed session.", stderr);
  return 0;
}

static bool make_identifier(uint8_t* id, char* hexid) {
  if (RAND_bytes(id, 16) != 1) return false;
  bin2hex(id, 16, hexid);
  hexid[32] = 0;
  return true;
}

const char* authSessionNext() {
  thread_local char hexid[33];
  uint8_t id[16];
  return make_identifier(id, hexid) ? hexid : "";
}

static session_ptr new_session() {
  return {new auth_session{}, [](auth_session* session) {
            OPENSSL_cleanse(session, sizeof *session);
            delete session;
          }};
}

session_ptr authSessionAdd(const char* user, const char* group, uint32_t flags) {
  session_ptr session = new_session();
  if (!make_identifier(session->id, session->hexid)) return nullptr;
  if (user) zt_strncpy(session->user, user, sizeof session->user);
  if (group) zt_strncpy(session->group, group, sizeof session->group);
  session->flags = flags;
  const std::lock_guard guard(list_mutex);
  sessions.push_back(session);
  return session;
}

template <class Condition>
static session_ptr find_session(Condition fits) {
  const std::lock_guard guard(list_mutex);
  const auto found = std::find_if(sessions.rbegin(), sessions.rend(),
                                  [&](const session_ptr& session) { return fits(*session); });
  return found == sessions.rend() ? nullptr : *found;
}

session_ptr authStranger() {
  static const session_ptr nobody = std::make_shared<auth_session>();
  return nobody;
}

session_ptr authSessionFind(const char* hexid) {
  return find_session([&](const auth_session& session) { return strcmp(session.hexid, hexid) == 0; });
}

session_ptr authSessionFindBin(const uint8_t* id) {
  return find_session([&](const auth_session& session) { return memcmp(session.id, id, 16) == 0; });
}

int authSessionValidate(const auth_session* session) {
  return session && find_session([&](const auth_session& other) { return &other == session; }) != nullptr;
}

int authSessionDel(const auth_session* session) {
  const std::lock_guard guard(list_mutex);
  return std::erase_if(sessions, [&](const session_ptr& other) { return other.get() == session; }) != 0;
}

// The first template whose group admits the user. Asking may run a macro, so the list is not held meanwhile.
static session_ptr find_template(const char* user) {
  for (int skipped = 0;; ++skipped) {
    int left = skipped;
    char group[32];
    session_ptr candidate = find_session([&](const auth_session& session) {
      if (session.user[0] || !session.group[0] || left-- > 0) return false;
      memcpy(group, session.group, sizeof group);
      return true;
    });
    if (!candidate || authUserInGroup(user, group)) return candidate;
  }
}

static session_ptr find_own_session(const char* user) {
  return find_session([&](const auth_session& session) { return strcmp(session.user, user) == 0; });
}

session_ptr authSessionFindExtend(const char* user) {
  session_ptr own = find_own_session(user);
  return own ? own : find_template(user);
}

static void announce_login(const char* user) {
  if (!global_state.user[0]) zt_strncpy(global_state.user, user, sizeof global_state.user);
  evdata_set("GLOBAL", user, "LOGIN", "");
  fprintf(stderr, "have login %s.\n", user);
  std::string name = user;
  command_do_action_on_event(&global_state.event, EVENT_LOGIN, name.data(), nullptr);
}

session_ptr authSessionExtend(const char* user) {
  const command_guard guard(command_lock());  // two logins of one user make one session
  if (session_ptr own = find_own_session(user)) return own;
  const session_ptr model = find_template(user);
  if (!model) return nullptr;
  session_ptr session = authSessionAdd(user, model->group, model->flags);
  if (!session) return nullptr;
  if (model->flags & SESSION_ONCE) authSessionDel(model.get());
  announce_login(user);
  return session;
}

// Does a function of the site's macros accept these two texts? It does so by RETURN 0 alone.
static int macro_accepts(const char* function, const char* first, const char* second) {
  std::string arguments = std::string("-m generic/auth/") + function + "(" + string_literal(first) + "," +
                          string_literal(second) + ")";
  const command_guard guard(command_lock());
  scoped_context context;
  context.status = 1;
  std::string command = "CALL";
  command_do_actions(nullptr, command.data(), arguments.data(), &context);
  return context.status == 0;
}

int authUserPass(const char* user, const char* password) {
  return macro_accepts("user login", user, password);
}

int authUserInGroup(const char* user, const char* group) {
  return strcmp(group, "*") == 0 || macro_accepts("group check", group, user);
}

int getcookie(char* buffer, int size) {
  static once_a_second due;
  const std::string path = find_installed_file("config/cookie");
  std::ifstream file(path);
  if (path.empty() || !file) {
    if (due()) fputs("No cookie file found! Remote control disabled.\n", stderr);
    return 1;
  }
  std::string line;
  std::getline(file, line);
  line.resize(strcspn(line.c_str(), "\r"));
  if (line.find_first_not_of(" \t") == std::string::npos) {  // would admit everybody
    if (due()) fputs("Cookie file invalid.Remote control disabled.\n", stderr);
    return 1;
  }
  zt_strncpy(buffer, line.c_str(), size);
  OPENSSL_cleanse(line.data(), line.size());
  return 0;
}

int authUserTrust(const char* user, const char* token) {
  constexpr size_t stamp_length = 16;
  constexpr long lifetime = 3600;
  if (strlen(token) < stamp_length) return 0;
  const long long now = time(nullptr);
  const long long made_at = strtoll(token, nullptr, 10);
  if (made_at < now - lifetime || made_at > now + lifetime) return 0;
  char secret[1008];
  if (getcookie(secret, sizeof secret) != 0) return 0;
  std::string signed_text = std::string(token, stamp_length) + secret + user;
  if (signed_text.size() > 1023) signed_text.resize(1023);
  uint8_t digest[EVP_MAX_MD_SIZE];
  char hex[41] = "";
  const int digested =
      EVP_Digest(signed_text.data(), signed_text.size(), digest, nullptr, EVP_sha1(), nullptr);
  OPENSSL_cleanse(secret, sizeof secret);
  OPENSSL_cleanse(signed_text.data(), signed_text.size());
  if (digested != 1) return 0;
  bin2hex(digest, 20, hex);
  const char* signature = token + stamp_length;
  return strlen(signature) == 40 && CRYPTO_memcmp(signature, hex, 40) == 0;
}

// What this thread's command runs as, for when it gets the lock back.
static thread_local char own_user[sizeof active_user];

static void show_active_user(const char* name) {
  const bool global = !name[0];
  const char* const shown = global ? global_state.user : active_user;
  if (active_name == shown && (global || strcmp(active_user, name) == 0)) return;
  if (!global) zt_strncpy(active_user, name, sizeof active_user);
  active_name = shown;
  const varentry* const variables = rootscope ? var_var_find_inscope(rootscope, "global") : nullptr;
  if (!variables || !variables->has_scope()) return;
  varentry* entry = var_var_find_link_inscope(variables->as_scope(), "activeuser");
  if (entry && entry->type == VAR_STRING) {
    entry->value = const_cast<char*>(shown);
    var_set_string(entry, shown);  // the same text: nothing is copied, but those who watch are told
  }
}

int activeuser_set(const char* name) {
  zt_strncpy(own_user, name ? name : "", sizeof own_user);
  show_active_user(own_user);
  return 0;
}

void activeuser_set(const session_ptr& session) { activeuser_set(session ? session->user : nullptr); }

[[gnu::constructor]] static void follow_the_lock() {
  command_lock_reclaimed = [] { show_active_user(own_user); };
}
