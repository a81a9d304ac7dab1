#include "tools/mirel_lsm_to_3d32/tiff_stack.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <span>
#include <stdexcept>

namespace {

constexpr uint32_t microscope_tag = 34412;

// "slices=12" in the comment of an image processing program.
std::string described(const std::string& comment, const std::string& name) {
  const size_t found = ("\n" + comment).find("\n" + name + "=");
  if (found == std::string::npos) return {};
  const size_t from = found + name.size() + 1;
  return comment.substr(from, comment.find('\n', from) - from);
}

// How many slices, channels or times a file tells. Whether that fits its pages is seen later.
int told_count(const std::string& text) { return std::clamp(atoi(text.c_str()), 1, 1 << 20); }

// How many make a millimetre; 0 for what is no length.
double units_per_millimetre(const std::string& name) {
  constexpr struct {
    const char* name;
    double count;
  } units[] = {{"nm", 1e6},         {"um", 1000},    {"micron", 1000},  {"\\u00B5m", 1000},
               {"\xc2\xb5m", 1000}, {"\xb5m", 1000}, {"&#181;m", 1000}, {"mm", 1},
               {"cm", 0.1},         {"m", 0.001},    {"inch", 1 / 25.4}};
  for (const auto& unit : units)
    if (name == unit.name) return unit.count;
  return 0;
}

// The value of SizeZ="12" in an element of XML.
std::string attribute(const std::string& element, const std::string& name) {
  const size_t found = element.find(" " + name + "=\"");
  if (found == std::string::npos) return {};
  const size_t from = found + name.size() + 3;
  return element.substr(from, element.find('"', from) - from);
}

template <class T>
T field(TIFF* file, uint32_t tag, T missing) {
  T value = missing;
  return TIFFGetFieldDefaulted(file, tag, &value) ? value : missing;
}

// The edge of a pixel in micrometres, 0 when the file does not say. What cameras and drawing programs write
// is no size: how large to print, in round numbers of dots per inch.
double told_edge(TIFF* file, uint32_t tag) {
  const int unit = field<uint16_t>(file, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
  const double per_inch = field<float>(file, tag, 0) * (unit == RESUNIT_CENTIMETER ? 2.54 : 1);
  const auto multiple_of = [&](int dots) { return std::abs(std::remainder(per_inch, dots)) < 0.05; };
  const bool for_print = per_inch < 25 || (per_inch < 1201 && (multiple_of(12) || multiple_of(50)));
  return unit == RESUNIT_NONE || for_print ? 0 : 25400 / per_inch;
}

void ignore_message(const char*, const char*, va_list) {}

// The library tells the last page from one that it cannot read only by a message.
bool complained = false;
TIFFErrorHandler report = nullptr;
void note_message(const char* where, const char* format, va_list values) {
  complained = true;
  if (report) report(where, format, values);
}

bool next_page(TIFF* file) {
  complained = false;
  if (TIFFReadDirectory(file)) return true;
  if (complained) throw std::runtime_error("the file is cut short");
  return false;
}

}  // namespace

tiff_stack::tiff_stack(int descriptor) : file_(nullptr, TIFFClose) {
  TIFFSetWarningHandler(ignore_message);
  if (!report) report = TIFFSetErrorHandler(note_message);  // once: it returns the one before
  file_.reset(TIFFFdOpen(descriptor, "standard input", "r"));
  if (!file_) {
    close(descriptor);
    throw std::runtime_error("this is no TIFF file");
  }
  find_microscope_block();
  examine_page();
  const auto form = [&] {
    return std::vector{width_, height_, samples_, static_cast<int>(type_), int{colour_}};
  };
  const auto first = form();
  do {
    if (field<uint32_t>(file_.get(), TIFFTAG_SUBFILETYPE, 0) & FILETYPE_REDUCEDIMAGE) continue;
    examine_page();
    if (form() != first) throw std::runtime_error("the pages differ in size or type");
    pages_.push_back(TIFFCurrentDirectory(file_.get()));
  } while (next_page(file_.get()));
  if (pages_.empty()) throw std::runtime_error("the file has no pages");
  find_order();
}

// A block of little-endian numbers: magic, size, then width, height, slices, channels, times; from byte 40
// the edges of a voxel in metres.
void tiff_stack::find_microscope_block() {
  uint32_t size = 0;
  const uint8_t* block = nullptr;
  if (!TIFFGetField(file_.get(), microscope_tag, &size, &block) || !block || size < 64) return;
  int32_t counts[3];
  std::memcpy(counts, block + 16, sizeof counts);
  std::memcpy(edges_, block + 40, sizeof edges_);
  if (std::ranges::any_of(counts, [](int count) { return count < 1; })) return;
  microscope_ = true;
  slices_ = counts[0], channels_ = counts[1], times_ = counts[2];
  unit_ = "m";
}

void tiff_stack::examine_page() {
  TIFF* const file = file_.get();
  constexpr uint32_t longest = 1 << 20;
  width_ = static_cast<int>(std::min(field<uint32_t>(file, TIFFTAG_IMAGEWIDTH, 0), longest));
  height_ = static_cast<int>(std::min(field<uint32_t>(file, TIFFTAG_IMAGELENGTH, 0), longest));
  if (width_ < 1 || height_ < 1) throw std::runtime_error("a page has no size");
  samples_ = field<uint16_t>(file, TIFFTAG_SAMPLESPERPIXEL, 1);
  const int bits = field<uint16_t>(file, TIFFTAG_BITSPERSAMPLE, 1);
  const int format = field<uint16_t>(file, TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_UINT);
  const int meaning = field<uint16_t>(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
  colour_ = !microscope_ && meaning != PHOTOMETRIC_MINISBLACK && meaning != PHOTOMETRIC_MINISWHITE;
  rendered_ = colour_ || bits < 8;
  inverted_ = !rendered_ && meaning == PHOTOMETRIC_MINISWHITE;
  const int first_row = field<uint16_t>(file, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
  upside_down_ = first_row == ORIENTATION_BOTLEFT || first_row == ORIENTATION_BOTRIGHT;

  using enum number_type;
  constexpr number_type types[][4] = {{u8, u16, u32, u64}, {s8, s16, s32, s64}, {none, none, f32, f64}};
  const int row = format == SAMPLEFORMAT_INT ? 1 : format == SAMPLEFORMAT_IEEEFP ? 2 : 0;
  type_ = rendered_ ? u8 : none;
  for (int i = 0; i < 4 && !rendered_; ++i)
    if (bits == 8 << i) type_ = types[row][i];
  if (type_ == none) throw std::runtime_error("numbers of " + std::to_string(bits) + " bits cannot be read");
}

// Some programs leave open what further samples are; others say that one tells how opaque a pixel is.
int tiff_stack::channels_in_pixels() {
  uint16_t count = 0;
  const uint16_t* kinds = nullptr;
  if (rendered_) return 1;
  if (!TIFFGetField(file_.get(), TIFFTAG_EXTRASAMPLES, &count, &kinds)) return samples_;
  const auto opacities = std::count_if(kinds, kinds + count, [](int kind) { return kind != 0; });
  return std::max(samples_ - static_cast<int>(opacities), 1);
}

// Files of more than 4 GB have a page for the first picture only: the others follow, as the comment tells.
int tiff_stack::pictures_behind(int told) {
  const uint64_t* strips = nullptr;
  struct stat status;
  if (pages_.size() > 1 || told < 2 || rendered_ || samples_ > 1 || TIFFIsTiled(file_.get()) ||
      field<uint16_t>(file_.get(), TIFFTAG_COMPRESSION, COMPRESSION_NONE) != COMPRESSION_NONE ||
      !TIFFGetField(file_.get(), TIFFTAG_STRIPOFFSETS, &strips) || !strips ||
      fstat(TIFFFileno(file_.get()), &status) != 0)
    return 1;
  const uint64_t size = uint64_t{number_size(type_)} * width_ * height_, end = status.st_size;
  if (strips[0] > end || (end - strips[0]) / size < static_cast<uint64_t>(told)) return 1;
  behind_ = strips[0];
  return told;
}

void tiff_stack::read_comment(const std::string& comment) {
  const auto count = [&](const char* name) { return told_count(described(comment, name)); };
  slices_ = count("slices"), channels_ = count("channels"), times_ = count("frames");
  const double per_unit = field<float>(file_.get(), TIFFTAG_XRESOLUTION, 0);
  const double per_unit_y = field<float>(file_.get(), TIFFTAG_YRESOLUTION, 0);
  unit_ = described(comment, "unit");
  if (!unit_.empty() && per_unit > 0 && per_unit_y > 0) {
    edges_[0] = 1 / per_unit;
    edges_[1] = 1 / per_unit_y;
    edges_[2] = atof(described(comment, "spacing").c_str());
  } else if (unit_.empty()) {
    edges_[0] = told_edge(file_.get(), TIFFTAG_XRESOLUTION);
    edges_[1] = told_edge(file_.get(), TIFFTAG_YRESOLUTION);
    unit_ = "um";
  }
}

// Many microscopes describe their pages in XML, which counts the samples of a colour as channels.
void tiff_stack::read_xml(const std::string& comment) {
  const size_t from = comment.find("<Pixels ");
  const std::string told = comment.substr(from, comment.find('>', from) - from);
  const auto count = [&](const char* name) { return told_count(attribute(told, name)); };
  slices_ = count("SizeZ"), times_ = count("SizeT");
  channels_ = colour_ ? std::max(count("SizeC") / samples_, 1) : count("SizeC");
  const std::string order = attribute(told, "DimensionOrder");
  if (order.size() == 5 && std::is_permutation(order.begin() + 2, order.end(), order_.begin()))
    order_ = order.substr(2);
  unit_ = "um";
  for (int axis = 0; axis < 3; ++axis) {
    const std::string name = std::string("PhysicalSize") + "XYZ"[axis], unit = attribute(told, name + "Unit");
    edges_[axis] = atof(attribute(told, name).c_str());
    if (!unit.empty()) edges_[axis] *= 1000 / units_per_millimetre(unit);
  }
}

void tiff_stack::find_order() {
  TIFFSetDirectory(file_.get(), pages_[0]);
  const char* text = field<const char*>(file_.get(), TIFFTAG_IMAGEDESCRIPTION, "");
  const std::string comment = text;
  const int pages = std::max<int>(pages_.size(), pictures_behind(told_count(described(comment, "images"))));
  if (!microscope_) comment.find("<Pixels ") == std::string::npos ? read_comment(comment) : read_xml(comment);
  // Single slices that become one volume show their first channel.
  const int in_pixels = pages > 1 ? channels_in_pixels() : 1;
  side_by_side_ = microscope_ || in_pixels > 1;
  if (!microscope_ && side_by_side_) channels_ = in_pixels;
  const int64_t expected = int64_t{slices_} * times_ * (side_by_side_ ? 1 : channels_);
  if (expected == pages && (!side_by_side_ || channels_ <= samples_)) return;
  // Whatever was said does not hold: one page above the other.
  slices_ = pages;
  channels_ = side_by_side_ ? in_pixels : 1;
  times_ = 1;
}

bool tiff_stack::voxel_size(double (&edges)[3], std::string& unit) const {
  const auto is_length = [](double edge) { return edge > 0 && std::isfinite(edge); };
  if (!is_length(edges_[0]) || !is_length(edges_[1])) return false;
  std::copy_n(edges_, 3, edges);
  if (!is_length(edges[2])) edges[2] = edges[0];
  unit = unit_;
  const double per_millimetre = units_per_millimetre(unit_);
  if (per_millimetre == 0) return true;
  // Bodies are measured, printed and read by other programs in millimetres, cells in micrometres.
  const bool is_body = edges[0] / per_millimetre >= 0.1;
  for (double& edge : edges) edge /= is_body ? per_millimetre : per_millimetre / 1000;
  unit = is_body ? "mm" : "um";
  return true;
}

void tiff_stack::read_slice(int64_t n, std::vector<uint8_t>& pixels) {
  const int slice = static_cast<int>(n % slices_), time = static_cast<int>(n / slices_ % times_);
  const int channel = static_cast<int>(n / slices_ / times_);
  size_t page = 0, step = 1;
  for (const char axis : order_) {
    if (axis == 'C' && side_by_side_) continue;
    page += step * (axis == 'C' ? channel : axis == 'Z' ? slice : time);
    step *= axis == 'C' ? channels_ : axis == 'Z' ? slices_ : times_;
  }
  if (behind_) return read_behind(page, pixels);
  TIFFSetDirectory(file_.get(), pages_.at(page));
  if (rendered_)
    read_rendered(pixels);
  else
    read_samples(side_by_side_ ? channel : 0, pixels);
}

void tiff_stack::read_behind(size_t picture, std::vector<uint8_t>& pixels) {
  const size_t bytes = number_size(type_), count = static_cast<size_t>(width_) * height_,
               start = pixels.size();
  pixels.resize(start + count * bytes);
  for (size_t done = 0; done < count * bytes;) {
    const ssize_t got = pread(TIFFFileno(file_.get()), &pixels[start + done], count * bytes - done,
                              static_cast<off_t>(behind_ + picture * count * bytes + done));
    if (got <= 0) throw std::runtime_error("a page is cut short or damaged");
    done += static_cast<size_t>(got);
  }
  if (!TIFFIsByteSwapped(file_.get())) return;
  for (size_t at = start; at < pixels.size(); at += bytes) std::reverse(&pixels[at], &pixels[at] + bytes);
}

void tiff_stack::read_rendered(std::vector<uint8_t>& pixels) {
  const size_t count = static_cast<size_t>(width_) * height_;
  const auto rendered = std::make_unique_for_overwrite<uint32_t[]>(count);
  if (!TIFFReadRGBAImageOriented(file_.get(), width_, height_, rendered.get(), ORIENTATION_TOPLEFT, 1))
    throw std::runtime_error("a page is cut short or damaged");
  for (const uint32_t pixel : std::span(rendered.get(), count)) {
    pixels.push_back(TIFFGetR(pixel));
    if (!colour_) continue;
    pixels.push_back(TIFFGetG(pixel));
    pixels.push_back(TIFFGetB(pixel));
  }
}

// One number of each pixel. Pages are stored in rows or in tiles, the samples side by side or apart. Memory
// grows with what arrives, not with what a header promises: a block takes none until it is written to.
void tiff_stack::read_samples(int sample, std::vector<uint8_t>& pixels) {
  TIFF* const file = file_.get();
  const bool apart =
      field<uint16_t>(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG) == PLANARCONFIG_SEPARATE;
  const size_t size = number_size(type_), stride = apart ? size : size * samples_,
               skipped = apart ? 0 : size * sample;
  const auto plane = static_cast<uint16_t>(apart ? sample : 0);
  const size_t start = pixels.size(), row_bytes = width_ * size;
  const auto copy = [&](const uint8_t* from, uint8_t* to, size_t count) {
    for (size_t i = 0; i < count; ++i) std::memcpy(to + i * size, from + i * stride + skipped, size);
  };

  const bool tiled = TIFFIsTiled(file);
  const size_t tile_width = tiled ? field<uint32_t>(file, TIFFTAG_TILEWIDTH, 0) : width_;
  const size_t tile_height = tiled ? field<uint32_t>(file, TIFFTAG_TILELENGTH, 0) : 1;
  const uint64_t block_size = tiled ? TIFFTileSize64(file) : TIFFScanlineSize64(file);
  if (tile_width == 0 || tile_height == 0 || block_size < tile_width * tile_height * stride)
    throw std::runtime_error("a page is damaged");
  const auto block = std::make_unique_for_overwrite<uint8_t[]>(block_size);
  for (size_t y = 0; y < size_t(height_); y += tile_height) {
    const size_t lines = std::min(tile_height, height_ - y);
    pixels.resize(pixels.size() + lines * row_bytes);
    for (size_t x = 0; x < size_t(width_); x += tile_width) {
      const bool good = tiled ? TIFFReadTile(file, block.get(), static_cast<uint32_t>(x),
                                             static_cast<uint32_t>(y), 0, plane) >= 0
                              : TIFFReadScanline(file, block.get(), static_cast<uint32_t>(y), plane) >= 0;
      if (!good) throw std::runtime_error("a page is cut short or damaged");
      for (size_t line = 0; line < lines; ++line)
        copy(&block[line * tile_width * stride], &pixels[start + (y + line) * row_bytes + x * size],
             std::min(tile_width, width_ - x));
    }
  }
  if (!upside_down_) return;
  const auto row = [&](size_t y) { return pixels.begin() + static_cast<ptrdiff_t>(start + y * row_bytes); };
  for (size_t y = 0; y < size_t(height_) / 2; ++y) std::swap_ranges(row(y), row(y + 1), row(height_ - 1 - y));
}
