#include "tools/mirel_dicom_to_P5/jpeg2000.h"

#include <dcmtk/dcmdata/dcpixseq.h>
#include <dcmtk/dcmdata/dcpxitem.h>
#include <openjpeg.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <span>
#include <stdexcept>
#include <vector>

namespace {

template <auto Free>
struct freed_by {
  template <class T>
  void operator()(T* pointer) const {
    Free(pointer);
  }
};

// What the decoder reads from.
struct source {
  std::span<const uint8_t> data;
  size_t position = 0;
};

OPJ_SIZE_T read_source(void* buffer, OPJ_SIZE_T wanted, void* context) {
  auto& from = *static_cast<source*>(context);
  const size_t count = std::min(wanted, from.data.size() - from.position);
  if (count == 0) return static_cast<OPJ_SIZE_T>(-1);
  std::memcpy(buffer, from.data.data() + from.position, count);
  from.position += count;
  return count;
}

OPJ_OFF_T skip_source(OPJ_OFF_T count, void* context) {
  auto& from = *static_cast<source*>(context);
  if (count < 0 || from.position == from.data.size()) return -1;
  const size_t moved = std::min(static_cast<size_t>(count), from.data.size() - from.position);
  from.position += moved;
  return static_cast<OPJ_OFF_T>(moved);
}

OPJ_BOOL seek_source(OPJ_OFF_T position, void* context) {
  auto& from = *static_cast<source*>(context);
  if (position < 0 || static_cast<size_t>(position) > from.data.size()) return OPJ_FALSE;
  from.position = static_cast<size_t>(position);
  return OPJ_TRUE;
}

// A bare codestream, as it should be, or a whole file around it.
bool is_codestream(std::span<const uint8_t> data) {
  return data.size() > 2 && data[0] == 0xff && data[1] == 0x4f;
}
bool is_jp2_file(std::span<const uint8_t> data) {
  return data.size() > 12 && std::memcmp(data.data(), "\0\0\0\x0cjP", 6) == 0;
}

using picture = std::unique_ptr<opj_image_t, freed_by<opj_image_destroy>>;

picture decode(std::span<const uint8_t> codestream) {
  source from{codestream};
  const std::unique_ptr<opj_stream_t, freed_by<opj_stream_destroy>> stream(
      opj_stream_default_create(OPJ_TRUE));
  opj_stream_set_user_data(stream.get(), &from, nullptr);
  opj_stream_set_user_data_length(stream.get(), codestream.size());
  opj_stream_set_read_function(stream.get(), read_source);
  opj_stream_set_skip_function(stream.get(), skip_source);
  opj_stream_set_seek_function(stream.get(), seek_source);

  const std::unique_ptr<opj_codec_t, freed_by<opj_destroy_codec>> codec(
      opj_create_decompress(is_jp2_file(codestream) ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K));
  opj_dparameters_t parameters;
  opj_set_default_decoder_parameters(&parameters);
  opj_image_t* image = nullptr;
  const bool good =
      opj_setup_decoder(codec.get(), &parameters) && opj_read_header(stream.get(), codec.get(), &image) &&
      opj_decode(codec.get(), stream.get(), image) && opj_end_decompress(codec.get(), stream.get());
  picture result(image);
  if (!good) throw std::runtime_error("damaged JPEG 2000 data");
  return result;
}

// One frame may be cut into several fragments.
std::vector<std::vector<uint8_t>> read_codestreams(DcmDataset& dataset) {
  DcmElement* element = nullptr;
  DcmPixelSequence* sequence = nullptr;
  if (dataset.findAndGetElement(DCM_PixelData, element).good()) {
    static_cast<DcmPixelData*>(element)->getEncapsulatedRepresentation(dataset.getOriginalXfer(), nullptr,
                                                                       sequence);
  }
  std::vector<std::vector<uint8_t>> frames;
  for (unsigned long i = 1; sequence && i < sequence->card(); ++i) {
    DcmPixelItem* item = nullptr;
    Uint8* data = nullptr;
    if (sequence->getItem(item, i).bad() || item->getUint8Array(data).bad() || !data) continue;
    const size_t size = item->getLength();
    if (is_codestream({data, size}) || is_jp2_file({data, size}) || frames.empty()) frames.emplace_back();
    frames.back().insert(frames.back().end(), data, data + size);
  }
  return frames;
}

template <class T>
void append_pixels(const opj_image_t& image, size_t count, std::vector<T>& pixels) {
  const size_t start = pixels.size(), channels = image.numcomps;
  pixels.resize(start + count * channels);
  for (size_t channel = 0; channel < channels; ++channel) {
    const opj_image_comp_t& plane = image.comps[channel];
    if (!plane.data || static_cast<size_t>(plane.w) * plane.h != count)
      throw std::runtime_error("JPEG 2000 data of another size");
    for (size_t i = 0; i < count; ++i) pixels[start + i * channels + channel] = static_cast<T>(plane.data[i]);
  }
}

}  // namespace

void unpack_jpeg2000(DcmDataset& dataset) {
  Uint16 rows = 0, columns = 0, allocated = 0, channels = 1;
  dataset.findAndGetUint16(DCM_Rows, rows);
  dataset.findAndGetUint16(DCM_Columns, columns);
  dataset.findAndGetUint16(DCM_BitsAllocated, allocated);
  dataset.findAndGetUint16(DCM_SamplesPerPixel, channels);
  if (allocated != 8 && allocated != 16) throw std::runtime_error("JPEG 2000 data of an unknown depth");
  const size_t count = static_cast<size_t>(rows) * columns;

  std::vector<uint8_t> bytes;
  std::vector<uint16_t> words;
  for (const auto& codestream : read_codestreams(dataset)) {
    const picture image = decode(codestream);
    if (image->numcomps != channels) throw std::runtime_error("JPEG 2000 data with other channels");
    if (allocated == 8)
      append_pixels(*image, count, bytes);
    else
      append_pixels(*image, count, words);
  }
  delete dataset.remove(DCM_PixelData);
  if (allocated == 8)
    dataset.putAndInsertUint8Array(DCM_PixelData, bytes.data(), bytes.size());
  else
    dataset.putAndInsertUint16Array(DCM_PixelData, words.data(), words.size());
  if (channels == 3) {
    // The decoder has undone the colour transform.
    dataset.putAndInsertString(DCM_PhotometricInterpretation, "RGB");
    dataset.putAndInsertUint16(DCM_PlanarConfiguration, 0);
  }
}
