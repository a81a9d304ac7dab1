// MetaImage volumes: a text header, the voxels behind it or in files beside it.
#include <strings.h>
#include <zlib.h>

#include <cmath>
#include <map>
#include <sstream>
#include <stdexcept>

#include "core/file_access.h"
#include "tools/common/grey_values.h"
#include "tools/common/tool.h"
#include "tools/common/volume_stream.h"

namespace {

class header {
 public:
  // Ends with the line that names the data.
  header() {
    char line[8192];
    while (fgets_killcrnl(line, sizeof line, stdin)) {
      const std::string text = line;
      const size_t equals = text.find_first_of("=:");
      if (equals == std::string::npos) continue;
      const std::string name = trimmed(text.substr(0, equals));
      values_[name] = trimmed(text.substr(equals + 1));
      if (name == "ElementDataFile") return;
    }
    throw std::runtime_error("the header does not say where the voxels are");
  }

  // The value of the first name that is there; some have changed over time.
  std::string text(std::initializer_list<const char*> names) const {
    for (const char* const name : names)
      if (const auto found = values_.find(name); found != values_.end()) return found->second;
    return {};
  }
  bool flag(std::initializer_list<const char*> names) const {
    return strcasecmp(text(names).c_str(), "true") == 0;
  }
  std::vector<double> numbers(std::initializer_list<const char*> names) const {
    std::istringstream stream(text(names));
    std::vector<double> result;
    for (double number; stream >> number;) result.push_back(number);
    return result;
  }

 private:
  static std::string trimmed(const std::string& text) {
    const size_t first = text.find_first_not_of(" \t"), last = text.find_last_not_of(" \t");
    return first == std::string::npos ? std::string() : text.substr(first, last - first + 1);
  }
  std::map<std::string, std::string> values_;
};

number_type type_of_voxels(std::string name) {
  if (name.ends_with("_ARRAY")) name.resize(name.size() - 6);  // of several numbers
  const struct {
    const char* name;
    number_type type;
  } types[] = {{"MET_CHAR", number_type::s8},       {"MET_UCHAR", number_type::u8},
               {"MET_SHORT", number_type::s16},     {"MET_USHORT", number_type::u16},
               {"MET_INT", number_type::s32},       {"MET_UINT", number_type::u32},
               {"MET_LONG", number_type::s32},      {"MET_ULONG", number_type::u32},
               {"MET_LONG_LONG", number_type::s64}, {"MET_ULONG_LONG", number_type::u64},
               {"MET_FLOAT", number_type::f32},     {"MET_DOUBLE", number_type::f64}};
  for (const auto& known : types)
    if (name == known.name) return known.type;
  throw std::runtime_error("voxels of type " + name + " cannot be read");
}

std::vector<uint8_t> unpack(const std::vector<uint8_t>& packed, size_t size) {
  z_stream stream = {};
  if (inflateInit2(&stream, 15 + 32) != Z_OK) throw std::bad_alloc();  // with either kind of header
  std::vector<uint8_t> data;
  size_t read = 0;
  int state = Z_OK;
  while (state == Z_OK && data.size() < size) {
    constexpr size_t step = size_t{1} << 26;
    const size_t from = data.size();
    if (stream.avail_in == 0) {
      stream.next_in = const_cast<uint8_t*>(packed.data()) + read;
      stream.avail_in = static_cast<unsigned>(std::min(step, packed.size() - read));
      read += stream.avail_in;
    }
    data.resize(std::min(size, from + step));
    stream.next_out = data.data() + from;
    stream.avail_out = static_cast<unsigned>(data.size() - from);
    state = inflate(&stream, Z_NO_FLUSH);
    data.resize(data.size() - stream.avail_out);
  }
  inflateEnd(&stream);
  if (data.size() < size) throw std::runtime_error("the voxels are cut short or damaged");
  return data;
}

// "LOCAL", a file, "LIST" with a file in each further line, or a pattern with its first and last number.
std::vector<std::string> data_files(const std::string& text) {
  std::vector<std::string> files;
  if (text.starts_with("LIST")) {
    char line[4096];
    while (fgets_killcrnl(line, sizeof line, stdin))
      if (*line) files.emplace_back(line);
    return files;
  }
  const size_t percent = text.find('%');
  if (percent == std::string::npos) return {text};
  const char* const form = text.c_str() + percent + 1;
  char* behind;
  const long width = strtol(form, &behind, 10);
  const size_t ending = static_cast<size_t>(behind - text.c_str()) + 1, blank = text.find(' ', percent);
  int first, last, step = 1;
  if (*behind != 'd' || width < 0 || width > 9 || blank == std::string::npos || blank < ending ||
      sscanf(text.c_str() + blank, "%d %d %d", &first, &last, &step) < 2)
    return {text};
  constexpr int most = 1 << 20;
  if (first < 0 || last > most || step < 1) throw std::runtime_error("impossible numbers of data files");
  for (int number = first; number <= last; number += step) {
    char digits[16];
    snprintf(digits, sizeof digits, *form == '0' ? "%0*d" : "%*d", static_cast<int>(width), number);
    files.push_back(text.substr(0, percent) + digits + text.substr(ending, blank - ending));
  }
  return files;
}

file_bytes read_voxels(const header& file, size_t bytes) {
  const std::string name = file.text({"ElementDataFile"});
  const bool packed = file.flag({"CompressedData"});
  if (name == "LOCAL" || name == "Local" || name == "local")
    return packed ? file_bytes(unpack(read_to_end(stdin), bytes)) : file_bytes(stdin, bytes);

  const std::vector<double> skipped = file.numbers({"HeaderSize"});
  std::vector<uint8_t> voxels;
  const std::vector<std::string> files = data_files(name);
  for (const std::string& part : files) {
    FILE* const data = open_data_file(part);
    const size_t size = bytes / files.size();
    if (!skipped.empty() && skipped[0] == -1)  // the voxels are the file's end
      fseeko(data, -static_cast<off_t>(size), SEEK_END);
    else if (!skipped.empty() && skipped[0] > 0)
      skip_bytes(data, static_cast<size_t>(skipped[0]));
    if (files.size() == 1 && !packed) return {data, bytes};
    const std::vector<uint8_t> more = packed ? unpack(read_to_end(data), size) : read_bytes(data, size);
    fclose(data);
    voxels.insert(voxels.end(), more.begin(), more.end());
  }
  if (voxels.size() != bytes) throw std::runtime_error("the data files do not fit the sizes");
  return file_bytes(std::move(voxels));
}

void write_placement(const header& file, size_t dimensions, volume_stream& volume) {
  const std::vector<double> spacing = file.numbers({"ElementSpacing", "ElementSize"});
  const std::vector<double> origin = file.numbers({"Offset", "Position", "Origin"});
  const std::vector<double> matrix = file.numbers({"TransformMatrix", "Rotation", "Orientation"});
  const std::string unit = file.text({"DistanceUnits"});
  const double millimetres = unit == "cm" ? 10 : 1;
  double turn[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1}, offset[3] = {}, scale[3] = {1, 1, 1};
  for (size_t axis = 0; axis < std::min<size_t>(dimensions, 3); ++axis) {
    if (axis < spacing.size() && spacing[axis] > 0) scale[axis] = spacing[axis] * millimetres;
    if (axis < origin.size()) offset[axis] = origin[axis] * millimetres;
    if (matrix.size() != dimensions * dimensions) continue;
    const double* const row = &matrix[axis * dimensions];
    const double length = std::hypot(row[0], dimensions > 1 ? row[1] : 0, dimensions > 2 ? row[2] : 0);
    if (length > 0)
      for (size_t i = 0; i < std::min<size_t>(dimensions, 3); ++i) turn[3 * axis + i] = row[i] / length;
  }
  volume.placement(turn, offset, scale, unit == "um" ? "um" : "mm");
}

void convert(bool refer) {
  const header file;
  std::vector<int64_t> sizes;
  for (const double size : file.numbers({"DimSize"}))
    sizes.push_back(size >= 1 && size < 1e9 ? static_cast<int64_t>(size) : 0);
  if (sizes.empty()) throw std::runtime_error("the header has no sizes");
  const size_t voxels = checked_count(sizes);
  voxel_form form = {{type_of_voxels(file.text({"ElementType"})),
                      file.flag({"BinaryDataByteOrderMSB", "ElementByteOrderMSB"})}};
  if (const std::vector<double> channels = file.numbers({"ElementNumberOfChannels"}); !channels.empty())
    form.samples = static_cast<int>(std::clamp(channels[0], 0.0, 1e6));

  if (strcasecmp(file.text({"BinaryData"}).c_str(), "false") == 0)
    throw std::runtime_error("voxels that are written out as text cannot be read");
  const file_bytes data = read_voxels(file, voxels * form.size());
  volume_stream volume(sizes);
  write_placement(file, sizes.size(), volume);
  write_voxels(volume, data, form, {}, refer);
}

}  // namespace

int main(int argc, char** argv) {
  return run_tool("mirel_itk_to_3d32", [&] { convert(may_refer(argc, argv)); });
}
