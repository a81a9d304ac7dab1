// Finds what stands out of a field.
//
// The hat of an element is all that can be reached from it without falling more than the given height below
// it. The element is a top when nothing in its hat, nor beside it, is higher, and all of the hat lies within
// the radius. Elements of equal value in one hat share it, so that it is searched once for all of them.
#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>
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

// A bit for each element. Lines along the first dimension are whole words.
class line_bits {
 public:
  line_bits(size_t lines, int length) : words(length / 64 + 1), bits_(lines * words) {}

  bool has(size_t line, int x) const { return bits_[line * words + x / 64] >> x % 64 & 1; }
  void set(size_t line, int x) { word(line, x) |= uint64_t{1} << x % 64; }
  void clear(size_t line, int x) { word(line, x) &= ~(uint64_t{1} << x % 64); }
  uint64_t& word(size_t line, int x) { return bits_[line * words + x / 64]; }
  uint64_t& operator[](size_t i) { return bits_[i]; }

  const size_t words;  // of a line

 private:
  std::vector<uint64_t> bits_;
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
        candidates_(lines_, length_),
        hat_(lines_, length_) {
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
        mark_candidates(line, highest.data() + 1);
        waitbarUpdate(worker, 1, 0);
      }
    });
    for (size_t line = 0; line < lines_ && !operation_aborted(); ++line) {
      const T* const row = values(line);
      for (int x = 0; x < length_; ++x) {
        if (!candidates_.word(line, x)) {
          x |= 63;
        } else if (candidates_.has(line, x)) {
          if (x > 0 && value(row[x]) == value(row[x - 1]) && !candidates_.has(line, x - 1)) {
            candidates_.clear(line, x);  // it shares the fate of its neighbour, which was no top
          } else {
            judge(line, x);
          }
        }
      }
      waitbarUpdate(0, 1, 0);
    }
    keep_best();
    return std::move(found_);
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
  void mark_candidates(size_t line, double* highest) {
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
        candidates_.set(line, x);
      }
    }
  }

  void reach(size_t line, const ef_vector& from, const ef_vector& by, int x) {
    uint64_t& word = hat_.word(line, x);
    if (!word) touched_.push_back(&word - &hat_[0]);
    word |= uint64_t{1} << x % 64;
    place to = {line, from};
    for (int k = 1; k < field_.dimensions; ++k) to.at[k] += by[k];
    to.at[0] = x;
    next_.push_back(to);
  }

  // Searches the hat. False as soon as it is known that it has no top of this value.
  bool find_hat(size_t line, int x, double top) {
    next_.clear();
    const ef_vector start = position(line, x);
    reach(line, start, ef_vector_null, x);
    ef_vector low = start, high = start;
    while (!next_.empty()) {
      layer_.swap(next_);
      next_.clear();
      if (abort_wanted()) return false;
      for (const place& from : layer_) {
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
            possible &= !(here > top + similar) && !(here == top && !candidates_.has(other, to));
            if ((top - here <= height_ || here == top) && !hat_.has(other, to)) reach(other, from.at, by, to);
          }
        });
        if (!possible) return false;
      }
    }
    low_ = low;
    high_ = high;
    return true;
  }

  // Calls body(line, x) for the elements of the hat.
  template <class Body>
  void each_of_hat(const Body& body) {
    for (const size_t i : touched_) {
      const int x = static_cast<int>(i % hat_.words) * 64;
      for (uint64_t left = hat_[i]; left; left &= left - 1) body(i / hat_.words, x + std::countr_zero(left));
    }
  }

  // What lies between two others along an axis is never the farthest.
  bool may_be_farthest(size_t line, const ef_vector& at) const {
    const auto between = [&](int k, int size) {
      if (at[k] == 0 || at[k] == size - 1) return false;
      if (k == 0) return hat_.has(line, at[0] - 1) && hat_.has(line, at[0] + 1);
      return hat_.has(line - line_step_[k], at[0]) && hat_.has(line + line_step_[k], at[0]);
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

  bool reaches_all(const ef_vector& at) const {
    const int64_t limit = int64_t{radius_} * radius_;
    ef_vector corner = at;  // the farthest of the box around the hat
    for (int k = 0; k < field_.dimensions; ++k) {
      corner[k] = at[k] - low_[k] > high_[k] - at[k] ? low_[k] : high_[k];
    }
    return squared_distance(at, corner) < limit || std::ranges::all_of(ends_, [&](const ef_vector& end) {
             return squared_distance(at, end) < limit;
           });
  }

  // Decides about an element, and about all of the same value in its hat.
  void judge(size_t line, int x) {
    const double top = value(values(line)[x]);
    const bool complete = find_hat(line, x, top);
    ends_.clear();
    if (complete) {
      each_of_hat([&](size_t other, int at) {
        const ef_vector end = position(other, at);
        if (may_be_farthest(other, end)) ends_.push_back(end);
      });
    }
    each_of_hat([&](size_t other, int at) {
      if (value(values(other)[at]) != top) return;
      candidates_.clear(other, at);
      if (complete && !operation_aborted() && reaches_all(position(other, at))) {
        found_.push_back({top, other, at});
      }
    });
    for (const size_t i : touched_) hat_[i] = 0;
    touched_.clear();
    if (found_.size() > 2 * most_ + 1000000) keep_best();
  }

  void keep_best() {
    std::sort(found_.begin(), found_.end());
    if (found_.size() > most_) found_.resize(most_);
  }

  const extrafield& field_;
  const int length_;
  const size_t lines_per_plane_, lines_;
  const int radius_;
  const double sign_, height_;  // minima are maxima of the negative values
  const size_t most_;
  ptrdiff_t line_step_[8] = {};
  std::vector<line_step> steps_;
  line_bits candidates_, hat_;
  std::vector<size_t> touched_;  // words of the hat
  std::vector<place> layer_, next_;
  ef_vector low_ = ef_vector_null, high_ = ef_vector_null;
  std::vector<ef_vector> ends_;
  std::vector<found_top> found_;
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
  if (places.empty() || operation_aborted()) return call.fail("Can't use hatop or nothing found.");
  const int count = static_cast<int>(places.size());
  tcp_printf(context->reply, "303 Found %d %s.\n", count, height > 0 ? "maxima" : "minima");
  rc_set_intarray(context, count, places.data());
  return 0;
}
