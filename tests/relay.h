// What stands between clients and their server.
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

// Takes a port for a user, and passes on what clients and the true server say to each other. Before each
// request something else may happen.
class Relay {
 public:
  // Changes the header of a request, and returns what is to follow it.
  using ChangeHeader = std::function<std::string(QJPLIM_ACTION&)>;

  Relay(
      uid_t user, const ServerAddress& server, std::function<void()> before = [] {},
      ChangeHeader change = nullptr) {
    EXPECT_TRUE(QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Ok());
    address.port = listener->Port();
    thread = As(user, [this, server, before = std::move(before), change = std::move(change)] {
      std::vector<std::jthread> conversations;
      while (std::shared_ptr<QJSocket> client = listener->Accept()) {
        before();
        const std::shared_ptr<QJSocket> other = QJSocket::Connect(server.host, server.port);
        conversations.emplace_back([=] {
          if (change) PassHeader(*client, *other, change);
          Pass(*client, *other);
        });
        conversations.emplace_back([=] { Pass(*other, *client); });
      }
    });
  }
  ~Relay() { listener->Shutdown(); }
  Relay(const Relay&) = delete;
  Relay& operator=(const Relay&) = delete;

  ServerAddress address;

 private:
  static void PassHeader(QJSocket& from, QJSocket& to, const ChangeHeader& change) {
    QJPLIM_ACTION header;
    const auto bytes = std::as_writable_bytes(std::span(&header, 1));
    if (from.ReadExactly(bytes).moved < bytes.size()) return;
    const std::string more = change(header);
    (void)to.WriteAll(bytes);
    (void)to.WriteAll(std::as_bytes(std::span(more)));
  }
  static void Pass(QJSocket& from, QJSocket& to) {
    std::vector<std::byte> words(1 << 16);
    for (Transfer heard; (heard = from.Read(words)).moved > 0;) {
      (void)to.WriteAll(std::span(words).first(heard.moved));
    }
    (void)to.ShutdownWrite();
  }

  std::unique_ptr<QJListener> listener;
  std::jthread thread;
};

// The server takes requests that come through this relay for those of another client than ours.
inline Relay ForOtherClients(const ServerAddress& server) {
  const auto change = [](QJPLIM_ACTION& header) {
    header.flags2 &= ~flag2::zoltClient;
    return std::string();
  };
  return Relay(
      geteuid(), server, [] {}, change);
}

}  // namespace zolt
