#include "commands/command_call.h"

#include <algorithm>

#include "core/character_sets.h"
#include "core/global_state.h"
#include "core/tokenise.h"
#include "core/waitbar.h"
#include "language/reply.h"
#include "language/results.h"
#include "view/transforms.h"
#include "view/view.h"
#include "volume/linked_list.h"
#include "volume/sets.h"

template <class... Details>
int command_call::answer(int code, Details... details) {
  if (!answered_) tcp_sayerror(context_, code, details...);
  if (code >= REPLY_FORBIDDEN) unchanged();
  answered_ = true;
  return 0;
}

// Where the last picture of a view was seen from. Commands find it where its camera is now; afterwards
// scripts can tell again whether it was aimed since that picture.
struct command_call::view_as_drawn {
  view* where;
  vector3 pos = where->vpos, dir = where->vdir, right = where->vright, down = where->vdown;
  int frame = global_state.framenum;

  ~view_as_drawn() {
    if (frame != global_state.framenum || !view_exists(where)) return;
    where->vpos = pos;
    where->vdir = dir;
    where->vright = right;
    where->vdown = down;
  }
};

command_call::command_call(const cmdentry* row, cmd_context* context, char* args, const char* synopsis,
                           arguments need)
    : command_call(row, context, args) {
  this->synopsis(synopsis, need);
}

command_call::command_call(const cmdentry* row, cmd_context* context, char* args)
    : row_(row), context_(context), cursor_(args) {}

command_call::~command_call() { mark_changed(); }

void command_call::mark_changed() {
  for (extrafield* const field : changing_) extrafield_changed(field);
  if (changing_volume_) changing_volume_->changed |= VOLUME_CHANGED;
  for (view* each = changing_views_ ? viewroot : nullptr; each; each = each->next) {
    each->changed |= VIEW_RERENDER;
  }
  unchanged();
}

void command_call::changes(extrafield* field, voxelfield* volume) {
  changing_.push_back(field);
  changing_volume_ = volume;
}

void command_call::changes(extrafield* field) {
  const auto holds = [field](const voxelfield& volume) {
    return list_find(volume.fields, [field](const extrafield& each) { return &each == field; }) != nullptr;
  };
  const bool is_current = curvoxelfield && holds(*curvoxelfield);
  changes(field, is_current ? curvoxelfield : list_find(voxelfieldroot, holds));
  // Those of a view or of the program are drawn with any volume, but for buffers, which drawing fills.
  if (!changing_volume_ && extrafield_gettypesize(field->type) > 0) changes_views();
}

void command_call::changes_views() { changing_views_ = true; }

void command_call::unchanged() {
  changing_.clear();
  changing_volume_ = nullptr;
  changing_views_ = false;
}

void command_call::synopsis(const char* text, arguments need) {
  synopsis_ = text;
  if (cursor_ ? *cursor_ == '?' : need == required) usage();
}

char command_call::option(const char* letters, other_letters others) {
  if (answered_) return 0;
  const int letter = parse_getopt(&cursor_, letters);
  if (letter == '?' && others == refused) usage();
  return letter == '?' || letter < 0 ? 0 : static_cast<char>(letter);
}

std::optional<std::string> command_call::next_word(size_t limit) { return read_word(limit, nullptr); }

std::optional<std::string> command_call::next_text(size_t limit) { return read_word(limit, this); }

std::optional<std::string> command_call::read_word(size_t limit, const void* translatable) {
  if (answered_) return std::nullopt;
  char small[1024];  // loops in scripts read names all the time
  std::string large;
  char* buffer = small;
  if (limit >= sizeof small) {
    large.resize(limit + 1);
    buffer = large.data();
  }
  if (parse_getstring(&cursor_, buffer, static_cast<int>(limit + 1), translatable) != 0) return std::nullopt;
  return buffer;
}

std::string command_call::file(const char* what, size_t limit) { return name_on_disk(word(limit, what)); }

std::string command_call::word(size_t limit, const char* what) {
  ++parameter_;
  auto word = next_word(limit);
  if (!word) invalid(what);
  return word.value_or("");
}

template <class Value, int (*Read)(char**, Value*)>
Value command_call::number_in(Value lowest, Value highest, const char* what, std::optional<Value> absent) {
  ++parameter_;
  Value value{};
  if (answered_) return value;
  const int result = Read(&cursor_, &value);
  if (result == 1 && absent) return *absent;
  // Written so that it refuses what is not a number, too.
  if (result == 0 && value >= lowest && value <= highest) return value;
  invalid(what);
  return Value{};
}

uint32_t command_call::uint_in(uint32_t lowest, uint32_t highest, const char* what,
                               std::optional<uint32_t> absent) {
  return number_in<uint32_t, parse_getuint>(lowest, highest, what, absent);
}

int32_t command_call::int_in(int32_t lowest, int32_t highest, const char* what,
                             std::optional<int32_t> absent) {
  return number_in<int32_t, parse_getsint>(lowest, highest, what, absent);
}

double command_call::double_in(double lowest, double highest, const char* what,
                               std::optional<double> absent) {
  return number_in<double, parse_getdouble>(lowest, highest, what, absent);
}

char* command_call::rest() {
  if (answered_ || parse_skipwhitespace(&cursor_) != 0 || !*cursor_) return nullptr;
  return cursor_;
}

void command_call::need_end() {
  if (rest()) fail("Names with blanks need quotes.");
}

uint32_t command_call::scratch_set() {
  const uint32_t set = uint32_t{SET_SCRATCH} << class_sets_++;
  sets_zero(set);
  return set;
}

uint32_t command_call::class_set(const char* what, std::optional<uint32_t> absent) {
  ++parameter_;
  const uint32_t set = scratch_set();
  if (answered_ || parse_getset(&cursor_, set) == 0) return set;
  if (absent) {
    sets_copy(*absent, set);
  } else {
    invalid(what);
  }
  return set;
}

uint32_t command_call::class_set_or_all(const char* what) {
  if (answered_ || rest()) return class_set(what);
  const uint32_t set = scratch_set();
  ++parameter_;
  sets_all(set);
  return set;
}

void command_call::drop_protected(uint32_t set, const char* none) {
  if (answered_) return;
  sets_andnot(set, SET_PROTECTED, set);
  if (sets_number(set) == 0) forbid(none);
}

voxelfield* command_call::current_volume() {
  if (!curvoxelfield) answer(REPLY_NEED_VOLUME);
  return curvoxelfield;
}

extrafield* command_call::standard_field(const char* name, int type) {
  extrafield* const found = volume_getfield_checksize_defpath(name, type);
  if (!found) answer(*name == 'C' ? REPLY_NEED_CLASS : *name == 'D' ? REPLY_NEED_DEPTH : REPLY_NEED_GREY);
  return found;
}

void command_call::need(const voxel_range& range) {
  if (!range.volume) fail("Cannot determine voxelfield.");
}

void command_call::need_greys(const voxelfield* volume) {
  if (volume && (volume->type & VOL_WITHOUT_GREYS)) fail("There are no grey values.");
}

view* command_call::current_view() {
  if (!curview) {
    answer(REPLY_NEED_VIEW);
  } else {
    if (!drawn_) drawn_.reset(new view_as_drawn{curview});
    view_fromcamera(curview);
  }
  return curview;
}

renderer* command_call::current_renderer() {
  renderer* const current = curview ? curview->current_renderer : nullptr;
  if (!current) answer(REPLY_NEED_RENDERER);
  return current;
}

int command_call::usage() { return usage(synopsis_); }
int command_call::usage(const char* text) { return answer(REPLY_USAGE, row_->name, text); }
int command_call::fail(const char* text) { return answer(REPLY_ERROR, text); }
int command_call::forbid(const char* text) { return answer(REPLY_FORBIDDEN, text); }
int command_call::illegal() { return answer(REPLY_ILLEGAL); }
int command_call::invalid(const char* what) {
  return answer(REPLY_PARAMETER, parameter_ ? parameter_ : 1, what);
}
int command_call::ok() { return answer(REPLY_OK); }
int command_call::ok(const char* text) { return answer(REPLY_OK_TEXT, text); }
int command_call::elements(int count) { return answer(REPLY_ELEMENTS, count); }
int command_call::color(const uint16_t* rgb) { return answer(REPLY_COLOR, rgb); }

int command_call::voxels_changed(int64_t count) {
  if (answered_) return 0;
  if (count == 0 && operation_aborted()) return stopped();
  if (count == 0) unchanged();
  const auto shown = static_cast<int>(std::min<int64_t>(count, INT32_MAX));
  rc_set_int(context_, shown);
  return answer(REPLY_VOXELS, shown);
}

int command_call::counted(int64_t count) {
  if (answered_) return 0;
  rc_set_int(context_, static_cast<int>(std::min<int64_t>(count, INT32_MAX)));
  return ok();
}

int command_call::done(const char* text) {
  if (operation_aborted()) return stopped();
  return text ? ok(text) : ok();
}

int command_call::voxels_done(int64_t count) {
  return operation_aborted() ? stopped() : voxels_changed(count);
}

int command_call::stopped() {
  if (answered_) return 0;
  mark_changed();
  return fail("Stopped.");
}
