// Reads the arguments of one command and answers for it when they do not fit.
//
// A handler makes one call object, reads its arguments in the order in which the command answers for them and
// goes on when nothing was `answered()`. The first need that fails sends its reply; what is read afterwards
// does nothing and yields an empty value.
//
//   int cmd_paint(cmdentry* row, cmd_context* context, char* args) {
//     command_call call(row, context, args, "([-f] color [width])");       // "?" or nothing: 501
//     view* const canvas = call.current_view();                            // 555
//     bool filled = false;
//     while (const char option = call.option("f")) filled = option == 'f';  // another letter: 501
//     ggi_color color;
//     call.read("color", parse_getcolor, &color);                          // 506, parameter 1
//     const uint32_t width = call.uint_in(1, 9, "width=1..9", 1);          // 506, parameter 2
//     if (call.answered()) return 0;
//     paint(canvas, color, filled ? 0 : width);
//     return call.ok();                                                    // 301
//   }
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "language/command.h"
#include "volume/voxels.h"

struct renderer;

class ZT_API_CLASS command_call {
 public:
  enum arguments { required, optional };

  // An argument text that begins with "?" is answered with the synopsis; so is none at all, if the command
  // needs some.
  command_call(const cmdentry* row, cmd_context* context, char* args, const char* synopsis,
               arguments need = required);
  // For commands that ask for something else first, such as a field: they give their synopsis() after it.
  command_call(const cmdentry* row, cmd_context* context, char* args);
  void synopsis(const char* text, arguments need = required);
  // Marks as changed what the command writes, however it ends. Not after an error, for which a command looks
  // before it writes, nor after voxels_changed(0).
  ~command_call();
  command_call(const command_call&) = delete;
  command_call& operator=(const command_call&) = delete;

  bool answered() const { return answered_; }
  cmd_context* context() const { return context_; }

  // The letter of the next option, 0 behind the last one. Any other letter is answered with the synopsis, or
  // ends the options, so that a negative number may follow.
  enum other_letters { refused, end_options };
  char option(const char* letters, other_letters others = refused);

  // Parameters, numbered as they are read. One that is missing or does not fit is answered with its number
  // and `what`, unless there is a default and nothing is left to read.
  void number_from(int parameter) { parameter_ = parameter - 1; }  // the number of the next one
  std::string word(size_t limit, const char* what);
  std::string file(const char* what, size_t limit = 1023);  // its name as the disk has it
  uint32_t uint_in(uint32_t lowest, uint32_t highest, const char* what, std::optional<uint32_t> absent = {});
  int32_t int_in(int32_t lowest, int32_t highest, const char* what, std::optional<int32_t> absent = {});
  double double_in(double lowest, double highest, const char* what, std::optional<double> absent = {});
  // A parameter in any other form that core/tokenise.h or object_references.h has a reader for.
  template <class... Out>
  void read(const char* what, int (*reader)(char**, Out...), std::type_identity_t<Out>... out) {
    ++parameter_;
    if (!answered_ && reader(&cursor_, out...) != 0) invalid(what);
  }

  // For parameters that may be left out: the first one that is missing or unreadable ends the list, and all
  // that are read like this from then on keep their values. True for those that were read.
  //   call.optional_read(parse_getdouble, &tolerance);
  //   call.optional_read(parse_getsint, &steps);
  template <class... Out>
  bool optional_read(int (*reader)(char**, Out...), std::type_identity_t<Out>... out) {
    ++parameter_;
    list_ended_ = list_ended_ || answered_ || reader(&cursor_, out...) != 0;
    return !list_ended_;
  }

  // A parameter that lists classes, such as "1-3,7". It fills a scratch set of its own, whose mask comes
  // back. With `absent` the classes of those sets stand in for a list that is missing or malformed.
  uint32_t class_set(const char* what, std::optional<uint32_t> absent = {});
  uint32_t class_set_or_all(const char* what);  // all classes when nothing is left to read
  uint32_t scratch_set();                       // one more, which is empty
  // Takes the protected classes out; 403 with the text when none is left.
  void drop_protected(uint32_t set, const char* none = "No classes in input set.");

  // What the command works on. Null when there is none, which is answered.
  view* current_view();          // 555
  renderer* current_renderer();  // 560, that of the current view
  voxelfield* current_volume();  // 570
  // The first 3-D block of "Norm", "Class" or "Depth" of the current volume, or of the view's own field of
  // that name: 552, 550, 551. One that can be written is marked when the command has changed it.
  template <class T>
  voxels<T> field(const char* name) {
    extrafield* const found = standard_field(name, element_type_of<T>);
    if (!found) return {};
    if (!std::is_const_v<T>) changes(found, curvoxelfield);
    return first_block<T>(*found);
  }
  void need(const voxel_range& range);  // 504
  // For what computes with grey values, which volumes of colours and of directions do not have: 504.
  void need_greys(const voxelfield* volume);
  extrafield* standard_field(const char* name, int type);
  // The command writes this field and its volume from now on; or it has not written anything after all.
  void changes(extrafield* field, voxelfield* volume);
  void changes(extrafield* field);  // wherever it lies: whoever draws it sees the change
  void changes_views();             // all of them
  void unchanged();
  void mark_changed();  // what it has written so far, at once

  // A word if there is one of at most `limit` characters; answers nothing.
  std::optional<std::string> next_word(size_t limit);
  // The same for a text to show, which the message catalogue may translate.
  std::optional<std::string> next_text(size_t limit);
  // All that is left, from its first character that is no white space; null when nothing is.
  char* rest();
  // Behind the name of a file to write: with a blank and without quotes it would be that of another file.
  void need_end();
  // For readers that this class has no method for.
  char** cursor() { return &cursor_; }

  // Answers. All return 0, for `return call.fail(...)`.
  int usage();                        // 501 with the synopsis
  int usage(const char* text);        // 501 with another one
  int fail(const char* text);         // 504
  int forbid(const char* text);       // 403
  int illegal();                      // 503
  int invalid(const char* what);      // 506 for the parameter read last
  int ok();                           // 301
  int ok(const char* text);           // 303
  int elements(int count);            // 304
  int color(const uint16_t* rgb);     // 306
  int voxels_changed(int64_t count);  // 305, and the count as the command's result
  int counted(int64_t count);         // the same with 301

  // The same for work that is worth nothing in parts, such as a filter or a measurement: 504 "Stopped." when
  // the abort key ended it. What marks voxels one by one answers how many there are.
  int done() { return done(nullptr); }  // 301
  int done(const char* text);           // 303
  int voxels_done(int64_t count);       // 305
  int stopped();                        // 504; what was written so far counts as changed

 private:
  template <class... Details>
  int answer(int code, Details... details);
  std::optional<std::string> read_word(size_t limit, const void* translatable);
  template <class Value, int (*Read)(char**, Value*)>
  Value number_in(Value lowest, Value highest, const char* what, std::optional<Value> absent);

  const cmdentry* row_;
  cmd_context* context_;
  char* cursor_;
  const char* synopsis_ = "";
  int parameter_ = 0;
  bool answered_ = false;
  bool list_ended_ = false;
  int class_sets_ = 0;
  struct view_as_drawn;
  std::unique_ptr<view_as_drawn> drawn_;
  std::vector<extrafield*> changing_;
  voxelfield* changing_volume_ = nullptr;
  bool changing_views_ = false;
};
