#include "view/lamina.h"

#include <cstring>
#include <memory>
#include <numbers>

#include "view/registration.h"
#include "view/view_testing.h"
#include "volume/placement.h"

struct lamina_delete {
  void operator()(lamina* plane) const {
    lamina_del(plane);
    lamina_destroy(plane);
  }
};
using lamina_ptr = std::unique_ptr<lamina, lamina_delete>;

static lamina_ptr add_plane(const char* name, const vector3& normal, double distance) {
  lamina_ptr plane(lamina_add(lamina_create(name)));
  plane->normal = normal;
  plane->distance = distance;
  return plane;
}

static std::string text_of(const lamina_loccut& cut) {
  return std::to_string(cut.a) + " " + std::to_string(cut.b) + " " + std::to_string(cut.c) + " " +
         std::to_string(cut.d);
}

TEST_CASE("planes through points, moved, turned and flipped") {
  const vector3 origin = {0, 0, 0}, x = {1, 0, 0}, y = {0, 1, 0}, far_x = {5, 0, 0};
  const lamina_ptr plane = add_plane("ground", {}, 0);
  lamina_define_3points(plane.get(), &origin, &x, &far_x);
  CHECK(text_of(plane->normal) == "0 0 0");
  lamina_define_3points(plane.get(), &origin, &x, &y);
  CHECK(text_of(plane->normal) == "0 0 1");
  lamina_transform(plane.get(), moved_by({3, 4, 5}));
  CHECK(plane->distance == 5);
  // The centre of the turn keeps its distance from the plane.
  const vector3 centre = {7, 8, 2};
  double quarter[9];
  matrix_make_turnmatrix(std::numbers::pi / 2, 0, 0, quarter);
  lamina_transform(plane.get(), about(centre, quarter));
  CHECK(plane->distance - dot(plane->normal, centre) == doctest::Approx(3));
  CHECK(std::abs(plane->normal.z) < 1e-9);
  const vector3 before = plane->normal;
  CHECK(lamina_flip(plane.get())->normal == -before);
}

TEST_CASE("a plane among the voxels of a volume") {
  volume_world world;
  voxelfield* const volume = make_volume("head", sizes(10, 10, 10));
  const lamina_ptr plane = add_plane("wall", {1, 0, 0}, 5);
  lamina_loccut cut;
  lamina_mkloccut(plane.get(), volume, &cut);
  CHECK(text_of(cut) == "65536 0 0 327680");

  // Voxels of 2 x 1 x 1 that begin at x = -3: the plane goes through the fourth.
  volume->scale[0] = 2;
  volume->offset[0] = -3;
  voxel_make_matrix(volume);
  lamina_mkloccut(plane.get(), volume, &cut);
  CHECK(text_of(cut) == "131072 0 0 524288");

  const double matrix[] = {0, -1, 0, 1, 0, 0, 0, 0, 1}, translation[] = {1, 0, 0};
  strcpy(volume->FrameOfReference, "1.2");
  MRRegistration* const map = MRRegistrationAdd("map", "1.2", plane->FrameOfReference, matrix, translation);
  lamina_mkloccut(plane.get(), volume, &cut);  // the volume's y points to -x there
  CHECK(text_of(cut) == "0 -65536 0 262144");
  MRRegistrationDel(MRRegistrationFindByTargets(map->to, map->from));
  MRRegistrationDel(map);
}

TEST_CASE("a plane in a volume of micrometres") {
  volume_world world;
  voxelfield* const volume = make_volume("tooth", sizes(500, 1, 1));
  volume->scale[0] = 300;
  voxel_make_matrix(volume);
  const lamina_ptr plane = add_plane("wall", {1, 0, 0}, 74900);
  lamina_loccut cut;
  lamina_mkloccut(plane.get(), volume, &cut);
  CHECK(int64_t{cut.a} * 249 < cut.d);
  CHECK(int64_t{cut.a} * 250 >= cut.d);
  CHECK(int64_t{cut.a} * 500 <= INT32_MAX);  // renderers count in 32 bits
}

TEST_CASE("the planes that a renderer names") {
  volume_world world;
  const voxelfield* const volume = make_volume("head", sizes(10, 10, 10));
  const lamina_ptr older = add_plane("wall", {1, 0, 0}, 5), newer = add_plane("wall", {0, 1, 0}, 0);
  CHECK(lamina_get_bynumber(0) == newer.get());
  CHECK(lamina_get_bynumber(2) == nullptr);
  renderer instance;
  strcpy(instance.laminas[1], "wall");
  strcpy(instance.laminas[2], "no such plane");
  lamina_loccut cuts[16];
  std::fill_n(reinterpret_cast<int32_t*>(cuts), 64, 99);
  lamina_renderer_mkloccuts(&instance, volume, cuts);
  for (int i = 0; i < 16; ++i) CHECK(text_of(cuts[i]) == (i == 1 ? "0 65536 0 0" : "0 0 0 0"));
}
