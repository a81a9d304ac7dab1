#pragma once

#include <cstdio>

// Saves the classes of the current volume as a MetaImage header and, beside it, a file of their bytes.
// Returns a file_result.
int save_metaimage(const char* path);
bool write_classes(FILE* stream);  // those bytes
