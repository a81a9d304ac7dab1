#include "net/remote_view.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "core/global_state.h"
#include "core/log.h"
#include "core/paths.h"
#include "gui/input_events.h"
#include "gui/window.h"
#include "language/input_vars.h"
#include "language/session.h"
#include "language/var_fields.h"
#include "net/remote_packets.h"
#include "net/remote_tiles.h"
#include "platform/shown_picture.h"

using steady = std::chrono::steady_clock;
using seconds = std::chrono::duration<double>;

namespace {

constexpr int log_system = LOG_SYS_MARIGOLD;
constexpr size_t spare_room = 127;         // of a datagram: a packet that leaves no more is full
constexpr size_t full_packet = 1 << 14;    // for reliable lines
constexpr unsigned most_unconfirmed = 24;  // of these, by a viewer that confirms though it need not
constexpr seconds longest_round{0.05};     // before newer pictures are looked at
constexpr double least_rate = 1000;        // bytes a second
constexpr double raise_factor = 1.05, raise_step = 0.01, lower_factor = 0.99;
constexpr std::chrono::milliseconds between_steps{20};  // down

struct viewer_settings {
  double rate = 0, maxrate = 0;  // bytes a second, for datagrams
  double burst = 0.1;            // seconds that may be sent at once
  int32_t fixed = 0;             // the rate stays
  int32_t mtu = 512;             // bytes of a datagram
  int32_t quality = 80, smoothing = 10;
  int32_t preview_quality = 20, preview_smoothing = 80;
};

struct tile_state {
  enum { nothing, on_its_way, there } state = nothing;
  uint64_t sum = 0;  // of what is there or on its way
  unsigned packet = 0;
  int tries = 0;
  steady::time_point due;  // for another try
};

// A coarse tile counts as another picture, so that a fine one follows.
uint64_t sum_of(uint64_t sum, bool coarse) { return coarse ? sum + 1 : sum; }

std::mutex mutex;  // guards all below, and the viewers
std::vector<viewer_handle> viewers;
struct background_thread : std::thread {
  using std::thread::operator=;
  ~background_thread() {
    if (joinable()) detach();  // the program ends without remote_view_exit
  }
} server;
bool ending = false;
struct {
  int pointer_x = 0, pointer_y = 0;
  bool previews = false;  // fine pictures are still to come
  double retransmit = 0, idletimeout = 0;
} now_valid;
std::atomic<bool> has_viewers = false;

}  // namespace

class viewer {
 public:
  session_ptr session;
  std::unique_ptr<viewer_line> line;  // null when it has gone
  delivery how;
  std::string host, wanted;  // the window's name

  // The window that it sees.
  std::string window;
  uint32_t origin = 0;
  std::shared_ptr<shown_picture> picture;

  viewer_settings settings;
  int width = 0, height = 0;
  bool knows_size = false;
  std::vector<tile_state> tiles;
  unsigned number = 34;    // of the last packet
  unsigned confirmed = 0;  // 0: it never did
  double bucket = 0;       // bytes that count as under way
  steady::time_point emptied = steady::now(), heard = steady::now(), lowered;
  std::vector<gii_event> held;  // how the keys and buttons that are down were pressed

  bool by_datagrams() const { return how == delivery::datagrams; }

  void look_at(const struct window& seen) {
    const uint32_t from = window_get_origin(&seen);
    window = seen.name;
    if (picture && origin == from) return;
    origin = from;
    picture = ggi_shown_picture(seen.visual);
    forget_tiles(0, 0, 0);
  }

  void forget_tiles(int new_width, int new_height, size_t count) {
    width = new_width;
    height = new_height;
    knows_size = false;
    tiles.assign(count, {});
  }

  // May something be sent? Empties the bucket by what went out since the last time.
  bool has_room() {
    if (!line->flush()) return false;
    if (!by_datagrams()) return !confirmed || ((number - confirmed) & 0xffff) <= most_unconfirmed;
    const auto now = steady::now();
    bucket = std::max(0.0, bucket - seconds(now - emptied).count() * settings.rate);
    emptied = now;
    return bucket <= settings.burst * settings.rate;
  }

  bool is_due(const tile_state& tile, uint64_t sum, bool coarse, steady::time_point now) const {
    if (tile.state == tile_state::nothing) return true;
    if (tile.sum != sum && !(coarse && tile.sum == sum_of(sum, true))) return true;
    return by_datagrams() && tile.state == tile_state::on_its_way && now >= tile.due;
  }

  std::string next_packet(std::string subpackets) {
    if (!knows_size) {
      std::string size;
      remote::put16(&size, width);
      remote::put16(&size, height);
      subpackets.insert(0, remote::subpacket(remote::resize, size));
      knows_size = !by_datagrams();
    }
    if ((++number & 0xffff) == 0) ++number;
    number &= 0xffff;
    return remote::packet(number, {reinterpret_cast<const char*>(session->id), sizeof session->id},
                          subpackets);
  }

  void confirm(unsigned packet) {
    heard = steady::now();
    confirmed = packet;
    bool found = false, at_once = true;
    for (tile_state& tile : tiles) {
      if (tile.state != tile_state::on_its_way || tile.packet != packet) continue;
      tile.state = tile_state::there;
      found = true;
      at_once &= tile.tries == 1;
    }
    if (!found) return;
    knows_size = true;  // each packet since the last change of size told it
    if (!at_once || settings.fixed) return;
    double& rate = settings.rate;
    rate = rate < settings.maxrate / 10 ? rate * raise_factor : rate + settings.maxrate * raise_step;
    rate = std::min(rate, settings.maxrate);
  }

  void lower_rate() {
    const auto now = steady::now();
    if (settings.fixed || now - lowered < between_steps) return;
    lowered = now;
    settings.rate = std::max(settings.rate * lower_factor, least_rate);
  }
};

// ---- Sending ----

namespace {

// Tiles of one picture for one viewer.
struct batch {
  tile_quality how;
  bool coarse = false;
  size_t full = 0;  // bytes
  std::vector<int> tiles;
};

std::optional<batch> choose_tiles(viewer& who, const tiled_picture& picture, const std::vector<int>& order) {
  constexpr size_t most_tiles = 512;
  const std::lock_guard guard(mutex);
  if (!who.line || !who.has_room()) return std::nullopt;
  const std::vector<uint64_t>& sums = picture.sums();
  if (who.width != picture.width() || who.height != picture.height()) {
    who.forget_tiles(picture.width(), picture.height(), sums.size());
  }
  batch next;
  next.coarse = now_valid.previews;
  const viewer_settings& wanted = who.settings;
  next.how = next.coarse ? tile_quality{wanted.preview_quality, wanted.preview_smoothing, true}
                         : tile_quality{wanted.quality, wanted.smoothing, who.by_datagrams()};
  next.coarse &= next.how.quality < 100;
  next.full = who.by_datagrams() ? wanted.mtu - spare_room : full_packet;
  const auto now = steady::now();
  for (const int tile : order) {
    if (who.is_due(who.tiles[tile], sums[tile], next.coarse, now)) next.tiles.push_back(tile);
    if (next.tiles.size() == most_tiles) break;
  }
  if (next.tiles.empty()) return std::nullopt;
  return next;
}

// False when there was nothing to send, or no room for it.
bool send_packet(viewer& who, tiled_picture* picture, const std::vector<int>& order) {
  std::optional<batch> next = choose_tiles(who, *picture, order);
  if (!next) return false;
  std::string subpackets;
  size_t count = 0;
  while (count < next->tiles.size() && remote::header_bytes + subpackets.size() < next->full) {
    const std::span<const int> wanted(next->tiles);
    // By datagrams it may take long until the next ones are due.
    subpackets +=
        picture->encoded(wanted.subspan(count, who.by_datagrams() ? 1 : wanted.size() - count), next->how);
    ++count;
  }
  next->tiles.resize(count);

  const std::lock_guard guard(mutex);
  if (!who.line || who.tiles.size() != picture->sums().size()) return false;
  const std::string packet = who.next_packet(subpackets);
  const auto now = steady::now();
  bool late = false;
  for (const int tile : next->tiles) {
    const uint64_t sum = sum_of(picture->sums()[tile], next->coarse);
    const tile_state before = who.tiles[tile];
    const bool again = before.state == tile_state::on_its_way && before.sum == sum;
    late |= again;
    const int tries = again ? before.tries + 1 : 1;
    const seconds patience(now_valid.retransmit + (tries - 1) * double(packet.size()) / who.settings.rate);
    who.tiles[tile] = {tile_state::on_its_way, sum, who.number, tries,
                       now + std::chrono::duration_cast<steady::duration>(patience)};
  }
  if (late) who.lower_rate();
  who.bucket += static_cast<double>(packet.size());
  who.line->send(packet, who.window, who.settings.mtu);
  return true;
}

void say_goodbye(viewer& who) {
  who.line->send(who.next_packet(remote::subpacket(remote::shutdown, {})), who.window, who.settings.mtu);
}

// Releases what a viewer held down, or its Shift key would stay pressed for everybody.
void release_keys(const viewer& who) {
  for (const gii_event& pressed : who.held) {
    queued_event release = {pressed, who.session};
    release.event.any.type = pressed.any.type == evKeyPress ? evKeyRelease : evPtrButtonRelease;
    accept_input_enqueue_event(&release);
  }
}

// What the thread waits for besides pictures and viewers.
struct pause {
  std::vector<int> full_sockets;
  double time = -1;  // seconds; below 0 for ever

  void at_most(double limit) { time = time < 0 ? std::max(limit, 0.0) : std::clamp(limit, 0.0, time); }
  int milliseconds() const { return time < 0 ? -1 : static_cast<int>(time * 1000) + 1; }
};

// The mutex is held.
void add_reasons(viewer& who, pause* wait) {
  const bool room = who.has_room();
  if (!who.by_datagrams()) {
    if (!who.line->flush()) wait->full_sockets.push_back(who.line->socket());
    return;
  }
  const auto now = steady::now();
  wait->at_most(now_valid.idletimeout - seconds(now - who.heard).count());
  const double filled = room ? 0 : who.bucket / who.settings.rate - who.settings.burst;
  if (!room) wait->at_most(filled);
  for (const tile_state& tile : who.tiles) {
    if (tile.state != tile_state::on_its_way) continue;
    wait->at_most(std::max(filled, seconds(tile.due - now).count()));
  }
}

class sender {
 public:
  // One round for all viewers; how long to wait for the next.
  pause serve(const std::vector<viewer_handle>& all) {
    const auto start = steady::now();
    std::vector<std::pair<viewer*, on_air*>> seen;
    std::map<std::shared_ptr<shown_picture>, on_air> before;  // what nobody sees any more goes with it
    before.swap(pictures_);
    for (const viewer_handle& who : all) {
      std::shared_ptr<shown_picture> picture;
      int x, y;
      {
        const std::lock_guard guard(mutex);
        picture = who->picture;
        x = now_valid.pointer_x;
        y = now_valid.pointer_y;
      }
      if (!picture) continue;
      if (auto known = before.extract(picture)) pictures_.insert(std::move(known));
      on_air& shown = pictures_.try_emplace(picture, picture).first->second;
      shown.tiles.update();
      shown.order = shown.tiles.nearest_first(x, y);
      seen.emplace_back(who.get(), &shown);
    }
    before.clear();
    bool sent;
    do {
      sent = false;
      for (const auto& [who, shown] : seen) sent |= send_packet(*who, &shown->tiles, shown->order);
    } while (sent && steady::now() - start < longest_round);

    pause wait;
    if (sent) wait.at_most(0);
    const std::lock_guard guard(mutex);
    for (const viewer_handle& who : all) {
      if (who->line) add_reasons(*who, &wait);
    }
    return wait;
  }

 private:
  struct on_air {
    tiled_picture tiles;
    std::vector<int> order;
    explicit on_air(std::shared_ptr<shown_picture> source) : tiles(std::move(source)) {}
  };
  std::map<std::shared_ptr<shown_picture>, on_air> pictures_;
};

// Those whom it is time to serve; the ones that were silent for too long go.
std::vector<viewer_handle> present_viewers() {
  std::vector<viewer_handle> present, gone;
  {
    const std::lock_guard guard(mutex);
    for (const viewer_handle& who : viewers) {
      const seconds silence = steady::now() - who->heard;
      const bool lost = who->by_datagrams() && silence.count() > now_valid.idletimeout;
      if (lost) say_goodbye(*who);
      (lost ? gone : present).push_back(who);
    }
  }
  for (const viewer_handle& who : gone) remote_viewer_remove(who);
  return present;
}

void serve_viewers(const std::unique_ptr<bell_listener>& listener) {
  sender all;
  for (;;) {
    {
      const std::lock_guard guard(mutex);
      if (ending) return;
    }
    pause wait;
    try {
      wait = all.serve(present_viewers());
    } catch (const std::exception& problem) {
      debug_printf(log_system, LOG_SEV_ERROR, "Marigold: %s\n", problem.what());
      wait.at_most(1);
    }
    listener->wait(wait.full_sockets, wait.milliseconds());
  }
}

}  // namespace

// ---- What the rest of the program tells the viewers, and scripts may see of them ----

namespace {

// A viewer's settings as variables. Guarded by the command lock.
struct viewer_record {
  std::weak_ptr<viewer> who;
  viewer_settings settings;
  char host[64] = "", window[32] = "", user[32] = "";
};
std::map<int, viewer_record> records;

void settings_written(varentry* entry) {
  const auto* const record = static_cast<const viewer_record*>(entry->funcarg);
  const viewer_handle who = record->who.lock();
  if (!who) return;
  const std::lock_guard guard(mutex);
  const double rate = who->settings.rate;  // newer than the record's
  who->settings = record->settings;
  if (entry->value != &record->settings.rate) who->settings.rate = rate;
  who->settings.rate = std::min(who->settings.rate, who->settings.maxrate);
}

var_scope* record_array() {
  const varentry* const global = rootscope ? var_var_find_inscope(rootscope, "global") : nullptr;
  const varentry* const holder = global ? var_var_find_inscope(global->as_scope(), "marigold") : nullptr;
  if (!holder) return nullptr;
  const varentry* array = var_var_find_inscope(holder->as_scope(), "client");
  if (!array) array = var_add_array(holder->as_scope(), "client");
  return array ? array->as_scope() : nullptr;
}

void publish(var_scope* array, int number, viewer_record* record) {
  varentry* const entry = var_add_struct(array, var_number_name(number));
  if (!entry) return;
  const auto within = [record](double minimum, double maximum) {
    return var_hooks{.notify = settings_written, .owner = record, .minimum = minimum, .maximum = maximum};
  };
  viewer_settings& s = record->settings;
  const var_hooks fixed_text = {.check = var_readonly};
  const var_field fields[] = {
      {"host", record->host, fixed_text},
      {"window", record->window, fixed_text},
      {"user", record->user, fixed_text},
      {"rate", s.rate, within(least_rate, 1e10)},
      {"maxrate", s.maxrate, within(least_rate, 1e10)},
      {"burst", s.burst, within(0.001, 10)},
      {"fixed", s.fixed, within(0, 1)},
      {"mtu", s.mtu, within(512, 20480)},
      {"quality", s.quality, within(1, 100)},
      {"smoothing", s.smoothing, within(0, 100)},
      {"preview.quality", s.preview_quality, within(1, 100)},
      {"preview.smoothing", s.preview_smoothing, within(0, 100)},
  };
  publish_fields(entry->as_scope(), fields);
}

// A record for each viewer, with its present rate.
void update_records(const std::vector<viewer_handle>& all) {
  var_scope* const array = record_array();
  if (!array) return;
  std::erase_if(records, [&](auto& each) {
    const viewer_handle who = each.second.who.lock();
    if (who && std::ranges::find(all, who) != all.end()) return false;
    var_var_destroy_inscope(array,
                            var_var_find_inscope(array, var_number_name(each.first)));  // if it is left
    return true;
  });
  for (const viewer_handle& who : all) {
    auto found = std::ranges::find_if(records, [&](auto& each) { return each.second.who.lock() == who; });
    if (found == records.end()) {
      int number = 0;
      while (records.contains(number)) ++number;
      found = records.try_emplace(number).first;
      found->second.who = who;
      publish(array, number, &found->second);
    }
    viewer_record& record = found->second;
    const std::lock_guard guard(mutex);
    record.settings = who->settings;
    zt_strncpy(record.host, who->host.c_str(), sizeof record.host);
    zt_strncpy(record.window, who->window.c_str(), sizeof record.window);
    zt_strncpy(record.user, who->session->user, sizeof record.user);
  }
}

// The window that a viewer is to see: its own one, but a dialog that waits for an answer before all others.
const window* window_for(viewer* who) {
  if (const window* const modal = window_get_modal(); modal && modal->visual) return modal;
  const window* own = window_find_by_name(who->wanted.c_str());
  if (!own) own = window_find_by_origin(who->origin);  // it has got another name
  if (!own) own = window_get_current();
  if (!own) own = windowroot;
  if (!own || !own->visual) return nullptr;
  who->wanted = own->name;
  return own;
}

// Under the command lock.
void follow_windows() {
  if (!has_viewers && records.empty()) return;
  std::vector<viewer_handle> all;
  bool changed = false;
  {
    const std::lock_guard guard(mutex);
    all = viewers;
    const bool previews = global_state.pending_work & PENDING_FULL_RENDER;
    changed = previews != now_valid.previews;
    // Coordinates may be unknown.
    const auto place = [](int coordinate) { return std::clamp(coordinate, 0, ggi_largest_size); };
    now_valid = {place(input_mousestate.absolute.x), place(input_mousestate.absolute.y), previews,
                 global_state.remote_view.retransmit, global_state.remote_view.idletimeout};
    for (const viewer_handle& who : all) {
      const std::shared_ptr<shown_picture> before = who->picture;
      if (const window* const seen = window_for(who.get())) who->look_at(*seen);
      changed |= who->picture != before;
    }
  }
  if (changed) picture_flushed.ring();
  update_records(all);
}

[[gnu::constructor]] void watch_windows() { window_watcher.changed = follow_windows; }

}  // namespace

// ---- Viewers come, act and go ----

viewer_handle remote_viewer_add(const session_ptr& session, std::unique_ptr<viewer_line> line, delivery how,
                                const std::string& host, const std::string& window) {
  if (!session || !(session->flags & SESSION_VIEW)) return nullptr;
  debug_printf(log_system, LOG_SEV_INFO, "Marigold: Adding connection for session of %s from %s.\n",
               session->user, host.c_str());
  auto who = std::make_shared<viewer>();
  who->session = session;
  who->line = std::move(line);
  who->how = how;
  who->host = host;
  who->wanted = window;
  if (how == delivery::reliable) who->settings.smoothing = 0;  // saves half the time and few bytes
  who->settings.maxrate = std::max(global_state.remote_view.maxrate, least_rate);
  who->settings.rate = std::clamp(global_state.remote_view.defaultrate, least_rate, who->settings.maxrate);
  {
    const std::lock_guard guard(mutex);
    if (ending) return nullptr;
    // Made here, where it matters to this viewer alone when there is no descriptor left for it.
    if (!server.joinable())
      server = std::thread(serve_viewers, std::make_unique<bell_listener>(&picture_flushed));
    viewers.push_back(who);
    has_viewers = true;
  }
  follow_windows();
  return who;
}

void remote_viewer_remove(const viewer_handle& who) {
  {
    const std::lock_guard guard(mutex);
    if (!who || std::erase(viewers, who) == 0) return;
    who->line.reset();
    who->picture.reset();
    has_viewers = !viewers.empty();
  }
  release_keys(*who);
  picture_flushed.ring();
}

void remote_viewer_confirm(const viewer_handle& who, unsigned packet) {
  {
    const std::lock_guard guard(mutex);
    who->confirm(packet);
  }
  picture_flushed.ring();
}

void remote_viewer_write(const viewer_handle& who, std::string_view bytes) {
  const std::lock_guard guard(mutex);
  if (who->line) who->line->write(bytes);
}

namespace {

// An event of the window that the viewer sees; of no type when the subpacket is none.
gii_event input_event(unsigned type, std::string_view content, uint32_t origin) {
  static constexpr struct {
    unsigned packet;
    gii_event_type event;
    size_t bytes;
  } kinds[] = {
      {remote::key_press, evKeyPress, 16},
      {remote::key_repeat, evKeyRepeat, 16},
      {remote::key_release, evKeyRelease, 16},
      {remote::button_press, evPtrButtonPress, 4},
      {remote::button_release, evPtrButtonRelease, 4},
      {remote::pointer_relative, evPtrRelative, 16},
      {remote::pointer_absolute, evPtrAbsolute, 16},
  };
  for (const auto& kind : kinds) {
    if (kind.packet != type || content.size() < kind.bytes) continue;
    gii_event event = gii_new_event(kind.event, origin);
    // All that follows the common part is numbers of four bytes, in the same order.
    for (size_t i = 0; i < kind.bytes; i += 4) {
      const uint32_t value = remote::get32(content, i);
      std::copy_n(reinterpret_cast<const uint8_t*>(&value), 4, event.bytes + sizeof event.any + i);
    }
    return event;
  }
  return gii_new_event(evNothing, origin);
}

bool same_key(const gii_event& a, const gii_event& b) {
  const bool keys = a.any.type == evKeyPress || a.any.type == evKeyRelease;
  return keys ? a.key.button == b.key.button && a.key.label == b.key.label
              : a.button.button == b.button.button;
}

// The mutex is held.
void remember_held(viewer& who, const gii_event& event) {
  constexpr size_t most_held = 64;
  const bool press = event.any.type == evKeyPress || event.any.type == evPtrButtonPress;
  if (!press && event.any.type != evKeyRelease && event.any.type != evPtrButtonRelease) return;
  const gii_event_type pressed =
      event.any.type == evKeyPress || event.any.type == evKeyRelease ? evKeyPress : evPtrButtonPress;
  std::erase_if(who.held,
                [&](const gii_event& each) { return each.any.type == pressed && same_key(each, event); });
  if (press && who.held.size() < most_held) who.held.push_back(event);
}

void take_input(viewer& who, unsigned type, std::string_view content) {
  if (!(who.session->flags & SESSION_INPUT)) return;
  queued_event next;
  {
    const std::lock_guard guard(mutex);
    next = {input_event(type, content, who.origin), who.session, true};
    if (next.event.any.type == evNothing || !who.line || !who.picture) return;
    remember_held(who, next.event);
  }
  if (accept_input_enqueue_event(&next) != 0) {
    debug_printf(log_system, LOG_SEV_WARNING, "Marigold: Event queue full.\n");
  }
}

}  // namespace

void remote_viewer_packet(const viewer_handle& who, std::string_view packet) {
  {
    const std::lock_guard guard(mutex);
    who->heard = steady::now();
  }
  const bool sound = remote::each_subpacket(packet, [&](unsigned type, std::string_view content) {
    if (type != remote::confirmation) return take_input(*who, type, content);
    const size_t listed = content.size() < 2 ? 0 : remote::get16(content, 0);
    for (size_t i = 1; i <= listed && 2 * i + 2 <= content.size(); ++i) {
      remote_viewer_confirm(who, remote::get16(content, 2 * i));
    }
  });
  static once_a_second due;
  if (!sound && due()) debug_printf(log_system, LOG_SEV_ERROR, "Marigold: Broken packet.\n");
}

int remote_view_call_url(const std::string& window, const std::string& target, const std::string& url) {
  std::string content = target.substr(0, remote::target_bytes - 1);
  content.resize(remote::target_bytes);
  content.append(url).push_back(0);
  const std::lock_guard guard(mutex);
  int count = 0;
  for (const viewer_handle& who : viewers) {
    if (!window.empty() && who->window != window) continue;
    who->line->send(who->next_packet(remote::subpacket(remote::call_url, content)), who->window,
                    who->settings.mtu);
    ++count;
  }
  return count;
}

void remote_view_exit() {
  {
    const std::lock_guard guard(mutex);
    ending = true;
    for (const viewer_handle& who : viewers) say_goodbye(*who);
  }
  picture_flushed.ring();
  if (server.joinable()) server.join();
  window_watcher.changed = nullptr;
}
