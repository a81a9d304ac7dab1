// Calls of functions and methods that are variables, and their arguments.
#include <exception>

#include "core/identifiers.h"
#include "language/command.h"
#include "language/expression.h"
#include "language/functions.h"
#include "language/var_storage.h"
#include "language/vars.h"

static void clear(func_error* error) {
  if (!error) return;
  error->code = 0;
  error->text[0] = 0;
}

// Runs the callback of `callee`. What it throws ends here, as the call's error.
static varentry* call(const varentry* callee, varentry* function, varentry* self, var_list* arguments,
                      cmd_context* context, var_scope* result_scope, const char* result_name,
                      func_error* error) {
  if (!callee || callee->type != VAR_FUNCTION || !callee->value) return nullptr;
  try {
    return callee->as_function()(function, self, arguments, context, result_scope, result_name, error);
  } catch (const std::exception& failure) {
    return error ? func_fail(error, "%s", failure.what()) : nullptr;
  }
}

varentry* var_call_function(varentry* entry, varentry* self, var_list* arguments, cmd_context* context,
                            var_scope* result_scope, const char* result_name, func_error* error) {
  clear(error);
  return call(entry, entry, self, arguments, context, result_scope, result_name, error);
}

varentry* var_call_method(varentry* function, varentry* object, const char* method, var_list* arguments,
                          cmd_context* context, var_scope* result_scope, const char* result_name,
                          func_error* error) {
  clear(error);
  const varentry* const callee = object ? var_find_member(object, method, crc32_text(method)) : nullptr;
  return call(callee, function, object, arguments, context, result_scope, result_name, error);
}

int var_list2argv(var_scope* scope, const char* first, var_list* list) {
  varentry* argv = var_add_array(scope, "argv");
  if (!argv) return 0;
  var_add_string(argv->as_scope(), "0", first);
  int number = 1;
  for (const var_list* node = list; node; node = node->next) {
    const var_number_name name(number++);
    if (node->entry) {
      var_var_add_toscope_byref(argv->as_scope(), name, VAR_LINK, node->entry);
    } else {
      var_add_void(argv->as_scope(), name);
    }
  }
  return 0;
}

static recycler<var_list> node_pool;

var_list* var_list_create(varentry* entry) {
  var_list* node = node_pool.take();
  if (node) *node = {nullptr, entry};
  return node;
}

int var_list_free(var_list* list) {
  while (list) {
    var_list* next = list->next;
    node_pool.give(list);
    list = next;
  }
  return 0;
}

var_scope* var_find_scope_inscope(var_scope* scope, const char* path, cmd_context* context) {
  cmd_context own;
  own.scope = scope;
  varentry* found = nullptr;
  var_scope* constants = var_scope_create();
  if (!constants) return nullptr;
  const int failed = parse_expression_ve(path, &found, constants, context ? context : &own);
  var_scope* result = !failed && found && found->has_scope() ? found->as_scope() : nullptr;
  var_scope_destroy(constants);
  return result;
}
