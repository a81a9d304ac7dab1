#include "platform/gii.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <mutex>

#include "platform/stem.h"

namespace {

std::mutex lock;  // one for all stems: events are few
uint32_t last_origin = 0;

constexpr size_t most_waiting = 10000;

constexpr uint8_t event_size(gii_event_type type) {
  switch (type) {
    case evCommand:
      return sizeof(gii_command_event);
    case evKeyPress:
    case evKeyRelease:
    case evKeyRepeat:
      return sizeof(gii_key_event);
    case evPtrRelative:
    case evPtrAbsolute:
      return sizeof(gii_pointer_event);
    case evPtrButtonPress:
    case evPtrButtonRelease:
      return sizeof(gii_button_event);
    case evValRelative:
    case evValAbsolute:
      return sizeof(gii_valuator_event);
    case evLibrary:
      return sizeof(gii_library_event);
    default:
      return sizeof(gii_any_event);
  }
}

bool is_motion(const gii_event& event) {
  return event.any.type == evPtrRelative || event.any.type == evPtrAbsolute;
}

uint32_t waiting_types(const gg_stem& stem, uint32_t mask) {
  uint32_t types = 0;
  for (const gii_event& event : stem.events) types |= gii_mask(event.any.type);
  return types & mask;
}

}  // namespace

gii_event gii_new_event(gii_event_type type, uint32_t origin) {
  using namespace std::chrono;
  const auto now = duration_cast<microseconds>(system_clock::now().time_since_epoch()).count();
  gii_event event = {};
  event.any.size = event_size(type);
  event.any.type = type;
  event.any.origin = origin;
  event.any.seconds = static_cast<uint32_t>(now / 1000000);
  event.any.microseconds = static_cast<uint32_t>(now % 1000000);
  return event;
}

gg_stem* ggNewStem() { return new gg_stem; }

void ggDelStem(gg_stem* stem) {
  if (!stem) return;
  while (!stem->sources.empty()) giiClose(stem->sources.back());
  delete stem;
}

gii_source* gii_add_source(gg_stem* stem, const gii_device_info& info) {
  const std::lock_guard guard(lock);
  auto* const source = new gii_source{++last_origin, stem, info, {}, {}};
  stem->sources.push_back(source);
  return source;
}

gii_source* giiOpen(gg_stem* stem, const char* specification) {
  if (*specification == '/') return gii_open_kernel_device(stem, specification);
  unsigned count;
  char behind;
  if (sscanf(specification, "test:%u%c", &count, &behind) != 1 || count > 32) return nullptr;
  gii_device_info info = {"test", 0, 0, gii_mask(evValRelative) | gii_mask(evValAbsolute), 0, count, 0};
  gii_source* const source = gii_add_source(stem, info);
  for (uint32_t i = 0; i < count; ++i) {
    source->valuators.push_back({i, "valuator", "val", -32768, 0, 32767, 0, 0, 1, 1, 0});
  }
  return source;
}

void giiClose(gii_source* source) {
  {
    const std::lock_guard guard(lock);
    std::erase(source->stem->sources, source);
  }
  delete source;  // whose reader may wait for the lock
}

uint32_t giiGetOrigin(const gii_source* source) { return source->origin; }

const gii_device_info* giiQueryDeviceInfo(const gii_source* source) { return &source->info; }

const gii_valuator_info* giiQueryValInfo(const gii_source* source, uint32_t number) {
  return number < source->valuators.size() ? &source->valuators[number] : nullptr;
}

void giiSend(gii_source* source, const gii_event* event) {
  const std::lock_guard guard(lock);
  gg_stem& stem = *source->stem;
  if (stem.events.size() >= most_waiting && is_motion(*event)) return;
  stem.events.push_back(*event);
  stem.events.back().any.origin = source->origin;
  stem.arrived.notify_all();
}

uint32_t giiEventPoll(gg_stem* stem, uint32_t mask, const timeval* timeout) {
  std::unique_lock guard(lock);
  uint32_t types = 0;
  const auto ready = [&] {
    types = waiting_types(*stem, mask);
    return types || stem->woken;
  };
  if (timeout) {
    const auto limit = std::chrono::seconds(timeout->tv_sec) + std::chrono::microseconds(timeout->tv_usec);
    stem->arrived.wait_for(guard, limit, ready);
    if (limit.count() > 0) stem->woken = false;
  } else {
    stem->arrived.wait(guard, ready);
    stem->woken = false;
  }
  return types;
}

int giiEventRead(gg_stem* stem, gii_event* event, uint32_t mask) {
  const std::lock_guard guard(lock);
  const auto wanted = [&](const gii_event& each) { return (mask & gii_mask(each.any.type)) != 0; };
  const auto found = std::find_if(stem->events.begin(), stem->events.end(), wanted);
  if (found == stem->events.end()) return 0;
  *event = *found;
  stem->events.erase(found);
  return event->any.size;
}

void giiWake(gg_stem* stem) {
  const std::lock_guard guard(lock);
  stem->woken = true;
  stem->arrived.notify_all();
}
