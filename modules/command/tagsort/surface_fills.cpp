// Fills that grow before the user's eyes through voxels whose surroundings have a grey level.
#include <algorithm>
#include <atomic>
#include <bit>
#include <chrono>
#include <span>
#include <utility>
#include <vector>

#include "commands/voxel_call.h"
#include "gui/input_events.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/filter_weights.h"
#include "processing/mask_fill.h"
#include "processing/weighted_rows.h"

namespace {

// How much each grey value agrees with a level: a gaussian of their difference.
class level_agreement {
 public:
  level_agreement() : of_(65536) {}
  void set(int level, double sigma) {
    constexpr double nowhere = 39;  // widths away the gaussian is 0, which takes long to compute
    const double reach = std::min(nowhere * sigma, 65535.0);
    std::ranges::fill(of_, 0);
    const int first = std::max(static_cast<int>(level - reach), 0),
              last = std::min(static_cast<int>(level + reach), 65535);
    for (int grey = first; grey <= last; ++grey) {
      of_[grey] = filter_weight(weight_shape::GAUSSIAN, sigma, grey - level);
    }
  }
  double operator[](uint16_t grey) const { return of_[grey]; }

 private:
  std::vector<double> of_;
};

// What surrounds voxels in the block, up to two widths of a gaussian away: near ones weigh more.
class surroundings {
 public:
  // Bricks are computed at once. Their rows are words of a voxel_mask.
  static constexpr int brick_width = 64, brick_side = 32;
  using brick_row = double[brick_width];

  surroundings(const voxels<const uint16_t>& grey, double sigma)
      : grey_(grey),
        reach_(std::max(static_cast<int>(2 * sigma + 0.00001), 1)),
        weights_(filter_weights(weight_shape::GAUSSIAN, sigma, reach_)) {
    const int sizes[] = {grey.width, grey.height, grey.depth};
    for (int i = 0; i < 3; ++i) {
      sums_[i].resize(sizes[i]);
      for (int at = 0; at < sizes[i]; ++at) {
        each_weight(at, sizes[i], [&](int, double weight) { sums_[i][at] += weight; });
      }
    }
  }

  void look_at(const voxels<const uint16_t>& grey) { grey_ = grey; }

  // The mean grey value, cut to a whole number. Turned over, far voxels weigh more.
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

  // The mean agreement around a voxel: 1 when all greys have the level.
  float agreement(const voxel_position& p, const level_agreement& level) const {
    double sum = 0;
    each_weight(p.z, grey_.depth, [&](int z, double weight_z) {
      each_weight(p.y, grey_.height, [&](int y, double weight_y) {
        const auto greys = grey_.row(y, z);
        double in_row = 0;
        each_weight(p.x, grey_.width, [&](int x, double weight) { in_row += weight * level[greys[x]]; });
        sum += weight_z * weight_y * in_row;
      });
    });
    return static_cast<float>(sum / (sums_[0][p.x] * sums_[1][p.y] * sums_[2][p.z]));
  }

  // Calls body(y, z, means) for the rows of a brick, axis by axis.
  template <class Body>
  void each_row_of_brick(const voxel_position& corner, const level_agreement& level, const Body& body) const {
    const int end_y = std::min(corner.y + brick_side, grey_.height),
              end_z = std::min(corner.z + brick_side, grey_.depth);
    const int first_y = std::max(corner.y - reach_, 0), last_y = std::min(end_y + reach_, grey_.height);
    const int first_z = std::max(corner.z - reach_, 0), last_z = std::min(end_z + reach_, grey_.depth);
    std::vector<double> values(brick_width + 2 * static_cast<size_t>(reach_));
    std::vector<double> along_x(static_cast<size_t>(last_y - first_y) * brick_width);
    std::vector<double> along_xy(static_cast<size_t>(last_z - first_z) * brick_side * brick_width);
    const int first_x = corner.x - reach_;
    const int begin = std::max(first_x, 0), end = std::min(corner.x + brick_width + reach_, grey_.width);
    for (int z = first_z; z < last_z; ++z) {
      for (int y = first_y; y < last_y; ++y) {
        const auto greys = grey_.row(y, z);
        for (int x = begin; x < end; ++x) values[x - first_x] = level[greys[x]];
        weighted_rows::add_weighted(values.data(), 1, weights_, brick_width,
                                    &along_x[static_cast<size_t>(y - first_y) * brick_width]);
      }
      double* const slice = &along_xy[static_cast<size_t>(z - first_z) * brick_side * brick_width];
      for (int y = corner.y; y < end_y; ++y) {
        add_rows(y, first_y, last_y, along_x.data(), brick_width, slice + (y - corner.y) * brick_width);
      }
    }
    brick_row means;
    for (int z = corner.z; z < end_z; ++z) {
      for (int y = corner.y; y < end_y; ++y) {
        add_rows(z, first_z, last_z, &along_xy[(y - corner.y) * brick_width], brick_side * brick_width,
                 means);
        const double weight = sums_[1][y] * sums_[2][z];
        for (int x = corner.x; x < std::min(corner.x + brick_width, grey_.width); ++x) {
          means[x - corner.x] /= weight * sums_[0][x];
        }
        body(y, z, means);
      }
    }
  }

 private:
  // body(position, weight) for what lies around a position on an axis.
  template <class Body>
  void each_weight(int at, int size, const Body& body) const {
    for (int i = std::max(at - reach_, 0); i <= std::min(at + reach_, size - 1); ++i) {
      body(i, weights_[i - at + reach_]);
    }
  }
  // The weighted sum of the rows around one, among those from `first` to `last`.
  void add_rows(int at, int first, int last, const double* rows, int step, double* sum) const {
    const int from = std::max(at - reach_, first), to = std::min(at + reach_ + 1, last);
    const std::span<const double> weights(&weights_[from - at + reach_], to - from);
    weighted_rows::add_weighted(rows + static_cast<ptrdiff_t>(from - first) * step, step, weights,
                                brick_width, sum);
  }

  voxels<const uint16_t> grey_;
  const int reach_;
  const std::vector<double> weights_;
  std::vector<double> sums_[3];  // of the weights that lie inside, by the position on each axis
};

struct growth_rules {
  uint8_t target;
  int level;  // -1 and -2: what the seed has
  double sigma, sigma_grey, threshold;
  bool ends_at_press = false;
};

// Which voxels have surroundings that agree well enough, while the tolerance falls from layer to layer.
//
// The agreement falls with it. So a voxel that is accepted both now and with the last tolerance is so at any
// time in between, and one that is refused both times never is: that is found out for whole bricks. Only the
// others are asked one by one.
class tolerance_marks {
 public:
  tolerance_marks(const voxels<const uint16_t>& grey, const growth_rules& rules, const voxel_position& seed)
      : around_(grey, rules.sigma),
        level_(rules.level < 0 ? around_.level_around(seed, rules.level == -2) : rules.level),
        threshold_(rules.threshold),
        last_tolerance_(rules.sigma_grey),
        accepted_(grey.width, grey.height, grey.depth),
        undecided_(grey.width, grey.height, grey.depth),
        down_((grey.height + side - 1) / side),
        bricks_(accepted_.words * down_ * ((grey.depth + side - 1) / side)) {
    last_.set(level_, last_tolerance_);
  }

  void look_at(const voxels<const uint16_t>& grey) { around_.look_at(grey); }

  void set_tolerance(double sigma) {
    ++layer_;
    if (sigma != tolerance_ && sigma != last_tolerance_) now_.set(level_, sigma);
    tolerance_ = sigma;
  }

  // Takes the next layer. False when there is none.
  bool spread(mask_fill* fill) {
    if (fill->reach_next() == 0) return false;
    fill->each_reached([this](int word, int y, int z, uint64_t asked) {
      const brick& at = bricks_[number(word, y, z)];
      constexpr int lasting = 12;  // layers, after which the tolerance has come much nearer to the last one
      if (at.layer != 0 && (at.layer + lasting > layer_ || !(undecided_.row(y, z)[word] & asked))) return;
      std::atomic_ref(bricks_[number(word, y, z)].wanted).store(true, std::memory_order_relaxed);
    });
    std::vector<size_t> wanted;
    for (size_t i = 0; i < bricks_.size(); ++i) {
      if (std::exchange(bricks_[i].wanted, false)) wanted.push_back(i);
    }
    parallel_bands(static_cast<int64_t>(wanted.size()), 1, [&](int64_t first, int64_t, int) {
      if (!abort_wanted()) look_at_brick(wanted[first]);
    });
    if (operation_aborted()) return false;
    return fill->take_reached([this](int word, int y, int z, uint64_t asked) {
      uint64_t accepted = accepted_.row(y, z)[word] & asked;
      for (uint64_t left = undecided_.row(y, z)[word] & asked; left; left &= left - 1) {
        const voxel_position at = {word * 64 + std::countr_zero(left), y, z};
        if (accepts(around_.agreement(at, current()))) accepted |= left & -left;
      }
      return accepted;
    }) > 0;
  }

 private:
  static constexpr int side = surroundings::brick_side;
  struct brick {
    int layer = 0;  // at which it was looked at last
    bool wanted = false;
  };

  size_t number(int word, int y, int z) const {
    return (static_cast<size_t>(z / side) * down_ + y / side) * accepted_.words + word;
  }
  const level_agreement& current() const { return tolerance_ == last_tolerance_ ? last_ : now_; }
  bool accepts(double agreement) const {
    return threshold_ > 0 ? agreement >= threshold_ : agreement <= -threshold_;
  }

  void look_at_brick(size_t number) {
    const int word = static_cast<int>(number % accepted_.words);
    const voxel_position corner = {word * 64, static_cast<int>(number / accepted_.words % down_) * side,
                                   static_cast<int>(number / accepted_.words / down_) * side};
    const auto each_word = [&](const level_agreement& level, const auto& body) {
      around_.each_row_of_brick(corner, level, [&](int y, int z, const surroundings::brick_row& means) {
        const int width = std::min(surroundings::brick_width, accepted_.width - corner.x);
        uint64_t accepted = 0;
        for (int x = 0; x < width; ++x) accepted |= uint64_t{accepts(static_cast<float>(means[x]))} << x;
        body(accepted, &accepted_.row(y, z)[word], &undecided_.row(y, z)[word]);
      });
    };
    if (bricks_[number].layer == 0) {
      each_word(last_, [](uint64_t at_last, uint64_t* accepted, uint64_t* undecided) {
        *accepted = at_last;
        *undecided = 0;
      });
    }
    if (tolerance_ != last_tolerance_) {
      each_word(now_, [this](uint64_t at_once, uint64_t* accepted, uint64_t* undecided) {
        const uint64_t at_last = threshold_ > 0 ? *accepted : *accepted | *undecided;
        *accepted = at_last & at_once;
        *undecided = at_last ^ at_once;
      });
    }
    bricks_[number].layer = layer_;
  }

  surroundings around_;
  const int level_;
  const double threshold_, last_tolerance_;
  double tolerance_ = -1;
  level_agreement now_, last_;
  int layer_ = 0;
  voxel_mask accepted_, undecided_;  // of the bricks that were looked at
  const size_t down_;                // bricks
  std::vector<brick> bricks_;
};

class surface_growth {
 public:
  surface_growth(voxel_call* call, const voxel_block& block, const voxel_position& seed,
                 const growth_rules& rules)
      : call_(call),
        classes_(block.classes),
        rules_(rules),
        old_(classes_(seed.x, seed.y, seed.z)),
        fill_(voxel_mask(classes_, class_selection::only(old_))),
        marks_(block.grey, rules, seed) {
    fill_.start(seed);
  }

  // Layer by layer. With a tolerance that begins wider, it falls to that of the rules.
  void grow(const char* title, double widened) {
    const waitbar progress(title, 50);
    double sigma = widened * rules_.sigma_grey;
    do {
      waitbarUpdate(0, 1, 1);
      show();
      sigma = 0.9 * sigma + 0.1 * rules_.sigma_grey;
      marks_.set_tolerance(widened == 1 ? rules_.sigma_grey : sigma);
    } while (!ended() && (rules_.threshold == 0 ? fill_.spread() > 0 : marks_.spread(&fill_)));
    if (!gone_) mark();
  }

 private:
  bool ended() const {
    return gone_ || operation_aborted() || (rules_.ends_at_press && input_presses() != presses_);
  }

  // Other commands may have changed classes while the view was drawn.
  void mark() const {
    const class_selection old = class_selection::only(old_);
    const class_change change(rules_.target);
    const voxel_mask& taken = fill_.taken();
    parallel_slabs(taken.depth, [&](int64_t first, int64_t last, int) {
      std::vector<uint64_t> bits(taken.words);
      for (int z = static_cast<int>(first); z < last; ++z) {
        for (int y = 0; y < taken.height; ++y) {
          const uint64_t* const found = taken.row(y, z);
          if (std::all_of(found, found + taken.words, [](uint64_t word) { return word == 0; })) continue;
          uint8_t* const row = classes_.row(y, z).data();
          old.mark(row, taken.width, bits.data());
          for (size_t i = 0; i < taken.words; ++i) bits[i] &= found[i];
          change.apply(row, taken.width, bits.data());
        }
      }
    });
  }

  // Draws the view, but not more often than anybody could see, and most of the time goes to the fill.
  void show() {
    const auto now = std::chrono::steady_clock::now();
    if (now < next_picture_) return;
    mark();
    gone_ = !call_->show_work();
    const std::vector<voxel_block> blocks = call_->blocks();
    gone_ = gone_ || blocks.empty();
    if (gone_) return;
    classes_ = blocks.front().classes;
    marks_.look_at(blocks.front().grey);
    const auto drawn = std::chrono::steady_clock::now();
    next_picture_ = drawn + std::max<std::chrono::steady_clock::duration>(pause, 3 * (drawn - now));
  }

  voxel_call* const call_;
  voxels<uint8_t> classes_;
  const growth_rules rules_;
  const uint8_t old_;
  mask_fill fill_;
  tolerance_marks marks_;
  const int presses_ = input_presses();
  bool gone_ = false;  // was the volume taken away while the view was drawn?
  static constexpr std::chrono::milliseconds pause{40};
  std::chrono::steady_clock::time_point next_picture_ = std::chrono::steady_clock::now() + pause;
};

int fill_surface(cmdentry* row, cmd_context* context, char* args, const char* threshold_text,
                 const char* title, double widened) {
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
  if (blocks.empty()) return call.ok();
  const uint8_t old = blocks.front().classes(seed.x, seed.y, seed.z);
  if (old != rules.target && !(sets[old] & SET_PROTECTED)) {
    surface_growth(&call, blocks.front(), seed, rules).grow(title, widened);
  }
  return call.ok();
}

}  // namespace

int mod_command_tagsort_fill_nlc(cmdentry* row, cmd_context* context, char* args) {
  return fill_surface(row, context, args, "thresh=[0..1]", "Fill NLC", 3);
}

int mod_command_tagsort_fill_nlcp(cmdentry* row, cmd_context* context, char* args) {
  return fill_surface(row, context, args, "thresh=[-1..1]", "Fill NLCP", 1);
}
