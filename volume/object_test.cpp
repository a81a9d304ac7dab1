#include "volume/object.h"

#include <doctest/doctest.h>

#include <string>

#include "core/identifiers.h"
#include "language/vars.h"

TEST_CASE("objects have identifiers of their own") {
  objects_init();
  MirelObject first;
  MirelObject second;
  CHECK(first.name.size() == 44);
  CHECK_FALSE(first.uid == second.uid);
  CHECK(second.uid.words[4] == first.uid.words[4] + 1);
  CHECK(std::string(first.getAttribute("UID")) == first.uid.text());
  first.name = "named";
  CHECK(std::string(first.getAttribute("name")) == "named");
  CHECK(std::string(first.getAttribute("type")) == "Object");
  CHECK(first.getAttribute("Name") == nullptr);
  objects_exit();
}

TEST_CASE("texts read an object's variables") {
  MirelObject object;
  var_add_int(object.scope, "size", 12);
  char text[64];
  const uint32_t hash = object.expandInObjectContext("is ${$mesh.size * 2} big", text, sizeof text, "mesh");
  CHECK(std::string(text) == "is 24 big");
  CHECK(hash == crc32_text("is 24 big"));
}

TEST_CASE("the newest type of a name answers") {
  static MirelObject object;
  ztMotrRegister("test type", [] { return static_cast<MirelObject*>(nullptr); });
  ztMotrRegister("test type", [] { return &object; });
  CHECK(std::string(ztMotrEnumerateTypes(0)) == "test type");
  CHECK(ztMotrLookup("test type") == &object);
  CHECK(ztMotrLookup("Test type") == nullptr);
  CHECK(ztMotrEnumerateTypes(1000) == nullptr);
  objects_exit();
}
