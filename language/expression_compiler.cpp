// The parser. It keeps the operators that wait for an operand on a stack of its own, so that no text, however
// deeply nested, can exhaust the stack of the thread.
#include <algorithm>
#include <array>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "core/identifiers.h"
#include "language/expression_program.h"
#include "language/scanner.h"

namespace expressions {

namespace {

// How tightly an operator binds. Brackets bind least: no operator reaches beyond them.
enum binding : uint8_t {
  BIND_BRACKET,
  BIND_COMMA,
  BIND_ASSIGNMENT,
  BIND_CONDITIONAL,
  BIND_LOGICAL_OR,
  BIND_LOGICAL_AND,
  BIND_OR,
  BIND_XOR,
  BIND_AND,
  BIND_EQUALITY,
  BIND_RELATION,
  BIND_SHIFT,
  BIND_SUM,
  BIND_PRODUCT,
  BIND_CAST,
  BIND_PREFIX,
};

enum class bracket : uint8_t {
  none,
  braces,       // "${", the whole expression
  text,         // a plain expression, closed by the end of the text
  parentheses,  // "("
  subscript,    // "["
  call,         // "(" behind a function
  list,         // "(" that begins an argument list
  choice,       // "?", closed by ":"
};

// An operator that waits for its last operand, or an open bracket.
struct pending {
  binding binds;
  bracket opened;
  op code;
  uint8_t symbols;  // grammar symbols that it keeps waiting: they are limited
  uint32_t arguments;
};
constexpr int max_symbols = 9999;

struct operator_row {
  uint16_t token;
  binding binds;
  op code;
};
constexpr operator_row infix_operators[] = {
    {'+', BIND_SUM, op::add},
    {'-', BIND_SUM, op::subtract},
    {'*', BIND_PRODUCT, op::multiply},
    {'/', BIND_PRODUCT, op::divide},
    {'%', BIND_PRODUCT, op::modulo},
    {'<', BIND_RELATION, op::less},
    {'>', BIND_RELATION, op::greater},
    {'&', BIND_AND, op::bit_and},
    {'^', BIND_XOR, op::bit_xor},
    {'|', BIND_OR, op::bit_or},
    {TOKEN_EQ, BIND_EQUALITY, op::equal},
    {TOKEN_NEQ, BIND_EQUALITY, op::not_equal},
    {TOKEN_GTEQ, BIND_RELATION, op::greater_equal},
    {TOKEN_LEEQ, BIND_RELATION, op::less_equal},
    {TOKEN_SHLEFT, BIND_SHIFT, op::shift_left},
    {TOKEN_SHRIGHT, BIND_SHIFT, op::shift_right},
    {TOKEN_LOGOR, BIND_LOGICAL_OR, op::logical_or},
    {TOKEN_LOGAND, BIND_LOGICAL_AND, op::logical_and},
    {TOKEN_ASSIGN, BIND_ASSIGNMENT, op::assign},
    {TOKEN_MUL_ASSIGN, BIND_ASSIGNMENT, op::multiply_assign},
    {TOKEN_DIV_ASSIGN, BIND_ASSIGNMENT, op::divide_assign},
    {TOKEN_MOD_ASSIGN, BIND_ASSIGNMENT, op::modulo_assign},
    {TOKEN_ADD_ASSIGN, BIND_ASSIGNMENT, op::add_assign},
    {TOKEN_SUB_ASSIGN, BIND_ASSIGNMENT, op::subtract_assign},
    {TOKEN_SHLEFT_ASSIGN, BIND_ASSIGNMENT, op::shift_left_assign},
    {TOKEN_SHRIGHT_ASSIGN, BIND_ASSIGNMENT, op::shift_right_assign},
    {TOKEN_AND_ASSIGN, BIND_ASSIGNMENT, op::and_assign},
    {TOKEN_OR_ASSIGN, BIND_ASSIGNMENT, op::or_assign},
    {TOKEN_XOR_ASSIGN, BIND_ASSIGNMENT, op::xor_assign},
};
constexpr operator_row prefix_operators[] = {
    {'-', BIND_PREFIX, op::negate},
    {'~', BIND_PREFIX, op::complement},
    {'!', BIND_PREFIX, op::logical_not},
    {TOKEN_INCREMENT, BIND_PREFIX, op::pre_increment},
    {TOKEN_DECREMENT, BIND_PREFIX, op::pre_decrement},
    {TOKEN_SIZEOF, BIND_PREFIX, op::size_of},
    {TOKEN_TYPEOF, BIND_PREFIX, op::type_of},
};

// The rows by token; BIND_BRACKET where there is none.
using operator_table = std::array<operator_row, TOKEN_XOR_ASSIGN + 1>;
template <size_t Count>
constexpr operator_table by_token(const operator_row (&rows)[Count]) {
  operator_table table = {};
  for (const operator_row& row : rows) table[row.token] = row;
  return table;
}
constexpr operator_table infix = by_token(infix_operators);
constexpr operator_table prefix = by_token(prefix_operators);

op cast_to(std::string_view type) {
  if (type == "int") return op::cast_int;
  if (type == "double") return op::cast_double;
  if (type == "string") return op::cast_string;
  if (type == "void") return op::cast_void;
  return type == "struct" ? op::cast_struct : op::cast_array;
}

// Each step reads what its name says and returns what has to follow.
class compiler {
 public:
  compiler(expression& program, std::vector<pending>& memory)
      : program_(program), source_(program.source.c_str()), scanner_(source_), pending_(memory) {}

  void run(form kind);

 private:
  enum step { OPERAND, ARGUMENT, CONTINUATION, DONE };

  step opening(form kind);
  step operand();
  step variable();
  step parenthesis();
  step argument();
  step continuation();
  step infix_operator(const operator_row& row);
  step question();
  step colon();
  step comma();
  step member();
  step closing();

  void advance() { token_ = scanner_.next(); }
  bool at(uint16_t code) const { return token_.code == code; }
  std::string_view word() const { return {source_ + token_.begin, token_.end - token_.begin}; }
  pending& top() { return pending_.back(); }

  instruction& emit(op code, int taken);  // takes values off the stack and leaves one
  void emit_name(op code, int taken);
  void emit_literal();
  void reduce(binding least);
  step push(binding binds, op code, int symbols, step next);
  step open(bracket opened, int symbols, step next);
  pending pop();
  step finish();
  step fail(std::initializer_list<uint16_t> expected);
  step end(op code);

  expression& program_;
  const char* source_;
  scanner scanner_;
  token token_ = {};
  std::vector<pending>& pending_;
  int symbols_ = 1;  // the form counts as one
  int depth_ = 0;
};

void compiler::run(form kind) {
  step next = opening(kind);
  while (next != DONE) {
    if (symbols_ + 1 >= max_symbols) {
      end(op::exhausted);
      return;
    }
    next = next == OPERAND ? operand() : next == ARGUMENT ? argument() : continuation();
  }
}

compiler::step compiler::opening(form kind) {
  advance();
  if (kind == form::plain) {
    pending_.push_back({BIND_BRACKET, bracket::text, {}, 0, 0});
    return OPERAND;
  }
  if (kind == form::arguments) {
    if (!at('(')) return fail({'('});
    return open(bracket::list, 1, ARGUMENT);
  }
  if (!at('$')) return fail({'$'});
  advance();
  if (!at('{')) return fail({'{'});
  return open(bracket::braces, 2, OPERAND);
}

compiler::step compiler::operand() {
  switch (token_.code) {
    case TOKEN_NUMBER:
      emit_literal();
      break;
    case TOKEN_IDENTIFIER:
      emit(op::text, 0).text = {static_cast<uint32_t>(program_.texts.size()), token_.end - token_.begin};
      program_.texts.append(word()).push_back(0);
      break;
    case '$':
      return variable();
    case '(':
      return parenthesis();
    default:
      if (prefix[token_.code].binds == BIND_BRACKET) return fail({});
      return push(BIND_PREFIX, prefix[token_.code].code, 1, OPERAND);
  }
  advance();
  return CONTINUATION;
}

compiler::step compiler::variable() {
  advance();
  if (!at(TOKEN_IDENTIFIER)) return fail({TOKEN_IDENTIFIER});
  emit_name(op::variable, 0);
  advance();
  return CONTINUATION;
}

// A cast or an expression in parentheses. The operand of a prefix operator cannot begin with a cast.
compiler::step compiler::parenthesis() {
  const bool cast_allowed = top().binds != BIND_PREFIX;
  advance();
  if (!at(TOKEN_TYPENAME) || !cast_allowed) {
    pending_.push_back({BIND_BRACKET, bracket::parentheses, {}, 1, 0});
    ++symbols_;
    return OPERAND;
  }
  const op cast = cast_to(word());
  advance();
  if (!at(')')) return fail({')'});
  return push(BIND_CAST, cast, 3, OPERAND);
}

compiler::step compiler::argument() {
  ++top().arguments;
  switch (token_.code) {
    case TOKEN_NUMBER:
    case TOKEN_IDENTIFIER:
    case '$':
    case '(':
      return OPERAND;
    default:
      if (prefix[token_.code].binds != BIND_BRACKET) return OPERAND;
  }
  emit(op::no_argument, 0);
  return at(',') ? comma() : closing();
}

compiler::step compiler::continuation() {
  switch (token_.code) {
    case '[':
      return open(bracket::subscript, 2, OPERAND);
    case '(':
      return open(bracket::call, 2, ARGUMENT);
    case '.':
      return member();
    case TOKEN_INCREMENT:
    case TOKEN_DECREMENT:
      emit(at(TOKEN_INCREMENT) ? op::post_increment : op::post_decrement, 1);
      advance();
      return CONTINUATION;
    case '?':
      return question();
    case ':':
      return colon();
    case ',':
      return comma();
    default:
      if (infix[token_.code].binds != BIND_BRACKET) return infix_operator(infix[token_.code]);
      return closing();
  }
}

compiler::step compiler::infix_operator(const operator_row& row) {
  if (row.binds != BIND_ASSIGNMENT) {
    reduce(row.binds);
    return push(row.binds, row.code, 2, OPERAND);
  }
  // Only a value without other operators before it can be assigned to.
  reduce(BIND_PREFIX);
  if (top().binds > BIND_ASSIGNMENT || top().opened == bracket::choice) return closing();
  return push(BIND_ASSIGNMENT, row.code, 2, OPERAND);
}

compiler::step compiler::question() {
  reduce(BIND_LOGICAL_OR);
  if (top().opened == bracket::choice) return closing();
  return open(bracket::choice, 2, OPERAND);
}

compiler::step compiler::colon() {
  reduce(BIND_COMMA);
  if (top().opened != bracket::choice) return closing();
  pop();
  return push(BIND_CONDITIONAL, op::choose, 4, OPERAND);
}

compiler::step compiler::comma() {
  reduce(BIND_COMMA);
  pending& outer = top();
  if (outer.opened == bracket::choice) return closing();
  if (outer.opened != bracket::call && outer.opened != bracket::list) {
    return push(BIND_COMMA, op::comma, 2, OPERAND);
  }
  if (outer.arguments == 1) {
    outer.symbols += 2;
    symbols_ += 2;
  }
  advance();
  return ARGUMENT;
}

compiler::step compiler::member() {
  advance();
  if (!at(TOKEN_IDENTIFIER)) return fail({TOKEN_IDENTIFIER});
  emit_name(op::member, 1);
  advance();
  return CONTINUATION;
}

// Closes the innermost bracket, or finds the text wrong.
compiler::step compiler::closing() {
  reduce(BIND_COMMA);
  switch (top().opened) {
    case bracket::braces:
      return at('}') ? finish() : fail({'}', ','});
    case bracket::text:
      return at(TOKEN_END) ? finish() : fail({TOKEN_END});
    case bracket::list:
      return at(')') ? finish() : fail({')', ','});
    case bracket::choice:
      return fail({TOKEN_LOGOR, ':'});
    case bracket::subscript:
      if (!at(']')) return fail({']', ','});
      pop();
      emit(op::subscript, 2);
      advance();
      return CONTINUATION;
    case bracket::call: {
      if (!at(')')) return fail({')', ','});
      const uint32_t arguments = pop().arguments;
      emit(op::call, static_cast<int>(arguments) + 1).arguments = arguments;
      advance();
      return CONTINUATION;
    }
    default:
      if (!at(')')) return fail({')', ','});
      pop();
      advance();
      // A method taken out of its parentheses is called without its object.
      if (at('(') || at('[') || at(TOKEN_INCREMENT) || at(TOKEN_DECREMENT)) emit(op::forget_owner, 1);
      return CONTINUATION;
  }
}

instruction& compiler::emit(op code, int taken) {
  depth_ += 1 - taken;
  program_.stack_size = std::max(program_.stack_size, static_cast<uint32_t>(depth_));
  instruction& added = program_.code.emplace_back();
  added.code = code;
  added.position = scanner_.position();
  return added;
}

void compiler::emit_name(op code, int taken) {
  emit(code, taken).name = {static_cast<uint32_t>(program_.texts.size()), crc32_text(word())};
  program_.texts.append(word()).push_back(0);
}

void compiler::emit_literal() {
  if (token_.literal == token::integer) {
    emit(op::integer, 0).integer = token_.integer_value;
  } else if (token_.literal == token::real) {
    emit(op::real, 0).real = token_.real_value;
  } else {
    const size_t offset = program_.texts.size();
    const bool translate = decode_literal(source_ + token_.begin, source_ + token_.end, program_.texts);
    emit(translate ? op::translated_text : op::text, 0).text = {
        static_cast<uint32_t>(offset), static_cast<uint32_t>(program_.texts.size() - offset)};
    program_.texts.push_back(0);
  }
}

// Applies the waiting operators that bind at least so tightly.
void compiler::reduce(binding least) {
  while (top().binds >= least) {
    const pending done = pop();
    emit(done.code, done.binds >= BIND_CAST ? 1 : done.binds == BIND_CONDITIONAL ? 3 : 2);
  }
}

compiler::step compiler::push(binding binds, op code, int symbols, step next) {
  pending_.push_back({binds, bracket::none, code, static_cast<uint8_t>(symbols), 0});
  symbols_ += symbols;
  advance();
  return next;
}

compiler::step compiler::open(bracket opened, int symbols, step next) {
  pending_.push_back({BIND_BRACKET, opened, {}, static_cast<uint8_t>(symbols), 0});
  symbols_ += symbols;
  advance();
  return next;
}

pending compiler::pop() {
  const pending last = top();
  pending_.pop_back();
  symbols_ -= last.symbols;
  return last;
}

compiler::step compiler::end(op code) {
  program_.length = token_.end;
  program_.code.push_back({code, scanner_.position(), {}});
  return DONE;
}

compiler::step compiler::finish() {
  const uint32_t arguments = top().arguments;
  end(op::finish);
  program_.code.back().arguments = arguments;
  return DONE;
}

// Says what was expected where that is a short list.
compiler::step compiler::fail(std::initializer_list<uint16_t> expected) {
  end(op::syntax_error);
  program_.code.back().text = {static_cast<uint32_t>(program_.texts.size()), 0};
  std::string message = "syntax error, unexpected " + token_name(token_.code);
  const char* separator = ", expecting ";
  for (const uint16_t code : expected) {
    message += separator + token_name(code);
    separator = " or ";
  }
  program_.texts.append(message).push_back(0);
  return DONE;
}

}  // namespace

}  // namespace expressions

void expression::compile(std::string_view text, expressions::form kind) {
  static thread_local std::vector<expressions::pending> memory;
  memory.clear();
  source = text;
  code.clear();
  texts.clear();
  stack_size = 1;
  expressions::compiler(*this, memory).run(kind);
}
