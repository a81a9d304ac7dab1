#include "processing/series.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "core/waitbar.h"
#include "volume/join.h"
#include "volume/placement.h"
#include "volume/reshape.h"
#include "volume/volume_object.h"
#include "volume/voxels.h"

namespace {

series_row operator+(const series_row& row, size_t offset) {
  return {row.norm + offset, row.classes ? row.classes + offset : nullptr,
          row.depth ? row.depth + offset : nullptr};
}

series_row block_at(voxelfield* volume, const ef_vector& position) {
  return {volume_block<uint16_t>(volume, "Norm", position).data,
          volume_block<uint8_t>(volume, "Class", position).data,
          volume_block<uint8_t>(volume, "Depth", position).data};
}

size_t slice_size(const voxelfield& volume) { return static_cast<size_t>(volume.size[0]) * volume.size[1]; }

// The first voxel at every position of the axis from `first` to `end`, at the others of the block's position.
std::vector<series_row> rows_along(voxelfield* volume, ef_vector position, int axis, int first, int end) {
  std::vector<series_row> rows;
  const series_row block = axis < 3 ? block_at(volume, position) : series_row{};
  const size_t step = axis == 0 ? 1 : axis == 1 ? volume->size[0] : slice_size(*volume);
  for (int i = first; i < end; ++i) {
    if (axis > 2) position[axis] = i;
    rows.push_back(axis < 3 ? block + i * step : block_at(volume, position));
  }
  return rows;
}

// Rows of voxels that lie behind one another along x, set upright: those at one position side by side.
class upright_rows {
 public:
  upright_rows(size_t positions, int count, const series_row& like)
      : norm_(positions * count),
        classes_(like.classes ? positions * count : 0),
        depth_(like.depth ? positions * count : 0) {
    for (size_t i = 0; i < positions; ++i) {
      rows_.push_back({&norm_[i * count], like.classes ? &classes_[i * count] : nullptr,
                       like.depth ? &depth_[i * count] : nullptr});
    }
  }
  std::span<const series_row> rows() const { return rows_; }

  // Copies between them and rows of `stride` voxels.
  template <class Copy>
  void exchange(const series_row& first, size_t stride, int count, Copy copy) {
    for (int line = 0; line < count; ++line) {
      const series_row row = first + line * stride;
      for (size_t i = 0; i < rows_.size(); ++i) {
        copy(rows_[i].norm[line], row.norm[i]);
        if (row.classes) copy(rows_[i].classes[line], row.classes[i]);
        if (row.depth) copy(rows_[i].depth[line], row.depth[i]);
      }
    }
  }

 private:
  std::vector<uint16_t> norm_;
  std::vector<uint8_t> classes_, depth_;
  std::vector<series_row> rows_;
};

// One block of the result, or all those along an axis from the fourth on.
struct block_work {
  const series_work& work;
  std::vector<series_row> samples, results;
  size_t inner, outer;  // series that lie side by side, and how often they do

  block_work(const series_work& all, const ef_vector& position)
      : work(all),
        samples(rows_along(all.source, position, all.axis, 0, all.source->size[all.axis])),
        results(rows_along(all.result, position, all.axis, all.axis < 3 ? 0 : (*all.from)[all.axis],
                           all.axis < 3 ? all.result->size[all.axis] : (*all.to)[all.axis])) {
    const ef_vector& size = all.source->size;
    const size_t rows = static_cast<size_t>(size[1]) * size[2];
    inner = all.axis == 0 ? rows : all.axis == 1 ? size[0] : slice_size(*all.source);
    if (all.axis > 2) inner *= size[2];
    outer = all.axis == 1 ? size[2] : 1;
  }
  int strip() const { return work.axis == 0 ? std::min(work.strip, 64) : work.strip; }
  int64_t strips() const { return static_cast<int64_t>(outer * ((inner + strip() - 1) / strip())); }

  // The number of voxels that the kernel computed.
  int64_t run(int64_t number, const std::function<void(const series_strip&)>& kernel) const {
    const size_t in_row = (inner + strip() - 1) / strip(), turn = number / in_row,
                 first = number % in_row * strip();
    const int count = static_cast<int>(std::min<size_t>(strip(), inner - first));
    if (work.axis == 0) {
      run_along_x(first, count, kernel);
    } else {
      const auto moved = [&](const std::vector<series_row>& rows, const voxelfield& volume) {
        std::vector<series_row> here;
        here.reserve(rows.size());
        for (const series_row& row : rows) here.push_back(row + (first + turn * slice_size(volume)));
        return here;
      };
      const std::vector<series_row> from = moved(samples, *work.source), to = moved(results, *work.result);
      kernel({count, from, to});
    }
    return static_cast<int64_t>(count) * static_cast<int64_t>(results.size());
  }

 private:
  void run_along_x(size_t first, int count, const std::function<void(const series_strip&)>& kernel) const {
    const size_t width = samples.size(), result_width = results.size();
    upright_rows from(width, count, samples[0]), to(result_width, count, results[0]);
    from.exchange(samples[0] + first * width, width, count, [](auto& here, auto& there) { here = there; });
    const series_row target = results[0] + first * result_width;
    to.exchange(target, result_width, count, [](auto& here, auto& there) { here = there; });
    kernel({count, from.rows(), to.rows()});
    to.exchange(target, result_width, count, [](auto& here, auto& there) { there = here; });
  }
};

}  // namespace

int64_t each_series(const series_work& work, const std::function<void(const series_strip&)>& kernel) {
  if (!volume_block<uint16_t>(work.source, "Norm") || !volume_block<uint16_t>(work.result, "Norm")) return 0;
  ef_vector end = *work.to;
  if (work.axis > 2) end[work.axis] = (*work.from)[work.axis] + 1;  // all of them belong together
  int64_t blocks = 1;
  for (int i = 3; i < 8; ++i) blocks *= std::max(end[i] - (*work.from)[i], 1);

  forget_abort();
  std::optional<waitbar> progress;
  std::atomic<int64_t> computed = 0;
  ef_vector position = *work.from;
  do {
    const block_work block(work, position);
    if (work.title && !progress) progress.emplace(work.title, blocks * block.strips());
    parallel_bands(block.strips(), 1, [&](int64_t first, int64_t last, int worker) {
      for (int64_t i = first; i < last && !operation_aborted(); ++i) {
        computed += block.run(i, kernel);
        if (progress) waitbarUpdate(worker, 1, 0);
      }
    });
  } while (ef_vector_next(&position, 3, *work.from, end) && !operation_aborted());
  for (const char* name : {"Norm", "Class", "Depth"})
    extrafield_changed(extrafield_get_byname(&work.result->fields, name));
  work.result->changed |= VOLUME_CHANGED;
  return computed;
}

void describe_result(voxelfield* result, const voxelfield& source, int axis, const series_origin& origin) {
  voxel_attribute_copy(result, &source);
  result->clip.min[axis] = 0;
  result->clip.max[axis] = result->size[axis];
  volume_metadata& store = *result->metadata;
  copy_scales(&store, *source.metadata);
  if (axis < 3) {
    const int start = origin.first + (origin.removed == origin.first ? 1 : 0);
    for (int i = 0; i < 3; ++i) result->offset[i] += start * source.scaled_turn[3 * axis + i];
  }

  if (origin.selected) {
    volume_metadata_copy_selected(&store, source.metadata, axis, origin.first, origin.single_values);
  } else {
    ef_vector removed = ef_vector_all(-1), offset, step = ef_vector_all(1);
    removed[axis] = origin.removed;
    offset[axis] = origin.first;
    step[axis] = origin.step;
    volume_metadata_copy(&store, source.metadata, &removed, &offset, &step, &result->size);
  }
  volume_metadata_consolidate(&store, &result->size);
  volume_metadata_set_derived(&store);
  if (axis < 3) volume_merge_voxels(result, axis, origin.step);
  if (axis == 2) volume_follow_metadata_in_place(result);
  update_volume_object(result);
}

void forget_files(volume_metadata* store) { volume_metadata_erase_var(store, "Data/Path"); }

void forget_greys(volume_metadata* store) {
  forget_files(store);
  for (const char* attribute : {"(0028,1050)", "(0028,1051)", "(0028,1052)", "(0028,1053)", "(0028,1054)"}) {
    for (const char* prefix : {"Dicom/", "**Dicom/"})
      volume_metadata_erase_var(store, (std::string(prefix) + attribute + "*").c_str());
  }
  const volume_metadata none;
  store->hu_factor = none.hu_factor;
  store->hu_offset = none.hu_offset;
  std::copy_n(none.hu_unit, sizeof none.hu_unit, store->hu_unit);
  store->gwindow_min = store->gwindow_max = 0;
}
