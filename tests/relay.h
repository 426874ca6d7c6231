// A proxy between clients and their server, which can change what they send to each other.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "client/connection.h"
#include "host/api/sockets.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tests/other_user.h"

namespace zolt {

// Listens on a port and forwards all data between its clients and the real server.
class Relay {
 public:
  // Changes the header of a request, and returns the data to send after it.
  using ChangeHeader = std::function<std::string(QJPLIM_ACTION&)>;
  // Changes the data that the server sends, block by block.
  using ChangeReply = std::function<void(std::vector<std::byte>&)>;

  // The relay runs as `user`. It calls `before` for each client before it connects to the server.
  Relay(
      uid_t user, const ServerAddress& server, std::function<void()> before = [] {},
      ChangeHeader change = nullptr, ChangeReply changeReply = nullptr) {
    EXPECT_TRUE(QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Ok());
    address.port = listener->Port();
    thread = StartAsUser(
        user, [this, server, before = std::move(before), change = std::move(change), changeReply] {
          std::vector<std::jthread> directions;
          while (std::shared_ptr<QJSocket> client = listener->Accept()) {
            before();
            const std::shared_ptr<QJSocket> other = QJSocket::Connect(server.host, server.port);
            directions.emplace_back([=] {
              if (change) ForwardHeader(*client, *other, change);
              Forward(*client, *other);
            });
            directions.emplace_back([=] { Forward(*other, *client, changeReply); });
          }
        });
  }
  ~Relay() { listener->Shutdown(); }
  Relay(const Relay&) = delete;
  Relay& operator=(const Relay&) = delete;

  ServerAddress address;

 private:
  static void ForwardHeader(QJSocket& from, QJSocket& to, const ChangeHeader& change) {
    QJPLIM_ACTION header;
    const auto bytes = std::as_writable_bytes(std::span(&header, 1));
    if (from.ReadExactly(bytes).moved < bytes.size()) return;
    const std::string more = change(header);
    (void)to.WriteAll(bytes);
    (void)to.WriteAll(std::as_bytes(std::span(more)));
  }
  static void Forward(QJSocket& from, QJSocket& to, const ChangeReply& change = nullptr) {
    std::vector<std::byte> buffer(1 << 16);
    for (Transfer received; (received = from.Read(buffer)).moved > 0;) {
      std::vector<std::byte> reply(buffer.begin(),
                                   buffer.begin() + static_cast<std::ptrdiff_t>(received.moved));
      if (change) change(reply);
      (void)to.WriteAll(reply);
    }
    (void)to.ShutdownWrite();
  }

  std::unique_ptr<QJListener> listener;
  std::jthread thread;
};

// Returns a relay that makes requests look like those of another client program.
inline Relay ForOtherClients(const ServerAddress& server) {
  const auto change = [](QJPLIM_ACTION& header) {
    header.flags2 &= ~flag2::zoltClient;
    return std::string();
  };
  return Relay(
      geteuid(), server, [] {}, change);
}

}  // namespace zolt
