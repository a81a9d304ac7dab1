// Unique names, DICOM identifiers, checksums, shared texts and small codecs.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <ctime>
#include <string_view>

#include "core/export.h"

ZT_API uint32_t crc32_table[256];
ZT_API uint32_t crc32_init(uint32_t polynomial);  // start-up passes 0xedb88320
uint32_t crc32_text(std::string_view text);       // the hash of variable names

// "ID" and eight hexadecimal digits of a counter; only digits when the buffer has ten bytes or fewer.
ZT_API int id_get_unique(char* buffer, int size);

// The arc under which all DICOM identifiers are made: MIREL_UID_ROOT, else the first line of the file
// "uid_root" in the system configuration. Without either, each identifier is a UUID under 2.25, the arc that
// is open to everybody.
ZT_API char uid_root[64];
ZT_API int oid_init();
// At most 64 characters, different in every process. Buffers of the calling thread: copy at once.
ZT_API const char* oid_get_new_study_id();
ZT_API const char* oid_get_new_series_id();
ZT_API const char* oid_get_new_instance_id();
ZT_API const char* oid_get_dicom_time(time_t time);
ZT_API const char* oid_get_dicom_date(time_t time);
// 12 hexadecimal digits that stay the same on this machine.
ZT_API const char* host_identifier();

// One reference-counted copy of each text. With `take` the caller's text, from malloc, becomes the pool's.
ZT_API const char* ztSpUseString(char* text, int take);
// 1 for anything but a pointer that ztSpUseString returned.
ZT_API int ztSpReleaseString(const char* text);
ZT_API int zt_sp_helper(uint32_t slots);  // makes room for that many texts
// Many references to one of the pool's texts at once: a value that holds for thousands of slices.
void string_pool_take(const char* text, uint32_t references);
void string_pool_drop(const char* text, uint32_t references);

// The number of characters or bytes written; no terminator.
ZT_API int base64_encode(const void* data, int length, char* output);
ZT_API int base64_decode(const char* text, int length, void* output);

// order 0 is little-endian, 1 big-endian.
ZT_API void bindata_write_uint(int order, uint32_t value, void* output, int width);
ZT_API void bindata_write_uint64(int order, uint64_t value, void* output, int width);
ZT_API void bindata_write_ieee754(int order, double value, void* output, int width);

ZT_API int user_init();  // global_state.user becomes the login name
ZT_API int drop_to_group(const char* name);
ZT_API int drop_to_user(const char* name);
ZT_API int daemonize();  // 0 in the child, 1 in the parent
ZT_API int logprintf(int level, FILE* stream, const char* format, ...) __attribute__((format(printf, 3, 4)));
ZT_API void logprintf_setmaxlevel(int level);
