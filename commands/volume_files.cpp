// Commands that load, merge and save volumes and their fields.
#include "files/volume_files.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "core/character_sets.h"
#include "core/tokenise.h"
#include "files/slices.h"
#include "files/source_slices.h"
#include "files/table.h"
#include "language/results.h"
#include "view/view.h"

namespace {

constexpr size_t longest_path = 2047;

// The file name that ends the arguments; without one the command is answered with its synopsis.
std::string file_name(command_call& call) {
  const auto path = call.next_word(longest_path);
  if (!path && !call.answered()) call.usage();
  return name_on_disk(path.value_or(""));
}

// Where each letter is in `letters` from 1 on, as the merge rules are numbered. The last one wins.
int merge_rule_option(command_call& call) {
  constexpr const char* letters = "oxasmM";
  int rule = MERGE_SET;
  while (const char letter = call.option(letters)) {
    rule = static_cast<int>(strchr(letters, letter) - letters) + 1;
  }
  return rule;
}

int answer_load(command_call& call, int result) {
  rc_set_int(call.context(), result >= 0 ? 0 : int{FILE_NOT_OPENED_TO_LOAD});
  if (result == FILE_NO_MEMORY) return call.fail("Not enough memory for the file.");
  if (result == FILE_MERGED_PART) return call.fail("The file is damaged. A part of it was merged.");
  return result >= 0 ? call.ok() : call.fail("File not found or unreadable.");
}

// What the user must know of a file that was read. Scripts don't see the answer, and would measure half a
// scan like a whole one: they get a result.
struct remark {
  int loaded, result;
  std::string text;
};
const remark remarks[] = {
    {LOADED_PART, 1, " Parts are missing; the log tells which."},
    {LOADED_UNEVEN, 2, " Measures of it are wrong; the log tells why."},
    {LOADED_COARSE, 3, " Numbers have become equal; the log tells which."},
    {MERGED_CUT, 4, " Numbers beyond those that the volume can hold were cut off."},
};

// All that is to be said, with the result of what comes first.
remark remark_on(int loaded) {
  remark all = {loaded, 0, ""};
  for (const remark& each : remarks) {
    if (loaded < 0 || !(loaded & each.loaded)) continue;
    if (all.result == 0) all.result = each.result;
    all.text += each.text;
  }
  return all;
}

// The options choose one of the command's formats, and how it is written.
int save(cmdentry* row, cmd_context* context, char* args, std::string (*read_path)(command_call&) = file_name,
         const char* failure = "Error saving file.") {
  rc_set_int(context, -1500);
  command_call call(row, context, args, strrchr(row->help, '('));
  const std::vector<const volume_saver*> savers = savers_of(row->name);
  std::string letters;
  for (const volume_saver* saver : savers) {
    if (saver->letter) letters += saver->letter;
    for (const save_option& option : saver->options) letters += option.letter;
  }
  const volume_saver* chosen = *std::ranges::find(savers, 0, &volume_saver::letter);
  int options = 0;
  while (const char letter = call.option(letters.c_str())) {
    for (const volume_saver* saver : savers) {
      if (saver->letter == letter) chosen = saver;
      for (const save_option& option : saver->options)
        if (option.letter == letter) options |= option.bit;
    }
  }
  const std::string path = read_path(call);
  call.need_end();
  if (call.answered()) return 0;
  const int result = chosen->save(curview, path.c_str(), options);
  rc_set_int(context, result);
  return result == 0 ? call.ok() : call.fail(failure);
}

}  // namespace

int tcp_cmd_load(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "([opts] filename)");
  int mode = LOAD_NEW;
  while (const char letter = call.option("rR")) mode = letter == 'r' ? LOAD_INTO : LOAD_INSTEAD;
  const std::string path = file_name(call);
  if (call.answered()) return 0;
  const int result = voxel_load_autodetect(curvoxelfield, curview, path.c_str(), 0, mode);
  if (result < 0) return answer_load(call, result);
  const remark note = remark_on(result);
  rc_set_int(context, note.result);
  return call.ok(("File loaded." + note.text).c_str());
}

int tcp_cmd_merge(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "(filename)", command_call::optional);
  voxelfield* const volume = call.current_volume();
  const std::string path = file_name(call);
  if (call.answered()) return 0;
  const int result = voxel_merge_autodetect(volume, curview, path.c_str());
  const remark note = remark_on(result);
  if (note.text.empty()) return answer_load(call, result);
  rc_set_int(context, note.result);
  return call.ok(("File merged." + note.text).c_str());
}

static int merge_field(cmdentry* row, cmd_context* context, char* args, int (*merge)(const char*, int)) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "([-oxasmM] filename)");
  const int rule = merge_rule_option(call);
  const std::string path = file_name(call);
  if (call.answered()) return 0;
  return answer_load(call, merge(path.c_str(), rule));
}

int tcp_cmd_mergeclass(cmdentry* row, cmd_context* context, char* args) {
  return merge_field(row, context, args, voxel_merge_class);
}

int tcp_cmd_mergegrey(cmdentry* row, cmd_context* context, char* args) {
  return merge_field(row, context, args, voxel_merge_grey);
}

int tcp_cmd_mergeroi(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "([-oxasmM] class filename)");
  voxelfield* const volume = call.current_volume();
  const int rule = merge_rule_option(call);
  int32_t class_value = 0;
  if (!call.answered() && parse_getsint(call.cursor(), &class_value) != 0) call.usage();
  const std::string path = file_name(call);
  if (call.answered()) return 0;
  const int result = voxel_merge_roi(curview, path.c_str(), rule, class_value);
  volume->changed |= VOLUME_CHANGED;
  return answer_load(call, result);
}

int tcp_cmd_load_slices(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "([opts])", command_call::optional);
  if (call.answered()) return 0;
  int unread = 0;
  const bool replaced = curvoxelfield && sources_were_replaced(*curvoxelfield);
  const int result = replaced ? -1 : load_all_slices(curvoxelfield, &unread);
  if (result == 0) view_getfromvars(curview);
  rc_set_int(context, result == 0 ? 0 : int{FILE_NOT_OPENED_TO_LOAD});
  if (result != 0) return call.fail("Error loading slices.");
  return call.ok(unread ? "Slices loaded. Some could not be read; the log tells which." : "Slices loaded.");
}

int tcp_cmd_save(cmdentry* row, cmd_context* context, char* args) { return save(row, context, args); }

int tcp_cmd_saveP5(cmdentry* row, cmd_context* context, char* args) {
  const auto path = [](command_call& call) { return call.file("filename"); };
  return save(row, context, args, path, "Error saving stack.");
}

int tcp_cmd_saveclass(cmdentry* row, cmd_context* context, char* args) { return save(row, context, args); }

int tcp_cmd_savegrey(cmdentry* row, cmd_context* context, char* args) {
  return save(row, context, curvoxelfield ? args : nullptr);  // without a volume it only says how it is used
}
