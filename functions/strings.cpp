// $root.func.strings: cutting, searching, quoting, encoding and digests of texts. Texts are bytes; positions
// start at 0.

#include <openssl/evp.h>
#include <openssl/rand.h>
#include <openssl/sha.h>

#include <cstdlib>
#include <memory>

#include "core/character_sets.h"
#include "core/paths.h"
#include "core/tokenise.h"
#include "functions/adapter.h"

using std::optional;
using std::string;
using std::string_view;

constexpr size_t longest_text = 8190;

// Scripts know that a result above the limit comes out empty.
static string_view limited(string_view text) { return text.size() <= longest_text ? text : string_view(); }

static size_t count_of(int32_t given) { return static_cast<size_t>(std::max(given, 0)); }

static int32_t text_length(string_view text) { return static_cast<int32_t>(text.size()); }

static string_view left(string_view text, int32_t count) { return limited(text.substr(0, count_of(count))); }

static string_view right(string_view text, int32_t count) {
  return text.substr(text.size() - std::min(text.size(), count_of(count)));
}

static string_view middle(string_view text, int32_t start, int32_t count) {
  return limited(text.substr(std::min(text.size(), count_of(start)), count_of(count)));
}

// A negative count strips from the end.
static string_view strip(string_view text, int32_t count) {
  if (count >= 0) return text.substr(std::min(text.size(), count_of(count)));
  const size_t dropped = static_cast<size_t>(-static_cast<int64_t>(count));
  return limited(text.substr(0, text.size() - std::min(text.size(), dropped)));
}

static string_view left_of(string_view text, string_view separator) {
  const size_t at = text.find(separator);
  return at == text.npos ? string_view() : limited(text.substr(0, at));
}

static optional<string_view> left_of_last(string_view text, string_view separator) {
  const size_t at = text.rfind(separator);
  if (at == text.npos) return {};
  return limited(text.substr(0, at));
}

static string_view right_of(string_view text, string_view separator) {
  const size_t at = text.find(separator);
  return at == text.npos ? string_view() : text.substr(at + separator.size());
}

static optional<string_view> right_of_last(string_view text, string_view separator) {
  const size_t at = text.rfind(separator);
  if (at == text.npos) return {};
  return text.substr(at + separator.size());
}

static int32_t contains(string_view text, string_view pattern) { return text.find(pattern) != text.npos; }

static int32_t position(string_view text, string_view pattern) {
  const size_t at = text.find(pattern);
  return at == text.npos ? -1 : static_cast<int32_t>(at);
}

// "*" stands for any run of characters. After a mismatch the last star takes one character more.
static int32_t matches(string_view text, string_view wildcard) {
  size_t at = 0, next = 0, star = wildcard.npos, star_end = 0;
  while (at < text.size()) {
    if (next < wildcard.size() && wildcard[next] == '*') {
      star = next++;
      star_end = at;
    } else if (next < wildcard.size() && wildcard[next] == text[at]) {
      ++next;
      ++at;
    } else if (star != wildcard.npos) {
      next = star + 1;
      at = ++star_end;
    } else {
      return 0;
    }
  }
  return wildcard.find_first_not_of('*', next) == wildcard.npos;
}

template <typename Change>
static string change_bytes(string_view text, Change change) {
  string changed(text);
  for (char& byte : changed) byte = change(byte);
  return changed;
}

static string upper_case(string_view text) {
  return change_bytes(limited(text),
                      [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; });
}

static string lower_case(string_view text) {
  return change_bytes(limited(text),
                      [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; });
}

static bool is_letter_or_digit(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

static string sanitize(string_view text) {
  return change_bytes(text, [](char c) { return is_letter_or_digit(c) ? c : '_'; });
}

// Fits the text into a number of characters. Options: "l", "c" or "r" says which part is cut out, "p" fills
// up a short text with blanks.
static optional<string> ellipsis(string_view text, int32_t width_given, optional<string_view> options,
                                 optional<string_view> marker_given) {
  const size_t width = count_of(width_given);
  if (width > longest_text + 1) return {};
  char align = 'c';
  bool pad = false;
  for (const char option : options.value_or("")) {
    if (option == 'p') pad = true;
    if (option == 'l' || option == 'c' || option == 'r') align = option;
  }
  if (text.size() <= width) {
    string filled(text);
    if (pad) filled.resize(width, ' ');
    return filled;
  }
  const string_view marker = marker_given.value_or("...");
  if (width < marker.size()) return {};
  const size_t kept = width - marker.size();
  const size_t head = align == 'l' ? 0 : align == 'r' ? kept : kept / 2;
  return string(text.substr(0, head)).append(marker).append(text.substr(text.size() - (kept - head)));
}

template <bool Always>
static optional<string> quote(const char* text) {
  char* quoted = nullptr;
  if (parse_string_makeescaped(text, &quoted, Always) != 0) return {};
  const std::unique_ptr<char, decltype(&free)> owner(quoted, free);
  return quoted;
}

static optional<std::vector<string>> split(string_view text, string_view separator) {
  if (separator.empty()) return {};
  std::vector<string> pieces;
  while (!text.empty()) {
    const size_t at = text.find(separator);
    pieces.emplace_back(text.substr(0, std::min(at, longest_text + 1)));
    text.remove_prefix(at == text.npos ? text.size() : at + separator.size());
  }
  return pieces;
}

static string quote_html(string_view text) {
  string quoted;
  for (const char c : text) {
    switch (c) {
      case '&':
        quoted += "&amp;";
        break;
      case '<':
        quoted += "&lt;";
        break;
      case '>':
        quoted += "&gt;";
        break;
      default:
        quoted += c;
    }
  }
  return quoted;
}

// Characters that Latin-1 lacks become "?". Ends at the first malformed byte.
static string utf8_to_latin1(string_view text) {
  string decoded;
  uint32_t point = 0;
  int missing = 0;  // continuation bytes of the present character
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (byte >= 0xc2 && byte < 0xf8) {
      missing = byte < 0xe0 ? 1 : byte < 0xf0 ? 2 : 3;
      point = byte & (0x3f >> missing);
    } else if (byte < 0x80 && missing == 0) {
      decoded += c;
    } else if (byte >= 0x80 && byte < 0xc0 && missing > 0) {
      point = point << 6 | (byte & 0x3f);
      if (--missing == 0) decoded += point <= 255 ? static_cast<char>(point) : '?';
    } else {
      break;
    }
  }
  return decoded;
}

static string hexadecimal(const std::vector<unsigned char>& bytes, size_t digits) {
  string text(bytes.size() * 2, 0);
  bin2hex(bytes.data(), static_cast<int>(bytes.size()), text.data());
  text.resize(digits);
  return text;
}

static string sha1(string_view text) {
  std::vector<unsigned char> digest(SHA_DIGEST_LENGTH);
  SHA1(reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest.data());
  return hexadecimal(digest, digest.size() * 2);
}

constexpr int32_t most_digits = 2048;

static optional<string> random_digits(int32_t count) {
  if (count < 1) return {};
  const auto digits = static_cast<size_t>(std::min(count, most_digits));
  std::vector<unsigned char> bytes((digits + 1) / 2);
  if (RAND_bytes(bytes.data(), static_cast<int>(bytes.size())) != 1) return {};
  return hexadecimal(bytes, digits);
}

static optional<string> derive_key(string_view password, string_view salt, optional<int32_t> iterations,
                                   optional<int32_t> digits_given) {
  const auto digits = static_cast<size_t>(std::clamp(digits_given.value_or(256), 1, most_digits));
  std::vector<unsigned char> key((digits + 1) / 2);
  if (PKCS5_PBKDF2_HMAC_SHA1(password.data(), static_cast<int>(password.size()),
                             reinterpret_cast<const unsigned char*>(salt.data()),
                             static_cast<int>(salt.size()), std::max(iterations.value_or(4096), 1),
                             static_cast<int>(key.size()), key.data()) != 1) {
    return {};
  }
  return hexadecimal(key, digits);
}

// Most messages begin with the function's name.
template <literal Name, auto Function, literal... More>
constexpr function_row text_row = {Name.text,
                                   script_function<Function, "func.strings." + Name + ": First ", More...>};
template <literal Name, auto Function>
constexpr function_row pair_row = text_row<Name, Function, "func.strings." + Name + ": Second ">;

static const function_row rows[] = {
    text_row<"length", text_length>,
    text_row<"strip", strip, "numchars">,
    text_row<"left", left, "numchars">,
    pair_row<"leftof", left_of>,
    pair_row<"leftoflast", left_of_last>,
    text_row<"right", right, "numchars">,
    pair_row<"rightof", right_of>,
    pair_row<"rightoflast", right_of_last>,
    text_row<"mid", middle, "start", "numchars">,
    pair_row<"contains", contains>,
    pair_row<"strstr", position>,
    text_row<"wcmatch", matches, "func.strings.wcmatch: Wildcard ">,
    text_row<"uppercase", upper_case>,
    text_row<"lowercase", lower_case>,
    text_row<"ellipsis", ellipsis, "numchars", "alignstr", "ellmarker">,
    text_row<"quote", quote<false>>,
    {"fquote", script_function<quote<true>, "func.strings.quote: First ">},
    text_row<"sanitize", sanitize>,
    text_row<"split", split, "func.strings.split: Separator ">,
    text_row<"quotehtml", quote_html>,
    text_row<"iso2utf8", latin1_to_utf8>,
    text_row<"utf82iso", utf8_to_latin1>,
    text_row<"sha1", sha1>,
    {"randhex", script_function<random_digits, "len">},
    {"pbkdf2_sha1", script_function<derive_key, "func.strings.pbkdf2_sha1: Password ",
                                    "func.strings.pbkdf2_sha1: Salt ", "iterations", "outlen">},
};

varentry* functions_strings_init(var_scope* func) {
  return add_functions(var_add_struct(func, "strings")->as_scope(), rows);
}
