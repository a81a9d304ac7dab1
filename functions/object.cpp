// $root.func.object: the volumes and meshes of the program by type, name and identifier.

#include "volume/object.h"

#include "core/tokenise.h"
#include "functions/adapter.h"

// Calls `visit` for each object in registry order until it returns true.
template <typename Visitor>
static MirelObject* find_object(Visitor visit) {
  for (int i = 0; const char* type = ztMotrEnumerateTypes(i); ++i) {
    for (MirelObject* object = ztMotrLookup(type); object; object = object->Next()) {
      if (visit(type, *object)) return object;
    }
  }
  return nullptr;
}

static MirelObject* find_by_uid(std::string uid) {
  MRguid_t wanted;
  char* cursor = uid.data();
  if (parse_getuid(&cursor, wanted.words) != 0) return nullptr;
  return find_object([&](const char*, const MirelObject& object) { return object.uid == wanted; });
}

static varentry* list(func_call& call, std::optional<std::string_view> wanted_type,
                      std::optional<std::string_view> wanted_name) {
  varentry* array = var_add_array(call.scope, call.name);
  if (!array) return nullptr;
  int count = 0;
  find_object([&](std::string_view type, MirelObject& object) {
    if (wanted_type.value_or(type) != type || wanted_name.value_or(object.name) != object.name) return false;
    var_scope* item = var_add_struct(array->as_scope(), std::to_string(count++).c_str())->as_scope();
    var_add_string(item, "uid", object.uid.text().c_str());
    var_add_string(item, "type", object.getType());
    var_add_string(item, "name", object.name.c_str());
    return false;
  });
  return array;
}

static const char* attribute(const char* uid, const char* name) {
  MirelObject* object = find_by_uid(uid);
  return object ? object->getAttribute(name) : nullptr;
}

static varentry* variables(func_call& call, const char* uid) {
  MirelObject* object = find_by_uid(uid);
  return object ? var_var_add_toscope_byref(call.scope, call.name, VAR_SCOPEPTR, object->scope) : nullptr;
}

static const function_row rows[] = {
    {"list", script_function<list, "type", "name">},
    {"getattr",
     script_function<attribute, "uidargument must be a string.", "attributeargument must be a string.">},
    {"getvars", script_function<variables, "uidargument must be a string.">},
};

varentry* functions_object_init(var_scope* func) {
  return add_functions(var_add_struct(func, "object")->as_scope(), rows);
}
