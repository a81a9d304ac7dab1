// Assignments. Their target stays on the stack as their value.
#include <cstdlib>
#include <cstring>
#include <new>

#include "language/command.h"
#include "language/expression_machine.h"

namespace expressions {

bool machine::assign() {
  value& from = stack_[depth_ - 1];
  varentry* target = entry_of(stack_[depth_ - 2]);
  if (target->type == VAR_INT && !target->check && !target->notify &&
      !varentry_changed) {  // nobody hears of it
    target->as_int() = int_of(from);
    --depth_;
    return true;
  }
  if (target->type == VAR_LINK) entry_of(from);
  bool done = true;
  {
    const holding everything(*this);
    switch (target->type) {
      case VAR_LINK:
        done = assign_link(target, from.entry);
        break;
      case VAR_INT:
        var_set_int(target, int_of(from));
        break;
      case VAR_DOUBLE:
        var_set_double(target, double_of(from));
        break;
      case VAR_STRING:
        done = assign_text(target, from);
        break;
      case VAR_STRUCT:
      case VAR_ARRAY:
        done = assign_scope(target, from);
        break;
      case VAR_FUNCTION:
        done = assign_function(target, from);
        break;
      default:
        done = fail("Cannot assign to void type or nonexistant target.");
    }
  }
  --depth_;
  return done;
}

bool machine::assign_text(varentry* target, const value& from) {
  const text_form form(from);
  if (!form.simple) return fail("Cannot assign non-primitive type to string.");
  var_set_string(target, form.text.data());
  return true;
}

bool machine::assign_scope(varentry* target, const value& from) {
  if (!is(from, target->type)) {
    return fail(target->type == VAR_STRUCT ? "Cannot assign non-struct to struct."
                                           : "Cannot assign non-array to array.");
  }
  var_scope* members = var_scope_create();
  if (!members) throw std::bad_alloc();
  if (from.entry->value) var_scope_copy_byvalue(members, from.entry->as_scope());
  if (target->value && var_scope_is_bound(target->as_scope())) {
    var_scope_take_values(target->as_scope(), members);
    var_scope_destroy(members);
    return true;
  }
  var_set_methods(target, from.entry->methods);
  var_replace_scope(target, members);
  return true;
}

bool machine::assign_function(varentry* target, const value& from) {
  if (!is(from, VAR_FUNCTION)) return fail("Cannot assign non-function to function.");
  const varentry* source = from.entry;
  if (source == target) return true;
  void* funcarg = source->funcarg;
  const uint32_t owned = source->flags & (VAR_OWNS_FUNCARG | VAR_FUNCARG_IS_TEXT);
  if (owned == VAR_OWNS_FUNCARG) return fail("Cannot clone function, malloced funcarg.");
  if (owned && funcarg) funcarg = strdup(static_cast<const char*>(funcarg));
  if (target->flags & VAR_OWNS_FUNCARG) free(target->funcarg);
  target->flags = (target->flags & ~(VAR_OWNS_FUNCARG | VAR_FUNCARG_IS_TEXT)) | owned;
  target->value = source->value;
  target->funcarg = funcarg;
  return true;
}

static bool contains(const var_scope* scope, const varentry* entry) {
  for (int i = 0; scope && i < scope->count; ++i) {
    const varentry* member = scope->entries[i];
    if (member == entry) return true;
    if ((member->type == VAR_STRUCT || member->type == VAR_ARRAY) && contains(member->as_scope(), entry)) {
      return true;
    }
  }
  return false;
}

// A constant goes when the expression ends, so the link gets a copy that stays beside it.
bool machine::assign_link(varentry* target, varentry* entry) {
  if (constants() != target->scope && (!context_ || constants() != context_->scope) &&
      contains(constants(), entry)) {
    const int count = target->scope->count;
    var_copy_byvalue(target->scope, entry);
    if (target->scope->count == count) return fail("Cannot link to a temporary value.");
    entry = target->scope->entries[count];
  }
  var_bind(target, entry);
  return true;
}

bool machine::assign_with(op code) {
  const op plain = static_cast<op>(static_cast<int>(code) - static_cast<int>(op::multiply_assign) +
                                   static_cast<int>(op::multiply));
  const value& from = stack_[depth_ - 1];
  varentry* target = entry_of(stack_[depth_ - 2]);
  bool done = true;
  {
    const holding everything(*this);
    if (target->type == VAR_INT) {
      var_set_int(target, calculate(plain, target->as_int(), int_of(from)));
    } else if (plain == op::add) {
      done = append(target, from);
    } else if (target->type == VAR_DOUBLE && plain <= op::subtract && plain != op::modulo) {
      var_set_double(target, calculate(plain, target->as_double(), double_of(from)));
    } else {
      static const char* const messages[] = {
          "Cannot multiply-assign with non-numeric target.",
          "Cannot divide-assign with non-numeric target.",
          "Cannot do modulo on non-int.",
          nullptr,
          "Cannot subtract-assign with non-numeric target.",
          "Cannot do shifts on non-int.",
          "Cannot do shifts on non-int.",
          "Cannot do and on non-int.",
          "Cannot do xor on non-int.",
          "Cannot do or on non-int.",
      };
      done = fail("%s", messages[static_cast<int>(plain) - static_cast<int>(op::multiply)]);
    }
  }
  --depth_;
  return done;
}

// "+=" to anything but an int.
bool machine::append(varentry* target, const value& from) {
  switch (target->type) {
    case VAR_DOUBLE:
      var_set_double(target, target->as_double() + double_of(from));
      return true;
    case VAR_STRING: {
      if (!is(from, VAR_STRING)) return fail("Cannot add-assign non-string to string.");
      const char* old = target->value ? target->as_string() : "";
      var_set_string(target, texts_.join(old, text_of(from)).data());
      return true;
    }
    case VAR_STRUCT:
    case VAR_ARRAY:
      if (!is(from, target->type)) {
        return fail(target->type == VAR_STRUCT ? "Cannot add-assign non-struct to struct."
                                               : "Cannot add-assign non-array to array.");
      }
      if (from.entry->value && target->value)
        var_scope_addcopy_byvalue(target->as_scope(), from.entry->as_scope());
      var_set_methods(target, from.entry->methods);
      return true;
    default:
      return fail("Cannot add-assign with this target type.");
  }
}

}  // namespace expressions
