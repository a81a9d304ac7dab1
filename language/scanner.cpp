#include "language/scanner.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "core/numbers.h"

namespace expressions {

namespace {

enum character_class : uint8_t { CHAR_ERROR, CHAR_BLANK, CHAR_DIGIT, CHAR_LETTER, CHAR_OPERATOR };

constexpr std::array<uint8_t, 256> make_classes() {
  std::array<uint8_t, 256> classes = {};
  for (const char c : {' ', '\t', '\n', '\r'}) classes[static_cast<uint8_t>(c)] = CHAR_BLANK;
  for (int c = '0'; c <= '9'; ++c) classes[c] = CHAR_DIGIT;
  for (int c = 'a'; c <= 'z'; ++c) classes[c] = classes[c - 'a' + 'A'] = CHAR_LETTER;
  classes['_'] = CHAR_LETTER;
  for (const char* c = ".[]{}?$()+-*/%,~!:|^&<>=#"; *c; ++c)
    classes[static_cast<uint8_t>(*c)] = CHAR_OPERATOR;
  return classes;
}
constexpr std::array<uint8_t, 256> classes = make_classes();

uint8_t class_of(char c) { return classes[static_cast<uint8_t>(c)]; }
bool is_digit(char c) { return c >= '0' && c <= '9'; }

const char* const names[] = {"START_DOLLAR_BRACKET",
                             "START_NO_BRACKET",
                             "START_PARMLIST",
                             "NUMBER",
                             "IDENTIFIER",
                             "TYPENAME",
                             "ERROR",
                             "EQ",
                             "NEQ",
                             "GTEQ",
                             "LEEQ",
                             "SHLEFT",
                             "SHRIGHT",
                             "LOGOR",
                             "LOGAND",
                             "INCREMENT",
                             "DECREMENT",
                             "SIZEOF",
                             "TYPEOF",
                             "ASSIGN",
                             "MUL_ASSIGN",
                             "DIV_ASSIGN",
                             "MOD_ASSIGN",
                             "ADD_ASSIGN",
                             "SUB_ASSIGN",
                             "SHLEFT_ASSIGN",
                             "SHRIGHT_ASSIGN",
                             "AND_ASSIGN",
                             "OR_ASSIGN",
                             "XOR_ASSIGN"};

// "0x..." as an unsigned number, a leading 0 octal up to the first digit that is none; both stop at the
// largest.
int32_t literal_integer(const char* begin, const char* end) {
  if (end - begin > 1 && begin[1] == 'x') {
    uint32_t value = 0;
    if (std::from_chars(begin + 2, end, value, 16).ec == std::errc::result_out_of_range) value = ~uint32_t{0};
    return static_cast<int32_t>(value);
  }
  int32_t value = 0;
  const int base = *begin == '0' ? 8 : 10;
  if (std::from_chars(begin, end, value, base).ec == std::errc::result_out_of_range) {
    value = std::numeric_limits<int32_t>::max();
  }
  return value;
}

double literal_real(const char* begin, const char* end) {
  double value = 0;
  if (std::from_chars(begin, end, value).ec == std::errc::result_out_of_range) {
    value = strtod(begin, nullptr);  // infinity or the nearest tiny number
  }
  return value;
}

}  // namespace

std::string token_name(uint16_t code) {
  if (code == TOKEN_END) return "$end";
  if (code == '#') return "$undefined";
  if (code < 256) return {'\'', static_cast<char>(code), '\''};
  return names[code - 258];
}

// Reading the end of the text does not move the position.
char scanner::look(uint32_t at) {
  const char c = text_[at];
  position_ = std::max(position_, at + (c != 0));
  return c;
}

token scanner::next() {
  while (class_of(look(next_)) == CHAR_BLANK) ++next_;
  token found = {};
  found.begin = next_;
  found.end = next_ + 1;
  const char c = text_[next_];
  switch (class_of(c)) {
    case CHAR_DIGIT:
      scan_number(found);
      break;
    case CHAR_LETTER:
      scan_word(found);
      break;
    case CHAR_OPERATOR:
      if (c == '.' && is_digit(look(next_ + 1))) {
        scan_number(found);
      } else {
        scan_operator(found);
      }
      break;
    default:
      found.code = TOKEN_ERROR;
      if (c == '"') scan_string(found);
      if (c == 0) {
        found.code = TOKEN_END;
        found.end = next_;
      }
  }
  next_ = found.end;
  return found;
}

void scanner::scan_number(token& found) {
  const uint32_t begin = found.begin;
  uint32_t end = begin;
  found.code = TOKEN_NUMBER;
  if (text_[begin] == '0' && look(begin + 1) == 'x') {
    end = begin + 2;
    while (hex_digit(look(end)) >= 0) ++end;
  } else {
    while (is_digit(look(end))) ++end;
    if (text_[end] == '.' && is_digit(look(end + 1))) {
      ++end;
      while (is_digit(look(end))) ++end;
      if (text_[end] == 'e' || text_[end] == 'E') {
        const char sign = look(++end);
        if (sign == '+' || sign == '-') ++end;
        while (is_digit(look(end))) ++end;
      }
      found.literal = token::real;
      found.real_value = literal_real(text_ + begin, text_ + end);
      found.end = end;
      return;
    }
  }
  found.literal = token::integer;
  found.integer_value = literal_integer(text_ + begin, text_ + end);
  found.end = end;
}

// Leaves the token an ERROR of one character when no string is formed.
void scanner::scan_string(token& found) {
  uint32_t at = found.begin + 1;
  for (;; ++at) {
    const char c = look(at);
    if (c == '"') break;
    if (c == 0 || c == '\n' || c == '\r') return;
    if (c != '\\') continue;
    const char escape = look(++at);
    if (escape == 0 || !strchr("\"\\nrtix", escape)) return;
    if (escape == 'x' && (hex_digit(look(at + 1)) < 0 || hex_digit(look(at + 2)) < 0)) return;
  }
  found.code = TOKEN_NUMBER;
  found.literal = token::text;
  found.end = at + 1;
}

void scanner::scan_word(token& found) {
  uint32_t end = found.end;
  while (class_of(look(end)) == CHAR_LETTER || is_digit(text_[end])) ++end;
  found.end = end;
  found.code = TOKEN_IDENTIFIER;
  const std::string_view word(text_ + found.begin, end - found.begin);
  if (word.size() < 3 || word.size() > 6) return;
  for (const char* type : {"int", "double", "string", "void", "struct", "array"}) {
    if (word == type) found.code = TOKEN_TYPENAME;
  }
  if (word == "sizeof") found.code = TOKEN_SIZEOF;
  if (word == "typeof") found.code = TOKEN_TYPEOF;
}

void scanner::scan_operator(token& found) {
  // The code of the character followed by "=", doubled, and doubled with "=" behind it.
  static const struct {
    char first;
    uint16_t assigned, doubled, doubled_assigned;
  } longer[] = {
      {'=', TOKEN_EQ, 0, 0},
      {'+', TOKEN_ADD_ASSIGN, TOKEN_INCREMENT, 0},
      {'-', TOKEN_SUB_ASSIGN, TOKEN_DECREMENT, 0},
      {'*', TOKEN_MUL_ASSIGN, 0, 0},
      {'/', TOKEN_DIV_ASSIGN, 0, 0},
      {'<', TOKEN_LEEQ, TOKEN_SHLEFT, TOKEN_SHLEFT_ASSIGN},
      {'>', TOKEN_GTEQ, TOKEN_SHRIGHT, TOKEN_SHRIGHT_ASSIGN},
      {'!', TOKEN_NEQ, 0, 0},
      {'&', TOKEN_AND_ASSIGN, TOKEN_LOGAND, 0},
      {'|', TOKEN_OR_ASSIGN, TOKEN_LOGOR, 0},
      {'%', TOKEN_MOD_ASSIGN, 0, 0},
      {'^', TOKEN_XOR_ASSIGN, 0, 0},
  };
  const char first = text_[found.begin];
  found.code = static_cast<uint8_t>(first);
  for (const auto& row : longer) {
    if (row.first != first) continue;
    const char second = look(found.begin + 1);
    if (second == '=') {
      found.code = row.assigned;
      ++found.end;
    } else if (second == first && row.doubled) {
      found.code = row.doubled;
      ++found.end;
      if (row.doubled_assigned && look(found.begin + 2) == '=') {
        found.code = row.doubled_assigned;
        ++found.end;
      }
    } else if (first == '=') {
      found.code = TOKEN_ASSIGN;
    }
    return;
  }
}

bool decode_literal(const char* begin, const char* end, std::string& to) {
  constexpr int max_length = 1023;
  bool translate = false;
  int length = 0;
  for (const char* c = begin + 1; c < end - 1 && length < max_length; ++c) {
    char character = *c;
    if (character == '\\') {
      switch (*++c) {
        case 'n':
          character = '\n';
          break;
        case 'r':
          character = '\r';
          break;
        case 't':
          character = '\t';
          break;
        case 'x':
          character = static_cast<char>(hex_digit(c[1]) * 16 + hex_digit(c[2]));
          c += 2;
          break;
        case 'i':
          translate = true;
          continue;
        default:
          character = *c;
      }
    }
    if (!character) break;
    to += character;
    ++length;
  }
  return translate;
}

}  // namespace expressions
