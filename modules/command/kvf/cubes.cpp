// Filters that see a box around each voxel. Their results go to the back buffer.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/tokenise.h"
#include "modules/command/kvf/kvf.h"
#include "processing/grey_buffer.h"
#include "processing/weighted_rows.h"

namespace {

struct parameters {
  double sigma[3] = {2, 2, 2};
  double sigma_grey = 32;
  double reach[3] = {2, 2, 2};  // in sigmas
  double factor = 1;
};

// `sum` is that of the whole box; a weight reaches `whole`, what neighbours outside the volume would add
// included, if all values are equal.
struct voxel_sum {
  double grey, sum, factor, whole;
};

struct cube_rule {
  weight_shape difference;
  double (*result)(const voxel_sum& at);  // null: the weighted mean
};

const cube_rule mean = {weight_shape::GAUSSIAN, nullptr};
const cube_rule difference = {weight_shape::SOFT_THRESHOLD, [](const voxel_sum& at) {
                                return 32768 + std::floor(at.factor * at.sum + 0.5);
                              }};
const cube_rule added_difference = {weight_shape::SOFT_THRESHOLD, [](const voxel_sum& at) {
                                      return at.grey + std::floor(at.factor * at.sum + 0.5);
                                    }};
const cube_rule rise = {weight_shape::SOFT_THRESHOLD,
                        [](const voxel_sum& at) { return at.grey + std::max(at.factor * at.sum, 0.0); }};
const cube_rule fall = {weight_shape::SOFT_THRESHOLD,
                        [](const voxel_sum& at) { return at.grey + std::min(at.factor * at.sum, 0.0); }};
static double coupled(const voxel_sum& at) { return std::floor(at.sum) * at.factor / at.whole; }
const cube_rule coupling = {weight_shape::GAUSSIAN, coupled};
const cube_rule exponential_coupling = {weight_shape::EXPONENTIAL, coupled};

uint16_t to_grey(double value) {
  return static_cast<uint16_t>(value > 0 ? std::min(value, 65535.0) : 0);  // 0 for no number, too
}

// All weights within the reach, even if that is far longer than any volume.
double sum_of_weights(double sigma, double factor) {
  constexpr int summed = 10000;
  const int reach = filter_reach(sigma, factor, summed);
  if (reach == summed) {  // so smooth that the integral is the same
    return sigma * std::sqrt(2 * std::numbers::pi) * std::erf(factor / std::numbers::sqrt2);
  }
  double sum = 0;
  for (const double weight : filter_weights(weight_shape::GAUSSIAN, sigma, reach)) sum += weight;
  return sum;
}

// The rows that a worker needs.
struct row_buffers {
  std::vector<float> centres, padded;  // the latter with room for neighbours that do not exist
  std::vector<float> weights, differences;
  std::vector<double> sums;
  std::vector<weighted_rows::neighbour<float>> similar;
  std::vector<weighted_rows::neighbour<double>> exact;

  void operator+=(const row_buffers&) {}
};

class cube_filter {
 public:
  cube_filter(const cube_rule& rule, const parameters& how, const voxel_block& block)
      : rule_(rule), how_(how), width_(block.width) {
    const int sizes[] = {block.width, block.height, block.slices};
    for (int i = 0; i < 3; ++i) {
      reach_[i] = filter_reach(how.sigma[i], how.reach[i], sizes[i] - 1);
      weights_[i] = filter_weights(weight_shape::GAUSSIAN, how.sigma[i], reach_[i]);
      for (const double weight : weights_[i]) logarithms_[i].push_back(weighted_rows::logarithm(weight));
      whole_ *= sum_of_weights(how.sigma[i], how.reach[i]);
    }
  }

  row_buffers buffers() const {
    constexpr size_t group = weighted_rows::group;
    const size_t width = (width_ + group - 1) / group * group;
    const float outside = rule_.difference == weight_shape::SOFT_THRESHOLD ? 0 : weighted_rows::nobody;
    row_buffers rows;
    rows.centres.resize(width);
    rows.padded.assign(width + 2 * static_cast<size_t>(reach_[0]), outside);
    rows.weights.resize(width);
    rows.differences.resize(width);
    rows.sums.resize(width);
    rows.similar.resize(weights_[0].size());
    rows.exact.resize(weights_[0].size());
    return rows;
  }

  void filter(const voxel_row& row, row_buffers& mine) const {
    std::copy_n(row.grey, width_, mine.centres.begin());
    std::ranges::fill(mine.weights, 0.0F);
    std::ranges::fill(mine.differences, 0.0F);
    std::ranges::fill(mine.sums, 0.0);
    const voxel_block& block = *row.block;
    for (int z = std::max(row.z - reach_[2], 0); z <= std::min(row.z + reach_[2], block.slices - 1); ++z) {
      if (operation_aborted()) return;
      for (int y = std::max(row.y - reach_[1], 0); y <= std::min(row.y + reach_[1], block.height - 1); ++y) {
        std::copy_n(block.row(y, z).grey, width_, mine.padded.begin() + reach_[0]);
        const int in_y = y - row.y + reach_[1], in_z = z - row.z + reach_[2];
        if (rule_.result) {
          add_exactly(weights_[1][in_y] * weights_[2][in_z], mine);
        } else {
          add_similar(logarithms_[1][in_y] + logarithms_[2][in_z], mine);
        }
      }
    }
    for (int x = 0; x < width_; ++x) {
      const uint16_t grey = row.grey[x];
      uint16_t result = 65535;
      if (grey != 65535) {
        result = rule_.result
                     ? to_grey(rule_.result({static_cast<double>(grey), mine.sums[x], how_.factor, whole_}))
                     : static_cast<uint16_t>(grey + std::floor(mine.differences[x] / mine.weights[x] + 0.5F));
      }
      row.classes[x] = static_cast<uint8_t>(result);
      row.depth[x] = static_cast<uint8_t>(result >> 8);
    }
  }

 private:
  // The row in mine.padded, with the weight that all of it has.
  void add_exactly(double weight, row_buffers& mine) const {
    for (size_t i = 0; i < weights_[0].size(); ++i)
      mine.exact[i] = {&mine.padded[i], weight * weights_[0][i]};
    weighted_rows::add_exactly(mine.exact, mine.centres.data(), static_cast<int>(mine.centres.size()),
                               rule_.difference, how_.sigma_grey, mine.sums.data());
  }
  void add_similar(float logarithm, row_buffers& mine) const {
    const std::vector<float>& along = logarithms_[0];
    for (size_t i = 0; i < along.size(); ++i) mine.similar[i] = {&mine.padded[i], logarithm + along[i]};
    weighted_rows::add_similar(mine.similar, mine.centres.data(), static_cast<int>(mine.centres.size()),
                               weighted_rows::falloff(how_.sigma_grey), mine.weights.data(),
                               mine.differences.data());
  }

  const cube_rule& rule_;
  const parameters how_;
  const int width_;
  int reach_[3];
  std::vector<double> weights_[3];
  std::vector<float> logarithms_[3];
  double whole_ = 1;
};

int filter_cubes(cmdentry* row, cmd_context* context, char* args, const cube_rule& rule) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.reads("Norm");
  call.writes("Class");
  call.writes("Depth");
  call.synopsis("sx sy sz sw fx fy fz fw");
  parameters how;
  const struct {
    const char* name;
    double* value;
  } numbers[] = {{"sx", &how.sigma[0]}, {"sy", &how.sigma[1]}, {"sz", &how.sigma[2]}, {"sw", &how.sigma_grey},
                 {"fx", &how.reach[0]}, {"fy", &how.reach[1]}, {"fz", &how.reach[2]}, {"fw", &how.factor}};
  for (const auto& [name, value] : numbers) {
    if (call.rest()) call.read(name, parse_getdouble, value);
    const bool fits = std::isfinite(*value) && (*value >= 0 || value == &how.factor);
    if (!call.answered() && !fits) return call.illegal();
  }
  if (!call.answered() && how.sigma[0] == 0) return call.illegal();
  call.need_greys(call.volume());
  const std::vector<voxel_block> blocks = call.blocks();
  if (blocks.empty()) return 0;
  const cube_filter filter(rule, how, blocks.front());
  voxel_fill_back_behind_first_block(call.volume());
  call.each_slice("KVF", filter.buffers(), [&filter](const slice_rows& slice, row_buffers& mine) {
    for (const voxel_row& at : slice) {
      if (abort_wanted()) return;
      filter.filter(at, mine);
    }
  });
  return call.done("Filtered");
}

}  // namespace

int mod_command_kvf_kvf(cmdentry* row, cmd_context* context, char* args) {
  return filter_cubes(row, context, args, mean);
}
int mod_command_kvf_nlc(cmdentry* row, cmd_context* context, char* args) {
  return filter_cubes(row, context, args, coupling);
}
int mod_command_kvf_nlc2(cmdentry* row, cmd_context* context, char* args) {
  return filter_cubes(row, context, args, exponential_coupling);
}
int mod_command_kvf_nld(cmdentry* row, cmd_context* context, char* args) {
  return filter_cubes(row, context, args, difference);
}
int mod_command_kvf_nld_add(cmdentry* row, cmd_context* context, char* args) {
  return filter_cubes(row, context, args, added_difference);
}
int mod_command_kvf_nld_posadd(cmdentry* row, cmd_context* context, char* args) {
  return filter_cubes(row, context, args, rise);
}
int mod_command_kvf_nld_negadd(cmdentry* row, cmd_context* context, char* args) {
  return filter_cubes(row, context, args, fall);
}
