// The expression language: text in, a value out.
//
// An expression is compiled once into a short program of reductions in the order in which they take effect,
// and kept by its text; running it makes no variable entries except where a function or a caller needs one.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/export.h"

struct cmd_context;
struct var_list;
struct var_scope;
struct varentry;

// Evaluates the "${...}" at the cursor: its value as text (free() it), the cursor behind the "}". 0, 1 for a
// syntax or evaluation error (logged), 2 when it is nested too deep.
ZT_API int formula_parser2(char** cursor, char** value, cmd_context* context);
// A plain expression, the whole text. The result is a variable of the tree or a constant in the scope.
ZT_API int parse_expression_ve(const char* text, varentry** result, var_scope* scope, cmd_context* context);
// A parenthesised argument list; the caller frees it with var_list_free.
ZT_API int parse_expression_arglist_vl(const char* text, var_list** result, var_scope* scope,
                                       cmd_context* context);

// A compiled "${...}", for lines that run again and again.
class expression;
using expression_ptr = std::shared_ptr<const expression>;
// `length` receives how much of the text the expression took, its closing brace included. Never null: a text
// with a syntax error gives a program that does what comes before the error, then reports it.
expression_ptr compile_braced_expression(std::string_view text, size_t* length);
// Appends the value's text. 0, 1 or 2 as above; nothing is appended then. Messages show `source`, the line
// from the expression on, or without it the expression alone.
int evaluate_to_text(const expression& program, cmd_context* context, std::string& text,
                     const char* source = nullptr);

// Any text as a string of the language, which allows no line ends within one. It cannot end the string.
std::string string_literal(std::string_view text);

ZT_API int yydebug;  // nonzero: every reduction is traced on standard error
