#include "view/volumes_in_view.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/matrix.h"
#include "view/registration.h"
#include "view/view.h"
#include "volume/volume_testing.h"

static bool near(const double* a, std::initializer_list<double> b) {
  return std::equal(b.begin(), b.end(), a, [](double x, double y) { return std::abs(x - y) < 1e-9; });
}

TEST_CASE("voxel and world coordinates") {
  const volume_world world;
  voxelfield* const v = make_volume("v", sizes(4, 4, 4));
  std::copy_n(std::initializer_list<double>{2, 3, 4}.begin(), 3, v->scale);
  voxel_make_matrix(v);
  CHECK(near(v->v2w, {2, 0, 0, 0, 3, 0, 0, 0, 4}));
  CHECK(near(v->w2v, {0.5, 0, 0, 0, 1 / 3.0, 0, 0, 0, 0.25}));

  // Turned, all caches agree: a step along voxel axis i goes scale[i] along row i of the turn.
  matrix_make_turnmatrix(0.3, -1, 2, v->turn);
  voxel_make_matrix(v);
  double product[9], inverse[9];
  matrix_mult(3, 3, v->v2w, 3, 3, v->w2v, product);
  CHECK(near(product, {1, 0, 0, 0, 1, 0, 0, 0, 1}));
  matrix_invert(v->v2w, inverse);
  CHECK(std::equal(inverse, inverse + 9, v->w2v, [](double a, double b) { return std::abs(a - b) < 1e-9; }));
  for (int i = 0; i < 9; ++i) {
    CHECK(v->v2w_t[i] == v->v2w[i % 3 * 3 + i / 3]);
    CHECK(v->w2v_t[i] == v->w2v[i % 3 * 3 + i / 3]);
  }
  CHECK(v->v2w[1] == doctest::Approx(3 * v->turn[3]));

  double transform[12];
  v->offset[2] = 5;
  CHECK(voxelfield_gettrans(v, "", transform) == 0);
  CHECK(std::equal(v->v2w, v->v2w + 9, transform));
  CHECK(transform[11] == 5);
}

TEST_CASE("a registration leads into another frame of reference") {
  const volume_world world;
  voxelfield* const v = make_volume("v", sizes(4, 4, 4));
  v->scale[0] = 2;
  v->offset[0] = 5;
  voxel_make_matrix(v);
  const double matrix[] = {0, 1, 0, -1, 0, 0, 0, 0, 1}, translation[] = {10, 20, 30};
  MRRegistration* const forward =
      MRRegistrationAdd("test", v->FrameOfReference, "1.2.3", matrix, translation);
  double transform[12];
  voxelfield_gettrans(v, "1.2.3", transform);
  CHECK(near(transform, {0, 1, 0, -2, 0, 0, 0, 0, 1, 10, 15, 30}));
  voxelfield_gettrans(v, "1.2.4", transform);
  CHECK(near(transform, {2, 0, 0, 0, 1, 0, 0, 0, 1, 5, 0, 0}));
  MRRegistrationDel(MRRegistrationFindByTargets("1.2.3", v->FrameOfReference));
  MRRegistrationDel(forward);
}

TEST_CASE("turning about a point") {
  const volume_world world;
  voxelfield* const v = make_volume("v", sizes(4, 4, 4));
  const double centre[] = {2, 1, 0.5};
  v->scale[1] = 2;
  voxel_make_matrix(v);
  volume_turn(v, centre, 0, 0, M_PI / 2);
  CHECK(near(v->turn, {0, 1, 0, -1, 0, 0, 0, 0, 1}));
  CHECK(near(v->offset, {3, -1, 0}));  // seen from the centre, the corner has turned by 90 degrees, too
  for (const double angle : {M_PI / 2, -M_PI / 2, -M_PI / 2}) volume_turn(v, centre, 0, 0, angle);
  CHECK(near(v->turn, {1, 0, 0, 0, 1, 0, 0, 0, 1}));
  CHECK(near(v->offset, {0, 0, 0}));
  v->changed = 0;
  volume_move(v, centre);
  CHECK(near(v->offset, {2, 1, 0.5}));
  CHECK(v->changed == VOLUME_CHANGED);
}

TEST_CASE("moving and turning as seen in a view") {
  const volume_world world;
  voxelfield* const v = make_volume("v", sizes(4, 4, 4));
  view front;
  front.vright = {0, 1, 0};
  front.vdown = {0, 0, 1};
  front.vdir = {1, 0, 0};
  const double vector[] = {1, 2, 3}, origin[] = {0, 0, 0};
  volume_move_reltoview(v, vector, &front);
  CHECK(near(v->offset, {3, 1, 2}));
  std::fill_n(v->offset, 3, 0.0);
  volume_turn_reltoview(v, origin, 0, 0, M_PI / 2, &front);  // about the viewing axis
  CHECK(std::abs(v->turn[0]) == doctest::Approx(1));
  CHECK(std::abs(v->turn[5]) == doctest::Approx(1));
}

TEST_CASE("clip boxes are brought into order") {
  const volume_world world;
  voxelfield* const v = make_volume("v", sizes(10, 10, 10));
  const struct {
    int min, max, clipped_min, clipped_max;
  } cases[] = {{5, 2, 2, 5}, {3, 3, 3, 4}, {-1, 99, 0, 10}, {12, 15, 9, 10}, {-5, -2, 0, 1}};
  for (const auto& c : cases) {
    CAPTURE(c.min);
    v->clip.min[1] = c.min;
    v->clip.max[1] = c.max;
    volume_checkclip(v);
    CHECK(v->clip.min[1] == c.clipped_min);
    CHECK(v->clip.max[1] == c.clipped_max);
  }
}

TEST_CASE("missing sizes") {
  const volume_world world;
  voxelfield* const slice = make_volume("slice", sizes(10, 10, 1));
  volume_metadata& meta = *slice->metadata;
  const char* warning = nullptr;
  std::fill_n(meta.physicalsize, 2, 0.5);
  strcpy(meta.physicalsize_unit, "mm");
  CHECK(voxelfield_checkphysicalsize(slice) == 1);
  CHECK(near(meta.physicalsize, {0.5, 0.5, 0}));
  CHECK(std::string(meta.physicalsize_unit) == "mm");
  CHECK(volume_metadata_get_var_byname_old(&meta, "Volume/Warnings", &warning) == -1);

  meta.physicalsize[0] = std::nan("");
  slice->scale[1] = 1e-7;
  CHECK(voxelfield_checkphysicalsize(slice) == 1);
  CHECK(near(meta.physicalsize, {1, 1, 1}));
  CHECK(near(slice->scale, {1, 1, 1}));
  CHECK(near(slice->v2w, {1, 0, 0, 0, 1, 0, 0, 0, 1}));
  CHECK(std::string(meta.physicalsize_unit) == "px");
  CHECK(volume_metadata_get_var_byname_old(&meta, "Volume/Warnings", &warning) == 0);
  CHECK(std::string(warning) == "No size information");
  CHECK(voxelfield_checkphysicalsize(slice) == 0);
  CHECK(voxelfield_checkphysicalsize(nullptr) == 1);
}

TEST_CASE("angles and matrices") {
  const struct {
    double x, y, z, back_x, back_y, back_z;
  } cases[] = {{10, 20, 30, 10, 20, 30}, {-10, -20, 350, 350, 340, 350}, {0, 90, 40, 0, 90, 40}};
  for (const auto& c : cases) {
    CAPTURE(c.x);
    double matrix[9], angles[3];
    euler_to_tmatrix(c.x, c.y, c.z, matrix);
    tmatrix_to_euler(matrix, angles);
    CHECK(angles[0] == doctest::Approx(c.back_x));
    CHECK(angles[1] == doctest::Approx(c.back_y));
    CHECK(angles[2] == doctest::Approx(c.back_z));
  }
  double matrix[9];
  mat_get_turnmat("y", M_PI / 2, matrix);
  CHECK(near(matrix, {0, 0, 1, 0, 1, 0, -1, 0, 0}));
  mat_get_turnmat("w", 1, matrix);
  CHECK(near(matrix, {1, 0, 0, 0, 1, 0, 0, 0, 1}));
}

TEST_CASE("codes of directions") {
  vec_init();
  const struct {
    double x, y, z;
    int index, opposite;
  } cases[] = {{1, 0, 0, 32400, 32580}, {0, 0, -1, 0, 64980}, {0, 0, 0, 64800, 180}, {0, 0, 5, 64800, 180}};
  for (const auto& c : cases) {
    CAPTURE(c.index);
    const double vector[] = {c.x, c.y, c.z};
    int index;
    double length;
    vectopolarindex(vector, &index, &length);
    CHECK(index == c.index);
    CHECK(length == std::hypot(c.x, c.y, c.z));
    CHECK(vecindex_flip(index) == c.opposite);
  }
  CHECK(vecindex_flip(65200) == 65200);
  CHECK(polartab[32400][0] == 4096);
  CHECK(polartab[64800][2] == 4096);
  CHECK((polartab[65160 + 355][3] == 355 && polartab[65160 + 356][3] == 0));
  CHECK((fast_sqrt_table[16384] == 32768 && fast_sqrt_table[65535] == 65535));

  // Each table entry leads back to itself, but for rounding to the degree below.
  int strayed = 0;
  for (int i = 360; i < 180 * 360; ++i) {
    const int step = i / 360;
    const double azimuth = (i % 360 + 0.5) * M_PI / 180, elevation = (step - 89.5) * M_PI / 180;
    const double vector[] = {std::cos(azimuth) * std::cos(elevation), std::sin(azimuth) * std::cos(elevation),
                             std::sin(elevation)};
    int index;
    double length;
    vectopolarindex(vector, &index, &length);
    strayed += index != i;
  }
  CHECK(strayed == 0);
}

TEST_CASE("closest points of two lines") {
  const struct {
    double p1[3], d1[3], p2[3], d2[3], a[3], b[3];
  } cases[] = {{{0, 0, 0}, {1, 0, 0}, {3, 5, 2}, {0, 2, 0}, {3, 0, 0}, {3, 0, 2}},
               {{0, 0, 0}, {1, 1, 0}, {4, 0, 0}, {0, 1, 0}, {4, 4, 0}, {4, 4, 0}},
               {{1, 0, 0}, {0, 0, 2}, {4, 4, 6}, {0, 0, 1}, {1, 0, 6}, {4, 4, 6}}};
  for (const auto& c : cases) {
    double a[3], b[3];
    vec_lfp(c.p1, c.d1, c.p2, c.d2, a, b);
    CHECK(near(a, {c.a[0], c.a[1], c.a[2]}));
    CHECK(near(b, {c.b[0], c.b[1], c.b[2]}));
  }
}
