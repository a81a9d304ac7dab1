// TIFF and microscope stacks as volumes. With -H only the metadata, as comment lines.
#include <unistd.h>

#include <cstring>
#include <stdexcept>

#include "tools/common/tool.h"
#include "tools/common/volume_stream.h"
#include "tools/mirel_lsm_to_3d32/tiff_stack.h"

namespace {

// The library must be able to seek.
int seekable_input() {
  if (lseek(STDIN_FILENO, 0, SEEK_SET) == 0) return STDIN_FILENO;
  FILE* const copy = tmpfile();
  if (!copy) throw std::runtime_error("cannot make a temporary file");
  char block[1 << 16];
  for (size_t got; (got = fread(block, 1, sizeof block, stdin)) > 0;) fwrite(block, 1, got, copy);
  if (fflush(copy) != 0 || ferror(copy)) throw std::runtime_error("cannot write a temporary file");
  rewind(copy);
  return fileno(copy);
}

void convert(bool only_header) {
  tiff_stack stack(seekable_input());
  const std::vector<int64_t> sizes = stack.sizes();
  const int64_t slices = sizes[2] * sizes[3] * sizes[4];
  double edges[3];
  std::string unit;
  const bool measured = stack.voxel_size(edges, unit);
  if (only_header) {
    if (slices > 1) printf("Dicom/(0028,0008)NumberOfFrames:\t%d\n", static_cast<int>(slices));
    if (const char* const how = stack.interpretation())
      printf("Dicom/(0028,0004)PhotometricInterpretation:\t%s\n", how);
    printf("Image/PNMSize:\t%d %d\n", static_cast<int>(sizes[0]), static_cast<int>(sizes[1]));
    if (measured)
      printf("Image/Physicalsize:\t%.9g %.9g %.9g\nImage/PhysicalsizeUnit:\t%s\n", edges[0], edges[1],
             edges[2], unit.c_str());
    return;
  }
  checked_count(sizes);
  std::vector<uint8_t> pixels;
  volume_stream volume(sizes);
  if (measured) volume.placement({1, 0, 0, 0, 1, 0, 0, 0, 1}, {0, 0, 0}, edges, unit.c_str());
  volume.unknown_sides();
  if (const char* const how = stack.interpretation())
    volume.comment("Dicom/(0028,0004)PhotometricInterpretation", how);
  if (stack.colour()) {
    for (int64_t n = 0; n < slices; ++n, pixels.clear()) {
      stack.read_slice(n, pixels);
      volume.colour_slice(pixels.data());
    }
    return;
  }
  for (int64_t n = 0; n < slices; ++n) stack.read_slice(n, pixels);
  const grey_values grey(pixels, {stack.type()});
  grey.write_keys(volume);
  grey.write_slices(volume);
}

}  // namespace

int main(int argc, char** argv) {
  return run_tool("mirel_lsm_to_3d32", [&] { convert(argc > 1 && std::strcmp(argv[1], "-H") == 0); });
}
