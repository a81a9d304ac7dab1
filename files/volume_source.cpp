#include "files/volume_source.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "core/log.h"

volume_source::volume_source(const char* path, std::span<const converter> converters) {
  debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_DEBUG, "Trying to getmagic_open_compressed %s. ", path);
  int data = convert_data(open_to_read(path), decompressors(), &stored_type_, &programs_);
  debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_DEBUG, "Result: fd=%d, magic %d.\n", data, stored_type_);
  type_ = stored_type_;
  if (data >= 0 && !converters.empty()) data = convert_data(data, converters, &type_, &programs_);
  if (data < 0) return;
  stream_ = fdopen(data, "rb");
  if (!stream_) close(data);
}

bool volume_source::is_or_was(std::initializer_list<file_type> types) const {
  return std::ranges::any_of(types, [&](int type) { return type == stored_type_ || type == type_; });
}

bool volume_source::arrived_whole() {
  if (fgetc(stream_) != EOF) return true;  // nobody asked them for the rest
  return finish();
}

bool volume_source::finish() {
  if (stream_) fclose(stream_);
  stream_ = nullptr;
  bool good = true;
  for (child_process& program : programs_) good &= wait_process(program) == 0;
  programs_.clear();
  return good;
}
