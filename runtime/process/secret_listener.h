// Accepts the client that identifies itself by a secret, such as a process that was started for this purpose.
// Other clients may connect and remain silent without blocking it.
#pragma once

#include <cstddef>
#include <list>
#include <memory>
#include <span>
#include <vector>

#include "host/api/sockets.h"

namespace zolt {

class SecretListener {
 public:
  // The expected client must first send the secret.
  SecretListener(QJListener& port, std::span<const std::byte> itsSecret);

  // Returns null if no client has sent the secret within the limit.
  std::unique_ptr<QJSocket> AcceptExpected(Milliseconds limit);

 private:
  // A client that may not have sent the whole secret yet.
  struct Client {
    std::unique_ptr<QJSocket> socket;
    std::vector<std::byte> received{};
  };
  using Clients = std::list<Client>;

  void AcceptClients();
  void Disconnect(Clients::iterator client);
  std::unique_ptr<QJSocket> ReadSecret(int descriptor);

  QJListener& listener;
  const std::vector<std::byte> secret;
  QJSelector all;
  Clients clients;  // in order of arrival
};

}  // namespace zolt
