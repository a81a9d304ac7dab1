#include "volume/volume_names.h"

#include <cstring>

#include "core/character_sets.h"

volume_names& names_of_volumes() {
  static volume_names names;
  return names;
}

void volume_names::add(voxelfield* volume) {
  bearer& entry = bearers_[utf8_as_text(volume->name)];
  entry.volume = ++entry.count == 1 ? volume : nullptr;
}

void volume_names::remove(const voxelfield* volume) {
  const auto found = bearers_.find(utf8_as_text(volume->name));
  if (found == bearers_.end()) return;
  bearer& entry = found->second;
  entry.volume = nullptr;
  if (--entry.count > 0) return;
  if (entry.passed_by) entry.passed_by->candidate.clear();
  bearers_.erase(found);
  if (!bearers_.empty()) return;
  for (auto& searches : searches_) searches.clear();
}

voxelfield* volume_names::find(const std::string& name) {
  const std::string text = utf8_as_text(name);
  const auto found = bearers_.find(text);
  if (found == bearers_.end()) return nullptr;
  if (found->second.volume) return found->second.volume;
  voxelfield* volume = voxelfieldroot;
  while (volume && text != utf8_as_text(volume->name)) volume = volume->next;
  if (found->second.count == 1) found->second.volume = volume;
  return volume;
}

// Counts up like an odometer of digits and letters, which never turns the first character.
static void count_up(std::string* name) {
  for (size_t i = name->size(); i-- > 1;) {
    char& c = (*name)[i];
    switch (c) {
      case '9':
      case '\xff':
        c = '0';
        break;
      case 'z':
        c = 'a';
        break;
      case 'Z':
        c = 'A';
        break;
      default:
        ++c;
        return;
    }
  }
}

std::string volume_names::free_name(const std::string& wanted, rule how) {
  search& state = searches_[how][wanted];
  if (state.candidate.empty()) {
    state.number = 2;
    state.candidate = (wanted + (how == COUNTED ? "_0000" : "_2"));
    if (how == COUNTED && state.candidate.size() > longest_volume_name) {
      state.candidate.resize(longest_volume_name);
    }
  }
  for (;;) {
    if (state.candidate.size() > longest_volume_name || state.number > 999998) return "";
    const auto taken = bearers_.find(utf8_as_text(state.candidate));
    if (taken == bearers_.end()) return state.candidate;
    search*& passed_by = taken->second.passed_by;
    if (passed_by && passed_by != &state) passed_by->candidate.clear();
    passed_by = &state;
    if (how == COUNTED) {
      count_up(&state.candidate);
    } else {
      state.candidate = wanted + "_" + std::to_string(++state.number);
    }
  }
}
