#include "files/volume_files.h"

#include <stdlib.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <numeric>

#include "core/big_memory.h"
#include "core/global_state.h"
#include "core/process.h"
#include "files/slices.h"
#include "tests/support/temporary_file.h"
#include "view/view.h"
#include "volume/elements.h"
#include "volume/sets.h"
#include "volume/volume_testing.h"
#include "volume/voxels.h"

namespace {

using std::string_literals::operator""s;

struct file_world : volume_world, temporary_folder {
  file_world() {
    signal(SIGPIPE, SIG_IGN);
    sets_init();
    global_config.threads = 3;
  }
  ~file_world() { global_config.threads = 0; }
};

int load(const std::string& path, int mode = LOAD_NEW) {
  return voxel_load_autodetect(curvoxelfield, nullptr, path.c_str(), 0, mode);
}

int merge(const std::string& path) { return voxel_merge_autodetect(curvoxelfield, nullptr, path.c_str()); }

int save(const std::string& path, int options = 0) {
  return voxel_save_scenery_3D(curvoxelfield, nullptr, path.c_str(), options);
}

template <class T>
std::vector<T> values(const char* name) {
  const extrafield* const field = field_of(curvoxelfield, name);
  std::vector<T> all;
  for (size_t plane = 0; plane < field->plane_count; ++plane) {
    all.insert(all.end(), field->plane<T>(plane), field->plane<T>(plane) + field->plane_elements);
  }
  return all;
}

// Values that differ from voxel to voxel and from field to field.
void fill(voxelfield* volume) {
  for_each_block(*volume, [&](const ef_vector& position, size_t plane) {
    const auto norm = volume_block<uint16_t>(volume, "Norm", position);
    const auto classes = volume_block<uint8_t>(volume, "Class", position);
    const auto depth = volume_block<uint8_t>(volume, "Depth", position);
    REQUIRE((norm && classes && depth));
    for (size_t i = 0; i < norm.size(); ++i) {
      const size_t n = i + plane * norm.size();
      norm.data[i] = static_cast<uint16_t>(n * 257 + 3);
      classes.data[i] = static_cast<uint8_t>(n * 7);
      depth.data[i] = static_cast<uint8_t>(n * 13 + 1);
    }
  });
}

std::span<const uint8_t> voxels_of(const char* name) {
  return plane_elements<uint8_t>(*field_of(curvoxelfield, name), 0);
}

std::string meta(const char* name) {
  const char* text = "(none)";
  volume_metadata_get_var_byname_old(curvoxelfield->metadata, name, &text);
  return text;
}

void set_meta(const char* name, const std::string& text, const ef_vector& slice = ef_vector_all(-1)) {
  volume_metadata_set_var(curvoxelfield->metadata, name, text.c_str(), &slice);
}

}  // namespace

TEST_CASE("volumes come back as they were saved") {
  const struct {
    std::string name;
    ef_vector size;
  } cases[] = {
      {"a.3d32", sizes(2, 3, 4)},
      {"big.3d32", sizes(301, 67, 41)},
      {"series.nd32", sizes(5, 4, 3, 6)},
      {"packed.3d32.gz", sizes(301, 67, 11)},
      {"packed.nd32.bz2", sizes(7, 1, 1, 2)},
  };
  const file_world world;
  for (const auto& c : cases) {
    CAPTURE(c.name);
    make_volume("Main", c.size);
    fill(curvoxelfield);
    curvoxelfield->scale[2] = 2.5;
    curvoxelfield->offset[0] = -7;
    set_meta("Patient", std::string(300, 'x') + "\nno\rline");
    set_meta("Echo", "second", {{-1, -1, 0, -1, -1, -1, -1, -1}});
    const auto norm = values<uint16_t>("Norm");
    const auto classes = values<uint8_t>("Class"), depth = values<uint8_t>("Depth");
    REQUIRE(save(world.path(c.name)) == 0);
    REQUIRE(load(world.path(c.name)) == LOADED_VOLUME);
    CHECK(std::string(curvoxelfield->name) == c.name);
    CHECK(curvoxelfield->size == c.size);
    CHECK(curvoxelfield->dimensions == (c.size[3] > 1 ? 4 : 3));
    CHECK(values<uint16_t>("Norm") == norm);
    CHECK(values<uint8_t>("Class") == classes);
    CHECK(values<uint8_t>("Depth") == depth);
    CHECK(curvoxelfield->scale[2] == 2.5);
    CHECK(curvoxelfield->offset[0] == -7);
    CHECK(meta("Patient") == std::string(300, 'x') + " no line");
    CHECK(meta("Echo") == "second");
    CHECK(meta("Data/Path") == world.path(c.name));
  }
}

TEST_CASE("the bytes of a 3D32 file") {
  const file_world world;
  make_volume("Main", sizes(2, 1, 1));
  fill(curvoxelfield);
  REQUIRE(save(world.path("a")) == 0);
  const std::string saved = world.read("a");
  CHECK(saved.substr(0, 11) == "3D32\n2 1 1\n");
  CHECK(saved.substr(saved.find("\n\n")) == "\n\n\x01\0\x03\0\x0e\x07\x04\x01"s);
  CHECK(saved.find("\nData/Generator:\tzemtal\n") != saved.npos);

  REQUIRE(save(world.path("b"), SAVE_HEADERS) == 0);
  const std::string headers = world.read("b");
  CHECK(headers.substr(0, 35) == "3D32\n1 1 1\nHeadersOnly/Size:\t2 1 1\n");
  CHECK(headers.substr(headers.find("\n\n")) == "\n\n\0\0\0\0"s);
  REQUIRE(load(world.path("b")) == 0);
  CHECK(meta("HeadersOnly/Size") == "2 1 1");

  extrafield* const depth = field_of(curvoxelfield, "Depth");
  extrafield_del(&curvoxelfield->fields, depth);
  extrafield_free(depth);
  REQUIRE(save(world.path("c")) == 0);
  CHECK(world.read("c").ends_with("\n\n\x01\0\0\0"s));
}

TEST_CASE("slices know where they came from") {
  const file_world world;
  make_volume("Main", {{4, 4, 3, 2, 2, 1, 1, 1}});
  const std::string records(768, '\0');
  REQUIRE(load(world.write("a", "nD32\n5\n4 4 3 2 2\n\n" + records)) == 0);
  const ef_vector slice = {{-1, -1, 2, 1, 0, 0, 0, 0}};
  volume_metadata_value* value;
  REQUIRE(volume_metadata_get_var_byname(curvoxelfield->metadata, "Data/SliceNr", &slice, 0, 0, nullptr,
                                         &value) == 0);
  CHECK(std::string(value->text) == "5");

  // A series that is not loaded yet keeps the names of its own files.
  const std::string sources = "Data/Path[*,*,0]:\ta.dcm\nData/Path[*,*,1]:\tb.dcm\nData/SliceNr:\t0\n";
  REQUIRE(load(world.write("b", "3D32\n1 1 2\n" + sources + "\n" + std::string(8, '\0'))) == 0);
  CHECK(meta("Data/Path") == "a.dcm");
  CHECK(meta("Data/SliceNr") == "0");
}

TEST_CASE("files that cannot be loaded leave nothing behind") {
  const file_world world;
  make_volume("Main", sizes(2, 2, 2));
  const std::string eight(32, '\7');
  const struct {
    std::string text;
    int result;
  } cases[] = {
      {"", FILE_NOT_OPENED_TO_LOAD},
      {"just a text\n", FILE_NOT_OPENED_TO_LOAD},
      {"3D32\n2 2 2\n\n" + eight.substr(1), FILE_BAD_FORMAT},
      {"3D32\n2 2\n\n" + eight, FILE_BAD_FORMAT},
      {"3D32\n2 -2 2\n\n" + eight, FILE_BAD_FORMAT},
      {"3D32\n0 2 2\n\n" + eight, FILE_BAD_FORMAT},
      {"3D32\n2000000000 2000000000 2000000000\n\n" + eight, FILE_BAD_FORMAT},
      {"3D32\n90000 90000 90000\n\n" + eight, FILE_BAD_FORMAT},
      {"3D32\n4000000000 1 1\n\n" + eight, FILE_BAD_FORMAT},
      {"3D32", FILE_BAD_FORMAT},
      {"nD32\n8\n1 1 1 1 1 1 1 1\n\n" + eight, FILE_BAD_FORMAT},
      {"nD32\n2\n1 1\n\n" + eight, FILE_BAD_FORMAT},
      {"mXnD32\nVolume/Name:\tone\n\n3D32\n2 2 2\n\n" + eight + "\n\n3D32\n2 2 2\n\n" + eight.substr(1),
       FILE_BAD_FORMAT},
      {"mXnD32\n\n3D32\n2 2 2\n\n" + eight + "Volume/Name:\ttw", FILE_BAD_FORMAT},
      {"mXnD32\n", FILE_BAD_FORMAT},
  };
  for (const bool packed : {false, true}) {
    for (const auto& c : cases) {
      CAPTURE(c.text);
      CAPTURE(packed);
      std::string path = world.write("file", c.text);
      if (packed) {
        REQUIRE(run_shell(("gzip -fk " + path).c_str()) == 0);
        path += ".gz";
      }
      for (const int mode : {LOAD_NEW, LOAD_INTO, LOAD_INSTEAD}) {
        // Without a length to compare, a huge volume is refused for want of memory.
        const bool huge = packed && c.text.find("90000 90000") != std::string::npos;
        CHECK(load(path, mode) == (huge ? int{FILE_NO_MEMORY} : c.result));
      }
      CHECK(listed() == "Main");
      CHECK(curvoxelfield->size == sizes(2, 2, 2));
    }
  }
  CHECK(load(world.path("missing")) == FILE_NOT_OPENED_TO_LOAD);
}

TEST_CASE("a damaged archive is no volume") {
  const file_world world;
  make_volume("Main", sizes(40, 40, 4));
  fill(curvoxelfield);
  REQUIRE(save(world.path("a.gz")) == 0);
  std::string packed = world.read("a.gz");
  packed[packed.size() - 6] ^= 1;  // of the checksum: all data arrives
  CHECK(load(world.write("b.gz", packed)) == FILE_BAD_FORMAT);
  CHECK(listed() == "Main");
}

TEST_CASE("what a loaded file replaces") {
  const file_world world;
  const std::string path = world.write("new", "3D32\n1 1 1\n\nabcd");
  make_volume("first");
  make_volume("second", sizes(3, 3, 3));
  const std::string frame = curvoxelfield->FrameOfReference;
  REQUIRE(load(path, LOAD_INTO) == 0);
  CHECK(listed() == "second first");
  CHECK(curvoxelfield->FrameOfReference == frame);
  CHECK(values<uint8_t>("Depth") == std::vector<uint8_t>{'a'});
  CHECK(volume_var("second.size.x")->as_int() == 1);
  CHECK(volume_var("second.meta.hu.factor")->value == &curvoxelfield->metadata->hu_factor);
  REQUIRE(load(path) == 0);
  CHECK(listed() == "new second first");
  REQUIRE(load(path, LOAD_INSTEAD) == 0);
  CHECK(listed() == "new");
  CHECK(curvoxelfield == voxelfieldroot);

  // What several files hold takes the names of what it replaces; without a volume in them nothing does.
  world.write("text", "none");
  const std::pair<const char*, int> cases[] = {{"n*", LOADED_VOLUMES}, {"t*", FILE_NOT_OPENED_TO_LOAD}};
  for (const auto& [pattern, result] : cases) {
    CHECK(load(world.path(pattern), LOAD_INSTEAD) == result);
    CHECK(listed() == "new");
    CHECK(get_voxelfield_by_name("new") == curvoxelfield);
  }
}

TEST_CASE("a file may ask for a distance map") {
  const file_world world;
  std::string records(24, '\1');
  records[4] = '\0';  // the depth of the second voxel
  const std::string header = "3D32\n6 1 1\nData/Postprocess:\tgengda\n\n";
  REQUIRE(load(world.write("a", header + records)) == 0);
  CHECK(values<uint8_t>("Depth") == std::vector<uint8_t>{1, 0, 1, 2, 3, 4});
  CHECK(meta("Data/Postprocess") == "(none)");

  // The classes below 32 are hidden, so that the others show.
  view shown;
  renderer instance;
  shown.current_renderer = &instance;
  for (clut_class& row : instance.classes) row.opacity = 0xffff;
  records[13] = 40;  // the class of the fourth
  REQUIRE(voxel_load_autodetect(nullptr, &shown, world.write("a", header + records).c_str(), 0, LOAD_NEW) ==
          0);
  CHECK(values<uint8_t>("Depth") == std::vector<uint8_t>{3, 2, 1, 0, 1, 2});
}

TEST_CASE("several volumes in one file") {
  const file_world world;
  for (const char* name : {"c", "b \"x\"", "a"}) make_volume(name, sizes(2, 1, 1));
  const std::string path = world.path("all.gz");
  REQUIRE(voxel_save_scenery_all(nullptr, path.c_str(), 0) == 0);
  fill(curvoxelfield);
  REQUIRE(load(path, LOAD_INSTEAD) == LOADED_VOLUMES);
  CHECK(listed() == "c b \"x\" a");
  CHECK(meta("Data/Path") == path + ".003.3d32");

  // The first one is merged, and nothing else happens.
  REQUIRE(merge(path) == LOADED_VOLUMES);
  CHECK(listed() == "a_2 b \"x\" a");
}

TEST_CASE("merging volumes") {
  const file_world world;
  make_volume("Main", sizes(1, 1, 2, 2));
  fill(curvoxelfield);
  const auto classes = field_of(curvoxelfield, "Class");
  classes->plane<uint8_t>(0)[0] = 9;
  sets[9] |= SET_PROTECTED;
  const auto before = values<uint16_t>("Norm");
  // Slices meet those of the same position, whatever else there is.
  const std::string path = world.write("a", "nD32\n4\n1 1 3 2\n\nab0\0cd1\0ef2\0gh3\0ij4\0kl5\0"s);
  REQUIRE(merge(path) == LOADED_VOLUME);
  CHECK(values<uint16_t>("Norm") == std::vector<uint16_t>{before[0], '1', '3', '4'});
  CHECK(values<uint8_t>("Class") == std::vector<uint8_t>{9, 'd', 'h', 'j'});
  CHECK(values<uint8_t>("Depth")[1] == 'c');
  sets[9] &= ~SET_PROTECTED;

  CHECK(merge(world.write("b", "3D32\n2 1 2\n\n0123012301230123")) == FILE_OTHER_SIZE);
  CHECK(merge(world.write("c", "3D32\n1 1 2\n\n0123012")) == FILE_BAD_FORMAT);
  CHECK(merge(world.write("d", "P5\n1 1\n255\n0")) == FILE_NOT_OPENED_TO_LOAD);
  CHECK(values<uint16_t>("Norm")[1] == '1');
  CHECK(listed() == "Main");
}

TEST_CASE("a volume that cannot be saved leaves the old file") {
  const file_world world;
  make_volume("Main", sizes(100, 100, 30));
  world.write("old", "old");
  CHECK(save(world.path("no/folder")) == FILE_NOT_OPENED_TO_SAVE);
  CHECK(save("/dev/full") == FILE_NOT_WRITTEN);
  CHECK(save(world.path("old"), SAVE_SOURCE) == -1);  // it has no source
  CHECK(world.read("old") == "old");
  CHECK(world.files() == 1);
  const ef_vector eight = {{1, 1, 1, 1, 1, 1, 1, 2}};
  voxelfield_create("eight", &eight, 8, 0);
  CHECK(save(world.path("old")) < 0);
  CHECK(world.read("old") == "old");
}

TEST_CASE("a full disk") {
  const file_world world;
  make_volume("Main", sizes(300, 300, 3));
  world.write("old", "old");
  signal(SIGXFSZ, SIG_IGN);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  const rlimit small = {200000, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  const int results[] = {save(world.path("old")),
                         voxel_save_scenery_all(nullptr, world.path("old").c_str(), 0),
                         voxel_save_grey(curvoxelfield, world.path("old").c_str(), 0),
                         voxel_save_grey(curvoxelfield, world.path("old").c_str(), 1),
                         voxel_save_class(world.path("old").c_str(), 0),
                         voxel_save_class(world.path("old").c_str(), 1)};
  setrlimit(RLIMIT_FSIZE, &before);
  for (const int result : results) CHECK(result == FILE_NOT_WRITTEN);
  CHECK(world.read("old") == "old");
  CHECK(world.files() == 1);
}

TEST_CASE("a stack replaces an old one as a whole") {
  const file_world world;
  make_volume("Main", sizes(2, 2, 3));
  for (const char* name : {"a1", "a2"}) world.write(name, "old");
  const std::string first = world.path("a1"), third = world.path("a3");
  REQUIRE(mkdir(third.c_str(), 0700) == 0);
  CHECK(voxel_save_P5(nullptr, first.c_str(), 0) == FILE_NOT_OPENED_TO_SAVE);
  CHECK(world.read("a1") == "old");
  CHECK(world.files() == 3);
  REQUIRE(rmdir(third.c_str()) == 0);
  CHECK(voxel_save_P5(nullptr, first.c_str(), 0) == 0);
  for (const char* name : {"a1", "a2", "a3"}) CHECK(world.read(name).starts_with("P5\n"));
  CHECK(world.files() == 3);
}

TEST_CASE("pictures take along what was said of their slice") {
  const file_world world;
  make_volume("Main", sizes(2, 2, 2));
  const auto say = [](const char* text, const ef_vector& slice) {
    volume_metadata_set_var(curvoxelfield->metadata, text, text, &slice);
  };
  say("slice", {{-1, -1, 1, -1, -1, -1, -1, -1}});
  say("voxel", {{0, 0, 1, 0, 0, 0, 0, 0}});  // the first one of the slice, as in older files
  say("column", {{1, -1, -1, -1, -1, -1, -1, -1}});
  REQUIRE(voxel_save_P5(nullptr, world.path("a1").c_str(), 0) == 0);
  const auto told = [&](const char* picture, const std::string& text) {
    return world.read(picture).find("# " + text + ":\t" + text + "\n") != std::string::npos;
  };
  CHECK((!told("a1", "slice") && told("a2", "slice")));
  CHECK((!told("a1", "voxel") && told("a2", "voxel")));
  CHECK((!told("a1", "column") && !told("a2", "column")));
}

TEST_CASE("differences are for the file only") {
  const file_world world;
  make_volume("Main", sizes(4, 1, 1));
  fill(curvoxelfield);
  const auto norm = values<uint16_t>("Norm");
  const auto classes = values<uint8_t>("Class");
  REQUIRE(save(world.path("plain")) == 0);
  REQUIRE(save(world.path("delta"), SAVE_DIFFERENCES) == 0);
  CHECK(values<uint16_t>("Norm") == norm);
  CHECK(world.read("plain").substr(world.read("plain").find("\n\n")) !=
        world.read("delta").substr(world.read("delta").find("\n\n")));
  REQUIRE(load(world.path("delta")) == 0);
  CHECK(values<uint8_t>("Class") == classes);
  extrafield_delta(extrafield_get_byname(&curvoxelfield->fields, "Norm"), 1);  // as MARKGG_DELTA -i
  CHECK(values<uint16_t>("Norm") == norm);
}

TEST_CASE("fields of their own: GREY16 and CLASS8") {
  const file_world world;
  CHECK(voxel_save_class(world.path("none").c_str(), 0) == FILE_NO_FIELD);
  make_volume("Main", sizes(2, 2, 1));
  fill(curvoxelfield);
  REQUIRE(voxel_save_grey(curvoxelfield, world.path("grey").c_str(), 0) == 0);
  REQUIRE(voxel_save_class(world.path("class.gz").c_str(), 0) == 0);
  CHECK(world.read("grey") == "GREY16\n2 2 1\n\n\x03\0\x04\x01\x05\x02\x06\x03"s);

  const auto norm = values<uint16_t>("Norm");
  const auto classes = values<uint8_t>("Class");
  extrafield_setbytes(field_of(curvoxelfield, "Norm"), 0);
  extrafield_setbytes(field_of(curvoxelfield, "Class"), 0);
  REQUIRE(voxel_merge_grey(world.path("grey").c_str(), MERGE_SET) == 0);
  REQUIRE(voxel_merge_class(world.path("class.gz").c_str(), MERGE_SET) == 0);
  CHECK(values<uint16_t>("Norm") == norm);
  CHECK(values<uint8_t>("Class") == classes);
}

TEST_CASE("the classes of a MetaImage lie beside its header") {
  const file_world world;
  make_volume("Main", sizes(2, 2, 1));
  fill(curvoxelfield);
  const std::pair<const char*, const char*> files[] = {{"a.mhd", "a.raw"}, {"b.raw", "b.raw.raw"}};
  for (const auto& [header, data] : files) {
    REQUIRE(voxel_save_class(world.path(header).c_str(), 1) == 0);
    CHECK(world.read(header).ends_with("\nElementDataFile = "s + data + "\n"));
    CHECK(world.read(data) == "\0\7\16\25"s);
  }
}

TEST_CASE("rules for merging values") {
  const struct {
    int rule;
    uint16_t current, value, result;
  } cases[] = {
      {MERGE_SET, 2, 9, 9},     {MERGE_OR, 5, 3, 7},           {MERGE_XOR, 5, 3, 6},
      {MERGE_ADD, 2, 65535, 1}, {MERGE_SUBTRACT, 2, 3, 65535}, {MERGE_MIN, 5, 3, 3},
      {MERGE_MIN, 3, 5, 3},     {MERGE_MAX, 5, 3, 5},          {MERGE_MAX, 3, 40000, 40000},
  };
  const file_world world;
  make_volume("Main", sizes(1, 1, 2));
  auto* const norm = field_of(curvoxelfield, "Norm")->plane<uint16_t>();
  field_of(curvoxelfield, "Class")->plane<uint8_t>()[1] = 7;
  sets[7] |= SET_PROTECTED;
  for (const auto& c : cases) {
    CAPTURE(c.rule);
    norm[0] = norm[1] = c.current;
    std::string data(4, '\0');
    data[0] = data[2] = static_cast<char>(c.value);
    data[1] = data[3] = static_cast<char>(c.value >> 8);
    REQUIRE(voxel_merge_grey(world.write("a", "GREY16\n1 1 2\n\n" + data).c_str(), c.rule) == 0);
    CHECK(norm[0] == c.result);
    CHECK(norm[1] == c.current);
  }
  sets[7] &= ~SET_PROTECTED;
  const struct {
    std::string text;
    int result;
  } wrong[] = {
      {"GREY16\n2 1 1\n\n0000", FILE_OTHER_SIZE},
      {"GREY16\n1 1\n\n0000", FILE_BAD_FORMAT},
      {"GREY16\n1 1 2\n\n000", FILE_BAD_FORMAT},
      {"CLASS8\n1 1 2\n\n00", FILE_NOT_OPENED_TO_LOAD},
  };
  norm[0] = 77;
  for (const auto& c : wrong) {
    CAPTURE(c.text);
    CHECK(voxel_merge_grey(world.write("a", c.text).c_str(), MERGE_SET) == c.result);
    CHECK(norm[0] == 77);
  }
}

TEST_CASE("ROI files") {
  const file_world world;
  make_volume("Main", sizes(4, 2, 2));
  const auto words = [](std::initializer_list<int> list) {
    std::string text;
    for (const int word : list) text += {static_cast<char>(word), static_cast<char>(word >> 8)};
    return text;
  };
  const auto merge_roi = [&](const std::string& text) {
    extrafield_setbytes(field_of(curvoxelfield, "Class"), 0);
    return voxel_merge_roi(nullptr, world.write("roi", text).c_str(), MERGE_SET, 5);
  };
  const auto marked = [] {
    std::string text;
    for (const uint8_t value : values<uint8_t>("Class")) text += static_cast<char>('0' + value);
    return text;
  };
  CHECK(merge_roi(words({0, 6, 1, 2, 7, 1, 1, 4, 0, 3})) == 0);
  CHECK(marked() == "0550000555500000");
  CHECK(merge_roi(words({0, 4, 6, 3, 9, 4, 0, 1, 1, 4, 0, 1})) == 0);  // beyond the slice, beyond the volume
  CHECK(marked() == "0000000050000000");
  for (const std::string& bad : {words({0, 4, 0, 1, 0, 5, 1, 2, 3}), words({0, 4, 0, 1, 1}), words({0, 2})}) {
    CHECK(merge_roi(bad) == FILE_BAD_FORMAT);
    CHECK(marked() == std::string(16, '0'));
  }

  make_volume("wide", sizes(1000, 300, 1));
  CHECK(merge_roi(words({0x8000, 4, 10, 3 << 12 | 5})) == 0);
  const auto classes = values<uint8_t>("Class");
  CHECK(std::accumulate(classes.begin(), classes.end(), 0) == 25);
  CHECK(classes[3 * 65536 + 10] == 5);
}

TEST_CASE("more than 2^31 voxels" * doctest::skip(!big_fits(size_t{32} << 30))) {
  const file_world world;
  const std::string header = "3D32\n2000 1100 1000\n\n";
  const std::string path = world.write("huge", header);
  constexpr int64_t voxels = int64_t{2000} * 1100 * 1000;
  std::filesystem::resize_file(path, header.size() + 4 * voxels - 4);
  std::ofstream(path, std::ios::binary | std::ios::app) << "abcd";
  REQUIRE(load(path) == LOADED_VOLUME);
  CHECK(curvoxelfield->mult[7] == voxels);
  CHECK(field_of(curvoxelfield, "Depth")->plane<uint8_t>()[voxels - 1] == 'a');
  CHECK(field_of(curvoxelfield, "Norm")->plane<uint16_t>()[voxels - 1] == 'c' + 256 * 'd');
  CHECK(std::ranges::count(voxels_of("Class"), 0) == voxels - 1);
}

TEST_CASE("slices that are still in files of their own") {
  const file_world world;
  const auto slice = [](int z) { return ef_vector{{-1, -1, z, -1, -1, -1, -1, -1}}; };
  make_volume("series", sizes(1, 1, 3));
  set_meta("Image/PNMSize", "2 1");
  set_meta("Data/SliceNr", "0");
  set_meta("Data/Path", world.write("a.pgm", "P5\n2 1\n65535\nABCD"), slice(0));
  set_meta("Data/Path", world.write("b.pgm", "P5\n2 1\n65535\nEFGH"), slice(1));
  set_meta("Data/Path", world.path("missing"), slice(2));
  // The file of the series knows them still.
  REQUIRE(save(world.path("series"), 0) == 0);
  REQUIRE(load(world.path("series")) == LOADED_VOLUME);
  REQUIRE(voxel_load_slices(curvoxelfield, 0) == 0);
  CHECK(curvoxelfield->size == sizes(2, 1, 3));
  CHECK(values<uint16_t>("Norm")[2] == ('E' << 8 | 'F'));

  REQUIRE(load(world.path("series")) == LOADED_VOLUME);
  CHECK(save(world.write("old", "old"), SAVE_SOURCE) == 1);
  CHECK(world.read("old") == "old");
  CHECK(save(world.path("all"), SAVE_SOURCE) == 1);  // what there is
  REQUIRE(load(world.path("all")) == LOADED_VOLUME);
  CHECK(curvoxelfield->size == sizes(2, 1, 3));
  CHECK(values<uint16_t>("Norm") ==
        std::vector<uint16_t>{'A' << 8 | 'B', 'C' << 8 | 'D', 'E' << 8 | 'F', 'G' << 8 | 'H', 0, 0});
}

TEST_CASE("pictures load as placeholders") {
  const file_world world;
  make_volume("Main");
  for (const char* name : {"s1.pgm", "s2.pgm"}) world.write(name, "P5\n1 1\n255\nx");
  CHECK(load(world.path("s1.pgm"), LOAD_INSTEAD) == LOADED_LIST);
  CHECK(listed() == "_FN_0001 _FN_0000");
}
