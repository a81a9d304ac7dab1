// The list of all volumes: names, order, the current one, selection numbers and groups.
#include "volume/volume_list.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/global_state.h"
#include "core/paths.h"
#include "language/sync.h"
#include "volume/linked_list.h"
#include "volume/volume_names.h"
#include "volume/volume_object.h"
#include "volume/volume_vars.h"

voxelfield* voxelfieldroot;
voxelfield* curvoxelfield;
bool current_volume_was_chosen;

static void count(uint32_t* counter) {
  ++*counter;
  sync_send_field(&global_state, counter);
}

void volume_list_changed() { count(&global_state.volume_list_changes); }
void volume_data_changed() { count(&global_state.volume_data_changes); }

template <class Visit>
static void each_volume(Visit&& visit) {
  for (voxelfield* volume = voxelfieldroot; volume; volume = volume->next) visit(*volume);
}

voxelfield* get_voxelfield_by_name(const char* name) { return names_of_volumes().find(name); }
voxelfield* get_voxelfield_by_number(int n) { return list_at(voxelfieldroot, n); }

// ---- The current volume ----

static bool is_listed(const voxelfield* volume) {
  return volume && list_find(voxelfieldroot, [volume](const voxelfield& each) { return &each == volume; });
}

static voxelfield* before(const voxelfield* volume) {
  return list_find(voxelfieldroot, [volume](const voxelfield& each) {
    return each.next == volume || (!each.next && volume == voxelfieldroot);
  });
}

int voxelfield_set(const char* text) {
  const std::string_view wanted = text;
  if (wanted == "*TOP*") return voxelfield_set_by_vf(voxelfieldroot);
  if (wanted != "*NEXT*" && wanted != "*PREV*") return voxelfield_set_by_vf(get_voxelfield_by_name(text));
  if (!is_listed(curvoxelfield)) return 1;
  if (wanted == "*PREV*") return voxelfield_set_by_vf(before(curvoxelfield));
  return voxelfield_set_by_vf(curvoxelfield->next ? curvoxelfield->next : voxelfieldroot);
}

int voxelfield_set_by_vf(voxelfield* volume) {
  if (!volume) return 1;
  current_volume_was_chosen = true;
  if (volume == curvoxelfield) return 0;
  curvoxelfield = volume;
  volume_vars_follow_current();
  volume_list_changed();
  return 0;
}

uint64_t number_of_current_volume() { return curvoxelfield ? curvoxelfield->number : 0; }

voxelfield* get_voxelfield_with(uint64_t number) {
  if (number == number_of_current_volume()) return curvoxelfield;  // which may be in no list
  return list_find(voxelfieldroot, [=](const voxelfield& each) { return each.number == number; });
}

void choose_volume_or_none(uint64_t number) {
  if (number == number_of_current_volume()) return;
  curvoxelfield = get_voxelfield_with(number);
  volume_vars_follow_current();
  volume_list_changed();
}

// ---- Names and order ----

int voxelfield_rename(voxelfield* volume, const char* name) {
  if (!name) return 0;
  volume_vars_follow_current();
  char shortened[sizeof volume->name];
  zt_strncpy(shortened, name, sizeof shortened);
  if (!volume_vars_rename(volume, shortened)) return -1;
  names_of_volumes().remove(volume);
  zt_strncpy(volume->name, shortened, sizeof volume->name);
  names_of_volumes().add(volume);
  del_volume_object(volume);
  add_volume_object(volume);
  volume_vars_follow_current();
  volume_list_changed();
  return 0;
}

int voxelfield_rename_unique(voxelfield* volume, const char* name) {
  if (!volume) return 1;
  const std::string wanted(name, strnlen(name, longest_volume_name));
  if (wanted == volume->name) return 0;
  const voxelfield* const bearer = get_voxelfield_by_name(wanted.c_str());
  if (!bearer || bearer == volume) return voxelfield_rename(volume, wanted.c_str()) ? 1 : 0;
  const std::string free = names_of_volumes().free_name(wanted, volume_names::NUMBERED);
  return free.empty() || voxelfield_rename(volume, free.c_str()) ? 1 : 0;
}

int voxelfield_movetopos(voxelfield* volume, int position) {
  if (!list_unlink(&voxelfieldroot, volume)) return -1;
  voxelfield** link = &voxelfieldroot;
  while (*link && position != 0) {
    link = &(*link)->next;
    --position;
  }
  list_push(link, volume);
  volume_list_changed();
  return 0;
}

// ---- Selection numbers ----

int get_voxelfield_maxselected() {
  std::vector<int> numbers;
  each_volume([&](const voxelfield& volume) {
    if (volume.selnum != 0) numbers.push_back(volume.selnum);
  });
  std::ranges::sort(numbers);
  for (size_t i = 0; i < numbers.size(); ++i) {
    if (numbers[i] != static_cast<int>(i) + 1) return -1;
  }
  return static_cast<int>(numbers.size());
}

// Adds to the numbers from `first` on.
static void shift_selection(int first, int delta) {
  each_volume([&](voxelfield& volume) {
    if (volume.selnum >= first) volume.selnum += delta;
  });
  volume_list_changed();
}

void voxelfield_unselect(voxelfield* volume) {
  if (!volume) return voxelfield_unselect_all();
  if (volume->selnum == 0) return;
  shift_selection(std::exchange(volume->selnum, 0) + 1, -1);
}

void voxelfield_select(voxelfield* volume, int position) {
  if (!volume) return voxelfield_select_all();
  voxelfield_unselect(volume);
  const int next = get_voxelfield_maxselected() + 1;  // 0: the numbers have gaps
  if (position == 0 || position > next) position = next;
  if (position < 0) position += next;
  position = std::max(position, 1);
  if (position != next) shift_selection(position, 1);
  volume->selnum = position;
  volume_list_changed();
}

void voxelfield_toggleselect(voxelfield* volume, int position) {
  if (!volume) return voxelfield_toggle_all();
  volume->selnum ? voxelfield_unselect(volume) : voxelfield_select(volume, position);
}

void voxelfield_select_all() {
  int number = 0;
  each_volume([&](voxelfield& volume) { volume.selnum = ++number; });
  volume_list_changed();
}

void voxelfield_unselect_all() {
  each_volume([](voxelfield& volume) { volume.selnum = 0; });
  volume_list_changed();
}

void voxelfield_toggle_all() {
  int number = 0;
  each_volume([&](voxelfield& volume) { volume.selnum = volume.selnum ? 0 : ++number; });
  volume_list_changed();
}

// ---- Groups ----

void get_voxelfield_grouprange(int* lowest, int* highest) {
  int low = voxelfieldroot ? voxelfieldroot->group : -1, high = low;
  each_volume([&](const voxelfield& volume) {
    low = std::min(low, volume.group);
    high = std::max(high, volume.group);
  });
  if (lowest) *lowest = low;
  if (highest) *highest = high;
}

int get_voxelfield_maxgroup() {
  int highest;
  get_voxelfield_grouprange(nullptr, &highest);
  return highest;
}

int getvolanz_fromgrouprange(int lowest, int highest) {
  int count = 0;
  each_volume([&](const voxelfield& volume) { count += volume.group >= lowest && volume.group <= highest; });
  return count;
}

// ---- Geometry and change marks ----

static bool are_close(const double* a, const double* b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]) <= 0.01;
}

int voxel_fields_have_same_geometry(const voxelfield* a, const voxelfield* b) {
  return std::equal(a->size.v, a->size.v + 3, b->size.v) && are_close(a->offset, b->offset) &&
         are_close(a->turn, b->turn) && are_close(a->turn + 3, b->turn + 3) &&
         are_close(a->turn + 6, b->turn + 6);
}

int volumeMarkDispByFoR(const char* frame_of_reference, uint32_t bits) {
  int count = 0;
  each_volume([&](voxelfield& volume) {
    if (strcmp(volume.FrameOfReference, frame_of_reference) != 0) return;
    volume.changed |= bits;
    ++count;
  });
  return count;
}

void voxelfields_remove_changetag(uint32_t bits) {
  each_volume([bits](voxelfield& volume) { volume.changed &= ~bits; });
}

int volume_metadata_get_savevar(int index, const char** name, const char** value) {
  if (!curvoxelfield || !curvoxelfield->metadata) return -1;
  const volume_metadata_var* const variable =
      volume_metadata_get_var_bynumber(curvoxelfield->metadata, index);
  if (!variable) return 1;
  *name = variable->name;
  *value = variable->count > 0 && variable->values[0].text ? variable->values[0].text : "";
  return 0;
}
