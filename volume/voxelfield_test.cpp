#include "volume/voxelfield.h"

#include <cmath>
#include <cstring>

#include "core/global_state.h"
#include "images/colorframe.h"
#include "volume/volume_object.h"
#include "volume/volume_testing.h"

static bool holds_only(const extrafield* field, int value) {
  for (size_t plane = 0; plane < field->plane_count; ++plane) {
    for (size_t i = 0; i < field->plane_elements; ++i) {
      if (extrafield_getval_linear_double(field, i, plane) != value) return false;
    }
  }
  return true;
}

TEST_CASE("a new volume") {
  const volume_world world;
  const voxelfield* const volume = make_volume("Main", sizes(3, 4, 5, 2));
  CHECK(curvoxelfield == volume);
  CHECK(volume->dimensions == 4);
  CHECK(volume->mult[2] == 60);
  CHECK(volume->mult[7] == 120);
  CHECK(volume->index(1, 2, 3) == 1 + 2 * 3 + 3 * 12);
  CHECK(volume->clip.min == ef_vector_null);
  CHECK(volume->clip.max == volume->size);
  CHECK(volume->grouppos == ef_vector_all(-1));
  CHECK(volume->classmap[200] == 200);
  CHECK(volume->orientation[8] == -1);
  CHECK(strlen(volume->series_uid) > 0);
  CHECK(strcmp(volume->series_uid, volume->FrameOfReference) != 0);
  for (const std::string name : {"Norm", "Class", "Depth"}) {
    CAPTURE(name);
    const extrafield* const field = field_of(curvoxelfield, name.c_str());
    REQUIRE(field);
    CHECK(field->plane_count == 2);
    CHECK(holds_only(field, name == "Depth"));
  }
}

TEST_CASE("sizes that cannot be") {
  const volume_world world;
  CHECK(make_volume("small", sizes(0, 5, 5))->size == sizes(10, 1, 10));
  const std::string before = listed();
  const voxelfield* const current = curvoxelfield;
  for (const ef_vector& size : {ef_vector_all(INT32_MAX), sizes(INT32_MAX, INT32_MAX, 4)}) {
    CHECK(voxelfield_create("huge", &size, 8, 0) == nullptr);
  }
  CHECK(voxelfield_create("flat", &current->size, 2, 0) == nullptr);
  CHECK(listed() == before);
  CHECK(curvoxelfield == current);
  CHECK(volume_var("huge") == nullptr);
}

TEST_CASE("a volume takes new sizes and keeps its place") {
  const volume_world world;
  voxelfield* const volume = make_volume("first");
  make_volume("second");
  const std::string frame = volume->FrameOfReference;
  volume->selnum = 3;
  volume->scale[0] = 7;
  const ef_vector size = sizes(4, 3, 2);
  CHECK(voxel_allocate_field(volume, 3, &size, 1, 0) == 0);
  CHECK(field_of(volume, "Depth") == nullptr);
  CHECK(field_of(volume, "Norm")->plane_elements == 24);
  CHECK(volume->size == size);
  CHECK(volume->scale[0] == 1);
  CHECK(volume->selnum == 0);
  CHECK(volume->FrameOfReference == frame);
  CHECK(listed() == "second first");
  CHECK(volume_var("first.meta.hu.factor")->value == &volume->metadata->hu_factor);

  const ef_vector huge = ef_vector_all(INT32_MAX);
  CHECK(voxel_allocate_field(volume, 8, &huge, 0, 0) == -1);
  CHECK(volume->fields == nullptr);
  CHECK(voxel_allocate_field(volume, 3, &size, 0, 0) == 0);
}

TEST_CASE("names are unique") {
  const volume_world world;
  for (int i = 0; i < 12; ++i) make_volume("Main");
  CHECK(listed() ==
        "Main_0010 Main_0009 Main_0008 Main_0007 Main_0006 Main_0005 Main_0004 Main_0003 Main_0002 "
        "Main_0001 Main_0000 Main");
  voxelfield_destroy(get_voxelfield_by_name("Main_0004"));
  CHECK(std::string(make_volume("Main")->name) == "Main_0004");
  CHECK(std::string(make_volume("Main")->name) == "Main_0011");

  const std::string longest(31, 'q');
  make_volume(longest + "cut off");
  CHECK(std::string(make_volume(longest)->name) == std::string(30, 'q') + "r");
  CHECK(std::string(make_volume(std::string(30, 'q') + "z")->name) == std::string(30, 'q') + "z");
  CHECK(std::string(make_volume(std::string(30, 'q') + "z")->name) == std::string(29, 'q') + "ra");

  const ef_vector size = ef_vector_all(1);
  voxelfield* const twin = voxelfield_create("Main", &size, 3, VOLUME_KEEP_NAME | VOLUME_NOT_CURRENT);
  CHECK(std::string(twin->name) == "Main");
  CHECK(curvoxelfield != twin);
  CHECK(get_voxelfield_by_name("Main") == twin);
  voxelfield_destroy(twin);
  CHECK(get_voxelfield_by_name("Main") != nullptr);
  CHECK(volume_var("Main.name")->value == get_voxelfield_by_name("Main")->name);
}

TEST_CASE("renaming") {
  const volume_world world;
  make_volume("A");
  make_volume("A_2");
  voxelfield* const volume = make_volume("B");
  CHECK(voxelfield_rename_unique(volume, "A") == 0);
  CHECK(std::string(volume->name) == "A_3");
  CHECK(std::string(volume->object->name) == "A_3");
  CHECK(volume_var("B") == nullptr);
  CHECK(volume_var("current.name")->value == volume->name);
  CHECK(voxelfield_rename_unique(volume, "A_3") == 0);
  CHECK(voxelfield_rename_unique(nullptr, "A") == 1);
  const std::string longest(31, 'q');
  make_volume(longest);
  CHECK(voxelfield_rename_unique(volume, longest.c_str()) == 1);
  CHECK(std::string(volume->name) == "A_3");
  for (const std::string umlaut : {"M\xfcller", "M\xc3\xbcller"}) {  // the same name
    CHECK(voxelfield_rename_unique(volume, umlaut.c_str()) == 0);
    CHECK(volume->name == umlaut);
  }
}

TEST_CASE("the current volume") {
  const volume_world world;
  CHECK(voxelfield_set("*NEXT*") == 1);
  CHECK(voxelfield_set("*TOP*") == 1);
  for (const char* name : {"c", "b", "a"}) make_volume(name);
  const struct {
    std::string wanted;
    int result;
    std::string current;
  } cases[] = {{"*NEXT*", 0, "b"}, {"*NEXT*", 0, "c"}, {"*NEXT*", 0, "a"}, {"*PREV*", 0, "c"},
               {"*PREV*", 0, "b"}, {"*next*", 1, "b"}, {"*TOP*", 0, "a"},  {"c", 0, "c"}};
  for (const auto& c : cases) {
    CAPTURE(c.wanted);
    CHECK(voxelfield_set(c.wanted.c_str()) == c.result);
    CHECK(std::string(curvoxelfield->name) == c.current);
    CHECK(std::string(volume_var("current.name")->as_string()) == c.current);
  }
  voxelfield_destroy(curvoxelfield);  // the last: the head follows
  CHECK(std::string(curvoxelfield->name) == "a");
  voxelfield_destroy(curvoxelfield);
  CHECK(std::string(curvoxelfield->name) == "b");
  voxelfield_destroy(curvoxelfield);
  CHECK(curvoxelfield == nullptr);
  CHECK(volume_var("current") == nullptr);
}

TEST_CASE("the order of the list") {
  const volume_world world;
  for (const char* name : {"c", "b", "a"}) make_volume(name);
  const struct {
    int position;
    std::string order;
  } cases[] = {{0, "a b c"}, {1, "b a c"}, {2, "b c a"}, {-1, "b c a"}, {99, "b c a"}};
  for (const auto& c : cases) {
    CAPTURE(c.position);
    CHECK(voxelfield_movetopos(get_voxelfield_by_name("a"), c.position) == 0);
    CHECK(listed() == c.order);
  }
  voxelfield stranger;
  voxelfield_base_init(&stranger);
  CHECK(voxelfield_movetopos(&stranger, 0) == -1);
  CHECK(voxelfield_destroy(&stranger) == 1);
}

TEST_CASE("selection numbers") {
  const volume_world world;
  voxelfield* v[4];
  for (voxelfield*& volume : v) volume = make_volume("v");
  const auto numbers = [&] {
    std::string text;
    for (const voxelfield* volume : v) text += std::to_string(volume->selnum);
    return text;
  };
  const auto start = [&](const std::string& text) {
    for (int i = 0; i < 4; ++i) v[i]->selnum = text[i] - '0';
  };
  const struct {
    std::string before;
    int position;  // for the last volume
    std::string after;
  } cases[] = {{"1230", 2, "1342"},  {"1230", -1, "1243"}, {"1230", 0, "1234"}, {"1230", 9, "1234"},
               {"1230", -9, "2341"}, {"1300", 5, "2401"},  {"3421", 0, "2314"}, {"0000", 3, "0001"}};
  for (const auto& c : cases) {
    CAPTURE(c.before);
    CAPTURE(c.position);
    start(c.before);
    voxelfield_select(v[3], c.position);
    CHECK(numbers() == c.after);
  }
  start("1300");
  CHECK(get_voxelfield_maxselected() == -1);
  start("1230");
  CHECK(get_voxelfield_maxselected() == 3);
  voxelfield_unselect(v[1]);
  CHECK(numbers() == "1020");
  const uint32_t changes = global_state.volume_list_changes;
  voxelfield_unselect(v[1]);
  CHECK(global_state.volume_list_changes == changes);
  voxelfield_toggleselect(v[1], 1);
  CHECK(numbers() == "2130");
  voxelfield_toggleselect(v[0], 0);
  CHECK(numbers() == "0120");
  voxelfield_toggleselect(nullptr, 0);
  CHECK(numbers() == "2001");
  voxelfield_select(nullptr, 0);
  CHECK(numbers() == "4321");
  voxelfield_unselect(nullptr);
  CHECK(numbers() == "0000");
}

TEST_CASE("groups, geometry and marks") {
  const volume_world world;
  int low = 0, high = 0;
  get_voxelfield_grouprange(&low, &high);
  CHECK((low == -1 && high == -1));
  voxelfield* const a = make_volume("a", sizes(2, 2, 2));
  voxelfield* const b = make_volume("b", sizes(2, 2, 2));
  a->group = 7;
  b->group = -3;
  get_voxelfield_grouprange(&low, &high);
  CHECK((low == -3 && high == 7));
  CHECK(getvolanz_fromgrouprange(0, 7) == 1);

  CHECK(voxel_fields_have_same_geometry(a, b) == 1);
  a->offset[1] = 0.02;
  CHECK(voxel_fields_have_same_geometry(a, b) == 0);

  a->changed = b->changed = 0;
  CHECK(volumeMarkDispByFoR(a->FrameOfReference, 6) == 1);
  CHECK((a->changed == 6 && b->changed == 0));
  voxelfields_remove_changetag(2);
  CHECK(a->changed == 4);
}

TEST_CASE("scripts cannot break a volume's record") {
  const volume_world world;
  voxelfield* const volume = make_volume("Main", sizes(10, 10, 10));
  make_volume("taken");
  const auto set = [](const std::string& path, auto value) {
    CAPTURE(path);
    varentry* const entry = volume_var("Main." + path);
    REQUIRE(entry);
    return var_set(entry, value);
  };
  for (const char* path : {"dimensions", "size.x", "size.0", "size.7"}) CHECK(set(path, 9999) == 1);
  CHECK(volume->size == sizes(10, 10, 10));

  CHECK(set("scale.x", 0.0) == 1);
  CHECK(set("scale.x", std::nan("")) == 1);
  CHECK(set("turn.0.x", std::nan("")) == 1);
  CHECK(set("scale.x", 2.0) == 0);
  CHECK(volume->v2w[0] == 2);
  CHECK(set("turn.1.y", -1.0) == 0);
  CHECK(volume->w2v[4] == -1);

  const struct {
    std::string path;
    int value, min, max;
  } corners[] = {{"clip.min.x", 20, 9, 10}, {"clip.min.x", -5, 0, 10}, {"clip.max.x", 4, 0, 4},
                 {"clip.min.0", 6, 6, 7},   {"clip.max.0", 8, 6, 8},   {"clip.max.x", 2, 1, 2},
                 {"clip.max.x", -2, 0, 1},  {"clip.max.x", 99, 0, 10}};
  for (const auto& c : corners) {
    CAPTURE(c.value);
    CHECK(set(c.path, c.value) == 0);
    CHECK(volume->clip.min[0] == c.min);
    CHECK(volume->clip.max[0] == c.max);
  }

  CHECK(set("name", "") == 1);
  CHECK(set("name", "taken") == 0);
  CHECK(std::string(volume->name) == "taken_2");
  CHECK(get_voxelfield_by_name("taken_2") == volume);
  CHECK(get_voxelfield_by_name("Main") == nullptr);
  CHECK(volume_var("taken_2.name")->value == volume->name);
}

TEST_CASE("volumes without variables, and variables that a script destroyed") {
  const volume_world world;
  voxelfield* const volume = make_volume("v");
  var_scope* const array = var_var_find_inscope(rootscope, "vol")->as_scope();
  var_var_destroy_inscope(array, volume_var("v"));
  const ef_vector size = ef_vector_all(2);
  CHECK(voxel_allocate_field(volume, 3, &size, 0, 0) == 0);
  CHECK(voxelfield_rename(volume, "w") == -1);
  CHECK(voxelfield_destroy(volume) == 0);
  var_var_destroy_inscope(rootscope, var_var_find_inscope(rootscope, "vol"));
  CHECK(voxelfield_destroy(make_volume("x")) == 0);
}

TEST_CASE("volumes as objects") {
  const volume_world world;
  CHECK(MirelVolume::staticTop() == nullptr);
  voxelfield* const second = make_volume("second", sizes(64, 64, 20, 10));
  voxelfield* const first = make_volume("first");
  const auto attribute = [&](const char* name) {
    const char* const text = second->object->getAttribute(name);
    return std::string(text ? text : "(none)");
  };
  CHECK(attribute("size") == "64x64x20x10");
  CHECK(attribute("sizes") == "(none)");
  CHECK(attribute("type") == "Volume");
  CHECK(attribute("name") == "second");
  CHECK(attribute("selnum") == "0");
  volume_metadata_set_var(second->metadata, "Data/Path", "/a/file", nullptr);
  CHECK(attribute("meta/Data/P*") == "/a/file");
  CHECK(attribute("meta/Data") == "(none)");

  CHECK(MirelVolume::staticTop() == first->object);
  CHECK(first->object->Next() == second->object);
  CHECK(second->object->Prev() == first->object);
  CHECK((first->object->Prev() == nullptr && second->object->Next() == nullptr));
  MirelObject other;
  CHECK(get_vf_from_objectptr(second->object) == second);
  CHECK(get_vf_from_objectptr(&other) == nullptr);
  CHECK(get_vf_from_objectptr(nullptr) == nullptr);
  MirelObject* const gone = second->object;
  voxelfield_destroy(second);
  CHECK(get_vf_from_objectptr(gone) == nullptr);
}

TEST_CASE("icons") {
  const volume_world world;
  const auto icon_of = [](const voxelfield* volume, int width, int height) {
    ggi_colorframe* const icon = volume->object->getIconCf(width, height, 0);
    REQUIRE(icon);
    std::string text = std::to_string(icon->width) + "x" + std::to_string(icon->height);
    for (int i = 0; i < std::min(icon->width, 4); ++i) {
      const ggi_color& c = icon->pixels[i];
      char pixel[32];
      snprintf(pixel, sizeof pixel, " %x,%x,%x,%x", c.r, c.g, c.b, c.a);
      text += pixel;
    }
    ggi_colorframe_free(icon);
    return text;
  };
  voxelfield* const slice = make_volume("slice", sizes(4, 1, 1));
  const std::initializer_list<uint16_t> greys = {9, 300, 100, 60000};
  std::ranges::copy(greys, field_of(slice, "Norm")->plane<uint16_t>());
  field_of(slice, "Class")->plane<uint8_t>()[1] = 2;
  CHECK(icon_of(slice, 0, 0).starts_with("32x32 "));
  CHECK(icon_of(slice, 48, 0).starts_with("48x48 "));
  CHECK(icon_of(slice, 4, 1) == "4x1 0,0,0,ffff ff00,ff00,ff00,ffff 0,0,0,ffff ff00,ff00,ff00,ffff");
  slice->flags = VOL_INVERTED;
  CHECK(icon_of(slice, 2, 1) == "2x1 ffff,ffff,ffff,ffff ffff,ffff,ffff,ffff");  // two values: black
  slice->type = VOL_RGB;
  CHECK(icon_of(slice, 4, 1) == "4x1 0,909,0,ffff 202,2c2c,101,ffff 0,6464,0,ffff 0,6060,eaea,ffff");
  CHECK(slice->object->getIconCf(-1, 5, 0) == nullptr);
}
