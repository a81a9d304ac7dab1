// A video that plays: a thread reads ahead from the decoder, frames take the picture whose turn it is.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>

#include "images/colorframe.h"
#include "modules/renderer_common/fetchers.h"

using shared_picture = std::shared_ptr<const ggi_colorframe>;

class video {
 public:
  // Starts the decoder; false when that is impossible.
  bool open(const std::string& input, double pictures_per_second);
  // Until the end. Calls `next` when another picture is to be drawn.
  void play(const std::function<void()>& next);
  void stop();

  // Null before the first one. The next one waits until this one was taken, so that a video which nobody
  // draws stands still.
  shared_picture take();

 private:
  shared_picture read();

  program_chain decoder_;
  double seconds_per_picture_ = 0;
  std::mutex mutex_;
  std::condition_variable changed_;
  shared_picture shown_;
  bool taken_ = true, stopped_ = false;
};
