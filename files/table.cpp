#include "files/table.h"

#include <algorithm>

#include "files/mxnd32.h"
#include "files/nd32.h"

static const volume_format formats[] = {
    {MAGIC_3D32, nd32_read, nd32_merge},
    {MAGIC_ND32, nd32_read, nd32_merge},
    {MAGIC_MXND32, mxnd32_read, mxnd32_merge},
};

static const converter converters[] = {
    {MAGIC_DICOM, {"mirel_dicom_to_P5"}},         {MAGIC_TIFF, {"mirel_lsm_to_3d32"}},
    {MAGIC_PENLAYER, {"mirel_penlayer_to_3d32"}}, {MAGIC_ITK, {"mirel_itk_to_3d32", "-r"}},
    {MAGIC_V3D, {"mirel_v3d_to_3d32"}},           {MAGIC_ANALYZE, {"mirel_analyze_to_3d32", "-r"}},
    {MAGIC_TYPE84, {"mirel_type84_to_3d32"}},
};

const volume_format* find_volume_format(int type) {
  const auto* const found = std::ranges::find(formats, type, &volume_format::type);
  return found == std::end(formats) ? nullptr : found;
}

std::span<const converter> volume_converters() { return converters; }
