// Macros and the functions in them; the ways to end a script, a connection and the program.
#include <unistd.h>

#include <cstdio>
#include <memory>
#include <optional>
#include <string>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "commands/object_references.h"
#include "core/tokenise.h"
#include "language/command_line.h"
#include "language/expression.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/script.h"
#include "language/var_storage.h"
#include "language/vars.h"
#include "net/server.h"

constexpr size_t longest_path = 1023;

// A "?" in front of a macro's name: it may be missing.
static bool drop_optional_mark(std::string& name) {
  if (!name.starts_with("?")) return false;
  name.erase(0, 1);
  return true;
}

// All scripts on the way out end; only who started the first hears of it.
static void report_overflow(command_call& call) {
  if (!call.context()->script) call.fail("Commands are nested too deeply.");
}

int tcp_cmd_runmacro(cmdentry* row, cmd_context* context, char* args) {
  // Only a "?" by itself asks for the synopsis.
  const bool marked = args && args[0] == '?' && args[1];
  command_call call(row, context, marked ? args + 1 : args, "(macro_path)");
  if (call.answered()) return -1500;
  auto path = call.next_word(longest_path);
  if (!path) {
    rc_set_int(context, -1500);
    call.usage("macro args");
    return -1500;
  }
  const bool optional = marked || drop_optional_mark(*path);

  scoped_context child(context);
  parse_command_push_macroargs(&child, path->c_str(), *call.cursor());
  const int result = load_batch(path->c_str(), nullptr, &child);
  if (result == SCRIPT_TOO_DEEP)
    report_overflow(call);
  else
    tcp_printf(context->reply, "303 O.K. Macro %s done rc=%d.\n", path->c_str(), result);
  context->status = child.status;
  rc_set_int(context, result);
  if (result == SCRIPT_NOT_FOUND && !optional)
    script_log(context, LOG_SEV_ERROR, "Macro " + *path + " not found.\n");
  return result;
}

int tcp_cmd_runmacro_int(cmdentry* row, cmd_context* context, char* args) {
  return tcp_cmd_runmacro(row, context, args);
}

static varentry* take_result(cmd_context* context) {
  if (!*context->result_name) return nullptr;
  varentry* old = var_var_find_link_inscope(context->scope, context->result_name);
  return old ? var_take_fromscope(context->scope, old) : nullptr;
}

// Runs the function in a context of its own, with the arguments in `argv`. What they needed lives as long.
static int call_function(command_call& call, const std::optional<std::string>& macro, const char* name) {
  cmd_context* context = call.context();
  const var_scope_ptr constants(var_scope_create());
  var_list* arguments = nullptr;
  if (parse_expression_arglist_vl(*call.cursor(), &arguments, constants.get(), context) != 0) {
    var_list_free(arguments);
    return call.fail("Can't parse parameters.");
  }
  scoped_context child(context);
  if (child.scope) var_list2argv(child.scope, name, arguments);
  var_list_free(arguments);
  if (!child.scope) return call.fail("Can't open variable scope.");
  // "$n = CALL f($n)": the arguments are links to what the result replaces.
  const std::unique_ptr<varentry, decltype(&varentry_destroy)> replaced(take_result(context),
                                                                        varentry_destroy);
  rc_set_int(context, 0);
  return macro ? load_batch(macro->c_str(), name, &child) : load_batch_sd(context->script, name, &child);
}

int tcp_cmd_call(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(func(knobs)");
  std::optional<std::string> macro;
  while (call.option("m")) macro = call.word(longest_path, "macroname");
  if (call.answered()) return 0;
  const bool optional = macro && drop_optional_mark(*macro);
  if (!macro && !context->script) return call.fail("No running macro and none given.");

  char name[longest_path + 1];
  if (parse_getidentifier(call.cursor(), name, sizeof name) != 0) {
    rc_set_int(context, -1500);
    return call.usage("macro(args)");
  }
  if (!context->scope) {
    rc_set_int(context, -1500);
    return call.fail("Can't find current scope.");
  }
  const int result = call_function(call, macro, name);
  if (call.answered()) return 0;
  if (macro && result == SCRIPT_NOT_FOUND) {
    if (optional) {
      call.ok();
    } else {
      debug_printf(LOG_SYS_MACROS, LOG_SEV_ERROR, "ERROR: Macro %s not found.\n", macro->c_str());
      call.fail("Macro not found.");
    }
  } else if (result == SCRIPT_NO_LABEL) {
    call.fail("Function not found.");
  } else if (result == SCRIPT_TOO_DEEP) {
    report_overflow(call);
  } else {
    tcp_printf(context->reply, "303 O.K. call to %s#%s() done rc=%d.\n", macro ? macro->c_str() : "", name,
               result);
  }
  if (result != 0) rc_set_int(context, result);
  return 0;
}

namespace {

// The parameter list of a function line. The first error ends the function.
class parameter_reader {
 public:
  parameter_reader(cmd_context* context, const var_scope* arguments, char* cursor)
      : context_(context), arguments_(arguments), cursor_(cursor) {}

  void read_all() {
    if (!accept('(')) return fail("Expecting ( before argument list", "Expecting ( before argument list");
    bool more = !accept(')');
    for (int number = 1; more; ++number) {
      if (!read_one(std::to_string(number).c_str())) return;
      more = !accept(')');
      if (more && !accept(',')) return fail("Expecting ',' before next parameter", nullptr);
      if (more && *cursor_ == ')') more = false;
    }
    tcp_sayerror(context_, REPLY_OK_TEXT, "function set up");
  }

 private:
  bool accept(char wanted) {
    parse_skipwhitespace(&cursor_);
    if (!cursor_ || *cursor_ != wanted) return false;
    ++cursor_;
    return true;
  }

  bool read_one(const char* number) {
    uint32_t type;
    char name[256];
    if (parse_getvartype(&cursor_, &type) != 0)
      return fail("cannot parse type", "Cannot parse function parameter type at"), false;
    if (type == VAR_VOID || type == VAR_LINK || type == VAR_SCOPEPTR)
      return fail("useless type specified", "Useless function parameter type at"), false;
    if (!accept('$'))
      return fail("Expecting $ before variable name", "Expecting $ before variable name at"), false;
    if (parse_getidentifier(&cursor_, name, sizeof name) != 0)
      return fail("Error parsing variable name", "Error parsing variable name at"), false;
    varentry* const argument = var_var_find_inscope(arguments_, number);
    if (bind(name, type, argument)) return true;
    debug_printf(LOG_SYS_MACROS, LOG_SEV_ERROR,
                 "ERROR: Cannot convert parameter %s (origtype %d, tgttype %d).\n", name, argument->type,
                 type);
    return fail("Cannot convert parameter.", nullptr), false;
  }

  bool bind(const char* name, uint32_t type, varentry* argument) {
    var_scope* const scope = context_->scope;
    if (!argument) return var_add_void(scope, name);
    if (argument->type == type) return var_var_add_toscope_byref(scope, name, VAR_LINK, argument);
    switch (type) {
      case VAR_INT: {
        int32_t value;
        return var_toint(argument, &value) == 0 && var_add_int(scope, name, value);
      }
      case VAR_DOUBLE: {
        double value;
        return var_todouble(argument, &value) == 0 && var_add_double(scope, name, value);
      }
      case VAR_STRING: {
        char value[1024] = "";
        const bool converted = argument->type == VAR_VOID || var_tostring(argument, value, sizeof value) == 0;
        return converted && var_add_string(scope, name, value);
      }
      case VAR_STRUCT:
      case VAR_ARRAY:
        if (argument->type == VAR_VOID)
          return type == VAR_STRUCT ? var_add_struct(scope, name) : var_add_array(scope, name);
        if (!argument->has_scope() || argument->type == VAR_SCOPEPTR) return false;
        return var_borrow_scope(scope, name, static_cast<var_type>(type), argument->as_scope());
      default:
        return false;
    }
  }

  void fail(const char* reply, const char* log) {
    tcp_sayerror(context_, REPLY_ERROR, reply);
    if (log) debug_printf(LOG_SYS_MACROS, LOG_SEV_ERROR, "ERROR: %s %s.\n", log, cursor_ ? cursor_ : "");
    script_stop(context_);
    context_->status = -1;
  }

  cmd_context* context_;
  const var_scope* arguments_;
  char* cursor_;
};

}  // namespace

int tcp_cmd_function(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name(knobs...)");
  if (call.answered()) return 0;
  const varentry* argv = context->scope ? var_var_find_inscope(context->scope, "argv") : nullptr;
  if (!argv || argv->type != VAR_ARRAY || !argv->value) return call.fail("function entered with no args");
  char name[longest_path + 1];
  if (parse_getidentifier(call.cursor(), name, sizeof name) != 0) {
    rc_set_int(context, -1500);
    return call.usage("name(args)");
  }
  parameter_reader(context, argv->as_scope(), *call.cursor()).read_all();
  return 0;
}

// Hands the value over under the name that the caller's line gave it. The value may be the variable that it
// replaces, or one that outlives the function under its own name.
static void store_result(cmd_context* caller, const varentry* value) {
  const var_scope_ptr result(var_scope_create());
  if (var_copy_byvalue(result.get(), value) != 0 || result->count == 0) return;
  var_rename(result->entries[0], caller->result_name);
  rc_delete(caller);
  var_scope_move_entries(caller->scope, result.get());
}

int tcp_cmd_return(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(returncode)");
  if (call.answered()) return 0;
  const var_scope_ptr constants(var_scope_create());
  varentry* value = nullptr;
  context->status = parse_expression_ve(args, &value, constants.get(), context);
  cmd_context* const caller = context->parent;
  if (value) value = var_var_dereflinks(value);
  if (!caller) script_log(context, LOG_SEV_ERROR, "Return without a parent context?\n");
  if (!value) script_log(context, LOG_SEV_ERROR, "Return parse error.\n");
  if (caller && value) {
    if (value->type == VAR_INT) context->status = caller->status = value->as_int();
    if (*caller->result_name && caller->scope) store_result(caller, value);
  }
  tcp_printf(context->reply, "200 Returning %d.\n", context->status);
  script_stop(context);
  return 0;
}

static int optional_code(command_call& call) {
  int32_t code = 0;
  parse_getsint(call.cursor(), &code);
  return code;
}

int tcp_cmd_quit(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([returncode])", command_call::optional);
  if (call.answered()) return 0;
  context->status = optional_code(call);
  tcp_printf(context->reply, "200 Closing channel with retcode=%d.\n", context->status);
  script_stop(context);
  return 0;
}

int tcp_cmd_exit(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([returncode])", command_call::optional);
  if (call.answered()) return 0;
  const int code = optional_code(call);
  tcp_printf(context->reply, "200 Exiting with rc=%d.\n", code);
  if (context->reply) tcp_relieve(context->reply);  // a client that does not read holds up nothing
  fflush(nullptr);
  _exit(code);
}
