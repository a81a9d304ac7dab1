#include "core/identifiers.h"
#include "core/codecs.h"
#include "core/dicom_uid.h"
#include "core/string_pool.h"

#include <doctest/doctest.h>
#include <regex.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <set>
#include <string>

namespace {

std::string hex(const unsigned char* bytes, int count) {
  std::string text;
  for (int i = 0; i < count; ++i) {
    text += "0123456789abcdef"[bytes[i] >> 4];
    text += "0123456789abcdef"[bytes[i] & 15];
  }
  return text;
}

// At most 64 characters: numbers without leading zeros, joined by dots.
bool is_legal_uid(const std::string& uid, const std::string& start) {
  regex_t form;  // std::regex would take most of the time that this file needs to compile
  regcomp(&form, "^(0|[1-9][0-9]*)(\\.(0|[1-9][0-9]*))+$", REG_EXTENDED | REG_NOSUB);
  const bool matches = regexec(&form, uid.c_str(), 0, nullptr, 0) == 0;
  regfree(&form);
  return uid.size() <= 64 && uid.starts_with(start) && matches;
}

}  // namespace

TEST_CASE("crc-32") {
  CHECK(crc32_text("123456789") == 0xcbf43926);
  std::string text;
  uint32_t crc = 0xffffffff;  // byte by byte
  for (int length = 0; length < 40; ++length) {
    CHECK(crc32_text(text) == ~crc);
    text += static_cast<char>(length * 37);
    crc = (crc >> 8) ^ crc32_table[(crc ^ static_cast<uint8_t>(text.back())) & 0xff];
  }
}

TEST_CASE("unique names fit their buffer") {
  char long_name[32];
  char other[32];
  id_get_unique(long_name, sizeof long_name);
  id_get_unique(other, sizeof other);
  CHECK(std::string(long_name).starts_with("ID0000"));
  CHECK(strlen(other) == 10);
  CHECK(std::string(long_name) < other);
  char digits[4];
  id_get_unique(digits, sizeof digits);
  CHECK(std::string(digits).starts_with("00"));
}

TEST_CASE("DICOM identifiers are legal and never repeat") {
  const struct {
    std::string root, used;
  } cases[] = {
      {"1.2.3", "1.2.3.3."}, {"1.2.826.0.1.3680043.10.1234", "1.2.826.0.1.3680043.10.1234.3."},
      {"no root", "2.25."},  {"1.02.3", "2.25."},
      {"1..2", "2.25."},     {"1.2.826.0.1.3680043.10.12345", "2.25."},  // too long for anything behind it
  };
  for (const auto& c : cases) {
    CAPTURE(c.root);
    setenv("MIREL_UID_ROOT", c.root.c_str(), 1);
    CHECK(oid_init() == 0);
    std::set<std::string> uids;
    for (int i = 0; i < 1000; ++i) uids.insert(oid_get_new_instance_id());
    CHECK(uids.size() == 1000);
    for (const std::string& uid : uids) REQUIRE(is_legal_uid(uid, c.used));
  }
  unsetenv("MIREL_UID_ROOT");
  oid_init();
}

TEST_CASE("DICOM identifiers do not repeat when the clock is set back") {
  std::set<std::string> made;
  size_t count = 0;
  for (int start = 0; start < 2; ++start) {  // the program starts anew, and lives through the same hour again
    uid_stamps stamps;
    for (const time_t now : {5000, 5001, 1400, 1400, 5001, 5002, 0}) {
      for (int i = 0; i < 30000; ++i, ++count) made.insert(stamps.next(now));  // more than fit into a second
    }
  }
  CHECK(made.size() == count);
}

TEST_CASE("two processes make different DICOM identifiers") {
  setenv("MIREL_UID_ROOT", "1.2.3", 1);
  oid_init();
  std::set<std::string> uids;
  for (int process = 0; process < 2; ++process) {
    int ends[2];
    REQUIRE(pipe(ends) == 0);
    const pid_t child = fork();
    if (child == 0) {
      const char* uid = oid_get_new_study_id();
      _exit(write(ends[1], uid, strlen(uid)) > 0 ? 0 : 1);
    }
    char uid[65] = "";
    CHECK(read(ends[0], uid, 64) > 0);
    waitpid(child, nullptr, 0);
    close(ends[0]);
    close(ends[1]);
    uids.insert(uid);
  }
  CHECK(uids.size() == 2);
  unsetenv("MIREL_UID_ROOT");
  oid_init();
}

TEST_CASE("equal texts share one copy until the last is released") {
  char text[] = "pool test";
  char equal[] = "pool test";
  const char* pooled = ztSpUseString(text, 0);
  CHECK(pooled != text);
  CHECK(ztSpUseString(strdup(equal), 1) == pooled);
  CHECK(ztSpReleaseString(equal) == 1);
  CHECK(ztSpReleaseString(pooled) == 0);
  CHECK(std::string(pooled) == text);
  CHECK(ztSpReleaseString(pooled) == 0);
  char* own = strdup(text);
  CHECK(ztSpUseString(own, 1) == own);
  CHECK(ztSpReleaseString(own) == 0);
  CHECK(ztSpUseString(nullptr, 1) == nullptr);
  CHECK(ztSpReleaseString(nullptr) == 0);
}

TEST_CASE("base64") {
  const struct {
    std::string data, text;
  } cases[] = {{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"\xff\xfe\xfd\x01", "//79AQ=="}};
  for (const auto& c : cases) {
    char buffer[32];
    const int length = base64_encode(c.data.data(), static_cast<int>(c.data.size()), buffer);
    CHECK(std::string(buffer, length) == c.text);
    const int bytes = base64_decode(c.text.data(), static_cast<int>(c.text.size()), buffer);
    CHECK(std::string(buffer, bytes) == c.data);
  }
  char buffer[32];
  CHECK(base64_decode("Zm\r\n9v=Zm9v", 12, buffer) == 3);
  CHECK(base64_decode("Zm9vZ", 5, buffer) == 3);  // one digit is no byte
}

TEST_CASE("numbers in a given byte order") {
  unsigned char bytes[8];
  bindata_write_uint(1, 0x1234, bytes, 2);
  CHECK(hex(bytes, 2) == "1234");
  bindata_write_uint(0, 0x1234, bytes, 6);
  CHECK(hex(bytes, 6) == "341200000000");
  bindata_write_uint(2, 0, bytes, 2);
  CHECK(hex(bytes, 2) == "3412");

  const struct {
    double value;
    int width;
    std::string big_endian;
  } cases[] = {
      {1.0, 4, "3f800000"},
      {-0.0, 4, "00000000"},
      {2.0, 8, "4000000000000000"},
      {-0.1, 8, "bfb999999999999a"},
      {std::nextafter(1.0, 0.0), 4, "3f800000"},
      {1 + std::ldexp(1.0, -24), 4, "3f800001"},  // a half goes up
      {-INFINITY, 4, "ff800000"},
      {1e300, 4, "7f800000"},
      {1e-45, 4, "00000001"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.value);
    bindata_write_ieee754(1, c.value, bytes, c.width);
    CHECK(hex(bytes, c.width) == c.big_endian);
  }
}
