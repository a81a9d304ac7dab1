// Makes, deletes, moves, copies, loads and saves fields.
#include "commands/object_references.h"
#include "core/file_access.h"
#include "modules/command/field/entries.h"
#include "modules/command/field/field.h"
#include "view/render_buffer.h"

using named_field = named_entry<extrafield>;

static int add_field(field_call* call, named_field* place, extrafield* field) {
  const bool replaces = place->get();
  place->put(field);
  return call->done(replaces ? "Replaced field." : "Created new field.");
}

int mod_command_field_add(cmdentry* row, cmd_context* context, char* args) {
  field_call call(row, context, args, "([-f] name type dim [sizes]*)");
  const bool force = call.forced();
  named_field place(&call, "name", "path not valid", named_field::to_create);
  place.must_be_free(force);
  const int type = extrafield_gettypefromstring(call.word(127, "type").c_str());
  if (!call.answered() && extrafield_gettypesize(type) == 0) call.invalid("type unknown");
  const int dimensions = call.int_in(1, 8, "dim=1..3");
  int32_t sizes[8] = {};
  for (int i = 0; i < dimensions; ++i) {
    call.number_from(4);
    sizes[i] = call.int_in(1, 1000000000, "size=1..1e9");
  }
  if (call.answered()) return 0;
  extrafield* const field = extrafield_alloc_dim(place.name().c_str(), type, dimensions, dimensions, sizes);
  return field ? add_field(&call, &place, field) : call.fail("Can't allocate new field.");
}

int mod_command_field_load_rbd(cmdentry* row, cmd_context* context, char* args) {
  field_call call(row, context, args, "([-f] field filename)");
  const bool force = call.forced();
  named_field place(&call, "fieldname", "path not valid", named_field::to_create);
  place.must_be_free(force);
  const std::string file = call.file("filename");
  if (call.answered()) return 0;
  rasterbuf* const field = rasterbuf_load(place.name().c_str(), file.c_str());
  return field ? add_field(&call, &place, field) : call.fail("Can't allocate new field or load error.");
}

int mod_command_field_del(cmdentry* row, cmd_context* context, char* args) {
  return delete_entry<extrafield>(row, context, args, "Field deleted.");
}

int mod_command_field_show(cmdentry* row, cmd_context* context, char* args) {
  return show_entries<extrafield>(row, context, args, [&](const extrafield& field) {
    std::string sizes = std::to_string(field.size[0]);
    for (int i = 1; i < field.dimensions; ++i) sizes += "x" + std::to_string(field.size[i]);
    tcp_printf(context->reply, "303-%s (%s) %s\n", field.name, extrafieldtypenames[field.type],
               sizes.c_str());
  });
}

int mod_command_field_move(cmdentry* row, cmd_context* context, char* args) {
  return move_entry<extrafield>(row, context, args);
}

int mod_command_field_copy(cmdentry* row, cmd_context* context, char* args) {
  entry_move<extrafield> copy(row, context, args);
  field_call& call = copy.call;
  if (call.answered()) return 0;
  if (copy.onto_itself()) return call.done();
  extrafield *const source = copy.from.get(), *const target = copy.to.get();
  if (target && extrafield_simplecopy(source, target) == 0) {
    call.changed(target);
    return call.done();
  }
  extrafield* const made = extrafield_clone(copy.to.name().c_str(), source);
  if (!made) return call.fail("Problem copying field.");
  copy.to.put(made);
  return call.done();
}

// A field that exists, links followed.
static extrafield* read_field(field_call* call, const char* what) {
  extrafield* field = nullptr;
  call->read(what, parse_getfield_curvol, &field);
  return field;
}

int mod_command_field_xcopy(cmdentry* row, cmd_context* context, char* args) {
  field_call call(row, context, args, "(from to)");
  const extrafield* const from = read_field(&call, "from");
  extrafield* const to = read_field(&call, "to");
  if (call.answered()) return 0;
  if (from != to) {
    if (extrafield_copy(from, to) != 0) return call.fail("Problem copying field.");
    call.changed(to);
  }
  return call.done();
}

int mod_command_field_load_ascii(cmdentry* row, cmd_context* context, char* args) {
  field_call call(row, context, args, "(field filename)");
  extrafield* const field = read_field(&call, "from");
  const std::string path = call.file("filename");
  if (call.answered()) return 0;
  FILE* const file = fileio_fopenloadfile(path.c_str(), nullptr);
  if (!file) return call.invalid("can't read");
  const int result = extrafield_load_ascii(file, field);
  char next = 0;
  const bool more = result == 0 && fscanf(file, " %c", &next) == 1;
  fileio_close(file);
  call.changed(field);                                                // what could be read is there
  if (more) return call.fail("The file holds more than the field.");  // rows of another length, as a rule
  return result == 0 ? call.done() : call.fail("Problem loading field.");
}

int mod_command_field_save_ascii(cmdentry* row, cmd_context* context, char* args) {
  field_call call(row, context, args, "(field filename)");
  const extrafield* const field = read_field(&call, "from");
  const std::string path = call.file("filename");
  call.need_end();
  if (call.answered()) return 0;
  saved_file file(path.c_str());
  if (!file) return call.invalid("can't write");
  if (extrafield_save_ascii(file.stream(), field) != 0 || !file.commit()) {
    return call.fail("Problem dumping field.");
  }
  return call.done();
}
