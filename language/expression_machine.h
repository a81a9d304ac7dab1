// Runs compiled expressions.
//
// Values live on a stack of small slots. A variable entry is made of one only where somebody outside needs
// it: a function its arguments, the caller its result.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "language/expression_values.h"

namespace expressions {

class machine {
 public:
  // `source` is the text that messages show. Constants are put into the scope, or without one into a scope of
  // the machine's own.
  machine(const expression& program, const char* source, cmd_context* context, var_scope* constants);
  ~machine();
  machine(const machine&) = delete;
  machine& operator=(const machine&) = delete;

  int run();  // 0, 1 after an error, 2 when the text was nested too deep

  // What an expression gave. The text is in the buffer or lives as long as the machine and the variable.
  std::string_view result_text(char (&buffer)[max_fixed_text]);
  varentry* result_entry() { return entry_of(stack_[0]); }
  var_list* result_list();

 private:
  class holding;

  bool step(const instruction& now);
  value& top() { return stack_[depth_ - 1]; }
  value& push(value::kind type);
  void leave(int32_t number);  // replaces the topmost value
  void leave(double fraction);
  void leave(std::string_view text);
  void leave(varentry* entry, varentry* owner);
  void leave_nothing();

  varentry* entry_of(value& from);
  var_scope* constants();
  void variable(const char* name, uint32_t hash);
  void subscript();
  void member(const char* name, uint32_t hash);
  bool call(uint32_t arguments);
  bool count(int by, bool prefix);
  void unary(op code);
  bool cast(op code);
  bool cast_scope(var_type to);
  void binary(op code);
  void add(const value& left, const value& right);
  void choose();
  bool assign();
  bool assign_text(varentry* target, const value& from);
  bool assign_scope(varentry* target, const value& from);
  bool assign_function(varentry* target, const value& from);
  bool assign_link(varentry* target, varentry* entry);
  bool assign_with(op code);
  bool append(varentry* target, const value& from);

  void warn(const char* format, ...) ZT_PRINTF(2, 3);
  bool fail(const char* format, ...) ZT_PRINTF(2, 3);  // false
  void say(int severity, const char* format, va_list arguments);

  const expression& program_;
  const char* source_;
  cmd_context* context_;
  var_scope* constants_;
  bool own_constants_;
  uint32_t position_ = 0;
  uint32_t depth_ = 0;
  value* stack_;
  value local_stack_[12];
  std::unique_ptr<value[]> deep_stack_;
  text_memory texts_;
};

// Keeps the variables on the stack across code that may destroy them: a function, the callbacks of a
// variable. Those that are gone afterwards have become void.
class machine::holding {
 public:
  explicit holding(machine& of) : machine_(of), depth_(of.depth_) {
    for (uint32_t i = 0; i < depth_; ++i) {
      const value& v = machine_.stack_[i];
      if (v.type == value::variable) var_hold(v.entry);
      if (v.owner) var_hold(v.owner);
    }
  }
  ~holding() {
    for (uint32_t i = 0; i < depth_; ++i) {
      value& v = machine_.stack_[i];
      if (v.owner) {
        const bool gone = v.owner->flags & VAR_GONE;
        var_release(v.owner);
        if (gone) v.owner = nullptr;
      }
      if (v.type == value::variable) {
        if (v.entry->flags & VAR_GONE) v.type = value::nothing;
        var_release(v.entry);
      }
    }
  }
  holding(const holding&) = delete;
  holding& operator=(const holding&) = delete;

 private:
  machine& machine_;
  uint32_t depth_;
};

}  // namespace expressions
