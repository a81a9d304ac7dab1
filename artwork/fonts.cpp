// Bitmap fonts: the glyphs of a BDF file as a picture of 16 x 16 cells.
#include <cstdint>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "artwork/artwork.h"

void make_font(const std::filesystem::path& source, const std::filesystem::path& file) {
  std::ifstream lines(source);
  std::string line, copyright;
  int cell_width = 0, cell_height = 0, character = -1;
  size_t row_bytes = 0;
  std::vector<uint8_t> picture;
  while (std::getline(lines, line)) {
    std::istringstream words(line);
    std::string word;
    words >> word;
    if (word == "COPYRIGHT") copyright = line.substr(word.size() + 1);
    if (word == "FONTBOUNDINGBOX") {
      words >> cell_width >> cell_height;
      row_bytes = size_t(cell_width) * 2;
      picture.resize(row_bytes * cell_height * 16);
    }
    if (word == "ENCODING") words >> character;
    if (word == "BBX") {
      int width, height;
      words >> width >> height;
      if (width != cell_width || height != cell_height)
        throw std::runtime_error("glyphs must fill their cells");
    }
    if (word != "BITMAP" || character < 0 || character > 255) continue;
    for (int y = 0; y < cell_height && std::getline(lines, line); ++y) {
      const uint64_t bits = std::stoull(line, nullptr, 16);
      const size_t row = (size_t(character / 16) * cell_height + y) * row_bytes;
      for (int x = 0; x < cell_width; ++x) {
        if (!(bits >> (line.size() * 4 - 1 - x) & 1)) continue;
        const int column = character % 16 * cell_width + x;
        picture[row + column / 8] |= 0x80 >> column % 8;
      }
    }
  }
  if (picture.empty()) throw std::runtime_error("no font: " + source.string());
  std::ofstream out(file, std::ios::binary);
  out << "P4\n# Font/Name: " << source.stem().string() << "\n# Copyright: " << copyright << "\n"
      << cell_width * 16 << " " << cell_height * 16 << "\n";
  out.write(reinterpret_cast<const char*>(picture.data()), static_cast<std::streamsize>(picture.size()));
}
