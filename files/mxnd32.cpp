#include "files/mxnd32.h"

#include <strings.h>

#include <cstring>

#include "core/tokenise.h"
#include "files/nd32.h"
#include "files/volume_files.h"

static constexpr int log_system = LOG_SYS_LOADSAVE;

static void read_first_line(FILE* stream) {
  char line[64];
  if (fgets_killcrnl(line, sizeof line, stream) && strcmp(line, "mXnD32") == 0) return;
  debug_printf(log_system, LOG_SEV_ERROR, "Volume file not mXnD32.\n");
}

// The lines in front of a volume. False at the end of the file.
static bool read_member_header(FILE* stream, int number, std::string* name, int* result) {
  char line[10240];
  snprintf(line, sizeof line, "Volume%02d", number);
  *name = line;
  bool begun = false;
  while (fgets_killcrnl(line, sizeof line, stream)) {
    if (!*line) return true;
    begun = true;
    if (*line == '#') continue;
    char key[129], value[129];
    char* cursor = line;
    if (parse_getstring(&cursor, key, sizeof key, nullptr) != 0 ||
        parse_getstring(&cursor, value, sizeof value, nullptr) != 0) {
      debug_printf(log_system, LOG_SEV_ERROR, "Can't parse mXnD32 meta header:%s.\n", line);
      *result = FILE_BAD_FORMAT;
      return false;
    }
    if (strcasecmp(key, "Volume/Name:") == 0) {
      *name = value;
    } else if (strcasecmp(key, "Volume/Group:") != 0) {
      debug_printf(log_system, LOG_SEV_ERROR, "Unknown mXnD32 header ignored:%s.\n", line);
    }
  }
  if (begun) *result = FILE_BAD_FORMAT;  // cut short
  return false;
}

int mxnd32_read(const volume_input& input, const char* path, std::list<loaded_volume>* volumes) {
  read_first_line(input.stream);
  int result = 0;
  std::string name;
  for (int number = 1; result == 0 && read_member_header(input.stream, number, &name, &result); ++number) {
    char member[32];
    snprintf(member, sizeof member, ".%03d.3d32", number);
    result = nd32_read(input, (path + std::string(member)).c_str(), volumes);
    volumes->back().name = name;
  }
  return result == 0 && volumes->empty() ? int{FILE_BAD_FORMAT} : result;
}

int mxnd32_merge(const volume_input& input, voxelfield* into) {
  read_first_line(input.stream);
  int result = 0;
  std::string name;
  if (!read_member_header(input.stream, 1, &name, &result)) return FILE_BAD_FORMAT;
  result = nd32_merge(input, into);
  if (result == 0) voxelfield_rename_unique(into, name.c_str());
  return result;
}
