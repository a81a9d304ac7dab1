#include <algorithm>
#include <atomic>
#include <cfloat>
#include <ctime>

#include "core/tokenise.h"
#include "modules/command/tagtone/tagtone.h"

namespace {

// The generator of drand48, whose numbers scripts with a seed of their own rely on.
class random_numbers {
 public:
  explicit random_numbers(uint32_t seed) : state_(uint64_t{seed} << 16 | 0x330e) {}
  double next() {
    state_ = (state_ * 0x5deece66d + 0xb) & 0xffffffffffff;
    return static_cast<double>(state_) * 0x1p-48;
  }

 private:
  uint64_t state_;
};

struct noise {
  bool impulses = false, multiplies = false;
  uint32_t seed = 0;
  double sigma = 1, mu = 0;

  // Returns whether the value was hit.
  bool change(uint16_t* grey, random_numbers* random) const {
    const double drawn = random->next();
    const bool hit = !impulses || drawn < sigma;
    const double amount = !impulses ? drawn * sigma + mu : hit ? mu : 0;
    const double value = multiplies ? *grey * amount : *grey + amount;
    *grey = value > 0 ? static_cast<uint16_t>(std::min(value, 65535.0) + 0.5) : 0;  // NOLINT: positive
    return hit;
  }
};

// An option's word counts by its first letter. False if that is none of the two.
bool read_choice(voxel_call* call, char first, char second, bool* is_second) {
  const std::string word = call->next_word(255).value_or("");
  const int letter = word.empty() ? 0 : word[0] | 0x20;
  *is_second = letter == second;
  return letter == first || letter == second;
}

void read_options(voxel_call* call, noise* kind) {
  kind->seed = static_cast<uint32_t>(time(nullptr));
  while (const char letter = call->option("dcs")) {
    int32_t seed = 0;
    bool readable = false;
    if (letter == 'd') {
      readable = read_choice(call, 'r', 's', &kind->impulses);
    } else if (letter == 'c') {
      readable = read_choice(call, 'a', 'm', &kind->multiplies);
    } else if ((readable = parse_getsint(call->cursor(), &seed) == 0)) {
      kind->seed = static_cast<uint32_t>(seed);
    }
    if (!readable) call->usage();
  }
}

}  // namespace

// The pattern depends on the number of workers: each has its own row of random numbers.
int mod_command_tagtone_markgc_noise(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([-d dist][-c combine][-s seed] sigma mu [class])");
  call.writes("Norm");
  call.reads("Class");
  noise kind;
  read_options(&call, &kind);
  kind.sigma = call.double_in(-DBL_MAX, DBL_MAX, "sigma", 1);
  kind.mu = call.double_in(-DBL_MAX, DBL_MAX, "mu", 0);
  const uint32_t from = call.class_set_or_all("class");
  call.drop_protected(from);
  call.need_greys(call.volume());

  const std::vector<voxel_block> blocks = call.blocks();
  if (blocks.empty()) return 0;
  const voxel_block& block = blocks[0];
  const waitbar progress("MarkGC_Noise", block.grey.depth);
  std::atomic<int64_t> hits = 0;
  // Too few slices for all workers are the last one's.
  const int workers = std::max(worker_count(), 1), idle = block.grey.depth < workers ? workers - 1 : 0;
  parallel_slabs(workers - idle, block.grey.depth, [&](int64_t first, int64_t last, int worker) {
    random_numbers random(kind.seed + idle + worker);
    int64_t mine = 0;
    for (int z = static_cast<int>(first); z < last && !operation_aborted(); ++z) {
      const auto grey = block.grey.slice(z);
      const auto classes = block.classes.slice(z);
      for (size_t i = 0; i < grey.size(); ++i) {
        if (sets[classes[i]] & from) mine += kind.change(&grey[i], &random);
      }
      waitbarUpdate(worker, 1, 0);
    }
    hits += mine;
  });
  return call.voxels_done(hits);
}
