#include "gui/font.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>
#include <string>

#include "core/file_access.h"
#include "core/log.h"
#include "core/paths.h"

namespace {

font* first_font = nullptr;

constexpr const char* preferred_font = "6x10";
constexpr int largest_cell = 1024;

struct stream_closer {
  void operator()(FILE* stream) const { fclose(stream); }
};
using owned_stream = std::unique_ptr<FILE, stream_closer>;

void set_cell(font_glyphs* glyphs, int width, int height) {
  glyphs->width = width;
  glyphs->height = height;
  glyphs->row_bytes = (width + 7) / 8;
  glyphs->glyph_bytes = height * glyphs->row_bytes;
  glyphs->bits.assign(size_t{256} * glyphs->glyph_bytes, 0);
}

// Files may leave a spacing out.
void complete_spacing(font_glyphs* glyphs) {
  const auto usable = [](int spacing) { return spacing > 0 && spacing <= 2 * largest_cell; };
  if (!usable(glyphs->xspacing)) glyphs->xspacing = glyphs->width;
  if (!usable(glyphs->yspacing)) glyphs->yspacing = glyphs->height;
}

uint8_t* ink_byte(font_glyphs* glyphs, int character, int x, int y) {
  return &glyphs->bits[size_t(character) * glyphs->glyph_bytes + size_t(y) * glyphs->row_bytes + x / 8];
}

void set_ink(font_glyphs* glyphs, int character, int x, int y) {
  *ink_byte(glyphs, character, x, y) |= static_cast<uint8_t>(0x80 >> x % 8);
}

// "# Font/Name: 6x10", and spacings likewise. Other comments are nobody's business here.
void apply_directive(const char* line, font* which) {
  if (strlen(line) < 7 || strncmp(line + 2, "Font/", 5) != 0) return;
  const char* const word = line + 7;
  const auto is = [&](const char* name) { return strncmp(word, name, strlen(name)) == 0; };
  const auto read_spacing = [](const char* text, font_glyphs* glyphs) {
    if (sscanf(text, "%d %d", &glyphs->xspacing, &glyphs->yspacing) != 2) glyphs->yspacing = 0;
  };
  if (is("Name:")) {
    zt_strncpy(which->name, word[5] ? word + 6 : "", sizeof which->name);
  } else if (is("Spacing:")) {
    read_spacing(word + 8, &which->glyphs);
  } else if (is("OSpacing:")) {
    read_spacing(word + 9, &which->outline);
  } else {
    debug_printf(LOG_SYS_INITEXIT, LOG_SEV_ERROR, "font file contains unknown Font directive %s.\n",
                 line + 2);
  }
}

// The picture shows the characters in 16 rows of 16 cells.
bool read_cells(FILE* stream, int width, int height, font_glyphs* glyphs) {
  set_cell(glyphs, width / 16, height / 16);
  std::vector<uint8_t> row((width + 7) / 8);
  for (int y = 0; y < height; ++y) {
    if (fread(row.data(), 1, row.size(), stream) != row.size()) return false;
    for (int x = 0; x < width; ++x) {
      if (!(row[x / 8] & 0x80 >> x % 8)) continue;
      set_ink(glyphs, y / glyphs->height * 16 + x / glyphs->width, x % glyphs->width, y % glyphs->height);
    }
  }
  return true;
}

bool read_font(FILE* stream, font* which) {
  char line[1024];
  if (!fgets(line, sizeof line, stream) || strcmp(line, "P4\n") != 0) return false;
  while (fgets_killcrnl(line, sizeof line, stream) && *line == '#') apply_directive(line, which);
  int width = 0, height = 0;
  const auto fits = [](int size) { return size >= 64 && size % 16 == 0 && size / 16 <= largest_cell; };
  if (sscanf(line, "%d %d", &width, &height) != 2 || !fits(width) || !fits(height)) {
    debug_printf(LOG_SYS_INITEXIT, LOG_SEV_ERROR,
                 "font file resolution must be >64x64 and divisible by 16.\n");
    return false;
  }
  return read_cells(stream, width, height, &which->glyphs);
}

// A face of FreeType with its library, for the life of a block.
class outline_face {
 public:
  explicit outline_face(const char* path) {
    if (FT_Init_FreeType(&library_) != 0) {
      fputs("Library Init error.\n", stderr);
      return;
    }
    const FT_Error error = FT_New_Face(library_, path, 0, &face_);
    if (error == 0) return;
    face_ = nullptr;
    fputs(error == FT_Err_Unknown_File_Format ? "Can't determine format.\n" : "Face opening error.\n",
          stderr);
  }
  ~outline_face() {
    if (face_) FT_Done_Face(face_);
    if (library_) FT_Done_FreeType(library_);
  }
  outline_face(const outline_face&) = delete;
  outline_face& operator=(const outline_face&) = delete;

  explicit operator bool() const { return face_; }
  FT_Face operator->() const { return face_; }
  FT_Face get() const { return face_; }

 private:
  FT_Library library_ = nullptr;
  FT_Face face_ = nullptr;
};

// Centres the character in its cell by its own advance.
void copy_glyph(const FT_GlyphSlot glyph, int character, int baseline, font_glyphs* glyphs) {
  const FT_Bitmap& bitmap = glyph->bitmap;
  const auto advance = static_cast<int>(glyph->advance.x / 64);
  const int left = glyph->bitmap_left + (glyphs->xspacing - advance) / 2;
  const int top = baseline - glyph->bitmap_top;
  for (int row = 0; row < static_cast<int>(bitmap.rows); ++row) {
    const uint8_t* const bits = bitmap.buffer + ptrdiff_t{row} * bitmap.pitch;
    for (int column = 0; column < static_cast<int>(bitmap.width); ++column) {
      const int x = left + column, y = top + row;
      if (x < 0 || y < 0 || x >= glyphs->width || y >= glyphs->height) continue;
      if (bits[column / 8] & 0x80 >> column % 8) set_ink(glyphs, character, x, y);
    }
  }
}

}  // namespace

font* font_alloc() { return new font; }

void font_free(font* which) { delete which; }

int font_register(font* which) {
  if (!which) return 1;
  which->next = first_font;
  first_font = which;
  return 0;
}

int font_unregister(font* which) {
  font** link = &first_font;
  while (*link && *link != which) link = &(*link)->next;
  if (!*link) return 1;
  *link = which->next;
  which->next = nullptr;
  return 0;
}

int font_make_default(font* which) { return font_unregister(which) || font_register(which); }

font* font_getdefault() { return first_font; }

font* font_find_bynumber(int n) {
  if (n < 0) return nullptr;
  font* found = first_font;
  while (found && n-- > 0) found = found->next;
  return found;
}

font* font_find_byname(const char* name) {
  font* found = first_font;
  while (found && strcmp(found->name, name) != 0) found = found->next;
  return found;
}

int font_init() {
  namespace fs = std::filesystem;
  const std::string directory = find_shared_file("images/fonts");
  if (directory.empty()) {
    debug_printf(LOG_SYS_INITEXIT, LOG_SEV_ERROR, "zemtal: ERROR: Font directory invalid.\n");
    return 1;
  }
  std::error_code error;
  std::vector<std::string> files;
  for (const fs::directory_entry& entry : fs::directory_iterator(directory, error)) {
    if (entry.is_regular_file(error)) files.push_back(entry.path());
  }
  if (error) return -1;
  std::sort(files.begin(), files.end());
  int loaded = 0;
  for (const std::string& file : files) {
    if (font_register(font_load(file.c_str())) == 0) {
      ++loaded;
    } else {
      debug_printf(LOG_SYS_INITEXIT, LOG_SEV_ERROR, "zemtal: ERROR: Font %s not a proper font.\n",
                   file.c_str());
    }
  }
  font_make_default(font_find_byname(preferred_font));
  debug_printf(LOG_SYS_INITEXIT, LOG_SEV_DEBUG, "DEBUG: font_init() done.\n");
  return loaded == 0;
}

int font_exit() {
  while (font* const each = first_font) {
    first_font = each->next;
    font_free(each);
  }
  return 0;
}

font* font_load(const char* path) {
  if (!path) return nullptr;
  const owned_stream stream(open_file_for_load(path, MAGIC_PBM));
  if (!stream) {
    debug_printf(LOG_SYS_INITEXIT, LOG_SEV_ERROR, "ERROR: Font file not found or format error.\n");
    return nullptr;
  }
  auto loaded = std::make_unique<font>();
  if (!read_font(stream.get(), loaded.get())) return nullptr;
  complete_spacing(&loaded->glyphs);
  debug_printf(LOG_SYS_INITEXIT, LOG_SEV_DEBUG, "DEBUG: Got font %s.\n", path);
  font_mkoutline(loaded.get());
  return loaded.release();
}

font* font_load_ttf(const char* name, const char* path, int width, int height) {
  const outline_face face(path);
  if (!face || width < 0 || height < 0 || std::max(width, height) > largest_cell) return nullptr;
  if (FT_Set_Pixel_Sizes(face.get(), width, height) != 0) return nullptr;
  const FT_Size_Metrics& metrics = face->size->metrics;  // in 1/64 pixel
  const auto cell_width = (metrics.max_advance + 63) / 64, cell_height = (metrics.height + 63) / 64;
  if (std::min(cell_width, cell_height) < 1 || std::max(cell_width, cell_height) > largest_cell)
    return nullptr;
  const auto baseline = static_cast<int>((metrics.ascender + 32) / 64);

  auto loaded = std::make_unique<font>();
  zt_strncpy(loaded->name, name, sizeof loaded->name);
  set_cell(&loaded->glyphs, static_cast<int>(cell_width), static_cast<int>(cell_height));
  complete_spacing(&loaded->glyphs);
  for (int character = 0; character < 256; ++character) {
    if (FT_Load_Char(face.get(), character, FT_LOAD_RENDER | FT_LOAD_TARGET_MONO) != 0) continue;
    if (face->glyph->bitmap.pixel_mode != FT_PIXEL_MODE_MONO) continue;
    copy_glyph(face->glyph, character, baseline, &loaded->glyphs);
  }
  font_mkoutline(loaded.get());
  return loaded.release();
}

void font_mkoutline(font* which) {
  font_glyphs& ring = which->outline;
  font_glyphs& glyphs = which->glyphs;
  set_cell(&ring, glyphs.width + 2, glyphs.height + 2);
  complete_spacing(&ring);
  const auto for_ink = [&](auto&& action) {
    for (int character = 0; character < 256; ++character) {
      for (int y = 0; y < glyphs.height; ++y) {
        for (int x = 0; x < glyphs.width; ++x) {
          if (*ink_byte(&glyphs, character, x, y) & 0x80 >> x % 8) action(character, x + 1, y + 1);
        }
      }
    }
  };
  for_ink([&](int character, int x, int y) {
    set_ink(&ring, character, x - 1, y);
    set_ink(&ring, character, x + 1, y);
    set_ink(&ring, character, x, y - 1);
    set_ink(&ring, character, x, y + 1);
  });
  for_ink([&](int character, int x, int y) {
    *ink_byte(&ring, character, x, y) &= static_cast<uint8_t>(~(0x80 >> x % 8));
  });
}
