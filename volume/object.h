// The objects that scripts and widgets address by type, name and identifier: volumes and meshes.
#pragma once

#include <cstdint>
#include <string>

#include "core/export.h"

struct ggi_colorframe;
struct var_scope;

// 160 bits: host (two words), process, start time, counter.
struct ZT_API_CLASS MRguid_t {
  uint32_t words[5] = {};

  bool operator==(const MRguid_t& other) const;
  static void generate(uint32_t* words);
  std::string text() const;
};

class ZT_API_CLASS MirelObject {
 public:
  MirelObject();
  virtual ~MirelObject();
  MirelObject(const MirelObject&) = delete;
  MirelObject& operator=(const MirelObject&) = delete;

  // A new frame, scaled; a zero width or height follows from the aspect. The caller frees it.
  virtual ggi_colorframe* getIconCf(int, int width, int height);
  virtual const char* getAttribute(const char* name);
  virtual const char* getType();
  virtual MirelObject* Next();
  virtual MirelObject* Prev();
  virtual MirelObject* Top();
  virtual void debugdump();

  int add_ref() { return ++rc; }
  int del_ref() { return --rc; }
  // Expands the expressions of a text with the object's variables under `name`; returns the result's CRC-32.
  uint32_t expandInObjectContext(const char* text, char* buffer, int size, const char* name);

  MRguid_t uid;
  int32_t rc = 0;
  std::string name;
  var_scope* scope;

 private:
  std::string uid_text_;
};

struct object_type_entry {
  object_type_entry* next;
  const char* name;
  MirelObject* (*top)();
};
ZT_API object_type_entry* MotrRoot;

ZT_API int objects_init();
ZT_API int objects_exit();
ZT_API int ztMotrRegister(const char* type, MirelObject* (*top)());
ZT_API int ztMotrInit();
ZT_API const char* ztMotrEnumerateTypes(int index);
ZT_API MirelObject* ztMotrLookup(const char* type);
