#include "view/position_file.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "view/view.h"

namespace {

constexpr off_t header_bytes = 21;
constexpr int values = 15;
constexpr off_t record_bytes = values * sizeof(double);
static_assert(std::endian::native == std::endian::little);

// Calls use(value) for all that a record holds, in its order.
template <class View, class Use>
void each_value(View& where, Use&& use) {
  for (auto* const vector : {&where.camera.pos, &where.camera.dir, &where.camera.right, &where.camera.down}) {
    use(vector->x);
    use(vector->y);
    use(vector->z);
  }
  use(where.zoom);
  renderer none;
  renderer& cut = where.current_renderer ? *where.current_renderer : none;
  use(cut.frontcut);
  use(cut.maxdepth);
}

}  // namespace

void posfile_save(const view* where, FILE* file) {
  if (!where) return;
  double record[values];
  double* next = record;
  each_value(*where, [&](double value) { *next++ = value; });
  fwrite(record, sizeof(double), values, file);
}

int posfile_load(view* where, FILE* file) {
  if (!where) return -1;
  double record[values];
  const size_t count = fread(record, sizeof(double), values, file);
  const auto finite = [](double value) { return std::isfinite(value); };
  if (count < 3 || !std::all_of(record, record + count, finite)) return 1;
  size_t next = 0;
  each_value(*where, [&](double& value) {
    if (next < count) value = record[next++];  // a broken end leaves the rest as it is
  });
  where->changed |= VIEW_RERENDER;
  if (where->current_renderer) where->current_renderer->changed |= RENDERER_CHANGED;
  ++where->playpos;
  return 0;
}

int posfile_skip(view* where, FILE* file, int n) {
  if (!where) return 0;
  const int result = fseeko(file, n * record_bytes, SEEK_CUR);
  where->playpos = static_cast<int32_t>((ftello(file) - header_bytes) / record_bytes);
  return result;
}

int posfile_stop(view* where) {
  if (!where || !where->position_file) return 1;
  fclose(std::exchange(where->position_file, nullptr));
  where->changed |= VIEW_RERENDER;
  where->playpos = 0;
  where->playdir = PLAY_STOPPED;
  return 0;
}

int posfile_isplaying(const view* where) {
  return where && where->position_file && where->playdir != PLAY_STOPPED;
}

void posfile_doplay(view* where) {
  if (!posfile_isplaying(where)) return;
  FILE* const file = where->position_file;
  const int direction = where->playdir;
  if (direction == PLAY_STEP_FORWARD || direction == PLAY_SHOW || direction == PLAY_STEP_BACKWARD) {
    where->playdir = PLAY_STOPPED;
  }
  switch (direction) {
    case PLAY_FAST_FORWARD:
      posfile_skip(where, file, 4);
      [[fallthrough]];
    case PLAY_FORWARD:
    case PLAY_STEP_FORWARD:
      if (posfile_load(where, file) != 0) where->playdir = PLAY_STOPPED;
      return;
    case PLAY_SHOW:
      if (posfile_load(where, file) == 0) posfile_skip(where, file, -1);
      return;
    case PLAY_BACKWARD:
    case PLAY_STEP_BACKWARD:
      // The file stands behind the record that shows.
      if (posfile_skip(where, file, -2) != 0) {
        where->playdir = PLAY_STOPPED;
      } else {
        posfile_load(where, file);
      }
      return;
    case PLAY_FAST_BACKWARD:
      if (posfile_skip(where, file, -6) != 0) {
        where->playdir = PLAY_BACKWARD;
      } else {
        posfile_load(where, file);
      }
      return;
    default:
      return;
  }
}
