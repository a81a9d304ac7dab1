// Gives each connected piece of a class, slice by slice, a class that tells what it touches.
#include "commands/object_references.h"
#include "modules/command/experimental/experimental.h"
#include "processing/slices.h"

namespace {

constexpr int nothing = 256, outside = -1;

class piece_finder {
 public:
  piece_finder(const voxel_slice<uint8_t>& classes, const class_selection& borders, const voxel_mask& left,
               int slice)
      : classes_(classes), borders_(borders), left_(left), slice_(slice) {}

  // Takes the piece around a cell out of what is left. Returns the lowest border class that touches it;
  // `outside` if it lies at the edge.
  int take(int u, int v) {
    const uint8_t own = classes_(u, v);
    piece_.assign(1, {u, v});
    clear(u, v);
    int touched = nothing;
    for (size_t i = 0; i < piece_.size(); ++i) {
      const cell at = piece_[i];
      for (int n = 0; n < 9; ++n) {
        const int next_u = at.u + n / 3 - 1, next_v = at.v + n % 3 - 1;
        if (n == 4) continue;
        if (next_u < 0 || next_v < 0 || next_u >= classes_.width || next_v >= classes_.height) {
          touched = outside;
          continue;
        }
        const uint8_t value = classes_(next_u, next_v);
        if (borders_.has(value)) touched = std::min<int>(touched, value);
        if (value != own || !left_.has(next_u, next_v, slice_)) continue;
        clear(next_u, next_v);
        piece_.push_back({next_u, next_v});
      }
    }
    return touched;
  }

  template <class Body>
  void each(const Body& body) const {
    for (const cell& at : piece_) body(at.u, at.v);
  }

 private:
  struct cell {
    int u, v;
  };
  void clear(int u, int v) const { left_.row(v, slice_)[u / 64] &= ~(uint64_t{1} << u % 64); }

  const voxel_slice<uint8_t> classes_;
  const class_selection& borders_;
  const voxel_mask& left_;
  const int slice_;
  std::vector<cell> piece_;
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
  const class_selection border_classes = borders;
  const voxel_mask left(voxel_mask(classes, inputs), axis);
  count_slices("LowComp", slices_across(classes, axis), [&](int64_t number) {
    const int i = static_cast<int>(number);
    const voxel_slice<uint8_t> slice = slice_across(classes, axis, i);
    // What a piece touches is asked of the classes from before, so they change when all pieces are known.
    std::vector<std::pair<uint8_t*, uint8_t>> changes;
    piece_finder pieces(slice, border_classes, left, i);
    for (int v = 0; v < slice.height; ++v) {
      for (int u = 0; u < slice.width; ++u) {
        if (!left.row(v, i)[u / 64]) {
          u |= 63;
          continue;
        }
        if (!left.has(u, v, i)) continue;
        const int touched = pieces.take(u, v);
        const bool is_free = touched == nothing || touched == outside;
        const auto target = static_cast<uint8_t>(is_free ? free : target_of[static_cast<uint8_t>(touched)]);
        pieces.each([&](int in_u, int in_v) { changes.push_back({&slice(in_u, in_v), target}); });
      }
    }
    for (const auto& [voxel, target] : changes) *voxel = target;
    return int64_t{0};
  });
  return call.ok();
}
