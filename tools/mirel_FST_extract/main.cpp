// What a MIREL_FST slice file is about: the file encapsulated in it, else its grey values as a picture.
#include <algorithm>
#include <stdexcept>

#include "core/file_access.h"
#include "files/fst.h"
#include "tools/common/tool.h"

namespace {

void copy_data(int64_t bytes) {
  char block[1 << 16];
  while (bytes > 0) {
    const size_t got = fread(block, 1, static_cast<size_t>(std::min<int64_t>(bytes, sizeof block)), stdin);
    if (got == 0) throw std::runtime_error("the file is cut short");
    fwrite(block, 1, got, stdout);
    bytes -= static_cast<int64_t>(got);
  }
}

void extract() {
  char line[64];
  if (!fgets_killcrnl(line, sizeof line, stdin) || std::string(line) != "MIREL_FST")
    throw std::runtime_error("this is no MIREL_FST file");
  fst_reader reader(stdin);
  fst_field field, picture = {};
  std::vector<uint8_t> grey;
  fst_result result;
  while ((result = reader.next(&field)) == fst_result::FIELD) {
    if (field.letter == 'F') return copy_data(field.bytes);
    const auto used = static_cast<size_t>(field.pixels() * field.element_size);
    if (field.letter == 'N') {
      picture = field;
      grey = read_bytes(stdin, used);
      skip_bytes(stdin, static_cast<size_t>(field.bytes) - used);
    } else {
      skip_bytes(stdin, static_cast<size_t>(field.bytes));
    }
  }
  if (result == fst_result::BAD) throw std::runtime_error(reader.problem());
  if (grey.empty()) throw std::runtime_error("the file holds neither a file nor grey values");
  printf("P5\n%d %d\n65535\n", picture.width, picture.height);
  fwrite(grey.data(), 1, grey.size(), stdout);
}

}  // namespace

int main() { return run_tool("mirel_FST_extract", extract); }
