#include "gui/save_delivery.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "core/file_access.h"
#include "core/global_state.h"
#include "core/lock.h"
#include "core/log.h"
#include "core/paths.h"
#include "core/process.h"
#include "gui/recording.h"
#include "images/colorframe.h"
#include "images/encode_picture.h"
#include "language/command.h"
#include "language/command_line.h"
#include "language/save_plugins.h"
#include "language/var_fields.h"
#include "view/render_buffer.h"
#include "view/turns.h"
#include "view/view.h"
#include "view/volumes_in_view.h"
#include "volume/placement.h"
#include "volume/volume_list.h"

namespace {

constexpr char file_name[] =
    "${$root.func.system.time.isodate()}-${$root.func.math.to0dez($root.global.framenum,8)}-"
    "${$root.view[\".\"].name}${$root.module.save.defext}";
constexpr size_t longest_name = 2048;

char path_template[1024] = "";
char default_extension[64] = "defext";
// Of the patient, to which the rows and columns of the latest picture lead: "L\P", or empty.
std::string sides;
// The volume that it shows: views may have one of their own. Empty: the current one.
std::string described;
// Layers of it show other patients.
bool mixed = false;

// Views may be called "left/right"; in a file's name that would be a folder.
class names_without_slashes {
 public:
  names_without_slashes() {
    for (view* each = viewroot; each; each = each->next) {
      if (!strchr(each->name, '/')) continue;
      changed_.emplace_back(each, each->name);
      std::replace(std::begin(each->name), std::end(each->name), '/', '_');
    }
  }
  ~names_without_slashes() {
    for (const auto& [where, name] : changed_) {
      if (view_exists(where)) zt_strncpy(where->name, name.c_str(), sizeof where->name);
    }
  }
  names_without_slashes(const names_without_slashes&) = delete;
  names_without_slashes& operator=(const names_without_slashes&) = delete;

 private:
  std::vector<std::pair<view*, std::string>> changed_;
};

// Expressions see that view, or else the current one, as $root.view["."].
std::string expand(const std::string& text, const view* shown) {
  std::vector<char> name(longest_name);
  const size_t length = text.copy(name.data(), longest_name - 1);
  if (shown) view_set_current_byname(shown->name);
  {
    const names_without_slashes plain;
    scoped_context context;
    parse_subst_all(name.data(), longest_name, static_cast<int>(length), &context);
  }
  if (shown && curview) view_set_current(curview);
  return name.data();
}

std::string expand_target(const char* name_template, const view* shown) {
  return expand(name_template && *name_template ? name_template : path_template, shown);
}

// As archives name a direction in the patient: "L", or "LA" between left and front.
std::string sides_towards(const vector3& direction) {
  const struct {
    double share;
    char ahead, behind;
  } axes[] = {{direction.x, 'L', 'R'}, {direction.y, 'P', 'A'}, {direction.z, 'H', 'F'}};
  std::vector<std::pair<double, char>> found;
  constexpr double least = 0.35;
  for (const auto& [share, ahead, behind] : axes)
    if (std::abs(share) > least) found.emplace_back(-std::abs(share), share > 0 ? ahead : behind);
  std::ranges::sort(found);
  std::string letters;
  for (const auto& [share, letter] : found) letters += letter;
  return letters;
}

// Only slices have the same sides all over, and not all volumes know them.
std::string sides_of(const view* shown, const voxelfield* volume) {
  if (!shown || shown->camgeometry != CAMERA_FLAT || !volume || !volume_has_sides(*volume)) return "";
  const auto towards = [&](const vector3& direction) {
    const vector3 in_voxels = world_to_voxel(*volume, view_get_FoR(shown)).turn(direction);
    const vector3 in_patient = world_to_patient(*volume).turn(voxel_to_world(*volume).turn(in_voxels));
    return sides_towards(unit_vector(in_patient, {0, 0, 0}));
  };
  // A negative scale mirrors the picture.
  return towards(shown->zoom * shown->aspect.x * shown->vright) + "\\" +
         towards(shown->zoom * shown->aspect.y * shown->vdown);
}

// What the pictures show, for plug-ins that write it into their files.
void describe(const char* extension, window* from, view* shown, voxelfield* volume) {
  const renderer* const layer = shown ? shown->current_renderer : nullptr;
  if (layer && *layer->field && renderer_is_on(layer)) volume = renderer_get_defaultfield(layer);
  described = volume ? volume->name : "";
  mixed = shown && volume && shows_strangers(*shown, *volume);
  const as_current_volume current(volume);
  global_settovars();
  voxel_settovars(volume);
  view_settovars(shown);
  window_settovars(from);
  sides = sides_of(shown, volume);
  zt_strncpy(default_extension, extension ? extension : "", sizeof default_extension);
}

saveplugin* plugin_of(void* handle) { return *static_cast<saveplugin**>(handle); }

saveplugin* find_plugin(const std::string& wanted) {
  if (wanted.empty()) return saveplugin_find_plugin_by_number(&global_state.save, global_state.recordmode);
  const size_t colon = wanted.find(':');
  if (colon == std::string::npos || colon > 127) return nullptr;
  return saveplugin_find_plugin_by_name(&global_state.save, wanted.substr(0, colon).c_str(),
                                        wanted.c_str() + colon + 1);
}

// ---- Delivery ----

class open_file {
 public:
  explicit open_file(const char* path) : number(open(path, O_RDWR | O_CLOEXEC)) {}
  ~open_file() { close(number); }
  open_file(const open_file&) = delete;
  open_file& operator=(const open_file&) = delete;
  const int number;
};

int exit_status(child_process& program) {
  const int status = wait_process(program);
  return status >= 0 && WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}

int run(const std::vector<std::string>& words) {
  const open_file nothing("/dev/null");
  child_process program;
  if (!spawn_process(words, {.in = nothing.number}, &program)) return 1;
  const kept_choice ours;
  const command_lock_break others_run;
  return exit_status(program);
}

std::string metadata_lines() {
  char* text = nullptr;
  size_t size = 0;
  FILE* const stream = open_memstream(&text, &size);
  if (!stream) return "";
  const as_current_volume current(described.empty() ? curvoxelfield
                                                    : get_voxelfield_by_name(described.c_str()));
  const char *name, *value;
  for (int i = 0; volume_metadata_get_savevar(i, &name, &value) == 0; ++i) {
    write_comment_maxlen(stream, 256, "# ", name, value);
  }
  if (!sides.empty()) write_comment_maxlen(stream, 256, "# ", "View/PatientOrientation", sides.c_str());
  fclose(stream);
  std::string lines(text, size);
  free(text);
  return lines;
}

void write_all(int descriptor, const std::string& text) {
  for (size_t done = 0; done < text.size();) {
    const ssize_t count = write(descriptor, text.data() + done, text.size() - done);
    if (count <= 0) return;  // its status tells why
    done += static_cast<size_t>(count);
  }
}

// Makes a DICOM object of the picture and the metadata on its way to the archive.
int store_encapsulated(const std::string& file, const std::string& target) {
  if (mixed) {
    debug_printf(LOG_SYS_DLL, LOG_SEV_ERROR, "The picture shows several patients: it belongs in no study.\n");
    return 1;
  }
  child_process wrapper, sender;
  if (!spawn_process(find_program({"mirel_encapsulate_in_dicom", "-d", file}),
                     {.pipe_in = true, .pipe_out = true}, &wrapper)) {
    return 1;
  }
  const bool sends = spawn_process(find_program({"mirel_store", target}), {.in = wrapper.out}, &sender);
  close(std::exchange(wrapper.out, -1));
  const std::string lines = sends ? metadata_lines() : "";
  const kept_choice ours;
  const command_lock_break others_run;
  write_all(wrapper.in, lines);
  const int wrapped = exit_status(wrapper), sent = sends ? exit_status(sender) : 1;
  return wrapped ? wrapped : sent;
}

// "--" ends the options: what follows comes from outside.
int deliver(const std::string& file, const std::string& target) {
  const auto rest = [&](const char* scheme) { return target.substr(strlen(scheme)); };
  if (target.starts_with("dcmstore://")) {
    const bool is_object = file.size() > 4 && file.ends_with(".dcm");
    return is_object ? run(find_program({"mirel_store", target, file})) : store_encapsulated(file, target);
  }
  if (target.starts_with("ftp://")) return run({"wput", file, target});
  if (target.starts_with("lpr://")) return run({"lpr", "-P" + rest("lpr://"), file});
  return run({"mutt", "-a", file, "-s", "MIREL file", "--", rest("mailto:")});
}

bool is_known(const std::string& target) {
  constexpr const char* schemes[] = {"dcmstore://", "ftp://", "lpr://", "mailto:"};
  return std::ranges::any_of(schemes, [&](const char* each) { return target.starts_with(each); });
}

// Nobody else can foresee the names in it.
const std::string& private_folder() {
  static const struct folder {
    std::string path;
    folder() {
      char name[] = "/tmp/zemtal-XXXXXX";
      if (mkdtemp(name)) path = name;
    }
    ~folder() { rmdir(path.c_str()); }  // stays when there is something in it
  } own;
  return own.path;
}

}  // namespace

void* module_save_open(const char* plugin, const char* name_template, window* from, view* shown,
                       voxelfield* volume) {
  saveplugin* const row = find_plugin(plugin ? plugin : "");
  if (!row) return nullptr;
  describe(row->extension, from, shown, volume);
  const std::string name = expand_target(name_template, shown);
  return row->operations->open(row, name.c_str(), from, shown, volume);
}

int module_save_write(void* handle, const char* name_template, window* from, view* shown,
                      voxelfield* volume) {
  saveplugin* const row = plugin_of(handle);
  describe(row->extension, from, shown, volume);
  const std::string name = expand_target(name_template, shown);
  return row->operations->write(handle, name.c_str(), from, shown, volume);
}

int module_save_close(void* handle, window* from, view* shown, voxelfield* volume) {
  saveplugin* const row = plugin_of(handle);
  describe(row->extension, from, shown, volume);
  return row->operations->close(handle, from, shown, volume);
}

const char* module_save_get_temppath_for_uri(const char* target) {
  constexpr char file[] = "file://";
  if (strncmp(target, file, strlen(file)) == 0) return target + strlen(file);
  if (!strchr(target, ':')) return target;
  static std::string path;
  path = private_folder() + "/" + expand(file_name, nullptr);
  return path.c_str();
}

int module_save_move_tempfile_to_uri(const char* temporary, const char* target) {
  const std::string file = temporary, to = target;
  const bool local = to.starts_with("file://");
  if (local || to.find(':') == std::string::npos) {
    const std::string path = local ? to.substr(strlen("file://")) : to;
    if (path != file) return run({"mv", "--", file, path});
    debug_printf(LOG_SYS_DLL, LOG_SEV_JUNK, "module_save_move_tempfile_to_uri: skipping noop-move.\n");
    return 0;
  }
  const bool known = is_known(to);
  if (!known) {
    debug_printf(LOG_SYS_DLL, LOG_SEV_ERROR, "Target URI scheme not supported. Deleting tempfile.\nURI: %s\n",
                 target);
  }
  const int result = known ? deliver(file, to) : 1;
  if (result == 0 || !known) unlink(file.c_str());
  return result;
}

// Names can ask for PNG and JPEG; all others get the plain format.
static int save_picture(const ggi_colorframe& frame, const std::string& path) {
  const bool png = path.ends_with(".png");
  if (path.starts_with('|') || !(png || path.ends_with(".jpg")))
    return ggi_save_colorframe(&frame, path.c_str(), nullptr);
  rgb_picture picture;
  picture.resize(frame.width, frame.height);
  uint8_t* sample = picture.samples.data();
  for (const ggi_color& pixel : std::span(frame.pixels, picture.samples.size() / 3))
    for (const uint16_t channel : {pixel.r, pixel.g, pixel.b}) *sample++ = static_cast<uint8_t>(channel >> 8);
  std::string data;
  constexpr int usual_compression = 50, quality = 90;
  if (!(png ? encode_png(picture, usual_compression, &data) : encode_jpeg(picture, quality, 0, &data)))
    return -1;
  saved_file file(path.c_str());
  return file && fwrite(data.data(), 1, data.size(), file.stream()) == data.size() && file.commit() ? 0 : -1;
}

int save_view_picture(view* shown, const char* target) {
  describe(".ppm", nullptr, shown, curvoxelfield);
  extrafield* fields = shown->fields;
  const std::unique_ptr<ggi_colorframe, decltype(&ggi_colorframe_free)> picture(
      colorframe_from_rasterbuf(extrafield_get_byname(&fields, right_eye.pixels)), ggi_colorframe_free);
  if (!picture) return 1;
  const std::string path = *target == '|' ? target : module_save_get_temppath_for_uri(target);
  if (save_picture(*picture, path) != 0) return 1;
  if (*target == '|' || module_save_move_tempfile_to_uri(path.c_str(), target) == 0) return 0;
  unlink(path.c_str());  // nobody knows where it is
  return 1;
}

void module_save_vars_init(var_scope* save) {
  snprintf(path_template, sizeof path_template, "file://pictures/%s", file_name);
  const var_field fields[] = {{"pathtemplate", path_template}, {"defext", default_extension}};
  publish_fields(save, fields);
}
