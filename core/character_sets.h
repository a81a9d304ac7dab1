// Texts of clients are ISO 8859-1, the names of files UTF-8.
#pragma once

#include <string>
#include <string_view>

#include "core/export.h"

std::string latin1_to_utf8(std::string_view text);
// A file's name as the disk has it. Clients that know that send it, others write it like any text.
ZT_API std::string name_on_disk(const std::string& name);
