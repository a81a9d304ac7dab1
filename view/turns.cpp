#include "view/turns.h"

#include <tuple>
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

static void choose(const choice_of_objects& wanted) {
  if (wanted.volume != number_of_current_volume()) {
    choose_volume_or_none(wanted.volume);
    view_mark_all_for_rerender();
  }
  choose_view(wanted);
}

command_turn::command_turn() : outer_(std::exchange(innermost, this)) {}

command_turn::~command_turn() {
  innermost = outer_;
  if (!choices_) return;
  notice_changes(OURS);
  uint64_t& volume = choices_->last.volume;
  const voxelfield* const otherwise = curvoxelfield ? curvoxelfield : voxelfieldroot;
  if (!get_voxelfield_with(volume) && otherwise) volume = otherwise->number;
  choose(choices_->last);
}

// What is another one than before was chosen since then. But when a command ends its volume, the one behind
// that becomes the current one, which nobody has chosen.
void command_turn::notice_changes(chosen_by whom) {
  const choice_of_objects now = current_objects();
  if (!choices_) choices_ = {now, now};
  auto& [own, last] = *choices_;
  const bool was_ended = whom == OURS && own.volume != 0 && !get_voxelfield_with(own.volume);
  if (now.volume != own.volume && !was_ended) last.volume = now.volume;
  if (std::tie(now.view, now.renderer) != std::tie(own.view, own.renderer)) {
    last.view = now.view;
    last.renderer = now.renderer;
  }
  own = now;
}

kept_choice::kept_choice() : turn_(innermost) {
  if (turn_) turn_->notice_changes(command_turn::OURS);
}

kept_choice::~kept_choice() {
  if (!turn_) return;
  const choice_of_objects ours = turn_->choices_->own;
  turn_->notice_changes(command_turn::OTHERS);
  choose(ours);
  turn_->choices_->own = current_objects();
}
