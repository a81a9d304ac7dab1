#include "commands/sync_items.h"

#include <strings.h>

#include <string>

#include "commands/object_references.h"
#include "core/global_state.h"
#include "core/tokenise.h"
#include "language/expression.h"
#include "language/vars.h"
#include "view/view.h"

namespace {

struct field_bytes {
  void* first;
  size_t size;
};

// Fields that lie next to each other.
template <class First, class Last>
field_bytes of(First& first, Last& last) {
  return {&first, static_cast<size_t>(reinterpret_cast<char*>(&last + 1) - reinterpret_cast<char*>(&first))};
}

template <class Field>
field_bytes of(Field& field) {
  return of(field, field);
}

template <class Object>
struct aspect {
  const char* name;
  field_bytes (*find)(Object&);
  uint32_t flags = SYNC_BOTH;
};

const aspect<view> view_aspects[] = {
    {"ZOOM", [](view& v) { return of(v.zoom); }},
    {"COLORIZE", [](view& v) { return of(v.colorize); }},
    {"BGCOLOR", [](view& v) { return of(v.background); }},
    {"VIEW_FONT", [](view& v) { return of(v.font); }},
    {"STEREO", [](view& v) { return of(v.stereo_mode, v.stereo_comp); }},
    {"STEREO_MODE", [](view& v) { return of(v.stereo_mode); }},
    {"STEREO_BASE", [](view& v) { return of(v.stereo_base); }},
    {"STEREO_DEG", [](view& v) { return of(v.stereo_deg); }},
    {"STEREO_COMP", [](view& v) { return of(v.stereo_comp); }},
    {"CAMERA", [](view& v) { return of(v.camera); }},
    {"CAMERA_POS", [](view& v) { return of(v.camera.pos); }},
    {"CAMERA_ROT", [](view& v) { return of(v.camera.dir, v.camera.down); }},
    {"TURN", [](view& v) { return of(v.turn_mode, v.turn_point); }},
    {"TURN_MODE", [](view& v) { return of(v.turn_mode); }},
    {"TURN_POINT", [](view& v) { return of(v.turn_point); }},
    {"FVEC", [](view& v) { return of(v.forcevec); }},
    {"FVEC[0]", [](view& v) { return of(v.forcevec[0]); }},
    {"FVEC[1]", [](view& v) { return of(v.forcevec[1]); }},
    {"FVEC[2]", [](view& v) { return of(v.forcevec[2]); }},
    {"FVEC[3]", [](view& v) { return of(v.forcevec[3]); }},
    {"CH_RENDERLIST", [](view& v) { return of(v.CH_RENDERLIST); }, SYNC_SENDS},
};

const aspect<renderer> renderer_aspects[] = {
    {"GWINDOW", [](renderer& r) { return of(r.gwindow); }},
    {"GWINDOW.MIN", [](renderer& r) { return of(r.gwindow.min); }},
    {"GWINDOW.MAX", [](renderer& r) { return of(r.gwindow.max); }},
    {"RENDERER_MODE", [](renderer& r) { return of(r.rendermodenum); }},
    {"RENDERER_FLAGS", [](renderer& r) { return of(r.flags); }},
    {"RENDERER_SELECTEDPOINT", [](renderer& r) { return of(r.selectedpoint); }},
    {"RENDERER_FIELD", [](renderer& r) { return of(r.field); }},
    {"RENDERER_FINESTEP", [](renderer& r) { return of(r.finestep); }},
    {"RENDERER_LIGHT", [](renderer& r) { return of(r.light); }},
    {"RENDERER_OPACITY", [](renderer& r) { return of(r.opacity); }},
    {"RENDERER_FRONTCUT", [](renderer& r) { return of(r.frontcut); }},
    {"RENDERER_MAXDEPTH", [](renderer& r) { return of(r.maxdepth); }},
    {"RENDERER_COMBINEMODE", [](renderer& r) { return of(r.combinemode); }},
    {"CLIP", [](renderer& r) { return of(r.clip); }},
};

const aspect<state> state_aspects[] = {
    {"CH_VOLLIST", [](state& s) { return of(s.volume_list_changes); }, SYNC_SENDS},
    {"CH_VOLDATA", [](state& s) { return of(s.volume_data_changes); }, SYNC_SENDS},
    {"CH_VIEWLIST", [](state& s) { return of(s.view_list_changes); }, SYNC_SENDS},
    {"CH_MESHLIST", [](state& s) { return of(s.mesh_list_changes); }, SYNC_SENDS},
    {"CH_MESHDATA", [](state& s) { return of(s.mesh_data_changes); }, SYNC_SENDS},
};

const aspect<list_counters> list_aspects[] = {
    {"CH_WINDOWLIST", [](list_counters& l) { return of(l.windows); }, SYNC_SENDS},
    {"CH_COMMANDLIST", [](list_counters& l) { return of(l.commands); }, SYNC_SENDS},
};

const aspect<log_config> log_aspects[] = {
    {"CH_DEBUG", [](log_config& l) { return of(l.file_lines); }, SYNC_SENDS},
    {"CH_DEBUGINT", [](log_config& l) { return of(l.memory_lines); }, SYNC_SENDS},
};

template <class Object, size_t Count>
bool find_aspect(const aspect<Object> (&aspects)[Count], const char* name, Object* object, sync_item* item) {
  for (const aspect<Object>& row : aspects) {
    if (!object || strcasecmp(row.name, name) != 0) continue;
    const field_bytes field = row.find(*object);
    *item = {.base = object,
             .base_size = sizeof *object,
             .field = field.first,
             .field_size = field.size,
             .flags = row.flags};
    return true;
  }
  return false;
}

// A copied value takes effect as if a script had written it.
void notify_variable(sync_item* item) {
  auto* const variable = static_cast<varentry*>(item->base);
  if (variable->notify) variable->notify(variable);
}

}  // namespace

bool sync_global_item(sync_item* item, const char* aspect) {
  return find_aspect(state_aspects, aspect, &global_state, item) ||
         find_aspect(list_aspects, aspect, &list_changes, item) ||
         find_aspect(log_aspects, aspect, &MRDebugConfig, item);
}

bool sync_view_item(sync_item* item, const char* aspect, view* where, bool current) {
  if (!find_aspect(view_aspects, aspect, where, item)) return false;
  item->dirty = &where->changed;
  item->dirty_bits = VIEW_RERENDER;
  if (current) item->follow = reinterpret_cast<void**>(&curview);
  return true;
}

bool sync_renderer_item(sync_item* item, const char* aspect, renderer* instance, bool current) {
  if (!find_aspect(renderer_aspects, aspect, instance, item)) return false;
  item->dirty = reinterpret_cast<uint32_t*>(&instance->changed);
  item->dirty_bits = RENDERER_CHANGED;
  if (current) item->follow = reinterpret_cast<void**>(&currenderer);
  return true;
}

int cmd_sync_mk_var_entry(sync_item* item, varentry* variable) {
  size_t size = 0;
  if (variable->type == VAR_INT) size = sizeof(int32_t);
  if (variable->type == VAR_DOUBLE) size = sizeof(double);
  if (variable->type == VAR_VOID && variable->value && variable->maxlen > 0) size = variable->maxlen;
  if (!size) return 1;
  *item = {.base = variable,
           .base_size = sizeof *variable,
           .field = variable->value,
           .field_size = size,
           .flags = SYNC_BOTH,
           .callback = notify_variable};
  return 0;
}

varentry* sync_variable(const char* expression, cmd_context* context) {
  const var_scope_ptr constants(var_scope_create());
  varentry* found = nullptr;
  if (parse_expression_ve(expression, &found, constants.get(), context) != 0 || !found) return nullptr;
  return found->scope == constants.get() ? nullptr : found;
}

namespace {

// What an item belongs to.
struct sync_owner {
  view* where = curview;
  renderer* instance = currenderer;
  cmd_context* context = nullptr;
};

const struct {
  char option;
  const char* synopsis;
  const char* failure;
  bool (*make)(sync_item* item, const char* word, const sync_owner& owner);
} options[] = {
    {'g', "add -g aspect", "cannot create global sync entry",
     [](sync_item* item, const char* word, const sync_owner&) { return sync_global_item(item, word); }},
    {'v', "add -v view aspect", "cannot create view entry",
     [](sync_item* item, const char* word, const sync_owner& owner) {
       return sync_view_item(item, word, owner.where, false);
     }},
    {'V', "add -V aspect", "cannot create curview entry",
     [](sync_item* item, const char* word, const sync_owner& owner) {
       return sync_view_item(item, word, owner.where, true);
     }},
    {'r', "add -r renderer aspect", "cannot create renderer entry",
     [](sync_item* item, const char* word, const sync_owner& owner) {
       return sync_renderer_item(item, word, owner.instance, false);
     }},
    {'R', "add -R aspect", "cannot create current-renderer entry",
     [](sync_item* item, const char* word, const sync_owner& owner) {
       return sync_renderer_item(item, word, owner.instance, true);
     }},
    {'w', "add -w $varname", "cannot create variable sync entry",
     [](sync_item* item, const char* word, const sync_owner& owner) {
       varentry* const variable = sync_variable(word, owner.context);
       return variable && cmd_sync_mk_var_entry(item, variable) == 0;
     }},
};

// The view or the renderer that stands in front of the aspect, for options that name one.
bool read_owner(char** cursor, int option, sync_owner* owner) {
  if (option == 'v') return parse_getview(cursor, &owner->where) == 0 && owner->where;
  if (option == 'r') return parse_getrenderer(cursor, &owner->instance, nullptr) == 0 && owner->instance;
  return true;
}

}  // namespace

int parse_getsync(char** cursor, sync_item* item, const char** message, cmd_context* context) {
  const int letter = parse_getopt(cursor, "gvVrRw");
  *message = letter < 0 ? "no more matching options" : "add -[grvw] ...";
  if (letter < 0) return 1;
  for (const auto& option : options) {
    if (option.option != letter) continue;
    char word[1024];
    sync_owner owner;
    owner.context = context;
    *message = option.synopsis;
    if (!read_owner(cursor, letter, &owner) || parse_getstring(cursor, word, sizeof word, nullptr) != 0)
      return -1;
    *message = option.failure;
    return option.make(item, word, owner) ? 0 : -1;
  }
  return -1;
}
