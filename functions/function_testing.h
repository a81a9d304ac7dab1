// For the tests of script functions: evaluates expressions in which every family is a variable, so that
// $math.sign(-2) calls $root.func.math.sign.
#pragma once

#include <doctest/doctest.h>

#include <cstdlib>
#include <initializer_list>
#include <string>
#include <utility>

#include "core/log.h"
#include "language/command.h"
#include "language/expression.h"
#include "language/functions.h"
#include "language/vars.h"

class function_fixture {
 public:
  function_fixture() {
    if (!rootscope) rootscope = var_scope_create();
    varentry* func = var_var_find_inscope(rootscope, "func");
    if (!func) {
      global_functions_init();
      func = var_var_find_inscope(rootscope, "func");
    }
    debug_init();
    cmdContextInit(&context, nullptr);
    for (int i = 0; i < func->as_scope()->count; ++i) {
      const varentry* family = func->as_scope()->entries[i];
      var_var_add_toscope_byref(context.scope, family->name, VAR_SCOPEPTR, family->value);
    }
  }
  ~function_fixture() {
    cmdContextExit(&context);
    debug_exit();
  }
  function_fixture(const function_fixture&) = delete;
  function_fixture& operator=(const function_fixture&) = delete;

  // The value's text, or "error: " and the message.
  std::string evaluate(const std::string& expression) {
    std::string line = "${" + expression + "}";
    char* cursor = line.data();
    char* value = nullptr;
    if (formula_parser2(&cursor, &value, &context) != 0) return "error: " + last_message();
    std::string text = value;
    free(value);
    return text;
  }

  // Expressions and their values, one after the other.
  void check(std::initializer_list<std::pair<std::string, std::string>> cases) {
    for (const auto& [expression, value] : cases) {
      CAPTURE(expression);
      CHECK(evaluate(expression) == value);
    }
  }

  cmd_context context;

 private:
  // What the log got from the evaluator, without the place.
  static std::string last_message() {
    char* entry = MRDebugGetstrInmem(0, 1, LOG_SYS_EXPR, LOG_SEV_ERROR, nullptr, nullptr);
    std::string text = entry ? entry : "";
    free(entry);
    const size_t begin = text.find("NoScript:");
    return begin == text.npos ? text : text.substr(begin + 9, text.rfind(" while parsing ") - begin - 9);
  }
};
