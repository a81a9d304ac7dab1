#include <cstdio>
#include <exception>

#include "artwork/artwork.h"

int main(int argc, char** argv) {
  namespace fs = std::filesystem;
  if (argc != 3) {
    fprintf(stderr, "Usage: %s sources target\n", argv[0]);
    return 1;
  }
  const fs::path sources = argv[1], target = argv[2];
  try {
    for (const char* folder : {"clut", "images/fonts", "images/objects", "images/widget", "samples"})
      fs::create_directories(target / folder);
    make_color_table(target / "clut/standard.ppm");
    make_projection_table(target / "clut/projection.ppm");
    make_label_table(target / "clut/labels.ppm");
    make_map_table(target / "clut/map.ppm");
    for (const fs::directory_entry& font : fs::directory_iterator(sources / "fonts")) {
      make_font(font.path(), target / "images/fonts" / font.path().stem());
    }
    make_pictures(target / "images");
    make_head(target / "samples/head.3d32.gz");
  } catch (const std::exception& problem) {
    fprintf(stderr, "%s\n", problem.what());
    return 1;
  }
  return 0;
}
