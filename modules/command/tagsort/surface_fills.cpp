// Fills that grow before the user's eyes through voxels whose surroundings have a grey level.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <queue>
#include <vector>

#include "commands/voxel_call.h"
#include "gui/input_events.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/filter_weights.h"
#include "processing/voxel_fill.h"

namespace {

// How well the grey values around a voxel agree with a level: 1 when all of them have it. It is the mean of a
// gaussian of their differences, and near ones weigh more.
//
// The mean is made for whole bricks when one of their voxels is asked for, axis by axis.
class coupling {
 public:
  coupling(const voxels<const uint16_t>& grey, double sigma)
      : grey_(grey),
        reach_(std::max(static_cast<int>(2 * sigma + 0.00001), 1)),
        weights_(filter_weights(weight_shape::GAUSSIAN, sigma, reach_)),
        agreement_(65536) {
    const int sizes[] = {grey.width, grey.height, grey.depth};
    for (int i = 0; i < 3; ++i) {
      bricks_in_[i] = (sizes[i] + side - 1) / side;
      sums_[i].resize(sizes[i]);
      for (int at = 0; at < sizes[i]; ++at) {
        each_weight(at, sizes[i], [&](int, double weight) { sums_[i][at] += weight; });
      }
    }
    bricks_.resize(static_cast<size_t>(bricks_in_[0]) * bricks_in_[1] * bricks_in_[2]);
  }

  void look_at(const voxels<const uint16_t>& grey) { grey_ = grey; }

  // The mean around a voxel, cut to a whole number. Turned over, far voxels weigh more.
  int level_around(const voxel_position& at, bool turned_over) const {
    double sum = 0, all = 0;
    each_weight(at.z, grey_.depth, [&](int z, double weight_z) {
      each_weight(at.y, grey_.height, [&](int y, double weight_y) {
        each_weight(at.x, grey_.width, [&](int x, double weight_x) {
          const double weight = weight_x * weight_y * weight_z;
          if (!(weight > 0)) return;
          const double each = turned_over ? 1 / weight : weight;
          sum += each * grey_(x, y, z);
          all += each;
        });
      });
    });
    return static_cast<int>(sum / all);
  }

  void set_level(int level, double sigma) {
    for (int grey = 0; grey < 65536; ++grey) {
      agreement_[grey] = filter_weight(weight_shape::GAUSSIAN, sigma, grey - level);
    }
    for (const size_t brick : made_) bricks_[brick] = {};
    made_.clear();
  }

  // For levels that hold only while few voxels are asked for. Small surroundings are then summed up at once.
  double just_at(const voxel_position& p) {
    constexpr int largest_sum = 3;
    if (reach_ > largest_sum) return at(p);
    double sum = 0;
    each_weight(p.z, grey_.depth, [&](int z, double weight_z) {
      each_weight(p.y, grey_.height, [&](int y, double weight_y) {
        const auto greys = grey_.row(y, z);
        double in_row = 0;
        each_weight(p.x, grey_.width, [&](int x, double weight) { in_row += weight * agreement_[greys[x]]; });
        sum += weight_z * weight_y * in_row;
      });
    });
    return static_cast<float>(sum / (sums_[0][p.x] * sums_[1][p.y] * sums_[2][p.z]));
  }

  double at(const voxel_position& p) {
    const size_t number =
        (static_cast<size_t>(p.z / side) * bricks_in_[1] + p.y / side) * bricks_in_[0] + p.x / side;
    std::vector<float>& brick = bricks_[number];
    if (brick.empty()) {
      make({p.x / side * side, p.y / side * side, p.z / side * side}, &brick);
      made_.push_back(number);
    }
    return brick[(p.z % side * side + p.y % side) * side + p.x % side];
  }

 private:
  static constexpr int side = 32;

  // body(position, weight) for what lies around a position on an axis.
  template <class Body>
  void each_weight(int at, int size, const Body& body) const {
    for (int i = std::max(at - reach_, 0); i <= std::min(at + reach_, size - 1); ++i) {
      body(i, weights_[i - at + reach_]);
    }
  }

  void make(const voxel_position& corner, std::vector<float>* brick) const {
    const int width = std::min(side, grey_.width - corner.x),
              height = std::min(side, grey_.height - corner.y),
              depth = std::min(side, grey_.depth - corner.z);
    const int first_y = std::max(corner.y - reach_, 0),
              last_y = std::min(corner.y + height - 1 + reach_, grey_.height - 1);
    const int first_z = std::max(corner.z - reach_, 0),
              last_z = std::min(corner.z + depth - 1 + reach_, grey_.depth - 1);
    using row = double[side];
    const auto add = [](row& to, const double* from, double weight) {
      for (int x = 0; x < side; ++x) to[x] += weight * from[x];
    };
    const auto divide = [](row& sum, double by) {
      for (double& each : sum) each /= by;
    };

    // Along x and y, for each slice that the brick needs.
    std::vector<double> slices(static_cast<size_t>(last_z - first_z + 1) * side * side);
    const auto row_of = [&](int y, int z) -> row& {
      return reinterpret_cast<row&>(slices[(static_cast<size_t>(z - first_z) * side + y) * side]);
    };
    parallel_slabs(last_z - first_z + 1, [&](int64_t first, int64_t last, int) {
      std::vector<double> values(side + 2 * static_cast<size_t>(reach_));
      for (int z = first_z + static_cast<int>(first); z < first_z + last; ++z) {
        for (int y = first_y; y <= last_y; ++y) {
          const auto greys = grey_.row(y, z);
          for (int i = 0; i < static_cast<int>(values.size()); ++i) {
            const int x = corner.x - reach_ + i;
            values[i] = x >= 0 && x < grey_.width ? agreement_[greys[x]] : 0;
          }
          row mean = {};
          for (int k = 0; k <= 2 * reach_; ++k) add(mean, &values[k], weights_[k]);
          for (int x = 0; x < width; ++x) mean[x] /= sums_[0][corner.x + x];
          for (int to = std::max(y - reach_ - corner.y, 0); to <= std::min(y + reach_ - corner.y, height - 1);
               ++to) {
            add(row_of(to, z), mean, weights_[y - corner.y - to + reach_]);
          }
        }
        for (int y = 0; y < height; ++y) divide(row_of(y, z), sums_[1][corner.y + y]);
      }
    });
    brick->resize(static_cast<size_t>(side) * side * side);
    parallel_slabs(depth, [&](int64_t first, int64_t last, int) {
      for (int z = static_cast<int>(first); z < last; ++z) {
        for (int y = 0; y < height; ++y) {
          row mean = {};
          each_weight(corner.z + z, grey_.depth,
                      [&](int from, double weight) { add(mean, row_of(y, from), weight); });
          divide(mean, sums_[2][corner.z + z]);
          std::copy_n(mean, side, brick->begin() + (static_cast<ptrdiff_t>(z) * side + y) * side);
        }
      }
    });
  }

  voxels<const uint16_t> grey_;
  const int reach_;
  const std::vector<double> weights_;
  std::vector<double> sums_[3];    // of the weights that lie inside, by the position on each axis
  std::vector<double> agreement_;  // of each grey value with the level
  int bricks_in_[3];
  std::vector<std::vector<float>> bricks_;
  std::vector<size_t> made_;
};

struct growth_rules {
  uint8_t target;
  int level;  // -1 and -2: what the seed has
  double sigma, sigma_grey, threshold;
  bool ends_at_press = false;
};

class surface_growth {
 public:
  surface_growth(voxel_call* call, const voxel_block& block, const voxel_position& seed,
                 const growth_rules& rules)
      : call_(call),
        classes_(block.classes),
        seed_(seed),
        rules_(rules),
        old_(classes_(seed.x, seed.y, seed.z)),
        coupling_(block.grey, rules.sigma),
        level_(rules.level < 0 ? coupling_.level_around(seed, rules.level == -2) : rules.level) {}

  // Layer by layer. At first larger differences are tolerated.
  void grow_layers() {
    const waitbar progress("Fill NLC", 50);
    if (!take(seed_)) return;
    voxel_fill layers(classes_.width, classes_.height, classes_.depth);
    layers.start(seed_);
    double sigma = 3 * rules_.sigma_grey;
    do {
      waitbarUpdate(0, 1, 1);
      show();
      sigma = 0.9 * sigma + 0.1 * rules_.sigma_grey;
      if (rules_.threshold != 0) coupling_.set_level(level_, sigma);
    } while (!ended() && layers.spread([&](size_t, size_t to) {
      if (classes_.data[to] != old_) return false;
      const size_t width = classes_.width, height = classes_.height;
      const voxel_position at = {static_cast<int>(to % width), static_cast<int>(to / width % height),
                                 static_cast<int>(to / width / height)};
      return (rules_.threshold == 0 || accepts(coupling_.just_at(at))) && take(at);
    }));
  }

  // In an order of how well voxels agree and how far they are from the seed.
  void grow_in_order() {
    struct candidate {
      double priority;
      voxel_position at;
      bool operator<(const candidate& other) const { return priority < other.priority; }
    };
    const waitbar progress("Fill NLCP", 50);
    if (!take(seed_)) return;
    coupling_.set_level(level_, rules_.sigma_grey);
    std::priority_queue<candidate> border;
    border.push({1, seed_});
    for (int64_t taken = 1; !border.empty() && !ended(); ++taken) {
      const voxel_position at = border.top().at;
      border.pop();
      if (taken % 512 == 0) {
        waitbarUpdate(0, 1, 1);
        show();
        if (ended()) return;
      }
      each_neighbour(classes_, all_neighbours, at, [&](const voxel_position& next, size_t) {
        if (classes_(next.x, next.y, next.z) != old_) return;
        const double agreement = coupling_.at(next);
        if (!accepts(agreement) || !take(next)) return;
        const double distance =
            std::hypot(next.x - seed_.x, next.y - seed_.y, static_cast<double>(next.z - seed_.z));
        border.push({-agreement * std::exp(std::pow(static_cast<double>(taken), 0.3333) / distance), next});
      });
    }
  }

 private:
  bool take(const voxel_position& at) {
    if (old_ == rules_.target || sets[old_] & SET_PROTECTED) return false;
    classes_(at.x, at.y, at.z) = rules_.target;
    return true;
  }
  bool accepts(double agreement) const {
    const double threshold = rules_.threshold;
    return threshold == 0 || (threshold > 0 ? agreement >= threshold : agreement <= -threshold);
  }
  bool ended() const {
    return gone_ || operation_aborted() || (rules_.ends_at_press && input_presses() != presses_);
  }

  // Draws the view, but not more often than anybody could see, and most of the time goes to the fill.
  void show() {
    const auto now = std::chrono::steady_clock::now();
    if (now < next_picture_) return;
    gone_ = !call_->show_work();
    const std::vector<voxel_block> blocks = call_->blocks();
    gone_ = gone_ || blocks.empty();
    if (gone_) return;
    classes_ = blocks.front().classes;
    coupling_.look_at(blocks.front().grey);
    const auto drawn = std::chrono::steady_clock::now();
    next_picture_ = drawn + std::max<std::chrono::steady_clock::duration>(pause, 3 * (drawn - now));
  }

  voxel_call* const call_;
  voxels<uint8_t> classes_;
  const voxel_position seed_;
  const growth_rules rules_;
  const uint8_t old_;
  coupling coupling_;
  const int level_;
  const int presses_ = input_presses();
  bool gone_ = false;  // was the volume taken away while the view was drawn?
  static constexpr std::chrono::milliseconds pause{40};
  std::chrono::steady_clock::time_point next_picture_ = std::chrono::steady_clock::now() + pause;
};

int fill_surface(cmdentry* row, cmd_context* context, char* args, const char* threshold_text,
                 void (surface_growth::*grow)()) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.writes("Class");
  call.reads("Norm");
  call.synopsis("(x y z target greylevel sigma sigmaw thresh)");
  growth_rules rules = {};
  while (call.option("c")) rules.ends_at_press = true;
  call.take_selected_point();
  const voxel_position seed = call.position();
  call.number_from(2);
  rules.target = static_cast<uint8_t>(call.uint_in(0, 255, "target=[0..255]"));
  rules.level = call.int_in(-2, 65535, "level=[0..65535]");
  rules.sigma = call.double_in(0, 10, "sigma=[0..10]");
  rules.sigma_grey = call.double_in(0, 100000, "sigmaw=[0..100000]");
  rules.threshold = call.double_in(-1, 1, threshold_text);
  const std::vector<voxel_block> blocks = call.blocks();
  if (call.answered()) return 0;
  if (!blocks.empty()) {
    surface_growth growth(&call, blocks.front(), seed, rules);
    (growth.*grow)();
  }
  return call.ok();
}

}  // namespace

int mod_command_tagsort_fill_nlc(cmdentry* row, cmd_context* context, char* args) {
  return fill_surface(row, context, args, "thresh=[0..1]", &surface_growth::grow_layers);
}

int mod_command_tagsort_fill_nlcp(cmdentry* row, cmd_context* context, char* args) {
  return fill_surface(row, context, args, "thresh=[-1..1]", &surface_growth::grow_in_order);
}
