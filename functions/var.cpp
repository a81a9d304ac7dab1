// $root.func.var: variables made, linked, removed, saved and loaded by scripts; functions written as scripts.

#include <cstdio>
#include <cstring>

#include "core/log.h"
#include "functions/adapter.h"
#include "language/command.h"
#include "language/reply.h"
#include "language/script.h"

constexpr char return_name[] = "__RET%%RET__";  // where RETURN leaves the value of a script-written function

static void run_label(const std::string& macro, const std::string& label, var_list* arguments,
                      cmd_context* context, func_error* error) {
  scoped_context inner(context);
  if (!inner.scope) {
    func_fail(error, "Can't open variable scope.");
    return;
  }
  var_list2argv(inner.scope, label.c_str(), arguments);
  const int status = macro.empty() ? load_batch_sd(context->script, label.c_str(), &inner)
                                   : load_batch(macro.c_str(), label.c_str(), &inner);
  if (!macro.empty() && status == -1102) {
    debug_printf(LOG_SYS_MACROS, LOG_SEV_ERROR, "ERROR: Macro %s not found.\n", macro.c_str());
    return;
  }
  tcp_printf(context->reply, "303 O.K. call to %s#%s() done rc=%d.\n", macro.c_str(), label.c_str(), status);
}

// Runs the label of a macro, "macro#label", or of the running script, with the arguments as `argv`.
static varentry* call_script(varentry* function, varentry*, var_list* arguments, cmd_context* context,
                             var_scope* result_scope, const char* result_name, func_error* error) {
  if (!function || !function->funcarg) return func_fail(error, "Called uninitialized function pointer.");
  const std::string target = static_cast<const char*>(function->funcarg);
  debug_printf(LOG_SYS_FUNCTION, LOG_SEV_DEBUG, "ERROR: Called registered function %s.\n", target.c_str());
  const size_t hash = target.find('#');
  const std::string macro = hash == target.npos ? "" : target.substr(0, hash);
  const std::string label = target.substr(hash == target.npos ? 0 : hash + 1);
  if (macro.empty() && !context->script) return func_fail(error, "No running macro and none given.");
  if (!context->scope) return func_fail(error, "Can't find current scope.");

  char outer_result_name[sizeof context->result_name];
  memcpy(outer_result_name, context->result_name, sizeof outer_result_name);
  snprintf(context->result_name, sizeof context->result_name, "%s", return_name);
  run_label(macro, label, arguments, context, error);
  memcpy(context->result_name, outer_result_name, sizeof outer_result_name);

  varentry* returned = var_var_find_link_inscope(context->scope, return_name);
  if (!returned) return nullptr;
  var_take_fromscope(context->scope, returned);
  var_rename(returned, result_name);
  if (var_add_var_toscope(result_scope, returned) == 0) return returned;
  varentry_destroy(returned);
  return nullptr;
}

static varentry* call_uninitialized(varentry*, varentry*, var_list*, cmd_context*, var_scope*, const char*,
                                    func_error* error) {
  return func_fail(error, "Called uninitialized function pointer.");
}

static varentry* add_script_function(var_scope* scope, const char* name, const char* target) {
  varentry* entry = var_var_add_function_toscope(scope, name, call_script);
  if (!entry) return nullptr;
  entry->funcarg = strdup(target);
  entry->flags |= VAR_OWNS_FUNCARG | VAR_FUNCARG_IS_TEXT;
  return entry;
}

static const struct {
  std::string_view word;
  varentry* (*add)(var_scope* scope, const char* name);
} makers[] = {
    {"int", [](var_scope* scope, const char* name) { return var_add_int(scope, name, 0); }},
    {"double", [](var_scope* scope, const char* name) { return var_add_double(scope, name, 0); }},
    {"string", [](var_scope* scope, const char* name) { return var_add_string(scope, name, ""); }},
    {"void", var_add_void},
    {"struct", var_add_struct},
    {"array", var_add_array},
    {"link", [](var_scope* scope,
                const char* name) { return var_var_add_toscope_byref(scope, name, VAR_LINK, nullptr); }},
    {"function",
     [](var_scope* scope, const char* name) {
       return var_var_add_function_toscope(scope, name, call_uninitialized);
     }},
};

static varentry* make(func_call& call, std::string_view type, const char* name, varentry* where,
                      varentry* target) {
  debug_printf(LOG_SYS_FUNCTION, LOG_SEV_JUNK, "Name is:%s.\n", name);
  var_scope* scope = call.context->scope;
  if (where) {
    if (where->type != VAR_STRUCT && where->type != VAR_ARRAY && where->type != VAR_SCOPEPTR) {
      return func_fail(call.error, "Scope given is no scope object.");
    }
    if (where->value) scope = where->as_scope();
  }
  if (var_var_find_link_inscope(scope, name)) return func_warn(call.error, "Variable %s exists.", name);

  if (type == "function" && target) {
    if (target->type != VAR_STRING) return func_fail(call.error, "No function target given.");
    varentry* made = add_script_function(scope, name, target->as_string());
    return made ? made : func_fail(call.error, "Could not register function.");
  }
  for (const auto& maker : makers) {
    if (type != maker.word) continue;
    varentry* made = maker.add(scope, name);
    if (!made) {
      debug_printf(LOG_SYS_FUNCTION, LOG_SEV_ERROR, "ERROR: $func.var.new: Can't declare variable %s.\n",
                   name);
    }
    return made;
  }
  return func_fail(call.error, "Unknown type.");
}

static void destroy(func_call& call, varentry* variable, varentry* where) {
  var_scope* scope = call.context->scope;
  if (where) {
    debug_printf(LOG_SYS_FUNCTION, LOG_SEV_JUNK, "Scope given %s: %u.\n", where->name, where->type);
    if (where->type == VAR_LINK) {
      debug_printf(LOG_SYS_FUNCTION, LOG_SEV_JUNK, "Deref links.\n");
      where = var_var_dereflinks(where);
    }
    if (where && where->has_scope()) {
      debug_printf(LOG_SYS_FUNCTION, LOG_SEV_JUNK, "Have scope.\n");
      scope = where->as_scope();
    }
  }
  if (var_var_is_inscope(scope, variable)) {
    var_var_destroy_inscope(scope, variable);
  } else {
    debug_printf(LOG_SYS_FUNCTION, LOG_SEV_WARNING,
                 "ERROR: $func.var.delete: %s doesn't exist in this scope.\n", variable->name);
  }
}

static varentry* alias(func_call& call, varentry* target, varentry* name_given, varentry* where) {
  if (!name_given || name_given->type != VAR_STRING) {
    debug_printf(LOG_SYS_FUNCTION, LOG_SEV_ERROR,
                 "ERROR: $func.var.alias: Second argument must be a valid variable name.\n");
    return nullptr;
  }
  const char* name = name_given->as_string();
  const bool elsewhere = where && where->has_scope() && where->type != VAR_SCOPEPTR;
  var_scope* scope = elsewhere ? where->as_scope() : call.context->scope;
  if (var_var_find_link_inscope(scope, name)) {
    debug_printf(LOG_SYS_FUNCTION, LOG_SEV_ERROR, "ERROR: $func.var.alias: %s already exists.\n", name);
    return nullptr;
  }
  varentry* link = var_var_add_toscope_byref(scope, name, VAR_LINK, target);
  if (!link) {
    debug_printf(LOG_SYS_FUNCTION, LOG_SEV_ERROR,
                 "ERROR: $func.var.alias: Can't alias-declare variable %s.\n", name);
  }
  return link;
}

// The first argument is a file object, or empty for standard error; each further one names a scope to write.
static void serialize(func_call& call) {
  if (!call.rest) return var_serialize_scope(call.context->scope, 1, nullptr, call.context);
  varentry* file = call.next();
  if (file && file->type != VAR_STRUCT) return;
  while (call.rest) {
    const varentry* given = call.next();
    const var_scope* scope = given && given->has_scope() ? given->as_scope() : call.context->scope;
    var_serialize_scope(scope, 1, file, call.context);
  }
}

static void deserialize(func_call& call, varentry* file, varentry* target) {
  if (!file || file->type != VAR_STRUCT || !target || !target->has_scope()) return;
  var_scope_makeempty(target->as_scope());
  var_deserialize_scope(target->as_scope(), file, call.context);
}

static const function_row rows[] = {
    {"new", script_function<make, "First argument must be a valid datatype.",
                            "Second argument must be a valid variable name.", "", "">},
    {"delete", script_function<destroy, "First argument must be a valid variable.", "">},
    {"alias", script_function<alias, "First argument must be a valid variable.", "", "">},
    {"dump", script_function<serialize>},
    {"serialize", script_function<serialize>},
    {"deserialize", script_function<deserialize, "", "">},
};

varentry* functions_var_init(var_scope* func) {
  return add_functions(var_add_struct(func, "var")->as_scope(), rows);
}
