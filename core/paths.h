// Search lists, files and bounded strings.
//
// A search list holds directories separated by "|"; $(NAME) stands for an environment variable and
// $(progpath) for the installation directory. The first item under which a file exists wins.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "core/export.h"

ZT_API char prog_path[1024];                   // installation directory, "" when unknown
ZT_API char prog_name[256];                    // the program's file name
ZT_API char ENV_PATH_PATH[10240];              // PATH as a search list
ZT_API const char* const shared_data_path;     // scripts, colour tables, pictures, fonts, help, catalogues
ZT_API const char* const installed_data_path;  // the same without the working directory, which is the last
ZT_API const char* const module_path;
ZT_API const char* const system_config_path;

ZT_API int detect_installpath(const char* program);
ZT_API int MRPathExpandEnvironment(char* text, size_t size);
ZT_API char* getpathcomponent(const char* list, int index, char* buffer, size_t size);
// mode as access() takes it: 0 exists, 1 executable, 2 writable, 4 readable.
ZT_API char* getfilepath(const char* list, const char* name, int mode, char* buffer, size_t size);
ZT_API char* gethomepath(const char* name, char* buffer, size_t size);
ZT_API char* getfilebase(const char* directory, const char* name, char* buffer, size_t size);
ZT_API int try_mkdir(const char* path);
ZT_API int system_get_num_processors();

// The shared data file of that name, or "".
std::string find_shared_file(const std::string& name);
// The same for what decides what the program does: scripts, secrets, pages. The working directory may hold
// anybody's data.
std::string find_installed_file(const std::string& name);
// Does the name have a ".." component? One that comes from outside must not lead out of its folder.
bool has_parent_component(const std::string& name);

// Both always terminate and return null when the source had to be cut.
ZT_API char* zt_strncpy(char* destination, const char* source, size_t size);
ZT_API char* zt_strncat(char* destination, const char* source, size_t size);
ZT_API const char* zt_strcasestr(const char* text, const char* word);

ZT_API int hex2bin(char* data, int bytes);
ZT_API void bin2hex(const void* data, int bytes, char* text);
ZT_API uint32_t xorsum(const void* data, int bytes);

ZT_API int MRCompat_mkstemp(char* buffer, size_t size, const char* prefix);
ZT_API int MRCompat_LockWholeFile(int descriptor, int type);
ZT_API int MRCompat_mkdir(const char* path, unsigned mode);
