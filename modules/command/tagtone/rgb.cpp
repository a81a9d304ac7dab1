// Colour images become grey values, or classes with entries of the colour table.
//
// They hold red in "Class", green in the low and blue in the high byte of "Norm".
#include <algorithm>
#include <climits>
#include <utility>
#include <vector>

#include "modules/command/tagtone/tagtone.h"
#include "view/renderer.h"

namespace {

struct color {
  int r, g, b;
};

color color_at(const voxel_row& at, int x) { return {at.classes[x], at.grey[x] & 255, at.grey[x] >> 8}; }

// A colour that a class has in a renderer's table.
struct palette_entry {
  color shown;
  uint8_t owner;    // class
  uint16_t column;  // grey value
};

std::vector<palette_entry> colors_of(const renderer& instance, const class_selection& classes) {
  std::vector<palette_entry> colors;
  std::vector<bool> known(1 << 24);  // of equal colours the first one is taken
  for (int owner = 0; owner < 256; ++owner) {
    if (!classes.has(static_cast<uint8_t>(owner))) continue;
    for (int column = 0; column < 512; ++column) {
      const clut_color& each = instance.clut[owner * 512 + column];
      const color shown = {each.r >> 8, each.g >> 8, each.b >> 8};
      const int number = shown.r << 16 | shown.g << 8 | shown.b;
      if (known[number]) continue;
      known[number] = true;
      colors.push_back({shown, static_cast<uint8_t>(owner), static_cast<uint16_t>(column)});
    }
  }
  return colors;
}

// Finds the nearest colour, of equally near ones the first. Space is cut into cells, and these into smaller
// ones. Each keeps the colours that are nearest to one of its points, from when it is first asked.
class color_search {
 public:
  explicit color_search(const std::vector<palette_entry>& colors) {
    for (const palette_entry& each : colors) all_.push_back(&each);
  }

  const palette_entry& nearest(const color& wanted) {
    const uint32_t key = place(wanted, 1);
    known_color& known = known_[(key * 2654435761U) >> 18];
    if (known.key == key) return *known.entry;
    const std::vector<const palette_entry*>& near = candidates(wanted);
    const palette_entry* best = near[0];
    int least = INT_MAX;
    for (const palette_entry* const each : near) {
      const int r = wanted.r - each->shown.r, g = wanted.g - each->shown.g, b = wanted.b - each->shown.b;
      const int distance = r * r + g * g + b * b;
      if (distance >= least) continue;
      best = each;
      least = distance;
    }
    known = {key, best};
    return *best;
  }

 private:
  // Passing on errors moves a colour by 0.4 / 0.6 of the range at most: to -170, and to 425.
  static constexpr int lowest = -192, range = 640, sizes[] = {160, 32, 8};
  using list = std::vector<const palette_entry*>;
  struct known_color {
    uint32_t key = ~uint32_t{0};
    const palette_entry* entry = nullptr;
  };

  static uint32_t place(const color& at, int size) {
    return ((at.r - lowest) / size * (range / size) + (at.g - lowest) / size) * (range / size) +
           (at.b - lowest) / size;
  }

  const list& candidates(const color& wanted, int level = std::size(sizes) - 1) {
    if (level < 0) return all_;
    const int size = sizes[level];
    const size_t cells = range / size;
    if (cells_[level].empty()) cells_[level].resize(cells * cells * cells);
    list& cell = cells_[level][place(wanted, size)];
    if (cell.empty()) cell = possible(candidates(wanted, level - 1), wanted, size);
    return cell;
  }

  // Those of a list that may be the nearest ones of a point in the cell of `wanted`.
  static list possible(const list& from, const color& wanted, int size) {
    const auto distances = [&](const color& at) {  // of the nearest and the farthest point, squared
      int near = 0, far = 0;
      for (const auto& [here, there] :
           {std::pair(at.r, wanted.r), std::pair(at.g, wanted.g), std::pair(at.b, wanted.b)}) {
        const int first = (there - lowest) / size * size + lowest, last = first + size - 1;
        const int outside = std::max({first - here, here - last, 0});
        const int across = std::max(last - here, here - first);
        near += outside * outside;
        far += across * across;
      }
      return std::pair(near, far);
    };
    int limit = INT_MAX;
    for (const palette_entry* const each : from) limit = std::min(limit, distances(each->shown).second);
    list found;
    for (const palette_entry* const each : from) {
      if (distances(each->shown).first <= limit) found.push_back(each);
    }
    return found;
  }

  list all_;
  std::vector<list> cells_[std::size(sizes)];
  std::vector<known_color> known_ = std::vector<known_color>(1 << 14);
};

// What a worker knows, and how many voxels it changed.
struct color_mapping {
  color_search search;
  int64_t count = 0;

  void operator+=(const color_mapping& other) { count += other.count; }

  // Each voxel passes on what its colour misses to the next one in the row.
  void map(const voxel_row& at) {
    color missed = {};
    for (int x = 0; x < at.width(); ++x) {
      const color seen = color_at(at, x);
      const color wanted = {static_cast<int>(seen.r + 0.4 * missed.r),
                            static_cast<int>(seen.g + 0.4 * missed.g),
                            static_cast<int>(seen.b + 0.4 * missed.b)};
      const palette_entry& found = search.nearest(wanted);
      at.grey[x] = found.column;
      at.classes[x] = found.owner;
      missed = {wanted.r - found.shown.r, wanted.g - found.shown.g, wanted.b - found.shown.b};
    }
    count += at.width();
  }
};

int64_t map_colors(voxel_call* call, const renderer& instance, const class_selection& classes) {
  const std::vector<palette_entry> colors = colors_of(instance, classes);
  return call
      ->each_slice("MarkGC_FromRGB", color_mapping{color_search(colors)},
                   [](const slice_rows& slice, color_mapping& mine) {
                     for (const voxel_row& row : slice) mine.map(row);
                   })
      .count;
}

// Whether some of a volume's blocks are not in the range.
bool leaves_blocks(const voxel_range& range) {
  for (int i = 3; i < 8; ++i) {
    if (range.from[i] > 0 || range.to[i] < range.volume->size[i]) return true;
  }
  return false;
}

}  // namespace

int mod_command_tagtone_markgc_fromrgb(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Norm");
  call.writes("Class");
  call.current_view();
  const renderer* const instance = call.current_renderer();
  call.synopsis("([opts] classes)", call.optional);
  bool to_grey = false;
  while (call.range_options("g")) to_grey = true;
  // A volume has one type: what stays in colours would pass for grey values.
  if (!call.answered() && (call.volume()->type & VOL_WITHOUT_GREYS) && leaves_blocks(*call.range()))
    return call.fail("All times have to be converted together.");

  int64_t count = 0;
  if (to_grey) {
    const auto target = static_cast<uint8_t>(call.int_in(0, 255, "target_class"));
    count = call.each_voxel("MarkGC_FromRGB", [=](const voxel_row& at, int x) {
      const color seen = color_at(at, x);
      at.grey[x] = static_cast<uint16_t>(76 * seen.r + 150 * seen.g + 29 * seen.b);
      at.classes[x] = target;
      return true;
    });
  } else {
    const uint32_t classes = args ? call.class_set("inputset") : call.class_set("inputset", SET_INPUT);
    call.drop_protected(classes);
    if (!call.answered()) count = map_colors(&call, *instance, classes);
  }
  if (count > 0) {
    call.volume()->type = VOL_NORMAL;
    volume_metadata_erase_var(call.volume()->metadata, "Dicom/(0028,0004)*");  // files would say "RGB"
  }
  return call.voxels_done(count);
}
