#include <doctest/doctest.h>
#include <openssl/evp.h>

#include <filesystem>
#include <string>
#include <vector>

#include "core/environment.h"
#include "language/encrypted.h"
#include "language/script.h"
#include "tests/support/temporary_file.h"

namespace {

// A folder of macros that are opened by their full path; the cache is empty around every test.
struct macro_folder : temporary_folder {
  macro_folder() { script_cache_flush(); }
  ~macro_folder() { script_cache_flush(); }
};

std::string stored_lines(script_handle* script) {
  std::string all;
  char line[32];
  while (script_fgets(line, sizeof line, script)) all += std::string(line) + "|";
  return all;
}

}  // namespace

TEST_CASE("only command lines are stored, without their indent") {
  const macro_folder folder;
  const auto name = folder.write("a", "# comment\n\n  \t one 1\r\n   \nTWO \"a\rgone\n\t# kept\nlast");
  script_handle* script = script_open(name.c_str());
  REQUIRE(script);
  CHECK(stored_lines(script) == "one 1|TWO \"a|# kept|last|");
  CHECK(script_ftell(script) == script->entry->size);
  CHECK(script_fseek(script, -5, 2) == 0);
  CHECK(stored_lines(script) == "last|");
  CHECK(script_fseek(script, 100000, 1) == 0);
  CHECK(script_ftell(script) == script->entry->size);
  CHECK(script_fseek(script, 0, 3) == -1);
  script_close(script);
  CHECK_FALSE(script_open(folder.path("missing").c_str()));
  CHECK_FALSE(script_open(folder.path().c_str()));
}

TEST_CASE("a cached script is read again only after it was evicted") {
  const macro_folder folder;
  const auto name = folder.write("a", "old\n");
  script_handle* first = script_open(name.c_str());
  script_handle* second = script_open(name.c_str());
  CHECK(first->entry == second->entry);
  CHECK(first->entry->uses == 2);
  folder.write("a", "new\n");
  script_close(first);
  CHECK(script_cache_flush() == 1);  // still in use
  CHECK(stored_lines(second) == "old|");
  script_close(second);
  CHECK(script_cache_flush() == 0);
  second = script_open(name.c_str());
  CHECK(stored_lines(second) == "new|");
  script_close(second);
}

TEST_CASE("the least recently used script goes when the limit is passed") {
  const macro_folder folder;
  const std::string line = std::string(999, 'x') + "\n";
  std::string text;
  for (int i = 0; i < 600; ++i) text += line;
  const auto first = folder.write("first", text), second = folder.write("second", text);
  script_close(script_open(first.c_str()));
  script_handle* script = script_open(second.c_str());
  CHECK(script_cache_getsize() == 1200000);
  script_close(script);
  CHECK(script_cache_getsize() == 600000);
  CHECK_FALSE(script_cache_search(first.c_str()));
}

TEST_CASE("marker lines are found from the read position on") {
  const macro_folder folder;
  const auto name = folder.write("a",
                                 "{ loop 1\n"          // 0
                                 "CASE one\n"          // 1
                                 "} other\n"           // 2
                                 "Case \"o\\x6ee\"\n"  // 3
                                 "}loop\n"             // 4
                                 "caseone\n"           // 5
                                 "} loop\n"            // 6
                                 ": loop\n");          // 7
  script_handle* script = script_open(name.c_str());
  std::vector<int> starts = {0};
  for (char line[32]; script_fgets(line, sizeof line, script);) starts.push_back(script_ftell(script));
  const struct {
    std::string marker, word;
    int from, found;  // lines; 8 is the end
  } cases[] = {
      {"}", "loop", 0, 4},   {"}", "loop", 4, 4},   {"}", "loop", 5, 6},
      {"}", "loop", 7, 8},   {"{", "loop", 0, 0},   {"case", "one", 2, 3},
      {"case", "one", 4, 5}, {"case", "One", 0, 8}, {":", "loop", 0, 7},
  };
  for (const auto& c : cases) {
    CAPTURE(c.marker);
    CAPTURE(c.from);
    for (const int rewind : {0, 1}) {
      script_fseek(script, starts[c.from], 0);
      CHECK(script_find_marker_line(script, c.marker.c_str(), c.word.c_str(), rewind) == (c.found == 8));
      CHECK(script_ftell(script) == starts[c.found == 8 || rewind ? c.found : c.found + 1]);
    }
  }
  CHECK(script_find_marker_line(nullptr, "}", "loop", 0) == 1);
  script_close(script);
}

TEST_CASE("functions are found by their identifier") {
  const macro_folder folder;
  const auto name = folder.write("a", "CECHO function f\nFUNCTION first(int $f)\nfunction f(int $a)\n");
  script_handle* script = script_open(name.c_str());
  CHECK(script_seek_label_str(script, "function", "f", 1) == 0);
  CHECK(stored_lines(script) == "function f(int $a)|");
  script_fseek(script, 0, 0);
  CHECK(script_seek_label_str(script, "function", "F", 1) == 1);
  script_close(script);
}

namespace {

std::string encrypted(const std::string& text, const cipher_block& key, const cipher_block& vector) {
  unsigned char cipher[256];
  int body = 0, tail = 0;
  EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
  EVP_EncryptInit_ex(context, EVP_aes_128_cbc(), nullptr, key.data(), vector.data());
  EVP_EncryptUpdate(context, cipher, &body, reinterpret_cast<const unsigned char*>(text.data()),
                    static_cast<int>(text.size()));
  EVP_EncryptFinal_ex(context, cipher + body, &tail);
  EVP_CIPHER_CTX_free(context);
  std::string digits;
  char pair[3];
  for (int i = 0; i < body + tail; ++i) {
    snprintf(pair, sizeof pair, "%02X", cipher[i]);
    digits += pair;
  }
  return digits + "\n";
}

}  // namespace

TEST_CASE("an encrypted macro runs up to its first damaged line, and only with a key") {
  const macro_folder folder;
  const char* const home = environment("HOME");
  set_environment("HOME", folder.path().c_str());
  cipher_block key, vector;
  key.fill(0x5a);
  vector.fill(0xff);
  vector[0] = 'v';

  std::string text = "plain\nMIREL encrypted macro v" + std::string(15, '\xff') + "\n";
  // The vector counts up over all its bytes.
  const cipher_block second = {'w'};
  cipher_block third = second;
  third[15] = 1;
  const std::string lines[] = {std::string("  one") + '\0', std::string(1, '\0'),
                               std::string("in\0ner", 6) + '\0'};
  text +=
      encrypted(lines[0], key, vector) + encrypted(lines[1], key, second) + encrypted(lines[2], key, third);
  const auto name = folder.write("secret", text);

  CHECK_FALSE(script_open(name.c_str()));
  std::filesystem::create_directories(folder.path(".mirel/share/config"));
  folder.write(".mirel/share/config/macrokey", "5a5A5a5a5a5a5a5a5a5a5a5a5a5a5a5a\n");
  script_handle* script = script_open(name.c_str());
  REQUIRE(script);
  CHECK(script->entry->flags == SCRIPT_ENCRYPTED);
  CHECK(stored_lines(script) == "plain|  one||");
  script_close(script);
  set_environment("HOME", home);
}
