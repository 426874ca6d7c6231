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
  // Changes what the server says, a piece at a time.
  using ChangeReply = std::function<void(std::vector<std::byte>&)>;

  Relay(
      uid_t user, const ServerAddress& server, std::function<void()> before = [] {},
      ChangeHeader change = nullptr, ChangeReply changeReply = nullptr) {
    EXPECT_TRUE(QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Ok());
    address.port = listener->Port();
    thread = As(user, [this, server, before = std::move(before), change = std::move(change), changeReply] {
      std::vector<std::jthread> conversations;
      while (std::shared_ptr<QJSocket> client = listener->Accept()) {
        before();
        const std::shared_ptr<QJSocket> other = QJSocket::Connect(server.host, server.port);
        conversations.emplace_back([=] {
          if (change) PassHeader(*client, *other, change);
          Pass(*client, *other);
        });
        conversations.emplace_back([=] { Pass(*other, *client, changeReply); });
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
  static void Pass(QJSocket& from, QJSocket& to, const ChangeReply& change = nullptr) {
    std::vector<std::byte> words(1 << 16);
    for (Transfer heard; (heard = from.Read(words)).moved > 0;) {
      std::vector<std::byte> said(words.begin(), words.begin() + static_cast<std::ptrdiff_t>(heard.moved));
      if (change) change(said);
      (void)to.WriteAll(said);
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
