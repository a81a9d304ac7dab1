#include "modules/renderer_common/slice.h"

#include "objects/mesh.h"
#include "objects/tristrip.h"
#include "view/outlines.h"

voxel_box::voxel_box(const clip_box& box, const voxelfield& volume) {
  constexpr int farthest = 32767;  // of positions
  for (int i = 0; i < 3; ++i) {
    min[i] = std::clamp(box.min[i], 0, farthest);
    max[i] = std::clamp(std::min(box.max[i], volume.size[i]), 0, farthest);
  }
}

bool voxel_box::holds(const rvox& p) const {
  const int32_t places[] = {p.x, p.y, p.z};
  for (int i = 0; i < 3; ++i) {
    if (places[i] < min[i] << 16 || places[i] >= max[i] << 16) return false;
  }
  return true;
}

pixel_span voxel_box::pixels_inside(const pixel_line& line, int count) const {
  constexpr double farthest = 1e9;  // what starts further away lies between the voxels of any volume
  const double starts[] = {line.start.x, line.start.y, line.start.z};
  const double steps[] = {line.step.x, line.step.y, line.step.z};
  double first = 0, last = count - 1;
  for (int i = 0; i < 3; ++i) {
    const double start = starts[i], step = steps[i];
    if (!(std::abs(start) < farthest)) return {0, 0};
    if (step == 0) {
      if (start < min[i] - 1 || start > max[i]) return {0, 0};
      continue;
    }
    const double to_min = (min[i] - start) / step, to_max = (max[i] - start) / step;
    first = std::max(first, std::min(to_min, to_max));
    last = std::min(last, std::max(to_min, to_max));
  }
  if (!(first <= last + 1)) return {0, 0};
  // A pixel more on each side, for what rounding brings in; then those go that lie outside.
  pixel_span span = {std::max(static_cast<int>(first) - 1, 0), std::min(static_cast<int>(last) + 2, count)};
  while (span.first < span.end && !holds(line.at(span.first))) ++span.first;
  while (span.first < span.end && !holds(line.at(span.end - 1))) --span.end;
  return span;
}

slice_layout::slice_layout(const frame& next)
    : where_(*next.what().where),
      instance_(*next.what().instance),
      volume_(*next.what().volume),
      selected_(next.place()),
      width_(where_.width / where_.mosaic_x),
      height_(where_.height / where_.mosaic_y) {
  const affine_map& to_voxel = next.what().to_voxel;
  right_ = to_voxel.turn(1 / (where_.zoom * where_.aspect.x) * where_.vright);
  down_ = to_voxel.turn(1 / (where_.zoom * where_.aspect.y) * where_.vdown);
  deeper_ = to_voxel.turn(where_.vdir);
  origin_ =
      to_voxel(where_.vpos) - width_ * where_.vwinorigin.x * right_ - height_ * where_.vwinorigin.y * down_;
}

pixel_line slice_layout::line_of(const tile& part) const {
  const auto along = [&](int i) { return static_cast<double>(part.number) * where_.mosaic_delta[i]; };
  return {origin_ + along(0) * right_ + (along(1) + part.row) * down_ + along(2) * deeper_, right_};
}

void slice_layout::outline(const affine_map& to_view) const {
  MirelMesh* const mesh = mesh_get_byidtype(where_.name, "MRView");
  tristrip* const strip = tristrip_get_byname(where_.name);
  if ((!mesh && !strip) || !has_tiles()) return;
  const vector3 corner = to_view(origin_);
  const vector3 edge1 = to_view.turn((width_ - 1.0) * right_), edge2 = to_view.turn((height_ - 1.0) * down_);
  const int mode = instance_.rendermodenum;
  if (mode == SLICE_MIP || mode == SLICE_MIIP || mode == SLICE_CVP) {
    const vector3 edge3 = to_view.turn(double(slab_thickness(instance_)) * deeper_);
    const vector3 front = corner - 0.5 * edge3;
    if (mesh) mesh_SLICE_make(mesh, &where_, &front, &edge1, &edge2, &edge3, nullptr);
    return;
  }
  if (mesh) mesh_FRAME_make(mesh, &where_, &corner, &edge1, &edge2, nullptr, nullptr);
  const auto moved = [&] {
    const std::vector<vector3>& points = strip->vertices;
    return points.size() != 4 || points[0] != corner || points[1] != corner + edge1 ||
           points[3] != corner + edge2;
  };
  if (strip && moved()) tristrip_FRAME_make(strip, corner, edge1, edge2, nullptr);
}

bool slice_layout::moves_on() const {
  return std::any_of(&where_.mosaic_delta.v[3], &where_.mosaic_delta.v[8],
                     [](int32_t step) { return step != 0; });
}

bool slice_layout::find_place(int64_t number, ef_vector* place) const {
  *place = selected_;
  for (int i = 3; i < 8; ++i) {
    const double moved_on = selected_[i] + static_cast<double>(number) * where_.mosaic_delta[i];
    if (moved_on < volume_.clip.min[i] || moved_on >= std::min(volume_.clip.max[i], volume_.size[i]))
      return false;
    (*place)[i] = static_cast<int32_t>(moved_on);
  }
  return true;
}

std::array<slice_look, 256> slice_looks(const scene& what, bool raw_rows) {
  constexpr int first_unmarked = 32;  // marks would hide the classes from there on
  const renderer& instance = *what.instance;
  const int inverted = instance.flags & RENDERER_INVPAL ? 256 : 0;
  const bool raw = raw_rows && instance.flags & RENDERER_MOVECLASS;
  std::array<slice_look, 256> looks;
  for (int i = 0; i < 256; ++i) {
    const int number = instance.flags & RENDERER_SYMPAL ? what.volume->classmap[0]
                       : raw                            ? i
                                                        : what.volume->classmap[i];
    const int row = number + inverted;
    const clut_class &record = instance.classes[i], &shown = instance.classes[row];
    // Slices show what is hidden, too, only weaker.
    looks[i] = {&what.color(row, 0), shown.opacity ? shown.opacity : 0xffff,
                record.options,      record.opacity == 0,
                shown.opacity == 0,  number < first_unmarked};
  }
  return looks;
}

int slab_thickness(const renderer& instance) {
  constexpr int thickest = 1000;
  const double thickness = instance.maxdepth + 0.5;
  return thickness >= 0 && thickness < thickest + 1 ? static_cast<int>(thickness) : 0;
}
