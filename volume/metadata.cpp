#include "volume/metadata.h"

#include <cstdio>
#include <cstdlib>
#include <limits>
#include <string>

#include "core/string_pool.h"
#include "volume/metadata_table.h"

static const char* pooled(const char* text) { return ztSpUseString(const_cast<char*>(text), 0); }

// Makes room for `count` elements in an array from malloc, half as many again in advance.
template <class Element>
static bool reserve(Element*& elements, int& capacity, int64_t count) {
  if (count <= capacity) return true;
  constexpr int64_t most = std::numeric_limits<int>::max();
  if (count > most) return false;
  const int64_t wanted = std::min(most, std::max(count, capacity + capacity / 2 + int64_t{2}));
  void* grown = realloc(static_cast<void*>(elements), wanted * sizeof(Element));
  if (!grown) return false;
  elements = static_cast<Element*>(grown);
  capacity = static_cast<int>(wanted);
  return true;
}

bool reserve_values(volume_metadata_var& var, int64_t count) {
  return reserve(var.values, var.capacity, count);
}

template <void (*Change)(const char*, uint32_t)>
static void for_each_text(std::span<const volume_metadata_value> values) {
  for (size_t i = 0; i < values.size();) {
    const size_t first = i;
    while (i < values.size() && values[i].text == values[first].text) ++i;
    Change(values[first].text, static_cast<uint32_t>(i - first));
  }
}

void take_texts(std::span<const volume_metadata_value> values) { for_each_text<string_pool_take>(values); }
void drop_texts(std::span<const volume_metadata_value> values) { for_each_text<string_pool_drop>(values); }

// Variables.

std::span<volume_metadata_var> find_vars(const volume_metadata& store, const char* name) {
  const name_pattern pattern(name);
  const auto vars = vars_of(store);
  const auto first = std::partition_point(vars.begin(), vars.end(), [&](const volume_metadata_var& var) {
    return pattern.compare(var.name) < 0;
  });
  auto last = first;
  while (last != vars.end() && pattern.matches(*last)) ++last;
  return {first, last};
}

volume_metadata_var* exact_var(volume_metadata& store, const char* name) {
  const auto vars = vars_of(store);
  const auto behind = std::partition_point(
      vars.begin(), vars.end(), [&](const volume_metadata_var& var) { return strcmp(var.name, name) < 0; });
  if (behind != vars.end() && strcmp(behind->name, name) == 0) return &*behind;

  const size_t position = behind - vars.begin();
  const char* own_name = pooled(name);
  if (!own_name || !reserve(store.vars, store.capacity, store.count + int64_t{1})) {
    fprintf(stderr, "Cannot allocate memory for metadata pointers.\n");
    ztSpReleaseString(own_name);
    return nullptr;
  }
  volume_metadata_var* var = store.vars + position;
  std::copy_backward(var, store.vars + store.count, store.vars + store.count + 1);
  *var = {own_name, 0, 0, nullptr};
  ++store.count;
  return var;
}

volume_metadata_var* first_or_new_var(volume_metadata& store, const char* name) {
  const auto found = find_vars(store, name);
  if (!found.empty()) return &found.front();
  volume_metadata_var* var = exact_var(store, name);
  if (!var) fprintf(stderr, "AIEE - cannot create Vardef.\n");
  return var;
}

static void destroy_var(const volume_metadata_var& var) {
  drop_texts(values_of(var));
  free(var.values);
  ztSpReleaseString(var.name);
}

int volume_metadata_erase_var(volume_metadata* store, const char* name) {
  if (!store || !name) return -1;
  const auto found = find_vars(*store, name);
  if (found.empty()) return -1;
  volume_metadata_var* var = &found.front();
  destroy_var(*var);
  std::copy(var + 1, store->vars + store->count, var);
  --store->count;
  return 0;
}

volume_metadata* volume_metadata_init(volume_metadata* store) {
  if (store) *store = {};
  return store;
}

void volume_metadata_destroy(volume_metadata* store) {
  if (!store) return;
  for (const volume_metadata_var& var : vars_of(*store)) destroy_var(var);
  free(store->vars);
  store->vars = nullptr;
  store->count = store->capacity = 0;
}

// Values.

volume_metadata_value* value_at_or_behind(const volume_metadata_var& var, const ef_vector& slice) {
  volume_metadata_value* end = var.values + var.count;
  if (var.count > 0 && slice_before(end[-1].slice, slice)) return end;  // slices mostly come in order
  return std::partition_point(
      var.values, end, [&](const volume_metadata_value& value) { return slice_before(value.slice, slice); });
}

volume_metadata_value* value_at(const volume_metadata_var& var, const ef_vector& slice) {
  volume_metadata_value* value = value_at_or_behind(var, slice);
  return value != var.values + var.count && value->slice == slice ? value : nullptr;
}

static bool insert_value(volume_metadata_var& var, const ef_vector& slice, const char* text) {
  const ptrdiff_t position = value_at_or_behind(var, slice) - var.values;
  if (!reserve_values(var, var.count + int64_t{1})) return false;
  const char* own_text = pooled(text);
  if (!own_text) return false;
  volume_metadata_value* value = var.values + position;
  std::copy_backward(value, var.values + var.count, var.values + var.count + 1);
  *value = {slice, own_text};
  ++var.count;
  return true;
}

static bool replace_text(volume_metadata_value& value, const char* text) {
  const char* own_text = pooled(text);  // first: the text may be the old one
  if (!own_text) return false;
  ztSpReleaseString(value.text);
  value.text = own_text;
  return true;
}

// Every text is a line of the files that carry it. A line end inside it would end the file's header early and
// shift all voxels, so the store holds a blank instead.
class one_line {
 public:
  explicit one_line(const char* text) : text_(text) {
    if (!strpbrk(text, "\r\n")) return;
    changed_ = text;
    for (char& c : changed_) {
      if (c == '\r' || c == '\n') c = ' ';
    }
    text_ = changed_.c_str();
  }
  one_line(const one_line&) = delete;
  one_line& operator=(const one_line&) = delete;
  const char* text() const { return text_; }

 private:
  const char* text_;
  std::string changed_;
};

// Files must read back what they hold: there a name ends at "[" or ":", and "#" and "+" in front of one mean
// more.
static bool is_name(const char* name) {
  return name && !strpbrk(name, "\r\n[:") && (!*name || !strchr("#+ \t", *name));
}

int volume_metadata_set_var(volume_metadata* store, const char* name, const char* text,
                            const ef_vector* slice) {
  if (!store || !is_name(name)) return -1;
  if (!text) {
    volume_metadata_erase_var(store, name);
    return 0;
  }
  const one_line line(text);
  volume_metadata_var* var = first_or_new_var(*store, name);
  if (!var) return -1;
  volume_metadata_value* value = nullptr;
  if (slice) {
    value = value_at(*var, *slice);
  } else if (var->count > 0) {
    value = var->values;
    value->slice = ef_vector_all(-1);
  }
  if (value) return replace_text(*value, line.text()) ? 0 : -1;
  return insert_value(*var, slice ? *slice : ef_vector_all(-1), line.text()) ? 1 : -1;
}

int volume_metadata_addto_var(volume_metadata* store, const char* name, const char* text,
                              const ef_vector* slice) {
  if (!store || !is_name(name) || !text) return -1;
  const one_line line(text);
  volume_metadata_var* var = first_or_new_var(*store, name);
  if (!var) return -1;
  const ef_vector position = slice ? *slice : ef_vector_all(-1);
  volume_metadata_value* value = value_at(*var, position);
  if (!value) return insert_value(*var, position, line.text()) ? 1 : -1;

  const size_t old_length = value->text ? strlen(value->text) : 0;
  const size_t added_length = strlen(line.text());
  char* joined = static_cast<char*>(malloc(old_length + added_length + 1));
  if (!joined) return -1;
  if (old_length) memcpy(joined, value->text, old_length);
  memcpy(joined + old_length, line.text(), added_length + 1);
  const char* own_text = ztSpUseString(joined, 1);
  ztSpReleaseString(value->text);
  value->text = own_text;
  return 0;
}

void volume_metadata_destroy_varvalue(volume_metadata_value* value) {
  if (!value) return;
  ztSpReleaseString(value->text);
  value->text = nullptr;
}

// Lookups.

// The n-th value that is compatible with the slice, of neighbours that agree below `dimension`; what is
// passed over is taken off n. Sorted as they are, whole runs of them are decided at once.
static volume_metadata_value* nth_compatible(std::span<volume_metadata_value> values, const ef_vector& slice,
                                             int dimension, int64_t& n) {
  if (std::all_of(slice.v + dimension, slice.v + 8, [](int32_t entry) { return entry < 0; })) {
    if (n < static_cast<int64_t>(values.size())) return &values[n];
    n -= static_cast<int64_t>(values.size());
    return nullptr;
  }
  const int32_t wanted = slice[dimension];
  const auto entries_below = [&](int64_t limit) {
    const auto end = std::partition_point(values.begin(), values.end(), [&](const volume_metadata_value& v) {
      return v.slice[dimension] < limit;
    });
    return static_cast<size_t>(end - values.begin());
  };
  while (!values.empty()) {
    const int32_t entry = values.front().slice[dimension];
    if (wanted >= 0 && entry >= 0 && entry != wanted) {
      if (entry > wanted) return nullptr;
      values = values.subspan(entries_below(wanted));
      continue;
    }
    const bool is_last = values.back().slice[dimension] == entry;
    const auto run = values.first(is_last ? values.size() : entries_below(int64_t{entry} + 1));
    if (auto* value = nth_compatible(run, slice, dimension + 1, n)) return value;
    values = values.subspan(run.size());
  }
  return nullptr;
}

int volume_metadata_get_var_byname(const volume_metadata* store, const char* name, const ef_vector* slice,
                                   int n, int exact, volume_metadata_var** var,
                                   volume_metadata_value** value) {
  if (!store || !name || n < 0) return -1;
  int64_t left = n;
  for (volume_metadata_var& candidate : find_vars(*store, name)) {
    auto values = values_of(candidate);
    if (slice && exact) {
      volume_metadata_value* first = value_at_or_behind(candidate, *slice);
      volume_metadata_value* last = first;
      while (last != candidate.values + candidate.count && last->slice == *slice) ++last;
      values = {first, last};
    }
    volume_metadata_value* found = nth_compatible(values, slice ? *slice : ef_vector_all(-1), 0, left);
    if (!found) continue;
    if (var) *var = &candidate;
    if (value) *value = found;
    return 0;
  }
  return -1;
}

int volume_metadata_get_var_byname_old(const volume_metadata* store, const char* name, const char** text) {
  volume_metadata_value* value = nullptr;
  if (volume_metadata_get_var_byname(store, name, nullptr, 0, 0, nullptr, &value) != 0) return -1;
  if (text) *text = value->text;
  return 0;
}

const char* metadata_text(const volume_metadata* store, const char* name) {
  const char* text = nullptr;
  volume_metadata_get_var_byname_old(store, name, &text);
  return text ? text : "";
}

volume_metadata_var* volume_metadata_get_var_bynumber(const volume_metadata* store, int index) {
  return store && index >= 0 && index < store->count ? store->vars + index : nullptr;
}

volume_metadata_value* volume_metadata_get_varvalue_by_slice(const volume_metadata_var* var,
                                                             const ef_vector* slice) {
  if (!var || var->count == 0) return nullptr;
  return slice ? value_at(*var, *slice) : var->values;
}
