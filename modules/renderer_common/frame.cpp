#include "modules/renderer_common/frame.h"

#include <algorithm>
#include <cmath>

#include "core/matrix.h"
#include "core/parallel.h"
#include "objects/mesh.h"
#include "view/outlines.h"
#include "view/transforms.h"
#include "view/volumes_in_view.h"
#include "volume/field_access.h"
#include "volume/volume_object.h"

// Positions are 32 bits, half of them for the voxel.
static constexpr int most_voxels = 32767;

std::array<uint16_t, 256> find_byte_columns(const value_range& window) {
  constexpr int last = 511;
  std::array<uint16_t, 256> columns;
  const double low = std::trunc(window.min + 0.5), high = std::trunc(window.max + 0.5);
  for (int value = 0; value < 256; ++value) {
    const double column = low == high ? (value > high ? last : 0) : (value - low) * last / (high - low);
    columns[value] = static_cast<uint16_t>(std::clamp<double>(column, 0, last));
  }
  return columns;
}

frame::frame(view* where, renderer* instance, int quality)
    : where_(where), instance_(instance), quality_(quality) {
  scene_.where = where;
  scene_.instance = instance;
}

bool frame::find_volume() {
  voxelfield* const volume = renderer_get_defaultfield(instance_);
  if (!volume) {
    clear();  // no trace of one that has gone
    return false;
  }
  scene_.volume = volume;
  instance_->vobject = get_volume_object_void(volume);

  place_ = renderer_get_selectedpoint(instance_);
  find_fields(place_);
  scene_.distances = scene_.depth;
  return true;
}

void frame::find_fields(const ef_vector& place) {
  voxelfield* const volume = renderer_get_defaultfield(instance_);
  const auto find = [&](const char* name, int type, uint32_t* version) {
    const extrafield* const field = volume_getfield_renderer(name, type, where_, instance_, volume);
    if (field) *version = field->version;
    return volume_getfield_dataptr_renderer_at(name, type, where_, instance_, volume, &place);
  };
  scene_.norm = static_cast<const uint16_t*>(find("Norm", EF_U16, &norm_version_));
  scene_.classes = static_cast<const uint8_t*>(find("Class", EF_U8, &class_version_));
  scene_.depth = static_cast<const uint8_t*>(find("Depth", EF_U8, &depth_version_));
}

scene frame::at(const ef_vector& place) const {
  frame other = *this;
  other.find_fields(place);
  return other.scene_;
}

bool frame::find_buffers() {
  renderer_resize_rasterbufs_if_needed(where_, instance_);
  const picture<rpix> pixels(instance_->fields, right_eye.pixels);
  const picture<rvox> hits(instance_->fields, right_eye.hits);
  return pixels.has_size(where_->width, where_->height) && hits.has_size(where_->width, where_->height);
}

void frame::clear() {
  eye_buffers_clear(instance_->fields);
  std::ranges::fill(instance_->tiles, ~0U);
}

void frame::prepare() {
  const voxelfield& volume = *scene_.volume;
  view_fromcamera(where_);
  clut2d_reset(instance_);
  scene_.columns = clut2d_get(instance_);
  scene_.byte_columns = find_byte_columns(instance_->gwindow);
  scene_.overlay = ovllut_get(instance_);
  for (int i = 0; i < 3; ++i) {
    scene_.size[i] = std::min(volume.size[i], most_voxels);
    scene_.min[i] = std::clamp(std::max(volume.clip.min[i], instance_->clip.min[i]), 0, most_voxels);
    const int end = std::min({volume.clip.max[i], instance_->clip.max[i], volume.size[i], most_voxels});
    scene_.max[i] = std::max(end, 0);
  }
  const auto fixed = [](const int* voxel) { return rvox{voxel[0] << 16, voxel[1] << 16, voxel[2] << 16}; };
  const int sizes[] = {std::max(scene_.max[0] - scene_.min[0], 0), std::max(scene_.max[1] - scene_.min[1], 0),
                       std::max(scene_.max[2] - scene_.min[2], 0)};
  scene_.corner = fixed(scene_.min);
  scene_.extent = fixed(sizes);
  scene_.row = volume.mult[0];
  scene_.slice = volume.mult[1];
  const voxelfield layer = volume_as_layer(volume, *where_);
  scene_.to_view = voxel_to_world(layer, view_get_FoR(where_));
  scene_.to_voxel = inverse(scene_.to_view);
  lamina_renderer_mkloccuts(instance_, &layer, scene_.cuts);
}

void frame::outline() const {
  if (MirelMesh* const mesh = mesh_get_byidtype(where_->name, "MRView")) {
    mesh_CAMPLANE_adjust_to_view(mesh, where_);
  }
}

void frame::find_leaps() {
  if (!scene_.distances) return;
  const depth_leaps& leaps = leaps_by_depth({scene_.distances, depth_version_}, size());
  if (leaps) scene_.by_depth = &leaps;
  looks_for_empty_parts_ = !leaps.any;
}

const brick_ranges& frame::ranges() const {
  return ranges_of({scene_.norm, norm_version_}, {scene_.classes, class_version_}, size());
}

void frame::draw_flat(const row_tracer& trace) {
  frame_pace pace(where_, quality_, shows_progress_);
  draw_bands(1, &pace, [&](const row_band& band) {
    for (int y = band.first; y < band.end; y += band.down) {
      const size_t row = static_cast<size_t>(y) * where_->width;
      trace(y, band.across, band.pixels + row, band.hits + row);
    }
  });
  if (where_->stereo_mode == 0) return;
  const auto copy = [this](const char* from, const char* to) {
    const extrafield* const source = extrafield_get_byname(&instance_->fields, from);
    extrafield* const target = extrafield_get_byname(&instance_->fields, to);
    if (source && target) extrafield_simplecopy(source, target);
  };
  copy(right_eye.pixels, left_eye.pixels);
  copy(right_eye.hits, left_eye.hits);
}

// Quicker than std::fill_n() for elements that don't fit a register.
template <class T>
static void fill_row(T* row, int width, const T& value) {
  int filled = std::min(width, 32);
  std::fill_n(row, filled, value);
  while (filled < width) {
    const int more = std::min(filled, width - filled);
    std::copy_n(row, more, row + filled);
    filled += more;
  }
}

void frame::draw_bands(int side, frame_pace* pace, const band_tracer& trace) {
  const eye_buffers& names = side > 0 ? right_eye : left_eye;
  const picture<rpix> pixels(instance_->fields, names.pixels);
  const picture<rvox> hits(instance_->fields, names.hits);
  const int width = where_->width, height = where_->height;
  if (!pixels.has_size(width, height) || !hits.has_size(width, height)) return;

  int step_x = where_->scalemeup, step_y = where_->scalemeup;
  if (quality_ & RENDER_PREVIEW) {
    if (where_->fastrender_x) step_x *= where_->fastrender_x;
    if (where_->fastrender_y) step_y *= where_->fastrender_y;
  }
  // Where the workers' parts begin does not show: each begins with a row that is traced.
  const int rows_together = (tile_edge + step_y - 1) / step_y * step_y;
  parallel_bands(height, rows_together, [&](int64_t first, int64_t end, int worker) {
    const bool hurries = pace->hurries() && step_x < frame_pace::coarse_step;
    const row_band band = {
        static_cast<int>(first),
        static_cast<int>(end),
        std::min(hurries ? frame_pace::coarse_step : step_y, static_cast<int>(end - first)),
        hurries ? frame_pace::coarse_step : step_x,
        pixels.data,
        hits.data};
    for (int y = band.first; y < band.end; y += band.down) {
      fill_row(pixels.row(y), width, rpix_nopix);
      fill_row(hits.row(y), width, rvox_novox);
    }
    trace(band);
    for (int y = band.first; y < band.end; y += band.down) {
      rpix* const row = pixels.row(y);
      rvox* const hit_row = hits.row(y);
      for (int x = 0; band.across > 1 && x < width; ++x) {
        row[x] = row[x - x % band.across];
        hit_row[x] = hit_row[x - x % band.across];
      }
      for (int copy = y + 1; copy < std::min(y + band.down, band.end); ++copy) {
        std::copy_n(row, width, pixels.row(copy));
        std::copy_n(hit_row, width, hits.row(copy));
      }
    }
    pace->done(worker, band.end - band.first);
  });
  std::ranges::fill(instance_->tiles, ~0U);
  if (pace->hurries()) instance_->changed |= RENDERER_OWES_FULL;
}
