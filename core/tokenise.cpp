#include "core/tokenise.h"

#include <libintl.h>
#include <strings.h>

#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "core/numbers.h"

namespace {

constexpr int32_t max_int = 0x7fffffff;
constexpr int ef_vector_size = 8;

bool is_space(char c) { return c == ' ' || static_cast<unsigned char>(c - '\t') < 5; }
bool is_digit(char c) { return static_cast<unsigned char>(c - '0') < 10; }
bool is_octal(char c) { return static_cast<unsigned char>(c - '0') < 8; }
bool starts_name(char c) { return static_cast<unsigned char>((c | 0x20) - 'a') < 26 || c == '_'; }
bool continues_name(char c) { return starts_name(c) || is_digit(c); }

// Puts the cursor on the next token; false when there is none.
bool find_token(char** cursor) {
  if (!cursor || !*cursor) return false;
  while (is_space(**cursor)) ++*cursor;
  return **cursor != 0;
}

bool at_text(char** cursor) { return cursor && *cursor && **cursor; }

template <typename T, typename V>
void store(T* destination, V value) {
  if (destination) *destination = static_cast<T>(value);
}

// The readers below take a position, move it behind what they read and return false, position untouched,
// when there is nothing of that form. Numbers wrap at 32 bits.

bool read_hex(const char** at, uint32_t* value, int most_digits = max_int) {
  const char* p = *at;
  uint32_t number = 0;
  for (int digit; most_digits-- > 0 && (digit = hex_digit(*p)) >= 0; ++p) number = number << 4 | digit;
  if (p == *at) return false;
  *at = p;
  *value = number;
  return true;
}

bool read_unsigned(const char** at, uint32_t* value) {
  const char* p = *at;
  if (!is_digit(*p)) return false;
  uint32_t number = 0;
  if (*p == '0' && (p[1] | 0x20) == 'x') {
    p += 2;
    read_hex(&p, &number);
  } else {
    do number = number * 10 + static_cast<uint32_t>(*p++ - '0');
    while (is_digit(*p));
  }
  *at = p;
  *value = number;
  return true;
}

// A plus may come before the minus: scripts put one in front of a value that has its own sign.
bool read_signed(const char** at, int32_t* value) {
  const char* p = *at;
  if (*p == '+') ++p;
  const bool negative = *p == '-';
  if (negative) ++p;
  uint32_t number = 0;
  if (!read_unsigned(&p, &number)) return false;
  *at = p;
  *value = static_cast<int32_t>(negative ? 0 - number : number);
  return true;
}

bool read_double(const char** at, double* value) {
  const char* p = *at;
  const bool negative = *p == '-';
  if (*p == '-' || *p == '+') ++p;
  const bool hexadecimal = *p == '0' && (p[1] | 0x20) == 'x' && (hex_digit(p[2]) >= 0 || p[2] == '.');
  if (hexadecimal) p += 2;
  if (*p == '-') return false;
  const char* end = p;  // of what could belong to the number
  while (continues_name(*end) || (*end >= '(' && *end <= '.' && *end != ',' && *end != '*')) ++end;
  const auto format = hexadecimal ? std::chars_format::hex : std::chars_format::general;
  double number = 0;
  const auto [rest, error] = std::from_chars(p, end, number, format);
  if (error == std::errc::invalid_argument) return false;
  if (error == std::errc::result_out_of_range) {
    number = fabs(strtod(*at, nullptr));  // the nearest that there is: 0, a subnormal or infinity
  }
  *at = rest;
  *value = negative ? -number : number;
  return true;
}

// The length of the name at the position, 0 when there is none or it is too long to be in any table.
size_t name_length(const char* at) {
  if (!starts_name(*at)) return 0;
  size_t length = 1;
  while (continues_name(at[length])) ++length;
  return length < 128 ? length : 0;
}

const bitname* find_name(const bitname* table, const char* name, size_t length) {
  if (!table || length == 0) return nullptr;
  for (; table->name; ++table)
    if (strncasecmp(table->name, name, length) == 0 && !table->name[length]) return table;
  return nullptr;
}

// A number or a name of the table.
bool read_named(const char** at, uint32_t* value, const bitname* table) {
  if (is_digit(**at)) return read_unsigned(at, value);
  const size_t length = name_length(*at);
  const bitname* row = find_name(table, *at, length);
  if (!row) return false;
  *at += length;
  *value = static_cast<uint32_t>(row->value);
  return true;
}

// The escape behind a backslash inside double quotes: moves behind it and returns the byte, or -1 when it
// stands for nothing.
int read_escape(const char** at) {
  const char c = **at;
  if (!c) return -1;
  ++*at;
  switch (c) {
    case 'n':
      return '\n';
    case 'r':
      return '\r';
    case 't':
      return '\t';
    case 'x': {
      uint32_t value = 0;
      return read_hex(at, &value, 2) ? static_cast<int>(value) : -1;
    }
    default:
      break;
  }
  if (!is_octal(c)) return static_cast<unsigned char>(c);
  // The first digit only marks the escape; up to three more are the value.
  int value = -1;
  for (int i = 0; i < 3 && is_octal(**at); ++i) value = (i ? value : 0) * 8 + *(*at)++ - '0';
  return value < 0 ? -1 : value & 0xff;
}

// A character that stands for itself and ends no word.
bool is_plain(char c) { return static_cast<unsigned char>(c) > ' ' && c != '"' && c != '\''; }

void translate(char* buffer, int size) {
  if (!*buffer) return;
  const char* translation = gettext(buffer);
  if (translation == buffer) return;
  const size_t length = strnlen(translation, size - 1);
  memmove(buffer, translation, length);
  buffer[length] = 0;
}

// Writes what stands for the character inside double quotes (up to 4 bytes) and returns its length.
int escape(char c, char* output) {
  const auto pair = [&](char second) {
    output[0] = '\\';
    output[1] = second;
    return 2;
  };
  if (c == '\r') return pair('r');
  if (c == '\n') return pair('n');
  if (c == '\t') return pair('t');
  if (c == '"' || c == '\\') return pair(c);
  const auto byte = static_cast<unsigned char>(c);
  if (byte < 0x20 || byte > 0x7f) {
    pair('x');
    output[2] = "0123456789abcdef"[byte >> 4];
    output[3] = "0123456789abcdef"[byte & 15];
    return 4;
  }
  output[0] = c;
  return 1;
}

// Runs a reader at the cursor and keeps the exported functions' promises.
template <typename Value, typename Destination, typename Reader>
int read_token(char** cursor, Destination* destination, Reader reader) {
  const char* at = *cursor;
  Value value{};
  if (!reader(&at, &value)) return -1;
  *cursor = const_cast<char*>(at);
  store(destination, value);
  return 0;
}

// Three of a kind, white space before each.
template <typename Value, typename Reader>
int read_triple(char** cursor, Value* const (&destinations)[3], Reader reader) {
  for (int i = 0; i < 3; ++i) {
    if (!find_token(cursor)) return i == 0 ? 1 : -1;
    if (read_token<Value>(cursor, destinations[i], reader) != 0) return -1;
  }
  return 0;
}

}  // namespace

int parse_skipwhitespace(char** cursor) {
  if (!cursor || !*cursor) return 1;
  find_token(cursor);
  return 0;
}

int parse_skip_anyof(char** cursor, const char* set) {
  if (cursor && *cursor) *cursor += strspn(*cursor, set);
  return 0;
}

int parse_getstring(char** cursor, char* buffer, int size, const void* translatable) {
  if (!find_token(cursor)) return 1;
  if (size < 1) return -1;
  const char* at = *cursor;
  char* out = buffer;
  char* const end = buffer + size - 1;
  char quote = 0;
  bool to_translate = false;
  int result = 0;
  while (out != end && is_plain(*at)) *out++ = *at++;  // all there is to most words
  while (*at && (quote || !is_space(*at))) {
    const char c = *at;
    const char* next = at + 1;
    int byte = static_cast<unsigned char>(c);
    if (quote ? c == quote : c == '"' || c == '\'') {
      quote = quote ? 0 : c;
      byte = -1;
    } else if (c == '\\' && quote == '"') {
      if (translatable && out == buffer && *next == 'i') {
        to_translate = true;
        ++next;
        byte = -1;
      } else {
        byte = read_escape(&next);
      }
    }
    if (byte >= 0) {
      if (out == end) {
        result = -1;
        break;
      }
      *out++ = static_cast<char>(byte);
    }
    at = next;
  }
  *out = 0;
  *cursor = const_cast<char*>(at);
  if (to_translate) translate(buffer, size);
  return result;
}

int parse_getidentifier(char** cursor, char* buffer, int size) {
  if (size > 0) *buffer = 0;
  if (size < 2 || !find_token(cursor) || !starts_name(**cursor)) return 1;
  int length = 0;
  for (; length < size - 1 && continues_name(**cursor); ++length) buffer[length] = *(*cursor)++;
  buffer[length] = 0;
  return 0;
}

int parse_getint_nws(char** cursor, uint32_t* value) {
  return at_text(cursor) ? read_token<uint32_t>(cursor, value, read_unsigned) : 1;
}

int parse_getuint(char** cursor, uint32_t* value) {
  return find_token(cursor) ? read_token<uint32_t>(cursor, value, read_unsigned) : 1;
}

int parse_getsint(char** cursor, int32_t* value) {
  return find_token(cursor) ? read_token<int32_t>(cursor, value, read_signed) : 1;
}

int parse_gethex(char** cursor, uint32_t* value) {
  const auto reader = [](const char** at, uint32_t* number) { return read_hex(at, number); };
  return find_token(cursor) ? read_token<uint32_t>(cursor, value, reader) : 1;
}

int parse_getintrange_nws(char** cursor, int32_t* from, int32_t* to) {
  if (!at_text(cursor)) return 1;
  const char* at = *cursor;
  uint32_t first = 0;
  uint32_t last = 0;
  const bool has_first = read_unsigned(&at, &first);
  if (*at == '-') {
    ++at;
    if (!read_unsigned(&at, &last)) {
      if (!has_first) return -1;
      last = max_int;
    }
  } else {
    if (!has_first) return -1;
    last = first;
  }
  *cursor = const_cast<char*>(at);
  store(from, first);
  store(to, last);
  return 0;
}

int parse_getintrange(char** cursor, int32_t* from, int32_t* to) {
  return find_token(cursor) ? parse_getintrange_nws(cursor, from, to) : 1;
}

int parse_getdouble(char** cursor, double* value) {
  return find_token(cursor) ? read_token<double>(cursor, value, read_double) : 1;
}

int parse_getvector(char** cursor, double* vector) {
  double* const parts[3] = {vector, vector ? vector + 1 : nullptr, vector ? vector + 2 : nullptr};
  return read_triple(cursor, parts, read_double);
}

int parse_getintvector(char** cursor, int32_t* x, int32_t* y, int32_t* z) {
  int32_t* const parts[3] = {x, y, z};
  return read_triple(cursor, parts, read_signed);
}

int parse_get_ef_vector(char** cursor, int32_t* values, int fill) {
  int count = 0;
  while (count < ef_vector_size && find_token(cursor)) {
    int32_t value = -1;
    if (**cursor == '*') {
      ++*cursor;
    } else if (read_token<int32_t>(cursor, &value, read_signed) != 0) {
      break;
    }
    values[count++] = value;
    if (**cursor != ',' || count == ef_vector_size) break;
    ++*cursor;
  }
  if (count == 0) return 1;
  if (fill != -2)
    while (count < ef_vector_size) values[count++] = fill;
  return 0;
}

int parse_getuid(char** cursor, uint32_t* words) {
  if (!find_token(cursor)) return 1;
  const char* at = *cursor;
  for (int i = 0; i < 5; ++i) {
    if (i > 0 && *at++ != ':') return 1;
    uint32_t word = 0;
    if (!read_hex(&at, &word, 8)) return -1;
    store(words ? words + i : nullptr, word);
  }
  *cursor = const_cast<char*>(at);
  return 0;
}

int parse_getopt(char** cursor, const char* letters) {
  if (!find_token(cursor) || **cursor != '-') return -1;
  const char letter = (*cursor)[1];
  if (letter == '-') {
    *cursor += 2;
    return -1;
  }
  if (!letter || !strchr(letters, letter)) return '?';
  *cursor += 2;
  return static_cast<unsigned char>(letter);
}

int parse_getnamedint(char** cursor, int32_t* value, const bitname* table) {
  const auto reader = [table](const char** at, uint32_t* number) { return read_named(at, number, table); };
  return find_token(cursor) && read_token<uint32_t>(cursor, value, reader) == 0 ? 0 : 1;
}

int parse_getnamedbits_nws(char** cursor, int32_t* value, const bitname* table) {
  if (!at_text(cursor)) return 1;
  const char* at = *cursor;
  const char operation = strchr("|&^=?", *at) ? *at++ : '=';
  const bool inverted = *at == '~';
  if (inverted) ++at;
  if (!*at || is_space(*at)) return 1;

  uint32_t mask = 0;
  bool first = true;
  do {
    uint32_t item = 0;
    if (!is_digit(*at) && !starts_name(*at)) {
      if (first) return -1;
      break;  // behind a trailing "|"
    }
    if (!read_named(&at, &item, table)) return 1;
    mask |= item;
    first = false;
  } while (*at == '|' && *++at);
  if (inverted) mask = ~mask;

  *cursor = const_cast<char*>(at);
  const uint32_t old = value ? static_cast<uint32_t>(*value) : 0;
  switch (operation) {
    case '?':
      return mask & old ? 3 : 2;
    case '|':
      mask |= old;
      break;
    case '&':
      mask &= old;
      break;
    case '^':
      mask ^= old;
      break;
    default:
      break;
  }
  store(value, mask);
  return 0;
}

int parse_getnamedbits(char** cursor, int32_t* value, const bitname* table) {
  return find_token(cursor) ? parse_getnamedbits_nws(cursor, value, table) : 1;
}

int parse_getbits(char** cursor, int32_t* value) { return parse_getnamedbits(cursor, value, nullptr); }

const char* int2bitname(int32_t value, const bitname* table) {
  for (; table && table->name; ++table)
    if (table->value == value) return table->name;
  return nullptr;
}

int string_needs_escaping(const char* text) {
  if (!*text) return 1;
  return text[strcspn(text, " \t\n\v\f\r\"'\\")] != 0;
}

int parse_string_makeescaped(const char* text, char** result, int force) {
  if (!force && !string_needs_escaping(text)) {
    *result = strdup(text);
    return *result ? 0 : 1;
  }
  char escaped[4];
  size_t length = 2;
  for (const char* c = text; *c; ++c) length += escape(*c, escaped);
  auto* out = static_cast<char*>(malloc(length + 1));
  *result = out;
  if (!out) return 1;
  *out++ = '"';
  for (const char* c = text; *c; ++c) out += escape(*c, out);
  *out++ = '"';
  *out = 0;
  return 0;
}
