// The metadata of a PNM or 16HL picture: the comments in its header and its size.
#include <stdexcept>
#include <string>

#include "core/file_access.h"
#include "tools/common/tool.h"

int main() {
  return run_tool("mirel_pnm_header", [] {
    const std::string comments = pnm_comments(stdin);
    fputs(comments.c_str(), stdout);
    if (comments.find("Image/PNMSize") == std::string::npos)
      throw std::runtime_error("the picture's header is damaged");
  });
}
