#include "language/expression_machine.h"

#include <libintl.h>

#include <clocale>
#include <cstdio>
#include <cstring>
#include <string>

#include "core/identifiers.h"
#include "core/log.h"
#include "language/command.h"
#include "language/functions.h"
#include "language/script.h"

int yydebug;

namespace expressions {

namespace {

// The name of the next constant. It counts on while the program runs, by carrying from character to
// character.
char parser_constname[] = "CN00000000";

void parser_constname_next() {
  char* digit = parser_constname + sizeof parser_constname - 2;
  while (*digit == '9') *digit-- = '0';
  ++*digit;
}

varentry* find(const var_scope* scope, const char* name, uint32_t hash) {
  return scope ? var_var_dereflinks(var_find_hashed(scope, name, hash)) : nullptr;
}

}  // namespace

machine::machine(const expression& program, const char* source, cmd_context* context, var_scope* constants)
    : program_(program),
      source_(source),
      context_(context),
      constants_(constants),
      own_constants_(!constants),
      stack_(local_stack_) {
  if (program.stack_size > std::size(local_stack_)) {
    deep_stack_.reset(new value[program.stack_size]);
    stack_ = deep_stack_.get();
  }
}

machine::~machine() {
  if (own_constants_ && constants_) var_scope_destroy(constants_);
}

// ---- Results and messages ----

std::string_view machine::result_text(char (&buffer)[max_fixed_text]) {
  const value& result = stack_[0];
  int32_t number;
  if (is_int(result, &number)) return {buffer, static_cast<size_t>(write_int(buffer, number) - buffer)};
  if (is(result, VAR_STRING)) return text_of(result);
  const text_form form(result);
  memcpy(buffer, form.text.data(), form.text.size());
  return {buffer, form.text.size()};
}

var_list* machine::result_list() {
  var_list* first = nullptr;
  for (uint32_t i = depth_; i-- > 0;) {
    var_list* node = var_list_create(stack_[i].type == value::no_argument ? nullptr : entry_of(stack_[i]));
    if (!node) continue;
    node->next = first;
    first = node;
  }
  return first;
}

void machine::say(int severity, const char* format, va_list arguments) {
  if (!debug_wanted(LOG_SYS_EXPR, severity)) return;
  char message[1200];
  vsnprintf(message, sizeof message, format, arguments);
  const bool named = context_ && context_->script && context_->script->entry;
  debug_printf(LOG_SYS_EXPR, severity, "%s:%s while parsing %s - error at %s\n",
               named ? context_->script->entry->name : "NoScript", message, source_, source_ + position_);
}

void machine::warn(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  say(LOG_SEV_WARNING, format, arguments);
  va_end(arguments);
}

bool machine::fail(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  say(LOG_SEV_ERROR, format, arguments);
  va_end(arguments);
  return false;
}

// ---- The stack ----

value& machine::push(value::kind type) {
  value& added = stack_[depth_++];
  added.type = type;
  added.owner = nullptr;
  return added;
}

void machine::leave(int32_t number) {
  --depth_;
  push(value::integer).number = number;
}

void machine::leave(double fraction) {
  --depth_;
  push(value::real).fraction = fraction;
}

void machine::leave(std::string_view text) {
  --depth_;
  value& v = push(value::text);
  v.characters = text.data();
  v.length = static_cast<uint32_t>(text.size());
}

void machine::leave(varentry* entry, varentry* owner) {
  value& v = top();
  v.type = value::variable;
  v.entry = entry;
  v.owner = owner;
}

void machine::leave_nothing() {
  --depth_;
  push(value::nothing);
}

var_scope* machine::constants() {
  if (!constants_) constants_ = var_scope_create();
  return constants_;
}

// Makes a variable entry of a constant; the value on the stack becomes that entry.
varentry* machine::entry_of(value& from) {
  varentry* entry = nullptr;
  switch (from.type) {
    case value::variable:
      return from.entry;
    case value::integer:
      entry = var_add_int(constants(), parser_constname, from.number);
      break;
    case value::real:
      entry = var_add_double(constants(), parser_constname, from.fraction);
      break;
    case value::text:
      entry = var_add_string(constants(), parser_constname, from.characters);
      break;
    default:
      entry = var_add_void(constants(), parser_constname);
  }
  if (!entry) throw std::bad_alloc();
  parser_constname_next();
  from.type = value::variable;
  from.entry = entry;
  return entry;
}

// ---- Reductions ----

int machine::run() {
  for (const instruction* now = program_.code.data();; ++now) {
    position_ = now->position;
    if (yydebug) {
      fprintf(stderr, "Reduction %d after \"%.*s\", %u on the stack\n", static_cast<int>(now->code),
              static_cast<int>(position_), source_, depth_);
    }
    switch (now->code) {
      case op::finish:
        return 0;
      case op::syntax_error:
        fail("%s", program_.texts.data() + now->text.offset);
        return 1;
      case op::exhausted:
        fail("memory exhausted");
        return 2;
      default:
        if (!step(*now)) return 1;
    }
  }
}

bool machine::step(const instruction& now) {
  const char* text = program_.texts.data() + now.text.offset;
  switch (now.code) {
    case op::integer:
      push(value::integer).number = now.integer;
      return true;
    case op::real:
      push(value::real).fraction = now.real;
      return true;
    case op::translated_text:
      if (*text) text = dcgettext(nullptr, text, LC_MESSAGES);
      [[fallthrough]];
    case op::text: {
      value& added = push(value::text);
      added.characters = text;
      added.length = now.code == op::text ? now.text.length : static_cast<uint32_t>(strlen(text));
      return true;
    }
    case op::variable:
      variable(text, now.name.hash);
      return true;
    case op::no_argument:
      push(value::no_argument);
      return true;
    case op::subscript:
      subscript();
      return true;
    case op::member:
      member(text, now.name.hash);
      return true;
    case op::call:
      return call(now.arguments);
    case op::post_increment:
    case op::post_decrement:
      return count(now.code == op::post_increment ? 1 : -1, false);
    case op::pre_increment:
    case op::pre_decrement:
      return count(now.code == op::pre_increment ? 1 : -1, true);
    case op::forget_owner:
      top().owner = nullptr;
      return true;
    case op::choose:
      choose();
      return true;
    case op::assign:
      return assign();
    default:
      break;
  }
  if (now.code >= op::multiply_assign && now.code <= op::or_assign) return assign_with(now.code);
  if (now.code >= op::multiply) {
    binary(now.code);
    return true;
  }
  if (now.code >= op::cast_int) return cast(now.code);
  unary(now.code);
  return true;
}

void machine::variable(const char* name, uint32_t hash) {
  varentry* found = find(context_ ? context_->scope : nullptr, name, hash);
  push(value::nothing);
  if (found) {
    leave(found, nullptr);
  } else {
    warn("Variable %s not found - result cast to void.", name);
  }
}

void machine::subscript() {
  const text_form index(stack_[--depth_]);
  value& array = top();
  if (!is(array, VAR_STRUCT) && !is(array, VAR_ARRAY)) {
    warn("Not an array: %s. Subscripting result cast to void.", entry_of(array)->name);
  } else {
    varentry* element = find(array.entry->as_scope(), index.text.data(), crc32_text(index.text));
    if (element) {
      array.entry = element;
      return;
    }
    warn("Array subscript %s[%.127s] not found - result cast to void.", array.entry->name, index.text.data());
  }
  array.type = value::nothing;
}

void machine::member(const char* name, uint32_t hash) {
  varentry* object = entry_of(top());
  if (varentry* found = var_find_member(object, name, hash)) return leave(found, object);
  if (object->type == VAR_STRUCT || object->type == VAR_ARRAY || object->type == VAR_SCOPEPTR) {
    warn("Struct member '%s.%.127s' not found. Result is void.", object->name, name);
  } else if (object->methods) {
    warn("Method %.127s not found.", name);
  } else {
    warn("No methods available on variable %s, result is void", object->name);
  }
  leave_nothing();
}

bool machine::call(uint32_t arguments) {
  value* given = stack_ + depth_ - arguments;
  value& called = given[-1];
  if (!is(called, VAR_FUNCTION)) return fail("Trying to call a non-function");

  var_list few[8];
  std::vector<var_list> many(arguments > std::size(few) ? arguments : 0);
  var_list* nodes = many.empty() ? few : many.data();
  for (uint32_t i = 0; i < arguments; ++i) {
    nodes[i].next = i + 1 < arguments ? nodes + i + 1 : nullptr;
    nodes[i].entry = given[i].type == value::no_argument ? nullptr : entry_of(given[i]);
  }

  char name[sizeof parser_constname];  // nested expressions count on
  memcpy(name, parser_constname, sizeof name);
  parser_constname_next();
  func_error error;
  varentry* result;
  {
    const holding everything(*this);
    result = var_call_function(called.entry, called.owner, nodes, context_, constants(), name, &error);
  }
  depth_ -= arguments;
  if (result) {
    leave(result, called.owner);
  } else {
    called.type = value::nothing;
  }
  if (error.code == 2) return fail("%s", error.text);
  if (error.code == 1) warn("%s", error.text);
  return true;
}

bool machine::count(int by, bool prefix) {
  value& counted = top();
  if (!is(counted, VAR_INT) && !is(counted, VAR_DOUBLE)) {
    return fail(by > 0 ? "Cannot increment non-numeric type." : "Cannot decrement non-numeric type.");
  }
  varentry* entry = entry_of(counted);
  const bool integer = entry->type == VAR_INT;
  const int32_t old_number = integer ? entry->as_int() : 0;
  const double old_fraction = integer ? 0 : entry->as_double();
  {
    const holding everything(*this);
    if (integer) {
      var_set_int(entry, wrapped(int64_t{old_number} + by));
    } else {
      var_set_double(entry, old_fraction + by);
    }
  }
  if (prefix) return true;
  if (integer) {
    leave(old_number);
  } else {
    leave(old_fraction);
  }
  return true;
}

void machine::unary(op code) {
  const value& operand = top();
  switch (code) {
    case op::negate:
      if (is(operand, VAR_INT)) return leave(wrapped(-int64_t{int_of(operand)}));
      return leave(-double_of(operand));
    case op::complement:
      return leave(~int_of(operand));
    case op::logical_not:
      return leave(int32_t{int_of(operand) == 0});
    case op::type_of:
      return leave(std::string_view(type_name(type_of(operand))));
    default:
      break;
  }
  switch (type_of(operand)) {
    case VAR_INT:
      return leave(4);
    case VAR_DOUBLE:
      return leave(8);
    case VAR_STRING:
      return leave(static_cast<int32_t>(text_of(operand).size()));
    default:
      return leave(0);
  }
}

bool machine::cast(op code) {
  const value& operand = top();
  switch (code) {
    case op::cast_int:
      leave(int_of(operand));
      return true;
    case op::cast_double:
      leave(double_of(operand));
      return true;
    case op::cast_void:
      leave_nothing();
      return true;
    case op::cast_string: {
      const text_form form(operand);
      if (!form.simple)
        return fail("Can't cast complex type %d to string.", static_cast<int>(type_of(operand)));
      leave(texts_.join(form.text, ""));
      return true;
    }
    default:
      return cast_scope(code == op::cast_struct ? VAR_STRUCT : VAR_ARRAY);
  }
}

bool machine::cast_scope(var_type to) {
  const value& operand = top();
  const var_type from = type_of(operand);
  fputs("Trying struct/array cast.\n", stderr);
  if (from == to) {
    fputs("struct/array cast is a noop.\n", stderr);
    return true;
  }
  if (from != VAR_STRUCT && from != VAR_ARRAY) {
    return fail("Can't cast simple type %d to %s.", static_cast<int>(from), type_name(to));
  }
  varentry* copy = (to == VAR_STRUCT ? var_add_struct : var_add_array)(constants(), parser_constname);
  if (!copy) throw std::bad_alloc();
  parser_constname_next();
  if (operand.entry->value) var_scope_copy_byvalue(copy->as_scope(), operand.entry->as_scope());
  fprintf(stderr, "did it: %d->%d", static_cast<int>(from), static_cast<int>(to));
  leave(copy, nullptr);
  return true;
}

void machine::binary(op code) {
  const value& right = stack_[--depth_];
  const value& left = top();
  int32_t a, b;
  if (code <= op::or_assign) {
    if (is_int(left, &a) && is_int(right, &b)) return leave(calculate(code, a, b));
    if (code == op::modulo || code >= op::shift_left)
      return leave(calculate(code, int_of(left), int_of(right)));
    if (code == op::add) return add(left, right);
    const double divisor = double_of(right);
    if (code == op::divide && divisor == 0) return leave(0.0);
    return leave(calculate(code, double_of(left), divisor));
  }
  switch (code) {
    case op::comma:
      top() = right;
      return;
    case op::logical_and:
      return leave(int32_t{int_of(left) && int_of(right)});
    case op::logical_or:
      return leave(int32_t{int_of(left) || int_of(right)});
    default:
      return leave(int32_t{holds(code, left, right)});
  }
}

// What is no sum of two ints.
void machine::add(const value& left, const value& right) {
  if (is(left, VAR_VOID)) return;
  if (is(right, VAR_VOID)) {
    top() = right;
  } else if (is(left, VAR_STRING)) {
    leave(texts_.join(text_of(left), text_form(right).text));
  } else {
    leave(double_of(left) + double_of(right));
  }
}

void machine::choose() {
  depth_ -= 2;
  top() = stack_[int_of(top()) ? depth_ : depth_ + 1];
}

}  // namespace expressions
