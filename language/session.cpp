#include "language/session.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fstream>
#include <mutex>
#include <string>

#include "core/global_state.h"
#include "core/lock.h"
#include "core/paths.h"
#include "language/command.h"
#include "language/input_vars.h"
#include "language/vars.h"

static std::mutex list_mutex;  // guards the list; a session that is no template stays for ever
static auth_session* first_session;
static const char* active_name = global_state.user;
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

auth_session* authSessionAdd(const char* user, const char* group, uint32_t flags) {
  auto* session = new auth_session{};
  if (!make_identifier(session->id, session->hexid)) {
    delete session;
    return nullptr;
  }
  if (user) zt_strncpy(session->user, user, sizeof session->user);
  if (group) zt_strncpy(session->group, group, sizeof session->group);
  session->flags = flags;
  const std::lock_guard guard(list_mutex);
  session->next = first_session;
  return first_session = session;
}

template <class Condition>
static auth_session* find_session(Condition fits) {
  const std::lock_guard guard(list_mutex);
  auth_session* session = first_session;
  while (session && !fits(*session)) session = session->next;
  return session;
}

auth_session* authSessionFind(const char* hexid) {
  return find_session([&](const auth_session& session) { return strcmp(session.hexid, hexid) == 0; });
}

auth_session* authSessionFindBin(const uint8_t* id) {
  return find_session([&](const auth_session& session) { return memcmp(session.id, id, 16) == 0; });
}

int authSessionValidate(const auth_session* session) {
  return session && find_session([&](const auth_session& other) { return &other == session; });
}

int authSessionDel(auth_session* session) {
  const std::lock_guard guard(list_mutex);
  for (auth_session** link = &first_session; *link; link = &(*link)->next) {
    if (*link != session) continue;
    *link = session->next;
    OPENSSL_cleanse(session, sizeof *session);
    delete session;
    return 1;
  }
  return 0;
}

// The first template whose group admits the user. Asking may run a macro, so the list is not held meanwhile.
static auth_session* find_template(const char* user) {
  for (int skipped = 0;; ++skipped) {
    int left = skipped;
    char group[32];
    auth_session* candidate = find_session([&](const auth_session& session) {
      if (session.user[0] || !session.group[0] || left-- > 0) return false;
      memcpy(group, session.group, sizeof group);
      return true;
    });
    if (!candidate || authUserInGroup(user, group)) return candidate;
  }
}

static auth_session* find_own_session(const char* user) {
  return find_session([&](const auth_session& session) { return strcmp(session.user, user) == 0; });
}

auth_session* authSessionFindExtend(const char* user) {
  auth_session* own = find_own_session(user);
  return own ? own : find_template(user);
}

static void announce_login(const char* user) {
  if (!global_state.user[0]) zt_strncpy(global_state.user, user, sizeof global_state.user);
  evdata_set("GLOBAL", user, "LOGIN", "");
  fprintf(stderr, "have login %s.\n", user);
  std::string name = user;
  command_do_action_on_event(&global_state.event, EVENT_LOGIN, name.data(), nullptr);
}

auth_session* authSessionExtend(const char* user) {
  const command_guard guard(command_lock());  // two logins of one user make one session
  if (auth_session* own = find_own_session(user)) return own;
  auth_session* model = find_template(user);
  if (!model) return nullptr;
  auth_session* session = authSessionAdd(user, model->group, model->flags);
  if (!session) return nullptr;
  if (model->flags & SESSION_ONCE) authSessionDel(model);
  announce_login(user);
  return session;
}

// As a string of the expression language, which allows no line ends within one.
static std::string quoted(const char* text) {
  std::string result = "\"";
  for (; *text; ++text) {
    switch (*text) {
      case '"':
      case '\\':
        result += '\\';
        result += *text;
        break;
      case '\n':
        result += "\\n";
        break;
      case '\r':
        result += "\\r";
        break;
      default:
        result += *text;
    }
  }
  return result + '"';
}

// Does a function of the site's macros accept these two texts? It does so by RETURN 0 alone.
static int macro_accepts(const char* function, const char* first, const char* second) {
  std::string arguments =
      std::string("-m generic/auth/") + function + "(" + quoted(first) + "," + quoted(second) + ")";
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
  const std::string path = find_shared_file("config/cookie");
  std::ifstream file(path);
  if (path.empty() || !file) {
    fputs("No cookie file found! Remote control disabled.\n", stderr);
    return 1;
  }
  std::string line;
  std::getline(file, line);
  line.resize(strcspn(line.c_str(), "\r"));
  if (line.find_first_not_of(" \t") == std::string::npos) {  // would admit everybody
    fputs("Cookie file invalid.Remote control disabled.\n", stderr);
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

int activeuser_set(const char* name) {
  if (!name || !name[0]) name = global_state.user;
  if (name == active_name) return 0;
  active_name = name;
  const varentry* global = rootscope ? var_var_find_inscope(rootscope, "global") : nullptr;
  if (!global || !global->has_scope()) return 0;
  varentry* entry = var_var_find_link_inscope(global->as_scope(), "activeuser");
  if (entry && entry->type == VAR_STRING) {
    entry->value = const_cast<char*>(name);
    var_set_string(entry, name);  // the same text: nothing is copied, but those who watch are told
  }
  return 0;
}
