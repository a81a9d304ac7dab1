#include "net/login_pace.h"

#include <netinet/in.h>

#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <thread>

#include "core/asker.h"

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

constexpr std::chrono::milliseconds pause_after_wrong = 500ms, longest_pause = 5s;
constexpr auto being_checked = steady_clock::time_point::max();

std::mutex mutex;
std::map<std::string, steady_clock::time_point> next_tries;  // by machine: from when on it may guess again

std::string machine_of(const sockaddr_storage& peer) {
  if (peer.ss_family != AF_INET6) {
    return {reinterpret_cast<const char*>(&reinterpret_cast<const sockaddr_in&>(peer).sin_addr), 4};
  }
  // One machine may have all addresses of its network.
  const in6_addr& address = reinterpret_cast<const sockaddr_in6&>(peer).sin6_addr;
  return {reinterpret_cast<const char*>(&address), IN6_IS_ADDR_V4MAPPED(&address) ? 16U : 8U};
}

enum class turn { taken, checked, paused };

turn take_turn(const std::string& machine) {
  const std::lock_guard guard(mutex);
  const auto now = steady_clock::now();
  std::erase_if(next_tries, [now](const auto& each) { return each.second <= now; });
  const auto [place, is_free] = next_tries.try_emplace(machine, being_checked);
  if (is_free) return turn::taken;
  return place->second == being_checked ? turn::checked : turn::paused;
}

// A guess, which counts as wrong until it turns out to be right.
class guess {
 public:
  explicit guess(std::string machine) : machine_(std::move(machine)) {}
  ~guess() {
    const std::lock_guard guard(mutex);
    next_tries[machine_] = steady_clock::now() + (right ? 0ms : pause_after_wrong);
  }
  guess(const guess&) = delete;
  guess& operator=(const guess&) = delete;

  bool right = false;

 private:
  std::string machine_;
};

}  // namespace

bool try_login(const sockaddr_storage& peer, const std::function<bool()>& is_right) {
  constexpr auto step = 20ms;
  const std::string machine = machine_of(peer);
  auto paused = 0ms;
  for (turn mine; (mine = take_turn(machine)) != turn::taken; std::this_thread::sleep_for(step)) {
    if (mine == turn::paused) paused += step;
    if (nobody_waits() || paused > longest_pause) return false;
  }
  guess next(machine);
  return next.right = is_right();
}
