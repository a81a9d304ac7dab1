// Filters that see the neighbours on a line along one axis. Run once along each axis, they make a filter of
// three dimensions.
#include <algorithm>
#include <cfloat>
#include <cmath>

#include "commands/object_references.h"
#include "language/results.h"
#include "modules/command/kvf/kvf.h"
#include "processing/voxel_lines.h"
#include "processing/weighted_rows.h"

namespace {

using weighted_rows::neighbour;

// The grey values of a bundle, and what its voxels see.
class line_window {
 public:
  line_window(double sigma, int reach) : reach_(reach) {
    for (const double weight : filter_weights(weight_shape::GAUSSIAN, sigma, reach)) {
      weights_.push_back(weighted_rows::logarithm(weight));
    }
  }

  void load(const line_bundle<uint16_t>& grey) {
    length_ = grey.length;
    values_.resize(bundle_offset(length_));
    for (int n = 0; n < length_; ++n) std::copy_n(grey.in(n), bundled_lines, &values_[bundle_offset(n)]);
  }

  int length() const { return length_; }
  const float* row(int n) const { return &values_[bundle_offset(n)]; }
  const std::vector<neighbour<float>>& around(int n) {
    around_.clear();
    for (int k = std::max(n - reach_, 0); k <= std::min(n + reach_, length_ - 1); ++k) {
      around_.push_back({row(k), weights_[k - n + reach_]});
    }
    return around_;
  }

 private:
  const int reach_;
  int length_ = 0;
  std::vector<float> weights_, values_;
  std::vector<neighbour<float>> around_;
};

// Mean(window, n, centres, means) yields the differences between the new values and the centres.
template <class Mean>
class line_kernel {
 public:
  line_kernel(line_window window, Mean mean) : window_(std::move(window)), mean_(mean) {
    for (int i = 0; i < 256; ++i) spared_[i] = sets[i] & SET_PROTECTED;
  }

  int64_t operator()(const line_bundle<uint16_t>& grey) {
    return (*this)(grey, line_bundle<const uint8_t>());
  }

  // Protected classes keep their values.
  int64_t operator()(const line_bundle<uint16_t>& grey, const line_bundle<const uint8_t>& classes) {
    return filter(
        grey, [&](int n) { return window_.row(n); },
        [&](int n, int i) { return classes && spared_[classes.in(n)[i]]; });
  }

  // The centres come from the back buffer.
  int64_t operator()(const line_bundle<uint16_t>& grey, const line_bundle<const uint8_t>& low,
                     const line_bundle<const uint8_t>& high) {
    float centres[bundled_lines];
    return filter(
        grey,
        [&](int n) {
          for (int i = 0; i < bundled_lines; ++i) {
            centres[i] = static_cast<float>(low.in(n)[i] + 256 * high.in(n)[i]);
          }
          return centres;
        },
        [](int, int) { return false; });
  }

 private:
  template <class Centres, class Spared>
  int64_t filter(const line_bundle<uint16_t>& grey, const Centres& centres_of, const Spared& spared) {
    window_.load(grey);
    int64_t count = 0;
    float means[bundled_lines];
    for (int n = 0; n < grey.length; ++n) {
      const float* const centres = centres_of(n);
      mean_(window_, n, centres, means);
      for (int i = 0; i < grey.lines; ++i) {
        if (grey.in(n)[i] == 65535 || spared(n, i)) continue;
        grey.out(n)[i] = static_cast<uint16_t>(static_cast<int>(centres[i]) +
                                               static_cast<int>(std::floor(means[i] + 0.5F)));
        ++count;
      }
    }
    return count;
  }

  line_window window_;
  const Mean mean_;
  bool spared_[256];
};

// Of the neighbours with similar values.
struct similar_mean {
  float falloff;
  weighted_rows::centre_values centre = weighted_rows::among_neighbours;

  void operator()(line_window& window, int n, const float* centres, float* means) const {
    weighted_rows::mean_similar(window.around(n), centres, bundled_lines, falloff, centre, means);
  }
};

struct voted_mean {
  float falloff, dead;
  weighted_rows::voting rule;

  void operator()(line_window& window, int n, const float* centres, float* means) const {
    weighted_rows::mean_by_vote(window.around(n), centres, bundled_lines, falloff, dead, rule, means);
  }
};

// Of what is reached without a large step: at most `most` values on each side, the voxel itself among those
// before.
struct run_mean {
  int most;
  float tolerance;

  void operator()(line_window& window, int n, const float* centres, float* means) const {
    const float *before[100], *behind[100];
    const int left = std::min(most, n + 1), right = std::min(most, window.length() - 1 - n);
    for (int i = 0; i < left; ++i) before[i] = window.row(n - i);
    for (int i = 0; i < right; ++i) behind[i] = window.row(n + 1 + i);
    weighted_rows::mean_of_runs({before, static_cast<size_t>(left)}, {behind, static_cast<size_t>(right)},
                                centres, bundled_lines, tolerance, means);
  }
};

// `titles` names the three axes; `others` are the fields that the kernel sees beside the grey values.
template <class Mean, class... Field>
int64_t filter_lines(voxel_call* call, const char* const* titles, int axis, const line_window& window,
                     Mean mean, Field... others) {
  call->need_greys(call->volume());
  const std::vector<voxel_block> blocks = call->blocks();
  if (blocks.empty()) return 0;
  return count_bundles(titles[axis], line_kernel<Mean>(window, mean),
                       block_lines<uint16_t>(blocks, &voxel_block::grey, axis),
                       block_lines<const uint8_t>(blocks, others, axis)...);
}

int read_axis(voxel_call* call, const char* what) {
  int axis = 0;
  call->read(what, parse_getaxis, &axis);
  if (axis < 0 || axis > 2) call->invalid(what);
  return axis;
}

// Neighbours that no line of the volume has are left out.
int longest_reach(const voxel_call& call) {
  const voxelfield* const volume = call.volume();
  return volume ? std::max({volume->size[0], volume->size[1], volume->size[2]}) : 0;
}

int filter_by_vote(cmdentry* row, cmd_context* context, char* args, const char* const* titles,
                   weighted_rows::voting rule) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(axis sigma sigmaw fx dead)");
  call.writes("Norm");
  const int axis = read_axis(&call, "axis=x/y/z");
  const double sigma = call.double_in(0, 100, "sigma=[0..100]");
  const double sigma_grey = call.double_in(0, 100000, "sigma=[0..100000]");
  const double factor = call.double_in(0, 10, "fak=[0..10]", 2);
  const uint32_t dead = call.uint_in(0, 100000, "tot=[0..100000]", 0);
  if (call.answered()) return 0;
  filter_lines(&call, titles, axis, {sigma, filter_reach(sigma, factor, longest_reach(call))},
               voted_mean{weighted_rows::falloff(sigma_grey), static_cast<float>(dead), rule},
               &voxel_block::classes);
  return call.done("Filtered.");
}

}  // namespace

int mod_command_kvf_kvfs(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([options] axis sigma sigmaw [fx])");
  call.writes("Norm");
  call.range_options();
  const int axis = read_axis(&call, "axis=x/y/z");
  const double sigma = call.double_in(0, 100, "sigma=[0..100]");
  const double sigma_grey = call.double_in(0, 100000, "sigma=[0..100000]");
  const double factor = call.double_in(0, 10, "fak=[0..10]", 2);
  if (call.answered()) return 0;
  const char* const titles[] = {"KVFx X", "KVFs Y", "KVFs Z"};
  return call.voxels_done(
      filter_lines(&call, titles, axis, {sigma, filter_reach(sigma, factor, longest_reach(call))},
                   similar_mean{weighted_rows::falloff(sigma_grey)}, &voxel_block::classes));
}

int mod_command_kvf_kvfpn(cmdentry* row, cmd_context* context, char* args) {
  const char* const titles[] = {"KVF_PN X", "KVF_PN Y", "KVF_PN Z"};
  return filter_by_vote(row, context, args, titles, weighted_rows::groups);
}

int mod_command_kvf_kvfpn2(cmdentry* row, cmd_context* context, char* args) {
  const char* const titles[] = {"KVF_PN2 X", "KVF_PN2 Y", "KVF_PN2 Z"};
  return filter_by_vote(row, context, args, titles, weighted_rows::whole_sides);
}

int mod_command_kvf_kvfsac(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.writes("Norm");
  call.synopsis("(axis sigma sigmaw)");
  const int axis = read_axis(&call, "axis=0..2");
  const auto most = static_cast<int>(call.uint_in(1, 100, "sigma=1..100"));
  const auto tolerance = static_cast<float>(call.uint_in(1, 65536, "sigma=1..65536"));
  if (call.answered()) return 0;
  const char* const titles[] = {"KVFsAC X", "KVFsAC Y", "KVFsAC Z"};
  filter_lines(&call, titles, axis, {0, 0}, run_mean{most, tolerance});
  return call.done("Filtered.");
}

int mod_command_kvf_filtsep_kvf_zfromb(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.reads("Class");
  call.reads("Depth");
  call.writes("Norm");
  rc_set_int(context, -1);
  call.synopsis("(axis sigma sigmaw [factor])");
  call.range_options();
  const int axis = read_axis(&call, "axis=x|y|z");
  const double sigma = call.double_in(0, 100, "sigma=0.0..100.0");
  const double sigma_grey = call.double_in(DBL_MIN, DBL_MAX, "sigmaw>0.0");
  const double factor = call.double_in(DBL_MIN, DBL_MAX, "fak>0.0", 2);
  if (call.answered()) return 0;
  const int reach = static_cast<int>(std::min<double>(sigma * factor, longest_reach(call)));
  const char* const titles[] = {"KVF_ZFB", "KVF_ZFB", "KVF_ZFB"};
  return call.voxels_done(
      filter_lines(&call, titles, axis, {sigma, reach},
                   similar_mean{weighted_rows::falloff(sigma_grey), weighted_rows::anywhere},
                   &voxel_block::classes, &voxel_block::depth));
}
