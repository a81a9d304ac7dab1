// What other programs offer for the jobs of bench/peers/main.cpp. Each comes with its library, or as a child
// program that answers when it is done.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

constexpr int width = 512, height = 512, depth = 256;  // of the volume
constexpr int workers = 8;
constexpr int images = 65;  // of the series
constexpr int series_width = 128, series_height = 128, series_depth = 60;

using work = std::function<void()>;

// On the volume's voxels, which stay as they are but for those of the last two.
work itk_distances(const uint8_t* marks);
work itk_nonlinear_gaussian(const uint16_t* grey);
work itk_statistics(const uint16_t* grey);
work itk_load(const std::string& file);
work itk_save(const uint16_t* grey, const std::string& file);
work opencv_minimum(uint16_t* grey);
work opencv_dilation(uint8_t* classes);

// On a file with the series: 16-bit numbers, x fastest.
struct peer_programs {
  work mean, linear_model;  // numpy
  work tensor;              // MRtrix
};
peer_programs start_peer_programs(const std::string& folder, const std::vector<double>& gradients);
