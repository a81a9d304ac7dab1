#include "objects/mesh.h"

#include "images/colorframe.h"

#include <doctest/doctest.h>

#include <cmath>
#include <string>

#include "core/global_state.h"
#include "objects/tristrip.h"
#include "volume/volume_testing.h"

namespace {

struct mesh_world : volume_world {
  ~mesh_world() { mesh_exit(); }
};

std::string listed_meshes() {
  std::string ids;
  for (MirelObject* mesh = MirelMesh::staticTop(); mesh; mesh = mesh->Next()) ids += mesh->getAttribute("id");
  return ids;
}

MirelMesh* named(const char* id) {
  auto* const mesh = new MirelMesh;
  snprintf(mesh->id, sizeof mesh->id, "%s", id);
  return mesh;
}

MirelMesh* outline(const std::vector<vector3>& points) {
  auto* const mesh = new MirelMesh;
  for (const vector3& point : points) mesh->addVertexLine(point);
  mesh->addLine(0);
  return mesh;
}

}  // namespace

TEST_CASE("the list of meshes") {
  const mesh_world world;
  MirelMesh *const a = named("A"), *const b = named("B"), *const c = named("C");
  CHECK(listed_meshes() == "CBA");
  const uint32_t changes = global_state.mesh_list_changes;
  CHECK(mesh_to_front(c) == 0);
  CHECK(listed_meshes() == "BAC");
  CHECK(mesh_to_front(c) == 0);
  CHECK(global_state.mesh_list_changes == changes + 1);
  CHECK(mesh_to_back(a) == 0);
  CHECK(listed_meshes() == "ABC");
  currmesh = b;
  mesh_del(b);
  CHECK(currmesh == a);
  CHECK_FALSE(mesh_check_exists(b));
  CHECK(mesh_get_byid("C") == c);
  CHECK(mesh_get_bynumber(-1) == nullptr);
}

TEST_CASE("a vertex goes with its labels, colours and places in the lines") {
  const mesh_world world;
  MirelMesh mesh(4, 0);
  for (const int entry : {0, 1, 2, 3, -1, 1}) mesh.addLine(entry);
  mesh.reallocLineColors();
  mesh.reallocVertexColors();
  mesh.addLabel(1, "gone");
  mesh.addLabel(3, "stays");
  CHECK(mesh.delvertex(1) == 0);
  CHECK(mesh.lines == std::vector<int32_t>{0, 1, 2, -1});
  CHECK(mesh.linecolors.size() == 4);
  CHECK(mesh.vertexcolors.size() == 3);
  REQUIRE(mesh.labels.size() == 1);
  CHECK(mesh.labels[0].vertex == 2);
  CHECK(mesh.addLabel(0, "", 0, 0, nullptr, MirelMesh::CHANGE) == nullptr);
  CHECK(mesh.addLabel(2, "${$mesh.id}", 0, 0, nullptr, MirelMesh::CHANGE_OR_ADD) == &mesh.labels[0]);
  CHECK(mesh.getAttribute("label/0") == std::string("${$mesh.id}"));
  CHECK(mesh.getAttribute("elabel/0") == std::string(mesh.id));
  CHECK(mesh.getAttribute("elabel/-1") == nullptr);
  CHECK(mesh.delvertex(3) == 1);
}

TEST_CASE("area and centre of gravity of closed lines") {
  const mesh_world world;
  const struct {
    std::vector<vector3> points;
    double area;
    int how;
    vector3 centre;
  } cases[] = {
      {{{0, 0, 5}, {1, 0, 5}, {1, 1, 5}, {0, 1, 5}}, 1, 2, {0.5, 0.5, 5}},
      {{{0, 1, 5}, {1, 1, 5}, {1, 0, 5}, {0, 0, 5}}, 1, 2, {0.5, 0.5, 5}},
      {{{0, 1, 0}, {1, 1, 0}, {1, 0, 0}, {3, 0, 0}, {3, 3, 0}, {0, 3, 0}}, 8, 2, {1.625, 1.625, 0}},
      {{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 3}}, -1, 3, {0.5, 0.5, 0.75}},
      {{{2, 3, 4}}, 0, 3, {2, 3, 4}},
  };
  for (const auto& c : cases) {
    const MirelMesh* const mesh = outline(c.points);
    vector3 centre;
    CHECK(mesh->area() == doctest::Approx(c.area));
    CHECK(mesh->cog(&centre) == c.how);
    CHECK(length(centre - c.centre) < 1e-9);
  }
}

TEST_CASE("the centre of a fine outline does not hang on the last digits of its points") {
  const mesh_world world;
  const vector3 centre = {10, 20, 30}, across = {0.6, 0, 0.8}, down = {0.48, 0.8, -0.36};
  std::vector<vector3> points;
  for (int i = 0; i < 1000; ++i) {
    const double angle = i * 2 * M_PI / 1000;
    const vector3 at = centre + 50 * std::cos(angle) * across + 50 * std::sin(angle) * down;
    const auto written = [](double x) { return std::round(x * 1000) / 1000; };
    points.push_back({written(at.x), written(at.y), written(at.z)});
  }
  const MirelMesh* const mesh = outline(points);
  vector3 found;
  CHECK(mesh->area() == doctest::Approx(2500 * M_PI).epsilon(1e-4));
  CHECK(mesh->cog(&found) == 2);
  CHECK(length(found - centre) < 0.002);
}

TEST_CASE("outlines in parallel planes are measured together") {
  const mesh_world world;
  MirelMesh* const mesh = outline({{0, 0, 5}, {1, 0, 5}, {1, 1, 5}, {0, 1, 5}});
  mesh->addLine(-1);
  for (const vector3& point : {vector3{0, 0, 8}, {2, 0, 8}, {2, 2, 8}, {0, 2, 8}}) mesh->addVertexLine(point);
  mesh->addLine(4);
  CHECK(mesh->area() == doctest::Approx(5));
}

TEST_CASE("triangle strips as single triangles") {
  const struct {
    std::vector<int32_t> strip, triangles;
  } cases[] = {
      {{0, 1, 2, 3}, {0, 1, 2, -1, 1, 3, 2, -1}},
      {{0, 1, 1, 2}, {}},
      {{0, 1, 2, -1, 3, 4, 5}, {0, 1, 2, -1, 3, 4, 5, -1}},
      {{0, 1}, {}},
  };
  for (const auto& c : cases) {
    tristrip strip;
    strip.strip = c.strip;
    tristrip_strip2triangles(&strip);
    CHECK(strip.strip == c.triangles);
  }
}

TEST_CASE("normals stay square to a surface that is scaled") {
  tristrip strip;
  strip.vertices = {{0, 0, 0}, {1, -1, 0}};
  strip.vertexnormals = {{1, 1, 0}};
  tristrip_transform(&strip, about({0, 0, 0}, {2, 0, 0, 0, 1, 0, 0, 0, 1}));
  CHECK(dot(strip.vertexnormals[0], strip.vertices[1]) == doctest::Approx(0));
}

TEST_CASE("a mesh has a thumbnail") {
  MirelMesh mesh;
  const auto picture = [&mesh](int width, int height) {
    ggi_colorframe* const icon = mesh.getIconCf(width, height, 0);
    std::string text;
    for (int i = 0; i < icon->width * icon->height; ++i) {
      if (i > 0 && i % icon->width == 0) text += "/";
      text += icon->pixels[i].a ? "#" : ".";
    }
    ggi_colorframe_free(icon);
    return text;
  };
  CHECK(picture(3, 2) == ".../...");
  CHECK(picture(0, 0).size() == 32 * 33 - 1);
  mesh.addVertexLine({0, 0, 5});
  mesh.addVertexLine({10, 0, 0});
  mesh.addVertexLine({10, 10, 0});
  CHECK(picture(5, 0) == "#####/....#/....#/....#/....#");
}
