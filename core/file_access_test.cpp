#include "core/file_access.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "core/environment.h"
#include "core/process.h"
#include "tests/support/temporary_file.h"

namespace {

using std::string_literals::operator""s;
namespace fs = std::filesystem;

struct folder : temporary_folder {
  folder() { signal(SIGPIPE, SIG_IGN); }
};

std::string read_all(int descriptor) {
  std::string text;
  char block[4096];
  for (ssize_t got; (got = read(descriptor, block, sizeof block)) > 0;) text.append(block, got);
  close(descriptor);
  return text;
}

void save(const std::string& path, const std::string& text) {
  saved_file file(path.c_str());
  REQUIRE(file);
  fwrite(text.data(), 1, text.size(), file.stream());
  CHECK(file.commit());
}

}  // namespace

TEST_CASE("a file's type shows in its first bytes") {
  std::string analyze(148, '\0'), nifti(348, '\0');
  analyze[0] = 0x5c, analyze[1] = 1, analyze[40] = 3, analyze[43] = 1, analyze[70] = 4;
  nifti.replace(344, 4, "n+1\0"s);
  std::string strange = analyze;
  strange[0] = 0, strange[70] = 3;
  std::string swapped(148, '\0');
  swapped[2] = 1, swapped[3] = 0x5c, swapped[41] = 5;
  const std::string tiff = "II*\0"s + std::string(124, 'x');
  const struct {
    std::string data;
    int type;
  } cases[] = {
      {"", MAGIC_UNKNOWN},
      {"\x1f\x8b", MAGIC_GZIP},
      {"P5\n", MAGIC_PGM},
      {"P5 1 1 255", MAGIC_UNKNOWN},
      {"GREY16\n4 ", MAGIC_GREY16},
      {"MIREL_TS", MAGIC_UNKNOWN},
      {"MIREL_TSA\n", MAGIC_TSA},
      {"\0\0\0\x18"s + "ftypisom", MAGIC_MP4},
      {std::string(128, 'x') + "DICM", MAGIC_DICOM},
      {tiff, MAGIC_TIFF},
      {tiff + "xxxx" + std::string(300, 'x'), MAGIC_TIFF},
      {tiff + "DICM", MAGIC_DICOM},
      {analyze, MAGIC_ANALYZE},
      {swapped, MAGIC_ANALYZE},
      {strange, MAGIC_UNKNOWN},
      {nifti, MAGIC_ANALYZE},
      {std::string(5000, 'x'), MAGIC_UNKNOWN},
  };
  const folder tmp;
  for (const auto& c : cases) {
    CAPTURE(c.data);
    tmp.write("file", c.data);
    CHECK(getmagic(tmp.path("file").c_str()) == c.type);
  }
  CHECK(getmagic(tmp.path("missing").c_str()) == MAGIC_ERROR);
  CHECK(mimetomagic("IMAGE/PNG") == MAGIC_PNG);
  CHECK(mimetomagic("image/x-nothing") == MAGIC_UNKNOWN);
  CHECK(std::string(magictomime(MAGIC_LZMA)) == "application/x-lzma");
}

TEST_CASE("files pack and unpack by their name") {
  const folder tmp;
  std::string text = "3D32\n";
  for (int i = 0; i < 100000; ++i) text += std::to_string(i * 7919);
  for (const char* name : {"plain", "a.gz", "b.bz2", ".gz"}) {
    CAPTURE(std::string(name));
    save(tmp.path(name), text);
    int piped = -1;
    FILE* const stream = fileio_fopenloadfile(tmp.path(name).c_str(), &piped);
    REQUIRE(stream);
    // ".gz" has a folder before it here, so it is packed, too.
    CHECK(piped == (std::string(name) != "plain"));
    std::string back(text.size() + 10, ' ');
    back.resize(fread(back.data(), 1, back.size(), stream));
    CHECK(back == text);
    CHECK(fileio_close(stream) == 0);
  }
  CHECK(getmagic(tmp.path("a.gz").c_str()) == MAGIC_GZIP);
  CHECK(getgzmagic(tmp.path("a.gz").c_str()) == MAGIC_3D32);
  CHECK(getbz2magic(tmp.path("b.bz2").c_str()) == MAGIC_3D32);
}

TEST_CASE("a failed save leaves the old file") {
  const folder tmp;
  const std::string path = tmp.write("file", "old");
  chmod(path.c_str(), 0640);
  {
    const saved_file file(path.c_str());
    fputs("half", file.stream());
  }
  CHECK(tmp.read("file") == "old");
  CHECK(tmp.files() == 1);
  CHECK(fileio_fopensavefile(tmp.path("no/folder").c_str(), nullptr) == nullptr);

  fs::create_symlink(path, tmp.path("link"));
  save(tmp.path("link"), "new");
  CHECK(tmp.read("file") == "new");
  fs::create_symlink("new", tmp.path("early"));
  save(tmp.path("early"), "first");
  CHECK(tmp.read("new") == "first");
  CHECK((fs::is_symlink(tmp.path("link")) && fs::is_symlink(tmp.path("early"))));
  struct stat now;
  stat(path.c_str(), &now);
  CHECK((now.st_mode & 0777) == 0640);

  saved_file full("/dev/full");
  REQUIRE(full);
  fputs("text", full.stream());
  CHECK_FALSE(full.commit());
}

TEST_CASE("compression is peeled off by content") {
  const folder tmp;
  std::string dicom = std::string(128, '\0') + "DICM";
  for (uint32_t i = 0; i < 300000; ++i) dicom += static_cast<char>(i * i >> 3);
  tmp.write("file", dicom);
  const std::string command = "gzip -c " + tmp.path("file") + " | bzip2 -c >" + tmp.path("packed");
  REQUIRE(run_shell(command.c_str()) == 0);
  int data;
  CHECK(getmagic_open_compressed(tmp.path("packed").c_str(), &data) == MAGIC_DICOM);
  CHECK(read_all(data) == dicom);
  CHECK(getmagic_open_compressed(tmp.path("missing").c_str(), &data) == 0);
  CHECK(data == -1);
  CHECK(open_file_for_load(tmp.path("packed").c_str(), MAGIC_PNG) == nullptr);
}

TEST_CASE("a converter that yields its own type ends") {
  int ends[2];
  REQUIRE(pipe2(ends, O_CLOEXEC) == 0);
  REQUIRE(write(ends[1], "3D32\n", 5) == 5);
  close(ends[1]);
  const converter loop[] = {{MAGIC_3D32, {"cat"}}};
  int type;
  CHECK(convert_data(ends[0], loop, &type) == -1);
}

TEST_CASE("header lines stay lines") {
  const struct {
    std::string key, value, lines;
  } cases[] = {
      {"K", "12345678", "# K:\t12345678\n"},
      {"K", "123456789", "# K:\t12345678\n# +K:\t9\n"},
      {"K", "", "# K:\t\n"},
      {"K", "a\r\n\nb", "# K:\ta   b\n"},
  };
  for (const auto& c : cases) {
    char* text = nullptr;
    size_t size = 0;
    FILE* const stream = open_memstream(&text, &size);
    CHECK(write_comment_maxlen(stream, 8, "# ", c.key.c_str(), c.value.c_str()) == 0);
    CHECK(write_comment_maxlen(stream, 8, "# ", nullptr, nullptr) == 1);
    fclose(stream);
    CHECK(std::string(text, size) == c.lines);
    free(text);
  }
}

TEST_CASE("files are shown in the desktop's viewer") {
  const folder tmp;
  // Says what it was called with and shown, and moves it to where the test waits for it.
  tmp.write("see", "#!/bin/sh\ncd " + tmp.path() + "\n{ printf '%s ' \"$@\"; cat; } >part; mv part shown\n");
  tmp.write("mirel_dicom_to_P5", "#!/bin/sh\nprintf 'P5\\n1 1 255 x'\n");
  for (const char* program : {"see", "mirel_dicom_to_P5"}) chmod(tmp.path(program).c_str(), 0755);
  const std::string path = environment("PATH");
  set_environment("PATH", (tmp.path() + ":" + path).c_str());
  const struct {
    std::string data, shown;  // empty: nothing is
  } cases[] = {
      {"\x89PNG and more", "image/png:- \x89PNG and more"},
      {std::string(128, ' ') + "DICM", "image/x-portable-graymap:- P5\n1 1 255 x"},
      {"just a text", tmp.path("file") + " "},
      {"3D32\n1 1 1\n\nabcd", ""},
  };
  for (const auto& c : cases) {
    CAPTURE(c.data);
    tmp.write("file", c.data);
    CHECK(open_file_via_OS(tmp.path("file").c_str()) == (c.shown.empty() ? -1 : 0));
    for (int i = 0; i < 6000 && !c.shown.empty() && !fs::exists(tmp.path("shown")); ++i) usleep(10000);
    CHECK(tmp.read("shown") == c.shown);
    fs::remove(tmp.path("shown"));
  }
  CHECK(open_file_via_OS(tmp.path("missing").c_str()) == -1);
  set_environment("PATH", path.c_str());
}
