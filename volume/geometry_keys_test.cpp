#include <doctest/doctest.h>

#include <initializer_list>
#include <string>
#include <utility>

#include "volume/metadata.h"
#include "volume/placement.h"

namespace {

constexpr int dicom_rules = 1;
constexpr int own_keys = 2;

// A record with metadata and no voxels. Keys may name a slice: "0020,0032[39]" is that attribute for
// slice 39.
class geometry {
 public:
  explicit geometry(int slices = 1) {
    volume.size = ef_vector_all(1);
    volume.size[2] = slices;
    volume.metadata = &store;
    for (double& edge : volume.scale) edge = 1;
    for (int i = 0; i < 9; ++i) volume.turn[i] = i % 4 == 0;
  }
  ~geometry() { volume_metadata_destroy(&store); }
  geometry(const geometry&) = delete;
  geometry& operator=(const geometry&) = delete;

  void read(int flags, std::initializer_list<std::pair<std::string, std::string>> keys) {
    for (const auto& [key, text] : keys) {
      const size_t bracket = key.find('[');
      ef_vector slice = ef_vector_all(-1);
      if (bracket != key.npos) slice[2] = std::stoi(key.substr(bracket + 1));
      std::string name = key.substr(0, bracket);
      if (name.find('/') == name.npos) name = "Dicom/(" + name + ")Attribute";
      volume_metadata_set_var(&store, name.c_str(), text.c_str(), &slice);
    }
    CHECK(voxel_getfromvars(&volume, flags) == 0);
  }
  static std::string text(const double* numbers, int count) {
    std::string result;
    for (int i = 0; i < count; ++i) {
      char number[64];
      snprintf(number, sizeof number, "%s%g", i ? " " : "", numbers[i] + 0.0);
      result += number;
    }
    return result;
  }
  std::string size() const {
    return text(store.physicalsize, 3) + store.physicalsize_unit + store.physicalsize_for;
  }
  std::string normal() const { return text(volume.orientation + 6, 3); }
  std::string value(const std::string& name) const {
    const char* found = "-";
    volume_metadata_get_var_byname_old(&store, name.c_str(), &found);
    return found;
  }

  volume_metadata store;
  voxelfield volume{};
};

}  // namespace

TEST_CASE("geometry of a CT series") {
  geometry g(40);
  g.read(dicom_rules | own_keys, {{"0008,0060", "CT"},
                                  {"0008,9007", "ORIGINAL\\PRIMARY\\AXIAL"},
                                  {"0018,0050", "5"},
                                  {"0020,0032[0]", "-120\\-110\\0"},
                                  {"0020,0032[39]", "-120\\-110\\-97.5"},
                                  {"0020,0037", "1\\0\\0\\0\\1\\0"},
                                  {"0020,0052", "1.2.3.4"},
                                  {"0028,0004", "MONOCHROME2"},
                                  {"0028,0030", "0.7\\0.6"},
                                  {"0028,1050", "40\\300"},
                                  {"0028,1051", "400\\1500"},
                                  {"0028,1052", "-1024"},
                                  {"0028,1053", "1"}});
  CHECK(g.size() == "0.6 0.7 2.5mm");
  CHECK(g.text(g.volume.scale, 3) == "0.6 0.7 2.5");
  CHECK(g.text(g.volume.offset, 3) == "-120 -110 0");
  CHECK(g.text(g.volume.orientation, 9) == "1 0 0 0 1 0 0 0 -1");
  CHECK(g.text(g.volume.v2w, 9) == "0.6 0 0 0 0.7 0 0 0 2.5");
  CHECK(g.text(&g.store.hu_offset, 1) + g.store.hu_unit == "-1024HU");
  CHECK(g.text(&g.store.gwindow_min, 2) == "-160 239");
  CHECK(std::string(g.volume.FrameOfReference) == "1.2.3.4");
  CHECK(voxel_hasHU(&g.volume) == 1);
}

// Single pictures: the normal comes from rows and columns, whichever way they lie.
TEST_CASE("orientation of single pictures") {
  const struct {
    std::string attribute, text, orientation;
  } cases[] = {
      {"0020,0037", "1\\0\\0\\0\\1\\0", "1 0 0 0 1 0 0 0 1"},
      {"0020,0037", "0\\1\\0\\0\\0\\-1", "0 1 0 0 0 -1 -1 0 0"},            // sagittal
      {"0020,0037", "1\\0\\0\\0\\0\\-1", "1 0 0 0 0 -1 0 1 0"},             // coronal
      {"0020,0037", "1\\0\\0\\0\\0.6\\0.8", "1 0 0 0 0.6 0.8 0 -0.8 0.6"},  // oblique
      {"0020,0020", "L\\F", "1 0 0 0 0 -1 0 1 0"},
      {"0020,0020", "L", "1 0 0 0 1 0 0 0 1"},
      {"0020,0020", "L\\x", "1 0 0 0 1 0 0 0 1"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    geometry g;
    g.read(dicom_rules | own_keys, {{c.attribute, c.text}});
    CHECK(g.text(g.volume.orientation, 9) == c.orientation);
  }
}

TEST_CASE("voxel size from DICOM attributes") {
  const struct {
    std::initializer_list<std::pair<std::string, std::string>> keys;
    std::string size, scale;
  } cases[] = {
      {{{"0028,0030", "0.7"}}, "0 0.7 0mm", "1 1 1"},
      {{{"0028,0030", "0.7 \\ 0.6"}, {"0018,0088", "3"}, {"0018,0050", "2"}}, "0.6 0.7 3mm", "0.6 0.7 3"},
      {{{"0028,0030", "0.7\\0.7"}, {"**Dicom/(0028,0030)x", "0.5\\0.5"}}, "0.5 0.5 0mm", "0.5 0.5 1"},
      {{{"0018,1164", "0.2\\0.1"}}, "0.1 0.2 0mmIPS", "0.1 0.2 1"},
      {{{"0018,2010", "0.2\\0.1"}, {"0018,1164", "0.4"}}, "0.1 0.4 0mmNSPS", "0.1 0.2 1"},
      {{{"0028,0034", "3\\4"}, {"Image/Scale", "9 9"}}, "0 0 0AU", "0.784465 0.588348 0.196116"},
      {{{"0028,0030", "nan\\1"}}, "0 0 0mm", "1 1 1"},
  };
  for (const auto& c : cases) {
    geometry g;
    g.read(dicom_rules | own_keys, c.keys);
    CHECK(g.size() == c.size);
    CHECK(g.text(g.volume.scale, 3) == c.scale);
  }
}

TEST_CASE("pictures of one place keep their thickness") {
  geometry g(2);
  g.read(dicom_rules, {{"0018,0050", "5"}, {"0020,0032", "1\\2\\3"}});
  CHECK(g.text(g.volume.scale, 3) == "1 1 5");
  CHECK(g.normal() == "0 0 1");
}

TEST_CASE("slices do not go on within their own plane") {
  geometry g(2);
  g.read(dicom_rules, {{"0020,0032[0]", "0\\0\\0"}, {"0020,0032[1]", "-3\\0\\0"}});
  CHECK(g.text(g.volume.scale, 3) == "1 1 3");
  CHECK(g.normal() == "0 0 1");
}

TEST_CASE("grey units") {
  const struct {
    std::string modality, frame_type, unit;
  } cases[] = {
      {"CT", "", "HU"},
      {"CT ", "", "US"},
      {"MR", "ORIGINAL\\PRIMARY\\AXIAL", "US"},
      {"CT", "ORIGINAL\\PRIMARY\\AXIAL", "HU"},
      {"CT", "ORIGINAL\\PRIMARY", "HU"},
      {"CT", "ORIGINAL\\PRIMARY\\LOCALIZER", "US"},
      {"CT", "DERIVED\\SECONDARY\\MPR", "US"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.frame_type);
    geometry g;
    g.read(dicom_rules, {{"0008,0060", c.modality}});
    if (!c.frame_type.empty()) g.read(dicom_rules, {{"0008,9007", c.frame_type}});
    CHECK(std::string(voxel_HU_Unitname(&g.volume)) == c.unit);
    g.read(dicom_rules, {{"0054,1001", "\"BQML per s\" x"}, {"0028,0004", "MONOCHROME1"}});
    CHECK(std::string(voxel_HU_Unitname(&g.volume)) == "BQML per s");
    CHECK(g.volume.flags == VOL_INVERTED);
  }
  CHECK(std::string(voxel_HU_Unitname(nullptr)) == "US");
}

TEST_CASE("orientation from the turn") {
  const struct {
    std::string turn, orientation;
  } cases[] = {
      {"0 1 0 -1 0 0 0 0 1", "0 1 0 -1 0 0 0 0 1"},
      {"2 0 0 0 1 0 0 0 1", "1 0 0 0 1 0 0 0 1"},
      {"1 0 0 0 1 0 1 0 0", "1 0 0 0 1 0 0 0 1"},  // irregular
  };
  for (const auto& c : cases) {
    geometry g;
    g.read(own_keys, {{"Image/TurnMatrix", c.turn}, {"Image/Scale", "0.5 0.5 2"}});
    CHECK(g.text(g.volume.orientation, 9) == c.orientation);
    CHECK(g.text(g.volume.scale, 3) == "0.5 0.5 2");
  }
}

TEST_CASE("saving makes up no sides") {
  const struct {
    std::initializer_list<std::pair<std::string, std::string>> keys;
    bool known;
  } cases[] = {
      {{{"0008,0016", "X-ray"}, {"0018,1164", "0.2\\0.2"}}, false},
      {{{"0008,0016", "CT"}, {"0028,0030", "1\\1"}, {"0020,0037", "0\\1\\0\\0\\0\\-1"}}, true},
      {{{"Image/PhysicalsizeUnit", "px"}}, false},
      {{{"Image/PhysicalsizeUnit", "mm"}}, true},
  };
  for (const auto& c : cases) {
    CAPTURE(c.keys.begin()->second);
    geometry g;
    g.read(dicom_rules | own_keys, c.keys);
    CHECK(volume_has_sides(g.volume) == c.known);
    voxel_settovars(&g.volume);
    CHECK(volume_has_sides(g.volume) == c.known);
  }
}

TEST_CASE("geometry survives its keys") {
  geometry g(3);
  g.read(dicom_rules | own_keys, {{"0028,0030", "0.75\\0.5"},
                                  {"0028,1053", "2"},
                                  {"0020,0037", "0\\1\\0\\0\\0\\-1"},
                                  {"Image/Offset", "1 -2 3.5"},
                                  {"Image/TurnMatrix", "0 1 0 -1 0 0 0 0 1"},
                                  {"Voxel/Physicalsize", "0.5 0.75 4"}});
  const std::string uid(64, '1');
  uid.copy(g.volume.FrameOfReference, 64);
  g.store.hu_factor = 3;
  std::string("g / ml").copy(g.store.hu_unit, sizeof g.store.hu_unit);
  CHECK(voxel_settovars(&g.volume) == 0);
  CHECK(g.value("Voxel/Physicalsize") == "-");
  CHECK(g.value("Image/Physicalsize") == "0.500000 0.750000 4.000000");
  CHECK(g.value("Dicom/(0028,1053)Attribute") == "3.000000");
  CHECK(g.value("Dicom/(0028,1053)RescaleSlope") == "-");
  CHECK(g.value("Dicom/(0028,1052)RescaleIntercept") == "0.000000");

  geometry copy(3);
  volume_metadata_copy(&copy.store, &g.store, nullptr, nullptr, nullptr, nullptr);
  copy.read(dicom_rules | own_keys, {});
  CHECK(copy.size() == g.size());
  CHECK(copy.text(copy.volume.turn, 9) == g.text(g.volume.turn, 9));
  CHECK(copy.text(copy.volume.offset, 3) == "1 -2 3.5");
  CHECK(copy.text(copy.volume.orientation, 9) == g.text(g.volume.orientation, 9));
  CHECK(copy.text(&copy.store.hu_factor, 1) == "3");
  CHECK(std::string(copy.store.hu_unit) == "g / ml");
  CHECK(copy.volume.FrameOfReference == uid);
}
