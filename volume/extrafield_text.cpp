// Fields as plain text, and as differences between neighbours, which compress better.
#include <charconv>
#include <cinttypes>
#include <cmath>
#include <cstring>
#include <string>
#include <vector>

#include "volume/elements.h"
#include "volume/extrafield.h"
#include "volume/field_access.h"
#include "volume/field_storage.h"

// ---- Text, one value per line ----

// Four decimals; where these are not all of a number, the shortest text that reads back the same. Whatever
// the locale.
template <class T>
static char* write_real(char* at, char* end, T value) {
  char* const short_end = std::to_chars(at, end, value, std::chars_format::fixed, 4).ptr;
  T again = 0;
  std::from_chars(at, short_end, again);
  return again == value || std::isnan(value) ? short_end : std::to_chars(at, end, value).ptr;
}

template <class T>
static char* write_value(char* at, char* end, T value) {
  if constexpr (std::is_same_v<T, f96>) {
    return write_real(at, end, static_cast<long double>(value));
  } else if constexpr (std::is_floating_point_v<T>) {
    return write_real(at, end, value);
  } else {
    return std::to_chars(at, end, value).ptr;
  }
}

int extrafield_save_ascii(FILE* stream, const extrafield* field) {
  constexpr size_t longest = 5000;  // digits of the largest f96
  std::string text(size_t{1} << 16, '\0');
  char* const begin = text.data();
  char* const end = begin + text.size();
  bool written = true;
  const bool numbers = visit_elements(*field, [&](auto tag) {
    using T = typename decltype(tag)::type;
    char* at = begin;
    for (size_t plane = 0; plane < field->plane_count; ++plane) {
      for (const T value : plane_elements<T>(*field, plane)) {
        at = write_value(at, end, value);
        *at++ = '\n';
        if (static_cast<size_t>(end - at) >= longest) continue;
        written &= fwrite(begin, 1, at - begin, stream) == static_cast<size_t>(at - begin);
        at = begin;
      }
    }
    written &= fwrite(begin, 1, at - begin, stream) == static_cast<size_t>(at - begin);
  });
  return !numbers || !written;
}

static bool scan(FILE* stream, uint8_t* value) { return fscanf(stream, "%" SCNu8, value) == 1; }
static bool scan(FILE* stream, uint16_t* value) { return fscanf(stream, "%" SCNu16, value) == 1; }
static bool scan(FILE* stream, uint32_t* value) { return fscanf(stream, "%" SCNu32, value) == 1; }
static bool scan(FILE* stream, uint64_t* value) { return fscanf(stream, "%" SCNu64, value) == 1; }
static bool scan(FILE* stream, int8_t* value) { return fscanf(stream, "%" SCNd8, value) == 1; }
static bool scan(FILE* stream, int16_t* value) { return fscanf(stream, "%" SCNd16, value) == 1; }
static bool scan(FILE* stream, int32_t* value) { return fscanf(stream, "%" SCNd32, value) == 1; }
static bool scan(FILE* stream, int64_t* value) { return fscanf(stream, "%" SCNd64, value) == 1; }
static bool scan(FILE* stream, float* value) { return fscanf(stream, "%f", value) == 1; }
static bool scan(FILE* stream, double* value) { return fscanf(stream, "%lf", value) == 1; }
static bool scan(FILE* stream, f96* value) {
  long double number;
  if (fscanf(stream, "%Lf", &number) != 1) return false;
  *value = number;
  return true;
}

int extrafield_load_ascii(FILE* stream, extrafield* field) {
  bool complete = true;
  const bool numbers = visit_elements(*field, [&](auto tag) {
    using T = typename decltype(tag)::type;
    for (size_t plane = 0; plane < field->plane_count; ++plane) {
      for (T& value : plane_elements<T>(*field, plane)) {
        complete = scan(stream, &value) && complete;
        if (feof(stream) && !complete) return;
      }
    }
  });
  if (!numbers) return 1;
  extrafield_changed(field);
  return !complete;
}

// ---- Differences ----

namespace {

// All elements form one chain through the planes. It is worked on in links that lie within a plane.
class delta_chain {
 public:
  explicit delta_chain(const extrafield& field)
      : field_(field), per_plane_((field.plane_elements + longest - 1) / longest) {}

  template <class T>
  void encode() const {
    const std::vector<T> before = values_before<T>();
    each_link([&](size_t i) {
      T previous = before[i];
      for (T& value : link<T>(i)) {
        const T current = value;
        value = subtract(current, previous);
        previous = current;
      }
    });
  }

  template <class T>
  void decode() const {
    if constexpr (std::is_integral_v<T>) {
      // Whatever the order of additions, the sum is the same: so add up the links, then go through all at
      // once.
      std::vector<T> before(links() + 1);
      each_link([&](size_t i) {
        T sum = 0;
        for (const T value : link<T>(i)) sum = add(sum, value);
        before[i + 1] = sum;
      });
      for (size_t i = 0; i < links(); ++i) before[i + 1] = add(before[i + 1], before[i]);
      each_link([&](size_t i) { accumulate(link<T>(i), before[i]); });
    } else {
      T last = 0;
      for (size_t i = 0; i < links(); ++i) last = accumulate(link<T>(i), last);
    }
  }

 private:
  static constexpr size_t longest = size_t{1} << 18;

  template <class T>
  static T add(T a, T b) {
    if constexpr (std::is_integral_v<T>) {
      return static_cast<T>(static_cast<uint64_t>(a) + static_cast<uint64_t>(b));
    } else {
      return static_cast<T>(static_cast<long double>(a) + static_cast<long double>(b));
    }
  }
  template <class T>
  static T subtract(T a, T b) {
    if constexpr (std::is_integral_v<T>) {
      return static_cast<T>(static_cast<uint64_t>(a) - static_cast<uint64_t>(b));
    } else {
      return static_cast<T>(static_cast<long double>(a) - static_cast<long double>(b));
    }
  }
  // Turns the differences into values; returns the last one.
  template <class T>
  static T accumulate(std::span<T> values, T last) {
    for (T& value : values) value = last = add(last, value);
    return last;
  }

  size_t links() const { return per_plane_ * field_.plane_count; }

  template <class T>
  std::span<T> link(size_t i) const {
    const size_t first = i % per_plane_ * longest;
    return plane_elements<T>(field_, i / per_plane_)
        .subspan(first, std::min(longest, field_.plane_elements - first));
  }

  template <class T>
  std::vector<T> values_before() const {
    std::vector<T> before(links());
    for (size_t i = 1; i < links(); ++i) before[i] = link<T>(i - 1).back();
    return before;
  }

  template <class Body>
  void each_link(Body&& body) const {
    parallel_slabs(workers_for(field_.plane_bytes * field_.plane_count), static_cast<int64_t>(links()),
                   [&](int64_t first, int64_t last, int) {
                     for (int64_t i = first; i < last; ++i) body(static_cast<size_t>(i));
                   });
  }

  const extrafield& field_;
  const size_t per_plane_;
};

}  // namespace

int extrafield_delta(extrafield* field, int direction) {
  const delta_chain chain(*field);
  return !visit_elements(*field, [&](auto tag) {
    using T = typename decltype(tag)::type;
    direction == 0 ? chain.encode<T>() : chain.decode<T>();
  });
}

int voxel_delta(voxelfield* volume, int direction) {
  // Classes and depths stay: no command would make them of their differences again.
  extrafield* const grey = volume_getfield_checksize_volume("Norm", volume, EF_U16);
  if (grey) extrafield_delta(grey, direction);
  return 0;
}
