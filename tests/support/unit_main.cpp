#define DOCTEST_CONFIG_IMPLEMENT
#include <doctest/doctest.h>

#include "core/environment.h"
#include "core/identifiers.h"

int main(int argc, char** argv) {
  set_environment("GGI_DISPLAY", "memory");  // or a desktop would fill with windows
  crc32_init(0xedb88320);                    // the variable tree hashes names with it
  return doctest::Context(argc, argv).run();
}
