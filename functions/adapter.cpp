#include "functions/adapter.h"

#include <cctype>
#include <cstring>

varentry* func_call::next() {
  if (!rest) return nullptr;
  varentry* entry = rest->entry;
  rest = rest->next;
  return entry;
}

bool func_call::fail(const char* message) {
  func_fail(error, "%s", message);
  return false;
}

bool func_call::fail_argument(const char* label, const char* requirement) {
  const size_t length = strlen(label);
  const char last = length ? label[length - 1] : ' ';
  if (last == '.') return fail(label);
  const bool is_name = isalnum(static_cast<unsigned char>(last)) != 0;
  func_fail(error, "%s%sargument must be %s", label, is_name ? "-" : "", requirement);
  return false;
}

bool read_argument(func_call& call, const char* label, int32_t& value) {
  const varentry* entry = call.next();
  if (entry && var_toint(entry, &value) == 0) return true;
  return call.fail_argument(label, "convertible to an integer.");
}

bool read_argument(func_call& call, const char* label, int64_t& value) {
  const varentry* entry = call.peek();
  if (!entry || entry->type != VAR_DOUBLE) {
    int32_t number = 0;
    if (!read_argument(call, label, number)) return false;
    value = number;
    return true;
  }
  constexpr double limit = 9007199254740992.0;  // 2^53: whole numbers are exact up to here
  value = static_cast<int64_t>(std::clamp(call.next()->as_double(), -limit, limit));
  return true;
}

bool read_argument(func_call& call, const char* label, double& value) {
  const varentry* entry = call.next();
  if (entry && var_todouble(entry, &value) == 0) return true;
  return call.fail_argument(label, "convertible to double.");
}

static const char* text_of(const varentry& entry) { return entry.value ? entry.as_string() : ""; }

bool read_argument(func_call& call, const char* label, const char*& value) {
  const varentry* entry = call.next();
  if (!entry || entry->type != VAR_STRING) return call.fail_argument(label, "a string.");
  value = text_of(*entry);
  return true;
}

bool read_argument(func_call& call, const char* label, std::string_view& value) {
  const char* text = "";
  if (!read_argument(call, label, text)) return false;
  value = text;
  return true;
}

bool read_argument(func_call& call, const char* label, std::optional<int32_t>& value) {
  const varentry* entry = call.next();
  if (!entry) return true;
  if (var_toint(entry, &value.emplace()) == 0) return true;
  return call.fail_argument(label, "an integer, if given.");
}

bool read_argument(func_call& call, const char* label, std::optional<double>& value) {
  const varentry* entry = call.next();
  if (!entry) return true;
  if (var_todouble(entry, &value.emplace()) == 0) return true;
  return call.fail_argument(label, "convertible to double.");
}

bool read_argument(func_call& call, const char* label, std::optional<std::string_view>& value) {
  const varentry* entry = call.next();
  if (!entry) return true;
  if (entry->type != VAR_STRING) return call.fail_argument(label, "be a string, if given.");
  value = text_of(*entry);
  return true;
}

bool read_argument(func_call& call, const char* label, varentry*& value) {
  value = call.next();
  return value || !*label || call.fail_argument(label, "given.");
}

bool read_argument(func_call& call, const char* label, func_vector& value) {
  const std::string name = label;
  double* const components[] = {&value.x, &value.y, &value.z};
  const char* const members[] = {"x", "y", "z"};
  const varentry* first = call.peek();
  if (first && first->type == VAR_STRUCT) {
    call.next();
    if (!first->value) return call.fail((name + "-argument is NULL struct.").c_str());
    for (int i = 0; i < 3; ++i) {
      const varentry* member = var_var_find_inscope(first->as_scope(), members[i]);
      if (!member || var_todouble(member, components[i]) != 0) {
        return call.fail((name + "-argument struct is not vector.").c_str());
      }
    }
    return true;
  }
  for (int i = 0; i < 3; ++i) {
    if (!read_argument(call, (name + "." + members[i]).c_str(), *components[i])) return false;
  }
  return true;
}

varentry* add_result(func_call& call, int32_t value) { return var_add_int(call.scope, call.name, value); }

varentry* add_result(func_call& call, int64_t value) {
  const auto number = static_cast<int32_t>(value);
  return number == value ? add_result(call, number) : add_result(call, static_cast<double>(value));
}

varentry* add_result(func_call& call, double value) { return var_add_double(call.scope, call.name, value); }

varentry* add_result(func_call& call, const char* value) {
  return value ? var_add_string(call.scope, call.name, value) : nullptr;
}

varentry* add_result(func_call& call, const std::string& value) { return add_result(call, value.c_str()); }

varentry* add_result(func_call& call, std::string_view value) { return add_result(call, std::string(value)); }

varentry* add_result(func_call& call, const std::vector<std::string>& value) {
  varentry* array = var_add_array(call.scope, call.name);
  for (size_t i = 0; i < value.size(); ++i) {
    var_add_string(array->as_scope(), std::to_string(i).c_str(), value[i].c_str());
  }
  return array;
}

varentry* add_result(func_call& call, const func_vector& value) {
  const double components[3] = {value.x, value.y, value.z};
  return var_var_add_vector_toscope_byvalue(call.scope, call.name, components);
}
