// DICOM files as pictures, volumes or metadata.
//
//   mirel_dicom_to_P5            the picture as PGM or PPM; several frames as a volume
//   mirel_dicom_to_P5 -N -s 3    one frame, counted from 0, as a picture
//   mirel_dicom_to_P5 -a         all frames as they are, for a volume that knows the attributes
//   mirel_dicom_to_P5 -H         the attributes as comment lines
//   mirel_dicom_to_P5 -f         many files in one run. Reads requests from standard input: "H" for the
//                                attributes or "P" for the pictures, the name of a file, a zero byte. Answers
//                                each with a line that holds the number of bytes, then the bytes; none when
//                                the file cannot be converted
#include <dcmtk/dcmdata/dcrledrg.h>
#include <dcmtk/dcmjpeg/djdecode.h>
#include <dcmtk/dcmjpls/djdecode.h>
#include <dcmtk/oflog/oflog.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <optional>
#include <stdexcept>

#include "core/slice_stacks.h"
#include "tools/common/tool.h"
#include "tools/mirel_dicom_to_P5/dicom_file.h"

namespace {

struct options {
  bool header = false, picture = false, slices = false, many_files = false;
  int frame = 0;
};

void write_picture(dicom_file& file, int frame, FILE* output) {
  fprintf(output, "%s\n%d %d\n%d\n", file.colour() ? "P6" : "P5", file.width(), file.height(),
          file.colour() ? 255 : 65535);
  if (file.colour()) {
    std::vector<uint8_t> pixels;
    file.read_colours(frame, pixels);
    fwrite(pixels.data(), 1, pixels.size(), output);
  } else {
    std::vector<uint16_t> grey;
    file.read_frame(frame, grey);
    for (uint16_t& value : grey) value = static_cast<uint16_t>(value << 8 | value >> 8);  // high byte first
    fwrite(grey.data(), sizeof(uint16_t), grey.size(), output);
  }
}

void write_colours(dicom_file& file, const frame_stack& stack, volume_stream& volume) {
  std::vector<uint8_t> pixels;
  for (const int frame : stack.frames) {
    if (frame >= 0)
      file.read_colours(frame, pixels);
    else
      pixels.assign(3 * volume.slice_size(), 0);
    volume.colour_slice(pixels.data());
  }
}

// As they are stored, or with a common scale.
void write_greys(dicom_file& file, const frame_stack& stack, const std::optional<grey_scale>& common,
                 volume_stream& volume) {
  std::vector<uint16_t> grey;
  for (const int frame : stack.frames) {
    if (frame >= 0)
      file.read_frame(frame, grey);
    else
      grey.assign(volume.slice_size(), 0);
    if (common && frame >= 0) {
      const grey_coder changed(file.scale(frame), *common);
      for (uint16_t& value : grey) value = changed(value);
    }
    volume.slice(grey.data());
  }
}

// For a volume that knows where each slice lies, and how it is scaled.
void write_slices(dicom_file& file, FILE* output) {
  const frame_stack stack = file.one_stack();
  volume_stream volume({file.width(), file.height(), stack.height}, output);
  if (file.colour())
    write_colours(file, stack, volume);
  else
    write_greys(file, stack, {}, volume);
}

void write_volume(dicom_file& file, const frame_stack& stack, FILE* output) {
  volume_stream volume({file.width(), file.height(), stack.height, stack.times}, output);
  file.write_comments(output, stack);
  if (!stack.whole) volume.comment(missing_slices_key, {static_cast<double>(stack.missing)});
  if (!stack.even) volume.comment(uneven_slices_key, {1});
  if (file.colour()) return write_colours(file, stack, volume);

  // Frames may scale their values differently: one scale for all.
  std::vector<grey_scale> scales;
  for (const int frame : stack.frames)
    if (frame >= 0) scales.push_back(file.scale(frame));
  const grey_scale common = common_scale(scales);
  const bool differ = std::ranges::any_of(scales, [&](const grey_scale& scale) { return scale != common; });
  if (differ) {
    volume.comment("**Dicom/(0028,1052)RescaleIntercept", {common.intercept});
    volume.comment("**Dicom/(0028,1053)RescaleSlope", {common.slope});
  }
  write_greys(file, stack, differ ? std::optional(common) : std::nullopt, volume);
}

void write_volumes(dicom_file& file, FILE* output) {
  const std::vector<frame_stack> stacks = file.stacks();
  if (stacks.size() > 1) fputs("mXnD32\n", output);
  for (size_t i = 0; i < stacks.size(); ++i) {
    if (stacks.size() > 1) fprintf(output, "Volume/Name:\tFrames%02zu\n\n", i + 1);
    write_volume(file, stacks[i], output);
  }
}

void convert(dicom_file& file, const options& wanted, FILE* output) {
  if (wanted.header) {
    file.write_comments(output, file.one_stack());
  } else if (wanted.picture || file.frames() == 1) {
    const std::vector<int> frames = file.one_stack().frames;
    if (wanted.frame < 0 || wanted.frame >= std::ssize(frames) || frames[wanted.frame] < 0)
      throw std::runtime_error("there is no such frame");
    write_picture(file, frames[wanted.frame], output);
  } else if (wanted.slices) {
    write_slices(file, output);
  } else {
    write_volumes(file, output);
  }
}

void convert_input(const options& wanted) {
  // From a file only what is needed is read.
  struct stat info = {};
  const bool regular =
      fstat(STDIN_FILENO, &info) == 0 && S_ISREG(info.st_mode) && lseek(STDIN_FILENO, 0, SEEK_CUR) == 0;
  const auto file = regular ? std::make_unique<dicom_file>("/proc/self/fd/0")
                            : std::make_unique<dicom_file>(read_to_end(stdin));
  convert(*file, wanted, stdout);
}

void convert_named(const std::string& name, bool only_header, FILE* output) {
  try {
    dicom_file file(name);
    convert(file, {.header = only_header, .slices = true}, output);
  } catch (const no_picture& error) {
    if (!only_header) throw;
    fprintf(stderr, "%s: %s\n", name.c_str(), error.what());
    fputs("Data/Document:\tyes\n", output);  // it is not damaged
  }
}

}  // namespace

int main(int argc, char** argv) {
  return run_tool("mirel_dicom_to_P5", [&] {
    options wanted;
    for (int option; (option = getopt(argc, argv, "HNs:af")) != -1;) {
      if (option == '?')
        throw std::runtime_error("usage: mirel_dicom_to_P5 [-H] [-N] [-s frame] [-a], or -f");
      if (option == 'H') wanted.header = true;
      if (option == 'N' || option == 's') wanted.picture = true;
      if (option == 's') wanted.frame = atoi(optarg);
      if (option == 'a') wanted.slices = true;
      if (option == 'f') wanted.many_files = true;
    }
    OFLog::configure(OFLogger::ERROR_LOG_LEVEL);
    dcmEnableUnknownVRConversion.set(OFTrue);  // attributes that a program did not know on their way
    DcmRLEDecoderRegistration::registerCodecs();
    DJDecoderRegistration::registerCodecs();
    DJLSDecoderRegistration::registerCodecs();
    if (wanted.many_files)
      convert_many(convert_named);
    else
      convert_input(wanted);
  });
}
