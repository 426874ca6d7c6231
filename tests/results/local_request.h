// A request in the test's own process, with the test as its client.
#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <array>
#include <memory>
#include <vector>

#include "request/request.h"

namespace zolt {

// Both ends of a connection: the context of the request, and its client.
class LocalRequest {
 public:
  LocalRequest() : LocalRequest(Ends()) {}

  // Returns the data that the client has received, until the server closes its end or `most` bytes have
  // arrived.
  std::vector<std::byte> ReadAll(std::size_t most = std::size_t{1} << 40) {
    std::vector<std::byte> all;
    std::array<std::byte, 65536> some;
    while (all.size() < most) {
      const Transfer transfer = client->Read(std::span(some).first(std::min(some.size(), most - all.size())));
      if (transfer.moved == 0) break;
      all.insert(all.end(), some.begin(), some.begin() + static_cast<std::ptrdiff_t>(transfer.moved));
    }
    return all;
  }
  // Flushes the reply and closes the server's end.
  Status End() {
    const Status status = link.Flush();
    (void)server->ShutdownWrite();
    return status;
  }

  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  const std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  InstanceState instance{*host, *grid, Role::Soloist, {.memoryPercent = 100}};
  std::unique_ptr<QJSocket> client;

 private:
  static std::array<int, 2> Ends() {
    std::array<int, 2> ends;
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends.data()), 0);
    return ends;
  }
  explicit LocalRequest(std::array<int, 2> ends)
      : client(std::make_unique<QJSocket>(ends[0])), server(std::make_shared<QJSocket>(ends[1])) {}

  const std::shared_ptr<QJSocket> server;
  ClientLink link{server, instance.end};

 public:
  RequestContext ccx{instance, link};
};

}  // namespace zolt
