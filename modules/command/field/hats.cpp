// Finds what stands out of a field.
//
// The hat of an element is all that can be reached from it without falling more than the given height below
// it. The element is a top when nothing in its hat, nor beside it, is higher, and all of the hat lies within
// the radius. Elements of equal value in one hat share it, so that it is searched once for all of them.
#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <iterator>
#include <memory>
#include <vector>

#include "commands/object_references.h"
#include "core/tokenise.h"
#include "core/waitbar.h"
#include "language/reply.h"
#include "modules/command/field/entries.h"
#include "modules/command/field/field.h"
#include "volume/elements.h"

namespace {

constexpr double similar = 0.001;  // values that differ by less count as equal

// A bit for each element. Lines along the first dimension are whole words. Workers may share them.
class line_bits {
 public:
  line_bits(size_t lines, int length) : words(length / 64 + 1), bits_(lines * words) {}

  uint64_t word(size_t line, int x) const { return shared(line, x).load(std::memory_order_relaxed); }
  bool has(size_t line, int x) const { return word(line, x) >> x % 64 & 1; }
  // These tell whether the bit was set before.
  bool set(size_t line, int x) {
    const uint64_t bit = uint64_t{1} << x % 64;
    return shared(line, x).fetch_or(bit, std::memory_order_relaxed) & bit;
  }
  bool clear(size_t line, int x) {
    const uint64_t bit = uint64_t{1} << x % 64;
    return shared(line, x).fetch_and(~bit, std::memory_order_relaxed) & bit;
  }

  const size_t words;  // of a line

 private:
  std::atomic_ref<uint64_t> shared(size_t line, int x) const {
    return std::atomic_ref(bits_[line * words + x / 64]);
  }
  mutable std::vector<uint64_t> bits_;
};

struct found_top {
  double value;
  size_t line;
  int x;

  // The most extreme first, then as they lie in the field.
  bool operator<(const found_top& other) const {
    return value != other.value ? value > other.value : std::pair(line, x) < std::pair(other.line, other.x);
  }
};

template <class T>
class hat_search {
 public:
  hat_search(const extrafield& field, int radius, double height, size_t most)
      : field_(field),
        length_(field.size[0]),
        lines_per_plane_(field.plane_elements / length_),
        lines_(lines_per_plane_ * field.plane_count),
        radius_(radius),
        sign_(height > 0 ? 1 : -1),
        height_(std::abs(height)),
        most_(most),
        possible_(lines_, length_),
        tops_(lines_, length_) {
    size_t step = 1;
    for (int k = 1; k < field.dimensions; ++k) {
      line_step_[k] = static_cast<ptrdiff_t>(step);
      step *= field.size[k];
    }
    add_steps({}, field.dimensions - 1);
  }

  std::vector<found_top> tops() {
    const waitbar progress("HatOp", static_cast<int64_t>(2 * lines_));
    parallel_slabs(static_cast<int64_t>(lines_), [this](int64_t first, int64_t last, int worker) {
      std::vector<double> highest(length_ + 2);
      for (int64_t line = first; line < last && !operation_aborted(); ++line) {
        mark_possible(line, highest.data() + 1);
        waitbarUpdate(worker, 1, 0);
      }
    });
    std::vector<std::unique_ptr<hat>> hats(max_workers);
    parallel_bands(static_cast<int64_t>(lines_), 64, [&](int64_t first, int64_t last, int worker) {
      if (!hats[worker]) hats[worker] = std::make_unique<hat>(lines_ * possible_.words);
      for (int64_t line = first; line < last && !operation_aborted(); ++line) {
        judge_line(line, hats[worker].get());
        waitbarUpdate(worker, 1, 0);
      }
    });
    std::vector<found_top> found;
    for (const auto& each : hats) {
      if (each) found.insert(found.end(), each->found.begin(), each->found.end());
    }
    keep_best(&found);
    return found;
  }

 private:
  struct place {
    size_t line;
    ef_vector at;  // in all dimensions
  };
  struct line_step {
    ef_vector by;
    ptrdiff_t lines;
  };

  // What a worker knows of the hat that it searches, and the tops that it found.
  struct hat {
    explicit hat(size_t words) : bits(words) {}

    std::vector<uint64_t> bits;   // as in line_bits
    std::vector<size_t> touched;  // words of them
    std::vector<place> layer, next;
    ef_vector low = ef_vector_null, high = ef_vector_null;  // the box around it
    std::vector<ef_vector> ends;
    std::vector<found_top> found;
  };

  void add_steps(const ef_vector& by, int dimension) {
    if (dimension <= 0) {
      ptrdiff_t lines = 0;
      for (int k = 1; k < field_.dimensions; ++k) lines += by[k] * line_step_[k];
      steps_.push_back({by, lines});
      return;
    }
    for (int step = -1; step <= 1; ++step) {
      ef_vector next = by;
      next[dimension] = step;
      add_steps(next, dimension - 1);
    }
  }

  const T* values(size_t line) const {
    return field_.plane<T>(line / lines_per_plane_) + line % lines_per_plane_ * length_;
  }
  double value(const T& element) const {
    if constexpr (std::is_same_v<T, f96>) {
      return sign_ * static_cast<double>(static_cast<long double>(element));
    } else {
      return sign_ * static_cast<double>(element);
    }
  }

  ef_vector position(size_t line, int x) const {
    ef_vector at = ef_vector_null;
    at[0] = x;
    for (int k = 1; k < field_.dimensions; ++k) {
      at[k] = static_cast<int>(line % field_.size[k]);
      line /= field_.size[k];
    }
    return at;
  }

  // Calls body(line, way there) for this line and those that touch it.
  template <class Body>
  void each_line_around(const place& from, const Body& body) const {
    for (const line_step& step : steps_) {
      bool exists = true;
      for (int k = 1; k < field_.dimensions; ++k) {
        exists &= static_cast<uint32_t>(from.at[k] + step.by[k]) < static_cast<uint32_t>(field_.size[k]);
      }
      if (exists) body(from.line + step.lines, step.by);
    }
  }

  // Elements that no neighbour exceeds.
  void mark_possible(size_t line, double* highest) {
    std::fill_n(highest - 1, length_ + 2, -HUGE_VAL);
    each_line_around({line, position(line, 0)}, [&](size_t other, const ef_vector&) {
      const T* const row = values(other);
      for (int x = 0; x < length_; ++x) {
        const double here = value(row[x]);
        highest[x] = here > highest[x] ? here : highest[x];
      }
    });
    const T* const row = values(line);
    for (int x = 0; x < length_; ++x) {
      if (value(row[x]) + similar >= std::max({highest[x - 1], highest[x], highest[x + 1]})) {
        possible_.set(line, x);
      }
    }
  }

  bool has(const hat& mine, size_t line, int x) const {
    return mine.bits[line * possible_.words + x / 64] >> x % 64 & 1;
  }

  void reach(hat* mine, size_t line, const ef_vector& from, const ef_vector& by, int x) {
    const size_t i = line * possible_.words + x / 64;
    if (!mine->bits[i]) mine->touched.push_back(i);
    mine->bits[i] |= uint64_t{1} << x % 64;
    place to = {line, from};
    for (int k = 1; k < field_.dimensions; ++k) to.at[k] += by[k];
    to.at[0] = x;
    mine->next.push_back(to);
  }

  // Searches the hat. False as soon as it is known that it has no top of this value.
  bool find_hat(hat* mine, size_t line, int x, double top) {
    mine->next.clear();
    const ef_vector start = position(line, x);
    reach(mine, line, start, ef_vector_null, x);
    ef_vector low = start, high = start;
    while (!mine->next.empty()) {
      mine->layer.swap(mine->next);
      mine->next.clear();
      if (abort_wanted()) return false;
      for (const place& from : mine->layer) {
        for (int k = 0; k < field_.dimensions; ++k) {
          low[k] = std::min(low[k], from.at[k]);
          high[k] = std::max(high[k], from.at[k]);
          if (high[k] - low[k] > 2 * radius_ - 2) return false;
        }
        bool possible = true;
        each_line_around(from, [&](size_t other, const ef_vector& by) {
          if (!possible) return;
          const T* const row = values(other);
          for (int to = std::max(from.at[0] - 1, 0); to <= std::min(from.at[0] + 1, length_ - 1); ++to) {
            const double here = value(row[to]);
            // One of the same value that is no candidate any more was found to be no top.
            possible &= !(here > top + similar) && !(here == top && !possible_.has(other, to));
            if ((top - here <= height_ || here == top) && !has(*mine, other, to))
              reach(mine, other, from.at, by, to);
          }
        });
        if (!possible) return false;
      }
    }
    mine->low = low;
    mine->high = high;
    return true;
  }

  // Calls body(line, x) for the elements of the hat.
  template <class Body>
  void each_of_hat(const hat& mine, const Body& body) const {
    for (const size_t i : mine.touched) {
      const int x = static_cast<int>(i % possible_.words) * 64;
      for (uint64_t left = mine.bits[i]; left; left &= left - 1)
        body(i / possible_.words, x + std::countr_zero(left));
    }
  }

  // What lies between two others along an axis is never the farthest.
  bool may_be_farthest(const hat& mine, size_t line, const ef_vector& at) const {
    const auto between = [&](int k, int size) {
      if (at[k] == 0 || at[k] == size - 1) return false;
      if (k == 0) return has(mine, line, at[0] - 1) && has(mine, line, at[0] + 1);
      return has(mine, line - line_step_[k], at[0]) && has(mine, line + line_step_[k], at[0]);
    };
    for (int k = 0; k < field_.dimensions; ++k) {
      if (between(k, field_.size[k])) return false;
    }
    return true;
  }

  int64_t squared_distance(const ef_vector& a, const ef_vector& b) const {
    int64_t sum = 0;
    for (int k = 0; k < field_.dimensions; ++k) sum += int64_t{a[k] - b[k]} * (a[k] - b[k]);
    return sum;
  }

  bool reaches_all(const hat& mine, const ef_vector& at) const {
    const int64_t limit = int64_t{radius_} * radius_;
    ef_vector corner = at;  // the farthest of the box around the hat
    for (int k = 0; k < field_.dimensions; ++k) {
      corner[k] = at[k] - mine.low[k] > mine.high[k] - at[k] ? mine.low[k] : mine.high[k];
    }
    return squared_distance(at, corner) < limit || std::ranges::all_of(mine.ends, [&](const ef_vector& end) {
             return squared_distance(at, end) < limit;
           });
  }

  void judge_line(size_t line, hat* mine) {
    const T* const row = values(line);
    for (int x = 0; x < length_; ++x) {
      if (!possible_.word(line, x)) {
        x |= 63;
      } else if (possible_.has(line, x) && !tops_.has(line, x)) {
        if (x > 0 && value(row[x]) == value(row[x - 1]) && !possible_.has(line, x - 1)) {
          possible_.clear(line, x);  // it shares the hat of its neighbour, which has no top
        } else {
          judge(line, x, mine);
        }
      }
    }
  }

  // Decides about an element, and about all of the same value in its hat. Another worker may do so at the
  // same time, and comes to the same result.
  void judge(size_t line, int x, hat* mine) {
    const double top = value(values(line)[x]);
    const bool complete = find_hat(mine, line, x, top);
    mine->ends.clear();
    if (complete) {
      each_of_hat(*mine, [&](size_t other, int at) {
        const ef_vector end = position(other, at);
        if (may_be_farthest(*mine, other, end)) mine->ends.push_back(end);
      });
    }
    each_of_hat(*mine, [&](size_t other, int at) {
      if (value(values(other)[at]) != top) return;
      if (!complete) {
        possible_.clear(other, at);
      } else if (!tops_.set(other, at) && reaches_all(*mine, position(other, at))) {
        mine->found.push_back({top, other, at});
      }
    });
    for (const size_t i : mine->touched) mine->bits[i] = 0;
    mine->touched.clear();
    if (mine->found.size() > 2 * most_ + 1000000) keep_best(&mine->found);
  }

  void keep_best(std::vector<found_top>* found) const {
    std::sort(found->begin(), found->end());
    if (found->size() > most_) found->resize(most_);
  }

  const extrafield& field_;
  const int length_;
  const size_t lines_per_plane_, lines_;
  const int radius_;
  const double sign_, height_;  // minima are maxima of the negative values
  const size_t most_;
  ptrdiff_t line_step_[8] = {};
  std::vector<line_step> steps_;
  line_bits possible_;  // what is not known to be lower than something in its hat, or too wide
  line_bits tops_;      // what was judged with a hat that may have tops
};

}  // namespace

int mod_command_field_hatop(cmdentry* row, cmd_context* context, char* args) {
  field_call call(row, context, args, "(name radius height [maxerg])");
  extrafield* field = nullptr;
  call.read("field", parse_getfield_curvol, &field);
  const uint32_t radius = call.uint_in(1, 1000, "radius=[1..1000]");
  double height = 0;
  call.read("height", parse_getdouble, &height);
  if (!call.answered() && std::isnan(height)) call.invalid("height");
  uint32_t most = 100000;
  call.optional_read(parse_getuint, &most);
  if (call.answered() || !field) return 0;
  forget_abort();
  std::vector<int32_t> places;
  visit_elements(*field, [&](auto tag) {
    hat_search<typename decltype(tag)::type> search(*field, static_cast<int>(radius), height, most);
    const std::vector<found_top> tops = search.tops();
    std::ranges::transform(tops, std::back_inserter(places), &found_top::x);
  });
  if (operation_aborted()) return call.stopped();
  if (places.empty()) return call.fail("Can't use hatop or nothing found.");
  const int count = static_cast<int>(places.size());
  tcp_printf(context->reply, "303 Found %d %s.\n", count, height > 0 ? "maxima" : "minima");
  rc_set_intarray(context, count, places.data());
  return 0;
}
