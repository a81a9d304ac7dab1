#include "files/volume_source.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>

#include "core/log.h"

// A position of its own in the same file; null when that is no plain one.
static FILE* open_again(int descriptor) {
  struct stat file = {};
  if (fstat(descriptor, &file) != 0 || !S_ISREG(file.st_mode)) return nullptr;
  return fopen(("/proc/self/fd/" + std::to_string(descriptor)).c_str(), "rbe");
}

volume_source::volume_source(const char* path, std::span<const converter> converters) {
  debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_DEBUG, "Trying to getmagic_open_compressed %s. ", path);
  int data = convert_data(open_to_read(path), decompressors(), &stored_type_, &programs_);
  debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_DEBUG, "Result: fd=%d, magic %d.\n", data, stored_type_);
  type_ = stored_type_;
  if (std::ranges::find(converters, type_, &converter::type) != converters.end()) {
    input_.source = open_again(data);
    input_.converted = true;
    data = convert_data(data, converters, &type_, &programs_);
  }
  if (data < 0) return;
  input_.stream = fdopen(data, "rb");
  if (!input_.stream) close(data);
}

bool volume_source::is_or_was(std::initializer_list<file_type> types) const {
  return std::ranges::any_of(types, [&](int type) { return type == stored_type_ || type == type_; });
}

bool volume_source::arrived_whole() {
  if (fgetc(stream()) != EOF) return true;  // nobody asked them for the rest
  return finish();
}

bool volume_source::finish() {
  for (FILE* const stream : {input_.stream, input_.source})
    if (stream) fclose(stream);
  input_ = {};
  bool good = true;
  for (child_process& program : programs_) good &= wait_process(program) == 0;
  programs_.clear();
  return good;
}
