#include "language/command.h"
#include "language/vars.h"

int cmdContextInit(cmd_context* context, cmd_context* parent) {
  *context = {};
  context->scope = var_scope_create();
  if (!context->scope) return 1;
  var_var_add_toscope_byref(context->scope, "root", VAR_SCOPEPTR, rootscope);
  if (parent) {
    context->reply = parent->reply;
    context->session = parent->session;
    context->parent = parent;
    context->depth = parent->depth + 1;
    context->scope->parent = parent->scope;
    var_var_add_toscope_byref(context->scope, "parent", VAR_SCOPEPTR, parent->scope);
  }
  var_scope* top = context->scope;
  while (top->parent) top = top->parent;
  var_var_add_toscope_byref(context->scope, "top", VAR_SCOPEPTR, top);
  return 0;
}

void cmdContextExit(cmd_context* context) {
  if (context->scope) var_scope_destroy(context->scope);
  *context = {};
}

static varentry* context_link() {
  varentry* link = var_var_find_link_inscope(rootscope, "context");
  return link && link->type == VAR_SCOPEPTR ? link : nullptr;
}

var_scope* context_link_get() {
  const varentry* link = context_link();
  return link ? link->as_scope() : nullptr;
}

int context_link_set(var_scope* scope) {
  varentry* link = context_link();
  return link ? var_set_pointer(link, scope) : 1;
}
