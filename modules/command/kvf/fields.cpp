// Filters along any dimension of an extra field, whatever its elements are.
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <limits>

#include "commands/object_references.h"
#include "language/results.h"
#include "modules/command/kvf/kvf.h"
#include "processing/voxel_lines.h"
#include "processing/weighted_rows.h"

namespace {

// A line's elements as doubles, 32 lines side by side.
class real_lines {
 public:
  template <class T>
  void load(const line_bundle<T>& lines) {
    values_.resize(bundle_offset(lines.length));
    for (int n = 0; n < lines.length; ++n) {
      for (int i = 0; i < bundled_lines; ++i) values_[bundle_offset(n) + i] = real(lines.in(n)[i]);
    }
  }
  const double* row(int n) const { return &values_[bundle_offset(n)]; }

  template <class T>
  static double real(const T& value) {
    if constexpr (std::is_same_v<T, f96>)
      return static_cast<double>(static_cast<long double>(value));
    else
      return static_cast<double>(value);
  }

 private:
  std::vector<double> values_;
};

// Cut to what the type can hold; 0 for what is no number.
template <class T>
T element(double value) {
  if constexpr (std::is_integral_v<T>) {
    if (!(value > static_cast<double>(std::numeric_limits<T>::min()))) {
      return std::isnan(value) ? 0 : std::numeric_limits<T>::min();
    }
    if (value >= static_cast<double>(std::numeric_limits<T>::max())) return std::numeric_limits<T>::max();
  }
  return static_cast<T>(value);
}

// A difference is added to the element itself, so that large whole numbers stay exact.
template <class T>
T moved(const T& from, double by) {
  if constexpr (std::is_integral_v<T>) {
    const double whole = std::floor(by + 0.5);
    if (std::abs(whole) < 1e15) {  // between two elements lies one of the type
      return static_cast<T>(static_cast<uint64_t>(from) + static_cast<uint64_t>(static_cast<int64_t>(whole)));
    }
    return element<T>(static_cast<double>(from) + whole);
  } else {
    return static_cast<T>(real_lines::real(from) + by);
  }
}

template <class T>
struct similar_kernel {
  std::vector<double> weights;
  double sigma;
  real_lines values = {};
  std::vector<weighted_rows::neighbour_of_reals> around = {};

  int64_t operator()(const line_bundle<T>& lines) {
    values.load(lines);
    const int reach = static_cast<int>(weights.size()) / 2;
    double means[bundled_lines];
    for (int n = 0; n < lines.length; ++n) {
      around.clear();
      for (int k = std::max(n - reach, 0); k <= std::min(n + reach, lines.length - 1); ++k) {
        around.push_back({values.row(k), weights[k - n + reach]});
      }
      weighted_rows::mean_similar(around, values.row(n), bundled_lines, sigma, means);
      for (int i = 0; i < bundled_lines; ++i) lines.out(n)[i] = moved(lines.in(n)[i], means[i]);
    }
    return int64_t{lines.length} * lines.lines;
  }
};

template <class T>
struct linear_kernel {
  std::vector<double> weights;
  double factor, offset;
  real_lines values = {};

  int64_t operator()(const line_bundle<T>& lines) {
    values.load(lines);
    const int reach = static_cast<int>(weights.size()) / 2;
    for (int n = 0; n < lines.length; ++n) {
      double sums[bundled_lines] = {};
      for (int k = std::max(n - reach, 0); k <= std::min(n + reach, lines.length - 1); ++k) {
        const double* const row = values.row(k);
        const double weight = weights[k - n + reach];
        for (int i = 0; i < bundled_lines; ++i) sums[i] += weight * row[i];
      }
      for (int i = 0; i < bundled_lines; ++i) lines.out(n)[i] = element<T>(factor * sums[i] + offset);
    }
    return int64_t{lines.length} * lines.lines;
  }
};

struct field_call : command_call {
  using command_call::command_call;
  extrafield* field = nullptr;
  int axis = 0;

  void read_field(int axis_parameter) {
    read("field", parse_getfield_curvol, &field);
    if (!answered() && !visit_elements(*field, [](auto) {})) invalid("fieldtype unsupported");
    number_from(axis_parameter);
    read("axis=0..dim-1", parse_getaxis2, &axis);
    if (!answered() && (axis < 0 || axis >= field->dimensions)) invalid("axis=0..dim-1");
    if (curvoxelfield && field == extrafield_get_byname(&curvoxelfield->fields, "Norm"))
      need_greys(curvoxelfield);
  }
  int reach(double sigma, double factor) const {
    return static_cast<int>(std::min<double>(sigma * factor, field->size[axis]));
  }
  // make(T) is the kernel for elements of that type.
  template <class Make>
  int filter(const char* title, const Make& make) {
    changes(field);
    forget_abort();
    int64_t count = 0;
    visit_elements(*field, [&](auto tag) {
      using T = typename decltype(tag)::type;
      count = count_bundles(title, make(tag), field_lines<T>(*field, axis));
    });
    return voxels_done(count);
  }
};

}  // namespace

int mod_command_kvf_kvfs_field(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1);
  field_call call(row, context, args, "(field axis sigma sigmaw [factor])");
  call.read_field(1);
  const double sigma = call.double_in(0, 100, "sigma=0.0..100.0");
  const double sigma_value = call.double_in(DBL_MIN, DBL_MAX, "sigmaw>0.0");
  const double factor = call.double_in(DBL_MIN, DBL_MAX, "fak>0.0", 2);
  if (call.answered()) return 0;
  const auto weights = filter_weights(weight_shape::GAUSSIAN, sigma, call.reach(sigma, factor));
  return call.filter("KVFS field", [&](auto tag) {
    return similar_kernel<typename decltype(tag)::type>{weights, sigma_value};
  });
}

int mod_command_kvf_gds_field(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1);
  field_call call(row, context, args, "(field axis sigma [amplify] [offset] [sigmafactor)");
  call.read_field(2);
  const double sigma = call.double_in(0, 100, "sigma=0.0..100.0");
  double amplification = call.double_in(-DBL_MAX, DBL_MAX, "amplify", 1), offset = 0, factor = 2;
  if (amplification < 0) {  // ends the list
    amplification = 1;
  } else {
    offset = call.double_in(-DBL_MAX, DBL_MAX, "offset", 0);
    factor = call.double_in(DBL_MIN, DBL_MAX, "fak>0.0", 2);
  }
  if (call.answered()) return 0;
  const auto weights = filter_weights(weight_shape::GAUSSIAN_DERIVATIVE, sigma, call.reach(sigma, factor));
  return call.filter("GDS field", [&](auto tag) {
    return linear_kernel<typename decltype(tag)::type>{weights, amplification, offset};
  });
}
