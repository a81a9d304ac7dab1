#include "objects/mesh.h"

#include "images/colorframe.h"

#include <doctest/doctest.h>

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
