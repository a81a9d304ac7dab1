// How every file comes in and goes out: compression, the type of a file from its first bytes, and programs as
// filters.
//
// Nothing is opened by its name alone: readers look at the first bytes, peel off compression and push foreign
// formats through converter programs until something comes out that they can read. Files are written beside
// their target and replace it only when every byte has arrived.
#pragma once

#include <cstddef>
#include <cstdio>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "core/export.h"
#include "core/process.h"

// What a file is, as an index into the table of MIME types.
enum file_type : int {
  MAGIC_ERROR,  // the file cannot be opened
  MAGIC_UNKNOWN,
  MAGIC_GZIP,
  MAGIC_COMPRESS,
  MAGIC_BZIP2,
  MAGIC_16HL,
  MAGIC_3D32,
  MAGIC_PBM,
  MAGIC_PGM,
  MAGIC_PPM,
  MAGIC_DICOM,
  MAGIC_PNG,
  MAGIC_JPEG,
  MAGIC_MXND32,
  MAGIC_CLASS8,
  MAGIC_TIFF,
  MAGIC_TSA,
  MAGIC_GREY16,
  MAGIC_PENLAYER,
  MAGIC_MSA,
  MAGIC_RBD,
  MAGIC_PFL,
  MAGIC_ITK,
  MAGIC_GIF,
  MAGIC_FST,
  MAGIC_V3D,
  MAGIC_ANALYZE,  // and NIfTI-1
  MAGIC_CLIP,
  MAGIC_TYPE84,
  MAGIC_IMAGE_COMMENTS,  // never detected: the header lines of a picture, from a converter
  MAGIC_ASF,
  MAGIC_MPEG,
  MAGIC_MP4,
  MAGIC_OGG,
  MAGIC_MPV,
  MAGIC_PDF,
  MAGIC_ND32,
  MAGIC_LZMA,
  MAGIC_COUNT
};
constexpr char penlayer_signature[] = "PENLAYER1\n";

// --- Files by name; ".gz" and ".bz2" at its end compress and decompress.

// The flag tells whether a program stands between the stream and the file. Close with fileio_close.
int open_to_read(const char* path);
ZT_API FILE* fileio_fopenloadfile(const char* path, int* piped);
// What is written takes the place of an older file when fileio_close returns 0; until then, and after any
// failure, that file is untouched. It is then on the disk, whatever happens to the machine.
ZT_API FILE* fileio_fopensavefile(const char* path, int* piped);
ZT_API int fileio_close(FILE* stream);
ZT_API void fileio_discard(FILE* stream);  // closes a file that is not to be saved after all

// Files that belong together: each is written and finished, then all take their places, or none does.
class saved_set {
 public:
  ~saved_set();  // what has not taken its place goes
  saved_set() = default;
  saved_set(const saved_set&) = delete;
  saved_set& operator=(const saved_set&) = delete;

  bool finish(FILE* stream);  // instead of fileio_close
  bool commit();

 private:
  struct written_file {
    std::string part, target;
  };
  std::vector<written_file> files_;
};

// A file that is written whole or not at all.
class saved_file {
 public:
  explicit saved_file(const char* path) : stream_(fileio_fopensavefile(path, nullptr)) {}
  ~saved_file() {
    if (stream_) fileio_discard(stream_);
  }
  saved_file(const saved_file&) = delete;
  saved_file& operator=(const saved_file&) = delete;

  explicit operator bool() const { return stream_; }
  FILE* stream() const { return stream_; }
  bool commit() { return fileio_close(std::exchange(stream_, nullptr)) == 0; }
  // Leaves the rest to a set.
  bool finish(saved_set& together) { return together.finish(std::exchange(stream_, nullptr)); }

 private:
  FILE* stream_;
};

// --- Header lines.

// "prefix key: TAB value", continued in "+key" lines when the value is longer than `maximum`. Line ends
// inside become blanks: an empty line would end the header.
ZT_API int write_comment_maxlen(FILE* stream, int maximum, const char* prefix, const char* key,
                                const char* value);
// A line without its line end; null at the end of the stream.
ZT_API char* fgets_killcrnl(char* buffer, int size, FILE* stream);
ZT_API char* fgets_nocomment_killcrnl(char* buffer, int size, FILE* stream);          // no "#" lines
ZT_API char* fgets_nocomment_noempty_killcrnl(char* buffer, int size, FILE* stream);  // no empty ones either
// The metadata of a PNM or 16HL picture: the comments in its header that have a key, and its size. The stream
// is left behind the header's size; without one the last line is missing.
std::string pnm_comments(FILE* stream);

// --- What is it?

ZT_API const char* magictomime(int type);
ZT_API int mimetomagic(const char* name);
using sniff_reader = size_t (*)(void* context, void* buffer, size_t bytes);
// `length` holds the buffer's size first, then the number of bytes that were taken from the source.
ZT_API int getmagic_sniff(void* buffer, int* length, sniff_reader read, void* context);
ZT_API int getmagic_fromfd_tomem(int descriptor, void* buffer, int* length);
ZT_API int getmagic(const char* path);  // of the file as it is, packed or not
ZT_API int getgzmagic(const char* path);
ZT_API int getbz2magic(const char* path);

// --- Filters: programs with their own argument vector (find_program looks for the first word beside this
// program, else it is searched along PATH), which take over the input descriptor. -1 when nothing could be
// started.

std::vector<std::string> find_program(std::vector<std::string> arguments);
int pipethrough(int input, const std::vector<std::string>& arguments);  // the read end of the output
int pipeto(int input, const std::vector<std::string>& arguments);       // writes where this program writes
// A descriptor that delivers the bytes and then the rest of the input.
int pipeprefix(const void* bytes, size_t count, int input);

// The program that turns data of one type into something else.
struct converter {
  file_type type;
  std::vector<std::string> command;
};
// Looks at the data, runs the converter for its type, looks again. Ends at the first type without a converter
// and returns a descriptor at the start of that data; -1 after a failure or too many steps. The programs are
// left to themselves, or handed over to be waited for.
int convert_data(int input, std::span<const converter> converters, int* type,
                 std::vector<child_process>* programs = nullptr);

std::span<const converter> decompressors();

// Peels off all compression. 0 with the descriptor -1 when there is no input.
ZT_API int getmagic_open_compressed_fd(int input, int* output);
ZT_API int getmagic_open_compressed(const char* path, int* output);
// The unpacked data when it has the type, else null. Close with fclose.
ZT_API FILE* open_file_for_load(const char* path, int type);

// Shows a file in the desktop's viewer program.
ZT_API int open_file_via_OS(const char* path);
