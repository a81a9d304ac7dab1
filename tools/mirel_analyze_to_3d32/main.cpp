// Analyze 7.5 and NIfTI-1 volumes, in one file or as a header with its data file beside it.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>
#include <string_view>

#include "tools/common/grey_values.h"
#include "tools/common/tool.h"
#include "tools/common/volume_stream.h"

namespace {

constexpr size_t header_size = 348;

class header {
 public:
  explicit header(std::vector<uint8_t> bytes) : bytes_(std::move(bytes)) {
    swapped_ = number<int32_t>(0) != header_size && (number<int16_t>(40) < 1 || number<int16_t>(40) > 7);
    if (dimensions() < 1 || dimensions() > 7) throw std::runtime_error("the header is damaged");
  }

  template <class T>
  T number(size_t offset) const {
    uint8_t raw[sizeof(T)];
    std::copy_n(bytes_.data() + offset, sizeof(T), raw);
    if (swapped_) std::reverse(raw, raw + sizeof(T));
    T value;
    std::memcpy(&value, raw, sizeof(T));
    return value;
  }
  bool swapped() const { return swapped_; }
  int dimensions() const { return number<int16_t>(40); }
  double edge(int dimension) const { return number<float>(76 + 4 * dimension); }
  std::string_view magic() const { return {reinterpret_cast<const char*>(&bytes_[344]), 3}; }
  bool nifti() const { return magic() == "n+1" || magic() == "ni1"; }
  bool single_file() const { return magic() == "n+1"; }
  bool has_matrix() const { return nifti() && number<int16_t>(254) > 0; }
  bool has_quaternion() const { return nifti() && number<int16_t>(252) > 0; }

 private:
  std::vector<uint8_t> bytes_;
  bool swapped_ = false;
};

// Where voxel (i, j, k) lies, as three rows of four numbers: x to the right, y to the front, z up.
struct affine {
  double row[3][4] = {};
};

affine from_quaternion(const header& file) {
  const double b = file.number<float>(256), c = file.number<float>(260), d = file.number<float>(264);
  const double a = std::sqrt(std::max(0.0, 1 - b * b - c * c - d * d));
  const double rotation[3][3] = {{a * a + b * b - c * c - d * d, 2 * (b * c - a * d), 2 * (b * d + a * c)},
                                 {2 * (b * c + a * d), a * a + c * c - b * b - d * d, 2 * (c * d - a * b)},
                                 {2 * (b * d - a * c), 2 * (c * d + a * b), a * a + d * d - b * b - c * c}};
  const double handed = file.edge(0) < 0 ? -1 : 1;
  affine place;
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) place.row[i][j] = rotation[i][j] * file.edge(j + 1) * (j == 2 ? handed : 1);
    place.row[i][3] = file.number<float>(268 + 4 * i);
  }
  return place;
}

affine voxel_places(const header& file) {
  affine place;
  if (file.has_matrix()) {
    for (int i = 0; i < 12; ++i) place.row[i / 4][i % 4] = file.number<float>(280 + 4 * i);
  } else if (file.has_quaternion()) {
    place = from_quaternion(file);
  } else {
    // Nothing is said: as our own axes lie; the older format runs from right to left and from back to front.
    for (int i = 0; i < 3; ++i)
      place.row[i][i] = file.edge(i + 1) * (i == 0 || (i == 1 && file.nifti()) ? -1 : 1);
  }
  return place;
}

void write_placement(const header& file, volume_stream& volume) {
  const affine place = voxel_places(file);
  const int unit = file.nifti() ? file.number<uint8_t>(123) & 7 : 0;
  const double length = unit == 1 ? 1000 : 1;  // metres become millimetres
  // The program's x runs to the left and its y to the back.
  constexpr int sign[] = {-1, -1, 1};
  double turn[9], offset[3], scale[3];
  for (int axis = 0; axis < 3; ++axis) {
    const double* const column = &place.row[0][axis];
    const double edge = std::hypot(column[0], column[4], column[8]);
    const bool known = std::isfinite(edge) && edge > 0;
    scale[axis] = known ? edge * length : 1;
    for (int i = 0; i < 3; ++i) turn[3 * axis + i] = known ? sign[i] * place.row[i][axis] / edge : axis == i;
    offset[axis] = sign[axis] * place.row[axis][3] * length;
  }
  volume.placement(turn, offset, scale, unit == 3 ? "um" : "mm");
  if (!file.has_matrix() && !file.has_quaternion()) volume.unknown_sides();
}

voxel_form form_of_voxels(int code, bool swapped) {
  const struct {
    int code;
    number_type type;
    int samples = 1;
  } types[] = {{2, number_type::u8},     {4, number_type::s16},    {8, number_type::s32},
               {16, number_type::f32},   {64, number_type::f64},   {128, number_type::u8, 3},
               {256, number_type::s8},   {512, number_type::u16},  {768, number_type::u32},
               {1024, number_type::s64}, {1280, number_type::u64}, {2304, number_type::u8, 4}};
  for (const auto& known : types)
    if (known.code == code) return {{known.type, swapped}, known.samples};
  throw std::runtime_error("voxels of type " + std::to_string(code) + " cannot be read");
}

// The stream at the first voxel.
FILE* open_voxels(const header& file) {
  const double start = file.number<float>(108);
  const auto first = start > 0 && start < 1e9 ? static_cast<size_t>(start) : 0;
  if (file.single_file()) {
    skip_bytes(stdin, std::max<size_t>(first, header_size + 4) - header_size);
    return stdin;
  }
  std::string path = input_path();
  path.replace(path.size() - 4, 4, path.ends_with(".HDR") ? ".IMG" : ".img");
  FILE* const data = open_data_file(path);
  skip_bytes(data, first);
  return data;
}

void convert(bool refer) {
  const header file(read_bytes(stdin, header_size));
  std::vector<int64_t> sizes;
  for (int i = 1; i <= file.dimensions(); ++i)
    sizes.push_back(std::max<int64_t>(file.number<int16_t>(40 + 2 * i), 0));
  // Some writers leave the sizes of unused dimensions at 0.
  while (sizes.size() > 3 && sizes.back() == 0) sizes.pop_back();
  const size_t voxels = checked_count(sizes);

  const voxel_form form = form_of_voxels(file.number<int16_t>(70), file.swapped());
  const file_bytes data(open_voxels(file), voxels * form.size());

  volume_stream volume(sizes);
  write_placement(file, volume);
  const grey_scale scale = {file.nifti() ? file.number<float>(112) : 0, file.number<float>(116)};
  write_voxels(volume, data, form, scale, refer);
}

}  // namespace

int main(int argc, char** argv) {
  return run_tool("mirel_analyze_to_3d32", [&] { convert(may_refer(argc, argv)); });
}
