// Cameras that move by themselves: along a recorded flight, or as another running program moves them.
#include <cstdio>
#include <cstring>
#include <memory>

#include "commands/command_call.h"
#include "commands/object_references.h"
#include "core/descriptor.h"
#include "gui/window.h"
#include "language/module.h"
#include "language/results.h"
#include "net/position_bus.h"
#include "net/remote_view.h"
#include "view/position_file.h"
#include "view/view.h"

ZT_MODULE(command, move);

namespace {

constexpr char header[] = "# Camera positions 1\n";
constexpr long header_bytes = sizeof header - 1;
constexpr long record_bytes = 120;
static_assert(header_bytes == 21);

struct stream_close {
  void operator()(FILE* stream) const { fclose(stream); }
};
using stream = std::unique_ptr<FILE, stream_close>;

int view_play(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([file])", command_call::optional);
  view* const where = call.current_view();
  if (call.answered()) return 0;
  if (!call.rest()) return posfile_stop(where) == 0 ? call.ok() : call.fail("No flight is shown.");
  const std::string path = call.file("file");
  if (call.answered()) return 0;
  stream file(open_path_stream(path.c_str()));
  char line[1024];
  if (!file || !fgets(line, sizeof line, file.get())) return call.fail("Can't read the file.");
  // The text may be another one, but the records begin behind as many bytes.
  if (strlen(line) != header_bytes) return call.fail("This is no file of camera positions.");
  posfile_stop(where);
  where->position_file = file.release();
  where->playdir = PLAY_FORWARD;
  where->playpos = 0;
  return call.ok();
}

int view_savepos(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "(file)");
  const view* const where = call.current_view();
  const std::string path = call.file("file");
  call.need_end();
  if (call.answered()) return 0;
  stream file(open_path_stream(path.c_str(), 'a'));
  if (!file || fseek(file.get(), 0, SEEK_END) != 0) return call.fail("Can't write the file.");
  const long length = ftell(file.get());
  if (length == 0) {
    fputs(header, file.get());
  } else if ((length - header_bytes) % record_bytes != 0) {
    return call.fail("This is no file of camera positions.");
  }
  posfile_save(where, file.get());
  const bool failed = ferror(file.get());
  if (fclose(file.release()) != 0 || failed) return call.fail("Can't write the file.");
  rc_set_int(context, 0);
  return call.ok();
}

struct bus_address {
  std::string host;
  int port;
  explicit bus_address(command_call& call)
      : host(call.word(255, "host")), port(call.int_in(1, 65535, "port=1..65535")) {}
};

int bus_add(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(host port)");
  const bus_address peer(call);
  if (call.answered()) return 0;
  if (bus_add_peer(peer.host.c_str(), peer.port) != 0) return call.fail("There is no such host.");
  return call.ok();
}

int bus_del(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(host port)");
  const bus_address peer(call);
  if (call.answered()) return 0;
  if (bus_remove_peer(peer.host.c_str(), peer.port) != 0) return call.fail("Nothing is sent there.");
  return call.ok();
}

int remote_url(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(window target url)");
  window* seen = nullptr;
  call.read("window", parse_getwindow, &seen);
  const std::string target = call.word(255, "target"), url = call.word(2047, "url");
  if (call.answered()) return 0;
  return call.elements(remote_view_call_url(seen ? seen->name : "", target, url));
}

cmdentry commands[] = {
    cmd_section("# Recorded flights"),
    {"VIEW_PLAY", "Move the camera along a recorded flight, or end it ([file])", view_play},
    {"VIEW_SAVEPOS", "Append the camera's place to a file (file)", view_savepos},

    cmd_section("# Coupled programs"),
    {"BUS_ADD", "Send the cameras to another program (host port)", bus_add},
    {"BUS_DEL", "Send them there no more (host port)", bus_del},
    {"REMOTE_URL", "Let remote viewers show an address (window target url)", remote_url},
    {},
};

}  // namespace

ZT_COMMAND_MODULE(move, commands)
