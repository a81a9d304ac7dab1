// Measures commands over a port: one at a time, 100 in flight, and eight clients that do so together.
//
//   bench_port PORT COMMAND [GREETING]
//
// Each command must be answered by one line. The greeting is sent first, and the lines "ready" it must lead
// to are skipped until the server falls silent. Prints microseconds per command. See port.py.
#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "bench/timing.h"

class client {
 public:
  client(int port, const std::string& greeting) : socket_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in server = {};
    server.sin_family = AF_INET;
    server.sin_port = htons(static_cast<uint16_t>(port));
    server.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (connect(socket_, reinterpret_cast<const sockaddr*>(&server), sizeof server) != 0) fail();
    const int on = 1;
    setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    if (greeting.empty()) return;
    send_all(greeting);
    pollfd waiting = {socket_, POLLIN, 0};
    while (poll(&waiting, 1, 200) > 0) receive();
  }
  ~client() { close(socket_); }
  client(const client&) = delete;
  client& operator=(const client&) = delete;

  void round(const std::string& commands, long answers) {
    send_all(commands);
    while (answers > 0) answers -= receive();
  }

 private:
  void send_all(const std::string& text) {
    if (write(socket_, text.data(), text.size()) != static_cast<ssize_t>(text.size())) fail();
  }
  long receive() {
    const ssize_t count = read(socket_, buffer_, sizeof buffer_);
    if (count <= 0) fail();
    return std::count(buffer_, buffer_ + count, '\n');
  }
  [[noreturn]] static void fail() {
    fprintf(stderr, "the server has gone\n");
    _exit(1);
  }

  int socket_;
  char buffer_[1 << 16];
};

template <class Run>
static double best_microseconds(long commands, Run run) {
  return best_of(7, run).wall * 1000 / static_cast<double>(commands);
}

int main(int argc, char** argv) {
  if (argc < 3) return 1;
  const int port = atoi(argv[1]);
  const std::string command = std::string(argv[2]) + "\r\n";
  const std::string greeting = argc > 3 ? argv[3] : "";
  constexpr int in_flight = 100, clients = 8, single_rounds = 5000, rounds = 2000;
  std::string many;
  for (int i = 0; i < in_flight; ++i) many += command;

  client one(port, greeting);
  const double single = best_microseconds(single_rounds, [&] {
    for (int i = 0; i < single_rounds; ++i) one.round(command, 1);
  });
  const double piped = best_microseconds(long{rounds} * in_flight, [&] {
    for (int i = 0; i < rounds; ++i) one.round(many, in_flight);
  });
  std::vector<std::unique_ptr<client>> all;
  all.reserve(clients);
  for (int i = 0; i < clients; ++i) all.push_back(std::make_unique<client>(port, greeting));
  const double together = best_microseconds(long{clients} * rounds * in_flight, [&] {
    std::vector<std::thread> threads;
    threads.reserve(clients);
    for (auto& each : all) {
      threads.emplace_back([&] {
        for (int i = 0; i < rounds; ++i) each->round(many, in_flight);
      });
    }
    for (std::thread& thread : threads) thread.join();
  });
  printf("%.3f %.3f %.3f\n", single, piped, together);
}
