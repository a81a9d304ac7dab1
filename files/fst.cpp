#include "files/fst.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

#include "core/file_access.h"

namespace {

struct field_kind {
  const char* name;
  char letter;
  const char* type;
  int element_size, dimensions;
};
const field_kind kinds[] = {{"Norm", 'N', "U16 2", 2, 2},
                            {"Class", 'C', "U8 1", 1, 2},
                            {"Depth", 'D', "U8 1", 1, 2},
                            {"FileCapsule", 'F', "U8 1", 1, 1}};

}  // namespace

bool skip_stream(FILE* stream, int64_t bytes) {
  char block[16384];
  while (bytes > 0) {
    const size_t got = fread(block, 1, static_cast<size_t>(std::min<int64_t>(bytes, sizeof block)), stream);
    if (got == 0) return false;
    bytes -= static_cast<int64_t>(got);
  }
  return true;
}

fst_result fst_reader::bad(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(problem_, sizeof problem_, format, arguments);
  va_end(arguments);
  return fst_result::BAD;
}

fst_result fst_reader::next(fst_field* field) {
  char line[1024];
  const auto read_line = [&] {
    return fgets_nocomment_noempty_killcrnl(line, sizeof line, stream_) != nullptr;
  };
  const auto is = [&](const char* text) { return strcmp(line, text) == 0; };
  if (behind_field_) {
    if (!read_line() || !is("ENDFIELD")) return bad("ENDFIELD marker not found.\n");
    if (!read_line()) return fst_result::END;
  } else if (!read_line()) {
    line[0] = 0;
  }
  if (!is("FIELD")) return bad("FST does not start with a FIELD section.\n");
  behind_field_ = true;

  if (!read_line()) line[0] = 0;
  const auto* const kind =
      std::ranges::find_if(kinds, [&](const field_kind& known) { return is(known.name); });
  if (kind == std::end(kinds)) return bad("FST has strange field name %s.\n", line);
  if (!read_line() || !is(kind->type)) return bad("Unexpected type/itemsize for %s field.\n", kind->name);
  int dimensions = 0;
  if (!read_line() || sscanf(line, "%d", &dimensions) != 1) return bad("FST field dimension unparseable.\n");
  if (dimensions != kind->dimensions) {
    return kind->letter == 'F' ? bad("FST FileCapsule dimension invalid.\n")
                               : bad("FST field dimension invalid.\n");
  }

  *field = {kind->letter, 0, 0, kind->element_size, 0};
  if (!read_line()) line[0] = 0;
  constexpr int longest = 1 << 24;
  if (kind->letter != 'F' && (sscanf(line, "%d %d", &field->width, &field->height) != 2 || field->width < 1 ||
                              field->height < 1 || field->width > longest || field->height > longest)) {
    return bad("FST field size invalid.\n");
  }
  long long bytes = -1;
  if (!read_line() || sscanf(line, "%lld", &bytes) != 1 || bytes < field->pixels() * field->element_size) {
    return bad("unexpected total field size %lld < %d*%d*%d (type=%c).\n", bytes, field->width, field->height,
               field->element_size, field->letter);
  }
  field->bytes = bytes;
  return fst_result::FIELD;
}
