#include "volume/grouping.h"

#include <algorithm>
#include <climits>
#include <sstream>

#include "volume/volume_testing.h"

// Volumes a, b, c ... in the order of the list, with these values of "key"; "-" has none.
static void make_keyed(const std::string& keys) {
  volume_world::clear();
  std::istringstream words(keys);
  std::string key;
  for (char name = 'a'; words >> key; ++name) {
    voxelfield* const volume = make_volume(std::string(1, name));
    voxelfield_movetopos(volume, -1);
    if (key != "-") volume_metadata_set_var(volume->metadata, "key", key.c_str(), nullptr);
  }
}

template <class Number>
static std::string each_number(Number&& number) {
  std::string text;
  for (const voxelfield* volume = voxelfieldroot; volume; volume = volume->next) {
    text += (text.empty() ? "" : " ") + std::to_string(number(*volume));
  }
  return text;
}

static std::string groups() {
  return each_number([](const voxelfield& volume) { return volume.group; });
}

TEST_CASE("a range is split where its keys change") {
  const volume_world world;
  const struct {
    std::string keys;
    int mode;
    std::string parameter;
    int count;
    std::string groups;
  } cases[] = {
      {"a a b b a", KEY_TEXT, "", 3, "1 1 2 2 3"},
      {"a - - a", KEY_TEXT, "", 3, "1 2 2 3"},
      {"a x a", KEY_MARKER, "x", 3, "1 2 3"},
      {"x x a x", KEY_NUMBER, "x", 3, "1 1 2 3"},
      {"1.0 1.2 1.9", KEY_NUMBERS, "0.5", 2, "1 1 2"},
      {"1.0 1.4 1.8", KEY_NUMBERS, "0.5", 1, "1 1 1"},  // each is compared with the one before
      {"0\\0 9\\9 0\\1 - 1\\1\\1 -", KEY_VECTOR, "1", 4, "1 2 1 3 4 3"},
      {"1 2 1", KEY_VECTOR, "-1", 3, "1 2 3"},
      {"a b", 7, "", 1, "1 1"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.keys);
    CAPTURE(c.mode);
    make_keyed(c.keys);
    CHECK(voxelfield_split_meta("k*", -999999, 999999, c.mode, c.parameter.c_str()) == c.count);
    CHECK(groups() == c.groups);
  }
  CHECK(voxelfield_split_meta("key", 50, 60, KEY_TEXT, "") == 1);
  CHECK(voxelfield_split_meta("key", 50, 60, KEY_VECTOR, "1") == 0);
}

TEST_CASE("a range is sorted by its keys") {
  const volume_world world;
  const struct {
    std::string keys;
    int mode;
    std::string order;
  } cases[] = {
      {"2 10 - 1", KEY_NUMBER, "d a b c"}, {"2 10 - 1", KEY_TEXT, "d b a c"},
      {"x y x z", KEY_MARKER, "d b c a"},  {"1,5 1/4/9 1:4", KEY_NUMBERS, "c b a"},
      {"- - -", KEY_TEXT, "a b c"},        {"1 1.0 01", KEY_NUMBER, "c a b"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.keys);
    make_keyed(c.keys);
    voxelfield* const stranger = make_volume("s");
    stranger->group = 9;
    CHECK(voxelfield_sort_meta("key", 0, 0, c.mode, "x") == 0);
    CHECK(listed() == c.order + " s");
  }
  CHECK(voxelfield_sort_meta("key", 1, 2, KEY_TEXT, "") == 1);
}

TEST_CASE("keys become positions") {
  const volume_world world;
  const struct {
    std::string keys;
    int mode;
    std::string parameter;
    int count;
    std::string positions;
  } cases[] = {{"20 10 20 30", KEY_NUMBER, "1", 3, "1 0 1 2"},
               {"1 1.5 2.2 -", KEY_NUMBER, "0.6", 3, "0 0 1 2"},
               {"b a b", KEY_TEXT, "", 2, "1 0 1"},
               {"b a b", KEY_MARKER, "b", 1, "0 0 0"},
               {"1 2", KEY_NUMBERS, "", 1, "0 0"},
               {"- -", KEY_TEXT, "", 1, "0 0"}};
  for (const auto& c : cases) {
    CAPTURE(c.keys);
    make_keyed(c.keys);
    const int count = voxelfield_cluster_meta("key", 3, "axis", 0, 0, c.mode, c.parameter.c_str());
    CHECK(count == c.count);
    CHECK(each_number([](const voxelfield& volume) { return volume.grouppos[3]; }) == c.positions);
    const char* axis = nullptr;
    volume_metadata_get_var_byname_old(voxelfieldroot->metadata, "axis", &axis);
    CHECK(std::string(axis ? axis : "") == "key");
  }
  CHECK(voxelfield_cluster_meta("key", 3, "axis", 4, 5, KEY_TEXT, "") == -1);
}

TEST_CASE("gaps between positions are closed") {
  const volume_world world;
  make_keyed("1 2 3 4 5");
  const auto place = [](std::initializer_list<std::pair<int, int>> positions) {
    voxelfield* volume = voxelfieldroot;
    for (const auto& [t, u] : positions) {
      volume->grouppos[3] = t;
      volume->grouppos[4] = u;
      volume = volume->next;
    }
  };
  const auto positions = [](int dimension) {
    return each_number([dimension](const voxelfield& volume) { return volume.grouppos[dimension]; });
  };
  int members, duplicates;
  ef_vector largest, along_t;
  along_t[3] = 1;
  place({{5, 0}, {0, 0}, {2, 0}, {4, 2}, {3, 2}});
  CHECK(voxelfield_matrix_analyze(nullptr, 0, 0, &ef_vector_null, &members, &duplicates, &largest) == 0);
  CHECK((members == 5 && duplicates == 0));
  CHECK((largest[2] == -1 && largest[3] == 5 && largest[4] == 2));
  CHECK(positions(3) == "5 0 2 4 3");
  CHECK(voxelfield_matrix_analyze(nullptr, 0, 0, &along_t, &members, &duplicates, &largest) == 0);
  CHECK(positions(3) == "2 0 1 1 0");
  CHECK(positions(4) == "0 0 0 2 2");
  CHECK(largest[3] == 2);

  place({{5, 0}, {5, 0}, {2, 0}, {4, 2}, {3, 2}});
  CHECK(voxelfield_matrix_analyze(nullptr, 0, 0, &along_t, &members, &duplicates, &largest) == 0);
  CHECK(duplicates == 1);
  CHECK(positions(3) == "5 5 2 4 3");
  CHECK(voxelfield_matrix_analyze(nullptr, 1, 2, &along_t, &members, &duplicates, &largest) == -1);
}

TEST_CASE("groups get new numbers") {
  const volume_world world;
  make_keyed("1 2 3 4 5");
  voxelfield* volume = voxelfieldroot;
  for (const int group : {7, 5, 9, 5, 20}) {
    volume->group = group;
    volume = volume->next;
  }
  CHECK(voxelfield_group_renumber(0, 10, 2, 1) == -1);
  CHECK(voxelfield_group_renumber(10, 0, 1, 2) == -1);
  CHECK(voxelfield_group_select(5, 1) == 0);
  CHECK(std::string(curvoxelfield->name) == "d");
  CHECK(voxelfield_group_select(5, 2) == -1);
  CHECK(voxelfield_group_renumber(0, 10, 1, 2) == 3);
  CHECK(groups() == "2 1 2 1 20");
}

TEST_CASE("metadata of slices that were cut away") {
  const volume_world world;
  voxelfield* const volume = make_volume("v", sizes(1, 1, 2));
  for (int z = 0; z < 8; ++z) {
    const ef_vector slice{{-1, -1, z, -1, -1, -1, -1, -1}};
    volume_metadata_set_var(volume->metadata, "slice", std::to_string(z).c_str(), &slice);
  }
  volume_metadata_set_var(volume->metadata, "whole", "text", nullptr);
  volume->metadata->hu_factor = 2;
  ef_vector removed = ef_vector_all(-1), offset, step = ef_vector_all(1);
  removed[2] = 4;
  offset[2] = 1;
  step[2] = 2;
  CHECK(voxel_kill_metadata_outliers(volume, &removed, &offset, &step) == 0);
  std::string left;
  for (int i = 0; i < volume->metadata->count; ++i) {
    const volume_metadata_var& variable = volume->metadata->vars[i];
    for (int k = 0; k < variable.count; ++k) {
      left += std::to_string(variable.values[k].slice[2]) + variable.values[k].text + " ";
    }
  }
  CHECK(left == "01 13 -1text ");
  CHECK(volume->metadata->hu_factor == 2);
}

TEST_CASE("volumes of one place become a series, the latest first") {
  const volume_world world;
  const struct {
    std::string name;
    int time;
    double offset;
  } volumes[] = {{"a100", 100, 0}, {"b1", 1, 5},     {"a300", 300, 0},
                 {"b2", 2, 5},     {"a200", 200, 0}, {"c", 0, 9}};
  for (const auto& v : volumes) {
    voxelfield* const volume = make_volume(v.name, sizes(2, 2, 2));
    voxelfield_movetopos(volume, -1);
    volume->offset[0] = v.offset;
    std::fill_n(field_of(volume, "Norm")->plane<uint16_t>(), 8, static_cast<uint16_t>(v.time));
    volume_metadata_set_var(volume->metadata, "Dicom/(0018,1060)Trigger Time", std::to_string(v.time).c_str(),
                            nullptr);
  }
  CHECK(voxel_autojoin_on_time() == 3);
  CHECK(listed() == "a300 b2 c");
  CHECK(voxelfieldroot->size == sizes(2, 2, 2, 3));
  const extrafield* const norm = field_of(voxelfieldroot, "Norm");
  for (const int plane : {0, 1, 2}) CHECK(norm->plane<uint16_t>(plane)[7] == 300 - 100 * plane);
  CHECK(voxelfieldroot->next->next->dimensions == 3);
}
