#include "net/notify.h"

#include <doctest/doctest.h>
#include <poll.h>
#include <unistd.h>

#include <string>

#include "net/http.h"
#include "net/server.h"

namespace {

// A page's hidden frame.
class notice_client {
 public:
  explicit notice_client(const std::string& channels) {
    int ends[2];
    REQUIRE(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends) == 0);
    socket_ = ends[0];
    tcp_connection* const connection = tcp_newconnection(&server_, ends[1], CONN_HTTP);
    http_request request;
    request.rest = channels;
    REQUIRE(httpHandleNotify(connection, request) == 0);
    REQUIRE(tcp_spawn_handler(connection) == 0);
    read_until("<body bgcolor=\"#0ff\">");
  }
  ~notice_client() {
    tcp_exit(&server_);
    close(socket_);
  }

  // What comes before the text.
  std::string read_until(const std::string& end) {
    size_t at;
    while ((at = received_.find(end)) == std::string::npos) {
      pollfd waiting = {socket_, POLLIN, 0};
      REQUIRE(poll(&waiting, 1, 60000) > 0);
      char block[4096];
      const ssize_t count = read(socket_, block, sizeof block);
      REQUIRE(count > 0);
      received_.append(block, count);
    }
    std::string before = received_.substr(0, at);
    received_.erase(0, at + end.size());
    return before;
  }

 private:
  tcp_server server_;
  int socket_ = -1;
  std::string received_;
};

const std::string push = "<script language=\"JavaScript\" >parent.push(";
const std::string end = ")</script>\r\n";

}  // namespace

TEST_CASE("pages get the notices of their channels") {
  notice_client client("ByNum/6");
  // Silence proves that the stream has begun to listen: notices from before count as seen.
  CHECK(client.read_until(end).ends_with(push + "'KeepAlive',''"));
  httpNotify(1, "other", "channel");
  httpNotify(2, "first", "1");
  CHECK(client.read_until(end) == push + "'first','1'");
  httpNotify(4, "it's", "\\\n</script>");
  CHECK(client.read_until(end) == push + "'it\\x27s','\\x5c\\x0a\\x3c/script\\x3e'");
  httpNotify(6, std::string(100, 'n').c_str(), "");
  CHECK(client.read_until(end) == push + "'" + std::string(63, 'n') + "',''");
}

TEST_CASE("other addresses are no notice channel") {
  tcp_connection connection;
  http_request request;
  request.rest = "ByName/6";
  CHECK(httpHandleNotify(&connection, request) == 404);
  request.rest = "ByNum/%";
  CHECK(httpHandleNotify(&connection, request) == 400);
}
