// TIFF and microscope stacks as volumes. With -H only the metadata, as comment lines; with -f many files in
// one run.
#include <fcntl.h>
#include <unistd.h>

#include <stdexcept>
#include <string>
#include <string_view>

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

std::vector<uint8_t> read_slices(tiff_stack& stack, int64_t slices) {
  std::vector<uint8_t> pixels;
  for (int64_t n = 0; n < slices; ++n) stack.read_slice(n, pixels);
  return pixels;
}

void print_numbers(tiff_stack& stack, int64_t slices, FILE* output) {
  const number_type type = stack.type();
  if (stack.colour() || type == number_type::u8 || type == number_type::u16)
    return;  // grey values as they are
  const std::vector<uint8_t> pixels = read_slices(stack, slices);
  const grey_values grey(pixels, {type});
  const number_range& range = grey.range();
  fprintf(
      output, "Dicom/(0028,1052)RescaleIntercept:\t%s\nDicom/(0028,1053)RescaleSlope:\t%s\n%s:\t%s %s %d\n",
      number_text(grey.scale().intercept).c_str(), number_text(grey.scale().slope).c_str(), number_range_key,
      number_text(range.lowest).c_str(), number_text(range.highest).c_str(), range.whole);
}

void convert(tiff_stack& stack, bool only_header, FILE* output) {
  const std::vector<int64_t> sizes = stack.sizes();
  const int64_t slices = sizes[2] * sizes[3] * sizes[4];
  double edges[3];
  std::string unit;
  const bool measured = stack.voxel_size(edges, unit);
  if (only_header) {
    if (slices > 1) fprintf(output, "Dicom/(0028,0008)NumberOfFrames:\t%d\n", static_cast<int>(slices));
    if (const char* const how = stack.interpretation())
      fprintf(output, "Dicom/(0028,0004)PhotometricInterpretation:\t%s\n", how);
    fprintf(output, "Image/PNMSize:\t%d %d\n", static_cast<int>(sizes[0]), static_cast<int>(sizes[1]));
    if (measured)
      fprintf(output, "Image/Physicalsize:\t%.9g %.9g %.9g\nImage/PhysicalsizeUnit:\t%s\n", edges[0],
              edges[1], edges[2], unit.c_str());
    fputs("Image/PatientSides:\tunknown\n", output);
    print_numbers(stack, slices, output);
    return;
  }
  checked_count(sizes);
  volume_stream volume(sizes, output);
  if (measured) volume.placement({1, 0, 0, 0, 1, 0, 0, 0, 1}, {0, 0, 0}, edges, unit.c_str());
  volume.unknown_sides();
  if (const char* const how = stack.interpretation())
    volume.comment("Dicom/(0028,0004)PhotometricInterpretation", how);
  if (stack.colour()) {
    std::vector<uint8_t> pixels;
    for (int64_t n = 0; n < slices; ++n, pixels.clear()) {
      stack.read_slice(n, pixels);
      volume.colour_slice(pixels.data());
    }
    return;
  }
  const std::vector<uint8_t> pixels = read_slices(stack, slices);
  const grey_values grey(pixels, {stack.type()});
  grey.write_keys(volume);
  grey.write_slices(volume);
}

void convert_named(const std::string& name, bool only_header, FILE* output) {
  const int file = open(name.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) throw std::runtime_error("cannot open the file");
  tiff_stack stack(file);
  convert(stack, only_header, output);
}

void convert_input(bool only_header) {
  tiff_stack stack(seekable_input());
  convert(stack, only_header, stdout);
}

}  // namespace

int main(int argc, char** argv) {
  const std::string_view option = argc > 1 ? argv[1] : "";
  return run_tool("mirel_lsm_to_3d32", [&] {
    if (option == "-f")
      convert_many(convert_named);
    else
      convert_input(option == "-H");
  });
}
