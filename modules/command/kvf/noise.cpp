// How much the grey values of a box differ from their mean, in numbers and as a plot.
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <string>

#include "core/process.h"
#include "core/tokenise.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/vars.h"
#include "modules/command/kvf/kvf.h"

namespace {

constexpr int farthest = 4096;

struct kvf_noise_result {
  int sigma, sigma2, mean;
  int64_t count;
  double qs1, qs2;
};

class deviations {
 public:
  deviations(const voxels<uint16_t>& grey, const voxel_position& from, const voxel_position& to) {
    std::vector<int64_t> greys(65536);
    for (int z = from.z; z <= to.z; ++z) {
      for (int y = from.y; y <= to.y; ++y) {
        for (const uint16_t value : grey.row(y, z).subspan(from.x, to.x - from.x + 1)) ++greys[value];
      }
    }
    int64_t sum = 0, voxels = 0;
    for (int value = 1; value < 65536; ++value) {  // 0 is no data
      voxels += greys[value];
      sum += value * greys[value];
    }
    count_ = std::max<int64_t>(voxels, 1);
    mean_ = static_cast<int>(sum / count_);
    for (int value = 1; value < 65536; ++value) {
      counts_[std::clamp(value - mean_, -farthest, farthest) + farthest] += greys[value];
    }
  }

  int64_t at(int deviation) const { return counts_[deviation + farthest]; }

  kvf_noise_result measure() const {
    kvf_noise_result result = {};
    result.mean = mean_;
    result.count = count_;
    // The widths within which the two parts of a normal distribution lie.
    const auto first = static_cast<int64_t>(0.6837 * static_cast<double>(count_));
    const auto second = static_cast<int64_t>(0.9554 * static_cast<double>(count_));
    int64_t inside = at(0);
    int width = 0;
    const auto widen = [&](int64_t wanted) {
      while (inside < wanted && width < farthest - 1) {
        ++width;
        inside += at(-width) + at(width);
      }
      return width;
    };
    result.sigma = widen(first);
    result.sigma2 = widen(second);
    const int end1 = std::min(4 * result.sigma, farthest), end2 = std::min(4 * result.sigma2, farthest);
    result.qs1 = misfit(-end1, end1, 0.5, result.sigma, end1 + 1);
    result.qs2 = misfit(-end2, end2 - 1, 2, result.sigma2, end2);
    return result;
  }

 private:
  // How far a gaussian is from the counts, both with the height 1. No number without a width.
  double misfit(int from, int to, double factor, int width, int divisor) const {
    const auto highest = static_cast<double>(*std::max_element(counts_.begin(), counts_.end()));
    if (width == 0 || highest == 0) return std::nan("");
    double sum = 0;
    for (int x = from; x <= to; ++x) {
      const double relative = static_cast<double>(x) / width;
      const double d = static_cast<double>(at(x)) / highest - std::exp(-factor * relative * relative);
      sum += d * d;
    }
    return std::sqrt(sum / divisor);
  }

  std::array<int64_t, 2 * farthest + 1> counts_ = {};
  int64_t count_ = 0;
  int mean_ = 0;
};

template <class... Values>
void append(std::string* text, const char* format, Values... values) {
  char line[500];
  snprintf(line, sizeof line, format, values...);
  *text += line;
}

std::string plot_script(const deviations& found, const kvf_noise_result& noise) {
  const int s = noise.sigma, s2 = noise.sigma2, end = std::min(4 * s2, farthest);
  const auto count = static_cast<long long>(noise.count);
  std::string script;
  append(&script, "set label \"MW=%d\" at graph 0.8,0.8 center\n", noise.mean);
  append(
      &script,
      "plot %lld/(sqrt(2*pi)*%d)*exp(-0.5*x*x/(%d*%d)) title \"1Sigma=%d\","
      "%lld/(sqrt(2*pi)*%.1f)*exp(-2.0*x*x/(%d*%d)) title \"2Sigma=%d\",\"-\" title \"Hist\" with impulses\n",
      count, s, s, s, s, count, s2 * 0.5, s2, s2, s2);
  for (int x = -end; x < end; ++x) append(&script, "%d %lld\n", x, static_cast<long long>(found.at(x)));
  return script + "e\npause 10\n";
}

// The plot stays for a while; nobody waits for it.
void show_plot(const std::string& script) {
  const int file = memfd_create("plot", MFD_CLOEXEC);
  if (file < 0) return;
  child_process plot;
  const auto size = static_cast<ssize_t>(script.size());
  if (write(file, script.data(), script.size()) == size && lseek(file, 0, SEEK_SET) == 0 &&
      spawn_process({"gnuplot"}, {.in = file, .independent = true}, &plot)) {
    forget_process(plot);
  }
  close(file);
}

voxel_position read_corner(voxel_call* call, const voxels<uint16_t>& grey, const char* what) {
  voxel_position corner = {};
  call->read(what, parse_getintvector, &corner.x, &corner.y, &corner.z);
  if (!call->answered() && !contains(grey, corner)) call->invalid(what);
  return corner;
}

}  // namespace

int mod_command_kvf_noise(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(x1 y1 z1 x2 y2 z2)");
  call.reads("Norm");
  const std::vector<voxel_block> blocks = call.blocks();
  if (blocks.empty()) return 0;
  const voxels<uint16_t>& grey = blocks.front().grey;
  const voxel_position a = read_corner(&call, grey, "corner1"), b = read_corner(&call, grey, "corner2");
  if (call.answered()) return 0;
  const deviations found(grey, {std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)},
                         {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)});
  const kvf_noise_result noise = found.measure();
  if (noise.sigma > 0 && noise.sigma2 > 0) show_plot(plot_script(found, noise));
  rc_set_struct(context, 5, VAR_INT, "mean", noise.mean, VAR_INT, "sigma", noise.sigma, VAR_INT, "sigma2",
                noise.sigma2, VAR_DOUBLE, "qs1", noise.qs1, VAR_DOUBLE, "qs2", noise.qs2);
  tcp_printf(context->reply, "302 O.K. Sigma=%d(Q=%.2f) 2Sigma=%d(Q=%.2f) Mean=%d\n", noise.sigma, noise.qs1,
             noise.sigma2, noise.qs2, noise.mean);
  return 0;
}
