#include "files/scene_files.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <functional>
#include <iterator>
#include <memory>
#include <string>
#include <string_view>

#include "core/character_sets.h"
#include "core/global_state.h"
#include "core/identifiers.h"
#include "core/log.h"
#include "core/paths.h"
#include "core/tokenise.h"
#include "files/section_file.h"
#include "language/sync.h"
#include "objects/mesh.h"
#include "objects/tristrip.h"

namespace {

constexpr char mesh_signature[] = "MIREL_MSA", strip_signature[] = "MIREL_TSA";

// ---- Reading ----

bool read_point(section_file& file, vector3* point) { return file.numbers(&point->x, &point->y, &point->z); }
bool read_rgb(section_file& file, ggi_color* color) { return file.numbers(&color->r, &color->g, &color->b); }

// Red, green, blue, alpha; how many there are.
int read_color(char** cursor, ggi_color* color) {
  int count = 0;
  for (uint16_t* const channel : {&color->r, &color->g, &color->b, &color->a}) {
    uint32_t value;
    if (parse_gethex(cursor, &value) != 0) break;
    *channel = static_cast<uint16_t>(value);
    ++count;
  }
  return count;
}

struct section {
  const char* keyword;
  std::function<bool()> read;
};

// 0 when every section up to the end, or to `last`, could be read.
int read_sections(section_file& file, const char* signature, std::initializer_list<section> sections,
                  std::string_view last) {
  std::string line;
  if (!file.any_line(&line) || line != signature) return 1;
  const std::string_view kind = signature + std::string_view("MIREL_").size();
  while (file.line(&line) && line != last) {
    const auto found =
        std::ranges::find_if(sections, [&](const section& each) { return line == each.keyword; });
    if (found == sections.end()) {
      debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_ERROR, "Unknown %.*s section \"%s\"\n",
                   static_cast<int>(kind.size()), kind.data(), line.c_str());
      return 1;
    }
    if (!found->read()) return 1;
  }
  debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_DEBUG, "%.*s load ok\n", static_cast<int>(kind.size()), kind.data());
  return 0;
}

// The lines of a label: its numbers, then its text as it stands, even when it is empty or begins with "#".
bool read_label(section_file& file, mesh_label* label) {
  std::string numbers;
  if (!file.line(&numbers) || !file.any_line(&label->text)) return false;
  char* cursor = numbers.data();
  if (parse_getsint(&cursor, &label->vertex) == 0 && parse_getsint(&cursor, &label->placement) == 0) {
    read_color(&cursor, &label->color);
  }
  label->expands = false;  // a file must not run what it likes
  return true;
}

// ---- Writing ----

// Elements with a line end behind each `per_line` of them, and one more.
template <class Elements, class Write>
void write_list(FILE* stream, const char* keyword, const Elements& all, size_t per_line, Write&& write) {
  fprintf(stream, "%s\n%zu\n", keyword, all.size());
  for (size_t i = 0; i < all.size(); ++i) {
    write(all[i]);
    if (i % per_line == per_line - 1) fputc('\n', stream);
  }
  fputc('\n', stream);
}

void write_geometry(FILE* stream, const std::vector<vector3>& points, const char* keyword,
                    const std::vector<int32_t>& entries) {
  write_list(stream, "VERTICES", points, 4,
             [=](const vector3& p) { fprintf(stream, "  %.3f %.3f %.3f", p.x, p.y, p.z); });
  write_list(stream, keyword, entries, 16, [=](int32_t entry) { fprintf(stream, " %d", entry); });
}

void write_rgb(FILE* stream, const ggi_color& color) {
  fprintf(stream, " %04x %04x %04x", color.r, color.g, color.b);
}

void write_color(FILE* stream, const ggi_color& color) {
  write_rgb(stream, color);
  fprintf(stream, " %04x", color.a);
}

// What follows the geometry: a keyword, then a line for each element, if there are any.
template <class Elements, class Write>
void write_extra(FILE* stream, const char* keyword, const Elements& all, Write&& write) {
  if (all.empty()) return;
  fprintf(stream, "%s\n", keyword);
  for (const auto& each : all) {
    write(each);
    fputc('\n', stream);
  }
}

std::string single_line(std::string text) {
  std::ranges::replace_if(
      text, [](char c) { return c == '\n' || c == '\r' || c == '"'; }, ' ');
  return text;
}

template <class Write>
int write_file(const char* path, Write&& write) {
  saved_file file(path);
  if (!file) return 1;
  write(file.stream());
  return file.commit() ? 0 : 1;
}

// ---- DXF: pairs of a code and a value, a line each ----

constexpr char dxf_begin[] = "999\nCreated by Mirel.\n0\nSECTION\n2\nENTITIES\n",
               dxf_end[] = "0\nENDSEC\n0\nEOF\n";

void write_dxf_point(FILE* stream, int code, const vector3& p) {
  fprintf(stream, "%d\n%.2f\n%d\n%.2f\n%d\n%.2f\n", code, p.x, code + 10, p.y, code + 20, p.z);
}

bool ends_with(std::string_view path, std::string_view ending) {
  const auto same = [](char a, char b) { return (a | 0x20) == b; };
  return path.size() >= ending.size() &&
         std::ranges::equal(path.substr(path.size() - ending.size()), ending, same);
}

}  // namespace

int mesh_load_ascii(MirelMesh* mesh, const char* path) {
  section_file file(path, MAGIC_MSA);
  if (!file) return 1;
  MirelMesh& m = *mesh;
  std::string line;
  const auto quoted = [&](auto& text) { return file.line(&line) && (read_quoted(line, text), true); };
  const int result = read_sections(
      file, mesh_signature,
      {{"NAME", [&] { return file.line(&line); }},
       {"ID", [&] { return quoted(m.id); }},
       {"TYPE", [&] { return quoted(m.type); }},
       {"COLOR",
        [&] {
          if (!file.line(&line)) return false;
          char* cursor = line.data();
          read_color(&cursor, &m.color);
          return true;
        }},
       {"ALPHA",
        [&] {
          fputs("Alpha section in MSA is deprecated. Use color alpha channel.\n", stderr);
          return file.line(&line);
        }},
       {"VERTICES",
        [&] {
          return file.counted(&m.vertices, {}, [&](vector3* point) { return read_point(file, point); });
        }},
       {"LINES",
        [&] { return file.counted(&m.lines, -1, [&](int32_t* entry) { return file.number(entry); }); }},
       {"LABELS",
        [&] {
          return file.counted(&m.labels, {}, [&](mesh_label* label) { return read_label(file, label); });
        }},
       {"VERTEXCOLOR",
        [&] {
          return section_file::each(&m.vertexcolors, m.vertices.size(), m.color,
                                    [&](ggi_color* color) { return read_rgb(file, color); });
        }},
       {"LINECOLOR",
        [&] {
          return section_file::each(&m.linecolors, m.lines.size(), m.color,
                                    [&](ggi_color* color) { return read_rgb(file, color); });
        }}},
      "END");
  m.fixup();
  ++global_state.scene_changes;
  ++global_state.mesh_data_changes;
  sync_send_field(&global_state, &global_state.mesh_data_changes);
  return result;
}

int mesh_save_ascii(const MirelMesh& mesh, const char* path) {
  return write_file(path, [&](FILE* stream) {
    fprintf(stream, "%s\nID\n\"%s\"\nTYPE\n\"%s\"\nCOLOR\n%04x %04x %04x %04x\n", mesh_signature,
            single_line(mesh.id).c_str(), single_line(mesh.type).c_str(), mesh.color.r, mesh.color.g,
            mesh.color.b, mesh.color.a);
    write_geometry(stream, mesh.vertices, "LINES", mesh.lines);
    std::vector<mesh_label> written;
    std::ranges::copy_if(mesh.labels, std::back_inserter(written),
                         [](const mesh_label& label) { return label.vertex >= 0 && !label.text.empty(); });
    fprintf(stream, "LABELS\n%zu\n", written.size());
    for (const mesh_label& label : written) {
      fprintf(stream, " %d %d", label.vertex, label.placement);
      write_color(stream, label.color);
      fprintf(stream, "\n%s\n", single_line(label.text).c_str());
    }
    const auto rgb = [=](const ggi_color& color) { write_rgb(stream, color); };
    write_extra(stream, "VERTEXCOLOR", mesh.vertexcolors, rgb);
    write_extra(stream, "LINECOLOR", mesh.linecolors, rgb);
    fputs("\nEND\n", stream);
  });
}

int mesh_save_dxf(const MirelMesh& mesh, const char* path) {
  return write_file(path, [&](FILE* stream) {
    fputs(dxf_begin, stream);
    for (size_t i = 1; i < mesh.lines.size(); ++i) {
      const vector3 *const from = mesh.point_at(i - 1), *const to = mesh.point_at(i);
      if (!from || !to) continue;
      fputs("0\nLINE\n8\nObj\n", stream);
      write_dxf_point(stream, 10, *from);
      write_dxf_point(stream, 11, *to);
    }
    fputs(dxf_end, stream);
  });
}

int tristrip_load_ascii(tristrip* strip, const char* path) {
  section_file file(path, MAGIC_TSA);
  if (!file) return 1;
  tristrip& s = *strip;
  std::string line;
  constexpr ggi_color white = {0xffff, 0xffff, 0xffff, 0xffff};
  const auto points = [&](std::vector<vector3>* all, size_t count) {
    return section_file::each(all, count, {}, [&](vector3* point) { return read_point(file, point); });
  };
  const int result = read_sections(
      file, strip_signature,
      {{"NAME", [&] { return file.line(&line) && (read_quoted(line, s.name), true); }},
       {"COLOR",
        [&] {
          if (!file.line(&line)) return false;
          char* cursor = line.data();
          if (read_color(&cursor, &s.front) < 4) return true;
          ggi_color back;
          s.back = read_color(&cursor, &back) == 4 ? back : s.front;
          return true;
        }},
       {"ALPHA",
        [&] {
          if (!file.line(&line)) return false;
          char* cursor = line.data();
          uint32_t front = 100, back;
          if (parse_getuint(&cursor, &front) != 0) front = 100;
          if (parse_getuint(&cursor, &back) != 0) back = front;
          s.front.a = static_cast<uint16_t>(s.front.a * front / 100);
          s.back.a = static_cast<uint16_t>(s.back.a * back / 100);
          return true;
        }},
       {"VERTICES",
        [&] {
          s.vertexnormals.clear();
          s.vertexcolors.clear();
          return file.counted(&s.vertices, {}, [&](vector3* point) { return read_point(file, point); });
        }},
       {"STRIP",
        [&] {
          s.stripnormals.clear();
          s.stripcolors.clear();
          return file.counted(&s.strip, -1, [&](int32_t* entry) { return file.number(entry); });
        }},
       {"VERTEXNORM", [&] { return points(&s.vertexnormals, s.vertices.size()); }},
       {"STRIPNORM", [&] { return points(&s.stripnormals, s.strip.size()); }},
       {"VERTEXCOLOR",
        [&] {
          return section_file::each(&s.vertexcolors, s.vertices.size(), white,
                                    [&](ggi_color* color) { return read_rgb(file, color); });
        }},
       {"STRIPCOLOR",
        [&] {
          return section_file::each(&s.stripcolors, s.strip.size(), {white, white}, [&](strip_color* colors) {
            return read_rgb(file, &colors->front) && read_rgb(file, &colors->back);
          });
        }}},
      {});
  tristrip_fixup(strip);
  ++global_state.scene_changes;
  return result;
}

int tristrip_save_ascii(const tristrip& strip, const char* path) {
  return write_file(path, [&](FILE* stream) {
    fprintf(stream, "%s\nNAME\n\"%s\"\nCOLOR\n%04x %04x %04x %04x  %04x %04x %04x %04x\n", strip_signature,
            single_line(strip.name).c_str(), strip.front.r, strip.front.g, strip.front.b, strip.front.a,
            strip.back.r, strip.back.g, strip.back.b, strip.back.a);
    write_geometry(stream, strip.vertices, "STRIP", strip.strip);
    const auto normal = [=](const vector3& n) { fprintf(stream, "  %.4f %.4f %.4f", n.x, n.y, n.z); };
    write_extra(stream, "VERTEXNORM", strip.vertexnormals, normal);
    write_extra(stream, "STRIPNORM", strip.stripnormals, normal);
    write_extra(stream, "VERTEXCOLOR", strip.vertexcolors, [=](const ggi_color& c) { write_rgb(stream, c); });
    write_extra(stream, "STRIPCOLOR", strip.stripcolors, [=](const strip_color& c) {
      write_rgb(stream, c.front);
      write_rgb(stream, c.back);
    });
  });
}

// As "%e" writes them, but faster: surfaces have millions of triangles.
static void add_numbers(std::string* text, const vector3& from) {
  for (const double each : {from.x, from.y, from.z}) {
    char digits[32];
    const auto end = std::to_chars(digits, std::end(digits), each, std::chars_format::scientific, 6).ptr;
    text->append(1, ' ').append(digits, end);
  }
}

int tristrip_save_stl(const tristrip& strip, const char* path) {
  std::string text;
  return write_file(path, [&](FILE* stream) {
    fputs("solid Obj\n", stream);
    each_triangle(strip, [&](size_t at, bool turned) {
      // Seen from outside the corners go round against the clock.
      const size_t order[] = {at + (turned ? 0 : 2), at + 1, at + (turned ? 2 : 0)};
      const auto corner = [&](int i) { return strip.vertices[strip.strip[order[i]]]; };
      vector3 normal = cross(corner(1) - corner(0), corner(2) - corner(0));
      const double size = length(normal);
      normal = size > 0 ? 1 / size * normal : vector3{1, 0, 0};
      text = " facet normal";
      add_numbers(&text, normal);
      text += "\n  outer loop\n";
      for (int i = 0; i < 3; ++i) {
        text += "  vertex";
        add_numbers(&text, corner(i));
        text += '\n';
      }
      text += "  endloop\n endfacet\n";
      fwrite(text.data(), 1, text.size(), stream);
    });
    fputs("endsolid Obj\n", stream);
  });
}

int tristrip_save_dxf(const tristrip& strip, const char* path) {
  return write_file(path, [&](FILE* stream) {
    fprintf(stream, "%s0\nPOLYLINE\n8\nObj\n66\n1\n70\n64\n71\n%zu\n72\n%d\n", dxf_begin,
            strip.vertices.size(), tristrip_getnumtriangles(&strip));
    for (const vector3& vertex : strip.vertices) {
      fputs("0\nVERTEX\n8\nObj\n", stream);
      write_dxf_point(stream, 10, vertex);
      fputs("70\n192\n", stream);
    }
    each_triangle(strip, [&](size_t at, bool) {
      fprintf(stream, "0\nVERTEX\n8\nObj\n10\n0\n20\n0\n30\n0\n70\n128\n71\n%d\n72\n%d\n73\n%d\n",
              strip.strip[at] + 1, strip.strip[at + 1] + 1, strip.strip[at + 2] + 1);
    });
    fprintf(stream, "0\nSEQEND\n8\nObj\n%s", dxf_end);
  });
}

int mesh_save(const MirelMesh& mesh, const char* path) {
  return ends_with(path, ".dxf") ? mesh_save_dxf(mesh, path) : mesh_save_ascii(mesh, path);
}

int tristrip_save(const tristrip& strip, const char* path) {
  if (ends_with(path, ".stl")) return tristrip_save_stl(strip, path);
  return ends_with(path, ".dxf") ? tristrip_save_dxf(strip, path) : tristrip_save_ascii(strip, path);
}

int load_scene_file(const char* path, int type) {
  if (type == MAGIC_MSA) {
    auto* const mesh = new MirelMesh;
    if (mesh_load_ascii(mesh, path) != 0) {
      delete mesh;
      return 1;
    }
    const auto is_other = [mesh](const char* id) {
      return *id && std::ranges::any_of(all_meshes(), [=](const MirelMesh* each) {
        return each != mesh && strcmp(each->id, id) == 0;
      });
    };
    zt_strncpy(mesh->id, free_name(mesh->id, sizeof mesh->id - 1, is_other).c_str(), sizeof mesh->id);
    return mesh_add(mesh);
  }
  auto strip = std::make_unique<tristrip>();
  if (tristrip_load_ascii(strip.get(), path) != 0) return 1;
  if (!*strip->name) {
    const std::string name = utf8_as_text(path + std::string_view(path).rfind('/') + 1);
    zt_strncpy(strip->name, name.c_str(), sizeof strip->name);
  }
  const std::string name = free_name(strip->name, sizeof strip->name - 1, tristrip_get_byname);
  zt_strncpy(strip->name, name.c_str(), sizeof strip->name);
  return tristrip_add(strip.release());
}
