#include <memory>
#include <opencv2/imgproc.hpp>

#include "bench/peers/peers.h"

namespace {

constexpr size_t slice_size = size_t{width} * height;

// Squares of 11 x 11 in the slices after columns of 11 across them, for which the slices are the rows of one
// picture. OpenCV itself uses one thread for each.
template <class T, class Filter>
work box_of_11(T* voxels, int type, Filter filter) {
  const auto across = std::make_shared<std::vector<T>>(slice_size * depth);
  return [=] {
    cv::setNumThreads(workers);
    const cv::Mat column = cv::Mat::ones(11, 1, CV_8U), square = cv::Mat::ones(11, 11, CV_8U);
    cv::parallel_for_(cv::Range(0, height), [&](const cv::Range& range) {
      const cv::Range columns(range.start * width, range.end * width);
      cv::Mat to = cv::Mat(depth, int{slice_size}, type, across->data()).colRange(columns);
      filter(cv::Mat(depth, int{slice_size}, type, voxels).colRange(columns), to, column);
    });
    cv::parallel_for_(cv::Range(0, depth), [&](const cv::Range& range) {
      for (int z = range.start; z < range.end; ++z) {
        cv::Mat to(height, width, type, voxels + slice_size * z);
        filter(cv::Mat(height, width, type, across->data() + slice_size * z), to, square);
      }
    });
  };
}

}  // namespace

work opencv_minimum(uint16_t* grey) {
  return box_of_11(grey, CV_16U, [](const cv::Mat& from, const cv::Mat& to, const cv::Mat& shape) {
    cv::erode(from, to, shape);
  });
}

work opencv_dilation(uint8_t* classes) {
  return box_of_11(classes, CV_8U, [](const cv::Mat& from, const cv::Mat& to, const cv::Mat& shape) {
    cv::dilate(from, to, shape);
  });
}
