// Readers for the arguments of commands.
//
// All work on a cursor, the address of a pointer into the text, and advance it past what they used. They
// return 0 for success, 1 when there is nothing to read and -1 when the text has another form; a null
// destination reads and forgets. Names that end in _nws do not skip leading white space.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "core/log.h"

ZT_API int parse_skipwhitespace(char** cursor);
ZT_API int parse_skip_anyof(char** cursor, const char* set);
// One word, quotes and escapes resolved. -1 when it did not fit. With `translatable`, "\i at its start asks
// the message catalogue.
ZT_API int parse_getstring(char** cursor, char* buffer, int size, const void* translatable);
ZT_API int parse_getidentifier(char** cursor, char* buffer, int size);
ZT_API int parse_getint_nws(char** cursor, uint32_t* value);
ZT_API int parse_getuint(char** cursor, uint32_t* value);
ZT_API int parse_getsint(char** cursor, int32_t* value);
ZT_API int parse_gethex(char** cursor, uint32_t* value);
ZT_API int parse_getintrange_nws(char** cursor, int32_t* from, int32_t* to);
ZT_API int parse_getintrange(char** cursor, int32_t* from, int32_t* to);
ZT_API int parse_getdouble(char** cursor, double* value);
ZT_API int parse_getvector(char** cursor, double* vector);
ZT_API int parse_getintvector(char** cursor, int32_t* x, int32_t* y, int32_t* z);
ZT_API int parse_get_ef_vector(char** cursor, int32_t* values, int fill);
ZT_API int parse_getuid(char** cursor, uint32_t* words);
ZT_API int parse_getopt(char** cursor, const char* letters);  // the letter, -1 no more options, '?' unknown
ZT_API int parse_getnamedint(char** cursor, int32_t* value, const bitname* table);
// Bit expressions such as "|Error|Warning" or "&~4"; a test ("?Debug") returns 3 or 2.
ZT_API int parse_getnamedbits(char** cursor, int32_t* value, const bitname* table);
ZT_API int parse_getnamedbits_nws(char** cursor, int32_t* value, const bitname* table);
ZT_API int parse_getbits(char** cursor, int32_t* value);
ZT_API const char* int2bitname(int32_t value, const bitname* table);

// The inverse of parse_getstring.
ZT_API int string_needs_escaping(const char* text);
ZT_API int parse_string_makeescaped(const char* text, char** result, int force);
