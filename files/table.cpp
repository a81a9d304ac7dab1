#include "files/table.h"

#include <algorithm>

#include "files/mxnd32.h"
#include "files/nd32.h"
#include "files/slices.h"
#include "files/volume_files.h"

namespace {

constexpr save_option volume_options[] = {{'d', SAVE_DIFFERENCES}, {'s', SAVE_SOURCE}, {'H', SAVE_HEADERS}};
constexpr save_option stack_options[] = {{'s', STACK_ONE_PATH}};

int save_volume(view* where, const char* path, int options) {
  return voxel_save_scenery_3D(curvoxelfield, where, path, options);
}
int save_fst(view* where, const char* path, int options) {
  return voxel_save_P5(where, path, options | STACK_FST);
}
template <int Form>
int save_grey(view*, const char* path, int) {
  return voxel_save_grey(curvoxelfield, path, Form);
}
template <int Form>
int save_class(view*, const char* path, int) {
  return voxel_save_class(path, Form);
}

const volume_format formats[] = {
    {.type = MAGIC_3D32,
     .read = nd32_read,
     .merge = nd32_merge,
     .saver = {"SAVE", 0, save_volume, volume_options}},
    {.type = MAGIC_ND32, .read = nd32_read, .merge = nd32_merge},
    {.type = MAGIC_MXND32,
     .read = mxnd32_read,
     .merge = mxnd32_merge,
     .saver = {"SAVE", 'a', voxel_save_scenery_all, volume_options}},
    {.type = MAGIC_GREY16, .saver = {"SAVEGREY", 0, save_grey<0>}},
    {.type = MAGIC_CLASS8, .saver = {"SAVECLASS", 0, save_class<0>}},
    {.type = MAGIC_PGM, .saver = {"SAVEP5", 0, voxel_save_P5, stack_options}},
    {.type = MAGIC_FST, .saver = {"SAVEP5", 'f', save_fst, stack_options}},
    {.type = MAGIC_ANALYZE,
     .converter = {"mirel_analyze_to_3d32", "-r"},
     .saver = {"SAVEGREY", 'n', save_grey<1>}},
    {.type = MAGIC_ITK, .converter = {"mirel_itk_to_3d32", "-r"}, .saver = {"SAVECLASS", 'i', save_class<1>}},
    {.type = MAGIC_DICOM, .converter = {"mirel_dicom_to_P5"}},
    {.type = MAGIC_TIFF, .converter = {"mirel_lsm_to_3d32"}},
    {.type = MAGIC_PENLAYER, .converter = {"mirel_penlayer_to_3d32"}},
    {.type = MAGIC_V3D, .converter = {"mirel_v3d_to_3d32"}},
    {.type = MAGIC_TYPE84, .converter = {"mirel_type84_to_3d32"}},
};

}  // namespace

const volume_format* find_volume_format(int type) {
  const auto* const found = std::ranges::find(formats, type, &volume_format::type);
  return found != std::end(formats) && found->read ? found : nullptr;
}

std::span<const converter> volume_converters() {
  static const std::vector<converter> converters = [] {
    std::vector<converter> rows;
    for (const volume_format& format : formats)
      if (!format.converter.empty()) rows.push_back({format.type, format.converter});
    return rows;
  }();
  return converters;
}

std::vector<const volume_saver*> savers_of(std::string_view command) {
  std::vector<const volume_saver*> savers;
  for (const volume_format& format : formats)
    if (format.saver.command == command) savers.push_back(&format.saver);
  return savers;
}
