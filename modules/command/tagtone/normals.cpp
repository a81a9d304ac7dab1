// Surface normals, which "Norm" may hold in place of grey values.
#include <cmath>
#include <vector>

#include "core/tokenise.h"
#include "modules/command/tagtone/tagtone.h"
#include "processing/surface_normals.h"
#include "volume/placement.h"

int mod_command_tagtone_norm(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(targetclass [sigma factor minlen])");
  call.writes("Norm");
  call.writes("Class");
  call.writes("Depth");
  const uint32_t target = call.uint_in(0, 255, "tgtclass 0-255");
  double sigma = 2, shortest = 0;
  uint32_t radius = 4;
  if (call.optional_read(parse_getdouble, &sigma) && !(sigma >= 0 && sigma <= 20)) {
    call.invalid("sigma 0.0-20.0");
  }
  if (call.optional_read(parse_getuint, &radius) && radius > 80) call.invalid("sigmago 0-80");
  if (call.optional_read(parse_getdouble, &shortest) && !(shortest >= 0 && shortest <= 100)) {
    call.invalid("minlen 0.0-100.0");
  }
  for (const voxel_block& block : call.blocks()) {
    voxel_create_normals(block, static_cast<uint8_t>(target), sigma, static_cast<int>(radius), shortest);
  }
  return call.done(("Normals " + std::to_string(target) + " now.").c_str());
}

int mod_command_tagtone_norm2(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Norm");
  call.reads("Class");
  call.synopsis("[outputset] [innerset] [sigma] [sigmago] [minlen]", call.optional);
  const uint32_t surface = call.scratch_set(), inner = call.scratch_set();
  if (!call.optional_read(parse_getset, surface)) sets_copy(SET_OUTPUT, surface);
  if (!call.optional_read(parse_getset, inner)) sets_copy(SET_INPUT, inner);
  double sigma = 2, shortest = 0;
  uint32_t radius = 4;
  if (call.optional_read(parse_getdouble, &sigma) && !(std::abs(sigma) > 0)) call.invalid("sigma");
  if (call.optional_read(parse_getuint, &radius) && (radius < 1 || radius > 20)) {
    call.invalid("sigmago=1..20");
  }
  if (call.optional_read(parse_getdouble, &shortest) && std::isnan(shortest)) call.invalid("minlen");
  call.drop_protected(surface, "No valid input/output classes.");
  if (sets_number(inner) == 0) call.forbid("No valid input/output classes.");
  if (call.answered()) return 0;

  const nearby_mass near(sigma, static_cast<int>(radius));
  int64_t count = 0;
  for (const voxel_block& block : call.blocks()) {
    const voxel_mask object(block.classes, inner);
    const voxel_mask border(block.classes, surface);
    const mass_directions towards("MarkGC_Norm2", near, border, object);
    if (operation_aborted()) break;
    count += each_slice("MarkGC_Norm2", {block}, int64_t{0}, [&](const slice_rows& slice, int64_t& mine) {
      for (const voxel_row& at : slice) {
        if (abort_wanted()) return;
        towards.each(at.y, at.z, [&](int x, const vector3& direction) {
          at.grey[x] = shortest < 0 ? static_cast<uint16_t>(std::fmod(length(direction) / -shortest, 65536))
                                    : normal_code(direction, shortest);
          ++mine;
        });
      }
    });
  }
  return call.voxels_done(count);
}

// Replaces the directions of some classes by turned(code), and counts them. What is no direction stays.
template <class Turned>
static int64_t turn_normals(voxel_call* call, const char* title, const class_selection& from,
                            const Turned& turned) {
  std::vector<uint16_t> codes(direction_codes);
  for (int i = 0; i < direction_codes; ++i) codes[i] = static_cast<uint16_t>(turned(i));
  return call->each_voxel(title, [=, table = codes.data()](const voxel_row& at, int x) {
    if (!from.has(at.classes[x]) || at.grey[x] >= direction_codes) return false;
    at.grey[x] = table[at.grey[x]];
    return true;
  });
}

int mod_command_tagtone_normal_flip(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("([class])");
  call.writes("Norm");
  call.reads("Class");
  const uint32_t from = call.class_set("classset", SET_OUTPUT);
  call.drop_protected(from, "No valid output classes.");
  if (call.answered()) return 0;
  turn_normals(&call, "MarkG_Flip", from, vecindex_flip);
  return call.done("Flipped classes.");
}

int mod_command_tagtone_normal_transp(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(transparency classset)");
  call.writes("Norm");
  call.reads("Class");
  const int transparency = call.int_in(0, 99, "zmax=0..99");
  const uint32_t from = call.class_set("classset", SET_OUTPUT);
  call.drop_protected(from, "No valid output classes.");
  constexpr int opaque = 65416;
  return call.set_grey("MarkG_Transp", from, [=](const voxel_row&, int) { return opaque + transparency; });
}

// The nearest whole number, between `lowest` and the period above it.
static int wrapped(double angle, int lowest, int period) {
  const double turned = std::fmod(std::floor(angle + 0.5) - lowest, period);
  if (!std::isfinite(turned)) return lowest;
  return static_cast<int>(turned < 0 ? turned + period : turned) + lowest;
}

int mod_command_tagtone_normal_affin(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(classset aphi bphi atheta btheta)");
  call.writes("Norm");
  call.reads("Class");
  const uint32_t from = call.class_set("classet");
  call.drop_protected(from, "No valid output classes.");
  double azimuth_factor = 1, azimuth_offset = 0, elevation_factor = 1, elevation_offset = 0;
  const std::pair<const char*, double*> numbers[] = {{"aphi", &azimuth_factor},
                                                     {"bphi", &azimuth_offset},
                                                     {"atheta", &elevation_factor},
                                                     {"btheta", &elevation_offset}};
  for (const auto& [name, number] : numbers) {
    if (call.optional_read(parse_getdouble, number) && !std::isfinite(*number)) call.invalid(name);
  }
  if (call.answered()) return 0;
  return call.voxels_done(turn_normals(&call, "Normal_Affin", from, [=](int code) {
    const int before = code / 360 - 90;
    const int elevation = wrapped(elevation_offset + elevation_factor * before, -90, 181);
    return (elevation + 90) * 360 + wrapped(azimuth_offset + azimuth_factor * (code % 360), 0, 360);
  }));
}
