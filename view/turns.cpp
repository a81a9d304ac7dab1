#include "view/turns.h"

#include <utility>

#include "language/sync.h"
#include "view/view.h"
#include "volume/volume_list.h"

static thread_local command_turn* innermost = nullptr;

static choice_of_objects current_objects() {
  const renderer* const layer = curview ? curview->current_renderer : nullptr;
  return {number_of_current_volume(), curview ? curview->name : "", layer ? layer->name : ""};
}

static void choose_view(const choice_of_objects& wanted) {
  view* const where = view_find_view_by_name(wanted.view.c_str());
  if (!where) return;
  if (where != curview) {
    view_set_current(where);
    currenderer = where->current_renderer;
    sync_send_indirect(reinterpret_cast<void**>(&curview));
    sync_send_indirect(reinterpret_cast<void**>(&currenderer));
  }
  const renderer* const layer = where->current_renderer;
  if (!layer || layer->name != wanted.renderer) view_renderer_set_current(where, wanted.renderer.c_str());
}

// What was chosen last, by whomever, and what was current when somebody looked for that. Under the command
// lock, and of use only while there are turns in which others ran, or that have a view of their own: each of
// these may work on something else.
static int interrupted = 0;
static choice_of_objects chosen, noticed;

static void notice_choice() {
  const choice_of_objects now = current_objects();
  // The volume behind one that has ended was chosen by nobody. If that was chosen last, all go on behind it.
  const bool choice_has_ended = now.volume && !get_voxelfield_with(chosen.volume);
  if (std::exchange(current_volume_was_chosen, false) || choice_has_ended) chosen.volume = now.volume;
  // Who chooses a layer in a view of his own does not choose that view for others.
  if (now.view != noticed.view || (now.renderer != noticed.renderer && now.view == chosen.view)) {
    chosen.view = now.view;
    chosen.renderer = now.renderer;
  }
  noticed = now;
}

static void go_to(const choice_of_objects& wanted) {
  if (wanted.volume != number_of_current_volume()) {
    choose_volume_or_none(wanted.volume);
    view_mark_all_for_rerender();
  }
  choose_view(wanted);
  noticed = current_objects();
}

static void go_to_chosen() {
  const voxelfield* const otherwise = curvoxelfield ? curvoxelfield : voxelfieldroot;
  if (!get_voxelfield_with(chosen.volume) && otherwise) chosen.volume = otherwise->number;
  go_to(chosen);
}

command_turn::command_turn() : outer_(std::exchange(innermost, this)) {}

command_turn::~command_turn() {
  innermost = outer_;
  if (!others_have_own_) return;
  notice_choice();
  go_to_chosen();
  --interrupted;
}

void command_turn::keep_choice_of_others() {
  if (!std::exchange(others_have_own_, true) && interrupted++ == 0) {
    chosen = noticed = current_objects();
    current_volume_was_chosen = false;
  }
  notice_choice();
}

void command_turn::work_in(const char* name) {
  const view* const wanted = view_find_view_by_name(name);
  if (!innermost || !wanted || wanted == curview) return;
  innermost->keep_choice_of_others();
  innermost->has_own_view_ = true;
  choose_view({0, name, wanted->current_renderer ? wanted->current_renderer->name : ""});
  noticed = current_objects();
}

void command_turn::note_chosen_view() {
  if (innermost && innermost->has_own_view_) noticed.view.clear();
}

bool command_turn::has_lost_its_volume() { return innermost && innermost->volume_ended_ && !curvoxelfield; }

kept_choice::kept_choice() : turn_(innermost) {
  if (!turn_) return;
  turn_->keep_choice_of_others();
  ours_ = noticed;
  if (!curvoxelfield) go_to_chosen();  // only this command has none
}

kept_choice::~kept_choice() {
  if (!turn_) return;
  notice_choice();
  go_to(ours_);
  if (ours_.volume && !curvoxelfield) turn_->volume_ended_ = true;
}
