#include <fcntl.h>
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "core/descriptor.h"
#include "core/file_access.h"

namespace {

using std::string_view_literals::operator""sv;

constexpr const char* mime_types[MAGIC_COUNT] = {
    "x-error/x-error",
    "x-unknown/x-unknown",
    "application/x-gzip",
    "application/x-compress",
    "application/x-bzip",
    "image/16hl",
    "application/x-mirel-3d32",
    "image/x-portable-bitmap",
    "image/x-portable-graymap",
    "image/x-portable-pixmap",
    "image/dicom",
    "image/png",
    "image/jpeg",
    "application/x-mirel-4d32",
    "application/x-mirel-class8",
    "image/tiff",
    "application/x-mirel-tsa",
    "application/x-mirel-grey16",
    "application/x-penlayer",
    "application/x-mirel-msa",
    "application/x-mirel-rbd",
    "application/x-mirel-pfl",
    "application/x-itk",
    "image/gif",
    "application/x-mirel-fst",
    "application/x-philips-v3d",
    "application/x-analyze-75",
    "application/3d-clip-file",
    "application/data-block-type-84",
    "application/x-mirel-image-comments",
    "video/x-ms-asf",
    "video/mpeg",
    "video/mp4",
    "application/ogg",
    "video/mpv",
    "application/pdf",
    "application/x-mirel-nd32",
    "application/x-lzma",
};
static_assert(mime_types[MAGIC_COUNT - 1], "a name for each type");

struct signature {
  file_type type;
  std::string_view bytes;
  size_t offset = 0;
};
const signature signatures[] = {
    {MAGIC_GZIP, "\x1f\x8b"sv},
    {MAGIC_COMPRESS, "\x1f\x9d"sv},
    {MAGIC_JPEG, "\xff\xd8"sv},
    {MAGIC_TIFF, "II"sv},
    {MAGIC_TIFF, "MM"sv},
    {MAGIC_BZIP2, "BZh"sv},
    {MAGIC_LZMA, "\x5d\0\0"sv},
    {MAGIC_PBM, "P4\n"sv},
    {MAGIC_PGM, "P5\n"sv},
    {MAGIC_PPM, "P6\n"sv},
    {MAGIC_16HL, "16HL"sv},
    {MAGIC_3D32, "3D32"sv},
    {MAGIC_ND32, "nD32"sv},
    {MAGIC_PNG, "\x89PNG"sv},
    {MAGIC_GIF, "GIF8"sv},
    {MAGIC_ASF, "\x30\x26\xb2\x75"sv},
    {MAGIC_MPEG, "\0\0\x01\xba"sv},
    {MAGIC_MPEG, "\0\0\x01\xbb"sv},
    {MAGIC_OGG, "OggS"sv},
    {MAGIC_MPV, "\0\0\x01\xb3"sv},
    {MAGIC_V3D, "3D-RA"sv},
    {MAGIC_PDF, "%PDF-"sv},
    {MAGIC_MXND32, "mXnD32"sv},
    {MAGIC_CLASS8, "CLASS8"sv},
    {MAGIC_GREY16, "GREY16\n"sv},
    {MAGIC_TSA, "MIREL_TSA\n"sv},
    {MAGIC_MSA, "MIREL_MSA\n"sv},
    {MAGIC_RBD, "MIREL_RBD\n"sv},
    {MAGIC_PFL, "MIREL_PFL\n"sv},
    {MAGIC_FST, "MIREL_FST\n"sv},
    {MAGIC_PENLAYER, penlayer_signature},
    {MAGIC_CLIP, "3D CLIP FILE"sv},
    {MAGIC_MP4, "ftypisom"sv, 4},
    {MAGIC_MP4, "ftypiso2"sv, 4},
    {MAGIC_MP4, "ftypmp41"sv, 4},
    {MAGIC_MP4, "ftypmmp4"sv, 4},
    {MAGIC_TYPE84, "Data Block: Type 84"sv},
    {MAGIC_DICOM, "DICM"sv, 128},
};

// Some archives hand out DICOM files without their header. What remains begins with one of the first elements
// of group 8, whose type may be left out: a short even length follows then.
bool is_bare_dicom(const uint8_t* start) {
  constexpr uint8_t last_element = 0x18;
  const bool typed = isupper(start[4]) && isupper(start[5]);
  const bool low_first = start[0] == 8 && start[1] == 0 && start[2] <= last_element && start[3] == 0;
  const bool high_first = start[0] == 0 && start[1] == 8 && start[2] == 0 && start[3] <= last_element;
  const bool short_length = start[4] != 0 && start[4] % 2 == 0 && !start[5] && !start[6] && !start[7];
  return (low_first && (typed || short_length)) || (high_first && typed);
}

// The lines of the header may stand in any order, and each program spaces them in its own way.
bool is_metaimage(std::string_view start) {
  constexpr std::string_view keys[] = {"ObjectType", "NDims",   "Comment",
                                       "BinaryData", "DimSize", "ElementType"};
  const auto* const key = std::ranges::find_if(keys, [&](auto known) { return start.starts_with(known); });
  if (key == std::end(keys)) return false;
  start.remove_prefix(key->size());
  const size_t sign = start.find_first_not_of(" \t");
  return sign != start.npos && (start[sign] == '=' || start[sign] == ':');
}

// The header has no signature of its own: sizes of at most 4096 in one of the two byte orders.
bool has_analyze_sizes(const int8_t* header) {
  const auto small = [&](int first) {
    return header[first] <= 16 && header[first + 2] <= 16 && header[first + 4] <= 16;
  };
  return small(43) || small(42);
}

// The size of the header, then the number of dimensions, in one of the two byte orders.
bool has_analyze_start(const int8_t* header) {
  const std::string_view size(reinterpret_cast<const char*>(header), 4);
  const auto number_in = [&](int low, int high) {
    return header[high] == 0 && header[low] >= 1 && header[low] <= 7;
  };
  return (size == "\x5c\x01\0\0"sv && number_in(40, 41)) || (size == "\0\0\x01\x5c"sv && number_in(41, 40));
}

bool is_analyze(const int8_t* header) {
  if (has_analyze_start(header)) return true;
  const uint8_t element_type = header[70];
  return (header[38] == 'r' || (header[0] == 0x5c && header[1] == 1)) &&
         (header[40] == 3 || header[40] == 4) && header[41] == 0 && has_analyze_sizes(header) &&
         header[71] == 0 && (element_type & (element_type - 1)) == 0;
}

bool is_nifti(const int8_t* header) {
  const std::string_view magic(reinterpret_cast<const char*>(header) + 344, 4);
  return (magic == "n+1\0"sv || magic == "ni1\0"sv) && has_analyze_sizes(header);
}

// What the first `size` bytes say that fewer did not.
int type_of(const char* data, size_t seen, size_t size) {
  for (const signature& known : signatures) {
    const size_t end = known.offset + known.bytes.size();
    if (end > seen && end <= size && known.bytes == std::string_view(data + known.offset, known.bytes.size()))
      return known.type;
  }
  const auto* const header = reinterpret_cast<const int8_t*>(data);
  if (size == 10 && is_bare_dicom(reinterpret_cast<const uint8_t*>(data))) return MAGIC_DICOM;
  if (size == 19 && is_metaimage({data, size})) return MAGIC_ITK;
  if (size == 148 && is_analyze(header)) return MAGIC_ANALYZE;
  if (size == 348 && is_nifti(header)) return MAGIC_ANALYZE;
  return MAGIC_UNKNOWN;
}

size_t read_descriptor(void* context, void* buffer, size_t bytes) {
  const int descriptor = *static_cast<int*>(context);
  size_t got = 0;
  while (got < bytes) {
    const ssize_t more = read(descriptor, static_cast<char*>(buffer) + got, bytes - got);
    if (more < 0 && errno == EINTR) continue;
    if (more <= 0) break;
    got += static_cast<size_t>(more);
  }
  return got;
}

int type_of_output(const char* path, const char* program) {
  const int file = open_path(path);
  if (file < 0) return 0;
  const int nowhere = open("/dev/null", O_WRONLY | O_CLOEXEC);
  child_process child;
  const bool started =
      spawn_process({program, "-q", "-c"}, {.pipe_out = true, .in = file, .err = nowhere}, &child);
  close(file);
  close(nowhere);
  if (!started) return 0;
  char buffer[1024];
  int length = sizeof buffer;
  const int type = getmagic_fromfd_tomem(child.out, buffer, &length);
  wait_process(child);
  return type;
}

}  // namespace

const char* magictomime(int type) {
  return mime_types[type >= 0 && type < MAGIC_COUNT ? type : int{MAGIC_UNKNOWN}];
}

int mimetomagic(const char* name) {
  const auto* const found =
      std::ranges::find_if(mime_types, [&](const char* known) { return strcasecmp(known, name) == 0; });
  return found == std::end(mime_types) ? int{MAGIC_UNKNOWN} : static_cast<int>(found - mime_types);
}

int getmagic_sniff(void* buffer, int* length, sniff_reader read, void* context) {
  // In growing steps, so that a short file still shows what it is.
  constexpr size_t dicom_end = 132;
  constexpr size_t steps[] = {2, 3, 4, 5, 6, 7, 10, 12, 19, dicom_end, 148, 348};
  const size_t capacity = std::max(*length, 0);
  char* const data = static_cast<char*>(buffer);
  size_t seen = 0;
  int type = MAGIC_UNKNOWN;
  for (const size_t step : steps) {
    if (capacity < step) break;
    const size_t got = read(context, data + seen, step - seen);
    const int found = got == step - seen ? type_of(data, seen, step) : int{MAGIC_UNKNOWN};
    if (found != MAGIC_UNKNOWN) type = found;
    seen += got;
    // The room in front of a DICOM file's signature may hold the header of a TIFF file.
    const bool may_be_dicom = type == MAGIC_TIFF && step < dicom_end;
    if (seen < step || (type != MAGIC_UNKNOWN && !may_be_dicom)) break;
  }
  *length = static_cast<int>(seen);
  return type;
}

int getmagic_fromfd_tomem(int descriptor, void* buffer, int* length) {
  return getmagic_sniff(buffer, length, read_descriptor, &descriptor);
}

int getmagic(const char* path) {
  const int file = open_path(path);
  if (file < 0) return 0;
  char buffer[1024];
  int length = sizeof buffer;
  const int type = getmagic_fromfd_tomem(file, buffer, &length);
  close(file);
  return type;
}

int getgzmagic(const char* path) { return type_of_output(path, "gunzip"); }
int getbz2magic(const char* path) { return type_of_output(path, "bunzip2"); }
