// Commands that decide where the output of scripts goes.

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "core/descriptor.h"
#include "core/paths.h"
#include "language/command_line.h"
#include "language/connection.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/script.h"
#include "net/http.h"

namespace {

// Replies of a gateway script are dropped; what it writes with MGI is not.
class lifted_discard {
 public:
  explicit lifted_discard(tcp_connection* reply) : reply_(reply) {
    if (reply_) had_ = reply_->flags.fetch_and(~uint32_t{CONN_DISCARD}) & CONN_DISCARD;
  }
  ~lifted_discard() {
    if (reply_) reply_->flags.fetch_or(had_);
  }
  lifted_discard(const lifted_discard&) = delete;
  lifted_discard& operator=(const lifted_discard&) = delete;

 private:
  tcp_connection* reply_;
  uint32_t had_ = 0;
};

// Gateway scripts build names from what a browser sent: nothing outside the data tree may be reached.
bool copy_shared_file(tcp_connection* reply, const std::string& name) {
  const std::string path = has_parent_component(name) ? "" : find_shared_file(name);
  const int file = path.empty() ? -1 : open_path(path.c_str());
  if (file < 0) return false;
  struct stat status;
  if (fstat(file, &status) != 0 || !S_ISREG(status.st_mode)) {
    close(file);
    return false;
  }
  const http_copy copy{status.st_size, file, reply};
  return http_copy_file(&copy) == 0;
}

}  // namespace

int tcp_cmd_mgi(cmdentry* row, cmd_context* context, char* args) {
  const lifted_discard lifted(context->reply);
  command_call call(row, context, args, "([opts] text)");
  const char* line_end = "\r\n";
  while (const char option = call.option("hfn")) {
    if (option == 'n') {
      line_end = "";
      continue;
    }
    const auto word = call.next_word(1023);
    if (!word) return call.usage();
    if (option == 'f') {
      if (!copy_shared_file(context->reply, *word)) return call.usage();
    } else {
      tcp_write(context->reply,
                "HTTP/1.1 200 OK\r\nServer: MirelProxy/0.00.00 (Mirel) None\r\nCache-Control: no-cache\r\n"
                "Pragma: no-cache\r\nExpires: 0\r\nContent-Type: " +
                    *word + "\r\nConnection: Close\r\n\r\n");
    }
  }
  if (const auto text = call.next_text(longest_command_line)) {
    tcp_write(context->reply, *text + line_end);
  }
  return 0;
}

int tcp_cmd_script_output(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "(path)");
  const std::string path = call.file("path");
  call.need_end();
  if (call.answered()) return 0;
  const int result = path == "-"   ? rc_set_outconn(nullptr, 0, 0, 0)
                     : path == "." ? rc_set_outconn("/dev/null", 1, O_WRONLY, 0)
                                   : rc_set_outconn(path.c_str(), 0, O_WRONLY | O_CREAT | O_TRUNC, 0666);
  if (result != 0) {
    rc_set_outconn("/dev/null", 1, O_WRONLY, 0);
    rc_set_int(context, -1101);
    return call.fail("Can't redirect script output.");
  }
  rc_set_int(context, 0);
  return call.ok();
}

int tcp_cmd_scriptcache_flush(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "no parameters", command_call::optional);
  if (call.answered()) return 0;
  if (args) tcp_sayerror(context, REPLY_NO_PARAMETERS, row->name);
  const int scripts = script_cache_getnum();
  const int bytes = script_cache_getsize();
  script_cache_flush();
  tcp_printf(context->reply, "200 Cache flushed (%d->%d scripts with %d->%d bytes).\n", scripts,
             script_cache_getnum(), bytes, script_cache_getsize());
  return 0;
}
