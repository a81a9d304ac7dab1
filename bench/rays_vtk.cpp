// The peer of bench_rays: the same head by VTK's ray caster on all cores. Needs a display, such as Xvfb's.
#ifdef HAVE_VTK
#include <vtkAutoInit.h>
#include <vtkCamera.h>
#include <vtkColorTransferFunction.h>
#include <vtkFixedPointVolumeRayCastMapper.h>
#include <vtkImageData.h>
#include <vtkNew.h>
#include <vtkPiecewiseFunction.h>
#include <vtkRenderWindow.h>
#include <vtkRenderer.h>
#include <vtkVolume.h>
#include <vtkVolumeProperty.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "core/global_state.h"
#include "tests/support/head_phantom.h"

VTK_MODULE_INIT(vtkRenderingOpenGL2);
VTK_MODULE_INIT(vtkRenderingVolumeOpenGL2);

int main(int argc, char** argv) {
  global_config.threads = argc > 1 ? atoi(argv[1]) : 8;
  constexpr int width = 512, height = 512, depth = 256;
  vtkNew<vtkImageData> image;
  image->SetDimensions(width, height, depth);
  image->SetSpacing(250.0 / width, 250.0 / height, 250.0 / depth);
  image->AllocateScalars(VTK_UNSIGNED_SHORT, 1);
  auto* const grey = static_cast<uint16_t*>(image->GetScalarPointer());
  phantom::for_each_voxel(width, height, depth, [&](int x, int y, int z, const phantom::sample& sample) {
    grey[(static_cast<size_t>(z) * height + y) * width + x] =
        static_cast<uint16_t>(std::clamp(static_cast<int>(sample.hounsfield) + 1024, 0, 4095));
  });

  vtkNew<vtkFixedPointVolumeRayCastMapper> mapper;
  mapper->SetInputData(image);
  mapper->SetNumberOfThreads(global_config.threads);
  mapper->AutoAdjustSampleDistancesOff();
  mapper->SetImageSampleDistance(1);
  mapper->SetSampleDistance(250.0F / width);
  vtkNew<vtkVolume> volume;
  volume->SetMapper(mapper);
  vtkNew<vtkRenderer> scene;
  scene->AddVolume(volume);
  vtkNew<vtkRenderWindow> window;
  window->SetOffScreenRendering(1);
  window->AddRenderer(scene);
  vtkCamera* const camera = scene->GetActiveCamera();
  camera->SetFocalPoint(125, 125, 125);
  camera->SetPosition(125, -125, 125);
  camera->SetViewUp(0, 0, 1);
  camera->SetViewAngle(60);
  camera->SetClippingRange(1, 1000);

  // Grey values, and how opaque they are.
  struct opacity {
    double grey, value;
  };
  const auto measure = [&](const char* what, bool maximum, bool shaded,
                           std::initializer_list<opacity> opacities) {
    vtkNew<vtkPiecewiseFunction> opaque;
    for (const opacity& each : opacities) opaque->AddPoint(each.grey, each.value);
    vtkNew<vtkColorTransferFunction> colors;
    colors->AddRGBPoint(900, 0.5, 0.2, 0.2);
    colors->AddRGBPoint(2000, 1, 1, 0.9);
    volume->GetProperty()->SetScalarOpacity(opaque);
    volume->GetProperty()->SetColor(colors);
    volume->GetProperty()->SetShade(shaded);
    volume->GetProperty()->SetInterpolationTypeToNearest();
    if (maximum) {
      mapper->SetBlendModeToMaximumIntensity();
    } else {
      mapper->SetBlendModeToComposite();
    }
    for (const auto& [columns, rows] : {std::pair(512, 512), std::pair(1920, 1080)}) {
      window->SetSize(columns, rows);
      window->Render();
      double best = 1e300;
      for (int run = 0; run < 10; ++run) {
        camera->Modified();
        const auto start = std::chrono::steady_clock::now();
        window->Render();
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        best = std::min(best, time.count());
      }
      printf("  %-44s %4d x %4d %8.2f ms\n", what, columns, rows, best);
    }
  };
  measure("surface", false, true, {{500, 0}, {510, 1}});
  measure("maximum", true, false, {{900, 0}, {2000, 1}});
  measure("compositing", false, false, {{900, 0}, {6000, 1}});
  measure("compositing, shaded", false, true, {{900, 0}, {6000, 1}});
}
#else
#include <cstdio>
int main() { puts("VTK was not found."); }
#endif
