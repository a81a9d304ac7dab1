// Identifiers, dates and times as DICOM objects carry them.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <ctime>
#include <mutex>
#include <string>

#include "core/export.h"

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

// The ends of identifiers: a second, and a number of which this process alone has the upper part. Neither a
// clock that is set back nor a program that starts anew at an earlier time makes one of them again.
class uid_stamps {
 public:
  std::string next(time_t now);

 private:
  std::mutex mutex_;  // guards all below
  pid_t process_ = 0;
  uint64_t process_number_ = 0;
  time_t second_ = 0;
  uint32_t in_second_ = 0;
};
