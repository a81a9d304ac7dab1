// Makes a DICOM object of a picture or a PDF document.
//
//   mirel_encapsulate_in_dicom -d file
//
// The patient and the study are those of the metadata on standard input, comment lines as in volume files.
// Pictures of slices come with the sides of the patient to which their rows and columns lead.
#include <algorithm>
#include <memory>
#include <string_view>

#include "core/dicom_uid.h"
#include "core/file_access.h"
#include "tools/common/programs.h"
#include "tools/common/tool.h"

namespace {

// Attributes that the new object shares with the pictures it was made from: patient and study.
bool is_shared(std::string_view tag) {
  constexpr std::string_view study[] = {"0008,0005", "0008,0020", "0008,0030", "0008,0050",
                                        "0008,0090", "0008,1030", "0020,000d", "0020,0010"};
  return tag.starts_with("0010,") || std::ranges::find(study, tag) != std::end(study);
}

void add_key(std::vector<std::string>& keys, std::string_view tag, const std::string& value) {
  keys.insert(keys.end(), {"-k", std::string(tag) + "=" + value});
}

std::vector<std::string> read_keys() {
  std::vector<std::string> keys;
  char line[1024];
  while (fgets_killcrnl(line, sizeof line, stdin)) {
    // As in "# Dicom/(0010,0010)PatientName:<tab>Doe^Jane".
    const std::string_view text = line, start = "Dicom/(", sides = "# View/PatientOrientation:\t";
    if (text.starts_with(sides)) add_key(keys, "0020,0020", std::string(text.substr(sides.size())));
    const size_t found = text.find(start), value = text.find(":\t");
    constexpr size_t tag_length = 9;
    if (found == std::string_view::npos || value == std::string_view::npos || value < found + 17) continue;
    const std::string_view tag = text.substr(found + start.size(), tag_length);
    if (is_shared(tag)) add_key(keys, tag, std::string(text.substr(value + 2)));
  }
  return keys;
}

// Archives want to know what kind of object this is, and where in a study it belongs. Its identifiers are the
// site's own, a study's only when the metadata do not name one.
std::vector<std::string> keys_of_object(bool document) {
  std::vector<std::string> keys;
  oid_init();
  add_key(keys, "0020,000d", oid_get_new_study_id());
  add_key(keys, "0020,000e", oid_get_new_series_id());
  add_key(keys, "0008,0018", oid_get_new_instance_id());
  add_key(keys, "0008,0060", document ? "DOC" : "OT");
  constexpr int behind_those_of_scanners = 9000;
  add_key(keys, "0020,0011", std::to_string(behind_those_of_scanners));
  add_key(keys, "0020,0013", "1");
  if (!document) add_key(keys, "0020,0060", "");  // the side of the body is not known, but must be there
  return keys;
}

std::string first_bytes(const std::string& path) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "rb"), fclose);
  if (!file) throw std::runtime_error("cannot open " + path);
  std::string bytes(8, '\0');
  bytes.resize(fread(bytes.data(), 1, bytes.size(), file.get()));
  return bytes;
}

// Uncompressed, which every storage service takes.
void write_bitmap(const std::string& path, const temporary_file& bitmap) {
  const temporary_file picture;
  run_program({"anytopnm", path}, {.out = picture.descriptor()});
  run_program({"ppmtobmp", "-quiet", "-bpp=24", picture.path()}, {.out = bitmap.descriptor()});
}

void encapsulate(std::string path) {
  if (path.starts_with('-')) path.insert(0, "./");
  const std::string start = first_bytes(path);
  const temporary_file object, bitmap;
  std::vector<std::string> command;
  const bool document = start.starts_with("%PDF-");
  if (document) {
    command = {"pdf2dcm"};
  } else {
    write_bitmap(path, bitmap);
    path = bitmap.path();
    command = {"img2dcm", "-i", "BMP"};
  }
  for (const std::vector<std::string>& keys : {keys_of_object(document), read_keys()})
    command.insert(command.end(), keys.begin(), keys.end());
  command.insert(command.end(), {path, object.path()});
  run_program(command);
  const std::unique_ptr<FILE, int (*)(FILE*)> stream(fopen(object.path().c_str(), "rb"), fclose);
  copy_stream(stream.get(), stdout);
}

}  // namespace

int main(int argc, char** argv) {
  return run_tool("mirel_encapsulate_in_dicom", [&] {
    if (argc != 3 || std::string(argv[1]) != "-d")
      throw std::runtime_error("usage: mirel_encapsulate_in_dicom -d file");
    encapsulate(argv[2]);
  });
}
