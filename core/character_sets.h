// Texts are ISO 8859-1 here and on the lines of clients. The names of files are UTF-8, and so are letters
// that ISO 8859-1 lacks. As some texts have both, each letter counts for itself.
#pragma once

#include <string>
#include <string_view>

#include "core/export.h"

std::string latin1_to_utf8(std::string_view text);
ZT_API std::string text_as_utf8(std::string_view text);  // what is UTF-8 already stays
std::string utf8_as_text(std::string_view name);
// A file's name as the disk has it. Clients that know that send it, others write it like any text.
std::string name_on_disk(const std::string& name);
