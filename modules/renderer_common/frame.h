// Draws a frame of a renderer instance: finds what it shows, then runs a kernel over all pixels.
//
// A kernel is made once for each eye and draws single rays:
//
//   struct my_kernel {
//     my_kernel(const scene& what, const camera& from);
//     void trace(const ray& start, rpix* pixel, rvox* hit) const;  // which show nothing yet
//   };
//   void render(view* where, renderer* instance, int quality) {
//     frame next(where, instance, quality);
//     if (next.find_volume() && next.find_buffers()) next.draw<my_kernel>();
//   }
//
// A pixel depends neither on the number of workers nor on other pixels.
#pragma once

#include <atomic>
#include <functional>

#include "modules/renderer_common/camera.h"
#include "modules/renderer_common/scene.h"

class frame {
 public:
  frame(view* where, renderer* instance, int quality);

  // False without a volume.
  bool find_volume();
  // Brings the buffers to the view's size; false when there are none.
  bool find_buffers();
  const scene& what() const { return scene_; }

  void clear();  // shows nothing
  template <class Kernel>
  void draw() {
    prepare();
    for (int side = 1; side >= (where_->stereo_mode != 0 ? -1 : 1); side -= 2) {
      const camera rays(scene_, eye_at(side));
      const Kernel kernel(scene_, rays);
      draw_rows(side, [&](int number, int step, rpix* pixels, rvox* hits) {
        const camera::row row = rays.at(number);
        for (int x = 0; x < scene_.where->width; x += step) {
          ray start;
          if (row.start(x, &start)) kernel.trace(start, pixels + x, hits + x);
        }
      });
    }
  }

 private:
  // Traces every `step`th pixel of a row that shows nothing yet.
  using row_tracer = std::function<void(int row, int step, rpix* pixels, rvox* hits)>;

  void prepare();
  eye eye_at(int side) const;
  void draw_rows(int side, const row_tracer& trace);  // 1: of the right eye, -1: of the left one

  view* const where_;
  renderer* const instance_;
  const int quality_;
  scene scene_ = {};
};
