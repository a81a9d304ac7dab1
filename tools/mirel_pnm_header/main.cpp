// The metadata of a PNM or 16HL picture: the comments in its header and its size.
#include <cctype>
#include <stdexcept>
#include <string>

#include "tools/common/tool.h"
#include "volume/file_access.h"

namespace {

class picture_header {
 public:
  picture_header() {
    const int first = getchar(), second = getchar();
    colour_ = first == 'P' && second == '6';
    if (first == '1') skip_line();  // 16HL
  }
  bool colour() const { return colour_; }

  // The next number; comments on the way are passed on.
  int number() {
    int next = getchar();
    for (; next == '#' || isspace(next); next = getchar())
      if (next == '#') pass_comment();
    std::string digits;
    for (; isdigit(next) && digits.size() < 9; next = getchar()) digits += static_cast<char>(next);
    if (digits.empty()) throw std::runtime_error("the picture's header is damaged");
    ungetc(next, stdin);
    return std::stoi(digits);
  }

 private:
  static void skip_line() {
    for (int next = getchar(); next != '\n' && next != EOF;) next = getchar();
  }
  static void pass_comment() {
    std::string line;
    int next;
    while ((next = getchar()) != '\n' && next != EOF) line += static_cast<char>(next);
    // Pictures of other programs have comments, too: only "key: value" is metadata.
    if (line.find(':') != std::string::npos) printf("#%s\n", line.c_str());
  }

  bool colour_ = false;
};

void print_header() {
  picture_header picture;
  const int width = picture.number(), height = picture.number();
  if (picture.colour()) puts("Dicom/(0028,0004)PhotometricInterpretation:\tRGB");
  printf("Image/PNMSize:\t%d %d\n", width, height);
}

}  // namespace

int main() { return run_tool("mirel_pnm_header", print_header); }
