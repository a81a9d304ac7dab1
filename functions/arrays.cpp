// $root.func.arrays: the methods of arrays and structs.

#include <cmath>
#include <cstring>

#include "functions/adapter.h"

namespace {

// The struct or array whose method is called. Its label is the method's name.
struct members {
  var_scope* scope = nullptr;
};

bool read_argument(func_call& call, const char* label, members& value) {
  const varentry* self = call.self;
  const std::string method = std::string("Calling array.") + label;
  if (!self) return call.fail((method + "() without 'this'.").c_str());
  if (self->type != VAR_ARRAY && self->type != VAR_STRUCT) {
    return call.fail((method + "() on non-array/struct.").c_str());
  }
  value.scope = self->as_scope();
  return value.scope != nullptr;  // without one the result is void
}

}  // namespace

// A member that holds further methods is no element.
static bool is_element(const varentry* entry) { return strcmp(entry->name, "_vft") != 0; }

static int32_t member_count(members of) {
  return static_cast<int32_t>(
      std::count_if(of.scope->entries, of.scope->entries + of.scope->count, is_element));
}

static int32_t exists(members of, const char* name) {
  return var_var_find_link_inscope(of.scope, name) != nullptr;
}

static const char* name_at(members of, int32_t index) {
  if (index < 0) return nullptr;
  for (int i = 0; i < of.scope->count; ++i) {
    if (is_element(of.scope->entries[i]) && index-- == 0) return of.scope->entries[i]->name;
  }
  return nullptr;
}

namespace {

// What a member is sorted by. Values of different types, and those without a type, are not compared.
struct sort_value {
  var_type type = VAR_VOID;
  double number = 0;
  const char* text = "";

  bool comparable_to(const sort_value& other) const { return type != VAR_VOID && type == other.type; }
  bool operator<(const sort_value& other) const {
    return type == VAR_STRING ? strcmp(text, other.text) < 0 : number < other.number;
  }
};

struct sort_item {
  varentry* entry;
  sort_value value;
};

}  // namespace

static sort_value value_of(const varentry* entry) {
  sort_value value;
  if (!entry || !entry->value) return value;
  if (entry->type == VAR_STRING) {
    value.text = entry->as_string();
  } else if ((entry->type != VAR_INT && entry->type != VAR_DOUBLE) ||
             var_todouble(entry, &value.number) != 0 || std::isnan(value.number)) {
    return value;
  }
  value.type = entry->type;
  return value;
}

// Follows a path such as "pos.x" from a struct or an array.
static const varentry* find_path(const varentry* entry, std::string_view path) {
  while (entry && entry->has_scope() && entry->type != VAR_SCOPEPTR) {
    const size_t dot = path.find('.');
    entry = var_var_find_inscope(entry->as_scope(), std::string(path.substr(0, dot)).c_str());
    if (dot == path.npos) return entry;
    path.remove_prefix(dot + 1);
  }
  return nullptr;
}

// Members of one type are sorted among themselves, in the slots that they have. One that cannot be compared
// stays, and those on its two sides do not mix.
static void sort_type(var_scope* scope, var_type type, std::optional<std::string_view> key) {
  std::vector<int> slots;
  std::vector<sort_item> items;
  for (int slot = 0; slot < scope->count; ++slot) {
    varentry* entry = scope->entries[slot];
    if (entry->type != type) continue;
    slots.push_back(slot);
    items.push_back({entry, value_of(key ? find_path(entry, *key) : entry)});
  }
  for (auto first = items.begin(), last = first; first != items.end(); first = last) {
    last = std::find_if_not(first + 1, items.end(),
                            [&](const sort_item& item) { return item.value.comparable_to(first->value); });
    std::stable_sort(first, last, [](const auto& a, const auto& b) { return a.value < b.value; });
  }
  for (size_t i = 0; i < items.size(); ++i) scope->entries[slots[i]] = items[i].entry;
}

// Orders the members by name, then their values: the smallest comes under the first name.
static void sort(members of, std::optional<std::string_view> key) {
  var_scope* scope = of.scope;
  var_scope_sort(scope);
  std::vector<std::string> names;
  names.reserve(scope->count);
  for (int slot = 0; slot < scope->count; ++slot) names.emplace_back(scope->entries[slot]->name);

  if (key) {
    for (const var_type type : {VAR_STRUCT, VAR_ARRAY}) sort_type(scope, type, key);
  } else {
    for (const var_type type : {VAR_INT, VAR_DOUBLE, VAR_STRING}) sort_type(scope, type, {});
  }
  var_scope_reordered(scope);
  for (int slot = 0; slot < scope->count; ++slot) {
    varentry* entry = scope->entries[slot];
    if (names[slot] != entry->name) var_rename(entry, names[slot].c_str());
  }
}

static const function_row rows[] = {
    {"getindex", script_function<name_at, "getindex", "idx">},
    {"exists", script_function<exists, "exists", "indexargument must be a string.">},
    {"length", script_function<member_count, "length">},
    {"sort", script_function<sort, "sort", "member">},
};

varentry* functions_array_entry = nullptr;

varentry* functions_array_init(var_scope* func) {
  functions_array_entry = var_add_struct(func, "arrays");
  var_hold(functions_array_entry);  // arrays find their methods there, whatever scripts delete
  return add_functions(functions_array_entry->as_scope(), rows);
}
