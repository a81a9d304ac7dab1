#include "gui/save_delivery.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "core/environment.h"
#include "core/global_state.h"
#include "functions/function_testing.h"
#include "language/save_plugins.h"
#include "view/view_testing.h"
#include "volume/placement.h"

namespace {

namespace fs = std::filesystem;

// Programs that only note their arguments and the patient's name and sides that they read, and fail when told
// to.
class false_programs {
 public:
  false_programs() {
    fs::create_directories(folder);
    for (const char* name : {"wput", "lpr", "mutt", "mirel_store", "mirel_encapsulate_in_dicom"}) {
      std::ofstream(folder / name) << "#!/bin/sh\n(printf %s \"${0##*/}\"; printf ' <%s>' \"$@\"; echo) >>"
                                   << notes() << "\ngrep -E '^..(View/PatientO|Dicom/.0010,0010)' >>"
                                   << notes() << "\nexit $STATUS\n";
      chmod((folder / name).c_str(), 0700);
    }
    set_environment("PATH", (folder.string() + ":" + path_before).c_str());
  }
  ~false_programs() {
    set_environment("PATH", path_before.c_str());
    set_environment("STATUS", nullptr);
    fs::remove_all(folder);
  }
  false_programs(const false_programs&) = delete;
  false_programs& operator=(const false_programs&) = delete;

  std::string notes() const { return (folder / "notes").string(); }
  std::string take_notes() const {
    std::ifstream stream(notes());
    std::string text{std::istreambuf_iterator<char>(stream), {}};
    fs::remove(notes());
    for (size_t at; (at = text.find(folder.string() + "/")) != text.npos;) {
      text.erase(at, folder.string().size() + 1);
    }
    return text;
  }

  const fs::path folder = fs::temp_directory_path() / ("delivery" + std::to_string(getpid()));
  const std::string path_before = environment("PATH");
};

// Takes pictures of views, and tells what came with them.
class picture_archive {
 public:
  picture_archive() {
    resource_register(&global_state.save, "test", rows_, nullptr, RESOURCE_ACTIVE, 500);
    set_environment("STATUS", "0");
  }
  ~picture_archive() { resource_unregister(&global_state.save, "test"); }

  std::string store(view* shown, voxelfield* volume, int status = 0) {
    const fs::path file = programs_.folder / "a.png";
    std::ofstream(file) << "x";
    REQUIRE(module_save_open("test:png", "a", nullptr, shown, volume));
    CHECK(module_save_move_tempfile_to_uri(file.c_str(), "dcmstore://pacs") == status);
    return programs_.take_notes();
  }

 private:
  const save_operations operations_ = {
      "pictures", [](saveplugin* row, const char*, window*, view*, voxelfield*) -> void* { return row; },
      nullptr, nullptr};
  saveplugin rows_[2] = {{&operations_, "png", "", ".png", nullptr, SAVE_ENABLED, nullptr}, {}};
  const false_programs programs_;
};

}  // namespace

TEST_CASE("finished pictures go where they are wanted") {
  const false_programs programs;
  const struct {
    std::string file, target, notes;
  } cases[] = {
      {"a.png", "ftp://host/dir", "wput <a.png> <ftp://host/dir>\n"},
      {"a.png", "lpr://office", "lpr <-Poffice> <a.png>\n"},
      {"a.png", "mailto:-x@y", "mutt <-a> <a.png> <-s> <MIREL file> <--> <-x@y>\n"},
      {"a.dcm", "dcmstore://pacs", "mirel_store <dcmstore://pacs> <a.dcm>\n"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.target);
    const fs::path file = programs.folder / c.file;
    std::ofstream(file) << "x";
    set_environment("STATUS", "3");
    CHECK(module_save_move_tempfile_to_uri(file.c_str(), c.target.c_str()) == 3);
    CHECK(fs::exists(file));
    programs.take_notes();
    set_environment("STATUS", "0");
    CHECK(module_save_move_tempfile_to_uri(file.c_str(), c.target.c_str()) == 0);
    CHECK(!fs::exists(file));
    CHECK(programs.take_notes() == c.notes);
  }

  const fs::path file = programs.folder / "a.png", moved = programs.folder / "b.png";
  std::ofstream(file) << "x";
  CHECK(module_save_move_tempfile_to_uri(file.c_str(), ("file://" + file.string()).c_str()) == 0);
  CHECK(module_save_move_tempfile_to_uri(file.c_str(), moved.c_str()) == 0);
  CHECK(fs::exists(moved));
  set_environment("STATUS", "4");  // of the program that makes an object of it, and of the one that sends it
  CHECK(module_save_move_tempfile_to_uri(moved.c_str(), "dcmstore://pacs") == 4);
  CHECK(fs::exists(moved));
  CHECK(module_save_move_tempfile_to_uri(moved.c_str(), "scp://host/x") == 1);
  CHECK(!fs::exists(moved));
}

TEST_CASE("archives learn to which sides the rows and columns of slices lead") {
  constexpr const char* xray = "Dicom/(0008,0016)SOPClassUID";
  constexpr const char* sagittal = "Dicom/(0020,0032)ImagePositionPatient";
  const struct {
    vector3 right, down;
    std::string sides;
    const char* attribute = nullptr;
    int32_t geometry = CAMERA_FLAT;
    double aspect = 1;
  } cases[] = {
      {{1, 0, 0}, {0, 1, 0}, "L\\P"},
      {{-1, 0, 0}, {0, 0, -1}, "R\\F"},
      {{0.6, -0.8, 0}, {0, 0.1, 0.99}, "AL\\H"},
      {{1, 0, 0}, {0, 1, 0}, "R\\P", nullptr, CAMERA_FLAT, -1},
      {{1, 0, 0}, {0, 1, 0}, "P\\F", sagittal},
      {{1, 0, 0}, {0, 1, 0}, "", xray},
      {{1, 0, 0}, {0, 1, 0}, "", nullptr, CAMERA_CENTRAL},
  };
  picture_archive archive;
  for (const auto& c : cases) {
    CAPTURE(c.sides);
    view_world world;
    voxelfield* const volume = make_volume("scan", sizes(4, 4, 4));
    constexpr double rows_and_columns[] = {0, 1, 0, 0, 0, -1, -1, 0, 0};
    if (c.attribute) volume_metadata_set_var(volume->metadata, c.attribute, "0\\0\\0", nullptr);
    volume->has_orientation = c.attribute == sagittal;
    if (volume->has_orientation) std::copy_n(rows_and_columns, 9, volume->orientation);
    view* const shown = world.add("Main");
    shown->camgeometry = c.geometry;
    shown->aspect.x = c.aspect;
    shown->vright = c.right;
    shown->vdown = c.down;
    const std::string notes = archive.store(shown, volume), start = "# View/PatientOrientation:\t";
    const size_t at = notes.find(start);
    CHECK((at == notes.npos ? "" : notes.substr(at + start.size(), c.sides.size() + 1)) ==
          (c.sides.empty() ? "" : c.sides + "\n"));
  }
}

TEST_CASE("archives file a picture under the patient whom its view shows") {
  picture_archive archive;
  view_world world;
  for (const char* name : {"Ann", "Bob"}) {
    voxelfield* const volume = make_volume(name, sizes(4, 4, 4));
    volume_metadata_set_var(volume->metadata, "Dicom/(0010,0010)PatientName", name, nullptr);
  }
  view* const shown = world.add("Main");
  voxelfield* const current = curvoxelfield;
  for (const std::string own : {"Ann", "Bob", ""}) {
    CAPTURE(own);
    strcpy(shown->current_renderer->field, own.c_str());
    CHECK(archive.store(shown, current).find("PatientName:\t" + (own.empty() ? current->name : own) + "\n") !=
          std::string::npos);
    CHECK(curvoxelfield == current);
  }
  strcpy(shown->current_renderer->field, "Ann");
  shown->current_renderer->flags = RENDERER_DISABLE;
  CHECK(archive.store(shown, current).find("PatientName:\tBob\n") != std::string::npos);
}

TEST_CASE("archives get no picture that shows several patients") {
  const struct {
    std::string ann[3], other[3];  // number, day of birth, name
    bool sent;
  } cases[] = {
      {{"1", "19500304", "Ann"}, {"2", "19850607", "Ann"}, false},
      {{"1", "19500304", "Ann"}, {"1", "", "Ann Smith"}, true},
      {{"1", "19500304", "Ann"}, {"H2", "19500304", "ANN"}, true},  // another hospital's
      {{"", "", "Ann"}, {"", "", "Bob"}, false},
      {{"1", "19500304", "Ann"}, {"", "", ""}, true},  // an atlas
  };
  for (const auto& c : cases) {
    CAPTURE(c.other[0] + c.other[2]);
    view_world world;
    picture_archive archive;
    for (const auto& [name, patient] : {std::pair{"scan", c.ann}, std::pair{"over", c.other}}) {
      voxelfield* const volume = make_volume(name, sizes(4, 4, 4));
      const char* const attributes[] = {"Dicom/(0010,0020)ID", "Dicom/(0010,0030)Birth",
                                        "Dicom/(0010,0010)Name"};
      for (int i = 0; i < 3; ++i)
        if (!patient[i].empty())
          volume_metadata_set_var(volume->metadata, attributes[i], patient[i].c_str(), nullptr);
    }
    view* const shown = world.add("Main");
    REQUIRE(view_renderer_create_add(shown, "over") == 0);
    renderer* const layer = view_renderer_get_byname(shown, "over");
    strcpy(layer->field, "over");
    layer->vobject = layer;  // it was drawn
    REQUIRE(view_renderer_set_current(shown, "Main") == 0);
    CHECK(archive.store(shown, get_voxelfield_by_name("scan"), c.sent ? 0 : 1).empty() == !c.sent);
  }

  view_world world;
  picture_archive archive;
  voxelfield* const joined = make_volume("joined", sizes(4, 4, 2));
  for (const int32_t z : {0, 1}) {
    const ef_vector slice = {{-1, -1, z, -1, -1, -1, -1, -1}};
    volume_metadata_set_var(joined->metadata, "Dicom/(0010,0010)Name", z ? "Bob" : "Ann", &slice);
  }
  view* const shown = world.add("Main");
  shown->current_renderer->vobject = shown;
  CHECK(archive.store(shown, joined, 1).empty());
}

TEST_CASE("where plug-ins write") {
  const function_fixture script;
  CHECK(std::string(module_save_get_temppath_for_uri("pictures/a.ppm")) == "pictures/a.ppm");
  CHECK(std::string(module_save_get_temppath_for_uri("file:///a.ppm")) == "/a.ppm");
  const fs::path first = module_save_get_temppath_for_uri("ftp://host/a.ppm");
  CHECK(fs::status(first.parent_path()).permissions() == fs::perms::owner_all);
}

TEST_CASE("the plug-in that a target names") {
  static std::string opened;
  const save_operations operations = {
      "pictures",
      [](saveplugin* row, const char* target, window*, view*, voxelfield*) -> void* {
        opened = std::string(row->name) + " " + target;
        return row;
      },
      nullptr, nullptr};
  saveplugin rows[] = {{&operations, "off", "", ".x", nullptr, 0, nullptr},
                       {&operations, "png", "", ".png", nullptr, SAVE_ENABLED, nullptr},
                       {&operations, "ppm", "", ".ppm", nullptr, SAVE_ENABLED, nullptr},
                       {}};
  resource_register(&global_state.save, "test", rows, nullptr, RESOURCE_ACTIVE, 500);
  const function_fixture script;
  for (const char* none : {"abc", "test:off", "test:PNG", "other:png", ":png"}) {
    CAPTURE(none);
    CHECK(module_save_open(none, "a", nullptr, nullptr, nullptr) == nullptr);
  }
  CHECK(module_save_open("test:png", "a${1+1}", nullptr, nullptr, nullptr) == &rows[1]);
  CHECK(opened == "png a2");
  global_state.recordmode = 1;
  CHECK(module_save_open("", "b", nullptr, nullptr, nullptr) == &rows[2]);
  global_state.recordmode = 2;
  CHECK(module_save_open("", "b", nullptr, nullptr, nullptr) == nullptr);
  global_state.recordmode = 0;
  resource_unregister(&global_state.save, "test");
}
