// Accepts an expected client at a port. Other clients may connect and remain silent without blocking it.
#pragma once

#include <cstddef>
#include <list>
#include <memory>
#include <span>
#include <vector>

#include "host/api/sockets.h"

namespace zolt {

class Doorkeeper {
 public:
  // The expected client must first send the secret.
  Doorkeeper(QJListener& port, std::span<const std::byte> itsSecret);

  // Returns null if no client has sent the secret within the limit.
  std::unique_ptr<QJSocket> LetIn(Milliseconds limit);

 private:
  struct Visitor {
    std::unique_ptr<QJSocket> socket;
    std::vector<std::byte> said{};
  };
  using Visitors = std::list<Visitor>;

  void Greet();
  void SendAway(Visitors::iterator visitor);
  std::unique_ptr<QJSocket> Hear(int descriptor);

  QJListener& listener;
  const std::vector<std::byte> secret;
  QJSelector all;
  Visitors visitors;  // in order of arrival
};

}  // namespace zolt
