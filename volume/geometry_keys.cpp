// Placement and grey scaling of a volume, from and to the metadata that files carry.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <functional>
#include <initializer_list>
#include <mutex>
#include <span>
#include <string>

#include "core/file_numbers.h"
#include "core/tokenise.h"
#include "volume/field_storage.h"
#include "volume/metadata_table.h"
#include "volume/placement.h"

// Small vectors.

static double dot(const double* a, const double* b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

static void cross(const double* a, const double* b, double* result) {
  for (int i = 0; i < 3; ++i) {
    const int j = (i + 1) % 3;
    const int k = (i + 2) % 3;
    result[i] = a[j] * b[k] - a[k] * b[j];
  }
}

// Returns the length that the vector had. One without direction becomes (1, 0, 0).
static double normalize(double* v) {
  const double length = std::sqrt(dot(v, v));
  for (int i = 0; i < 3; ++i) v[i] = length > 0 ? v[i] / length : i == 0;
  return length;
}

static void remove_part_along(double* v, const double* direction) {
  const double part = dot(v, direction);
  for (int i = 0; i < 3; ++i) v[i] -= part * direction[i];
}

static void orthonormalize(double* rows) {
  normalize(rows);
  remove_part_along(rows + 3, rows);
  normalize(rows + 3);
  remove_part_along(rows + 6, rows);
  remove_part_along(rows + 6, rows + 3);
  normalize(rows + 6);
}

static bool is_rotation(const double* rows) {
  double normal[3];
  cross(rows, rows + 3, normal);
  const double determinant = std::fabs(dot(normal, rows + 6));
  return determinant >= 0.99 && determinant <= 1.01;
}

static constexpr double identity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

// Texts of keys.

template <size_t Size>
static void read_word(const char* text, char (&word)[Size]) {
  char* cursor = const_cast<char*>(text);  // only read
  parse_getstring(&cursor, word, Size, nullptr);
}

// Several numbers with blanks between them, or nothing.
template <size_t Size>
static bool read_numbers(const char* text, double (&numbers)[Size]) {
  double read[Size];
  char* cursor = const_cast<char*>(text);  // only read
  for (double& number : read) {
    if (parse_getdouble(&cursor, &number) != 0 || !std::isfinite(number)) return false;
  }
  std::copy_n(read, Size, numbers);
  return true;
}

template <size_t Size>
static void write_word(const char* word, char (&to)[Size]) {
  snprintf(to, Size, "%s", word);
}

// Six decimals, or more digits where these would lose the number.
static std::string number_text(double number) {
  std::string text = std::to_string(number);
  if (std::fabs(std::strtod(text.c_str(), nullptr) - number) <= 1e-6 * std::fabs(number)) return text;
  char precise[32];
  snprintf(precise, sizeof precise, "%.12g", number);
  return precise;
}

static std::string text_of(const char* separator, const double* numbers, int count) {
  std::string text;
  for (int i = 0; i < count; ++i) text += (i > 0 ? separator : "") + number_text(numbers[i]);
  return text;
}

// The DICOM rules.

namespace {

class dicom_geometry {
 public:
  explicit dicom_geometry(voxelfield& volume) : volume_(volume), store_(*volume.metadata) {}

  // Returns whether the attributes tell the directions of rows and columns.
  bool read();
  void read_grey_unit(char (&unit)[sizeof volume_metadata::hu_unit]) const;
  bool has_slice_direction() const { return has_slice_direction_; }

 private:
  const char* text(const char* attribute, const ef_vector* slice = nullptr) const;
  int numbers(const char* attribute, std::span<double> values, const ef_vector* slice = nullptr) const;

  void read_aspect_ratio();
  void read_spacing();
  void read_positions();
  void read_directions();
  void read_greys();
  const char* usual_grey_unit() const;

  voxelfield& volume_;
  volume_metadata& store_;
  bool has_orientation_ = false;
  bool has_slice_direction_ = false;
};

// A variable whose name starts with two asterisks goes before the plain one.
const char* dicom_geometry::text(const char* attribute, const ef_vector* slice) const {
  char name[64];
  for (const char* prefix : {"**", ""}) {
    snprintf(name, sizeof name, "%sDicom/%s*", prefix, attribute);
    volume_metadata_value* value = nullptr;
    if (volume_metadata_get_var_byname(&store_, name, slice, 0, 0, nullptr, &value) == 0 && value->text) {
      return value->text;
    }
  }
  return nullptr;
}

int dicom_geometry::numbers(const char* attribute, std::span<double> values, const ef_vector* slice) const {
  return read_number_list(text(attribute, slice), values);
}

void dicom_geometry::read_aspect_ratio() {
  double ratio[2];  // vertical, horizontal
  const int count = numbers("(0028,0034)", ratio);
  if (count == 0) return;
  volume_.scale[1] = ratio[0];
  if (count == 2) volume_.scale[0] = ratio[1];
  const double length = std::sqrt(dot(volume_.scale, volume_.scale));
  if (length == 0) volume_.scale[0] = 1;
  for (double& edge : volume_.scale) edge /= length == 0 ? 1 : length;
}

void dicom_geometry::read_spacing() {
  const struct {
    const char* attribute;
    const char* frame_of_reference;
  } planes[] = {{"(0018,2010)", "NSPS"}, {"(0018,1164)", "IPS"}, {"(0028,0030)", ""}};
  for (const auto& plane : planes) {
    double spacing[2];  // between rows, between columns
    const int count = numbers(plane.attribute, spacing);
    if (count > 0) store_.physicalsize[1] = spacing[0];
    if (count == 2) {
      store_.physicalsize[0] = spacing[1];
      std::copy_n(store_.physicalsize, 2, volume_.scale);
    }
    // Spacing in the patient says so even when it is incomplete.
    if (count == 2 || (!*plane.frame_of_reference && text(plane.attribute))) {
      write_word("mm", store_.physicalsize_unit);
      write_word(plane.frame_of_reference, store_.physicalsize_for);
    }
  }
  for (const char* attribute : {"(0018,0050)", "(0018,0088)"}) {  // slice thickness, better: distance
    double depth = 0;
    if (numbers(attribute, {&depth, 1}) == 1) store_.physicalsize[2] = volume_.scale[2] = depth;
  }
}

void dicom_geometry::read_positions() {
  ef_vector slice = ef_vector_all(-1);
  slice[2] = 0;
  double first[3];
  if (numbers("(0020,0032)", first, &slice) != 3) return;
  std::copy_n(first, 3, volume_.offset);
  if (volume_.size[2] < 2) return;

  slice[2] = volume_.size[2] - 1;
  double step[3];
  if (numbers("(0020,0032)", step, &slice) != 3) return;
  for (int i = 0; i < 3; ++i) step[i] = (step[i] - first[i]) / slice[2];
  // Pictures of one place, taken one after the other, keep their thickness.
  const double distance = normalize(step);
  if (distance == 0) return;
  store_.physicalsize[2] = volume_.scale[2] = distance;
  std::copy_n(step, 3, volume_.orientation + 6);
  has_slice_direction_ = true;
}

void dicom_geometry::read_directions() {
  const struct {
    char letter;
    double direction[3];
  } sides[] = {{'L', {1, 0, 0}},  {'R', {-1, 0, 0}}, {'P', {0, 1, 0}},
               {'A', {0, -1, 0}}, {'H', {0, 0, 1}},  {'F', {0, 0, -1}}};
  const auto read_side = [&](char letter, double* row) {
    for (const auto& side : sides) {
      if (side.letter == letter) return std::copy_n(side.direction, 3, row), true;
    }
    return false;
  };
  double* const rows = volume_.orientation;
  if (const char* letters = text("(0020,0020)")) {
    has_orientation_ = read_side(letters[0], rows) && letters[1] == '\\' && read_side(letters[2], rows + 3);
  }
  double directions[6];
  if (numbers("(0020,0037)", directions) == 6) {
    std::copy_n(directions, 6, rows);
    has_orientation_ = true;
  }
  double normal[3];
  cross(rows, rows + 3, normal);
  // When nothing tells of rows and columns, slices may seem to go on within their own plane.
  constexpr double least = 0.1;
  if (volume_.size[2] < 2 || std::fabs(dot(normal, rows + 6)) < least) {
    std::copy_n(normal, 3, rows + 6);
    has_slice_direction_ = false;
  }
}

// Hounsfield units are for the ordinary pictures of a CT, not for derived ones or overviews.
const char* dicom_geometry::usual_grey_unit() const {
  const char* modality = text("(0008,0060)");
  if (!modality || strcmp(modality, "CT") != 0) return "US";
  const char* frame_type = text("(0008,9007)");
  if (!frame_type) return "HU";
  if (strncmp(frame_type, "ORIGINAL", 8) != 0) return "US";
  const char* part = strchr(frame_type, '\\');
  if (part) part = strchr(part + 1, '\\');
  return part && strncmp(part + 1, "LOCALIZER", 9) == 0 ? "US" : "HU";
}

void dicom_geometry::read_grey_unit(char (&unit)[sizeof volume_metadata::hu_unit]) const {
  write_word(usual_grey_unit(), unit);
  for (const char* attribute : {"(0028,1054)", "(0054,1001)"}) read_word(text(attribute), unit);
}

void dicom_geometry::read_greys() {
  numbers("(0028,1052)", {&store_.hu_offset, 1});
  numbers("(0028,1053)", {&store_.hu_factor, 1});
  read_grey_unit(store_.hu_unit);

  const char* interpretation = text("(0028,0004)");
  volume_.flags &= ~VOL_INVERTED;
  if (interpretation && strcmp(interpretation, "MONOCHROME1") == 0) volume_.flags |= VOL_INVERTED;

  double centre = 0;
  double width = 200;
  numbers("(0028,1050)", {&centre, 1});
  numbers("(0028,1051)", {&width, 1});
  const grey_window window = grey_window::around(centre, width);
  store_.gwindow_min = window.lowest;
  store_.gwindow_max = window.highest;
}

bool dicom_geometry::read() {
  read_aspect_ratio();
  read_spacing();
  std::copy_n(identity, 9, volume_.turn);
  std::copy_n(identity, 9, volume_.orientation);
  volume_.orientation[8] = 0;  // no slice direction yet
  read_positions();
  read_directions();
  read_greys();
  read_word(text("(0020,0052)"), volume_.FrameOfReference);
  return has_orientation_;
}

}  // namespace

// The system's own keys.

static void read_own_keys(voxelfield& volume) {
  volume_metadata& store = *volume.metadata;
  const auto text = [&](const char* name) {
    const char* value = nullptr;
    volume_metadata_get_var_byname_old(&store, name, &value);
    return value;
  };
  for (const char* name : {"Voxel/Physicalsize", "Image/Physicalsize"}) {
    if (read_numbers(text(name), store.physicalsize)) std::copy_n(store.physicalsize, 3, volume.scale);
  }
  read_word(text("Image/PhysicalsizeUnit"), store.physicalsize_unit);
  read_word(text("Image/PhysicalsizeFoR"), store.physicalsize_for);
  read_numbers(text("Image/Offset"), volume.offset);
  read_numbers(text("Image/Scale"), volume.scale);
  double angles[3];
  if (read_numbers(text("Image/Turn_Euler"), angles)) {
    euler_to_tmatrix(angles[0], angles[1], angles[2], volume.turn);
  }
  read_numbers(text("Image/TurnMatrix"), volume.turn);
  read_word(text("Image/FrameOfReference"), volume.FrameOfReference);
}

// Makes the orientation three directions at right angles. `has_rows`: its rows 0 and 1 come from the picture.
static void settle_orientation(voxelfield& volume, bool has_rows, bool has_slice_direction) {
  double* const rows = volume.orientation;
  if (!has_rows) std::copy_n(volume.turn, 9, rows);
  if (has_slice_direction) return;
  if (has_rows) {
    // The turn only tells to which side of the picture the slices go on. Where it lies in the picture's
    // plane, as for a single sagittal or coronal slice, rows and columns decide.
    double* const normal = rows + 6;
    cross(rows, rows + 3, normal);
    if (dot(normal, volume.turn + 6) < -0.001) std::transform(normal, normal + 3, normal, std::negate<>());
  }
  orthonormalize(rows);
  if (is_rotation(rows)) return;
  fprintf(stderr, "pcsmat combined irregularly, switching it to turnmat.\n");
  std::copy_n(volume.turn, 9, rows);
  if (is_rotation(rows)) return;
  fprintf(stderr, "turnmat also irregular, going to identity.\n");
  std::copy_n(identity, 9, rows);
}

// Where the first voxel lies in the patient, of volumes that lie elsewhere in the world.
static const char patient_place[] = "Image/PatientOffset";
// Its axes there. The positions of the slices do not tell once some were added, or x became z.
static const char patient_axes[] = "Image/PatientAxes";

int voxel_getfromvars(voxelfield* volume, int flags) {
  if (!volume || !volume->metadata) return 1;
  dicom_geometry dicom(*volume);
  const bool has_rows = flags & 1 && dicom.read();
  if (flags & 2) {
    read_own_keys(*volume);
    settle_orientation(*volume, has_rows, dicom.has_slice_direction());
    read_numbers(metadata_text(volume->metadata, patient_axes), volume->orientation);
  }
  // Slices with a position may be cut off later, or leave none to those that are made of them.
  volume->has_orientation = *metadata_text(volume->metadata, "Dicom/(0020,0032)*") ||
                            *metadata_text(volume->metadata, patient_axes);
  double place[3];
  std::copy_n(volume->offset, 3, place);
  if (flags & 2) read_numbers(metadata_text(volume->metadata, patient_place), place);
  volume_set_patient_place(volume, vector_of(place));
  voxel_make_matrix(volume);
  return 0;
}

// Pictures that are none of DICOM lie as they say themselves, unless their converter found nothing about it.
static bool tells_sides(const volume_metadata* store) {
  return strcmp(metadata_text(store, "Image/PatientSides"), "unknown") != 0 &&
         (!*metadata_text(store, "Dicom/(0008,0016)*") || *metadata_text(store, "Dicom/(0020,0037)*"));
}

int voxel_settovars(voxelfield* volume) {
  if (!volume || !volume->metadata) return 1;
  volume_metadata* store = volume->metadata;
  const auto set = [&](const char* name, const std::string& text) {
    volume_metadata_set_var(store, name, text.c_str(), nullptr);
  };
  const auto set_attribute = [&](const std::string& key, const char* title, const std::string& text) {
    const auto exists = [&](const std::string& name) {
      return volume_metadata_get_var_byname_old(store, name.c_str(), nullptr) == 0;
    };
    const std::string any = key + "*", first = "**" + any;
    // What is read first is enough: the other one tells what the slices have in the files that they came
    // from.
    set((exists(first) ? first : exists(any) ? any : key + title).c_str(), text);
  };
  volume_metadata_erase_var(store, "Voxel/Physicalsize");
  set("Image/Physicalsize", text_of(" ", store->physicalsize, 3));
  set("Image/PhysicalsizeUnit", store->physicalsize_unit);
  set("Image/PhysicalsizeFoR", store->physicalsize_for);
  set("Image/Offset", text_of(" ", volume->offset, 3));
  const vector3 offset = vector_of(volume->offset), place = world_to_patient(*volume)(offset);
  if (length(place - offset) > 1e-5) {
    const double numbers[] = {place.x, place.y, place.z};
    set(patient_place, text_of(" ", numbers, 3));
  } else {
    volume_metadata_erase_var(store, patient_place);
  }
  if (volume->has_orientation)
    set(patient_axes, text_of(" ", volume->orientation, 9));
  else
    volume_metadata_erase_var(store, patient_axes);
  set("Image/Scale", text_of(" ", volume->scale, 3));
  set("Image/TurnMatrix", text_of(" ", volume->turn, 9));
  set("Image/FrameOfReference", volume->FrameOfReference);
  set("Volume/OID", volume->series_uid);
  if (volume->type == VOL_NORMRGB)
    set("Image/Colours", "directions");
  else
    volume_metadata_erase_var(store, "Image/Colours");
  // Before they are loaded, slices may have scales of their own only.
  const auto differs = [&](const char* name) {
    volume_metadata_var* var = nullptr;
    return volume_metadata_get_var_byname(store, name, nullptr, 0, 0, &var, nullptr) == 0 && var->count > 1;
  };
  if (differs("Dicom/(0028,1052)*") || differs("Dicom/(0028,1053)*"))
    volume_set_scale(volume, {store->hu_factor, store->hu_offset});
  set_attribute("Dicom/(0028,1052)", "RescaleIntercept", text_of("", &store->hu_offset, 1));
  set_attribute("Dicom/(0028,1053)", "RescaleSlope", text_of("", &store->hu_factor, 1));
  char told[sizeof store->hu_unit];
  dicom_geometry(*volume).read_grey_unit(told);
  if (strcmp(told, store->hu_unit) != 0)  // scripts and maps count in units of their own
    set_attribute("Dicom/(0054,1001)", "Units", '"' + std::string(store->hu_unit) + '"');
  if (tells_sides(store))  // else they would be made up
    set_attribute("Dicom/(0020,0037)", "ImageOrientationPatient", text_of("\\", volume->orientation, 6));
  return 0;
}

grey_scale volume_scale(const voxelfield& volume) {
  return voxel_hasHU(&volume) ? grey_scale{volume.metadata->hu_factor, volume.metadata->hu_offset}
                              : grey_scale();
}

const extrafield* volume_greys(const voxelfield& volume) {
  extrafield* fields = volume.fields;
  const extrafield* const greys = extrafield_get_byname(&fields, "Norm");
  return greys && greys->type == EF_U16 && greys->size == volume.size ? greys : nullptr;
}

number_range volume_numbers(const voxelfield& volume) {
  const extrafield* const field = volume_greys(volume);
  uint16_t least = UINT16_MAX, most = 0;
  std::mutex lock;
  for_each_run(*field, [&](size_t plane, size_t first, size_t count) {
    const std::span greys(field->plane<uint16_t>(plane) + first, count);
    uint16_t low = UINT16_MAX, high = 0;
    for (const uint16_t grey : greys) low = std::min(low, grey), high = std::max(high, grey);
    const std::lock_guard guard(lock);
    least = std::min(least, low);
    most = std::max(most, high);
  });
  const grey_scale scale = volume_scale(volume);
  const auto [lowest, highest] = std::minmax({scale.number(least), scale.number(most)});
  return {lowest, highest, scale.slope == 1 && scale.intercept == std::round(scale.intercept)};
}

void volume_rescale(voxelfield* volume, const ef_vector& position, const ef_vector& size,
                    const grey_scale& from, const grey_scale& to) {
  const extrafield* const field = volume_greys(*volume);
  if (!field || from == to) return;
  const field_layout layout(*field);
  const size_t first_plane = layout.plane(position), first_element = layout.element(position);
  const size_t rows = box_walk::count(size, 1, 8);
  walk_box(size, 1, 8, 0, rows, rows * size[0] * sizeof(uint16_t), [&](const ef_vector& row, size_t) {
    uint16_t* const greys =
        field->plane<uint16_t>(first_plane + layout.plane(row)) + first_element + layout.element(row);
    std::transform(greys, greys + size[0], greys, grey_coder(from, to));
  });
}

void volume_set_scale(voxelfield* volume, const grey_scale& scale) {
  const auto set = [&](const char* name, double number) {
    char text[32];
    snprintf(text, sizeof text, "%.12g", number);
    volume_metadata_erase_var(volume->metadata, name);
    volume_metadata_set_var(volume->metadata, name, text, nullptr);
  };
  set("**Dicom/(0028,1052)RescaleIntercept", scale.intercept);
  set("**Dicom/(0028,1053)RescaleSlope", scale.slope);
  volume->metadata->hu_offset = scale.intercept;
  volume->metadata->hu_factor = scale.slope;
}

void settle_scale(volume_metadata* store) {
  for (const std::string key : {"Dicom/(0028,1052)RescaleIntercept", "Dicom/(0028,1053)RescaleSlope"}) {
    const std::string any = key.substr(0, key.find(')') + 1) + "*", first = "**" + any;
    const std::string scale = metadata_text(store, first.c_str());
    if (scale.empty()) continue;
    for (const std::string& name : {first, any})
      while (volume_metadata_erase_var(store, name.c_str()) == 0) continue;
    volume_metadata_set_var(store, key.c_str(), scale.c_str(), nullptr);
  }
}

int voxel_hasHU(const voxelfield* volume) {
  return volume && volume->metadata && volume->metadata->hu_factor != 0;
}

const char* voxel_HU_Unitname(const voxelfield* volume) {
  return volume && volume->metadata ? volume->metadata->hu_unit : "US";
}

bool volume_has_sides(const voxelfield& volume) {
  const volume_metadata* const store = volume.metadata;
  return store && strcmp(store->physicalsize_unit, "px") != 0 && tells_sides(store);
}
