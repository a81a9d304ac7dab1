// What is behind a stem; for the files of this folder.
#pragma once

#include <condition_variable>
#include <deque>
#include <thread>
#include <vector>

#include "platform/gii.h"

struct gii_source {
  uint32_t origin;
  gg_stem* stem;
  gii_device_info info;
  std::vector<gii_valuator_info> valuators;
  std::jthread reader;  // of a device of the kernel
};

struct gg_stem {
  std::vector<gii_source*> sources;
  std::deque<gii_event> events;
  std::condition_variable arrived;
  bool woken = false;
};

gii_source* gii_add_source(gg_stem* stem, const gii_device_info& info);
gii_source* gii_open_kernel_device(gg_stem* stem, const char* path);
