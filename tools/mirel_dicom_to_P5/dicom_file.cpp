#include "tools/mirel_dicom_to_P5/dicom_file.h"

#include <dcmtk/dcmdata/dcistrmb.h>
#include <dcmtk/dcmimage/diregist.h>
#include <dcmtk/dcmimgle/dcmimage.h>
#include <iconv.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <map>
#include <memory>
#include <span>
#include <stdexcept>

#include "core/file_access.h"
#include "core/slice_stacks.h"
#include "tools/mirel_dicom_to_P5/jpeg2000.h"

namespace {

void check(const OFCondition& result) {
  if (result.bad()) throw std::runtime_error(result.text());
}

// --- Attributes as metadata.

// Bulk data and what only describes the file's own make-up says nothing about the volume.
bool is_metadata(DcmElement& element) {
  const DcmEVR type = element.ident();
  return element.isLeaf() && type != EVR_OB && type != EVR_OW && type != EVR_UN && type != EVR_PixelData &&
         type != EVR_OF && type != EVR_OD && type != EVR_OL && element.getTag().getElement() != 0 &&
         element.getLength() <= 4096;
}

std::string key_of(const DcmElement& element) {
  DcmTag tag = element.getTag();
  char number[24];
  snprintf(number, sizeof number, "Dicom/(%04x,%04x)", tag.getGroup(), tag.getElement());
  const std::string name = tag.getTagName();
  const bool known = name.find_first_of("[:") == std::string::npos && !name.starts_with("Unknown");
  return number + (known ? name : std::string());
}

using attributes = std::map<DcmTagKey, attribute>;

void collect(DcmItem& item, bool nested, attributes& found) {
  for (unsigned long i = 0; i < item.card(); ++i) {
    DcmElement* const element = item.getElement(i);
    OFString value;
    if (is_metadata(*element)) {
      if (element->getOFStringArray(value).good() && !value.empty())
        found.insert({element->getTag(), {key_of(*element), value.c_str()}});
    } else if (nested && element->ident() == EVR_SQ) {
      auto* const sequence = static_cast<DcmSequenceOfItems*>(element);
      if (sequence->card() == 1) collect(*sequence->getItem(0), false, found);
    }
  }
}

// The library does not know the Japanese sets that have two bytes for a letter.
bool is_japanese(const OFString& character_sets) {
  return character_sets.find("IR 87") != OFString_npos || character_sets.find("IR 159") != OFString_npos;
}

bool decode_japanese(DcmDataset& texts) {
  const std::unique_ptr<void, int (*)(iconv_t)> decoder(iconv_open("UTF-8", "ISO-2022-JP-2"), iconv_close);
  for (unsigned long i = 0; i < texts.card(); ++i) {
    char* text = nullptr;
    if (texts.getElement(i)->getString(text).bad() || !text) continue;
    size_t left = strlen(text), room = 4 * left;
    std::string decoded(room, '\0');
    char* end = decoded.data();
    if (iconv(decoder.get(), &text, &left, &end, &room) == static_cast<size_t>(-1)) return false;
    decoded.resize(decoded.size() - room);
    texts.getElement(i)->putString(decoded.c_str());
  }
  return texts.putAndInsertString(DCM_SpecificCharacterSet, "ISO_IR 192").good();
}

// Texts become ISO 8859-1, as the program's are, or UTF-8 when they have other letters.
void unify_texts(DcmDataset& dataset) {
  OFString stored;
  dataset.findAndGetOFStringArray(DCM_SpecificCharacterSet, stored);
  if (stored.empty() || stored == "ISO_IR 100") return;
  for (const char* const wanted : {"ISO_IR 100", "ISO_IR 192"}) {
    DcmDataset texts;  // a copy: some have been converted already when one cannot be
    for (unsigned long i = 0; i < dataset.card(); ++i) {
      DcmElement* const element = dataset.getElement(i);
      if (element->isLeaf() && element->isAffectedBySpecificCharacterSet())
        texts.insert(static_cast<DcmElement*>(element->clone()));
    }
    if (is_japanese(stored) ? !decode_japanese(texts)
                            : texts.convertCharacterSet(stored, wanted, 0, OFTrue).bad())
      continue;
    while (texts.card() > 0) dataset.insert(texts.remove(0ul), OFTrue);
    return;
  }
}

using vector3 = std::array<double, 3>;

template <size_t Count>
bool read_numbers(DcmItem& item, const DcmTagKey& tag, std::array<double, Count>& numbers) {
  for (size_t i = 0; i < Count; ++i)
    if (item.findAndGetFloat64(tag, numbers[i], static_cast<unsigned long>(i), OFTrue).bad()) return false;
  return true;
}

// Doses have a scale of their own.
void add_dose_scale(DcmItem& item, attributes& found) {
  double dose = 0;
  if (item.findAndGetFloat64(DCM_DoseGridScaling, dose).bad() || found.contains(DCM_RescaleSlope)) return;
  found[DCM_RescaleSlope] = {"Dicom/(0028,1053)RescaleSlope", number_text(dose)};
  found[DCM_RescaleIntercept] = {"Dicom/(0028,1052)RescaleIntercept", "0"};
  OFString unit;
  if (item.findAndGetOFString(DCM_DoseUnits, unit).good())
    found[DCM_RescaleType] = {"Dicom/(0028,1054)RescaleType", unit.c_str()};
}

// How a picture is weighted by diffusion, as b_xx, b_xy, b_xz, b_yy, b_yz, b_zz: said so, or by a direction.
void add_b_matrix(DcmItem& item, attributes& found) {
  const DcmTagKey parts[] = {DCM_DiffusionBValueXX, DCM_DiffusionBValueXY, DCM_DiffusionBValueXZ,
                             DCM_DiffusionBValueYY, DCM_DiffusionBValueYZ, DCM_DiffusionBValueZZ};
  std::array<double, 6> b = {};
  double weight = 0;
  std::array<double, 3> g = {};
  size_t known = 0;
  while (known < b.size() && item.findAndGetFloat64(parts[known], b[known], 0, OFTrue).good()) ++known;
  if (known < b.size()) {
    if (item.findAndGetFloat64(DCM_DiffusionBValue, weight, 0, OFTrue).bad()) return;
    const bool directed = read_numbers(item, DCM_DiffusionGradientOrientation, g);
    if (weight != 0 && !directed) return;
    b = {weight * g[0] * g[0], weight * g[0] * g[1], weight * g[0] * g[2],
         weight * g[1] * g[1], weight * g[1] * g[2], weight * g[2] * g[2]};
  }
  std::string text;
  for (const double part : b) text += (text.empty() ? "" : "\\") + number_text(part);
  found[DCM_DiffusionBMatrixSequence] = {"Image/DTI_BTensor", text};
}

// --- Where frames lie.

// Frames without a position of their own stay in their order.
slice_place place_of(DcmItem& frame, DcmItem& shared) {
  slice_place place;
  vector3 p;
  std::array<double, 6> d;
  if (!read_numbers(frame, DCM_ImagePositionPatient, p) ||
      (!read_numbers(frame, DCM_ImageOrientationPatient, d) &&
       !read_numbers(shared, DCM_ImageOrientationPatient, d)))
    return {};
  std::ranges::copy(d, place.plane.begin());
  place.corner = {p[0] * d[0] + p[1] * d[1] + p[2] * d[2], p[0] * d[3] + p[1] * d[4] + p[2] * d[5]};
  place.depth = p[0] * (d[1] * d[5] - d[2] * d[4]) + p[1] * (d[2] * d[3] - d[0] * d[5]) +
                p[2] * (d[0] * d[4] - d[1] * d[3]);
  size_t next = 0;
  for (const DcmTagKey& tag : {DCM_TemporalPositionIndex, DCM_EffectiveEchoTime, DCM_DiffusionBValue}) {
    Uint32 index = 0;
    double& number = place.order[next++];
    if (frame.findAndGetUint32(tag, index, 0, OFTrue).good())
      number = index;
    else
      frame.findAndGetFloat64(tag, number, 0, OFTrue);
  }
  // The scanner counts all else that differs, too.
  const auto count = [&](unsigned long dimension, Uint32& index) {
    return frame.findAndGetUint32(DCM_DimensionIndexValues, index, dimension, OFTrue).good();
  };
  Uint32 index = 0;
  for (unsigned long i = 0; next < place.order.size() && count(i, index); ++i) place.order[next++] = index;
  return place;
}

// Gives frames the attributes that frames of other kinds have. Each lies so far from the first, across the
// plane.
void place_frames(DcmDataset& dataset, const vector3& first, const std::array<double, 6>& d,
                  const OFVector<Float64>& offsets) {
  const vector3 normal = {d[1] * d[5] - d[2] * d[4], d[2] * d[3] - d[0] * d[5], d[0] * d[4] - d[1] * d[3]};
  long frame = 0;
  for (const double offset : offsets) {
    DcmItem *groups = nullptr, *plane = nullptr;
    std::string place;
    for (int axis = 0; axis < 3; ++axis)
      place += (axis > 0 ? "\\" : "") + number_text(first[axis] + offset * normal[axis]);
    check(dataset.findOrCreateSequenceItem(DCM_PerFrameFunctionalGroupsSequence, groups, frame++));
    check(groups->findOrCreateSequenceItem(DCM_PlanePositionSequence, plane));
    check(plane->putAndInsertString(DCM_ImagePositionPatient, place.c_str()));
  }
}

// The slices of a SPECT tell only where the first one lies, and how far the next one is behind it.
void place_reconstruction(DcmDataset& dataset, int frames) {
  OFString kind, directions;
  DcmItem* detector = nullptr;
  vector3 first;
  std::array<double, 6> d;
  double step = 0;
  if (dataset.findAndGetOFString(DCM_ImageType, kind, 2).bad() || kind != "RECON TOMO" ||
      dataset.findAndGetSequenceItem(DCM_DetectorInformationSequence, detector).bad() ||
      !read_numbers(*detector, DCM_ImagePositionPatient, first) ||
      !read_numbers(*detector, DCM_ImageOrientationPatient, d) ||
      dataset.findAndGetFloat64(DCM_SpacingBetweenSlices, step).bad())
    return;
  detector->findAndGetOFStringArray(DCM_ImageOrientationPatient, directions);
  dataset.putAndInsertOFStringArray(DCM_ImageOrientationPatient, directions);
  OFVector<Float64> offsets;
  for (int frame = 0; frame < frames; ++frame) offsets.push_back(frame * step);
  place_frames(dataset, first, d, offsets);
}

// The frames of a dose tell how far they lie from the first one, on either side, or how high in the patient.
void place_dose(DcmDataset& dataset, size_t frames) {
  DcmElement* element = nullptr;
  vector3 first;
  std::array<double, 6> d;
  if (dataset.findAndGetElement(DCM_GridFrameOffsetVector, element).bad() ||
      !read_numbers(dataset, DCM_ImagePositionPatient, first) ||
      !read_numbers(dataset, DCM_ImageOrientationPatient, d))
    return;
  auto* const numbers = dynamic_cast<DcmDecimalString*>(element);
  OFVector<Float64> offsets;
  if (!numbers || numbers->getFloat64Vector(offsets).bad() || offsets.size() != frames) return;
  const double start = offsets[0];
  const bool against_heights = start != 0 && d[0] * d[4] < d[1] * d[3];
  for (double& offset : offsets) offset = against_heights ? start - offset : offset - start;
  dataset.findAndDeleteElement(DCM_ImagePositionPatient);
  place_frames(dataset, first, d, offsets);
}

}  // namespace

dicom_file::dicom_file(const std::string& path) {
  check(file_.loadFile(path.c_str()));
  examine();
}

dicom_file::dicom_file(std::vector<uint8_t> data) : data_(std::move(data)) {
  DcmInputBufferStream stream;
  stream.setBuffer(data_.data(), static_cast<offile_off_t>(data_.size()));
  stream.setEos();
  file_.transferInit();
  check(file_.read(stream));
  file_.transferEnd();
  examine();
}

void dicom_file::examine() {
  dataset_ = file_.getDataset();
  syntax_ = dataset_->getOriginalXfer();
  Uint16 rows = 0, columns = 0, samples = 1, stored = 16, is_signed = 0;
  dataset_->findAndGetUint16(DCM_Rows, rows);
  dataset_->findAndGetUint16(DCM_Columns, columns);
  if (rows == 0 || columns == 0) throw no_picture();
  width_ = columns;
  height_ = rows;
  dataset_->findAndGetUint16(DCM_SamplesPerPixel, samples);
  OFString interpretation;
  dataset_->findAndGetOFString(DCM_PhotometricInterpretation, interpretation);
  colour_ = samples > 1 || interpretation == "PALETTE COLOR";

  Sint32 frames = 1;
  dataset_->findAndGetSint32(DCM_NumberOfFrames, frames);
  constexpr int most_frames = 1 << 20;
  if (frames > most_frames) throw std::runtime_error("the number of frames is impossible");
  frames_ = std::max<int>(frames, 1);
  if (frames_ > 1) place_reconstruction(*dataset_, frames_);
  if (frames_ > 1) place_dose(*dataset_, frames_);

  dataset_->findAndGetUint16(DCM_BitsStored, stored);
  dataset_->findAndGetUint16(DCM_PixelRepresentation, is_signed);
  if (!colour_ && is_signed && stored >= 1 && stored <= 32) offset_ = int64_t{1} << (stored - 1);
  // Words of 32 bits are written in either order there, and nothing says in which.
  if (stored > 16 && syntax_ == EXS_BigEndianExplicit)
    throw std::runtime_error("pixels of 32 bits with their high byte first cannot be read");
  if (!colour_ && stored > 16) find_shift();
}

DcmItem* dicom_file::frame_attributes(int frame) const {
  DcmItem* item = nullptr;
  dataset_->findAndGetSequenceItem(DCM_PerFrameFunctionalGroupsSequence, item, frame);
  return item;
}

std::vector<frame_stack> dicom_file::stacks() const {
  std::vector<slice_place> places;
  for (int frame = 0; frame < frames_; ++frame) {
    DcmItem* const attributes = frames_ > 1 ? frame_attributes(frame) : nullptr;
    places.push_back(attributes ? place_of(*attributes, *dataset_) : slice_place());
  }
  std::vector<frame_stack> stacks;
  for (const slice_stack& found : arrange_slices(places)) {
    frame_stack& stack = stacks.emplace_back(
        frame_stack{found.height, found.times, {}, found.missing, found.even, found.whole});
    stack.frames.assign(static_cast<size_t>(found.height) * found.times, -1);
    for (const auto& [frame, z, time] : found.members)
      stack.frames[static_cast<size_t>(time) * found.height + z] = frame;
  }
  return stacks;
}

frame_stack dicom_file::one_stack() const {
  frame_stack all;
  for (const frame_stack& stack : stacks())
    all.frames.insert(all.frames.end(), stack.frames.begin(), stack.frames.end());
  all.height = static_cast<int>(all.frames.size());
  return all;
}

// --- Pixels.

// Unpacks what the image classes cannot, when it is first needed.
E_TransferSyntax dicom_file::pixel_syntax() {
  if (syntax_ == EXS_JPEG2000LosslessOnly || syntax_ == EXS_JPEG2000) {
    unpack_jpeg2000(*dataset_);
    syntax_ = EXS_LittleEndianExplicit;
  }
  return syntax_;
}

// Calls visit(span) with the stored values.
template <class Visitor>
void dicom_file::visit_frame(int frame, Visitor&& visit) {
  constexpr unsigned long flags =
      CIF_UsePartialAccessToPixelData | CIF_IgnoreModalityTransformation | CIF_NeverAccessEmbeddedOverlays;
  const DicomImage image(dataset_, pixel_syntax(), flags, static_cast<unsigned long>(frame), 1);
  const DiPixel* const pixels = image.getStatus() == EIS_Normal ? image.getInterData() : nullptr;
  const size_t count = static_cast<size_t>(width_) * height_;
  if (!pixels || !pixels->getData() || pixels->getCount() < count)
    throw std::runtime_error(std::string("cannot read the pixels: ") +
                             DicomImage::getString(image.getStatus()));
  const auto run = [&]<class T>(T) { visit(std::span(static_cast<const T*>(pixels->getData()), count)); };
  switch (pixels->getRepresentation()) {
    case EPR_Uint8:
      return run(Uint8{});
    case EPR_Sint8:
      return run(Sint8{});
    case EPR_Uint16:
      return run(Uint16{});
    case EPR_Sint16:
      return run(Sint16{});
    case EPR_Uint32:
      return run(Uint32{});
    case EPR_Sint32:
      return run(Sint32{});
  }
}

// More than 16 bits: keep the upper ones of the largest value that occurs.
void dicom_file::find_shift() {
  int64_t largest = 0;
  for (int frame = 0; frame < frames(); ++frame) {
    visit_frame(frame, [&](auto stored) {
      largest = std::max<int64_t>(largest, *std::ranges::max_element(stored) + offset_);
    });
  }
  shift_ = std::max(0, static_cast<int>(std::bit_width(static_cast<uint64_t>(largest))) - 16);
}

void dicom_file::read_frame(int frame, std::vector<uint16_t>& grey) {
  visit_frame(frame, [&](auto stored) {
    grey.resize(stored.size());
    if (shift_ == 0) {
      const auto offset = static_cast<uint16_t>(offset_);
      for (size_t i = 0; i < grey.size(); ++i) grey[i] = static_cast<uint16_t>(stored[i] + offset);
    } else {
      for (size_t i = 0; i < grey.size(); ++i)
        grey[i] = static_cast<uint16_t>((stored[i] + offset_) >> shift_);
    }
  });
}

void dicom_file::read_colours(int frame, std::vector<uint8_t>& pixels) {
  DicomImage image(dataset_, pixel_syntax(), CIF_UsePartialAccessToPixelData,
                   static_cast<unsigned long>(frame), 1);
  pixels.resize(static_cast<size_t>(width_) * height_ * 3);
  if (image.getStatus() != EIS_Normal || !image.getOutputData(pixels.data(), pixels.size(), 8))
    throw std::runtime_error(std::string("cannot read the pixels: ") +
                             DicomImage::getString(image.getStatus()));
}

grey_scale dicom_file::scale(int frame) const {
  grey_scale file;
  dataset_->findAndGetFloat64(DCM_DoseGridScaling, file.slope);
  for (DcmItem* const item : {static_cast<DcmItem*>(dataset_), frame_attributes(frame)}) {
    if (!item) continue;
    item->findAndGetFloat64(DCM_RescaleSlope, file.slope, 0, item != dataset_);
    item->findAndGetFloat64(DCM_RescaleIntercept, file.intercept, 0, item != dataset_);
  }
  return stored_scale().then(file);
}

// --- The header.

// The scale belongs to the grey values that we hand out, not to those that are stored.
void dicom_file::describe_grey(attributes& known, bool always) const {
  if (stored_scale() == grey_scale()) return;
  const auto slope = known.find(DCM_RescaleSlope), intercept = known.find(DCM_RescaleIntercept);
  if (!always && slope == known.end() && intercept == known.end()) return;
  const auto number = [&](const auto& found, double otherwise) {
    return found == known.end() ? otherwise : atof(found->second.value.c_str());
  };
  const grey_scale scale = stored_scale().then({number(slope, 1), number(intercept, 0)});
  known[DCM_RescaleIntercept] = {"Dicom/(0028,1052)RescaleIntercept", number_text(scale.intercept)};
  known[DCM_RescaleSlope] = {"Dicom/(0028,1053)RescaleSlope", number_text(scale.slope)};
}

void dicom_file::write_comments(FILE* output, const frame_stack& stack) {
  const auto write = [&](const std::string& key, const std::string& value) {
    write_comment_maxlen(output, 256, "", key.c_str(), value.c_str());
  };
  unify_texts(*dataset_);
  attributes shared;
  collect(*dataset_, false, shared);
  DcmItem* groups = nullptr;
  dataset_->findAndGetSequenceItem(DCM_SharedFunctionalGroupsSequence, groups);
  if (groups) collect(*groups, true, shared);
  add_dose_scale(*dataset_, shared);
  describe_grey(shared, true);
  if (frames_ == 1) add_b_matrix(*dataset_, shared);
  // Doses say how far each frame lies from the first.
  double first = 0, last = 0;
  if (frames() > 1 && dataset_->findAndGetFloat64(DCM_GridFrameOffsetVector, first).good() &&
      dataset_->findAndGetFloat64(DCM_GridFrameOffsetVector, last, frames() - 1).good())
    shared[DCM_SpacingBetweenSlices] = {"Dicom/(0018,0088)SpacingBetweenSlices",
                                        number_text(std::abs(last - first) / (frames() - 1))};
  if (colour_) shared[DCM_PhotometricInterpretation] = {"Dicom/(0028,0004)PhotometricInterpretation", "RGB"};
  // Missing ones count, too: their places are in the volume.
  if (frames_ > 1) shared[DCM_NumberOfFrames].value = std::to_string(stack.frames.size());
  for (const auto& [tag, known] : shared) write(known.key, known.value);
  write("Image/PNMSize", std::to_string(width_) + " " + std::to_string(height_));

  for (size_t i = 0; frames_ > 1 && i < stack.frames.size(); ++i) {
    DcmItem* const groups_of_frame = stack.frames[i] < 0 ? nullptr : frame_attributes(stack.frames[i]);
    if (!groups_of_frame) continue;
    attributes own;
    collect(*groups_of_frame, true, own);
    describe_grey(own, false);
    add_b_matrix(*groups_of_frame, own);
    std::string slice = "[*,*," + std::to_string(i % stack.height);
    if (stack.times > 1) slice += "," + std::to_string(i / stack.height);
    for (const auto& [tag, known] : own) write(known.key + slice + "]", known.value);
  }
}
