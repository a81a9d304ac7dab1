#include "volume/grouping.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "volume/join.h"

namespace {

// ---- Keys ----

const char* key_of(const voxelfield* volume, const char* name) {
  const char* text = nullptr;
  volume_metadata_get_var_byname_old(volume->metadata, name, &text);
  return text;
}

// 0 for a text that is none.
double number_in(const char* text) {
  const double number = strtod(text, nullptr);
  return std::isnan(number) ? 0 : number;
}

std::vector<double> numbers_in(const char* text) {
  constexpr const char* separators = " \t,;:\\/";
  std::vector<double> numbers;
  for (;;) {
    text += strspn(text, separators);
    if (!*text) return numbers;
    numbers.push_back(number_in(text));
    text += strcspn(text, separators);
  }
}

struct member {
  voxelfield* volume;
  const char* key = nullptr;
  std::vector<double> numbers = {};  // of the key, in the modes that compare them
};

std::vector<member> members_of(int lowest, int highest, const char* name, int mode) {
  std::vector<member> members;
  for (voxelfield* volume = voxelfieldroot; volume; volume = volume->next) {
    if (volume->group < lowest || volume->group > highest) continue;
    member& added = members.emplace_back(member{volume});
    if (name) added.key = key_of(volume, name);
    if (!added.key) continue;
    if (mode == KEY_NUMBER) added.numbers = {number_in(added.key)};
    if (mode == KEY_NUMBERS || mode == KEY_VECTOR) added.numbers = numbers_in(added.key);
  }
  return members;
}

bool have_keys(const std::vector<member>& members) {
  return std::ranges::any_of(members, [](const member& each) { return each.key != nullptr; });
}

// Those without a key come last, equal ones in the reverse order of the list.
void sort_by_key(std::vector<member>* members, int mode, const char* marker) {
  if (!have_keys(*members)) return;
  const auto before = [=](const member& a, const member& b) {
    if (!a.key || !b.key) return a.key && !b.key;
    switch (mode) {
      case KEY_TEXT:
        return strcmp(a.key, b.key) < 0;
      case KEY_MARKER:
        return strcmp(a.key, marker) != 0 && strcmp(b.key, marker) == 0;
      case KEY_NUMBER:
        return std::tuple(a.numbers, std::string_view(a.key)) <
               std::tuple(b.numbers, std::string_view(b.key));
      default:
        return a.numbers < b.numbers;
    }
  };
  std::ranges::reverse(*members);
  std::ranges::stable_sort(*members, before);
}

double distance(const std::vector<double>& a, const std::vector<double>& b) {
  if (a.size() != b.size()) return HUGE_VAL;
  double sum = 0;
  for (size_t i = 0; i < a.size(); ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
  return std::sqrt(sum);
}

// Does a new group begin between two neighbours that both have a key?
bool splits(const char* a, const char* b, int mode, const char* parameter) {
  const auto is_parameter = [parameter](const char* key) { return strcmp(key, parameter) == 0; };
  switch (mode) {
    case KEY_TEXT:
      return strcmp(a, b) != 0;
    case KEY_MARKER:
      return is_parameter(a) || is_parameter(b);
    case KEY_NUMBER:
      return !is_parameter(a) || !is_parameter(b);
    case KEY_NUMBERS:
      return std::abs(number_in(a) - number_in(b)) > number_in(parameter);
    default:
      return false;
  }
}

}  // namespace

// ---- Groups ----

int voxelfield_split_meta(const char* name, int lowest, int highest, int mode, const char* parameter) {
  if (mode == KEY_VECTOR) return voxelfield_split_meta_vector(name, lowest, highest, parameter);
  const int first = get_voxelfield_maxgroup() + 1;
  int group = first;
  const member* previous = nullptr;
  const std::vector<member> members = members_of(lowest, highest, name, KEY_TEXT);
  for (const member& each : members) {
    if (previous && (previous->key || each.key)) {
      group += !previous->key || !each.key || splits(previous->key, each.key, mode, parameter);
    }
    each.volume->group = group;
    previous = &each;
  }
  volume_list_changed();
  return group - first + 1;
}

int voxelfield_split_meta_vector(const char* name, int lowest, int highest, const char* tolerance) {
  const int first = get_voxelfield_maxgroup() + 1;
  const double radius = number_in(tolerance);
  int groups = 0;
  std::vector<member> left = members_of(lowest, highest, name, KEY_VECTOR);
  while (!left.empty()) {
    const member seed = left.front();
    std::erase_if(left, [&](const member& each) {
      const bool is_near =
          each.volume == seed.volume ||
          (each.key && seed.key ? distance(each.numbers, seed.numbers) <= radius : each.key == seed.key);
      if (is_near) each.volume->group = first + groups;
      return is_near;
    });
    ++groups;
  }
  volume_list_changed();
  return groups;
}

int voxelfield_group_renumber(int lowest, int highest, int first, int last) {
  const std::vector<member> members = members_of(lowest, highest, nullptr, KEY_TEXT);
  if (last < first || highest < lowest) return -1;
  std::vector<int> groups(members.size());
  std::ranges::transform(members, groups.begin(), [](const member& each) { return each.volume->group; });
  std::ranges::sort(groups);
  groups.erase(std::unique(groups.begin(), groups.end()), groups.end());
  for (const member& each : members) {
    const auto rank = std::ranges::lower_bound(groups, each.volume->group) - groups.begin();
    each.volume->group = static_cast<int>(std::min<int64_t>(int64_t{first} + rank, last));
  }
  return static_cast<int>(groups.size());
}

int voxelfield_group_select(int group, int n) {
  const std::vector<member> members = members_of(group, group, nullptr, KEY_TEXT);
  if (n < 0 || static_cast<size_t>(n) >= members.size()) return -1;
  return voxelfield_set_by_vf(members[n].volume);
}

// ---- Order and positions ----

int voxelfield_sort_meta(const char* name, int lowest, int highest, int mode, const char* marker) {
  std::vector<member> members = members_of(lowest, highest, name, mode);
  if (members.empty()) return 1;
  sort_by_key(&members, mode, marker);
  std::vector<voxelfield*> order(members.size());
  std::ranges::transform(members, order.begin(), &member::volume);
  for (voxelfield* volume = voxelfieldroot; volume; volume = volume->next) {
    if (volume->group < lowest || volume->group > highest) order.push_back(volume);
  }
  voxelfield** link = &voxelfieldroot;
  for (voxelfield* volume : order) link = &(*link = volume)->next;
  *link = nullptr;
  return 0;
}

int voxelfield_cluster_meta(const char* name, int dimension, const char* variable, int lowest, int highest,
                            int mode, const char* parameter) {
  std::vector<member> members = members_of(lowest, highest, name, mode);
  if (members.empty() || dimension < 0 || dimension > 7) return -1;
  debug_printf(LOG_SYS_VARS, LOG_SEV_DEBUG, "Clusters of %s: %zu volumes, parameter %s.\n", name,
               members.size(), parameter);
  sort_by_key(&members, mode, parameter);
  const auto differ = [&](const member& a, const member& b) {
    if (mode != KEY_TEXT && mode != KEY_NUMBER) return false;
    if (!a.key || !b.key) return a.key != b.key;
    return mode == KEY_TEXT ? strcmp(a.key, b.key) != 0
                            : distance(a.numbers, b.numbers) > number_in(parameter);
  };
  int cluster = 0;
  for (size_t i = 0; i < members.size(); ++i) {
    if (i > 0 && differ(members[i - 1], members[i])) ++cluster;
    members[i].volume->grouppos[dimension] = cluster;
  }
  // The keys are texts of the metadata: these change only when nobody reads the keys any more.
  for (const member& each : members) {
    volume_metadata_set_var(each.volume->metadata, variable, name, nullptr);
  }
  debug_printf(LOG_SYS_VARS, LOG_SEV_DEBUG, "%d+1 clusters.\n", cluster);
  return cluster + 1;
}

static bool position_before(const ef_vector& a, const ef_vector& b) {
  return std::lexicographical_compare(a.v, a.v + 8, b.v, b.v + 8);
}

static void count_positions(const std::vector<member>& members, int* duplicates, ef_vector* largest) {
  std::vector<ef_vector> positions;
  *largest = ef_vector_all(-1);
  for (const member& each : members) {
    positions.push_back(each.volume->grouppos);
    ef_vector_max(largest, &positions.back());
  }
  std::ranges::sort(positions, position_before);
  *duplicates = 0;
  for (size_t i = 1; i < positions.size(); ++i) *duplicates += positions[i] == positions[i - 1];
}

// Members that differ along one dimension only close up towards 0 in their order.
static void close_gaps(const std::vector<member>& members, int dimension) {
  struct place {
    ef_vector line;  // the position without the dimension
    int32_t at;
    int32_t* entry;
  };
  std::vector<place> places;
  for (const member& each : members) {
    ef_vector line = each.volume->grouppos;
    ef_vector_max(&line, &ef_vector_null);
    if (line[0] > 0 || line[1] > 0) continue;  // only whole slices are arranged
    const int32_t at = std::exchange(line[dimension], 0);
    places.push_back({line, at, &each.volume->grouppos[dimension]});
  }
  std::ranges::sort(places, [](const place& a, const place& b) {
    return a.line == b.line ? a.at < b.at : position_before(a.line, b.line);
  });
  int32_t rank = 0;
  for (size_t i = 0; i < places.size(); ++i) {
    const bool same_line = i > 0 && places[i].line == places[i - 1].line;
    rank = same_line ? rank + (places[i].at != places[i - 1].at) : 0;
    if (places[i].at > 0) *places[i].entry = rank;
  }
}

int voxelfield_matrix_analyze(const char*, int lowest, int highest, const ef_vector* compact, int* members,
                              int* duplicates, ef_vector* largest) {
  const std::vector<member> found = members_of(lowest, highest, nullptr, KEY_TEXT);
  if (found.empty()) return -1;
  *members = static_cast<int>(found.size());
  count_positions(found, duplicates, largest);
  if (*duplicates > 0) return 0;
  for (int i = 2; i < 8; ++i) {
    if ((*compact)[i] & 1) close_gaps(found, i);
  }
  count_positions(found, duplicates, largest);
  return 0;
}

// ---- Metadata and series ----

int voxel_kill_metadata_outliers(voxelfield* volume, const ef_vector* removed, const ef_vector* offset,
                                 const ef_vector* step) {
  volume_metadata kept;
  if (volume_metadata_copy(&kept, volume->metadata, removed, offset, step, &volume->size) == 0) {
    std::swap(kept.vars, volume->metadata->vars);
    std::swap(kept.count, volume->metadata->count);
    std::swap(kept.capacity, volume->metadata->capacity);
  }
  volume_metadata_destroy(&kept);
  return 0;
}

static double trigger_time(const voxelfield* volume) {
  const ef_vector everywhere = ef_vector_all(-1);
  volume_metadata_var* variable;
  volume_metadata_value* value;
  const int found = volume_metadata_get_var_byname(volume->metadata, "Dicom/(0018,1060)*", &everywhere, 0, 1,
                                                   &variable, &value);
  return found == 0 && value->text ? number_in(value->text) : 0;
}

int voxel_autojoin_on_time() {
  debug_printf(LOG_SYS_VOLUME, LOG_SEV_JUNK, "voxel_autojoin_on_time\n");
  std::vector<member> left = members_of(INT_MIN, INT_MAX, nullptr, KEY_TEXT);
  int joined = 0;
  while (!left.empty()) {
    const voxelfield* const seed = left.front().volume;
    std::vector<std::pair<double, voxelfield*>> series;
    std::erase_if(left, [&](const member& each) {
      debug_printf(LOG_SYS_VOLUME, LOG_SEV_JUNK, "checking on %s %s.\n", seed->name, each.volume->name);
      if (each.volume != seed && !voxel_fields_have_same_geometry(seed, each.volume)) return false;
      const double time = trigger_time(each.volume);
      debug_printf(LOG_SYS_VOLUME, LOG_SEV_JUNK, "same on %s %s, TT2 is %f.\n", seed->name, each.volume->name,
                   time);
      series.emplace_back(time, each.volume);
      return true;
    });
    std::ranges::stable_sort(series, [](const auto& a, const auto& b) { return a.first > b.first; });
    std::vector<voxelfield*> volumes(series.size());
    std::ranges::transform(series, volumes.begin(), [](const auto& each) { return each.second; });
    const std::span others = std::span(volumes).subspan(1);
    for (const voxelfield* volume : others) {
      debug_printf(LOG_SYS_VOLUME, LOG_SEV_JUNK, "Join with %s.\n", volume->name);
    }
    if (!others.empty() && volumes_join(volumes[0], others, 3) == 0)
      joined += static_cast<int>(others.size());
  }
  return joined;
}

void voxelfield_dump_meta(const volume_text* list, int count, const char* name) {
  debug_printf(LOG_SYS_VOLUME, LOG_SEV_JUNK, "vflist for %s is:\n", name);
  for (int i = 0; i < count; ++i) {
    const char* const key = key_of(list[i].volume, name);
    if (key) debug_printf(LOG_SYS_VOLUME, LOG_SEV_JUNK, "%3d: %s:%s\n", i + 1, key, list[i].text);
  }
}
