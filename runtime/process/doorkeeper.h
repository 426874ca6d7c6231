// Lets in who is expected at a port of one's own. Others may find it, too, and say nothing: they keep nobody
// waiting.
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
  // Who is expected says the secret first.
  Doorkeeper(QJListener& port, std::span<const std::byte> itsSecret);

  // Null when nobody who knows the secret has come within the limit.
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
  Visitors visitors;  // in the order of their arrival
};

}  // namespace zolt
