// Another peer of bench_rays, on one core: the head's surface, and its tissues as clouds, from a volume
// prepared in runs.
#ifdef HAVE_VOLPACK
#include <volpack.h>

#include <chrono>
#include <cstdio>
#include <vector>

#include "core/global_state.h"
#include "tests/support/head_phantom.h"

struct raw_voxel {
  uint16_t normal;
  uint8_t density, gradient;
};

int main() {
  global_config.threads = 8;
  constexpr int width = 512, height = 512, depth = 256, picture = 512;
  constexpr size_t count = size_t{width} * height * depth;
  std::vector<uint8_t> density(count);
  phantom::for_each_voxel(width, height, depth, [&](int x, int y, int z, const phantom::sample& sample) {
    density[(static_cast<size_t>(z) * height + y) * width + x] =
        static_cast<uint8_t>(std::clamp((static_cast<int>(sample.hounsfield) + 1000) / 8, 0, 255));
  });

  vpContext* const context = vpCreateContext();
  vpSetVolumeSize(context, width, height, depth);
  vpSetVoxelSize(context, sizeof(raw_voxel), 3, 2, 1);
  vpSetVoxelField(context, 0, 2, offsetof(raw_voxel, normal), VP_NORM_MAX);
  vpSetVoxelField(context, 1, 1, offsetof(raw_voxel, density), VP_SCALAR_MAX);
  vpSetVoxelField(context, 2, 1, offsetof(raw_voxel, gradient), VP_GRAD_MAX);
  std::vector<float> opacity(VP_SCALAR_MAX + 1), colors(3 * (VP_NORM_MAX + 1)), weights(VP_SCALAR_MAX + 1, 1);
  vpSetClassifierTable(context, 0, 1, opacity.data(), static_cast<int>(opacity.size() * sizeof(float)));
  vpSetd(context, VP_MIN_VOXEL_OPACITY, 0.05);
  std::vector<raw_voxel> voxels(count);
  vpSetRawVoxels(context, voxels.data(), static_cast<int>(count * sizeof(raw_voxel)), sizeof(raw_voxel),
                 width * sizeof(raw_voxel), width * height * sizeof(raw_voxel));
  vpVolumeNormals(context, density.data(), static_cast<int>(count), 1, 2, 0);

  vpSetLookupShader(context, 3, 1, 0, colors.data(), static_cast<int>(colors.size() * sizeof(float)), 1,
                    weights.data(), static_cast<int>(weights.size() * sizeof(float)));
  vpSetLight(context, VP_LIGHT0, VP_DIRECTION, 0.3, 0.3, 1);
  vpEnable(context, VP_LIGHT0, 1);
  vpSeti(context, VP_CONCAT_MODE, VP_CONCAT_LEFT);
  vpSetd(context, VP_MAX_RAY_OPACITY, 0.95);
  std::vector<uint8_t> image(3 * picture * picture);
  vpSetImage(context, image.data(), picture, picture, 3 * picture, VP_RGB);
  vpCurrentMatrix(context, VP_PROJECT);
  vpIdentityMatrix(context);
  vpWindow(context, VP_PARALLEL, -0.5, 0.5, -0.5, 0.5, -0.5, 0.5);
  vpCurrentMatrix(context, VP_MODEL);
  const auto measure = [&](const char* name) {
    vpClassifyVolume(context);
    vpIdentityMatrix(context);
    vpRotate(context, VP_X_AXIS, -80);
    double best = 1e300;
    for (int run = 0; run < 40; ++run) {
      vpRotate(context, VP_Y_AXIS, 0.5);
      const auto start = std::chrono::steady_clock::now();
      vpShadeTable(context);
      vpRenderClassifiedVolume(context);
      const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
      best = std::min(best, time.count());
    }
    printf("  %-12s %d x %d %8.2f ms\n", name, picture, picture, best);
  };
  std::fill(opacity.begin() + 63, opacity.end(), 1.0F);
  measure("surface");
  for (int i = 0; i <= VP_SCALAR_MAX; ++i) {  // as bench_rays has it for clouds of grey values
    const double column = (8 * i + 24 - 900) * 511.0 / 1100;
    opacity[i] = static_cast<float>(std::clamp((column - 100) * 150 / 65535, 0.0, 411 * 150 / 65535.0));
  }
  measure("compositing");
  const vpResult error = vpGetError(context);
  if (error != VP_OK) puts(vpGetErrorString(error));
  vpDestroyContext(context);
}
#else
#include <cstdio>
int main() { puts("VolPack was not found."); }
#endif
