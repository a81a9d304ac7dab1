// Whose turn it is: what commands work on when they name nothing else.
//
// The current volume, the current view and its renderer are the same for everybody. A command that lets
// others run in its midst finds its own again when it goes on: else it would answer for another patient, or
// mark him. When it has ended, those count that were chosen last.
//
//   const command_turn turn;     // for the life of a command that came from outside, or of a frame
//   ...
//   const kept_choice ours;      // in its midst
//   const command_lock_break others_run;
#pragma once

#include <cstdint>
#include <string>

#include "core/export.h"

struct choice_of_objects {
  uint64_t volume = 0;
  std::string view, renderer;
};

class ZT_API_CLASS command_turn {
 public:
  command_turn();
  ~command_turn();
  command_turn(const command_turn&) = delete;
  command_turn& operator=(const command_turn&) = delete;

  // What is left of this thread's command works in that view. It is not chosen for others by that: their own
  // is the current one again when the turn has ended, unless the command chooses a view.
  static void work_in(const char* view);
  // To call when a command has chosen a view, perhaps the current one.
  static void note_chosen_view();

  // Have others ended the volume of this thread's command, and it has chosen no other one since?
  static bool has_lost_its_volume();

 private:
  friend class kept_choice;
  void keep_choice_of_others();

  command_turn* const outer_;
  bool others_have_own_ = false;  // choice, which counts when the turn has ended
  bool has_own_view_ = false;
  bool volume_ended_ = false;
};

// Does nothing outside of a turn. A volume that has ended meanwhile leaves the command none.
class ZT_API_CLASS kept_choice {
 public:
  kept_choice();
  ~kept_choice();
  kept_choice(const kept_choice&) = delete;
  kept_choice& operator=(const kept_choice&) = delete;

 private:
  command_turn* const turn_;
  choice_of_objects ours_;
};
