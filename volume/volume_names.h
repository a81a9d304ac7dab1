// Who bears which name: thousands of volumes are found and named without a walk through their list. Files and
// clients write umlauts as ISO 8859-1 or as UTF-8, which makes no other name.
#pragma once

#include <string>
#include <unordered_map>

#include "volume/voxelfield.h"

class volume_names {
 public:
  void add(voxelfield* volume);  // under its present name
  void remove(const voxelfield* volume);
  voxelfield* find(const std::string& name);  // several may bear it: the first in the list

  // How names go on when the wanted one is taken: "Main_0000", "Main_0001" ..., or "Main_2", "Main_3" ...
  enum rule { COUNTED, NUMBERED };
  // The first of them that nobody bears. Empty when there is none.
  std::string free_name(const std::string& wanted, rule how);

 private:
  // Where the last search for a free name ended: all before it are taken.
  struct search {
    std::string candidate;  // empty: from the beginning
    int number = 0;
  };
  struct bearer {
    voxelfield* volume = nullptr;  // unknown when null
    int count = 0;
    search* passed_by = nullptr;  // begins anew once this name is free
  };

  std::unordered_map<std::string, bearer> bearers_;
  std::unordered_map<std::string, search> searches_[2];
};

volume_names& names_of_volumes();

constexpr size_t longest_volume_name = sizeof(voxelfield::name) - 1;
