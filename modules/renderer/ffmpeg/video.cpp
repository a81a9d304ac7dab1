#include "modules/renderer/ffmpeg/video.h"

#include <algorithm>
#include <chrono>

#include "core/log.h"

bool video::open(const std::string& input, double pictures_per_second) {
  constexpr double day = 86400;
  seconds_per_picture_ = std::min(1 / pictures_per_second, day);
  return decoder_.start({{"ffmpeg", "-i", input, "-r", std::to_string(pictures_per_second), "-f",
                          "image2pipe", "-vcodec", "ppm", "-"}});
}

shared_picture video::read() {
  ggi_colorframe* const picture = ggi_colorframe_read_ppm_fromfile(decoder_.output());
  return picture ? shared_picture(picture, ggi_colorframe_free) : nullptr;
}

void video::play(const std::function<void()>& next) {
  using clock = std::chrono::steady_clock;
  const auto period =
      std::chrono::duration_cast<clock::duration>(std::chrono::duration<double>(seconds_per_picture_));
  clock::time_point due = clock::now();
  while (shared_picture picture = read()) {
    {
      std::unique_lock lock(mutex_);
      changed_.wait(lock, [this] { return taken_ || stopped_; });
      changed_.wait_until(lock, due, [this] { return stopped_; });
      if (stopped_) break;
      shown_ = std::move(picture);
      taken_ = false;
    }
    next();
    due = std::max(due + period, clock::now() - period);  // makes up for one that came late
  }
  decoder_.finish();
  const std::lock_guard lock(mutex_);
  if (!stopped_) debug_printf(LOG_SYS_RENDERER, LOG_SEV_ERROR, "ffmpeg: no cf - EOF?\n");
}

void video::stop() {
  decoder_.stop();
  const std::lock_guard lock(mutex_);
  stopped_ = true;
  changed_.notify_all();
}

shared_picture video::take() {
  const std::lock_guard lock(mutex_);
  taken_ = true;
  changed_.notify_all();
  return shown_;
}
