// The table of DICOM partners: who goes by which application entity title. It is kept in the text file
// "AETitleMap" of the system configuration, a line for each, which other programs may read and write at the
// same time. The program itself doesn't look at it; modules may.
#pragma once

#include <string>
#include <vector>

#include "core/export.h"

struct AETitleMapEntry {
  std::string name;  // no two have the same
  std::string title;
  std::string text;  // whatever the other programs keep here
  int flags = 0;
  std::string comment;
};
using AETitleMap = std::vector<AETitleMapEntry>;

// 0, or -2 when the name is taken.
ZT_API_CLASS int AETitleMap_Add(AETitleMap* map, const AETitleMapEntry& entry);
ZT_API_CLASS int AETitleMap_Del(AETitleMap* map, const std::string& name);  // -1 when there is none
// The first that fits, or null.
ZT_API_CLASS const AETitleMapEntry* AETitleMap_FindByName(const AETitleMap& map, const std::string& name);
ZT_API_CLASS const AETitleMapEntry* AETitleMap_FindByAET(const AETitleMap& map, const std::string& title);

// Flags as letters: F, M, S, G, U and E from bit 0 on, D and P from bit 8 on. Others are ignored.
ZT_API_CLASS std::string AETitleMap_flagstochars(int flags);
ZT_API_CLASS int AETitleMap_charstoflags(const std::string& letters);

// Without a path the first file on the configuration's search list that may be used so. Loading adds to the
// map and keeps what it has. 0, or nonzero when a file cannot be read or written; its old content then stays.
ZT_API_CLASS int AETitleMap_Load(AETitleMap* map, const char* path);
ZT_API_CLASS int AETitleMap_Save(const AETitleMap& map, const char* path);
