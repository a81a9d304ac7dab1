// DICOM unique identifiers, dates and times, and the machine's own identifier.
#include <dirent.h>
#include <sys/random.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "core/dicom_uid.h"
#include "core/environment.h"
#include "core/identifiers.h"
#include "core/log.h"
#include "core/paths.h"

char uid_root[64];

namespace {

constexpr size_t longest_uid = 64;
constexpr size_t longest_root = 27;  // leaves room for a number that does not repeat

char node[18] = "65535.65535.65535";

uid_stamps stamps;

std::string first_line(const std::string& path) {
  std::string line;
  FILE* file = fopen(path.c_str(), "re");
  if (!file) return line;
  char buffer[256];
  if (fgets(buffer, sizeof buffer, file)) line.assign(buffer, strcspn(buffer, " \t\r\n"));
  fclose(file);
  return line;
}

bool is_hardware_address(const std::string& text) {
  return text.size() == 12 && text.find_first_not_of("0123456789abcdef") == text.npos &&
         text != "000000000000";
}

// The hardware address of the first network interface by name.
std::string hardware_address() {
  std::vector<std::string> interfaces;
  if (DIR* directory = opendir("/sys/class/net")) {
    while (const dirent* entry = readdir(directory))  // NOLINT(concurrency-mt-unsafe): our own stream
      if (entry->d_name[0] != '.') interfaces.emplace_back(entry->d_name);
    closedir(directory);
  }
  std::sort(interfaces.begin(), interfaces.end());
  for (const std::string& name : interfaces) {
    std::string address = first_line("/sys/class/net/" + name + "/address");
    std::erase(address, ':');
    if (is_hardware_address(address)) return address;
  }
  return "";
}

std::string find_host_identifier() {
  std::string address = hardware_address();
  if (address.empty()) address = first_line("/etc/machine-id").substr(0, 12);
  if (is_hardware_address(address)) return address;
  char host[256] = "";
  gethostname(host, sizeof host - 1);
  char text[13];
  snprintf(text, sizeof text, "%08x%04x", crc32_text(host), crc32_text(std::string(host) + "#") & 0xffff);
  return text;
}

// Numbers without leading zeros, joined by dots.
bool is_uid_root(const std::string& text) {
  if (text.empty() || text.size() > longest_root || text[0] > '2' || text.ends_with('.')) return false;
  char before = '.';
  for (size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    const bool digit = c >= '0' && c <= '9';
    if (!digit && (c != '.' || before == '.')) return false;
    if (digit && before == '0' && (i < 2 || text[i - 2] == '.')) return false;
    before = c;
  }
  return text.find('.') != text.npos;
}

void read_uid_root() {
  const char* setting = environment("MIREL_UID_ROOT");
  std::string root = setting ? setting : "";
  char path[4096];
  if (root.empty() && getfilepath(system_config_path, "uid_root", R_OK, path, sizeof path))
    root = first_line(path);
  if (!root.empty() && !is_uid_root(root)) {
    debug_printf(LOG_SYS_DICOM, LOG_SEV_ERROR,
                 "The UID root \"%s\" is no object identifier of at most %d characters.\n", root.c_str(),
                 static_cast<int>(longest_root));
    root.clear();
  }
  zt_strncpy(uid_root, root.c_str(), sizeof uid_root);
}

using uint128 = unsigned __int128;

std::string decimal(uint128 number) {
  std::string digits;
  do digits += static_cast<char>('0' + static_cast<int>(number % 10));
  while ((number /= 10) != 0);
  std::reverse(digits.begin(), digits.end());
  return digits;
}

uint128 random_number() {
  uint128 number = 0;
  while (getrandom(&number, sizeof number, 0) != sizeof number) {
  }
  return number;
}

// A random UUID as the number that follows 2.25.
std::string uuid_decimal() {
  const uint128 version = static_cast<uint128>(15) << 76;
  const uint128 variant = static_cast<uint128>(3) << 62;
  return decimal((random_number() & ~version & ~variant) | static_cast<uint128>(4) << 76 |
                 static_cast<uint128>(2) << 62);
}

const char* new_uid(char kind) {
  thread_local char result[longest_uid + 1];
  std::string uid;
  if (!uid_root[0]) {
    uid = "2.25." + uuid_decimal();
  } else {
    const std::string arc = std::string(uid_root) + "." + kind + ".";
    uid = arc + node + "." + stamps.next(time(nullptr));
    // 112 random bits have at most 34 digits.
    if (uid.size() > longest_uid) uid = arc + decimal(random_number() >> 16);
  }
  zt_strncpy(result, uid.c_str(), sizeof result);
  return result;
}

}  // namespace

std::string uid_stamps::next(time_t now) {
  constexpr uint32_t most_in_second = 65535;
  const std::lock_guard guard(mutex_);
  if (process_ != getpid()) {  // numbers of processes come again, in containers at every start
    process_ = getpid();
    process_number_ = static_cast<uint64_t>(random_number() >> 88);
  }
  now = std::max(now, second_);
  if (now == second_ && in_second_ >= most_in_second) ++now;
  if (now != second_) in_second_ = 0;
  second_ = now;
  return std::to_string(now) + "." + std::to_string(process_number_ << 16 | ++in_second_);
}

const char* host_identifier() {
  static const std::string identifier = find_host_identifier();
  return identifier.c_str();
}

int oid_init() {
  read_uid_root();
  char bytes[33] = "";
  zt_strncpy(bytes, host_identifier(), sizeof bytes);
  if (hex2bin(bytes, 6) != 0) {
    fprintf(stderr, "AIEE - cannot init oid.\n");
    return 1;
  }
  const auto word = [&](size_t i) {
    return static_cast<uint8_t>(bytes[2 * i]) << 8 | static_cast<uint8_t>(bytes[2 * i + 1]);
  };
  snprintf(node, sizeof node, "%d.%d.%d", word(0), word(1), word(2));
  return 0;
}

const char* oid_get_new_study_id() { return new_uid('1'); }
const char* oid_get_new_series_id() { return new_uid('2'); }
const char* oid_get_new_instance_id() { return new_uid('3'); }

const char* oid_get_dicom_time(time_t time) {
  thread_local char text[7];
  tm local = {};
  localtime_r(&time, &local);
  strftime(text, sizeof text, "%H%M%S", &local);
  return text;
}

const char* oid_get_dicom_date(time_t time) {
  thread_local char text[9];
  tm local = {};
  localtime_r(&time, &local);
  strftime(text, sizeof text, "%Y%m%d", &local);
  return text;
}
