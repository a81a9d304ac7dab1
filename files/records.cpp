// Compiled once for each kind of vector unit; the best one that the machine has is chosen at run time.
#include "files/records.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "files/records.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace voxel_records::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

const hn::ScalableTag<uint32_t> records_tag;
const hn::Rebind<uint16_t, decltype(records_tag)> norm_tag;
const hn::Rebind<uint8_t, decltype(records_tag)> byte_tag;

static void split(const uint32_t* records, size_t count, const voxel_pointers& to) {
  const size_t lanes = hn::Lanes(records_tag);
  const auto low_byte = hn::Set(records_tag, 0xff);
  size_t i = 0;
  for (; i + lanes <= count; i += lanes) {
    const auto record = hn::LoadU(records_tag, records + i);
    hn::StoreU(hn::U8FromU32(hn::And(record, low_byte)), byte_tag, to.depth + i);
    hn::StoreU(hn::U8FromU32(hn::And(hn::ShiftRight<8>(record), low_byte)), byte_tag, to.classes + i);
    hn::StoreU(hn::TruncateTo(norm_tag, hn::ShiftRight<16>(record)), norm_tag, to.norm + i);
  }
  for (; i < count; ++i) {
    to.depth[i] = static_cast<uint8_t>(records[i]);
    to.classes[i] = static_cast<uint8_t>(records[i] >> 8);
    to.norm[i] = static_cast<uint16_t>(records[i] >> 16);
  }
}

static void join(const voxel_pointers& from, size_t count, uint32_t* records) {
  const size_t lanes = hn::Lanes(records_tag);
  size_t i = 0;
  for (; i + lanes <= count; i += lanes) {
    const auto depth = hn::PromoteTo(records_tag, hn::LoadU(byte_tag, from.depth + i));
    const auto classes = hn::PromoteTo(records_tag, hn::LoadU(byte_tag, from.classes + i));
    const auto norm = hn::PromoteTo(records_tag, hn::LoadU(norm_tag, from.norm + i));
    const auto bytes = hn::Or(depth, hn::ShiftLeft<8>(classes));
    hn::StoreU(hn::Or(bytes, hn::ShiftLeft<16>(norm)), records_tag, records + i);
  }
  for (; i < count; ++i) {
    records[i] = from.depth[i] | from.classes[i] << 8 | static_cast<uint32_t>(from.norm[i]) << 16;
  }
}

}  // namespace voxel_records::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace voxel_records {
HWY_EXPORT(split);
HWY_EXPORT(join);
}  // namespace voxel_records

void split_records(const uint32_t* records, size_t count, const voxel_pointers& voxels) {
  using namespace voxel_records;
  HWY_DYNAMIC_DISPATCH(split)(records, count, voxels);
}

void join_records(const voxel_pointers& voxels, size_t count, uint32_t* records) {
  using namespace voxel_records;
  HWY_DYNAMIC_DISPATCH(join)(voxels, count, records);
}
#endif
