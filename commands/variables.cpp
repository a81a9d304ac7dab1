// Variables made and removed by name, command lines run from text, and text shown.
#include <algorithm>
#include <functional>
#include <memory>
#include <string>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "core/paths.h"
#include "gui/font.h"
#include "language/command_line.h"
#include "language/expression.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/scanner.h"
#include "language/vars.h"
#include "view/view.h"

// Functions that change nothing, whatever they get.
static bool only_computes(std::string_view function) {
  constexpr std::string_view groups[] = {"math.",     "strings.",     "vector.",     "color.",
                                         "object.",   "mirel.get",    "mirel.toHU",  "mirel.fromHU",
                                         "mirel.has", "mirel.HUunit", "system.time."};
  constexpr std::string_view methods[] = {".getindex", ".exists", ".length", ".getrenderer", ".getFoR"};
  constexpr std::string_view all = "$root.func.";
  if (std::ranges::any_of(methods, [=](auto name) { return function.ends_with(name); })) return true;
  return function.starts_with(all) && std::ranges::any_of(groups, [=](auto group) {
           return function.substr(all.size()).starts_with(group);
         });
}

// Values stand in names, such as a patient's in "$list[${$patient}]". So expressions there may read and
// compute, but change nothing.
static bool only_reads(const std::string& text) {
  using namespace expressions;
  scanner tokens(text.c_str());
  std::string path;  // up to here, of a function perhaps
  uint16_t before = TOKEN_END;
  for (token now; (now = tokens.next()).code != TOKEN_END; before = now.code) {
    if (now.code == TOKEN_INCREMENT || now.code == TOKEN_DECREMENT || now.code >= TOKEN_ASSIGN) return false;
    if (now.code == ')' && before == TOKEN_TYPENAME) now.code = '(';  // what follows a cast is no argument
    const bool is_call = now.code == '(' && (before == TOKEN_IDENTIFIER || before == ']' || before == ')');
    if (is_call && !only_computes(path)) return false;
    if (now.code == '$') path.clear();
    if (now.code == '$' || now.code == '.' || now.code == TOKEN_IDENTIFIER)
      path.append(text, now.begin, now.end - now.begin);
    else
      path.clear();
  }
  return true;
}

// "$a.b.c" as the path "a.b" and the name "c", "$a[0]" as "a" and "0", "$a[$i]" as "a" and the value of $i.
struct variable_name {
  std::string path;
  std::string name;

  variable_name(const std::string& text, cmd_context* context) {
    if (const size_t bracket = text.rfind('['); bracket != text.npos && text.ends_with(']')) {
      path = text.substr(0, bracket);
      name = text.substr(bracket + 1, text.size() - bracket - 2);
      if (name.find_first_of("$\"") != name.npos && only_reads(name)) name = value_of(name, context);
      return;
    }
    const size_t dot = text.rfind('.');
    if (dot != text.npos) path = text.substr(0, dot);
    name = text.substr(dot == text.npos ? 0 : dot + 1);
  }

 private:
  static std::string value_of(const std::string& text, cmd_context* context) {
    size_t length = 0;
    std::string value;
    evaluate_to_text(*compile_braced_expression("${" + text + "}", &length), context, value);
    return value;
  }
};

// Takes words of names, each written with its "$" and joined by commas, until one fails; how many went well.
// `act` gets a name without its "$" and answers what goes wrong.
static int for_each_name(command_call& call, int parameter,
                         const std::function<bool(const variable_name&)>& act) {
  int done = 0;
  while (auto word = call.next_word(511)) {
    if (!word->starts_with("$")) {
      tcp_sayerror(call.context(), REPLY_PARAMETER, parameter, "$variable");
      return -1;
    }
    for (size_t start = 0; start <= word->size();) {
      const size_t end = std::min(word->find(',', start), word->size());
      if ((*word)[start] != '$') {
        rc_set_int(call.context(), -1500);
        call.fail("Variable names must start with $.");
        return -1;
      }
      const variable_name name(word->substr(start + 1, end - start - 1), call.context());
      if (!only_reads("$" + name.path)) {
        rc_set_int(call.context(), -1500);
        call.fail("Error while parsing variable names.");
        return -1;
      }
      if (!act(name)) return -1;
      ++done;
      start = end + 1;
    }
  }
  return done;
}

static bool declare(command_call& call, const std::string& type, const variable_name& variable) {
  if (variable.name.empty() && !variable.path.empty()) {
    rc_set_int(call.context(), -1500);
    return call.fail("Error while parsing variable names."), false;
  }
  std::string expression = "$root.func.var.new(" + string_literal(type) + "," + string_literal(variable.name);
  if (!variable.path.empty()) expression += ",$" + variable.path;
  expression += ")";

  const var_scope_ptr constants(var_scope_create());
  varentry* made = nullptr;
  const int failed = parse_expression_ve(expression.c_str(), &made, constants.get(), call.context());
  if (failed || !made) {
    rc_set_int(call.context(), -1500);
    return call.fail("Error while parsing variable names."), false;
  }
  if (made->type == VAR_VOID && type != "void") {
    rc_set_int(call.context(), -1253);
    return call.fail("Error creating variable (exists or path not found)."), false;
  }
  rc_set_int(call.context(), 0);
  return true;
}

int tcp_cmd_declare(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "type $variable");
  const std::string type = call.word(255, "type");
  if (call.answered()) return 0;
  const int made =
      for_each_name(call, 2, [&](const variable_name& name) { return declare(call, type, name); });
  if (made < 0) return 0;
  return made ? call.ok("Variables created.") : call.fail("No variables created.");
}

int tcp_cmd_undeclare(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "type $variable");
  if (call.answered()) return 0;
  int destroyed = 0;
  const auto destroy = [&](const variable_name& name) {
    var_scope* scope = context->scope;
    if (!name.path.empty()) scope = var_find_scope_inscope(scope, ("$" + name.path).c_str(), context);
    varentry* variable = scope ? var_var_find_link_inscope(scope, name.name.c_str()) : nullptr;
    if (variable && var_var_destroy_inscope(scope, variable) == 0) ++destroyed;
    return true;
  };
  if (for_each_name(call, 1, destroy) < 0) return 0;
  if (!destroyed) return call.fail("No variables destroyed.");
  rc_set_int(context, 0);
  return call.ok("Variables destroyed.");
}

int tcp_cmd_eval(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(command)");
  if (call.answered()) return 0;
  // Values may make the line longer. Recursion may be deep, so the room for them is not on the stack.
  const std::string_view text = args;
  const size_t size = std::max<size_t>(32768, text.size() + 1);
  const std::unique_ptr<char[]> line(new char[size]);
  line[text.copy(line.get(), text.size())] = '\0';
  return parse_and_run_command_in_curview(context, line.get(), static_cast<int>(size));
}

int tcp_cmd_cecho(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(text)");
  return call.ok(args);
}

// ---- Captions ----

int tcp_cmd_echo(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(text)", command_call::optional);
  const auto text = call.next_text(1023);
  if (!text && !call.answered()) call.fail("Nothing to display");
  view* const where = call.current_view();
  if (call.answered()) return 0;
  show_caption(where, text->c_str());
  where->changed |= VIEW_REDISPLAY;
  return call.ok();
}

int tcp_cmd_caption(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(text)", command_call::optional);
  const auto text = call.next_text(1023);
  if (!text && !call.answered()) call.fail("Nothing to display");
  view* const where = call.current_view();
  if (call.answered()) return 0;
  zt_strncpy(where->caption, text->c_str(), sizeof where->caption);
  where->changed |= VIEW_MERGE;
  return call.ok();
}
