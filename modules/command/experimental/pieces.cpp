// Gives each connected piece of a class, slice by slice, a class that tells what it touches.
#include <algorithm>

#include "commands/object_references.h"
#include "modules/command/experimental/experimental.h"
#include "processing/slices.h"

namespace {

constexpr int nothing = 256, outside = -1;

// The pieces of a slice, put together from runs of equal voxels along its rows.
class slice_pieces {
 public:
  // `touches` holds, for each class, itself if it is a border class, else `nothing`.
  slice_pieces(const voxel_slice<uint8_t>& classes, const class_selection& inputs, const int (&touches)[256])
      : width_(classes.width), height_(classes.height), touches_(touches) {
    values_.resize(static_cast<size_t>(width_) * height_);
    for (int v = 0; v < height_; ++v) {
      uint8_t* const row = &values_[static_cast<size_t>(v) * width_];
      for (int u = 0; u < width_; ++u) row[u] = classes(u, v);
    }
    size_t above = 0;
    for (int v = 0; v < height_; ++v) {
      const size_t begin = runs_.size();
      add_runs(v, inputs);
      for (size_t i = begin; i < runs_.size(); ++i) join(i, &above, begin);
      above = begin;
    }
    for (size_t i = 0; i < runs_.size(); ++i) {
      run& first = runs_[piece_of(i)];
      if (&first != &runs_[i]) first.touched = std::min(first.touched, runs_[i].touched);
    }
  }

  // Calls body(u, v, what the piece touches) for all voxels of pieces.
  template <class Body>
  void each(const Body& body) {
    for (size_t i = 0; i < runs_.size(); ++i) {
      const int touched = runs_[piece_of(i)].touched;
      for (int u = runs_[i].first; u <= runs_[i].last; ++u) body(u, runs_[i].v, touched);
    }
  }

 private:
  struct run {
    int v, first, last;
    uint8_t value;
    int touched;    // the lowest border class at its side
    size_t parent;  // an earlier run of the same piece, or itself
  };

  void add_runs(int v, const class_selection& inputs) {
    const uint8_t* const row = &values_[static_cast<size_t>(v) * width_];
    for (int u = 0, end; u < width_; u = end) {
      const uint8_t value = row[u];
      for (end = u + 1; end < width_ && row[end] == value;) ++end;
      if (inputs.has(value)) runs_.push_back({v, u, end - 1, value, touched_by(v, u, end - 1), runs_.size()});
    }
  }

  int touched_by(int v, int first, int last) const {
    if (first == 0 || last == width_ - 1 || v == 0 || v == height_ - 1) return outside;
    const uint8_t* const row = &values_[static_cast<size_t>(v) * width_];
    int touched = std::min(touches_[row[first - 1]], touches_[row[last + 1]]);
    if (last > first) touched = std::min(touched, touches_[row[first]]);  // its voxels touch each other
    for (int u = first - 1; u <= last + 1; ++u) {
      touched = std::min({touched, touches_[row[u - width_]], touches_[row[u + width_]]});
    }
    return touched;
  }

  // Joins a run with those of the row above, which end at `end`.
  void join(size_t i, size_t* above, size_t end) {
    const run& here = runs_[i];
    while (*above < end && runs_[*above].last < here.first - 1) ++*above;
    for (size_t k = *above; k < end && runs_[k].first <= here.last + 1; ++k) {
      if (runs_[k].value != here.value) continue;
      const size_t a = piece_of(i), b = piece_of(k);
      runs_[std::max(a, b)].parent = std::min(a, b);
    }
  }

  size_t piece_of(size_t i) {
    while (runs_[i].parent != i) i = runs_[i].parent = runs_[runs_[i].parent].parent;
    return i;
  }

  const int width_, height_;
  const int (&touches_)[256];
  std::vector<uint8_t> values_;
  std::vector<run> runs_;
};

}  // namespace

int mod_command_experimental_lowcomp(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.writes("Class");
  call.synopsis("(axis inputs borders targets)");
  int axis = 0;
  call.read("axis=0..2", parse_getaxis, &axis);
  if (!call.answered() && (axis < 0 || axis > 2)) call.invalid("axis=0..2");
  const auto read_set = [&](const char* what) {
    call.number_from(2);
    return call.class_set(what);
  };
  constexpr const char* none = "No valid classes in one set.";
  const uint32_t inputs = read_set("input_set=0-255"), borders = read_set("border_set=0-255"),
                 targets = read_set("target_set=0-255");
  call.drop_protected(inputs, none);
  if (!call.answered() && (sets_number(borders) == 0 || sets_number(targets) == 0)) call.forbid(none);
  if (call.answered()) return 0;

  // The class of pieces at the edge, and of those that touch nothing, comes after those for the borders.
  const class_change target_of(borders, targets);
  int highest = 255;
  while (!(sets[highest] & borders)) --highest;
  int free = target_of[static_cast<uint8_t>(highest)] + 1;
  while (free < 256 && !(sets[free] & targets)) ++free;
  if (free == 256) return call.forbid("No border target.target set must be 1 larger");

  const std::vector<voxel_block> blocks = call.blocks();
  if (blocks.empty()) return 0;
  const voxels<uint8_t>& classes = blocks.front().classes;
  const class_selection selected = inputs;
  int touches[256];
  uint8_t target[258];  // by what a piece touches, `outside` first
  for (int i = 0; i < 256; ++i) touches[i] = sets[i] & borders ? i : nothing;
  for (int i = outside; i <= nothing; ++i) {
    const bool is_border = i >= 0 && i < 256;
    target[i + 1] = static_cast<uint8_t>(is_border ? target_of[static_cast<uint8_t>(i)] : free);
  }
  count_slices("LowComp", slices_across(classes, axis), [&](int64_t number) {
    const voxel_slice<uint8_t> slice = slice_across(classes, axis, static_cast<int>(number));
    slice_pieces pieces(slice, selected, touches);
    pieces.each([&](int u, int v, int touched) { slice(u, v) = target[touched + 1]; });
    return int64_t{0};
  });
  return call.done();
}
