#include "volume/object.h"

#include "functions/function_testing.h"

namespace {

class thing : public MirelObject {
 public:
  explicit thing(thing* following) : following_(following) { name = following ? "first" : "second"; }
  const char* getType() override { return "Thing"; }
  MirelObject* Next() override { return following_; }

 private:
  thing* following_;
};

thing* first_thing = nullptr;

}  // namespace

TEST_CASE("objects by type, name and identifier") {
  function_fixture script;
  thing second(nullptr);
  thing first(&second);
  first_thing = &first;
  object_type_entry* const types = MotrRoot;
  ztMotrRegister("Thing", [] { return static_cast<MirelObject*>(first_thing); });
  var_add_int(second.scope, "size", 4);
  var_add_string(script.context.scope, "uid", second.uid.text().c_str());
  script.check({
      {"$object.list(Thing).length()", "2"},
      {"$object.list(Thing)[1].name", "second"},
      {"$object.list(Thing,second)[0].uid==$uid", "1"},
      {"$object.list(,first)[0].type", "Thing"},
      {"$object.list(Nothing).length()", "0"},
      {"$object.getattr($uid,name)", "second"},
      {"typeof($object.getattr($uid,none))+typeof($object.getattr(nonsense,name))", "voidvoid"},
      {"typeof($object.getvars($uid))", "scopeptr"},
      {"$object.getvars($uid).size", "4"},
      {"$object.list(1)", "error: type-argument must be be a string, if given."},
      {"$object.getattr($uid)", "error: attributeargument must be a string."},
      {"$object.getvars(1)", "error: uidargument must be a string."},
  });
  delete MotrRoot;
  MotrRoot = types;
}
