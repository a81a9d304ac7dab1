// The tiles of a Deep Zoom picture: those that were needed last stay in memory, the others are fetched when a
// frame asks for them.
#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <tuple>
#include <vector>

#include "images/colorframe.h"
#include "modules/renderer/deepzoom/descriptor.h"
#include "modules/renderer_common/fetchers.h"

// Writes what is at an address. Gives up after a while when nobody answers.
std::vector<std::string> fetch_command(const std::string& address);

using shared_picture = std::shared_ptr<const ggi_colorframe>;

class pyramid : public std::enable_shared_from_this<pyramid> {
 public:
  // `news` is called by the loaders when a tile has come.
  pyramid(std::string uri, dz_descriptor description, fetchers* threads,
          std::function<void(const pyramid&)> news)
      : about(std::move(description)), uri_(std::move(uri)), threads_(*threads), news_(std::move(news)) {}

  const dz_descriptor about;

  // Before the frame of a view of that size.
  void begin_frame(int width, int height);
  // Null as long as the tile is not there, or when it cannot be had. Any thread.
  shared_picture find(int level, int column, int row);
  void stop();

 private:
  static constexpr int loaders = 8;
  enum tile_state { EMPTY, WAITS, LOADS, DONE };
  struct tile {
    int level = -1, column = -1, row = -1;
    tile_state state = EMPTY;
    shared_picture picture;
    uint64_t frame = 0;  // that last asked for it

    std::tuple<int, int, int> key() const { return {level, column, row}; }
  };

  tile* make_room();
  void start_loader();
  void load_tiles(program_chain* programs);
  tile* next_to_load();
  shared_picture load(program_chain* programs, const tile& which) const;

  const std::string uri_;
  fetchers& threads_;
  const std::function<void(const pyramid&)> news_;

  std::mutex mutex_;  // guards all that follows
  std::vector<std::unique_ptr<tile>> tiles_;
  std::map<std::tuple<int, int, int>, tile*> by_place_;
  size_t next_ = 0;  // to be replaced
  uint64_t frame_ = 0;
  bool stopped_ = false;
  std::array<program_chain, loaders> programs_;
  std::array<bool, loaders> busy_ = {};
};

// Gives the colours of one row of pixels.
class tile_reader {
 public:
  // `coarser`: how many levels below the top one the view needs.
  tile_reader(pyramid* from, int coarser) : from_(*from), coarser_(coarser) {}

  const ggi_color* operator()(int x, int y);

 private:
  struct found {
    int column = -1, row = -1;
    shared_picture picture;
  };
  pyramid& from_;
  const int coarser_;
  std::array<found, dz_descriptor::levels> last_;  // of each level
};
