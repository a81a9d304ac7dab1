#include "language/session.h"
#include "commands/command_call.h"
#include "commands/handlers.h"
#include "core/global_state.h"
#include "core/paths.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/vars.h"

namespace {

const bitname right_words[] = {{" View", SESSION_VIEW},
                               {" Input", SESSION_INPUT},
                               {" TakeLead", SESSION_TAKELEAD},
                               {" Once", SESSION_ONCE}};

// The session that a command means when it names none.
session_ptr default_session(const cmd_context* context) {
  if (context->session == authStranger()) return nullptr;
  if (context->session) return context->session;
  return authSessionValidate(global_state.session.get()) ? global_state.session : nullptr;
}

// Writes the session and makes it the command's result. Whoever may not take the session over does not see
// its identifier.
int show_session(cmd_context* context, const session_ptr& session, bool with_identifier = true) {
  std::string line = std::string("300 ") + (with_identifier ? session->hexid : "-") + " U:" + session->user +
                     " G:" + session->group;
  for (const bitname& right : right_words) {
    if (session->flags & right.value) line += right.name;
  }
  tcp_printf(context->reply, "%s\n", line.c_str());
  rc_set_struct(context, 4, VAR_STRING, "id", with_identifier ? session->hexid : ":", VAR_STRING, "user",
                session->user, VAR_STRING, "group", session->group, VAR_INT, "flags", session->flags);
  return 0;
}

// The word behind an option that names a user or a group.
std::string name_behind(command_call& call, char option) {
  auto name = call.next_word(127);
  if (!name) call.fail(option == 'g' ? "Group name parse error" : "User name parse error");
  return name.value_or("");
}

void rename_user(cmd_context* context, const session_ptr& session, const std::string& name) {
  const bool is_global = strcmp(global_state.user, session->user) == 0;
  zt_strncpy(session->user, name.c_str(), sizeof session->user);
  if (is_global) zt_strncpy(global_state.user, session->user, sizeof global_state.user);
  if (session == context->session) activeuser_set(session->user);
}

}  // namespace

int tcp_cmd_session_show(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "([sessionid])", command_call::optional);
  const auto id = call.next_word(127);
  if (call.answered()) return 0;
  const session_ptr session = id ? authSessionFind(id->c_str()) : default_session(context);
  return session ? show_session(context, session) : call.fail("Session not found");
}

int tcp_cmd_session_check(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "(user)");
  const std::string user = name_behind(call, 'u');
  if (call.answered()) return 0;
  if (const session_ptr session = authSessionFindExtend(user.c_str())) {
    return show_session(context, session, false);
  }
  rc_set_int(context, -1002);
  return call.fail("Permission denied");
}

int tcp_cmd_session_add(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "([flags] [user])");
  uint32_t rights = SESSION_VIEW | SESSION_INPUT;
  std::string user, group;
  while (const char option = call.option("ugtov")) {
    if (option == 'u') user = name_behind(call, option);
    if (option == 'g') group = name_behind(call, option);
    if (option == 't') rights |= SESSION_TAKELEAD;
    if (option == 'o') rights |= SESSION_ONCE;
    if (option == 'v') rights &= ~uint32_t{SESSION_INPUT};
  }
  if (user.empty() && group.empty()) user = name_behind(call, 'u');
  if (call.answered()) return 0;
  if (const session_ptr session = authSessionAdd(user.c_str(), group.c_str(), rights)) {
    return show_session(context, session);
  }
  rc_set_int(context, -1002);
  return call.fail("Permission denied");
}

int tcp_cmd_session_set(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([-opts])", command_call::optional);
  session_ptr session = default_session(context);
  while (const char option = call.option("sug")) {
    if (option == 's') {
      const auto id = call.next_word(127);
      if (!id) return call.usage();
      session = authSessionFind(id->c_str());
    }
    if (!session) return call.fail("Session not found");
    if (option == 's') continue;
    const std::string name = name_behind(call, option);
    if (call.answered()) return 0;
    if (option == 'u') rename_user(context, session, name);
    if (option == 'g') zt_strncpy(session->group, name.c_str(), sizeof session->group);
  }
  if (call.answered()) return 0;
  return session ? show_session(context, session) : call.fail("Session not found");
}
