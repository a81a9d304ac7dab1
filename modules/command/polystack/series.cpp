// New volumes from a series, or from any other volume: reduced along one axis, or made smaller in space.
#include <strings.h>

#include <algorithm>

#include "commands/object_references.h"
#include "core/waitbar.h"
#include "modules/command/polystack/polystack.h"
#include "modules/command_common/new_names.h"
#include "processing/collapse.h"
#include "processing/linear_model.h"
#include "processing/tensor.h"
#include "view/view.h"
#include "volume/field_access.h"

namespace {

// What all of them begin with: the volume to start from, and the name of the new one.
struct series_arguments {
  voxelfield* source = nullptr;
  std::string name;
  int axis = 0;

  explicit series_arguments(command_call& call) {
    call.read("source", parse_getvolume, &source);
    if (!call.answered() && !source) call.invalid("source");
    name = call.word(sizeof voxelfield::name - 1, "name");
  }
  void read_axis(command_call& call) {
    call.read("axis", parse_getaxis2, &axis);
    if (!call.answered() && axis >= source->dimensions) call.invalid("axis");
  }
  int extent() const { return source->clip.max[axis] - source->clip.min[axis]; }
};

// A new current volume, which goes again unless something was computed.
class new_volume {
 public:
  new_volume(const std::string& name, const voxelfield& source, const ef_vector& size)
      : volume_(voxelfield_create(name.c_str(), &size, source.dimensions, 0)) {}

  voxelfield* get() const { return volume_; }
  const ef_vector* from() const { return &volume_->clip.min; }
  const ef_vector* to() const { return &volume_->clip.max; }

  // Computes its voxels with make(), which returns their number. False when the call was answered.
  template <class Make>
  bool fill(command_call& call, const char* problem, Make make) {
    if (!volume_) return call.fail("Not enough memory for a volume of that size."), false;
    const int64_t count = make();
    if (count > 0 && !operation_aborted()) {
      view_mark_all_for_rerender();
      return true;
    }
    voxelfield_destroy(volume_);
    operation_aborted() ? call.stopped() : call.fail(problem);
    return false;
  }

 private:
  voxelfield* volume_;
};

ef_vector size_along(const voxelfield& source, int axis, int extent) {
  ef_vector size = source.size;
  size[axis] = extent;
  return size;
}

// The row of a table whose word it is; the end when there is none.
template <class Table>
auto find_word(const Table& table, const std::string& word) {
  return std::ranges::find_if(table,
                              [&](const auto& row) { return strcasecmp(row.word, word.c_str()) == 0; });
}

// ---- VOL_COLLAPSE ----

struct collapse_numbers {
  int a = 0, b = 0, p1 = 0, p2 = 1;

  int& of(char argument) { return argument == 'a' ? a : argument == 'b' ? b : argument == '1' ? p1 : p2; }

  void read(command_call& call, const collapse_mode& mode, const series_arguments& series) {
    const int first = series.source->clip.min[series.axis];
    for (const collapse_argument& wanted : mode.arguments) {
      if (wanted.what == collapse_argument::position)
        of(wanted.argument) = call.int_in(first, first + series.extent() - 1, wanted.name);
      if (wanted.what == collapse_argument::count)
        of(wanted.argument) = call.int_in(1, series.extent(), wanted.name);
      if (wanted.what == collapse_argument::number)
        of(wanted.argument) = call.int_in(INT32_MIN, INT32_MAX, wanted.name);
    }
  }
};

bool collapse(command_call& call, const series_arguments& series, const std::string& name,
              const collapse_mode& mode, const collapse_numbers& n) {
  const int extent = collapsed_extent(mode, *series.source, series.axis, n.p2);
  if (extent < 1) return call.fail("Nothing would remain."), false;
  new_volume made(name, *series.source, size_along(*series.source, series.axis, extent));
  return made.fill(call, "There are no grey values.", [&] {
    return voxel_grey_collapse(made.get(), made.from(), made.to(), series.source, series.axis, mode.number,
                               n.a, n.b, n.p1, n.p2, 1);
  });
}

// A volume for each position, named after it.
int collapse_each(command_call& call, const series_arguments& series, bool several_frames) {
  constexpr size_t longest = sizeof voxelfield::name - 1, number_length = 6;
  const auto modes = collapse_modes();
  const auto select = find_word(modes, "SELECT");
  const int count = series.source->size[series.axis];
  for (int i = 0; i < count; ++i) {
    char number[16];
    snprintf(number, sizeof number, "_%05d", i);
    collapse_numbers numbers;
    numbers.a = i;
    numbers.b = several_frames;
    if (!collapse(call, series, series.name.substr(0, longest - number_length) + number, *select, numbers))
      return 0;
  }
  return call.elements(count);
}

}  // namespace

int vol_collapse(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(source name axis mode [numbers])");
  series_arguments series(call);
  series.read_axis(call);
  const std::string word = call.word(31, "mode");
  if (call.answered()) return 0;
  if (strcasecmp(word.c_str(), "SLICE") == 0) return collapse_each(call, series, false);
  if (strcasecmp(word.c_str(), "SLICEMF") == 0) return collapse_each(call, series, true);
  const auto modes = collapse_modes();
  const auto mode = find_word(modes, word);
  if (mode == modes.end()) return call.invalid("mode unknown");
  collapse_numbers numbers;
  numbers.read(call, *mode, series);
  if (call.answered() || !collapse(call, series, series.name, *mode, numbers)) return 0;
  return added(call, curvoxelfield->name);
}

int vol_subsample(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(source name fx fy fz mode)");
  const series_arguments series(call);
  int factors[3];
  for (int i = 0; i < 3; ++i) {
    constexpr const char* names[] = {"fx", "fy", "fz"};
    factors[i] = call.int_in(1, 65535, names[i]);
  }
  const std::string word = call.word(31, "mode");
  if (call.answered()) return 0;
  const auto modes = collapse_modes().first(5);  // the others need more than one series of voxels
  const auto mode = std::ranges::find_if(
      modes, [&](const auto& known) { return strcasecmp(known.word, word.c_str()) == 0; });
  if (mode == modes.end()) return call.invalid("mode unknown");
  ef_vector size = series.source->size;
  for (int i = 0; i < 3; ++i) size[i] = (size[i] - 1) / factors[i] + 1;
  new_volume made(series.name, *series.source, size);
  const bool filled = made.fill(call, "There are no grey values.", [&] {
    return voxel_grey_subsample(made.get(), series.source, factors[0], factors[1], factors[2], mode->number);
  });
  return filled ? added(call, made.get()->name) : 0;
}

int vol_dti(cmdentry* row, cmd_context* context, char* args) {
  static constexpr struct {
    const char* word;
    int map;
  } maps[] = {{"ADC", TENSOR_ADC}, {"FA", TENSOR_FA}, {"MAXEV_FA", TENSOR_MAXEV_FA},
              {"CL", TENSOR_CL},   {"CP", TENSOR_CP}, {"CS", TENSOR_CS}};
  command_call call(row, context, args, "(source name axis map)");
  series_arguments series(call);
  series.read_axis(call);
  const std::string word = call.word(31, "map");
  if (call.answered()) return 0;
  const auto* const map = std::ranges::find_if(
      maps, [&](const auto& known) { return strcasecmp(known.word, word.c_str()) == 0; });
  if (map == std::end(maps)) return call.invalid("map unknown");
  call.need_greys(series.source);
  if (call.answered()) return 0;
  if (const std::string problem = tensor_problem(*series.source, series.axis); !problem.empty())
    return call.fail(problem.c_str());
  new_volume made(series.name, *series.source, size_along(*series.source, series.axis, 1));
  const bool filled = made.fill(call, "There are no grey values.", [&] {
    return voxel_grey_collapse_dti(made.get(), made.from(), made.to(), series.source, series.axis, map->map);
  });
  if (!filled) return 0;
  show_all_voxels(made.get());
  if (map->map == TENSOR_MAXEV_FA) made.get()->type = VOL_NORMRGB;
  return added(call, made.get()->name);
}

// Whether numbers of a map met the ends of what its grey values can stand for.
static bool cut_off(voxelfield* map) {
  const bool below_zero = map->metadata->hu_offset < 0;
  const extrafield& greys = *extrafield_get_byname(&map->fields, "Norm");
  for (size_t i = 0; i < greys.plane_count; ++i) {
    const std::span plane(greys.plane<uint16_t>(i), greys.plane_elements);
    if (std::ranges::any_of(plane, [&](int grey) { return grey == 65535 || (grey == 0 && below_zero); }))
      return true;
  }
  return false;
}

int vol_glm(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(source name axis design column [t|b|s|S])");
  series_arguments series(call);
  series.read_axis(call);
  extrafield* design = nullptr;
  if (!call.answered()) call.read("design", parse_getfield, GF_VOL, series.source, &design);
  const int column = call.int_in(0, INT32_MAX, "column");
  const std::string letter = call.rest() ? call.word(1, "map") : "t";
  if (call.answered()) return 0;
  const size_t map = std::string_view("tbsS").find(letter);
  if (map == std::string_view::npos || letter.empty()) return call.invalid("map unknown");
  call.need_greys(series.source);
  if (call.answered()) return 0;
  new_volume made(series.name, *series.source, size_along(*series.source, series.axis, 1));
  const bool filled = made.fill(call, "The design has no such column, or does not fit the series.", [&] {
    return voxel_grey_collapse_glm(made.get(), made.from(), made.to(), series.source, series.axis, design,
                                   column, 1 << map);
  });
  if (!filled) return 0;
  show_all_voxels(made.get());
  const std::string name = made.get()->name;
  if (letter != "t" && cut_off(made.get()))
    call.ok((name + ". Numbers beyond those that the volume can hold were cut off.").c_str());
  return added(call, name.c_str());
}
