// Encrypted macros: each line is the hexadecimal form of an AES-128-CBC ciphertext.
//
// The key is a setting of the site: the first line of the shared data file "config/macrokey", 32 hexadecimal
// digits. Without it such a macro does not run.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

using cipher_block = std::array<unsigned char, 16>;

constexpr std::string_view encrypted_header =
    "MIREL encrypted macro ";  // then the first vector, 16 characters

std::optional<cipher_block> read_macro_key();  // logs why there is none

// The text of one line, or nothing when it is damaged.
std::optional<std::string> decrypt_line(std::string_view hexadecimal, const cipher_block& key,
                                        const cipher_block& vector);
// The vector of the next line: one more, as a number whose last byte is the lowest.
void advance_vector(cipher_block& vector);
