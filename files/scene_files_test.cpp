#include "files/scene_files.h"

#include <doctest/doctest.h>

#include <unistd.h>

#include <string>

#include "core/file_access.h"
#include "objects/mesh.h"
#include "objects/tristrip.h"
#include "tests/support/temporary_file.h"
#include "volume/volume_testing.h"

namespace {

struct folder : volume_world, temporary_folder {
  ~folder() { mesh_exit(); }
};

}  // namespace

TEST_CASE("a mesh comes back as it was saved") {
  const folder here;
  MirelMesh mesh, read;
  mesh.color = {0xffff, 0, 0x1234, 0xffff};
  for (int i = 0; i < 5; ++i) mesh.addVertexLine({0.5 * i, -i + 0.25, 100.0 * i});
  mesh.addLine(-1);
  mesh.addLabel(2, "# not a comment ${$n = 1}");
  mesh.addLabel(-1, "nowhere");
  mesh.addLabel(4, "second");
  mesh.reallocLineColors();
  mesh.linecolors[1] = {0, 0x1234, 0, 0xffff};
  REQUIRE(mesh_save_ascii(mesh, here.path("a.msa.gz").c_str()) == 0);
  REQUIRE(mesh_load_ascii(&read, here.path("a.msa.gz").c_str()) == 0);
  CHECK(read.vertices == mesh.vertices);
  CHECK(read.lines == mesh.lines);
  CHECK(read.linecolors == mesh.linecolors);
  REQUIRE(read.labels.size() == 2);
  CHECK(read.labels[0].text == "# not a comment ${$n = 1}");
  CHECK(read.getAttribute("elabel/0") == read.labels[0].text);  // a file runs nothing
  CHECK(read.labels[1].vertex == 4);
  REQUIRE(load_scene_file(here.path("a.msa.gz").c_str(), MAGIC_MSA) == 0);
  CHECK(std::string(mesh_get_bynumber(0)->color_text) == "ffff 0000 1234 ffff");  // what scripts see
}

TEST_CASE("files of meshes with gaps and errors") {
  const folder here;
  const struct {
    std::string text;
    int result;
    size_t vertices;
    std::vector<int32_t> lines;
  } cases[] = {
      {"MIREL_MSA\nVERTICES\n2\n0 0 0 1 1 1\n# a comment\nLINES\n3\n0 1 5\n", 0, 2, {0, 1, -1}},
      {"MIREL_MSA\nVERTICES\n1\n0 0 0\nWHAT\n", 1, 1, {}},
      {"MIREL_MSA\nVERTICES\n2000000000\n0 0 0\n", 1, 1, {}},
      {"MIREL_MSA\nVERTICES\n-1\n", 1, 0, {}},
      {"MIREL_MSA\nEND\nWHAT\n", 0, 0, {}},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    MirelMesh mesh;
    CHECK(mesh_load_ascii(&mesh, here.write("in", c.text).c_str()) == c.result);
    CHECK(mesh.vertices.size() == c.vertices);
    CHECK(mesh.lines == c.lines);
  }
}

TEST_CASE("strips come back, and other programs get their triangles the right way round") {
  const folder here;
  tristrip strip, read;
  strip.vertices = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}};
  strip.strip = {0, 1, 2, 3, -1};
  strip.vertexnormals.assign(4, {0, 0, 1});
  strip.stripcolors.assign(5, {{1, 2, 3, 0xffff}, {4, 5, 6, 0xffff}});
  REQUIRE(tristrip_save(strip, here.path("a.tsa").c_str()) == 0);
  REQUIRE(tristrip_load_ascii(&read, here.path("a.tsa").c_str()) == 0);
  CHECK(read.vertices == strip.vertices);
  CHECK(read.strip == strip.strip);
  CHECK(read.vertexnormals == strip.vertexnormals);
  CHECK(read.stripcolors[4].back.g == 5);

  REQUIRE(tristrip_save(strip, here.path("a.STL").c_str()) == 0);
  const std::string stl = here.read("a.STL");
  const std::string facet =
      " facet normal -0.000000e+00 0.000000e+00 -1.000000e+00\n  outer loop\n"
      "  vertex 0.000000e+00 1.000000e+00 0.000000e+00\n"
      "  vertex 1.000000e+00 0.000000e+00 0.000000e+00\n"
      "  vertex 0.000000e+00 0.000000e+00 0.000000e+00\n  endloop\n endfacet\n";
  CAPTURE(stl);
  CHECK(stl.starts_with("solid Obj\n"));
  CHECK(stl.find(facet.substr(facet.find("  outer"))) != stl.npos);
  CHECK(stl.find("-1.000000e+00\n  outer", stl.find("endfacet")) != stl.npos);  // the same side
  REQUIRE(tristrip_save(strip, here.path("a.dxf").c_str()) == 0);
  CHECK(here.read("a.dxf").find("71\n4\n72\n2\n") != std::string::npos);
  CHECK(tristrip_save(strip, "/nowhere/a.stl") == 1);
}
