// Draws a frame of a renderer instance: finds what it shows, then runs a kernel over all pixels.
//
// A kernel is made once for each eye and draws the rays of a small tile at a time:
//
//   struct my_kernel {
//     my_kernel(const scene& what, const camera& from);
//     void study(const brick_ranges& parts);  // may find out what rays need not look at
//     void trace(std::span<ray> rays, rpix* pixels, rvox* hits) const;  // those of the rays show nothing yet
//   };
//   void render(view* where, renderer* instance, int quality) {
//     frame next(where, instance, quality);
//     if (next.find_volume() && next.find_buffers()) next.draw<my_kernel>();
//   }
//
// Pictures without rays give draw_flat() a function that draws a row.
//
// A pixel depends neither on the number of workers nor on other pixels.
#pragma once

#include <functional>
#include <span>

#include "modules/renderer_common/camera.h"
#include "modules/renderer_common/pace.h"
#include "modules/renderer_common/scene.h"

// Of charts, videos and the like: the median of a view takes nothing here for the noise of rays.
constexpr int32_t drawn_depth = -1;

class frame {
 public:
  frame(view* where, renderer* instance, int quality);

  // False without a volume.
  bool find_volume();
  // Brings the buffers to the view's size; false when there are none.
  bool find_buffers();
  const scene& what() const { return scene_; }
  const ef_vector& place() const { return place_; }  // the selected point, within the volume
  // The fields at another position in the dimensions from the fourth on.
  scene at(const ef_vector& place) const;
  void see_all_voxels() { scene_.distances = nullptr; }
  void show_progress() { shows_progress_ = true; }  // once it takes long

  void clear();  // shows nothing
  // Completes what() says.
  void prepare();
  // Draws every `step`th pixel of a row that shows nothing yet.
  using row_tracer = std::function<void(int row, int step, rpix* pixels, rvox* hits)>;
  void draw_flat(const row_tracer& trace);
  template <class Kernel>
  void draw() {
    prepare();
    outline();
    find_leaps();
    frame_pace pace(where_, quality_, shows_progress_);
    for (int side = 1; side >= (where_->stereo_mode != 0 ? -1 : 1); side -= 2) {
      const camera rays(scene_, view_eye(*where_, side));
      Kernel kernel(scene_, rays);
      if (looks_for_empty_parts_ && scene_.norm) kernel.study(ranges());
      draw_bands(side, &pace, [&](const row_band& band) {
        camera::row rows[tile_edge];
        int row_count = 0;
        for (int y = band.first; y < band.end; y += band.down) {
          rows[row_count++] = rays.at(y, y / band.down % 2 != 0);
        }
        const int pixels_across = (scene_.where->width - 1) / band.across + 1;
        ray tile[rays_of_tile];
        for (int i = 0; i < pixels_across; i += tile_edge) {
          const int columns = std::min(pixels_across - i, tile_edge);
          size_t count = 0;
          for (int row = 0; row < row_count; ++row) {
            count += rows[row].start(i * band.across, band.across, columns, tile + count);
          }
          kernel.trace({tile, count}, band.pixels, band.hits);
        }
      });
    }
  }

 private:
  void find_fields(const ef_vector& place);
  void outline() const;  // for other views
  void find_leaps();
  // As the fields lie in memory, though positions may not reach all of it.
  block_size size() const {
    const ef_vector& size = scene_.volume->size;
    return {size[0], size[1], size[2]};
  }
  const brick_ranges& ranges() const;
  // Some rows that show nothing yet. Every `down`th is drawn, and of it every `across`th pixel.
  struct row_band {
    int first, end, down, across;
    rpix* pixels;  // of the whole picture
    rvox* hits;
  };
  using band_tracer = std::function<void(const row_band&)>;
  // 1: of the right eye, -1: of the left one.
  void draw_bands(int side, frame_pace* pace, const band_tracer& trace);

  view* const where_;
  renderer* const instance_;
  const int quality_;
  scene scene_ = {};
  ef_vector place_ = ef_vector_null;
  bool shows_progress_ = false;
  bool looks_for_empty_parts_ = true;  // unless the distances are for that
  uint32_t norm_version_ = 0, class_version_ = 0, depth_version_ = 0;
};
