#include "modules/renderer/deepzoom/pyramid.h"

#include <algorithm>

#include "core/log.h"

std::vector<std::string> fetch_command(const std::string& address) {
  return {"wget", "--timeout=30", "--tries=2", "-O", "-", "--", address};
}

void pyramid::begin_frame(int width, int height) {
  // Tiles cover at least half their size in the view, and coarser ones stand in for those that are missing.
  constexpr int64_t fewest = 200, most = 1000;
  const int64_t across = int64_t{2} * width / about.tile_size + 2;
  const int64_t down = int64_t{2} * height / about.tile_size + 2;
  const auto wanted = static_cast<size_t>(std::clamp(2 * across * down, fewest, most));
  const std::lock_guard lock(mutex_);
  ++frame_;
  while (tiles_.size() < wanted) tiles_.push_back(std::make_unique<tile>());
}

shared_picture pyramid::find(int level, int column, int row) {
  const std::lock_guard lock(mutex_);
  const auto known = by_place_.find({level, column, row});
  if (known != by_place_.end()) {
    known->second->frame = frame_;
    // Threads may have been short when it was asked for.
    if (known->second->state == WAITS && std::ranges::count(busy_, true) == 0) start_loader();
    return known->second->picture;
  }
  tile* const fresh = make_room();
  if (!fresh) return nullptr;
  *fresh = {
      .level = level, .column = column, .row = row, .state = WAITS, .picture = nullptr, .frame = frame_};
  by_place_[fresh->key()] = fresh;
  debug_printf(LOG_SYS_RENDERER, LOG_SEV_JUNK, "DZ_CacheAdd: cf is %p at %d %d %d, entry %d\n",
               static_cast<void*>(nullptr), level, column, row, static_cast<int>(next_));
  start_loader();
  return nullptr;
}

// The oldest tile, but for those on their way and those that this frame shows: it would never be complete.
pyramid::tile* pyramid::make_room() {
  for (size_t i = 0; i < tiles_.size(); ++i) {
    tile& oldest = *tiles_[next_];
    next_ = (next_ + 1) % tiles_.size();
    if (oldest.state == LOADS || oldest.frame == frame_) continue;
    if (oldest.state != EMPTY) by_place_.erase(oldest.key());
    return &oldest;
  }
  return nullptr;
}

void pyramid::start_loader() {
  const auto idle = std::ranges::find(busy_, false);
  if (idle == busy_.end() || stopped_) return;
  program_chain* const programs = &programs_[idle - busy_.begin()];
  *idle = threads_.start([self = shared_from_this(), programs] { self->load_tiles(programs); });
}

// What the newest frame asks for; of that the coarse tiles, which show a lot at once.
pyramid::tile* pyramid::next_to_load() {
  tile* best = nullptr;
  for (const auto& each : tiles_) {
    if (each->state != WAITS) continue;
    if (!best || each->frame > best->frame || (each->frame == best->frame && each->level < best->level)) {
      best = each.get();
    }
  }
  return best;
}

void pyramid::load_tiles(program_chain* programs) {
  for (;;) {
    tile* next;
    {
      const std::lock_guard lock(mutex_);
      next = stopped_ ? nullptr : next_to_load();
      if (!next) {
        busy_[programs - programs_.data()] = false;
        return;
      }
      next->state = LOADS;
    }
    shared_picture picture = load(programs, *next);
    const bool came = picture != nullptr;
    {
      const std::lock_guard lock(mutex_);
      next->picture = std::move(picture);
      next->state = DONE;
    }
    if (came) news_(*this);
  }
}

shared_picture pyramid::load(program_chain* programs, const tile& which) const {
  const std::string address = uri_ + "_files/" + std::to_string(which.level) + "/" +
                              std::to_string(which.column) + "_" + std::to_string(which.row) + ".jpg";
  ggi_colorframe* picture = nullptr;
  if (programs->start({fetch_command(address), {"djpeg", "-rgb"}})) {
    picture = ggi_colorframe_read_ppm_fromfile(programs->output());
  }
  programs->finish();
  return picture ? shared_picture(picture, ggi_colorframe_free) : nullptr;
}

void pyramid::stop() {
  const std::lock_guard lock(mutex_);
  stopped_ = true;
  for (program_chain& each : programs_) each.stop();
}

const ggi_color* tile_reader::operator()(int x, int y) {
  const dz_descriptor& about = from_.about;
  int level = about.top_level - coarser_;
  while (level >= 0 && !about.has(level, x, y)) --level;
  for (; level >= 0; --level) {
    const int shift = about.top_level - level, size = about.tile_size;
    const int column = (x >> shift) / size, row = (y >> shift) / size;
    found& tile = last_[level];
    if (tile.column != column || tile.row != row) tile = {column, row, from_.find(level, column, row)};
    if (!tile.picture) continue;
    const int64_t left = (x >> shift) % size + (column > 0 ? int64_t{about.overlap} : 0);
    const int64_t top = (y >> shift) % size + (row > 0 ? int64_t{about.overlap} : 0);
    const ggi_colorframe& picture = *tile.picture;
    const bool inside = left < picture.width && top < picture.height;
    return inside ? &picture.pixels[left + top * picture.width] : nullptr;
  }
  return nullptr;
}
