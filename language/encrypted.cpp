#include "language/encrypted.h"

#include <openssl/evp.h>

#include <algorithm>
#include <fstream>
#include <memory>
#include <vector>

#include "core/log.h"
#include "core/paths.h"

using cipher_context = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

std::optional<cipher_block> read_macro_key() {
  std::ifstream file(find_installed_file("config/macrokey"));
  std::string digits(2 * sizeof(cipher_block), '\0');
  cipher_block key;
  if (!file.read(digits.data(), static_cast<std::streamsize>(digits.size())) ||
      hex2bin(digits.data(), key.size()) != 0) {
    debug_printf(LOG_SYS_MACROS, LOG_SEV_ERROR, "ERROR: No key for encrypted macros in config/macrokey.\n");
    return std::nullopt;
  }
  std::copy_n(digits.begin(), key.size(), key.begin());
  return key;
}

std::optional<std::string> decrypt_line(std::string_view hexadecimal, const cipher_block& key,
                                        const cipher_block& vector) {
  const auto digits = std::min(hexadecimal.find_first_not_of("0123456789abcdefABCDEF"), hexadecimal.size());
  std::string bytes(hexadecimal.substr(0, digits / 2 * 2));
  const int length = static_cast<int>(bytes.size() / 2);
  hex2bin(bytes.data(), length);
  const auto* cipher = reinterpret_cast<const unsigned char*>(bytes.data());

  std::vector<unsigned char> plain(length + vector.size());
  int body = 0, tail = 0;
  const cipher_context context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  if (!context || !EVP_DecryptInit_ex(context.get(), EVP_aes_128_cbc(), nullptr, key.data(), vector.data()) ||
      !EVP_DecryptUpdate(context.get(), plain.data(), &body, cipher, length) ||
      !EVP_DecryptFinal_ex(context.get(), plain.data() + body, &tail))
    return std::nullopt;

  // The writer encrypts the terminator along: a line without it was made with another key.
  const std::string text(plain.begin(), plain.begin() + body + tail);
  if (text.empty() || text.find('\0') != text.size() - 1) return std::nullopt;
  return text.substr(0, text.size() - 1);
}

void advance_vector(cipher_block& vector) {
  for (auto byte = vector.rbegin(); byte != vector.rend(); ++byte)
    if (++*byte != 0) return;
}
