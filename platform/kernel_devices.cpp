// Input devices of the kernel, such as /dev/input/event7: joysticks, dials, tablets, pedals. What their axes
// and buttons are called and do is up to whoever binds macros to them.
#include <fcntl.h>
#include <linux/input.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <thread>

#include "platform/stem.h"

namespace {

// How many keys or axes of a type there are, and the code behind the last one.
struct codes {
  uint32_t count = 0, end = 0;
  codes(int device, unsigned type) {
    uint8_t bits[KEY_MAX / 8 + 1] = {};
    if (ioctl(device, EVIOCGBIT(type, sizeof bits), bits) < 0) return;
    for (uint32_t code = 0; code <= KEY_MAX; ++code) {
      if (!(bits[code / 8] >> code % 8 & 1)) continue;
      ++count;
      end = code + 1;
    }
  }
};

gii_valuator_info describe_axis(int device, uint32_t number) {
  gii_valuator_info axis = {};
  axis.number = number;
  static const char* const names[] = {"x", "y", "z", "rx", "ry", "rz"};
  if (number < std::size(names)) strcpy(axis.shortname, names[number]);
  snprintf(axis.longname, sizeof axis.longname, "axis %u %s", number, axis.shortname);
  input_absinfo range = {};
  if (ioctl(device, EVIOCGABS(number), &range) == 0) {
    axis.minimum = range.minimum;
    axis.maximum = range.maximum;
    axis.center = static_cast<int32_t>((int64_t{range.minimum} + range.maximum) / 2);
  }
  axis.multiply = axis.divide = 1;
  return axis;
}

void send(gii_source* source, const input_event& what) {
  gii_event event;
  if (what.type == EV_KEY) {
    event = gii_new_event(what.value == 0 ? evKeyRelease : what.value == 1 ? evKeyPress : evKeyRepeat, 0);
    event.key.symbol = event.key.label = gii_no_key;
    event.key.button = what.code;
  } else if (what.type == EV_ABS || what.type == EV_REL) {
    event = gii_new_event(what.type == EV_ABS ? evValAbsolute : evValRelative, 0);
    event.valuator.first = what.code;
    event.valuator.count = 1;
    event.valuator.value[0] = what.value;
  } else {
    return;
  }
  giiSend(source, &event);
}

// Until the source is closed, or somebody pulls the plug.
void read_events(const std::stop_token& closed, gii_source* source, int device) {
  constexpr int look_up_ms = 200;
  pollfd news = {device, POLLIN, 0};
  ssize_t size = 1;
  while (size > 0 && !closed.stop_requested()) {
    if (poll(&news, 1, look_up_ms) <= 0) continue;
    input_event events[64];
    size = read(device, events, sizeof events);
    for (ssize_t i = 0; i < size / static_cast<ssize_t>(sizeof *events); ++i) send(source, events[i]);
  }
  close(device);
}

}  // namespace

gii_source* gii_open_kernel_device(gg_stem* stem, const char* path) {
  struct stat kind;
  const bool fits = stat(path, &kind) == 0 && (S_ISCHR(kind.st_mode) || S_ISFIFO(kind.st_mode));
  const int device = fits ? open(path, O_RDONLY | O_NONBLOCK | O_CLOEXEC) : -1;
  if (device < 0) return nullptr;
  const codes keys(device, EV_KEY), absolute(device, EV_ABS), relative(device, EV_REL);
  input_id maker = {};
  ioctl(device, EVIOCGID, &maker);
  gii_device_info info = {};
  ioctl(device, EVIOCGNAME(sizeof info.name - 1), info.name);
  info.vendor_id = maker.vendor;
  info.product_id = maker.product;
  info.event_mask = gii_mask(evKeyPress) | gii_mask(evKeyRelease) | gii_mask(evKeyRepeat) |
                    gii_mask(evValRelative) | gii_mask(evValAbsolute);
  info.valuators = absolute.count + relative.count;
  info.buttons = keys.count;
  gii_source* const source = gii_add_source(stem, info);
  for (uint32_t number = 0; number < std::max(absolute.end, relative.end); ++number) {
    source->valuators.push_back(describe_axis(device, number));
  }
  source->reader = std::jthread(read_events, source, device);
  return source;
}
