#include "gui/event_loop.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "core/asker.h"
#include "core/bell.h"
#include "core/global_state.h"
#include "core/lock.h"
#include "core/log.h"
#include "core/main_thread.h"
#include "core/paths.h"
#include "core/timer.h"
#include "core/waitbar.h"
#include "gui/input_events.h"
#include "gui/recording.h"
#include "gui/widgets/widget.h"
#include "gui/window.h"
#include "language/command.h"
#include "language/connection.h"
#include "language/input_vars.h"
#include "language/session.h"
#include "language/sync.h"
#include "language/vars.h"
#include "view/position_file.h"
#include "view/render.h"
#include "view/turns.h"
#include "view/view.h"
#include "volume/volume_list.h"
#include "volume/volume_object.h"

namespace {

struct scheduled_command {
  std::string name;
  std::optional<std::string> args;
  bool quiet;
  bool owns_scope;
  schedule_callback done;
  void* cookie;
  var_scope* scope;
  session_ptr session;
};

std::mutex schedule_mutex;  // guards the list, is never held while a command runs
std::deque<scheduled_command> schedule;

std::mutex wake_mutex;
gg_stem* sleeper = nullptr;  // where the loop waits

std::optional<scheduled_command> next_scheduled() {
  const std::lock_guard guard(schedule_mutex);
  if (schedule.empty()) return std::nullopt;
  scheduled_command next = std::move(schedule.front());
  schedule.pop_front();
  return next;
}

void run(scheduled_command& command) {
  const command_turn turn;
  captured_replies replies;
  {
    const log_silence silence(command.quiet);
    scoped_context context;
    context.session = command.session;
    activeuser_set(command.session);
    context.reply = &replies;
    var_var_add_toscope_byref(context.scope, "widget", VAR_SCOPEPTR, command.scope);
    const varentry* const reason = command.scope ? var_var_find_inscope(command.scope, "reason") : nullptr;
    if (reason && reason->type == VAR_STRING) {
      zt_strncpy(global_event.cbtype, reason->as_string(), sizeof global_event.cbtype);
    }
    char* const args = command.args ? command.args->data() : nullptr;
    if (!command_do_actions(curview, command.name.c_str(), args, &context)) {
      tcp_sayerror(&context, REPLY_UNKNOWN, command.name.c_str());
    }
  }
  if (replies.capture.length > 0 && command.done) {
    command.done(command.cookie, replies.capture.data, replies.capture.length);
  }
  if (command.owns_scope) var_scope_destroy(command.scope);
}

// What is not wanted at once, in seconds since the last input or change.
constexpr double rest_before_full_render = 0.5;
constexpr double rest_before_resize = 1.5;
constexpr double longest_wait = 86400;
// Flights, and frames whose own handlers want the next one, run at this rate at most.
constexpr double animation_interval = 0.02;

double last_activity = 0;
double next_frame = 0;  // the earliest time, while an animation runs

// Who gives one command after the other shall not wait for a frame after each. So the frame begins when none
// has come for a moment; but the picture does not stay behind for long, and who wants to see it does not
// wait.
constexpr double moment = 0.002, longest_delay = 0.05;
struct {
  double first_wish = 0, until = 0;
  bool refused = false;  // somebody waits for the frame
} delay;

double frame_time() { return delay.refused ? next_frame : std::max(next_frame, delay.until); }

bool plays_by_itself(const view* shown) {
  return shown && (shown->autonavigate & 1 || posfile_isplaying(shown));
}

bool frame_wanted() { return view_render_wanted() || window_redraw_wanted(); }

void draw_again(view* shown) {
  if (shown) shown->changed |= VIEW_RERENDER;
}

// How long the wait for input may last.
double time_to_next_work() {
  const double now = timerSecsSinceStart();
  double wait = longest_wait;
  const auto at_most = [&](double seconds) { wait = std::clamp(seconds, 0.0, wait); };
  if (const double timer = MRTimersNextEventOffset(); timer >= 0) at_most(timer);
  if (const double progress = waitbar_news_due(); progress >= 0) at_most(progress);
  if (global_state.input_timeout >= 0) at_most(global_state.input_timeout);
  if (global_state.pending_work & PENDING_FULL_RENDER) at_most(last_activity + rest_before_full_render - now);
  if (global_state.pending_work & PENDING_RESIZE) at_most(last_activity + rest_before_resize - now);
  if (frame_wanted() || plays_by_itself(curview))
    at_most(frame_time() - now);
  else
    delay = {};  // the next wish has to wake the loop, however soon it comes
  if (widgets_callbacks_wait()) wait = 0;
  return wait;
}

// All others may run commands meanwhile.
void wait_for_work() {
  const double seconds = time_to_next_work();
  if (seconds <= 0) return;
  const timeval limit = {static_cast<time_t>(seconds), std::lround(std::fmod(seconds, 1) * 999999)};
  const command_lock_break others_run;
  giiEventPoll(input_stem(), ~0u, &limit);
}

int process_events() {
  int happened = 0;
  queued_event next;
  // Those that handlers make wait for the next pass, as scheduled commands do: two keys that inject each
  // other leave time for frames and clients.
  for (int left = std::atomic_ref(global_state.events_queued); left > 0 && input_dequeue(&next); --left) {
    if (next.event.any.type >= evKeyPress && next.event.any.type <= evPtrButtonRelease) {
      last_activity = timerSecsSinceStart();
    }
    const command_turn turn;
    happened += input_process(next);
    if (curview && curview->drawwhenflags & DRAW_EACH_EVENT) return happened + 1;
  }
  return happened;
}

// Some run scripts, as those of views do that got another size.
int run_callbacks() {
  const command_turn turn;
  return widgets_run_callbacks() + MRTimersRun();
}

// What waited until the user rests.
int do_pending_work() {
  const command_turn turn;
  const double rest = timerSecsSinceStart() - last_activity;
  int happened = 0;
  if (global_state.pending_work & PENDING_FULL_RENDER && rest >= rest_before_full_render) {
    view_mark_delayed_for_full_render(0);
    happened = 1;
  }
  if (global_state.pending_work & PENDING_RESIZE && rest >= rest_before_resize) {
    global_state.pending_work &= ~PENDING_RESIZE;
    window_resize_all();
    happened = 1;
  }
  return happened;
}

// Whoever watches the log learns that there are new lines.
void announce_log_lines() {
  static uint32_t file_lines = 0, memory_lines = 0;
  const auto announce = [](uint32_t& counter, uint32_t& seen) {
    const uint32_t now = std::atomic_ref(counter).load(std::memory_order_relaxed);  // any thread logs
    if (std::exchange(seen, now) != now) sync_send_field(&MRDebugConfig, &counter);
  };
  announce(MRDebugConfig.file_lines, file_lines);
  announce(MRDebugConfig.memory_lines, memory_lines);
}

void wake() {
  const std::lock_guard guard(wake_mutex);
  if (sleeper) giiWake(sleeper);
}

[[gnu::constructor]] void answer_for_main_thread() {
  main_thread = {wake, [] { input_collect(true); }, window_draw_progress};
}

}  // namespace

bell frame_drawn;

bool commands_left_work() {
  if (global_state.quit != -1 || plays_by_itself(curview)) return true;
  if (!frame_wanted()) return false;
  if (window_redraw_wanted()) return delay.refused = true;  // commands look for what is where in windows
  const double now = timerSecsSinceStart();
  const bool loop_will_look = now < delay.until;
  if (delay.first_wish == 0) delay.first_wish = now;
  delay.until = std::min(now + moment, delay.first_wish + longest_delay);
  return !loop_will_look;
}

int accept_input_init(const session_ptr& session) {
  input_open(session);
  last_activity = timerSecsSinceStart();
  const std::lock_guard guard(wake_mutex);
  sleeper = input_stem();
  return 0;
}

int accept_input_exit() {
  while (auto command = next_scheduled()) {
    if (command->owns_scope) var_scope_destroy(command->scope);
  }
  {
    const std::lock_guard guard(wake_mutex);
    sleeper = nullptr;
  }
  input_close();
  return 0;
}

int accept_input_schedule_command(const char* command, const char* args, unsigned quiet,
                                  unsigned destroy_scope, schedule_callback done, void* cookie,
                                  var_scope* scope, const session_ptr& session) {
  debug_printf(LOG_SYS_GGI_IN, LOG_SEV_JUNK, "Scheduling command %s:%s.\n", command, args ? args : "");
  scheduled_command entry{command,
                          args ? std::optional<std::string>(args) : std::nullopt,
                          (quiet & 1) != 0,
                          scope && (destroy_scope & 1),
                          done,
                          cookie,
                          scope,
                          session};
  {
    const std::lock_guard guard(schedule_mutex);
    schedule.push_back(std::move(entry));
  }
  wake_event_loop();
  return 0;
}

size_t accept_input_scheduled() {
  const std::lock_guard guard(schedule_mutex);
  return schedule.size();
}

static int run_pass(int wait) {
  if (command_lock().waiting() > 0) command_lock_break others_first;
  command_was_ran = 0;
  // Those that are scheduled meanwhile wait for the next pass, so that a command that schedules itself again
  // leaves time for frames and clients.
  for (size_t left = accept_input_scheduled(); left > 0; --left) {
    auto command = next_scheduled();
    if (!command) break;  // one that waited for input has run the others
    run(*command);
  }
  if (command_was_ran) return 1;
  announce_log_lines();
  if ((global_state.framenum & 0xffff) == 0) view_camera_normalize_all();

  int happened = run_callbacks();
  if (wait && !happened && std::atomic_ref(global_state.events_queued) == 0 && global_state.quit == -1) {
    wait_for_work();
    if (global_state.input_timeout >= 0) draw_again(curview);
    happened = MRTimersRun();
  }
  waitbar_draw_news();
  input_collect(false);
  happened += process_events() + do_pending_work() + view_bus_receive_all();
  if (timerSecsSinceStart() >= frame_time()) {
    if (plays_by_itself(curview)) draw_again(curview);
    happened += frame_wanted();
  }
  return command_was_ran ? 1 : happened;
}

// How many passes there were, and how many of them did something.
static struct { uint32_t all, busy; } passes;
static bell pass_done;

int accept_input(int wait) {
  const int result = run_pass(wait);
  ++passes.all;
  if (result) ++passes.busy;
  pass_done.ring();
  return result;
}

// How many frames are being drawn: their handlers may open dialogs, which need frames of their own.
static int open_frames = 0;

static void draw_frame() {
  struct open_frame {
    open_frame() { ++open_frames; }
    ~open_frame() { --open_frames; }
  } const frame;
  const command_turn turn;
  const double start = timerSecsSinceStart();
  delay = {};
  if (view_render_wanted()) last_activity = start;
  view_render();
  window_all_redraw_widgets();
  save_all_windows_and_views();
  frame_drawn.ring();
  next_frame = frame_wanted() || plays_by_itself(curview) ? start + animation_interval : 0;
}

int run_input_pass(bool wait) {
  if (on_main_thread()) {
    const int happened = accept_input(wait);
    const bool frame_due = frame_wanted() && timerSecsSinceStart() >= next_frame;
    if (frame_due && !open_frames) draw_frame();  // or the next pass would not wait
    return happened;
  }
  constexpr int look_after_client_ms = 200;
  bell_listener listener(&pass_done);
  const auto before = passes;
  while (global_state.quit == -1 && !nobody_waits()) {
    {
      const command_lock_break main_thread_works;
      wake_event_loop();
      listener.wait(-1, look_after_client_ms);
    }
    if (passes.busy != before.busy) return 1;
    if (!wait && passes.all != before.all) break;
  }
  return 0;
}

int acceptInputAndRedraw() {
  while (global_state.quit == -1 && !accept_input(1)) {
  }
  if (global_state.quit != -1) return 1;
  window_all_checkclose();
  draw_frame();
  return 0;
}

// Once the frame runs it holds the command lock: whoever takes that next comes after the frame.
void wait_for_due_frame() {
  using namespace std::chrono_literals;
  constexpr auto patience = 300ms;
  bell_listener listener(&frame_drawn);
  int before;
  {
    const command_guard guard(command_lock());
    if (!frame_wanted()) return;
    before = global_state.framenum;
    delay.refused = true;
  }
  wake_event_loop();
  const auto deadline = std::chrono::steady_clock::now() + patience;
  for (auto now = deadline - patience; now < deadline; now = std::chrono::steady_clock::now()) {
    listener.wait(-1, static_cast<int>((deadline - now) / 1ms) + 1);
    const command_guard guard(command_lock());
    if (global_state.framenum != before) return;
  }
}

bool on_main_thread() { return gettid() == getpid(); }

void draw_work_in_progress() {
  draw_again(curview);
  const kept_choice ours;
  if (!on_main_thread()) {
    const command_lock_break main_thread_draws;
    wait_for_due_frame();
    return;
  }
  view_render();
  window_all_redraw_widgets();
  frame_drawn.ring();
}

// Was the view drawn since then, and each layer with the volume that it shows now?
static bool is_up_to_date(const view& where) {
  if (where.changed & VIEW_RENDER_ONCE && frame_wanted()) return false;  // others were quicker than the frame
  for (const renderer_node* node = where.renderers; node; node = node->next) {
    const renderer& layer = *node->instance;
    if (!renderer_is_on(&layer) || !layer.vobject) continue;
    const voxelfield* const volume = renderer_get_defaultfield(&layer);
    if (!volume || get_volume_object_void(volume) != layer.vobject) return false;
  }
  return true;
}

// Layers may have volumes of their own.
static bool has_all_volumes(const view& where) {
  bool has_any = false;
  for (const renderer_node* node = where.renderers; node; node = node->next) {
    if (!renderer_is_on(node->instance)) continue;
    if (!renderer_get_defaultfield(node->instance)) return false;
    has_any = true;
  }
  return has_any;
}

view* draw_current_view() {
  if (command_turn::has_lost_its_volume() && curview && !has_all_volumes(*curview)) return nullptr;
  const std::string name = curview ? curview->name : "";
  const uint64_t volume = number_of_current_volume();
  for (int left = 50; left > 0 && curview; --left) {
    curview->changed |= VIEW_BEST_RENDER | VIEW_RENDER_ONCE;  // else it gets coarser when somebody acts
    draw_work_in_progress();
    if (!curview || curview->name != name || number_of_current_volume() != volume) return nullptr;
    if (is_up_to_date(*curview)) return curview;
  }
  return nullptr;
}

int input_check_escapes() {
  input_collect(true);
  return 0;
}
