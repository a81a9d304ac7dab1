#include "view/volumes_in_view.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <set>
#include <span>
#include <string>
#include <utility>

#include "core/matrix.h"
#include "core/parallel.h"
#include "core/waitbar.h"
#include "view/registration.h"
#include "view/transforms.h"
#include "view/view.h"
#include "volume/field_access.h"
#include "volume/volume_list.h"

affine_map voxel_to_world(const voxelfield& volume, const char* target) {
  affine_map map = voxel_to_world(volume);
  const MRRegistration* const registration =
      target && *target ? MRRegistrationFindByTargets(volume.FrameOfReference, target) : nullptr;
  if (!registration) return map;
  matrix_mult(3, 3, registration->matrix, 3, 3, volume.v2w, map.matrix);
  map.offset = matrix_times(registration->matrix, map.offset) + vector_of(registration->translation);
  return map;
}

affine_map world_to_voxel(const voxelfield& volume, const char* target) {
  return inverse(voxel_to_world(volume, target));
}

// Volumes that scripts make and pictures without sizes lie in the world only.
static bool tells_place(const voxelfield& volume) {
  return volume_has_sides(volume) && strcmp(volume.metadata->physicalsize_unit, "AU") != 0;
}

std::optional<vector3> way_to_place(const voxelfield& volume, const char* target) {
  if (!tells_place(volume)) return {};
  const affine_map to_patient = world_to_patient(volume);
  vector3 place = to_patient(vector_of(volume.offset));
  if (!volume_lies_as_in_patient(volume)) place = inverse(to_patient).turn(place);
  const vector3 in_world = place - voxel_to_world(volume)({0.5, 0.5, 0.5});
  const vector3 way = voxel_to_world(volume, target).turn(world_to_voxel(volume).turn(in_world));
  if (!std::isfinite(way.x + way.y + way.z)) return {};  // of a flat volume
  return way;
}

static const voxelfield* lowest_volume(const view& where) {
  return where.renderers ? renderer_get_defaultfield(where.renderers->instance) : nullptr;
}

std::optional<vector3> way_of_lowest_layer(const view& where) {
  const voxelfield* const lowest = lowest_volume(where);
  if (!lowest) return {};
  return way_to_place(*lowest, view_get_FoR(&where));
}

// Whether a direction in the world is the same one in the patient for both.
static bool lie_alike(const voxelfield& a, const voxelfield& b) {
  const affine_map to_patient = world_to_patient(a), other = world_to_patient(b);
  return std::ranges::equal(to_patient.matrix, other.matrix,
                            [](double x, double y) { return std::fabs(x - y) < 0.01; });
}

voxelfield volume_as_layer(const voxelfield& volume, const view& where) {
  voxelfield layer = volume;  // with the same data
  if (const voxelfield* const lowest = lowest_volume(where)) volume_take_unit(&layer, *lowest);
  const char* const target = view_get_FoR(&where);
  const std::optional<vector3> own = way_to_place(layer, target), lowest = way_of_lowest_layer(where);
  if (!own || !lowest || *own == *lowest || !lie_alike(layer, *lowest_volume(where))) return layer;
  const vector3 offset = voxel_to_world(layer)(world_to_voxel(layer, target).turn(*own - *lowest));
  layer.offset[0] = offset.x;
  layer.offset[1] = offset.y;
  layer.offset[2] = offset.z;
  return layer;
}

affine_map voxel_to_view(const voxelfield& volume, const view& where) {
  return voxel_to_world(volume_as_layer(volume, where), view_get_FoR(&where));
}

affine_map view_to_voxel(const voxelfield& volume, const view& where) {
  return inverse(voxel_to_view(volume, where));
}

int voxelfield_gettrans(const voxelfield* volume, const char* target, double* transform) {
  const affine_map map = voxel_to_world(*volume, target);
  std::copy_n(map.matrix, 9, transform);
  std::copy_n(&map.offset.x, 3, transform + 9);
  return 0;
}

int volume_move_reltoview(voxelfield* volume, const double* vector, const view* where) {
  const vector3 relative = {vector[0], vector[1], vector[2]};
  vector3 move;
  view_make_movevec_reltoview(where, &relative, &move);
  const double components[] = {move.x, move.y, move.z};
  return volume_move(volume, components);
}

int volume_turn_reltoview(voxelfield* volume, const double* centre, double a, double b, double c,
                          const view* where) {
  double turn[9];
  view_make_turnmatrix_reltoview(where, a, c, b, turn);  // it takes the viewing axis before the down axis
  volume_turn_by(volume, centre, turn);
  return 0;
}

void view_go_to_voxel(view* where, const voxelfield& volume, int x, int y, int z) {
  where->vpos = voxel_to_view(volume, *where)({x + 0.5, y + 0.5, z + 0.5});
  view_tocamera_onlypos(where);
  where->changed |= VIEW_RERENDER;
}

// ---- Patients ----

// What the parts of a volume say, which may have been joined.
static std::set<std::string> texts_of(const voxelfield& volume, const char* name) {
  std::set<std::string> texts;
  volume_metadata_var* found = nullptr;
  if (volume_metadata_get_var_byname(volume.metadata, name, nullptr, 0, 0, &found, nullptr) == 0)
    for (const volume_metadata_value& value : std::span(found->values, found->count))
      if (value.text && *value.text) texts.insert(value.text);
  return texts;
}

// The same number, or else the same day of birth or name, stands for the same patient. Of many volumes nobody
// knows whose they are.
static bool are_of_one_patient(const voxelfield& a, const voxelfield& b) {
  const auto equal = [&](const char* name) {
    const std::set<std::string> first = texts_of(a, name), second = texts_of(b, name);
    return first.empty() || second.empty() ? std::nullopt
                                           : std::optional(first.size() == 1 && first == second);
  };
  if (equal("Dicom/(0010,0020)*").value_or(false)) return true;
  const std::optional<bool> birth = equal("Dicom/(0010,0030)*");
  return birth ? *birth : equal("Dicom/(0010,0010)*").value_or(true);
}

bool shows_strangers(const view& where, const voxelfield& volume) {
  for (const renderer_node* node = where.renderers; node; node = node->next) {
    const renderer& layer = *node->instance;
    const voxelfield* const other =
        layer.vobject && renderer_is_merged(layer) ? renderer_get_defaultfield(&layer) : nullptr;
    if (other && !are_of_one_patient(volume, *other)) return true;
  }
  return false;
}

static bool draws(const view& where, const voxelfield& volume) {
  for (const renderer_node* node = where.renderers; node; node = node->next) {
    if (renderer_is_merged(*node->instance) && renderer_get_defaultfield(node->instance) == &volume)
      return true;
  }
  return false;
}

static void look_for_strangers(bool only_among_known) {
  if (!curvoxelfield) return;
  for (view* where = viewroot; where; where = where->next) {
    // Views of other volumes only may be there to be compared.
    const bool shows_current = view_renderer_findfirst_for_voxelfield(where, curvoxelfield);
    if (only_among_known && !shows_current) continue;  // it shows the same as before
    // Were nothing else drawn, the last picture would stay, and pass for one of this patient.
    const bool may_hide = shows_current && (!only_among_known || draws(*where, *curvoxelfield));
    for (const renderer_node* node = where->renderers; node; node = node->next) {
      renderer& layer = *node->instance;
      const voxelfield* volume = renderer_get_defaultfield(&layer);
      if (only_among_known && (!volume || volume->number != layer.known_stranger)) {
        volume = get_voxelfield_with(layer.stranger);  // which it may get back
      }
      const bool strange =
          may_hide && volume && volume != curvoxelfield && !are_of_one_patient(*curvoxelfield, *volume);
      const uint64_t number = strange ? volume->number : 0;
      if (strange) layer.known_stranger = number;
      if (std::exchange(layer.stranger, number) != number) where->changed |= VIEW_RERENDER;
    }
  }
}

void hide_strangers() { look_for_strangers(false); }

void follow_strangers() {
  static uint64_t volume;  // at the last picture
  const uint64_t now = curvoxelfield ? curvoxelfield->number : 0;
  if (std::exchange(volume, now) != now) look_for_strangers(true);
}

void gcs_update_viewaligned_bbox_vf2(const voxelfield* volume, const view* where, bbox* box) {
  const affine_map to_world = voxel_to_world(*volume, where->FrameOfReference);
  const vector3 &x = where->vright, &y = where->vdown, &z = where->vdir;
  const double axes[] = {x.x, x.y, x.z, y.x, y.y, y.z, z.x, z.y, z.z};
  affine_map to_view = {.matrix = {}, .offset = matrix_times(axes, to_world.offset)};
  matrix_mult(3, 3, axes, 3, 3, to_world.matrix, to_view.matrix);
  bbox_add_corners(volume->size, to_view, box);
}

void gcs_get_viewaligned_bbox_vf2(const voxelfield* volume, const view* where, bbox* box) {
  gcs_update_viewaligned_bbox_vf2(volume, where, bbox_clear(box));
}

void gcs_get_viewaligned_bbox_vf(const voxelfield* volume, const view* where, double* min, double* max,
                                 double* extent) {
  bbox box;
  gcs_get_viewaligned_bbox_vf2(volume, where, &box);
  bbox_copy_parts(box, min, max, extent);
}

void vcs_clip_viewaligned_bbox_vf(double* point, const voxelfield* volume, const view* where) {
  bbox box;
  gcs_get_viewaligned_bbox_vf2(volume, where, &box);
  bbox_clip(point, box);
}

extrafield* voxel_recalc_hide(voxelfield* volume, renderer* instance, int clear_only) {
  extrafield* depth = volume_getfield_checksize_volume("Depth", volume, EF_U8);
  const extrafield* classes = volume_getfield_checksize_volume("Class", volume, EF_U8);
  if (!depth || !classes || !instance) return nullptr;
  uint8_t hidden[256];
  for (int c = 0; c < 256; ++c) hidden[c] = instance->classes[c].opacity == 0;
  const auto* marks = classes->plane<const uint8_t>();
  auto* data = depth->plane<uint8_t>();
  const size_t slice = static_cast<size_t>(volume->size[0]) * volume->size[1];
  waitbarInit("MARKDC_VIS", volume->size[2]);
  parallel_slabs(volume->size[2], [&](int64_t first, int64_t last, int worker) {
    for (size_t i = first * slice; i < last * slice; ++i) {
      const uint8_t hides = hidden[marks[i]];
      data[i] = clear_only ? static_cast<uint8_t>(hides ? data[i] : 0) : hides;
    }
    waitbarUpdate(worker, static_cast<int>(last - first), 0);
  });
  waitbarExit();
  extrafield_changed(depth);
  return depth;
}

// ---- Fields ----

static field_lists lists_in_views(int kind, void* container) {
  switch (kind) {
    case GF_VIEW_CURRENT:
      return lists_of(curview);
    case GF_VIEW:
      return lists_of(static_cast<view*>(container));
    case GF_RENDERER_CURRENT:
      return lists_of(curview ? curview->current_renderer : nullptr);
    case GF_RENDERER:
      return lists_of(static_cast<renderer*>(container));
    default:
      return {};
  }
}

static void* find_container(const char* view_name, const char* renderer_name) {
  view* const where = view_find_view_by_name(view_name);
  return where && renderer_name ? view_renderer_get_byname(where, renderer_name) : static_cast<void*>(where);
}

static bool selected_point(ef_vector* point, voxelfield** volume) {
  const renderer* const instance = curview ? curview->current_renderer : nullptr;
  if (!instance) return false;
  *point = instance->selectedpoint;
  *volume = renderer_get_defaultfield(instance);
  // The series before may have been longer. The clip box counts where it is asked for.
  if (*volume) ef_vector_clip(point, &ef_vector_null, &(*volume)->size);
  return true;
}

[[gnu::constructor]] static void offer_fields() {
  views_with_fields = {lists_in_views, find_container, selected_point};
}

extrafield* volume_getfield_renderer(const char* path, int type, view* where, renderer* instance,
                                     voxelfield* volume) {
  if (!volume || !instance || renderer_get_defaultfield(instance) != volume) return nullptr;
  const struct {
    int kind;
    void* container;
  } places[] = {{GF_VIEW, where}, {GF_RENDERER, instance}, {GF_VOL, volume}};
  for (const auto& [kind, container] : places) {
    if (extrafield* const field = volume_getfield_checksize_vf(volume, path, kind, container, type))
      return field;
  }
  return nullptr;
}

void* volume_getfield_dataptr_renderer(const char* path, int type, view* where, renderer* instance,
                                       voxelfield* volume) {
  return volume_getfield_dataptr_renderer_at(path, type, where, instance, volume, &ef_vector_null);
}

void* volume_getfield_dataptr_renderer_at(const char* path, int type, view* where, renderer* instance,
                                          voxelfield* volume, const ef_vector* position) {
  return extrafield_block(volume_getfield_renderer(path, type, where, instance, volume), *position);
}
